// Who waits for a connection's registration.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

/// Every callback is called once, with the next result at the latest when the monitor goes. On the session
/// loop.
class CheckAuthMonitor {
 public:
  explicit CheckAuthMonitor(std::shared_ptr<UserContext> context) : context_(std::move(context)) {}
  ~CheckAuthMonitor();

  void AddCheckAuthCallback(AuthCallback callback);  // ignores an empty one
  std::size_t QueryCallbackCount() const { return callbacks_.size(); }

  /// Without a result in time the callbacks hear of a time-out.
  void StartSubscribeTimerIfNeed(std::int64_t milliseconds);
  void CancelSubscribeTimer();

  void TriggerCheckAuthCallback(bool success, const base::ErrorResult& error);

 private:
  const std::shared_ptr<UserContext> context_;
  std::vector<AuthCallback> callbacks_;
  std::int64_t timer_id_ = EventLoop::kInvalidTimerId;
};

}  // namespace nolm::ryx
