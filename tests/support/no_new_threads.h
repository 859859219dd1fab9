// A system that refuses threads.
#pragma once
#include <pthread.h>

#include <cstddef>

/// As long as it lives no thread can be started: there is no room for such a stack.
class NoNewThreads {
 public:
  NoNewThreads() {
    pthread_getattr_default_np(&before_);
    pthread_attr_t huge = before_;
    pthread_attr_setstacksize(&huge, std::size_t{1} << 50);
    pthread_setattr_default_np(&huge);
  }
  ~NoNewThreads() { pthread_setattr_default_np(&before_); }
  NoNewThreads(const NoNewThreads&) = delete;

 private:
  pthread_attr_t before_;
};
