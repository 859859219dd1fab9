// The calls into a link's owner, in order, on one thread.
#pragma once
#include <condition_variable>
#include <cstddef>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

#include "nolm/base/guarded.h"

namespace tanvel_client {

/// Takes calls in bursts: each costs one lock and one wake-up, however many it holds. With replies that come
/// by the hundred thousand a second, that is most of their cost. A `Call` is made with `call()`; what it
/// throws is logged.
template <class Call>
class CallbackQueue {
 public:
  /// Takes them all and leaves the vector empty. From any thread.
  void Post(std::vector<Call>& calls) {
    if (calls.empty()) return;
    {
      std::lock_guard lock(mutex_);
      if (queue_.empty())
        queue_.swap(calls);
      else
        queue_.insert(queue_.end(), std::make_move_iterator(calls.begin()),
                      std::make_move_iterator(calls.end()));
    }
    calls.clear();
    changed_.notify_one();
  }
  /// `Run` ends once all calls have been made.
  void Finish() {
    {
      std::lock_guard lock(mutex_);
      finished_ = true;
    }
    changed_.notify_one();
  }

  void Run() {
    while (Take(true)) Next();
  }
  /// In a call, on the thread that runs: makes all the others before it returns.
  void Drain() {
    while (Take(false)) Next();
  }

 private:
  bool Take(bool wait) {
    if (next_ < taken_.size()) return true;
    taken_.clear();
    next_ = 0;
    std::unique_lock lock(mutex_);
    if (wait) changed_.wait(lock, [this] { return finished_ || !queue_.empty(); });
    taken_.swap(queue_);
    return !taken_.empty();
  }
  void Next() {
    Call call = std::move(taken_[next_++]);  // a nested Drain may clear `taken_`
    nolm::base::Guarded("a callback of the link", call);
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<Call> queue_;
  bool finished_ = false;
  std::vector<Call> taken_;  // these two: only on the thread that runs
  std::size_t next_ = 0;
};

}  // namespace tanvel_client
