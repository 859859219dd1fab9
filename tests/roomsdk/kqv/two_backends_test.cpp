// Users who move from the room link to the long link, over the real ones.
#include <gtest/gtest.h>

#include <thread>

#include "messaging/engine/wqx_engine_impl.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/network/room.h"
#include "tests/messaging/engine/long_link_world.h"
#include "tests/support/open_calls.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;

struct TwoBackends : testing::Test, wqx::LongLinkWorld {
  TwoBackends() {
    auto deployment = nolm::base::GetDeployment();
    deployment.discovery_host = deployment.link_host = rooms.host();
    deployment.discovery_port = deployment.link_port = rooms.port();
    nolm::base::SetDeployment(deployment);
  }
  ~TwoBackends() override { KQVEngine::ReleaseKQVEngine(); }

  std::shared_ptr<KQVEngine> Start(std::chrono::milliseconds login_limit, SuccessFunction started) {
    EngineOptions options{.login_limit = login_limit, .check_interval = 1ms};
    options.backends[KqvEngineType::kMessaging].make = [] { return std::make_shared<wqx::WQXEngineImpl>(); };
    const auto engine = CreateKQVEngine(KqvEngineType::kRoom, std::move(options));
    const auto settings = engine->GetSettingService();
    settings->SetAppID("d");
    settings->SetAppKey("app-key");
    settings->SetDataPath(data.path);
    settings->SetDeviceId("device-1");
    for (const auto set : {&KQVSettingService::SetAppName, &KQVSettingService::SetAppVersion,
                           &KQVSettingService::SetOSName, &KQVSettingService::SetOSVersion,
                           &KQVSettingService::SetDeviceName, &KQVSettingService::SetDeviceType})
      ((*settings).*set)("test");
    settings->SetEnvType(wqx::WQXEnvType::online);
    settings->SetAuthTokenCallback(
        [](const std::string&, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& answer, int) {
          answer->OnSuccess({"access", "refresh"});
        });
    engine->RegisterModule(room::RoomModule::GetModuleInfo());
    engine->Start(started, [started](const WQXError&) { started(); });
    return engine;
  }
};

TEST_F(TwoBackends, CarryAUserOneAfterTheOther) {
  rooms.RefuseRegistrations(401, 100000);
  Journal journal;
  const auto engine = Start(200ms, [&] { journal.Add("started"); });
  journal.With("started", 1);
  engine->CreateKQVManager(
      "ann", [](const auto& manager) { manager->GetAuthService()->Login(); }, nullptr);
  ASSERT_FALSE(service.WaitFor("/reg").empty());
  const auto auth = engine->GetKQVManager("ann")->GetAuthService();
  while (auth->GetConnectionStatus() != wqx::WQXConnectionStatus::CsAuthed) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kMessaging);

  room::RoomModule::GetModule("ann")->GetRpcInterface()->EnterRoom(
      {"lobby", "Ann", "", {}}, [&](const auto&) { journal.Add("entered"); }, nullptr);
  journal.With("entered", 1);
  auth->Logout([&] { journal.Add("out"); }, nullptr);
  journal.With("out", 1);
  auth->Login();
  EXPECT_EQ(service.WaitFor("/reg", 2).size(), 2u);
}

// In every second round nobody gets in on the room link. Users come, call, sign out and in, and go, while
// backends change and the engine ends.
TEST_F(TwoBackends, GiveEveryCallOneOutcome) {
  for (int round = 0; round < 30; ++round) {
    rooms.RefuseRegistrations(401, round % 2 ? 100000 : 0);
    OpenCalls call;
    const auto engine = Start(std::chrono::milliseconds(1 + round % 7 * 5), call());
    std::vector<std::thread> users;
    for (const std::string uid : {"ann", "bob", "cid"})
      users.emplace_back([&, uid] {
        const auto create = call();
        const auto sign_in = [create](const std::shared_ptr<KQVManager>& manager) {
          create();
          manager->GetAuthService()->Login();
        };
        engine->CreateKQVManager(uid, sign_in, create);
        for (int step = 0; step < 20; ++step) {
          if (const auto rpc = room::RoomModule::GetModule(uid)->GetRpcInterface()) {
            const auto enter = call();
            rpc->EnterRoom({"lobby", uid, "", {}}, enter, enter);
          }
          std::this_thread::sleep_for(std::chrono::milliseconds(1 + round % 3));
          const auto manager = step == 10 && round % 3 == 0 ? engine->GetKQVManager(uid) : nullptr;
          if (!manager) continue;
          const auto logout = call();
          manager->GetAuthService()->Logout(logout, logout);
          manager->GetAuthService()->Login();
        }
        if (round % 4 != 0) return;
        const auto release = call();
        engine->ReleaseKQVManager(uid, release, release);
      });
    for (auto& user : users) user.join();
    KQVEngine::ReleaseKQVEngine();
    EXPECT_EQ(call.Count(), 0) << "calls without an outcome in round " << round;
  }
}

}  // namespace
}  // namespace tessmar::kqv
