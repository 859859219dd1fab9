// The calls of a test that still wait for their outcome.
#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <memory>

#include "tests/support/main_queue.h"

/// From any thread. It outlives the calls.
class OpenCalls {
 public:
  /// What takes both outcomes of one call. A second one fails the test.
  auto operator()() {
    ++count_;
    return [this, ended = std::make_shared<std::atomic<bool>>(false)](auto&&...) {
      EXPECT_FALSE(ended->exchange(true)) << "a second outcome";
      --count_;
    };
  }

  /// Counts behind all that has been refused on the main queue.
  int Count() const {
    WaitForMainQueue();
    return count_;
  }

 private:
  std::atomic<int> count_ = 0;
};
