// What it takes to keep pushed objects until somebody has taken them.
#include <benchmark/benchmark.h>

#include <semaphore>

#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_service.h"
#include "nolm/base/crypto.h"
#include "tests/support/temp_folder.h"

namespace {

using tessmar::wqx::SyncDataObject;
using Store = tessmar::wqx::SyncPlusDatabaseImpl;

// 10,000 objects come, are read and go, in packages as the service sends them.
void QueueObjects(benchmark::State& state, const std::string& key) {
  // 10,000 / 200 = 50 packages each way. kPackage must divide kObjects, because each package read
  // is expected to be full.
  constexpr int kObjects = 10'000, kPackage = 200;
  zunaloop::SetLogSettings({{}, zunaloop::kError, {}});
  const TempFolder folder;
  Store store(folder.path, key);
  // Stays false after the first failure, and && then skips the later calls to the store; the error
  // is reported once at the end.
  bool done = store.Open() == 0;
  SyncDataObject object;
  object.biz_type = 70;
  // The package is 200 copies of this one object, so making random bytes isn't part of the time.
  object.data = nolm::base::RandomBytes(500);
  std::vector<SyncDataObject> package(kPackage, object);
  for (auto _ : state) {
    // Everything is put before anything is taken, so reading begins with all 10,000 objects in the
    // store.
    for (int put = 0; put < kObjects; put += kPackage) done = done && store.Put("sync", package);
    for (int taken = 0; taken < kObjects; taken += kPackage) {
      // The arguments are the same each time: Next moves on only because Remove has taken away the
      // package before.
      const auto next = store.Next("sync", 70, 0, kPackage);
      done = done && next && next->size() == kPackage && store.Remove("sync", *next);
    }
  }
  if (!done) state.SkipWithError("the store failed");
  state.SetItemsProcessed(state.iterations() * kObjects);
  store.Close();
}
BENCHMARK_CAPTURE(QueueObjects, plain, "")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(QueueObjects, enciphered, "0123456789abcdef")->UseRealTime()->Unit(benchmark::kMillisecond);

// Pushes come, `at_once` of them before the first is answered, and a handler takes their objects.
struct Service final : tessmar::wqx::SyncPlusRpc {
  using Point = nolmidl::SyncInfoModel;
  void GetDiff(const Point&, const Outcome<nolmidl::SyncPushPackageModel>&) override {}
  void GetState(const Point&, const Outcome<Point>&) override {}
  void AckDiff(const Point&) override {}
  // Keeps the callback of one topic, the one PushObjects names in its protocol info. The benchmark
  // calls it in place of a server, so it must have been set before the first push.
  void Subscribe(const std::string& topic, std::function<void(tessmar::wqx::SyncPush)> on_push) override {
    if (topic == "synca") push = std::move(on_push);
  }
  std::function<void(tessmar::wqx::SyncPush)> push;
};
struct Handler final : tessmar::wqx::WQXSyncPlusPackageDataHandler {
  // The same type that PushObjects gives its objects; the two have to agree for the handler to get
  // them.
  std::vector<std::int32_t> OnSupportTypes() override { return {70000}; }
  std::string OnGetTag() override { return "handler"; }
  void OnReceived(const std::vector<tessmar::wqx::WQXSyncData>& items, const tessmar::wqx::WQXSyncDataExtend&,
                  const std::shared_ptr<tessmar::wqx::WQXSyncPlusAck>& ack) override {
    ack->OnSuccess();
    // Counts objects, not calls, so it doesn't matter how they are grouped. The count has to hit 0
    // exactly to release the waiting benchmark.
    if ((left -= items.size()) == 0) done.release();
  }
  std::atomic<std::size_t> left = 0;
  std::binary_semaphore done{0};
};

void PushObjects(benchmark::State& state) {
  using namespace tessmar::wqx;
  constexpr std::int64_t kObjects = 10'000;
  const std::int64_t size = state.range(0);
  const TempFolder folder;
  zunaloop::SetLogSettings({{}, zunaloop::kError, {}});
  // Declared before sync and so destroyed after it: sync is given the loops of these threads.
  SyncThreads threads;
  const auto handler = std::make_shared<Handler>();
  const auto receivers = std::make_shared<SyncReceivers>();
  receivers->AddSyncDataHandler(70, handler);
  const auto service = std::make_shared<Service>();
  const auto sync = std::make_shared<WQXSyncServiceImpl>(
      std::make_shared<const SyncUser>(
          SyncUser{threads.sync.loop(), threads.calls.loop(), service, [receivers] { return receivers; }}),
      std::vector<WQXSyncProtocolInfo>{{"synca", 70, "room", 0}});
  if (sync->Open(folder.path, "0123456789abcdef", nullptr) != 0) return state.SkipWithError("store");

  // Runs on over the iterations, so no number is used twice in the same store.
  std::int64_t seq = 0;
  // One slot for each push that may be unanswered. acquire blocks when none is free, and the
  // answer to a push gives its slot back.
  std::counting_semaphore<> free(state.range(1));
  for (auto _ : state) {
    handler->left = kObjects;
    for (std::int64_t put = 0; put < kObjects; put += size, seq += size) {
      free.acquire();
      // With size 20 and seq 40 the package starts {41, 60, 40, 40}: it covers 41 to 60 and
      // follows on 40. A gap between packages would break this chain.
      nolmidl::SyncPushPackageModel package{seq + 1, seq + size, seq, seq, false, {}, seq, {}, {}};
      package.data = std::vector<nolmidl::SyncDataModel>(
          size, {70000, nolm::base::RandomBytes(500), 70, std::string("trace")});
      service->push({{std::move(package), {}, {}}, [&free](int) { free.release(); }});
    }
    // Waits until the handler has had all objects, not just until the pushes are answered.
    handler->done.acquire();
  }
  state.SetItemsProcessed(state.iterations() * kObjects);
  sync->Close();
}
// {1, 50} is 10,000 pushes of one object with up to 50 open; {20, 1} is 500 pushes of 20, each
// answered before the next. The package size must divide 10,000, or the handler's count would miss
// 0.
BENCHMARK(PushObjects)
    ->ArgNames({"package", "at_once"})
    ->Args({1, 50})
    ->Args({20, 1})
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
