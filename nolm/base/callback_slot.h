// The place of one callback that may be replaced while others call it.
#pragma once
#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace nolm::base {

/// From any thread, several calls at once. When `Set`, `Clear` or the destructor returns, no call of an
/// earlier callback is running any more and none will, so that what it uses may go. Only a call on the
/// calling thread itself goes on. Callers hold no lock that a running callback may need.
template <class Signature>
class CallbackSlot;
template <class Result, class... Args>
class CallbackSlot<Result(Args...)> {
 public:
  using Callback = std::function<Result(Args...)>;

  CallbackSlot() = default;
  explicit CallbackSlot(Callback callback) { Set(std::move(callback)); }
  CallbackSlot(const CallbackSlot&) = delete;
  ~CallbackSlot() { Clear(); }

  void Set(Callback callback) {
    auto next = callback ? std::make_shared<const Callback>(std::move(callback)) : nullptr;
    std::unique_lock lock(state_->mutex);
    state_->callback.swap(next);
    const std::uint64_t era = ++state_->era;
    // Callbacks that replace each other would wait for ever, so who waits here isn't waited for.
    SetWaits(true);
    state_->left.notify_all();
    state_->left.wait(lock, [&] {
      return std::none_of(state_->running.begin(), state_->running.end(),
                          [era](const Running& call) { return call.era < era && !call.waits; });
    });
    SetWaits(false);
  }
  void Clear() { Set(nullptr); }

  /// Without a callback it returns the default of the result's type.
  Result operator()(Args... args) const {
    const std::shared_ptr<State> state = state_;  // the callback may destroy the slot
    std::unique_lock lock(state->mutex);
    auto callback = state->callback;
    if (!callback) return Result();
    const std::uint64_t call = ++state->last_call;
    state->running.push_back({call, state->era, std::this_thread::get_id(), false});
    lock.unlock();

    struct Leave {
      ~Leave() {
        std::lock_guard lock(state.mutex);
        std::erase_if(state.running, [this](const Running& other) { return other.call == call; });
        state.left.notify_all();
      }
      State& state;
      const std::uint64_t call;
    } leave{*state, call};
    const auto running = std::move(callback);  // so that what it holds is gone before the call counts as over
    return (*running)(std::forward<Args>(args)...);
  }

  explicit operator bool() const {
    std::lock_guard lock(state_->mutex);
    return state_->callback != nullptr;
  }

 private:
  struct Running {
    std::uint64_t call, era;
    std::thread::id thread;
    bool waits;
  };
  struct State {
    std::mutex mutex;
    std::condition_variable left;
    std::shared_ptr<const Callback> callback;
    std::vector<Running> running;
    std::uint64_t era = 0, last_call = 0;
  };

  void SetWaits(bool waits) {
    for (Running& call : state_->running)
      if (call.thread == std::this_thread::get_id()) call.waits = waits;
  }

  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace nolm::base
