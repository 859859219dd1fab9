#include "nolm/ryx/event_loop.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <utility>

#include "nolm/base/clock.h"
#include "nolm/base/outcome.h"

namespace nolm::ryx {

EventLoop::EventLoop(std::string name, const DispatchCenter& center, const std::string& unique_mark)
    : name_(std::move(name)),
      queue_(center.loop()),
      logger_(base::LoggerFactory::GetLogger("nolm.ryx").set_unique_mark(unique_mark)) {}

EventLoop::~EventLoop() {
  Shutdown();
  queue_->CancelOwned(this);  // what came while the loop ended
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
  queue_->CancelOwned(this);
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
  constexpr std::int64_t kNever = 1'000'000'000'000;  // in 30 years; nanoseconds can't count much more
  const std::chrono::milliseconds delay(std::clamp<std::int64_t>(milliseconds, 0, kNever));
  const auto fire = [this, due = base::TimerClock::now() + delay, callback = std::move(callback)] {
    if (!running_) return;
    is_late_ = base::StoodStill(due);
    callback();
  };
  const auto id = running_ ? queue_->Post(fire, delay, this) : 0;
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
  const auto run = std::make_shared<const EventLoop::Task>(std::move(task));
  const auto call = [run] {
    if (*run) (*run)();
  };
  const base::Outcome<bool> once(
      call, [call](bool) { call(); }, false);
  return [once] { once.Succeed(); };
}

}  // namespace nolm::ryx
