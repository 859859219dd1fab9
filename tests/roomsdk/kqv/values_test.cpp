// The texts that the engine makes and reads.
#include <gtest/gtest.h>

#include "roomsdk/kqv/backend_choice.h"
#include "roomsdk/kqv/endpoint_list.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"
#include "roomsdk/kqv/room_backend.h"

namespace tessmar::kqv {
namespace {

TEST(UserAgentText, EncodesOnlyWhatBreaksIt) {
  KQVSettingServiceImpl settings({}, [] {});
  EXPECT_EQ(GenUA(settings.Get()), "D/1.0 /;;;zh_CN App/ AppVer/ SDKVer/1.0 lang/zh_CN");
  settings.SetOSName("iOS");
  settings.SetOSVersion("16.0");
  settings.SetDeviceName("iPhone");
  settings.SetDeviceType("iPhone14,2");
  settings.SetDeviceLocale("zh_CN");
  settings.SetAppName("Demo App");
  settings.SetAppVersion("1.2");
  settings.SetAppLocale("en_US");
  EXPECT_EQ(GenUA(settings.Get()),
            "D/1.0 iOS/16.0;iPhone;iPhone14,2;zh_CN App/Demo%20App AppVer/1.2 SDKVer/1.0 lang/en_US");
  settings.SetAppName("\xC3\xA9/;%#|~'[\"\n");
  EXPECT_NE(GenUA(settings.Get()).find(" App/%C3%A9/;%#|~'%5B%22%0A AppVer"), std::string::npos);
}

TEST(LinkAddress, IsHostAndPort) {
  const struct {
    const char* text;
    const char* host;
    int port;
  } cases[] = {
      {"10.0.0.1:7000", "10.0.0.1", 7000},
      {"10.0.0.1", "10.0.0.1", 443},
      {"10.0.0.1:", "10.0.0.1", 443},
      {"host:0", "host", 443},
      {"host:x", "host", 443},
      {"host:70000", "host", 443},
      {"tls://host:99", "host", 99},
      {"[::1]:8443", "::1", 8443},
      {"[::1]", "::1", 443},
  };
  for (const auto& [text, host, port] : cases)
    EXPECT_EQ(SplitAddress(text), std::pair(std::string(host), std::uint16_t(port))) << text;
}

TEST(EndpointReply, IsReadWholeOrNotAtAll) {
  const auto read = [](const std::string& json) {
    EndpointList list;
    if (!ParseEndpointFromJson(json, &list)) return std::string("refused");
    std::string text;
    for (const auto& endpoint : list.meta) text += "meta " + endpoint + ";";
    for (const auto& endpoint : list.others) text += "other " + endpoint + ";";
    return text;
  };
  const std::string one = R"({"type":"meta","endpoint":"tanvel://a:1//b"})";
  EXPECT_EQ(read(R"({"success":true,"result":[)" + one + R"(,{"type":"Meta","endpoint":"c:2"}]})"),
            "meta a:1//b;other c:2;");
  EXPECT_EQ(read(R"({"success":"1","result":[)" + one + "]}"), "meta a:1//b;");
  for (const std::string& bad :
       {std::string(), std::string("nonsense"), R"({"result":[)" + one + "]}",
        R"({"success":false,"result":[)" + one + "]}", std::string(R"({"success":true,"result":[]})"),
        R"({"success":true,"result":[)" + one + R"(,{"type":"x"}]})", R"({"success":true,"result":[)" + one})
    EXPECT_EQ(read(bad), "refused") << bad;
}

TEST(EndpointCache, HoldsTheReplyAndWhatItWasAskedFor) {
  const EndpointKeyInfo info{wqx::WQXEnvType::online, "app", "device", "1.2", "host"};
  const std::string reply =
      R"({"success":true,"appId":7,"result":[{"type":"meta","endpoint":"a:1"}],"more":{"n":[1.5,null]}})";
  std::string entry;
  ASSERT_TRUE(EndpointJsonSetKeyInfo(reply, info, &entry));
  EXPECT_EQ(entry, R"({
    "success": "true",
    "appId": "app",
    "result": [
        {
            "type": "meta",
            "endpoint": "a:1"
        }
    ],
    "more": {
        "n": [
            "1.5",
            "null"
        ]
    },
    "envType": "2",
    "platform": "ios",
    "deviceId": "device",
    "appVersion": "1.2",
    "discoveryHost": "host"
}
)");
  EndpointList list;
  EXPECT_TRUE(ParseEndpointFromJson(entry, &list));
  EXPECT_TRUE(EndpointJsonCheckKeyInfo(entry, info));
  EXPECT_FALSE(EndpointJsonCheckKeyInfo(reply, info));
  constexpr auto kOnline = wqx::WQXEnvType::online;
  for (const EndpointKeyInfo& other :
       {EndpointKeyInfo{wqx::WQXEnvType::daily, "app", "device", "1.2", "host"},
        EndpointKeyInfo{kOnline, "App", "device", "1.2", "host"},
        EndpointKeyInfo{kOnline, "app", "", "1.2", "host"},
        EndpointKeyInfo{kOnline, "app", "device", "1.3", "host"},
        EndpointKeyInfo{kOnline, "app", "device", "1.2", "other"}})
    EXPECT_FALSE(EndpointJsonCheckKeyInfo(entry, other));

  EXPECT_FALSE(EndpointJsonSetKeyInfo("[]", info, &entry));
  const std::string deep = R"({"x":)" + std::string(100'000, '[') + std::string(100'000, ']') + "}";
  EXPECT_FALSE(EndpointJsonSetKeyInfo(deep, info, &entry));
}

TEST(BackendChoice, FollowsEndpointsAndSuccess) {
  constexpr auto kNone = KqvEngineType::kNone, kRoom = KqvEngineType::kRoom,
                 kMessaging = KqvEngineType::kMessaging;
  const struct {
    const char* what;
    Situation now;
    Choice choice;
  } cases[] = {
      {"discovery still asks", {.endpoints_known = false}, Choice::kStay},
      {"a room service is listed", {}, Choice::kRoom},
      {"none is listed", {.room_listed = false}, Choice::kMessaging},
      {"none is listed, and there is no other",
       {.has_messaging = false, .room_listed = false},
       Choice::kRoom},
      {"the room backend doesn't start", {.has_room = false}, Choice::kMessaging},
      {"nothing starts", {.has_room = false, .has_messaging = false}, Choice::kPause},
      {"all is well", {.in_use = kRoom}, Choice::kStay},
      {"nobody gets in", {.in_use = kRoom, .nobody_gets_in = true}, Choice::kMessaging},
      {"nobody gets in any more",
       {.in_use = kRoom, .nobody_gets_in = true, .somebody_was_in = true},
       Choice::kAskAgain},
      {"nor is there another",
       {.in_use = kRoom, .has_messaging = false, .nobody_gets_in = true},
       Choice::kAskAgain},
      {"nobody gets in there either", {.in_use = kMessaging, .nobody_gets_in = true}, Choice::kAskAgain},
  };
  for (const auto& [what, now, choice] : cases) EXPECT_EQ(Choose(now), choice) << what;
  EXPECT_EQ(Situation().in_use, kNone);
}

}  // namespace
}  // namespace tessmar::kqv
