// The texts that the engine makes and reads.
#include <gtest/gtest.h>

#include <map>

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

TEST(EndpointList, BeginsAnywhereAndNamesEachServerOnce) {
  using Servers = std::vector<std::string>;
  const struct {
    std::size_t by;
    Servers listed, tried;
  } cases[] = {{7, {}, {}},
               {0, {"dead", "dead", "good"}, {"dead", "good"}},
               {4, {"dead", "dead", "good"}, {"dead", "good"}},
               {5, {"dead", "dead", "good"}, {"good", "dead"}}};
  for (auto [by, servers, tried] : cases) {
    RotateServers(&servers, by);
    EXPECT_EQ(servers, tried) << by;
  }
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

/// Seven minutes of users who get further, or are thrown back, at given seconds.
struct SevenMinutes {
  explicit SevenMinutes(const std::map<int, SignIn>& users, bool other_starts = true,
                        int another_network = -1) {
    const EngineOptions options;
    Turns turns(options);
    for (int second = 0; second < 420; ++second) {
      const Turns::Clock::time_point now{std::chrono::seconds(second)};
      if (second == another_network) turns.BeginAnew();
      const auto next = turns.Look(std::prev(users.upper_bound(second))->second, now);
      if (next.discover && (questions.empty() || second >= questions.back() + 10))
        questions.push_back(second);
      if (!next.change) continue;
      changes.push_back(second);
      turns.End(other_starts, now);
    }
  }
  std::vector<int> changes, questions;
};

TEST(BackendChoice, GivesRoadsTheirTurnsWhileNobodyGetsIn) {
  using enum SignIn;
  using Seconds = std::vector<int>;
  const struct {
    const char* what;
    std::map<int, SignIn> users;
    Seconds changes;
  } cases[] = {
      {"nobody gets in", {{0, kTries}}, {10, 20, 40, 60, 100, 140, 220, 300}},
      {"somebody is in", {{0, kTries}, {9, kIn}}, {}},
      {"somebody was in", {{0, kIn}, {100, kTries}}, {160, 170, 190, 210, 250, 290, 370}},
      {"somebody is in now and then", {{0, kIn}, {5, kTries}, {64, kIn}, {65, kTries}, {124, kIn}}, {}},
      {"nobody wants in for long", {{0, kTries}, {9, kUnwanted}, {50, kTries}, {59, kUnwanted}}, {}},
      {"somebody gives up and comes back",
       {{0, kTries}, {65, kUnwanted}, {200, kTries}, {225, kIn}},
       {10, 20, 40, 60, 210, 220}},
      {"the application owes tokens", {{0, kHeldUp}, {300, kTries}}, {310, 320, 340, 360, 400}},
      {"it owes them again",
       {{0, kTries}, {15, kHeldUp}, {30, kTries}},
       {10, 40, 60, 80, 120, 160, 240, 320}},
  };
  for (const auto& [what, users, changes] : cases) EXPECT_EQ(SevenMinutes(users).changes, changes) << what;

  const std::map<int, SignIn> in_vain{{0, kTries}};
  EXPECT_EQ(SevenMinutes(in_vain).questions, Seconds({10, 20, 30, 40, 50, 60, 100, 140, 220, 300}));
  EXPECT_EQ(SevenMinutes(in_vain, false).changes, Seconds({10, 30, 70, 150, 310}));
  EXPECT_EQ(SevenMinutes(in_vain, true, 230).changes,
            Seconds({10, 20, 40, 60, 100, 140, 220, 240, 250, 270, 290, 330, 370}));
}

}  // namespace
}  // namespace tessmar::kqv
