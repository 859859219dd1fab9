// Everything that a host can do, in any order, on several threads and inside callbacks, over both links.
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/network/room.h"
#include "tests/messaging/backend/long_link_world.h"
#include "tests/support/open_calls.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;

int Random(int below) {
  thread_local std::mt19937 dice{std::random_device()()};
  return static_cast<int>(dice() % static_cast<unsigned>(below));
}

/// Callbacks hold it: those of an engine that ends behind its release may come late.
class Host : public std::enable_shared_from_this<Host>, public wqx::LongLinkWorld {
 public:
  Host() {
    auto deployment = rooms.deployment();
    deployment.longlink_address = service.address();
    nolm::base::SetDeployment(deployment);
  }

  void Start(std::chrono::milliseconds login_limit) {
    const auto engine = CreateKQVEngine(KqvEngineType::kRoom, {.login_limit = login_limit});
    const auto settings = engine->GetSettingService();
    Fill(*settings);
    settings->SetEnvType(wqx::WQXEnvType::online);
    settings->SetAuthTokenCallback([self = shared_from_this()](const auto&, const auto& answer, int) {
      self->GoOn();
      if (Random(9) > 0) answer->OnSuccess({"access", "refresh"});
    });
    engine->RegisterModule(room::RoomModule::GetModuleInfo());
    Call([&](auto over) { engine->Start(over, over); });
  }

  void Act() {
    const auto engine = left-- > 0 ? KQVEngine::GetKQVEngine() : nullptr;
    if (!engine) return;
    const std::string uid(1, static_cast<char>('a' + Random(4)));
    switch (Random(12)) {
      case 0:
        return Call([&](auto over) { engine->ReleaseKQVManager(uid, over, over); });
      case 1:
        return Random(2) ? engine->OnAppDidEnterBackground() : engine->OnAppWillEnterForeground();
      case 2:
        return Random(2) ? rooms.DropConnections() : service.DropConnections();
      case 3:
        return rooms.KickOut(uid, "bye");
      case 4:
        return rooms.PushToRoom("lobby", "chat", 1, "x");
      case 5:
        if (Random(rare_release ? 1000 : 5) == 0) KQVEngine::ReleaseKQVEngine();
        return;
      case 6:
      case 7:
        if (const auto manager = engine->GetKQVManager(uid)) SignOutAndIn(*manager->GetAuthService());
        return;
      case 8:
      case 9:
        if (const auto rpc = room::RoomModule::GetModule(uid)->GetRpcInterface())
          Call([&](auto over) { rpc->EnterRoom({"lobby", uid, "", {}}, over, over); });
        return;
      default:
        const auto listener = std::make_shared<Listener>(shared_from_this());
        Call([&](auto over) {
          const auto use = [=](const std::shared_ptr<KQVManager>& manager) {
            manager->GetAuthService()->AddListener(listener);
            if (const auto ext = room::RoomModule::GetModule(uid)->GetExtInterface())
              ext->SetListener("lobby", listener);
            manager->GetAuthService()->Login();
            over();
          };
          engine->CreateKQVManager(uid, use, over);
        });
    }
  }

  OpenCalls calls;
  std::atomic<int> left = 0;  // what is still to be done in this round
  std::atomic<bool> rare_release = false;

 private:
  struct Listener final : wqx::WQXAuthListener, room::RoomNotificationListener {
    explicit Listener(std::shared_ptr<Host> host) : host(std::move(host)) {}
    void OnConnectionStatusChanged(wqx::WQXConnectionStatus) override { host->GoOn(); }
    void OnGetAuthCodeFailed(std::int32_t, const std::string&) override { host->GoOn(); }
    void OnLocalLogin() override { host->GoOn(); }
    void OnKickout(const std::string&) override { host->GoOn(); }
    void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
    void OnMainServerCookieRefresh(const std::string&) override {}
    void OnRoomMessage(const room::RoomNotificationModel&) override { host->GoOn(); }
    void OnChatMessage(const room::RoomNotificationModel&) override { host->GoOn(); }
    void OnLiveMessage(const room::RoomNotificationModel&) override {}
    void OnRtcMessage(const room::RoomNotificationModel&) override {}
    void OnClassSceneMessage(const room::RoomNotificationModel&) override {}
    void OnDocMessage(const room::RoomNotificationModel&) override {}
    void OnWbMessage(const room::RoomNotificationModel&) override {}
    const std::shared_ptr<Host> host;
  };

  void GoOn() {
    if (Random(3) == 0) Act();
  }

  /// `ask` makes the call, with what takes both of its outcomes.
  template <class Ask>
  void Call(Ask ask) {
    const auto caller = std::make_shared<std::atomic<std::thread::id>>(std::this_thread::get_id());
    ask([self = shared_from_this(), caller, over = calls()](const auto&...) {
      EXPECT_NE(caller->load(), std::this_thread::get_id()) << "an outcome inside the call";
      over();
      self->GoOn();
    });
    *caller = std::thread::id();
  }

  void SignOutAndIn(wqx::WQXAuthService& auth) {
    Call([&](auto over) { auth.Logout(over, over); });
    auth.Login();
  }
};

TEST(RandomUse, GivesEveryCallOneOutcome) {
  const auto host = std::make_shared<Host>();
  for (int round = 0; round < 12; ++round) {
    host->left = 300;
    host->rare_release = round % 2 == 0;
    host->rooms.RefuseRegistrations(401, round % 3 == 0 ? 100000 : 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        for (; host->left > 0; std::this_thread::sleep_for(std::chrono::microseconds(Random(5000))))
          host->Act();
      });
    for (; host->left > 0; std::this_thread::sleep_for(1ms))
      if (!KQVEngine::GetKQVEngine()) host->Start(std::chrono::milliseconds(1 + Random(300)));
    for (std::thread& thread : threads) thread.join();
    KQVEngine::ReleaseKQVEngine();
    // An engine that was released in a callback ends behind it.
    for (int i = 0; i < 3000 && host->calls.Count() > 0; ++i) std::this_thread::sleep_for(10ms);
    ASSERT_EQ(host->calls.Count(), 0) << "calls without an outcome in round " << round;
  }
}

}  // namespace
}  // namespace tessmar::kqv
