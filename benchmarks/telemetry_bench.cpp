// What reporting an event costs its caller, and whether all events arrive, with a log service on loopback.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "tests/roomsdk/monitorhub/http_server.h"

using namespace std::chrono_literals;
using namespace tessmar::monitorhub;
using Clock = std::chrono::steady_clock;

namespace {

// 8 threads report so many events in all, each thread one every `pace_us`, through the public API's queue or
// to the module itself.
void ReportEvents(benchmark::State& state) {
  constexpr int kThreads = 8;
  // The division rounds down: 24'000 events make 3000 for each thread, 100'000 make 12'500. Losses
  // are counted against each * kThreads, so an argument that isn't a multiple of 8 doesn't show up
  // as lost events.
  const auto each = static_cast<std::size_t>(state.range(0) / kThreads);
  const auto pace = std::chrono::microseconds(state.range(1));
  const bool from_api = state.range(2);
  const Fields info{{"cdn_ip", "10.0.0.1"}, {"error_code", "0"}};
  for (auto _ : state) {
    // The server's handler adds to it while this thread polls it below, hence the atomic. It is
    // declared before the server so that it outlives the handler that refers to it.
    std::atomic<std::size_t> arrived = 0;
    HttpServer server([&](const HttpServer::Request& request) {
      arrived += LogGroupReader::Count(request.body);
      return HttpServer::kOk;
    });
    std::vector<double> costs;
    {
      const auto module = std::make_shared<MonitorhubModule>();
      TEQOMonitorHubManager manager(module);
      module->GetAppInfo()->SetDeviceId("0123456789abcdef0123456789abcdef");
      module->InitMonitorhubModule();
      module->SetConfig({2, {server.address(), "p", "ls", {"ak", "sk", "tk", 0}}, 5});
      // Every thread gets a vector of its own, at full size from the start, so that storing a
      // result needs neither a lock nor an allocation.
      std::vector<std::vector<double>> measured(kThreads, std::vector<double>(each));
      std::vector<std::thread> threads;
      for (auto& mine : measured)
        threads.emplace_back([&] {
          const auto begin = Clock::now();
          for (std::size_t i = 0; i < each; ++i) {
            // Deadlines count from `begin`, not from the last event, so a slow call doesn't shift
            // the later ones: at a pace of 1000, event 5 is due after 5 ms. At a pace of 0 each
            // deadline has passed already and the thread reports without a pause.
            std::this_thread::sleep_until(begin + i * pace);
            const auto start = Clock::now();
            if (from_api)
              manager.reportEvent(758, info);
            else
              module->ReportNormalEvent(MonitorhubEvent(758), info, 0, "");
            mine[i] = std::chrono::duration<double, std::micro>(Clock::now() - start).count();
          }
        });
      for (auto& thread : threads) thread.join();
      for (const auto& mine : measured) costs.insert(costs.end(), mine.begin(), mine.end());
      // The end of telemetry waits two seconds at most, which isn't what is measured here.
      for (const auto limit = Clock::now() + 30s; arrived < each * kThreads && Clock::now() < limit;)
        std::this_thread::sleep_for(10ms);
    }
    // The percentiles are read by index, which needs sorted values: of 24'000 the median is at
    // 12'000 and p99 at 23'760.
    std::sort(costs.begin(), costs.end());
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["median_us"] = costs[costs.size() / 2];
    state.counters["p99_us"] = costs[costs.size() * 99 / 100];
    state.counters["lost"] = static_cast<double>(each * kThreads - arrived);
    // Linux gives ru_maxrss in kilobytes. It is the peak of the whole process so far, so a later
    // row can't show less than an earlier one.
    state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
  }
}
// At a pace of 1000, 8 threads make 8000 events a second for about three seconds. One iteration is
// enough, as a further one would overwrite the counters.
BENCHMARK(ReportEvents)
    ->Args({24'000, 1000, 0})
    ->Args({24'000, 1000, 1})
    ->Args({100'000, 0, 0})
    ->Args({100'000, 0, 1})
    ->ArgNames({"events", "pace_us", "from_api"})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
