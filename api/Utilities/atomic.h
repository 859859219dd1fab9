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
  void operator=(T value) { Exchange(std::move(value)); }
  T Exchange(T value) {
    const std::lock_guard lock(mutex_);
    std::swap(value_, value);
    return value;  // the old one, which so dies after the lock is given back
  }
  /// For parts of it, which others may change at the same time. `change` calls nobody.
  template <class Function>
  void Change(const Function& change) {
    const std::lock_guard lock(mutex_);
    change(value_);
  }
  /// Sets it if it is still `before`. Answers what it is then.
  T Replace(const T& before, T value) {
    const std::lock_guard lock(mutex_);
    if (value_ == before) std::swap(value_, value);
    return value_;
  }

 private:
  mutable std::mutex mutex_;
  T value_{};
};
