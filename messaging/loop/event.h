// Lets one thread wait for another.
#pragma once
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace zunaloop {

/// A signal wakes one waiter, or the next one that comes. Several before that count once.
class AutoResetWaitableEvent {
 public:
  void Signal() {
    std::lock_guard lock(mutex_);
    signalled_ = true;
    changed_.notify_one();  // inside the lock: the woken thread may destroy this object
  }

  void Wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return std::exchange(signalled_, false); });
  }

  /// True when no signal came in time.
  bool WaitWithTimeout(std::chrono::nanoseconds limit) {
    std::unique_lock lock(mutex_);
    return !changed_.wait_for(lock, limit, [this] { return std::exchange(signalled_, false); });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool signalled_ = false;
};

}  // namespace zunaloop
