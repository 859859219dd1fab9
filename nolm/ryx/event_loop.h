// The threads of the long link and the loops on them. Whatever has state lives on one loop and is touched
// only by that loop's tasks and timers, so it needs no lock.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "nolm/base/logger.h"
#include "nolm/base/singleton.h"
#include "nolm/base/task_loop.h"

namespace nolm::ryx {

/// One thread that serves any number of event loops. When it goes it runs what is due, and its loops refuse
/// tasks.
using DispatchCenter = base::WorkThread;

/// The threads that all user agents share, one for each kind of work. They run from the first use on;
/// `Destroy` ends them.
struct DispatchManager : base::Singleton<DispatchManager> {
  // The session's goes first, while those that take its results still run.
  DispatchCenter global_dispatch_center{"ryx.global"};
  DispatchCenter user_dispatch_center{"ryx.user"};
  DispatchCenter network_dispatch_center{"ryx.network"};
  DispatchCenter file_dispatch_center{"ryx.file"};
  DispatchCenter session_dispatch_center{"ryx.session"};
};

/// Tasks in the order they came, and timers. From any thread.
class EventLoop {
 public:
  using Task = std::function<void()>;
  static constexpr std::int64_t kInvalidTimerId = -1;

  EventLoop(std::string name, const DispatchCenter& center, const std::string& unique_mark = "");
  ~EventLoop();

  void Start();  // also after a shutdown

  /// From another thread it waits until everything queued has run. From the loop's own thread, or when the
  /// thread has ended, it drops what is queued. No timer fires after it.
  void Shutdown();

  /// False when the loop isn't running; the task then dies unrun. On the loop's own thread, which is that of
  /// all loops of its center, the task runs at once: it may come back into whoever is calling.
  bool AddTask(Task task);

  /// Queues the task, whatever thread it comes from.
  bool QueueTask(Task task);

  /// Calls once after this many milliseconds, on the loop's thread. Returns kInvalidTimerId when the loop
  /// isn't running.
  std::int64_t AddTimer(std::int64_t milliseconds, Task callback);
  bool RemoveTimer(std::int64_t id);  // false when it has fired or never was
  bool IsLate() const { return is_late_; }  // the timer that is firing, as `base::StoodStill` has it

  bool IsCurrentThread() const { return queue_->OnThisThread(); }

 private:
  const std::string name_;
  const std::shared_ptr<base::TaskLoop> queue_;
  const base::Logger logger_;
  std::atomic<bool> running_ = false;
  bool is_late_ = false;  // only on the loop's thread
};

/// Makes a task that runs exactly once, also when nobody takes it: where it is called, or where it is
/// dropped. An empty one does nothing.
///   loop.AddTask(Surely([] { … }));
EventLoop::Task Surely(EventLoop::Task task);

}  // namespace nolm::ryx
