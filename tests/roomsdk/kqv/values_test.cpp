// The texts that the engine makes and reads.
#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "roomsdk/kqv/backend_choice.h"
#include "roomsdk/kqv/endpoint_list.h"
#include "roomsdk/kqv/kqv_manager_proxy.h"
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

TEST(EndpointList, HasAnOrderOfItsOwnForEachDevice) {
  using Servers = std::vector<std::string>;
  std::map<Servers, int> orders;
  for (std::size_t device = 0; device < 600; ++device) {
    Servers all{"a:1", "b:1", "a:1", "c:1"}, later{"c:1", "d:1", "b:1", "a:1"};
    SortServers(&all, device);
    SortServers(&later, device);
    std::erase(later, "d:1");
    EXPECT_EQ(all, later);
    ++orders[all];
  }
  EXPECT_EQ(orders.size(), 6u);
  for (const auto& [order, devices] : orders) EXPECT_GT(devices, 50) << order[0] << order[1];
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

/// What a user of two backends signs in with.
TEST(UserTokens, GoAlongUntilTheUserSignsOut) {
  const auto settings = std::make_shared<KQVSettingServiceImpl>(wqx::Settings(), [] {});
  std::vector<std::shared_ptr<wqx::WQXAuthTokenGotCallback>> asked;
  settings->SetAuthTokenCallback([&](const auto&, const auto& answer, int) { asked.push_back(answer); });
  const auto user = std::make_shared<KQVManagerProxy>(wqx::WQXUserId{"ann", "app"},
                                                      SharedByUsers{settings, nullptr, {}}, [] {});
  const auto filter = std::make_shared<AuthListenerFilter>();
  const auto enter = [&](const char* kept) {
    user->Unbind(true);
    const auto side = user->Open(filter);
    return std::pair(side, side->BeginWith({kept, ""}).accessToken);
  };
  std::string got;
  const auto ask = [&](const auto& side) {
    got.clear();
    side->GetTokens(1, {[&](const wqx::WQXAuthToken& token) { got = token.accessToken; }, nullptr, {}});
  };

  user->Login();
  EXPECT_EQ(enter("of the first").second, "of the first");
  EXPECT_EQ(enter("of the second").second, "of the second");
  const auto [first, same] = enter("");
  EXPECT_EQ(same, "of the second");
  first->OnConnectionStatusChanged(wqx::WQXConnectionStatus::CsAuthed);
  const auto [second, good] = enter("of the second, and older");
  EXPECT_EQ(good, "of the second");

  ask(second);  // it refuses them
  EXPECT_EQ(user->sign_in(), SignIn::kHeldUp);
  const auto [third, tried] = enter("");
  asked.at(0)->OnSuccess({"late", ""});
  ask(third);
  EXPECT_EQ(got, "late");
  ask(third);
  ASSERT_EQ(asked.size(), 2u) << "the application is asked for others";
  EXPECT_EQ(user->sign_in(), SignIn::kHeldUp);
  asked[1]->OnFailure(1, "none");
  EXPECT_EQ(user->sign_in(), SignIn::kTries) << "with the next backend";
  third->OnNewTokens({"refreshed", ""});
  const auto [fourth, refreshed] = enter("");
  EXPECT_EQ(refreshed, "refreshed");

  ask(fourth);
  fourth->OnKickout("bye");
  asked.at(2)->OnSuccess({"too late", ""});
  user->Login();
  EXPECT_EQ(enter("").second, "");
  user->Open(filter)->OnNewTokens({"new", ""});
  user->Logout(nullptr, nullptr);
  user->Login();
  EXPECT_EQ(enter("").second, "");
}

/// Seven minutes of users who get further, or are thrown back, at given seconds.
struct SevenMinutes {
  explicit SevenMinutes(
      const std::map<int, SignIn>& users, bool other_starts = true,
      const std::function<bool(int)>& another_network = [](int) { return false; }) {
    const EngineOptions options;
    Turns turns(options);
    for (int second = 0; second < 420; ++second) {
      const Turns::Clock::time_point now{std::chrono::seconds(second)};
      if (another_network(second)) turns.BeginAnew(now);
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
      {"nobody gets in", {{0, kTries}}, {10, 20, 40, 60, 100, 140, 200, 260, 320, 380}},
      {"somebody is in", {{0, kTries}, {9, kIn}}, {}},
      {"somebody was in", {{0, kIn}, {100, kTries}}, {160, 170, 190, 210, 250, 290, 350, 410}},
      {"somebody is in now and then", {{0, kIn}, {5, kTries}, {64, kIn}, {65, kTries}, {124, kIn}}, {}},
      {"nobody wants in for long", {{0, kTries}, {9, kUnwanted}, {50, kTries}, {59, kUnwanted}}, {}},
      {"somebody gives up and comes back",
       {{0, kTries}, {65, kUnwanted}, {200, kTries}, {225, kIn}},
       {10, 20, 40, 60, 210, 220}},
      {"somebody signs out and in again because he doesn't get in",
       {{0, kTries},
        {8, kUnwanted},
        {9, kTries},
        {17, kUnwanted},
        {18, kTries},
        {26, kUnwanted},
        {27, kTries}},
       {11, 22, 43, 63, 103, 143, 203, 263, 323, 383}},
      {"the application owes tokens", {{0, kHeldUp}, {300, kTries}}, {310, 320, 340, 360, 400}},
      {"it owes them again",
       {{0, kTries}, {15, kHeldUp}, {30, kTries}},
       {10, 35, 55, 75, 115, 155, 215, 275, 335, 395}},
  };
  for (const auto& [what, users, changes] : cases) EXPECT_EQ(SevenMinutes(users).changes, changes) << what;

  const std::map<int, SignIn> in_vain{{0, kTries}};
  EXPECT_EQ(SevenMinutes(in_vain).questions, Seconds({10, 20, 30, 40, 50, 60, 100, 140, 200, 260, 320, 380}));
  EXPECT_EQ(SevenMinutes(in_vain, false).changes, Seconds({10, 30, 70, 130, 190, 250, 310, 370}));
  EXPECT_EQ(SevenMinutes(in_vain, true, [](int second) { return second == 230; }).changes,
            Seconds({10, 20, 40, 60, 100, 140, 200, 240, 250, 270, 290, 330, 370}));
  EXPECT_EQ(SevenMinutes(in_vain, true, [](int) { return true; }).changes.size(), 38u) << "every 11 seconds";
}

// A phone freezes the application where there is no network, and lets it go on where there is one.
TEST(BackendChoice, TakesNoRoadItsTurnWhileTheProcessStandsStill) {
  const EngineOptions options;
  Turns turns(options);
  auto now = Turns::Clock::time_point(std::chrono::hours(1));
  turns.Look(SignIn::kTries, now);
  EXPECT_FALSE(turns.Look(SignIn::kTries, now += std::chrono::hours(1)).change);
  EXPECT_TRUE(turns.Look(SignIn::kTries, now += options.login_limit).change);
}

TEST(BackendChoice, LeavesARoadThatLetsEverybodyInAndThrowsThemOut) {
  const EngineOptions options;
  Turns turns(options);
  auto now = Turns::Clock::time_point(std::chrono::hours(1));
  const auto begin = now;
  for (bool change = false; !change; now += std::chrono::seconds(3)) {
    turns.Look(SignIn::kIn, now);
    change = turns.Look(SignIn::kTries, now += std::chrono::milliseconds(20)).change;
    ASSERT_LT(now - begin, std::chrono::seconds(65));
  }
}

}  // namespace
}  // namespace tessmar::kqv
