// The log of the public API.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "api/Export.h"

class HALVERN_API TEQOLoggerManagerDelegate {
 public:
  virtual ~TEQOLoggerManagerDelegate() = default;
  virtual void onLogMessage(const std::string& line) = 0;  // on the thread that logs, on several at once
};

/// Stamps the lines that reach the level and hands them to the delegate; without one they are dropped.
class HALVERN_API TEQOLoggerManager {
 public:
  enum Level : std::int64_t { kVerbose, kDebug, kInfo, kWarning, kError };

  static TEQOLoggerManager& sharedInstance();

  void log(std::string_view text, std::int64_t level);
  std::int64_t loggerLevel() const { return level_; }
  void setLoggerLevel(std::int64_t level) { level_ = level; }
  void setDelegate(std::weak_ptr<TEQOLoggerManagerDelegate> delegate);

 private:
  std::atomic<std::int64_t> level_ = kInfo;
  std::mutex mutex_;
  std::weak_ptr<TEQOLoggerManagerDelegate> delegate_;
};
