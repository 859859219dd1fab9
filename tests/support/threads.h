// How many threads the process has.
#pragma once
#include <chrono>
#include <cstddef>
#include <filesystem>
#include <iterator>
#include <thread>

inline std::size_t CountThreads() {
  return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

/// Threads that end by themselves take a moment.
inline bool WaitForThreads(std::size_t count) {
  for (int i = 0; i < 3000 && CountThreads() > count; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return CountThreads() <= count;
}
