#pragma once
#include <sys/resource.h>
#include <unistd.h>

#include <cstddef>
#include <vector>

/// Leaves the process only a few file descriptors while it lives. Under UBSan the first virtual call of a
/// type ends it then. Where it is enough that nothing in a folder opens, `NoNewFiles` does without that.
struct FewDescriptors {
  explicit FewDescriptors(std::size_t few) {
    getrlimit(RLIMIT_NOFILE, &before);
    const rlimit less = {100, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &less);
    for (int fd; (fd = dup(0)) >= 0;) taken.push_back(fd);
    for (; few > 0; --few, taken.pop_back()) close(taken.back());
  }
  ~FewDescriptors() {
    for (const int fd : taken) close(fd);
    setrlimit(RLIMIT_NOFILE, &before);
  }
  rlimit before = {};
  std::vector<int> taken;
};
