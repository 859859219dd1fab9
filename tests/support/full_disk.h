#pragma once
#include <sys/resource.h>

#include <csignal>

/// While it lives, no file of the process grows beyond a size.
class FullDisk {
 public:
  explicit FullDisk(rlim_t size = 0) {
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full = {size, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }
  FullDisk(const FullDisk&) = delete;

 private:
  rlimit before_ = {};
};
