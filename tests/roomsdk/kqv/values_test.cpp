// The texts that the engine makes and reads.
#include <gtest/gtest.h>

#include "nolm/base/text.h"
#include "roomsdk/common/helpers.h"
#include "roomsdk/kqv/endpoint_list.h"
#include "roomsdk/kqv/kqv_manager_impl.h"
#include "roomsdk/kqv/kqv_request.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"

namespace tessmar::kqv {
namespace {

TEST(UserAgentText, EncodesOnlyWhatBreaksIt) {
  KQVSettingServiceImpl settings{Settings()};
  EXPECT_EQ(GenUA(settings.Get()), "D/1.0 /;;; App/ AppVer/ SDKVer/1.0 lang/");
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
  const EndpointKeyInfo info{wqx::WQXEnvType::online, "app", "device", "1.2"};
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
    "appVersion": "1.2"
}
)");
  EndpointList list;
  EXPECT_TRUE(ParseEndpointFromJson(entry, &list));
  EXPECT_TRUE(EndpointJsonCheckKeyInfo(entry, info));
  EXPECT_FALSE(EndpointJsonCheckKeyInfo(reply, info));
  for (const EndpointKeyInfo& other : {EndpointKeyInfo{wqx::WQXEnvType::daily, "app", "device", "1.2"},
                                       EndpointKeyInfo{wqx::WQXEnvType::online, "App", "device", "1.2"},
                                       EndpointKeyInfo{wqx::WQXEnvType::online, "app", "", "1.2"},
                                       EndpointKeyInfo{wqx::WQXEnvType::online, "app", "device", "1.3"}})
    EXPECT_FALSE(EndpointJsonCheckKeyInfo(entry, other));

  EXPECT_FALSE(EndpointJsonSetKeyInfo("[]", info, &entry));
  const std::string deep = R"({"x":)" + std::string(100'000, '[') + std::string(100'000, ']') + "}";
  EXPECT_FALSE(EndpointJsonSetKeyInfo(deep, info, &entry));
}

struct Answer {
  std::string name;
};

TEST(Answers, EndInOneOfTwoFunctions) {
  std::string heard;
  const auto on_success = [&heard](const Answer& answer) { heard = answer.name; };
  const auto on_failure = [&heard](const nolm::base::ErrorResult& error) {
    const wqx::WQXError shown = common_helper::TransNolmErrToWQXErr(error);
    heard = nolm::base::Concat(error.status, " ", error.code, " ", error.reason, ", ", shown.domain, " ",
                               shown.code);
  };
  KQVRequestHandler<Answer> handler(on_success, on_failure);
  const auto response = std::make_shared<KQVResponse>();
  response->body = R"({"name":"ann"})";
  handler.OnSuccess(nullptr, response);
  EXPECT_EQ(heard, "ann");
  for (const char* body : {"", "nonsense"}) {
    response->body = body;
    handler.OnSuccess(nullptr, response);
    EXPECT_EQ(heard, "-1001 ClientError.JsonDecodeError Json Decode Error, 0 100010");
  }
  response->error = {401, "1234", "no"};
  handler.OnFailure(nullptr, response);
  EXPECT_EQ(heard, "401 1234 no, 1 1234");
  handler.OnShutdownFailure();
  EXPECT_EQ(heard, "0 ServiceShutdown ServiceShutdown, 0 100010");

  KQVRequestHandler<Answer> silent(nullptr, nullptr);
  silent.OnSuccess(nullptr, response);
  silent.OnFailure(nullptr, response);
  silent.OnShutdownFailure();

  for (const auto& [code, number] : {std::pair("404 Not Found", 404), std::pair(" -12", -12),
                                     std::pair("abc", 100010), std::pair("", 100010), std::pair("0", 0)})
    EXPECT_EQ(common_helper::TransNolmErrToWQXErr({500, code, ""}).code, number) << code;
}

}  // namespace
}  // namespace tessmar::kqv
