// Users who move from the room link to the long link, over the real ones.
#include <gtest/gtest.h>

#include <thread>

#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/network/room.h"
#include "tests/messaging/backend/long_link_world.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;

struct TwoBackends : testing::Test, wqx::LongLinkWorld {
  ~TwoBackends() override { KQVEngine::ReleaseKQVEngine(); }

  /// An engine that signs Ann in.
  std::shared_ptr<KQVEngine> Start(const std::string& longlink_address,
                                   KqvEngineType type = KqvEngineType::kRoom,
                                   const std::string& host_address = {}) {
    auto deployment = rooms.deployment();
    deployment.longlink_address = longlink_address;
    nolm::base::SetDeployment(deployment);
    const auto engine = CreateKQVEngine(type, {.login_limit = 200ms});
    const auto settings = engine->GetSettingService();
    Fill(*settings);
    settings->SetLonglinkServerAddress(host_address);
    if (type == KqvEngineType::kRoom) settings->SetEnvType(wqx::WQXEnvType::online);
    settings->SetAuthTokenCallback([](const auto&, const auto& answer, int) {
      answer->OnSuccess({"access", "refresh"});
    });
    engine->RegisterModule(room::RoomModule::GetModuleInfo());
    engine->Start([this] { journal.Add("started"); }, nullptr);
    journal.With("started", 1);
    engine->CreateKQVManager(
        "ann", [](const auto& manager) { manager->GetAuthService()->Login(); }, nullptr);
    return engine;
  }

  Journal journal;
};

// A device may be offline when the engine starts, and servers move.
TEST_F(TwoBackends, LearnWhereTheServersAreNow) {
  const auto list = [this](const room_service::LongLinkService& server) {
    rooms.SetDiscoveryAnswer({nolm::base::Concat(
        R"({"success":true,"result":[{"type":"longlink","endpoint":")", server.address(), "\"}]}")});
  };
  rooms.Disturb("/reg", room_service::Reply::kLose, INT_MAX);
  rooms.SetDiscoveryAnswer({"", 503});
  Start("tls://127.0.0.1:1");
  while (KQVEngine::GetEngineType() != KqvEngineType::kMessaging) std::this_thread::sleep_for(1ms);
  list(service);
  ASSERT_FALSE(service.WaitFor("/reg").empty());

  room_service::LongLinkService another(&rooms);
  list(another);
  service.Listen(false);
  EXPECT_FALSE(another.WaitFor("/reg").empty());
}

TEST_F(TwoBackends, MessagingEngineNeedsNoDiscovery) {
  constexpr auto kMessaging = KqvEngineType::kMessaging;
  EXPECT_EQ(CreateKQVEngine(kMessaging, {}) ? KQVEngine::GetEngineType() : KqvEngineType::kNone, kMessaging);
  KQVEngine::ReleaseKQVEngine();
  Start(service.address(), kMessaging);
  EXPECT_EQ(service.WaitFor("/reg", 1).size(), 1u);
  KQVEngine::ReleaseKQVEngine();
  Start("tls://127.0.0.1:1", kMessaging, service.address());
  EXPECT_EQ(service.WaitFor("/reg", 2).size(), 2u);
  EXPECT_TRUE(rooms.Received("/cluster/getEndpoint").empty());
}

TEST_F(TwoBackends, CarryAUserOneAfterTheOther) {
  rooms.RefuseRegistrations(401, 100000);
  const auto engine = Start(service.address());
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
