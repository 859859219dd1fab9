// Queues that run tasks one after the other on a thread of their own.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace nolm::base {
class TaskLoop;
}

#pragma GCC visibility push(default)
namespace platform {

/// From any thread. The thread starts with the first task. Tasks run in the order of their due times, equal
/// ones in the order of posting.
class SerialQueue {
 public:
  using Task = std::function<void()>;

  explicit SerialQueue(const std::string& name);
  /// Runs what is due and drops the rest. Waits for that, unless it is called on the queue itself.
  ~SerialQueue();
  SerialQueue(const SerialQueue&) = delete;

  /// Never runs it at once. Returns its id, counted from 1; 0 when the system refuses the thread.
  std::uint64_t Post(Task task, std::chrono::milliseconds delay = {});
  bool Cancel(std::uint64_t id);  // false when it runs, ran or never was
  bool IsCurrent() const;         // whether the caller runs on it

 private:
  const std::shared_ptr<nolm::base::TaskLoop> loop_;  // shared with its thread, which may outlive the queue
};

/// The process's main queue, which lives to its end.
SerialQueue& MainQueue();

}  // namespace platform
#pragma GCC visibility pop
