/*
 * Runs queued tasks on threads that share one lock and one condition variable. PostTask puts a
 * task into one worker's queue or the shared one, and each worker loops in Run, looking into its
 * own queue first. The destructor sets ended_, wakes all and joins; a worker leaves only when both
 * queues are empty, so queued tasks still run.
 */
#include "messaging/loop/thread.h"

#include <algorithm>
#include <utility>

#include "nolm/base/text.h"
#include "nolm/base/thread.h"

namespace zunaloop {

void ConcurrentTaskRunner::PostTask(Task task, std::size_t worker) {
  if (!task) return;
  std::unique_lock lock(mutex_);
  if (ended_) {
    // The task may post again, which would deadlock under the lock.
    lock.unlock();
    return task(kAnyWorker);
  }
  const bool for_one = worker < own_.size();
  (for_one ? own_[worker] : shared_).push_back(std::move(task));
  // Waking just one could hit another worker, which would sleep again and leave the task lying.
  if (for_one)
    changed_.notify_all();
  else
    changed_.notify_one();
}

void ConcurrentTaskRunner::Run(std::size_t worker) {
  std::unique_lock lock(mutex_);
  while (true) {
    auto& queue = own_[worker].empty() ? shared_ : own_[worker];
    if (queue.empty()) {
      if (ended_) return;
      changed_.wait(lock);
      continue;
    }
    Task task = std::move(queue.front());
    queue.pop_front();
    lock.unlock();
    nolm::base::Guarded("a worker's task", [&] { task(worker); });
    task = nullptr;  // what it holds dies here too
    lock.lock();
  }
}

ConcurrentMessageLoop::ConcurrentMessageLoop(std::size_t workers)
    : runner_(new ConcurrentTaskRunner(std::max<std::size_t>(workers, 1))) {
  for (std::size_t i = 0; i < std::max<std::size_t>(workers, 1); ++i) {
    std::thread thread;
    const auto run = [i, runner = runner_] { runner->Run(i); };
    if (!nolm::base::StartThread(&thread, nolm::base::Concat("xoj.loop.worker.", i), run)) break;
    threads_.push_back(std::move(thread));
  }
  // The workers are running already, so the queues change under the lock.
  std::lock_guard lock(runner_->mutex_);
  runner_->own_.resize(threads_.size());  // what is for a worker that isn't there, any other takes
  runner_->ended_ = threads_.empty();
}

ConcurrentMessageLoop::~ConcurrentMessageLoop() {
  {
    std::lock_guard lock(runner_->mutex_);
    runner_->ended_ = true;
  }
  runner_->changed_.notify_all();
  std::for_each(threads_.begin(), threads_.end(), nolm::base::JoinOrDetach);
}

bool ConcurrentMessageLoop::CurrentlyOnWorkerThread() const {
  return std::any_of(threads_.begin(), threads_.end(),
                     [](const std::thread& thread) { return thread.get_id() == std::this_thread::get_id(); });
}

}  // namespace zunaloop
