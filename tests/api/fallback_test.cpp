// A session that finds another road: the same host, rooms and listeners when the room link can't be had.
#include <future>

#include "nolm/base/file.h"
#include "platform/network.h"
#include "platform/queue.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/kqv/room_backend.h"
#include "tests/api/host.h"
#include "tests/messaging/backend/long_link_world.h"
#include "tests/support/threads.h"

namespace {

using namespace std::chrono_literals;
using nolm::base::Concat;
using tessmar::kqv::KqvEngineType;
using Clock = std::chrono::steady_clock;

/// Somebody else, who is on the room link.
class Bob {
 public:
  explicit Bob(const room_service::RoomService& service, const std::string& data_path) {
    tessmar::wqx::Settings settings;
    settings.data_path = data_path;
    settings.servers = {Concat(service.host(), ':', service.port())};
    backend_.Use(settings);
    side->receivers->AddSyncDataHandler(70, std::make_shared<Ear>(heard));
    std::promise<std::shared_ptr<tessmar::wqx::BackendUser>> made;
    backend_.MakeUser({"bob", "app"}, side, {[&](const auto& user) { made.set_value(user); }, nullptr, {}});
    user_ = made.get_future().get();
    user_->Login();
    side->journal.With("status 4", 1);
  }
  ~Bob() {
    std::promise<void> ended;
    backend_.End({[&] { ended.set_value(); }, nullptr, {}});
    ended.get_future().get();
  }

  Journal heard;

 private:
  struct Ear final : tessmar::wqx::WQXSyncPlusPackageDataHandler {
    explicit Ear(Journal& heard) : heard(heard) {}
    std::vector<std::int32_t> OnSupportTypes() override { return {70000}; }
    std::string OnGetTag() override { return "ear"; }
    void OnReceived(const std::vector<tessmar::wqx::WQXSyncData>& items,
                    const tessmar::wqx::WQXSyncDataExtend&,
                    const std::shared_ptr<tessmar::wqx::WQXSyncPlusAck>& ack) override {
      for (const auto& item : items) heard.Add(item.data);
      ack->OnSuccess();
    }
    Journal& heard;
  };

  const std::shared_ptr<tessmar::wqx::Side> side = std::make_shared<tessmar::wqx::Side>();
  tessmar::kqv::RoomBackend backend_;
  std::shared_ptr<tessmar::wqx::BackendUser> user_;
};

class Fallback : public ApiTest {
 protected:
  ~Fallback() override { engine.release(); }

  void Say(const std::string& user, const std::string& text) {
    EXPECT_EQ(service
                  .Call(user, "/r/CommentCommon/sendComment",
                        Concat(R"({"topicId":"chat-1","content":")", text, "\"}"))
                  .status,
              200);
  }

  room_service::LongLinkService long_link{&service};
  const std::string only_long_link =
      Concat(R"({"success":true,"result":[{"type":"longlink","endpoint":")", long_link.address(), "\"}]}");
};

TEST_F(Fallback, UsersOfBothRoadsMeet) {
  service.SetDiscoveryAnswer({only_long_link});
  Start();
  Login("alice");
  EXPECT_EQ(tessmar::kqv::KQVEngine::GetEngineType(), KqvEngineType::kMessaging);
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = Enter(visitor);

  Bob bob(service, folder + "/bob");
  service.Call("bob", "/r/RoomInteract/enterRoom", R"({"roomId":"r","nick":"Bob"})");
  channel->chat()->sendComment("Hello Bob", nullptr, nullptr);
  bob.heard.With("Hello Bob", 1);
  Say("bob", "Hello Alice");
  visitor->events.With("Hello Alice", 1);
  Say("bob", "Bye");
  visitor->events.With("Bye", 1);
  EXPECT_EQ(visitor->events.With("Hello Alice").size(), 1u);
  EXPECT_EQ(bob.heard.With("Hello Bob").size(), 1u);
}

// Both talk while the long link's service drops, stalls and restarts.
TEST_F(Fallback, NoCommentIsLostOrDoubled) {
  service.SetDiscoveryAnswer({only_long_link});
  Start();
  Login("alice");
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = Enter(visitor);
  Bob bob(service, folder + "/bob");
  service.Call("bob", "/r/RoomInteract/enterRoom", R"({"roomId":"r","nick":"Bob"})");

  const std::function<void()> faults[] = {
      [&] { long_link.DropConnections(); },
      [&] {
        long_link.Disturb("/r/Adaptor/CommentCommon/sendComment", room_service::Reply::kDropConnection);
      },
      [&] { long_link.Listen(false); },
      [&] { long_link.Listen(true); },
      [&] {
        long_link.Present(room_service::Certificate::kSilence);
        long_link.DropConnections();
      },
      [&] { long_link.Present(room_service::Certificate::kGood), long_link.DropConnections(); }};
  constexpr int kComments = 12;
  Journal outcomes;
  for (int n = 0; n < kComments; ++n) {
    faults[n % std::size(faults)]();
    channel->chat()->sendComment(
        Concat("from alice ", n, '.'), [&] { outcomes.Add("sent"); },
        [&](std::int64_t code, const std::string& message) { outcomes.Add(Concat(code, ' ', message)); });
    for (int i = 0; i < 10; ++i, std::this_thread::sleep_for(110ms))
      Say("bob", Concat("from bob ", n * 10 + i, '.'));
  }
  EXPECT_EQ(outcomes.With("", kComments), std::vector<std::string>(kComments, "sent"));
  for (int n = 0; n < kComments; ++n)
    EXPECT_EQ(bob.heard.With(Concat("from alice ", n, '.'), 1).size(), 1u) << n;
  const auto heard = visitor->events.With("from bob", kComments * 10);
  ASSERT_EQ(heard.size(), kComments * 10u);
  for (int n = 0; n < kComments * 10; ++n)
    EXPECT_NE(heard[n].find(Concat("from bob ", n, '.')), std::string::npos) << heard[n];
}

// Else test users would sit in production's rooms, and nothing would tell them.
TEST_F(Fallback, ThePreReleaseEnvironmentHasServersOfItsOwn) {
  const std::string address = service.host();
  const std::uint16_t port = service.port();
  const HalvernDeployment only_its_long_link{.discovery_host = address,
                                             .discovery_port = port,
                                             .link_host = address,
                                             .link_port = port,
                                             .prerelease_longlink_address = long_link.address(),
                                             .roots = {service.ca()}};
  const HalvernDeployment its_rooms{.discovery_port = port,
                                    .link_port = port,
                                    .roots = {service.ca()},
                                    .prerelease_discovery_host = address,
                                    .prerelease_link_host = address};
  const struct {
    const HalvernDeployment& deployment;
    bool discovers;
    KqvEngineType road;
    std::size_t registrations;  // with the room service, so far
  } cases[] = {{only_its_long_link, true, KqvEngineType::kMessaging, 0},
               {its_rooms, true, KqvEngineType::kRoom, 1},
               {its_rooms, false, KqvEngineType::kRoom, 2}};
  auto& environments = TEQOEnvironments::shareInstance();
  environments.setUsePrereleaseEnvironment(true);
  for (const auto& [deployment, discovers, road, registrations] : cases) {
    SetDeployment(deployment);
    environments.setDataPath(Concat(folder, "/", registrations));
    if (!discovers) service.SetDiscoveryAnswer({"", 503});
    Start();
    Login("alice");
    EXPECT_EQ(tessmar::kqv::KQVEngine::GetEngineType(), road);
    EXPECT_EQ(service.Received("/reg").size(), registrations);
    engine.release();
    host->events.Clear();
  }
  environments.setUsePrereleaseEnvironment(false);
}

// Each environment counts its messages by itself.
TEST_F(Fallback, AVisitToThePreReleaseEnvironmentCostsAndDoublesNoMessage) {
  room_service::LongLinkService prerelease(&service);
  SetDeployment({.longlink_address = long_link.address(),
                 .prerelease_longlink_address = prerelease.address(),
                 .roots = {service.ca()}});
  const auto visitor = std::make_shared<Visitor>();
  std::shared_ptr<TEQORoomChannelProtocol> channel;
  for (const int visit : {0, 1, 2}) {
    TEQOEnvironments::shareInstance().setUsePrereleaseEnvironment(visit == 1);
    Start();
    Login("alice");
    if (!channel) channel = Enter(visitor);
    for (int n = 0; n < (visit == 1 ? 1 : 3); ++n) Say("bob", Concat("comment ", visit, n));
    visitor->events.With(Concat("comment ", visit, visit == 1 ? 0 : 2), 1);
    engine.release();
    host->events.Clear();
  }
  EXPECT_EQ(visitor->events.With("comment ").size(), 7u);
  EXPECT_EQ(host->requests, 2);  // the tokens of one are no use to the other
}

// The service takes for heard what is still on its way through the engine.
TEST_F(Fallback, ARestartInACallbackCostsAndDoublesNoMessageOnEitherRoad) {
  struct Restarter : Visitor {
    void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
      Visitor::onTEQORoomChannelEvent(event, info);
      if (info["data"] == "7") restart();
    }
    std::function<void()> restart;
  };
  constexpr std::size_t kMessages = 50;
  const std::function<void()> all_are_here[] = {[&] { service.WaitFor("/p", kMessages); },
                                                [&] { long_link.WaitFor("/s/synca 200", kMessages); }};
  for (const auto& wait : all_are_here) {
    TEQOEnvironments::shareInstance().setDataPath(Concat(folder, "/", &wait - all_are_here));
    Start();
    Login("alice");
    const auto visitor = std::make_shared<Restarter>();
    visitor->restart = [&] {
      wait();
      engine.release();
      engine.globalInitOnceWithConfig(config);
    };
    const auto channel = Enter(visitor);
    for (std::size_t n = 0; n < kMessages; ++n) service.PushToRoom("r", "chat", 10000, Concat(n));
    host->events.With("started", 2);
    Login("alice");
    service.PushToRoom("r", "chat", 10000, Concat(kMessages));
    visitor->events.With(Concat("\"", kMessages, "\""), 1);
    const auto heard = visitor->events.With("message ");
    ASSERT_EQ(heard.size(), kMessages + 1);
    for (std::size_t n = 0; n < heard.size(); ++n)
      EXPECT_NE(heard[n].find(Concat("\"", n, "\"")), std::string::npos) << n << ": " << heard[n];
    channel->leaveRoom();
    engine.release();
    host->events.Clear();
    service.SetDiscoveryAnswer({only_long_link});
  }
}

// The old connection stays as it is: nobody tells the device that it leads nowhere any more.
TEST_F(Fallback, FollowsTheDeviceToAnotherNetwork) {
  service.SetDiscoveryAnswer({only_long_link});
  platform::SetNetworkSource([] { return platform::Network{.kind = platform::NetworkKind::kWifi}; });
  Start();
  Login("alice");
  platform::SetNetworkSource([] { return platform::Network{.kind = platform::NetworkKind::kMobile}; });
  EXPECT_GE(long_link.WaitFor("/reg", 2).size(), 2u);
  platform::SetNetworkSource(nullptr);
}

// The connection may have died meanwhile, and no heartbeat is due for long.
TEST_F(Fallback, AsksForASignOfLifeWhenTheProcessStoodStill) {
  service.SetDiscoveryAnswer({only_long_link});
  Start();
  Login("alice");
  platform::MainQueue().Post([] { std::this_thread::sleep_for(5s); });
  EXPECT_FALSE(long_link.WaitFor("/!").empty());
}

TEST_F(Fallback, OutlivesThatItsFolderIsDeleted) {
  service.SetDiscoveryAnswer({only_long_link});
  Start();
  Login("alice");
  nolm::base::RemoveTree(folder);
  Login("bob");
}

/// A login while the room service signs nobody in, until the user is there all the same.
class ClosedRoad : public Fallback {
 protected:
  void Start() {
    ApiTest::Start();
    while (tessmar::kqv::KQVEngine::GetEngineType() != KqvEngineType::kRoom)
      std::this_thread::sleep_for(10ms);
  }
  void TakeTheOther() {
    const auto begin = Clock::now();
    engine.loginWithUserID("alice");
    const auto visitor = std::make_shared<Visitor>();
    const auto channel = engine.getRoomChannelWithRoomID("r");
    channel->setDelegate(visitor);
    int calls = 0;
    std::atomic<int> outcomes = 0;
    for (; host->events.With("authenticated").empty(); ++calls, std::this_thread::sleep_for(100ms))
      channel->updateRoomTitle(
          "title", [&] { ++outcomes; }, [&](auto&&...) { ++outcomes; });
    EXPECT_LT(Clock::now() - begin, 20s);  // half of it is the limit for a sign-in
    EXPECT_EQ(tessmar::kqv::KQVEngine::GetEngineType(), KqvEngineType::kMessaging);

    channel->enterRoomWithUserNick("Alice");
    visitor->events.With("entered", 1);
    Say("bob", "Hello Alice");
    visitor->events.With("Hello Alice", 1);
    engine.release();
    EXPECT_EQ(outcomes, calls);
  }
};

TEST_F(ClosedRoad, SignsNobodyIn) {
  service.Disturb("/reg", room_service::Reply::kLose, 1000);
  Start();
  TakeTheOther();
}

TEST_F(ClosedRoad, VanishesBeforeTheFirstSignIn) {
  Start();
  service.Listen(false);
  TakeTheOther();
}

/// Signs in, calls and releases on several threads while the engine changes its backend.
TEST(FallbackRounds, LeaveNothingBehind) {
  namespace kqv = tessmar::kqv;
  const TempFolder data;
  room_service::RoomService rooms;
  room_service::LongLinkService long_link(&rooms);
  nolm::base::SetDeployment(rooms.deployment());
  rooms.Disturb("/reg", room_service::Reply::kLose, INT_MAX);
  const auto count_files = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  platform::MainQueue().Post([] {});  // its thread stays, and might otherwise come after they are counted
  std::size_t threads = 0;
  std::ptrdiff_t files = 0;
  std::atomic<int> calls = 0, outcomes = 0;
  const auto ended = [&](auto&&...) { ++outcomes; };

  for (int round = 0; round < 50; ++round) {
    kqv::EngineOptions options;
    options.login_limit = round % 2 ? 50ms : 400ms;  // a slow machine needs some time to get in
    const auto engine = kqv::CreateKQVEngine(KqvEngineType::kRoom, options);
    const auto settings = engine->GetSettingService();
    settings->SetDataPath(data.path);
    settings->SetAppID("app");
    for (const auto set : {&kqv::KQVSettingService::SetAppKey, &kqv::KQVSettingService::SetAppName,
                           &kqv::KQVSettingService::SetAppVersion, &kqv::KQVSettingService::SetOSName,
                           &kqv::KQVSettingService::SetOSVersion, &kqv::KQVSettingService::SetDeviceName,
                           &kqv::KQVSettingService::SetDeviceType, &kqv::KQVSettingService::SetDeviceId})
      ((*settings).*set)("x");
    settings->AddSyncProtocolSetting({{"synca", 70, "room", 0}});
    settings->SetAuthTokenCallback(
        [](const std::string&, const std::shared_ptr<tessmar::wqx::WQXAuthTokenGotCallback>& answer, int) {
          answer->OnSuccess({"access", "refresh"});
        });
    engine->Start(nullptr, nullptr);
    std::vector<std::thread> users;
    for (int i = 0; i < 4; ++i)
      users.emplace_back([&, uid = Concat("user-", i)] {
        std::promise<std::shared_ptr<kqv::KQVManager>> made;
        engine->CreateKQVManager(
            uid, [&](const auto& manager) { made.set_value(manager); },
            [&](auto&) { made.set_value(nullptr); });
        const auto manager = made.get_future().get();
        if (!manager) return;  // the engine is gone already
        const auto auth = manager->GetAuthService();
        auth->Login();
        while (engine->IsStarted() && !auth->IsLocalLogin()) std::this_thread::sleep_for(1ms);
        calls += 2;
        auth->Logout(ended, ended);
        engine->ReleaseKQVManager(uid, ended, ended);
      });
    if (round % 2) {  // it ends before, while or after it falls back
      std::this_thread::sleep_for(round * 4ms);
      kqv::KQVEngine::ReleaseKQVEngine();
    }
    for (auto& user : users) user.join();
    kqv::KQVEngine::ReleaseKQVEngine();
    if (round == 2) {  // by then everything that stays for the process is there
      threads = CountThreads();
      files = count_files();
    }
  }
  for (int i = 0; i < 1000 && outcomes < calls; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(outcomes, calls);
  EXPECT_TRUE(WaitForThreads(threads)) << CountThreads() << " and not " << threads;
  for (int i = 0; i < 1000 && count_files() > files; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_LE(count_files(), files);
}

}  // namespace
