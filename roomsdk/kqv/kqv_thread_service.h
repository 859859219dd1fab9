// The engine's threads, apart from its main one and those of the links.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "nolm/base/task_loop.h"

namespace tessmar::kqv {

/// Set on every thread that runs application code for an engine. The end of an engine waits for these
/// threads, so whoever ends it on one of them must not wait.
inline thread_local bool on_engine_thread = false;

/// A thread that runs tasks one after the other. A task that throws is logged, and the next one follows.
class WorkThread {
 public:
  WorkThread();
  ~WorkThread() { End(); }
  WorkThread(const WorkThread&) = delete;

  /// From any thread. After the end the task dies unrun.
  void Post(std::function<void()> task);
  /// Runs what was posted and ends the thread. Waits for it, unless it is called there.
  void End();

 private:
  const std::shared_ptr<nolm::base::TaskLoop> loop_ = std::make_shared<nolm::base::TaskLoop>();
  std::thread thread_;
};

/// Threads by their number. Each starts with its first task.
class KQVThreadService {
 public:
  enum Type : int { kBusiness = 1, kCallback = 2, kIo = 4, kTimer = 8 };

  KQVThreadService();
  ~KQVThreadService() { Stop(); }

  /// From any thread. Tasks of one type run in the order in which they came, tasks of two types side by side.
  void RunTask(int type, std::function<void()> task);
  /// Ends the threads behind what was posted, the callbacks last. Later tasks die unrun.
  void Stop();

 private:
  std::mutex mutex_;
  std::map<int, std::shared_ptr<WorkThread>> threads_{
      {kIo, {}}, {kBusiness, {}}, {kTimer, {}}, {kCallback, {}}};
};

}  // namespace tessmar::kqv
