#pragma once
#include <future>
#include <memory>

#include "platform/queue.h"

/// Outlasts what the main queue has by now, and what that posts there, in so many steps.
inline void WaitForMainQueue(int steps = 1) {
  for (; steps > 0; --steps) {
    const auto reached = std::make_shared<std::promise<void>>();
    platform::MainQueue().Post([reached] { reached->set_value(); });
    reached->get_future().wait();
  }
}
