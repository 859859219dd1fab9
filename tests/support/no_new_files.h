// A system without free file descriptors.
#pragma once
#include <dlfcn.h>
#include <fcntl.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>

/// As long as it lives, nothing new comes of what links, sockets and coroutines begin with, and nothing in a
/// folder opens. Pipes do: a table that is really full ends a process under UBSan.
class NoNewFiles {
 public:
  NoNewFiles() { refuses_ = true; }
  ~NoNewFiles() { refuses_ = false; }
  NoNewFiles(const NoNewFiles&) = delete;

  template <class... Args>
  static int Open(const char* call, Args... args) {
    if (!refuses_) return reinterpret_cast<int (*)(Args...)>(dlsym(RTLD_NEXT, call))(args...);
    errno = EMFILE;
    return -1;
  }

 private:
  static inline std::atomic<bool> refuses_ = false;
};

// In place of the system's
extern "C" {
[[gnu::used]] inline int epoll_create1(int flags) noexcept {
  return NoNewFiles::Open("epoll_create1", flags);
}
[[gnu::used]] inline int eventfd(unsigned count, int flags) noexcept {
  return NoNewFiles::Open("eventfd", count, flags);
}
[[gnu::used]] inline int socket(int domain, int type, int protocol) noexcept {
  return NoNewFiles::Open("socket", domain, type, protocol);
}
[[gnu::used]] inline int openat(int folder, const char* name, int flags, ...) {
  mode_t mode = 0;
  if (flags & O_CREAT) {
    va_list rest;
    va_start(rest, flags);
    mode = va_arg(rest, mode_t);
    va_end(rest);
  }
  return NoNewFiles::Open("openat", folder, name, flags, mode);
}
}
