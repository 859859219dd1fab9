#include "nolm/pellum/task_profile.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "nolm/base/logger.h"
#include "nolm/base/text.h"
#include "platform/network.h"

namespace pellum::link {
namespace {

/// What differs between networks.
struct Pace {
  std::int64_t task_delay, bytes_per_second, proven, unknown, longest, rest;
};
const Pace& CurrentPace() {
  static constexpr Pace kMobile{3000, 4096, 10000, 15000, 30000, 16000};
  static constexpr Pace kOther{1500, 12288, 7000, 12000, 22000, 5333};
  return platform::CurrentNetwork().kind == platform::NetworkKind::kMobile ? kMobile : kOther;
}

std::uint64_t TimeoutOf(const Task& task) {
  const std::int64_t tries = task.retry_count > 0 ? task.retry_count + 1 : 1;
  const std::int64_t each = std::max(task.server_process_cost, 0) + 10000;
  const std::int64_t all = tries * each + 30000;
  return task.total_timeout > 0 ? std::min<std::int64_t>(task.total_timeout, all) : all;
}

}  // namespace

std::uint32_t Task::NextId() {
  static std::atomic<std::uint32_t> gs_taskid = 1;
  return gs_taskid++;
}

DnsProfile::DnsProfile() : start_time(Ticks()) {}

void DnsProfile::OnFailed() {
  error_type = kEctUserClose;
  error_code = -1;
}

TaskProfile::TaskProfile(Task its_task, std::int32_t link_type)
    : task(std::move(its_task)),
      link_type(link_type),
      task_timeout(TimeoutOf(task)),
      start_time(Ticks()),
      remain_retry_count(task.retry_count) {}

void TaskProfile::SetLastFailedStatus() {
  if (remain_retry_count > 0) last_failed_status = current_status;
}

bool CompareTask(const TaskProfile& a, const TaskProfile& b) { return a.task.priority < b.task.priority; }

std::uint64_t FirstPkgTimeout(std::int64_t init, std::int64_t send_length, std::int64_t send_count,
                              std::int64_t dynamic_status, std::int32_t extra) {
  if (init > 3600'000) nolm::base::LoggerFactory::GetLogger("nolm.ryx").Error("[Pellum]:server_cost:", init);
  const Pace& pace = CurrentPace();
  const std::int64_t delay = send_count * pace.task_delay;
  if (init == 0 && dynamic_status == 2) return pace.proven + delay;
  const std::int64_t transfer = send_length * 1000 / pace.bytes_per_second + delay;
  if (init > 0) return init + transfer;
  return std::min(pace.unknown + transfer + (extra > 0 ? 0 : 5000), pace.longest);
}

std::uint64_t ReadWriteTimeout(std::int64_t first_pkg_timeout) {
  return first_pkg_timeout + CurrentPace().rest;
}

TrackSequence::TrackSequence() : start_time_(Ticks()) {}

std::string TrackSequence::MergeChannel(std::int32_t a, std::int32_t b, std::int32_t c, bool flag,
                                        std::int32_t d, std::int32_t e, std::int32_t f) {
  text_ += nolm::base::Concat(Ticks() - start_time_, "_", a, "_", b, "_", c, "_", e, "_", d, "_",
                              flag ? "true" : "false", "_", f, "-");
  return text_;
}

}  // namespace pellum::link
