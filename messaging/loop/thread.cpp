#include "messaging/loop/thread.h"

#include <pthread.h>

#include <algorithm>
#include <utility>

#include "messaging/loop/log_message.h"

namespace zunaloop {
namespace {

thread_local std::shared_ptr<TaskRunner> current_runner;

// A thread can't wait for its own end: it goes on, and holds what it needs for that.
bool JoinOrDetach(std::thread& thread) {
  if (thread.get_id() != std::this_thread::get_id()) {
    thread.join();
    return true;
  }
  thread.detach();
  return false;
}

}  // namespace

std::shared_ptr<TaskRunner> GetCurrentTaskRunner() { return current_runner; }

void RunNowOrPostTask(TaskRunner& runner, TaskRunner::Task task) {
  if (runner.OnThisThread())
    task();
  else
    runner.Post(std::move(task));
}

void SetCurrentThreadName(const std::string& name) {
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

Thread::Thread(std::string name)
    : name_(std::move(name)), thread_([name = name_, runner = runner_] {
        SetCurrentThreadName(name);
        current_runner = runner;
        runner->Run();
        current_runner = nullptr;
      }) {}

void Thread::Join() {
  if (!thread_.joinable()) return;
  runner_->Quit();
  if (!JoinOrDetach(thread_)) Log(kWarning, "thread:", name_, " detached");
}

void ConcurrentTaskRunner::PostTask(Task task, std::size_t worker) {
  if (!task) return;
  std::unique_lock lock(mutex_);
  if (ended_) {
    lock.unlock();
    return task(kAnyWorker);
  }
  const bool for_one = worker < own_.size();
  (for_one ? own_[worker] : shared_).push_back(std::move(task));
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
    task(worker);
    task = nullptr;  // what it holds dies here too
    lock.lock();
  }
}

ConcurrentMessageLoop::ConcurrentMessageLoop(std::size_t workers)
    : runner_(new ConcurrentTaskRunner(std::max<std::size_t>(workers, 1))) {
  for (std::size_t i = 0; i < std::max<std::size_t>(workers, 1); ++i)
    threads_.emplace_back([i, runner = runner_] {
      SetCurrentThreadName("xoj.loop.worker." + std::to_string(i));
      runner->Run(i);
    });
}

ConcurrentMessageLoop::~ConcurrentMessageLoop() {
  {
    std::lock_guard lock(runner_->mutex_);
    runner_->ended_ = true;
  }
  runner_->changed_.notify_all();
  std::for_each(threads_.begin(), threads_.end(), JoinOrDetach);
}

bool ConcurrentMessageLoop::CurrentlyOnWorkerThread() const {
  return std::any_of(threads_.begin(), threads_.end(),
                     [](const std::thread& thread) { return thread.get_id() == std::this_thread::get_id(); });
}

}  // namespace zunaloop
