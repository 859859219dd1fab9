// A pool of workers.
#pragma once
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace zunaloop {

/// The queues of a worker pool. May be held longer than the pool. An exception out of a task is logged, and
/// the next task follows.
class ConcurrentTaskRunner {
 public:
  using Task = std::function<void(std::size_t worker)>;
  static constexpr std::size_t kAnyWorker = std::numeric_limits<std::int32_t>::max();

  /// Runs the task on that worker, which takes it before the tasks for any. When the pool has ended, the task
  /// runs at once on the caller, with `kAnyWorker`.
  void PostTask(Task task, std::size_t worker = kAnyWorker);

 private:
  friend class ConcurrentMessageLoop;
  explicit ConcurrentTaskRunner(std::size_t workers) : own_(workers) {}
  void Run(std::size_t worker);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::deque<Task>> own_;
  std::deque<Task> shared_;
  bool ended_ = false;
};

/// A pool of worker threads. Its end waits until they have run what is queued; the worker that ends it itself
/// goes on alone.
class ConcurrentMessageLoop {
 public:
  /// At least one. There are fewer when the system refuses threads; without any, tasks run on their callers.
  explicit ConcurrentMessageLoop(std::size_t workers);
  ConcurrentMessageLoop(const ConcurrentMessageLoop&) = delete;
  ~ConcurrentMessageLoop();

  const std::shared_ptr<ConcurrentTaskRunner>& GetTaskRunner() const { return runner_; }
  std::size_t GetWorkerCount() const { return threads_.size(); }
  bool CurrentlyOnWorkerThread() const;

 private:
  const std::shared_ptr<ConcurrentTaskRunner> runner_;
  std::vector<std::thread> threads_;
};

}  // namespace zunaloop
