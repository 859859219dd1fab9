// What every message, task and log statement goes through.
#include <benchmark/benchmark.h>

#include <string>
#include <thread>
#include <vector>

#include "messaging/loop/log_message.h"
#include "nolm/base/logger.h"
#include "nolm/base/task_loop.h"
#include "nolm/idl/model.h"
#include "roomsdk/network/room.h"

namespace {

using tessmar::room::GetRoomDetailRsp;

// A reply with 20 plugins, each with an extension map, so that nested lists and maps weigh in the
// result. It is the same at each call, which makes the writers and readers comparable.
GetRoomDetailRsp RoomDetail() {
  GetRoomDetailRsp detail;
  detail.roomId = "6f1c2f4e-7a55-4c0c-9d7e-2d0c3b1f8a10";
  detail.title = "A room with many plugins";
  detail.ownerId = "teacher";
  for (int i = 0; i < 20; ++i) {
    auto& plugin = detail.pluginInstanceModelList.emplace_back();
    plugin.pluginId = "chat";
    plugin.instanceId = "instance-" + std::to_string(i);
    plugin.createTime = 1700000000000 + i;
    plugin.extension = {{"status", "1"}};
  }
  return detail;
}

// The writer is a template argument, so one body serves both formats.
template <auto kWrite>
void Write(benchmark::State& state) {
  const GetRoomDetailRsp detail = RoomDetail();
  // Kept across iterations: clear() leaves the capacity as it is, so growing the string is paid
  // for at the start and not in each round.
  std::string text;
  for (auto _ : state) {
    text.clear();
    kWrite(detail, &text);
    benchmark::DoNotOptimize(text.data());
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(Write<nolm::idl::Pack<GetRoomDetailRsp>>)->Name("RoomDetail/Pack");
BENCHMARK(Write<nolm::idl::ToJsonString<GetRoomDetailRsp>>)->Name("RoomDetail/ToJson");

// Writes the text once with kWrite, outside the timed loop, and then only reads it. The two
// arguments must be of the same format.
template <auto kWrite, auto kRead>
void Read(benchmark::State& state) {
  std::string text;
  kWrite(RoomDetail(), &text);
  for (auto _ : state) {
    // A new object for each round, so nothing is left from the round before; making and freeing
    // its strings and lists is part of the time.
    GetRoomDetailRsp detail;
    if (!kRead(text, &detail)) state.SkipWithError("unreadable");
    benchmark::DoNotOptimize(detail);
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
bool Unpack(std::string_view bytes, GetRoomDetailRsp* detail) { return nolm::idl::Unpack(bytes, detail); }
BENCHMARK(Read<nolm::idl::Pack<GetRoomDetailRsp>, Unpack>)->Name("RoomDetail/Unpack");
BENCHMARK(Read<nolm::idl::ToJsonString<GetRoomDetailRsp>, nolm::idl::FromJsonString<GetRoomDetailRsp>>)
    ->Name("RoomDetail/FromJson");

void PostFromFourThreads(benchmark::State& state) {
  // Shared out evenly: 1,000,000 / 4 = 250,000 posts from each thread.
  constexpr int kTasks = 1'000'000;
  for (auto _ : state) {
    nolm::base::WorkThread loop("loop");
    std::vector<std::thread> posters;
    for (int i = 0; i < 4; ++i)
      posters.emplace_back([&] {
        for (int j = 0; j < kTasks / 4; ++j) loop->Post([] {});
      });
    // All posters are joined before End(), so no Post can come after it.
    for (std::thread& poster : posters) poster.join();
    loop->End();
  }
  state.SetItemsProcessed(state.iterations() * kTasks);
}
BENCHMARK(PostFromFourThreads)->UseRealTime()->Unit(benchmark::kMillisecond);

// Each iteration makes one statement through either logger, so the time shown is that of the pair.
void LogBelowTheLevel(benchmark::State& state) {
  const nolm::base::Logger logger;
  int id = 0;
  for (auto _ : state) {
    zunaloop::Log(zunaloop::kDebug, "[kqv] id=", ++id);
    logger.Debug("[net] id=", id);
    benchmark::DoNotOptimize(id);
  }
}
BENCHMARK(LogBelowTheLevel);

}  // namespace

BENCHMARK_MAIN();
