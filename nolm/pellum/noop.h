// The heartbeat of a link that keeps itself alive.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/pellum/profile.h"
#include "nolm/pellum/smart_heartbeat.h"
#include "nolm/pellum/socket.h"

namespace pellum::link {

/// When the peer is asked who it is.
enum class IdentifyMode { kNow, kNextTime, kNever };

/// What a link says to find out whether its peer is still there. A link whose owner has heartbeats of its own
/// goes without. All are called on the link's worker.
struct Noop {
  std::function<std::string()> func_request;  // empty: the link has no heartbeat
  /// Whether this is the answer. The owner then doesn't see it.
  std::function<bool(std::string_view received)> func_is_response;

  /// May be empty. The request by which the peer identifies itself takes the place of heartbeats until it is
  /// accepted. `expected` is kept for the answer.
  std::function<IdentifyMode(std::string* request, std::string* expected)> func_identify_request;
  /// Whether the peer is accepted; nothing when this is no answer to it.
  std::function<std::optional<bool>(std::string_view received, const std::string& expected)>
      func_identify_response;

  /// May be empty. All heartbeats of this run so far; the last one has just succeeded or failed.
  std::function<void(const std::vector<NoopProfile>& profiles)> ReportHeartbeatProfiles;

  std::chrono::milliseconds interval{};  // 0: what the pace has found
  std::shared_ptr<SmartHeartbeat> pace;  // of this link alone; without one it is the shortest
  std::chrono::milliseconds timeout{10'000};
  /// After so long a pause the device has slept, and the connection is probably gone.
  std::chrono::milliseconds long_pause{890'000}, short_timeout{2000};
};

/// The exchange by which the peer of one run identifies itself.
class LongLinkIdentifyChecker {
 public:
  explicit LongLinkIdentifyChecker(const Noop& noop) : noop_(noop), done_(!noop.func_identify_request) {}

  bool GetIdentifyBuffer(std::string* request);    // whether there is one to send now
  bool OnIdentifyResp(std::string_view received);  // whether this was the answer

 private:
  const Noop& noop_;
  bool done_, asked_ = false;
  std::string expected_;
};

/// The heartbeats of one run, on the link's worker.
class Heartbeats {
 public:
  using Clock = comm::Clock;

  /// Adds each heartbeat to the profiles, and drops the oldest of many.
  Heartbeats(const Noop& noop, std::vector<NoopProfile>* profiles);
  ~Heartbeats();

  std::chrono::milliseconds Interval() const;
  /// What is to be sent, after a pause that should have lasted for `planned`. Nothing while an answer is
  /// awaited.
  std::string Request(std::chrono::milliseconds planned, std::chrono::milliseconds measured);
  bool OnResponse(std::string_view received);  // whether this was an answer
  void Defer();  // nothing is read for the time being: an answer that is awaited has all its time again
  /// When the connection counts as dead; never while no answer is awaited.
  Clock::time_point deadline() const { return deadline_; }

 private:
  void End(bool success);

  const Noop& noop_;
  const std::shared_ptr<SmartHeartbeat> pace_;
  LongLinkIdentifyChecker identify_checker_{noop_};
  Clock::time_point deadline_ = Clock::time_point::max();
  std::vector<NoopProfile>& profiles_;
};

}  // namespace pellum::link
