// A module's call from its request to its answer: over the room link, and over the long link that takes its
// place.
#include <benchmark/benchmark.h>

#include <future>

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/network/room.h"
#include "tests/service/long_link_service.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace tessmar;
using kqv::KQVSettingService;

// Both services run in either case, and endpoint_type only decides which address the discovery
// answer names. Connecting and logging in come before the timed loop, so that it holds nothing but
// calls.
void Call(benchmark::State& state, const char* endpoint_type) {
  zunaloop::SetLogSettings({{}, zunaloop::kFatal, {}});
  room_service::RoomService rooms({.record = false});
  room_service::LongLinkService long_link(&rooms);
  const bool room = std::string_view(endpoint_type) == "meta";
  const std::string address =
      room ? nolm::base::Concat("tls://", rooms.host(), ':', rooms.port()) : long_link.address();
  rooms.SetDiscoveryAnswer({nolm::base::Concat(R"({"success":true,"result":[{"type":")", endpoint_type,
                                               R"(","endpoint":")", address, "\"}]}")});
  nolm::base::SetDeployment(rooms.deployment());

  const TempFolder folder;
  const auto engine = kqv::KQVEngine::CreateKQVEngine(kqv::KqvEngineType::kRoom);
  const auto settings = engine->GetSettingService();
  settings->SetDataPath(folder.path);
  // A list of pointers to member functions: each of these settings gets the same "x".
  for (const auto set :
       {&KQVSettingService::SetAppID, &KQVSettingService::SetAppKey, &KQVSettingService::SetAppName,
        &KQVSettingService::SetAppVersion, &KQVSettingService::SetOSName, &KQVSettingService::SetOSVersion,
        &KQVSettingService::SetDeviceName, &KQVSettingService::SetDeviceType,
        &KQVSettingService::SetDeviceId})
    ((*settings).*set)("x");
  settings->SetAuthTokenCallback(
      [](const std::string&, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& answer, int) {
        answer->OnSuccess({"access", "refresh"});
      });
  engine->Start(nullptr, nullptr);
  // The manager comes through a callback, and the promise holds this thread until it is there.
  std::promise<std::shared_ptr<kqv::KQVManager>> made;
  engine->CreateKQVManager(
      "alice", [&](const auto& manager) { made.set_value(manager); }, nullptr);
  const auto manager = std::dynamic_pointer_cast<kqv::KQVManagerEx>(made.get_future().get());
  manager->GetAuthService()->Login();
  // Polls without a time limit. Calls sent before this status would have the login in their time.
  while (manager->GetAuthService()->GetConnectionStatus() != wqx::WQXConnectionStatus::CsAuthed)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));

  // One call at a time. Both callbacks refer to the promise of this iteration, so the iteration
  // must not end before one of them has set it.
  for (auto _ : state) {
    std::promise<bool> answered;
    manager->Send(
        "RoomOnline/getRoomList",
        [](nolm::idl::Encoder& out) {
          Write(out, room::GetRoomListReq{"x", 1, 10});
        },
        nolm::idl::Answer(std::function([&](const room::GetRoomListRsp&) { answered.set_value(true); })),
        [&](const nolm::base::ErrorResult&) { answered.set_value(false); });
    if (!answered.get_future().get()) state.SkipWithError("a call failed");
  }
  kqv::KQVEngine::ReleaseKQVEngine();
}
// Real time, because the measuring thread sleeps in get() while others do the work; its own CPU
// time would leave that out.
BENCHMARK_CAPTURE(Call, room_link, "meta")->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Call, long_link, "longlink")->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
