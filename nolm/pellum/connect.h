// One connection to the fastest of several addresses.
#pragma once
#include <chrono>
#include <functional>
#include <span>

#include "nolm/pellum/socket.h"

namespace pellum::comm {

struct ConnectPace {
  std::chrono::milliseconds timeout{10000};  // of each attempt
  std::chrono::milliseconds interval{4000};  // from one start to the next, while there is an attempt open
  std::size_t max_attempts = 3;              // at a time
};

struct ConnectResult {
  Socket socket;   // doesn't block; none when all have failed, or the breaker was broken
  int index = -1;  // of its address
  int error = 0;   // of the last attempt that failed, when all have
  int tried = 0;
  std::chrono::milliseconds rtt{}, cost{};  // of the attempt that succeeded, and of everything
};

/// Starts the attempts in the order of the addresses; the first to succeed ends the others. Reports each
/// attempt that failed, and with a time-out each that was started before the winner and hadn't come to
/// anything.
ConnectResult Connect(std::span<const SocketAddress> addresses, const ConnectPace& pace,
                      const SocketBreaker& breaker,
                      const std::function<void(std::size_t index, int error)>& on_failed);

}  // namespace pellum::comm
