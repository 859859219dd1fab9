// The one kind of thread that works through a queue.
#pragma once
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "nolm/base/guarded.h"
#include "nolm/base/thread.h"

namespace nolm::base {

/// Runs tasks one after the other on a thread of its own: the earlier due time first, then the earlier post.
/// An exception out of a task is logged, and the next task follows. The thread starts with the first task.
/// Everything may be called from any thread, the running task included. A `WorkThread` owns and ends it;
/// whoever only posts may hold it longer.
class TaskLoop : public std::enable_shared_from_this<TaskLoop> {
 public:
  using Clock = std::chrono::steady_clock;
  using Task = std::function<void()>;

  explicit TaskLoop(std::string name) : name_(std::move(name)) {}
  TaskLoop(const TaskLoop&) = delete;

  /// Returns the task's id, counted from 1. After the end, and when the system refuses the thread, it returns
  /// 0, and the task dies unrun. The owner is a tag for `CancelOwned`.
  std::uint64_t Post(Task task, Clock::duration delay = {}, const void* owner = nullptr) {
    const auto now = Clock::now();
    const auto due = delay < Clock::time_point::max() - now ? now + delay : Clock::time_point::max();
    std::unique_lock lock(mutex_);
    if (ended_ || !HasThread()) return 0;
    Item item{due, ++last_id_, owner, std::move(task)};
    if (delay > Clock::duration::zero())
      later_.emplace(due, std::move(item));
    else
      now_.push_back(std::move(item));
    const std::uint64_t id = last_id_;
    if (!std::exchange(sleeps_, false)) return id;
    const auto alive = weak_from_this().lock();  // the task may end the loop before this call is over
    lock.unlock();                               // else the thread would wake up only to wait for it
    changed_.notify_all();
    return id;
  }

  /// False when the task is running, has run or was cancelled.
  bool Cancel(std::uint64_t id) {
    return !TakeOut([id](const Item& item) { return item.id == id; }).empty();
  }

  /// Cancels all tasks that the owner has posted by now. None of them runs any more when it returns, unless
  /// it is called on the loop's own thread; so the caller holds no lock that they may need.
  void CancelOwned(const void* owner) {
    TakeOut([owner](const Item& item) { return item.owner == owner; });
    if (OnThisThread()) return;
    std::unique_lock lock(mutex_);
    if (const std::uint64_t running = running_; running && running_owner_ == owner)
      changed_.wait(lock, [&] { return running_ != running; });
  }

  /// Ends the loop behind all tasks that are due by now; the others die unrun, on the loop's thread. Waits
  /// for that, unless it is called there.
  void End() {
    std::unique_lock lock(mutex_);
    std::thread thread = std::exchange(thread_, {});
    if (!thread.joinable()) {  // nothing was ever posted, or somebody has ended it already
      ended_ |= !started_;
      return;
    }
    lock.unlock();
    Post([this] {
      std::lock_guard lock(mutex_);
      ended_ = true;
    });
    JoinOrDetach(thread);
  }

  /// Whether the caller is in one of its tasks.
  bool OnThisThread() const { return running_on_ == std::this_thread::get_id(); }

 private:
  struct Item {
    Clock::time_point due;
    std::uint64_t id;
    const void* owner;
    Task task;
  };

  // Inside the lock.
  bool HasThread() {
    return started_ ||
           (started_ = StartThread(&thread_, name_, [self = shared_from_this()] { self->Run(); }));
  }

  void Run() {
    running_on_ = std::this_thread::get_id();
    std::unique_lock lock(mutex_);
    while (!ended_) {
      const auto due = later_.empty() ? Clock::time_point::max() : later_.begin()->first;
      const bool timer_first = due <= (now_.empty() ? Clock::now() : now_.front().due);
      if (!timer_first && now_.empty()) {
        sleeps_ = true;
        changed_.wait_until(lock, due);
        continue;
      }
      Item item = std::move(timer_first ? later_.begin()->second : now_.front());
      timer_first ? void(later_.erase(later_.begin())) : now_.pop_front();
      running_ = item.id;
      running_owner_ = item.owner;
      lock.unlock();
      Guarded(name_, item.task);
      item.task = nullptr;  // what the task holds dies here too
      lock.lock();
      running_ = 0;
      if (running_owner_) changed_.notify_all();
    }
    auto dropped = std::pair(std::move(now_), std::move(later_));
    lock.unlock();
    dropped = {};
    running_on_ = std::thread::id();  // a later thread may get the same id
  }

  // The caller lets them die, outside the lock.
  template <class Predicate>
  std::vector<Item> TakeOut(Predicate matches) {
    std::vector<Item> taken;
    std::lock_guard lock(mutex_);
    const auto first = std::stable_partition(now_.begin(), now_.end(), std::not_fn(matches));
    std::move(first, now_.end(), std::back_inserter(taken));
    now_.erase(first, now_.end());
    for (auto at = later_.begin(); at != later_.end();) {
      const auto entry = at++;
      if (!matches(entry->second)) continue;
      taken.push_back(std::move(entry->second));
      later_.erase(entry);
    }
    return taken;
  }

  const std::string name_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::thread thread_;
  bool started_ = false;
  std::deque<Item> now_;  // most tasks have no delay, and need no sorting
  std::multimap<Clock::time_point, Item> later_;
  std::uint64_t last_id_ = 0;
  std::uint64_t running_ = 0;  // the id of the task that runs
  const void* running_owner_ = nullptr;
  bool sleeps_ = false;
  bool ended_ = false;
  std::atomic<std::thread::id> running_on_;
};

/// Owns a loop, and ends it when it goes.
class WorkThread {
 public:
  explicit WorkThread(std::string name) : loop_(std::make_shared<TaskLoop>(std::move(name))) {}
  ~WorkThread() { loop_->End(); }
  WorkThread(const WorkThread&) = delete;

  TaskLoop* operator->() const { return loop_.get(); }
  const std::shared_ptr<TaskLoop>& loop() const { return loop_; }

 private:
  const std::shared_ptr<TaskLoop> loop_;
};

}  // namespace nolm::base
