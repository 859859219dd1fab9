// How a coroutine waits, for a time or for other threads. A file that includes this includes Asio.
//
// Before you write a coroutine: g++ 12 destroys some temporaries twice when they stand in one expression with
// a `co_await`: aggregates (`F(Record{…})`, `F({…})`), lambdas that capture by value, and `F(c ? T(1) :
// T(2))`. Give them a line of their own and move them in, or build them in a plain function that returns the
// awaitable. It also awaits the right side of `a || co_await b` when `a` is true. AddressSanitizer finds what
// slips through.
#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "nolm/base/guarded.h"

namespace nolm::base {

/// Whether coroutines can wait on this io_context; once they can, it stays so. Asio opens its file
/// descriptors with the first timer or socket, and throws there when the process has none left. That would
/// end a coroutine that has to live on: ask before it begins, where a failure can be told.
[[nodiscard]] inline bool CanWait(boost::asio::io_context& io) {
  return Guarded("an io_context", [&io] { boost::asio::steady_timer timer(io); });
}

inline boost::asio::awaitable<void> SleepUntil(std::chrono::steady_clock::time_point time) {
  boost::asio::steady_timer timer(co_await boost::asio::this_coro::executor, time);
  co_await timer.async_wait(boost::asio::use_awaitable);
}
inline boost::asio::awaitable<void> Sleep(std::chrono::steady_clock::duration time) {
  return SleepUntil(std::chrono::steady_clock::now() + time);
}

/// Wakes a coroutine from any thread. A notify before the wait isn't lost, several before it count once.
/// Copies stand for the same event. One coroutine waits at a time, on an executor that runs one handler at a
/// time: an io_context with one thread, or a strand.
class Event {
 public:
  using Duration = std::chrono::steady_clock::duration;

  void Notify() const {
    std::lock_guard lock(state_->mutex);
    if (std::exchange(state_->notified, true) || !state_->waiter) return;
    const std::lock_guard open(state_->door->mutex);
    if (state_->door->closed) return;
    // A timer belongs to its own thread. By the time this runs there, the wait may be over.
    boost::asio::post(state_->waiter->get_executor(), [state = state_] {
      std::lock_guard lock(state->mutex);
      if (state->notified && state->waiter) state->waiter->cancel();
    });
  }

  /// Returns whether there was a notify; the next wait needs a new one. Also ends when the coroutine is
  /// cancelled.
  boost::asio::awaitable<bool> Wait(Duration limit = Duration::max()) const { return Wait(state_, limit); }

 private:
  // An io_context can't be posted to while it is destroyed. This part of it is shut down before its queue is.
  struct Door final : boost::asio::execution_context::service {
    static inline boost::asio::execution_context::id id;
    explicit Door(boost::asio::execution_context& context) : service(context) {}
    void shutdown() override {
      std::lock_guard lock(mutex);
      closed = true;
    }

    std::mutex mutex;
    bool closed = false;
  };

  struct State {
    std::mutex mutex;
    bool notified = false;
    boost::asio::steady_timer* waiter = nullptr;
    Door* door = nullptr;  // of the waiter's io_context
  };

  static boost::asio::awaitable<bool> Wait(std::shared_ptr<State> state, Duration limit) {
    boost::asio::steady_timer timer(co_await boost::asio::this_coro::executor, limit);
    struct Leave {
      ~Leave() {
        std::lock_guard lock(state.mutex);
        state.waiter = nullptr;
      }
      State& state;
    } leave{*state};
    {
      std::lock_guard lock(state->mutex);
      if (std::exchange(state->notified, false)) co_return true;
      state->waiter = &timer;
      state->door = &boost::asio::use_service<Door>(timer.get_executor().context());
    }
    co_await timer.async_wait(boost::asio::as_tuple(boost::asio::use_awaitable));
    std::lock_guard lock(state->mutex);
    co_return std::exchange(state->notified, false);
  }

  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// One answer for a coroutine that waits for it. Copy it into whatever may answer, from any thread; the first
/// `Resume` wins. When all those copies are gone without an answer, the wait ends at once.
///   OneShot<int> answer;
///   Ask([answer](int value) { answer.Resume(value); });
///   const std::optional<int> value = co_await answer.Wait(std::chrono::seconds(5));
template <class T>
class OneShot {
 public:
  /// Whether this was the answer.
  bool Resume(T value) const { return completion_ && completion_->state->End(std::move(value)); }

  /// The answer, or nothing: none came within the limit, or none can come any more. Called once; the copy
  /// that waits no longer counts as one that may answer.
  boost::asio::awaitable<std::optional<T>> Wait(Event::Duration limit) {
    auto state = completion_->state;
    completion_ = nullptr;
    return Wait(std::move(state), limit);
  }

 private:
  struct State {
    bool End(std::optional<T> value) {
      {
        std::lock_guard lock(mutex);
        if (std::exchange(over, true)) return false;
        answer = std::move(value);
      }
      ended.Notify();
      return true;
    }

    std::mutex mutex;
    bool over = false;
    std::optional<T> answer;
    Event ended;
  };

  // Lives as long as somebody may still answer.
  struct Completion {
    ~Completion() { state->End(std::nullopt); }
    const std::shared_ptr<State> state = std::make_shared<State>();
  };

  static boost::asio::awaitable<std::optional<T>> Wait(std::shared_ptr<State> state, Event::Duration limit) {
    co_await state->ended.Wait(limit);
    std::lock_guard lock(state->mutex);
    state->over = true;
    co_return std::move(state->answer);
  }

  std::shared_ptr<Completion> completion_ = std::make_shared<Completion>();
};

}  // namespace nolm::base
