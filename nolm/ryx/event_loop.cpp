#include "nolm/ryx/event_loop.h"

#include <chrono>
#include <future>
#include <utility>

namespace nolm::ryx {

EventLoop::EventLoop(std::string name, const DispatchCenter& center, const std::string& unique_mark)
    : name_(std::move(name)),
      queue_(center.loop()),
      logger_(base::LoggerFactory::GetLogger("nolm.ryx").set_unique_mark(unique_mark)) {}

EventLoop::~EventLoop() {
  Shutdown();
  queue_->CancelOwned(this, true);  // what came while the loop ended
}

void EventLoop::Start() {
  if (!running_.exchange(true)) logger_.Info("eventloop=", this, ", name=", name_, ", is start .");
}

void EventLoop::Shutdown() {
  if (!running_.exchange(false)) return;
  if (!IsCurrentThread()) {
    // A queue that has ended drops the promise, and that ends the wait as well.
    auto drained = std::make_shared<std::promise<void>>();
    const auto done = drained->get_future();
    queue_->Post([drained = std::move(drained)] { drained->set_value(); });
    done.wait();
  }
  queue_->CancelOwned(this, true);
  logger_.Info("eventloop=", this, ", name=", name_, ", done shutdown");
}

bool EventLoop::AddTask(Task task) {
  if (!running_ || !IsCurrentThread()) return QueueTask(std::move(task));
  task();
  return true;
}

bool EventLoop::QueueTask(Task task) {
  if (running_ && queue_->Post(std::move(task), {}, this) != 0) return true;
  logger_.Error("eventloop is shutdown, can't excute task ");
  return false;
}

std::int64_t EventLoop::AddTimer(std::int64_t milliseconds, Task callback) {
  const auto fire = [this, callback = std::move(callback)] {
    if (running_) callback();
  };
  const auto id = running_ ? queue_->Post(fire, std::chrono::milliseconds(milliseconds), this) : 0;
  if (id == 0) {
    logger_.Error("eventloop is shutdown, can't excute timer ");
    return kInvalidTimerId;
  }
  return static_cast<std::int64_t>(id);
}

bool EventLoop::RemoveTimer(std::int64_t id) {
  return id != kInvalidTimerId && queue_->Cancel(static_cast<std::uint64_t>(id));
}

EventLoop::Task Surely(EventLoop::Task task) {
  struct Once {
    ~Once() {
      if (task) task();
    }
    EventLoop::Task task;
  };
  const auto once = std::make_shared<Once>();
  once->task = std::move(task);
  return [once] {
    if (const auto task = std::exchange(once->task, nullptr)) task();
  };
}

}  // namespace nolm::ryx
