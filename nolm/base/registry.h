// Listeners, handlers or modules that come and go while others call them.
#pragma once
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace nolm::base {

/// From any thread. `Listener` is what callers keep: a shared or weak pointer, or a function.
template <class Key, class Listener>
class Registry {
 public:
  /// Takes the place of what stood under the key. True when nothing did.
  bool Add(const Key& key, Listener listener) {
    std::unique_lock lock(mutex_);
    const auto [at, added] = entries_.try_emplace(key, listener);
    if (!added) std::swap(at->second, listener);
    lock.unlock();  // the one before dies after it
    return added;
  }

  /// False when there was none. A walk that has begun may still reach the listener.
  bool Remove(const Key& key) {
    std::unique_lock lock(mutex_);
    const auto removed = entries_.extract(key);
    lock.unlock();
    return !removed.empty();
  }

  std::optional<Listener> Find(const Key& key) const {
    std::lock_guard lock(mutex_);
    const auto found = entries_.find(key);
    return found == entries_.end() ? std::nullopt : std::optional(found->second);
  }

  /// All entries as they are now, in the order of their keys: for a call to each, and for handing them to
  /// somebody new. Nothing is locked while the caller walks them.
  std::map<Key, Listener> Snapshot() const {
    std::lock_guard lock(mutex_);
    return entries_;
  }

  /// Calls `call(key, listener)` for each entry of a snapshot.
  template <class Call>
  void ForEach(Call call) const {
    for (const auto& [key, listener] : Snapshot()) call(key, listener);
  }

  /// Empties it and gives what was there.
  std::map<Key, Listener> Clear() {
    std::lock_guard lock(mutex_);
    return std::exchange(entries_, {});
  }

 private:
  mutable std::mutex mutex_;
  std::map<Key, Listener> entries_;
};

}  // namespace nolm::base
