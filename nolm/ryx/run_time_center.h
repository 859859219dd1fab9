// What the process knows of the server's clock, and whether the application is in the foreground.
#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>

#include "nolm/base/logger.h"

namespace nolm::ryx {

/// From any thread. The estimate outlives the process in a file of the settings' root path.
class RunTimeCenter {
 public:
  static RunTimeCenter& GetInstance();

  void EnterForeground() { is_foreground_ = true; }
  void EnterBackground() { is_foreground_ = false; }
  bool is_foreground() const { return is_foreground_; }

  /// Milliseconds since 1970: the server's time as last heard, moved on; this device's while nothing is
  /// known.
  std::int64_t service_time();

  /// The server's time as an answer carried it, and the milliseconds that the exchange took. Slow exchanges
  /// don't replace better ones.
  void set_service_time(std::int64_t server_time, std::int64_t rt_cost);

 private:
  void LoadLocalSetting();

  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  std::atomic<bool> is_foreground_ = true;
  std::mutex mutex_;
  // All in milliseconds, as they were when the estimate was made.
  std::int64_t service_time_ = 0;  // 0: there is none yet
  std::int64_t sys_start_timestamp_ = 0;
  std::int64_t rt_cost_ = 0;
};

}  // namespace nolm::ryx
