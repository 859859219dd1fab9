// One object of a class for the whole process.
#pragma once
#include <atomic>
#include <mutex>

namespace nolm::base {

/// The object is made at first use, from whatever thread, and lives until `Destroy`, else as long as the
/// process. What `GetInstance` gave before a `Destroy` must not be used after it; the next use makes a new
/// one.
template <class T>
class Singleton {
 public:
  static T* GetInstance() {
    if (T* const instance = instance_.load(std::memory_order_acquire)) return instance;
    std::lock_guard lock(mutex_);
    if (!instance_) instance_ = new T();
    return instance_;
  }

  static void Destroy() {
    T* instance;
    {
      std::lock_guard lock(mutex_);
      instance = instance_.exchange(nullptr);
    }
    delete instance;  // its destructor may join threads that ask for the instance
  }

 private:
  static inline std::mutex mutex_;
  static inline std::atomic<T*> instance_;
};

}  // namespace nolm::base
