// The threads of the messaging engine: one for each kind of work, for all users.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "messaging/engine/wqx_types.h"
#include "messaging/loop/thread.h"
#include "nolm/base/outcome.h"
#include "nolm/base/task_loop.h"

namespace tessmar::wqx {

/// From any thread. A thread starts with its first task. After the end every task is logged and dies unrun.
class WQXThreadService {
 public:
  enum Type : std::int32_t {
    BIZ = 1,      // "xoj.biz": the work of the engine and its services
    CB = 2,       // "xoj.cb": results and events, on their way to the application
    IO = 4,       // "xoj.io": what may take long
    TIMER = 8,    // "xoj.timer"
    WORKER = 16,  // the pool; has its own operations
  };
  using Task = std::function<void()>;
  using WorkerTask = std::function<void(std::size_t worker)>;

  WQXThreadService();
  ~WQXThreadService() { ReleaseAllThreadsAndWait(); }

  /// Runs it at once when the caller is on that thread, else behind what was posted there.
  void RunTask(Type type, Task task);
  /// Always behind what was posted. Returns the task's id, 0 when it wasn't taken.
  std::uint64_t RunDelayTask(Type type, Task task, std::int64_t milliseconds);
  /// The same two, followed by a callback on the other thread.
  void RunTaskAndCallback(Type type, Task task, Type callback_type, Task callback);
  std::uint64_t RunDelayTaskAndCallback(Type type, Task task, Type callback_type, Task callback,
                                        std::int64_t milliseconds);
  /// False when the task has run or runs.
  bool CancelTask(Type type, std::uint64_t id);

  /// Posts a call of an object that may be gone by then: nothing happens in that case.
  template <class T, class Call>
  void Post(Type type, std::weak_ptr<T> object, Call call, std::int64_t milliseconds = 0) {
    RunDelayTask(
        type,
        [object = std::move(object), call = std::move(call)] {
          if (const auto alive = object.lock()) call(*alive);
        },
        milliseconds);
  }

  /// An outcome that is reported behind the call, on this thread. Without threads, or when they have ended,
  /// it is `gone`, on a thread of its own.
  template <class... Result>
  static nolm::base::Outcome<WQXError, Result...> Deliver(
      const std::shared_ptr<WQXThreadService>& threads, Type type,
      typename nolm::base::Outcome<WQXError, Result...>::OnSuccess on_success, FailureFunction on_failure,
      const WQXError& gone) {
    const nolm::base::Outcome<WQXError, Result...> outcome(std::move(on_success), std::move(on_failure),
                                                           gone);
    const auto report = [=](Task task) {
      if (!threads || threads->RunDelayTask(type, std::move(task), 0) == 0)
        RunAside([=] { outcome.Fail(gone); });
    };
    return {[=](const Result&... result) { report([=] { outcome.Succeed(result...); }); },
            [=](const WQXError& error) { report([=] { outcome.Fail(error); }); }, gone};
  }

  /// On a thread of its own, for an outcome that no engine is left to report.
  static void RunAside(Task task);

  bool CurrentlyOn(Type type) const;
  bool CurrentlyOnOwnerThreads() const;
  /// By the engine itself: callers on the callback thread are the application.
  bool CalledFromInside() const { return !CurrentlyOn(CB) && CurrentlyOnOwnerThreads(); }

  /// An index that isn't a worker's stands for any of them.
  void RunTaskOnWorkerThread(WorkerTask task, std::size_t worker);
  std::size_t GetWorkerCount() const;  // 0 after the end
  std::size_t ReserveOneWorker();      // each in turn

  /// Runs what is due, and waits for it, except on the thread that it is called on.
  void ReleaseAllThreadsAndWait();

 private:
  static constexpr std::size_t kWorkers = 3;
  using LoopPtr = std::shared_ptr<nolm::base::TaskLoop>;

  LoopPtr Find(Type type) const;
  Task Chain(Task task, Type callback_type, Task callback) const;

  const std::map<Type, LoopPtr> loops_;
  mutable std::mutex mutex_;
  std::unique_ptr<zunaloop::ConcurrentMessageLoop> workers_;  // from the first task for them on
  bool released_ = false;
};

}  // namespace tessmar::wqx
