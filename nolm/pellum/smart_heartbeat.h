// Finds, for each network, the longest pause between heartbeats that its routers let a connection live
// through.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "nolm/base/logger.h"

namespace pellum::link {

/// Texts by key, by section: "[section]" lines, each followed by its "key=value" lines.
using IniSections = std::map<std::string, std::map<std::string, std::string>>;
IniSections ParseIni(std::string_view text);  // leaves out what it can't read
std::string DumpIni(const IniSections& sections);

/// Used by one thread at a time. Whoever sends the heartbeats tells it how each went. Longer pauses are only
/// tried while the application rests in the background.
class SmartHeartbeat {
 public:
  using Millis = std::chrono::milliseconds;

  /// What is learned is kept in the file. Without one it learns nothing, and always uses the shortest
  /// pause.
  explicit SmartHeartbeat(std::filesystem::path file = {});

  Millis GetNextHeartbeatInterval() const;

  void OnLongLinkEstablished();
  void OnLongLinkDisconnect();
  /// `measured` is the pause that the device really made: one that sleeps in between makes longer ones.
  void NotifyHeartbeatReq(Millis planned, Millis measured);
  void NotifyHeartbeatResult(Millis interval, bool success);

  std::atomic<bool> is_foreground = false, is_active = true;  // from any thread

  enum HeartType { kUndecided, kNormal, kDoze };
  struct NetHeartbeatInfo {
    std::string label;  // none: the network isn't known
    int net_type = -1;
    Millis cur_heart{170'000};
    int heart_type = kUndecided;
    bool is_stable = false;             // found; otherwise still looking
    std::int64_t last_modify_time = 0;  // seconds since 1970
    int fail_heart_count = 0, cur_succ_count = 0;
    int min_heart_fail = 0;  // failures in a row before the connection has proven itself
  };
  enum class Action {
    kFound,         // the longest pause of this network
    kProbing,       // begins to look for it anew
    kStableFailed,  // a heartbeat has failed although it was found
    kMinFailed,     // six in a row have failed with the shortest pause
  };

  std::function<void(Action action, const NetHeartbeatInfo& info)> report_callback;  // may be empty

 private:
  bool IsDozeStyle() const;
  void Report(Action action) const {
    if (report_callback) report_callback(action, info_);
  }
  void Change(Millis heart, bool stable);
  void Load();
  void Save();
  void LimitSize();

  const nolm::base::Logger logger_ = nolm::base::LoggerFactory::GetLogger("nolm.ryx");
  const std::filesystem::path file_;
  IniSections sections_;
  NetHeartbeatInfo info_;
  int success_heart_count_ = 0, doze_count_ = 0, normal_count_ = 0;
};

}  // namespace pellum::link
