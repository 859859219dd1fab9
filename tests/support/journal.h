// What somebody heard, in the order in which it came, from any thread.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

class Journal {
 public:
  void Add(const std::string& line) {
    const std::lock_guard lock(mutex_);
    lines_.push_back(line);
    changed_.notify_all();
  }
  void Clear() {
    const std::lock_guard lock(mutex_);
    lines_.clear();
  }

  std::vector<std::string> Lines() const {
    const std::lock_guard lock(mutex_);
    return lines_;
  }
  /// All lines that hold a text, once there are so many.
  std::vector<std::string> With(const std::string& text, std::size_t count = 0) {
    std::unique_lock lock(mutex_);
    std::vector<std::string> found;
    const bool came = changed_.wait_for(lock, std::chrono::seconds(60), [&] {
      found.clear();
      std::copy_if(lines_.begin(), lines_.end(), std::back_inserter(found),
                   [&](auto& line) { return line.find(text) != std::string::npos; });
      return found.size() >= count;
    });
    EXPECT_TRUE(came) << "waited for " << count << " of: " << text;
    if (!came) found.resize(count);
    return found;
  }
  /// How often this very line has come.
  std::size_t Count(const std::string& line) const {
    const std::lock_guard lock(mutex_);
    return static_cast<std::size_t>(std::count(lines_.begin(), lines_.end(), line));
  }
  /// Whether it comes so often in time.
  bool WaitFor(const std::string& line, std::size_t count = 1) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(60), [&] {
      return static_cast<std::size_t>(std::count(lines_.begin(), lines_.end(), line)) >= count;
    });
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> lines_;
};
