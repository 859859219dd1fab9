#include "nolm/ryx/run_time_center.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>

#include "nolm/base/file.h"
#include "nolm/idl/model.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

struct RuntimeCache {
  idl::ModelValue<std::int64_t> local_timestamp, rt_cost, service_time;
};

// Empty while the engine has named no folder.
std::filesystem::path CacheFile() {
  const std::filesystem::path root = Setting::Get()->root_path;
  return root.empty() ? root : root / "runtime_cache.json";
}

// Sums of such times can't overflow.
bool IsTime(std::int64_t milliseconds) { return milliseconds > 0 && milliseconds < std::int64_t{1} << 53; }

std::optional<RuntimeCache> ReadCache(const std::filesystem::path& file) {
  RuntimeCache cache;
  const auto text = file.empty() ? std::nullopt : base::ReadFile(file);
  if (text && idl::FromJsonString(*text, &cache) && IsTime(cache.service_time.value) &&
      IsTime(cache.local_timestamp.value) && cache.rt_cost.has)
    return cache;
  return std::nullopt;
}

// By which the server's clock is ahead of this device's.
std::int64_t Difference(const RuntimeCache& cache) {
  return cache.service_time.value - cache.local_timestamp.value;
}

}  // namespace

RunTimeCenter& RunTimeCenter::GetInstance() {
  static auto& center = *new RunTimeCenter;
  return center;
}

std::int64_t RunTimeCenter::service_time() {
  std::lock_guard lock(mutex_);
  if (service_time_ == 0) LoadLocalSetting();
  return service_time_ + DateTime::ElapsedMillis() - sys_start_timestamp_;
}

void RunTimeCenter::set_service_time(std::int64_t server_time, std::int64_t rt_cost) {
  if (!IsTime(server_time)) return;
  std::unique_lock lock(mutex_);
  if (rt_cost >= rt_cost_ && rt_cost >= 1000 && rt_cost_ != 0) return;
  service_time_ = server_time + rt_cost / 2;
  sys_start_timestamp_ = DateTime::ElapsedMillis();
  rt_cost_ = std::max<std::int64_t>(rt_cost, 1);  // 0 stands for none
  const RuntimeCache cache{DateTime::CurrentMillis(), rt_cost_, service_time_};
  lock.unlock();

  logger_.Info("sync service_time=", cache.service_time.value, ", local_time=", cache.local_timestamp.value,
               ", rt_cost=", rt_cost);
  const auto file = CacheFile();
  if (file.empty()) return;
  // Every heartbeat comes here, on the thread of all accounts, and a write waits for the disk.
  if (const auto saved = ReadCache(file); saved && std::abs(Difference(cache) - Difference(*saved)) < 1000)
    return;
  std::string text;
  idl::ToJsonString(cache, &text);
  if (!base::ReplaceFile(file, text)) logger_.Error("runtime center save server info failed .");
}

void RunTimeCenter::LoadLocalSetting() {
  service_time_ = DateTime::CurrentMillis();
  sys_start_timestamp_ = DateTime::ElapsedMillis();
  rt_cost_ = 0;
  if (const auto cache = ReadCache(CacheFile())) {
    rt_cost_ = cache->rt_cost.value;
    service_time_ += Difference(*cache);
  } else {
    logger_.Warn("runtime-center load local-setting failure, will use local_timestamp, local_timestamp",
                 service_time_);
  }
}

}  // namespace nolm::ryx
