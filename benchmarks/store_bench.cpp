// What enciphering costs the queue of pushed objects.
#include <benchmark/benchmark.h>
#include <stdlib.h>

#include <filesystem>

#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_store.h"
#include "nolm/base/crypto.h"
#include "nolm/base/file.h"

namespace {

using tessmar::wqx::SyncDataObject;
using Store = tessmar::wqx::SyncPlusDatabaseImpl;

// 10,000 objects come, are read and go, in packages as the service sends them.
void QueueObjects(benchmark::State& state, const std::string& key) {
  constexpr int kObjects = 10'000, kPackage = 200;
  zunaloop::SetLogSettings({{}, zunaloop::kError, {}});
  std::string folder = (std::filesystem::temp_directory_path() / "store.XXXXXX").string();
  Store store(mkdtemp(folder.data()), key);
  bool done = store.Open() == 0;
  SyncDataObject object;
  object.biz_type = 70;
  object.data = nolm::base::RandomBytes(500);
  std::vector<SyncDataObject> package(kPackage, object);
  for (auto _ : state) {
    for (int put = 0; put < kObjects; put += kPackage) done = done && store.Put("sync", package);
    for (int taken = 0; taken < kObjects; taken += kPackage) {
      const auto next = store.Next("sync", 70, 0, kPackage);
      done = done && next && next->size() == kPackage && store.Remove("sync", *next);
    }
  }
  if (!done) state.SkipWithError("the store failed");
  state.SetItemsProcessed(state.iterations() * kObjects);
  store.Close();
  nolm::base::RemoveTree(folder);
}
BENCHMARK_CAPTURE(QueueObjects, plain, "")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(QueueObjects, enciphered, "0123456789abcdef")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
