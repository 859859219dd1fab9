// How the host hears of events, errors and refusals: on the main queue, in order, and never inside a call
// that it makes.
#pragma once
#include <cstdint>
#include <future>
#include <memory>
#include <type_traits>
#include <utility>

#include "api/Utilities/atomic.h"
#include "nolm/base/guarded.h"
#include "platform/queue.h"

namespace halvern {

/// What the host's code throws is logged, and goes no further.
template <class Call>
void CallHost(Call&& call) {
  nolm::base::Guarded("a callback of the host", std::forward<Call>(call));
}

/// Answers a call that is decided already. The function may be empty.
template <class Function, class... Args>
void Later(Function function, Args... args) {
  if (!function) return;
  platform::MainQueue().Post(
      [function = std::move(function), ... args = std::move(args)] { CallHost([&] { function(args...); }); });
}

/// Returns when the queue has run what was posted to it before, and holds none of it any more. Answers the
/// number of the task that it took for that.
template <class Queue>
std::uint64_t WaitFor(Queue& queue) {
  auto last = std::make_shared<std::promise<void>>();
  const auto gone = last->get_future();  // with the task, also if that is never run
  const std::uint64_t number = queue.Post([last = std::move(last)] {});
  gone.wait();
  return number;
}

/// The host's object that hears what happens. It is held weakly. Copies share it.
template <class Delegate>
class DelegateSlot {
 public:
  void Set(std::weak_ptr<Delegate> host) { *host_ = std::move(host); }
  std::shared_ptr<Delegate> Get() const { return (*host_)().lock(); }

  /// Whoever is set when the event's turn comes hears it, if `still` holds then.
  template <class Still, class... Params>
  void TellIf(Still still, void (Delegate::*event)(Params...),
              std::type_identity_t<std::decay_t<Params>>... values) const {
    platform::MainQueue().Post(
        [slot = *this, still = std::move(still), event, ... values = std::move(values)] {
          const auto host = still() ? slot.Get() : nullptr;
          if (host) CallHost([&] { ((*host).*event)(values...); });
        });
  }
  template <class... Params>
  void Tell(void (Delegate::*event)(Params...), std::type_identity_t<std::decay_t<Params>>... values) const {
    TellIf([] { return true; }, event, std::move(values)...);
  }

 private:
  using Host = TEQOAtomic<std::weak_ptr<Delegate>>;
  std::shared_ptr<Host> host_ = std::make_shared<Host>();
};

}  // namespace halvern
