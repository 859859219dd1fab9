// Who is told of something, in the order in which they came.
#pragma once
#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "messaging/loop/log_message.h"
#include "nolm/base/guarded.h"

namespace tessmar::wqx {

/// From any thread. One that is added twice hears everything twice. Nothing is locked while they are called,
/// so that they may come and go in the call; who was there when it began hears it.
template <class Listener>
class ListenerList {
 public:
  using Pointer = std::shared_ptr<Listener>;

  /// Both tell how many there are then.
  std::size_t Add(Pointer listener) {
    std::lock_guard lock(mutex_);
    listeners_.push_back(std::move(listener));
    return listeners_.size();
  }
  /// The first entry of this listener.
  std::size_t Remove(const Pointer& listener, bool* removed) {
    std::lock_guard lock(mutex_);  // the caller holds the listener, so it doesn't die here
    const auto found = std::find(listeners_.begin(), listeners_.end(), listener);
    *removed = found != listeners_.end();
    if (*removed) listeners_.erase(found);
    return listeners_.size();
  }
  bool empty() const {
    std::lock_guard lock(mutex_);
    return listeners_.empty();
  }
  void Clear() {
    std::unique_lock lock(mutex_);
    const auto gone = std::exchange(listeners_, {});
    lock.unlock();  // they die after it
  }

  /// Calls each. An empty entry is worth a line in the log, and so is what a listener throws.
  template <class Call>
  void ForEach(std::string_view empty_line, Call call) const {
    std::unique_lock lock(mutex_);
    const auto listeners = listeners_;
    lock.unlock();
    for (const auto& listener : listeners) {
      if (listener)
        nolm::base::Guarded("a listener", [&] { call(*listener); });
      else
        zunaloop::Log(zunaloop::kWarning, empty_line);
    }
  }

 private:
  mutable std::mutex mutex_;
  std::vector<Pointer> listeners_;
};

}  // namespace tessmar::wqx
