/*
 * Gathers callbacks that wait for a registration and answers them together: with its result, with
 * a time-out, or with an unknown error when the monitor goes. One timer serves them all.
 */
#include "nolm/ryx/check_auth_monitor.h"

#include <utility>

#include "nolm/ryx/local_error.h"

namespace nolm::ryx {

CheckAuthMonitor::~CheckAuthMonitor() {
  TriggerCheckAuthCallback(false, ErrorResultHelper::BuildLocalError(ErrorCode::kUnknown));
}

void CheckAuthMonitor::AddCheckAuthCallback(AuthCallback callback) {
  if (callback) callbacks_.push_back(std::move(callback));
}

void CheckAuthMonitor::StartSubscribeTimerIfNeed(std::int64_t milliseconds) {
  // A running timer is not extended, so a callback added later may wait for less than the full
  // time.
  if (timer_id_ != EventLoop::kInvalidTimerId) return;
  // The timer can't outlive the monitor: both belong to the session loop, and the destructor removes it.
  timer_id_ = context_->session_loop->AddTimer(milliseconds, [this] {
    timer_id_ = EventLoop::kInvalidTimerId;
    TriggerCheckAuthCallback(false, ErrorResultHelper::BuildLocalError(ErrorCode::kTimeout));
  });
}

void CheckAuthMonitor::CancelSubscribeTimer() {
  context_->session_loop->RemoveTimer(std::exchange(timer_id_, EventLoop::kInvalidTimerId));
}

void CheckAuthMonitor::TriggerCheckAuthCallback(bool success, const base::ErrorResult& error) {
  CancelSubscribeTimer();
  context_->logger.Info("[subscribe] succ=", success, ", error=", base::Printable(error.ToString()));
  // The list is emptied before the first call, so a callback that adds another doesn't disturb
  // this loop; the new one waits for the next result.
  for (const auto& callback : std::exchange(callbacks_, {})) callback(success, error);
}

}  // namespace nolm::ryx
