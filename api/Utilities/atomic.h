// Properties that several threads use.
#pragma once
#include <mutex>
#include <utility>

/// A property that is read and written whole, from any thread: `x()` and `x = value`.
template <class T>
class TEQOAtomic {
 public:
  TEQOAtomic() = default;
  explicit TEQOAtomic(T value) : value_(std::move(value)) {}

  T operator()() const {
    const std::lock_guard lock(mutex_);
    return value_;
  }
  void operator=(T value) {
    const std::lock_guard lock(mutex_);
    std::swap(value_, value);  // the old one dies after the lock is given back
  }

 private:
  mutable std::mutex mutex_;
  T value_{};
};
