// Users who move from the room link to the long link, over the real ones.
#include <gtest/gtest.h>

#include <thread>

#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/network/room.h"
#include "tests/messaging/engine/long_link_world.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;

struct TwoBackends : testing::Test, wqx::LongLinkWorld {
  ~TwoBackends() override { KQVEngine::ReleaseKQVEngine(); }
};

TEST_F(TwoBackends, CarryAUserOneAfterTheOther) {
  auto deployment = rooms.deployment();
  deployment.longlink_address = service.address();
  nolm::base::SetDeployment(deployment);
  rooms.RefuseRegistrations(401, 100000);

  Journal journal;
  const auto engine = CreateKQVEngine(KqvEngineType::kRoom, {.login_limit = 200ms, .check_interval = 1ms});
  const auto settings = engine->GetSettingService();
  Fill(*settings);
  settings->SetEnvType(wqx::WQXEnvType::online);
  settings->SetAuthTokenCallback([](const auto&, const auto& answer, int) {
    answer->OnSuccess({"access", "refresh"});
  });
  engine->RegisterModule(room::RoomModule::GetModuleInfo());
  engine->Start([&] { journal.Add("started"); }, nullptr);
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

}  // namespace
}  // namespace tessmar::kqv
