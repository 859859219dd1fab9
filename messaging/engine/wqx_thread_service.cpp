/*
 * Gives each kind of work a loop with its own thread, and work that may run side by side a pool of
 * three workers, built on first use. Chain() wraps a callback together with its task, so the pair
 * travels as one. The table of loops never changes after construction and is read without a lock,
 * while mutex_ covers the pool and the flag for the end.
 */
#include "messaging/engine/wqx_thread_service.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <utility>

#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

using nolm::base::TaskLoop;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

WQXThreadService::WQXThreadService()
    : loops_{{BIZ, std::make_shared<TaskLoop>("xoj.biz")},
             {CB, std::make_shared<TaskLoop>("xoj.cb")},
             {IO, std::make_shared<TaskLoop>("xoj.io")},
             {TIMER, std::make_shared<TaskLoop>("xoj.timer")}} {}

// WORKER has no loop and gives null, as an unknown type does; its tasks go through
// RunTaskOnWorkerThread() instead.
WQXThreadService::LoopPtr WQXThreadService::Find(Type type) const {
  const auto found = loops_.find(type);
  return found == loops_.end() ? nullptr : found->second;
}

// ---- Tasks ----

void WQXThreadService::RunTask(Type type, Task task) {
  if (!task) return;
  const LoopPtr loop = Find(type);
  // This overtakes the queue: a BIZ task that calls RunTask(BIZ, t) has t finished before the call
  // returns.
  if (loop && loop->OnThisThread()) return task();
  RunDelayTask(type, std::move(task), 0);
}

std::uint64_t WQXThreadService::RunDelayTask(Type type, Task task, std::int64_t milliseconds) {
  if (!task) return 0;
  const LoopPtr loop = Find(type);
  const std::uint64_t id = loop ? loop->Post(std::move(task), std::chrono::milliseconds(milliseconds)) : 0;
  if (id == 0) Log(kError, "[wqx]runner is null");
  return id;
}

WQXThreadService::Task WQXThreadService::Chain(Task task, Type callback_type, Task callback) const {
  if (!task || !callback) return task;
  // Captures the callback's loop and not the service, so the chained task doesn't depend on the
  // service's lifetime.
  return [task = std::move(task), loop = Find(callback_type), callback = std::move(callback)] {
    task();
    if (!loop) return;
    if (loop->OnThisThread()) return callback();
    loop->Post(callback);
  };
}

// Called on BIZ, (BIZ, t, CB, c) runs t and then c before it returns. Called from elsewhere, t is
// queued on BIZ, and c is posted to CB once t is done.
void WQXThreadService::RunTaskAndCallback(Type type, Task task, Type callback_type, Task callback) {
  const LoopPtr loop = Find(type);
  // Who is on the task's thread already gets both there.
  RunTask(type,
          Chain(std::move(task), loop && loop->OnThisThread() ? type : callback_type, std::move(callback)));
}

// Cancelling by this id before the task runs drops the callback with it. Once the task has run,
// the id can't stop the callback any more.
std::uint64_t WQXThreadService::RunDelayTaskAndCallback(Type type, Task task, Type callback_type,
                                                        Task callback, std::int64_t milliseconds) {
  return RunDelayTask(type, Chain(std::move(task), callback_type, std::move(callback)), milliseconds);
}

bool WQXThreadService::CancelTask(Type type, std::uint64_t id) {
  if (const LoopPtr loop = Find(type)) return loop->Cancel(id);
  Log(kError, "[wqx]runner is null");
  return true;
}

void WQXThreadService::RunAside(Task task) {
  std::thread thread;
  if (nolm::base::StartThread(&thread, "xoj.cb", task))
    thread.detach();
  else
    task();
}

// ---- Who is calling ----

bool WQXThreadService::CurrentlyOn(Type type) const {
  if (const LoopPtr loop = Find(type)) return loop->OnThisThread();
  std::lock_guard lock(mutex_);
  return type == WORKER && workers_ && workers_->CurrentlyOnWorkerThread();
}

bool WQXThreadService::CurrentlyOnOwnerThreads() const {
  return CurrentlyOn(WORKER) || std::any_of(loops_.begin(), loops_.end(),
                                            [](const auto& loop) { return loop.second->OnThisThread(); });
}

// ---- Workers ----

void WQXThreadService::RunTaskOnWorkerThread(WorkerTask task, std::size_t worker) {
  if (!task) return;
  std::unique_lock lock(mutex_);
  if (released_) {
    lock.unlock();
    return Log(kError, "[wqx]concurrent_task_runner is null");
  }
  if (!workers_) workers_ = std::make_unique<zunaloop::ConcurrentMessageLoop>(kWorkers);
  const auto runner = workers_->GetTaskRunner();
  // A task that runs right here may ask for GetWorkerCount() or post another one, and both take
  // mutex_, which isn't recursive.
  lock.unlock();  // without any worker the task runs here
  runner->PostTask(std::move(task), worker);
}

std::size_t WQXThreadService::GetWorkerCount() const {
  std::lock_guard lock(mutex_);
  return released_ ? 0 : kWorkers;
}

std::size_t WQXThreadService::ReserveOneWorker() {
  static std::atomic<std::size_t> last = 0;
  const std::size_t workers = GetWorkerCount();
  // The counter is shared by all services of the process and gives 1, 2, 0, 1 with three workers.
  // The test for 0 keeps the modulo from dividing by zero after the end.
  return workers ? ++last % workers : std::numeric_limits<std::size_t>::max();
}

// ---- The end ----

void WQXThreadService::ReleaseAllThreadsAndWait() {
  std::unique_lock lock(mutex_);
  // The first call does the work. Later ones, such as the destructor's after an explicit release,
  // return at once and don't wait for a release in progress.
  if (std::exchange(released_, true)) return;
  // The pool is moved out so that it is destroyed at the end of this function, after the loops and
  // without mutex_ held, which its tasks may still need.
  const auto workers = std::move(workers_);
  lock.unlock();
  Log(kInfo, "[wqx]Release all threads and wait begin");
  for (const Type type : {BIZ, TIMER, IO, CB}) loops_.at(type)->End();  // results are reported to the last
  Log(kInfo, "[wqx]Release all threads and wait end");
}

}  // namespace tessmar::wqx
