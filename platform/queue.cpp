/*
 * Passes a serial queue's work on to a task loop, and holds the process's main queue.
 */
#include "platform/queue.h"

#include <utility>

#include "nolm/base/task_loop.h"

namespace platform {

SerialQueue::SerialQueue(const std::string& name) : loop_(std::make_shared<nolm::base::TaskLoop>(name)) {}

// The loop object itself may live on, as its thread shares it.
SerialQueue::~SerialQueue() { loop_->End(); }

std::uint64_t SerialQueue::Post(Task task, std::chrono::milliseconds delay) {
  return loop_->Post(std::move(task), delay);
}

bool SerialQueue::Cancel(std::uint64_t id) { return loop_->Cancel(id); }

bool SerialQueue::IsCurrent() const { return loop_->OnThisThread(); }

SerialQueue& MainQueue() {
  static auto* const queue = new SerialQueue("main queue");
  return *queue;
}

}  // namespace platform
