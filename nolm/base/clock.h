// The two clocks that only go forward, and which is for what.
#pragma once
#include <time.h>

#include <atomic>
#include <chrono>

namespace nolm::base {

/// For timers and waits, and for limits that they keep. It stands still while the device sleeps, so that
/// nobody's time runs out before they could do anything.
using TimerClock = std::chrono::steady_clock;

/// Asked when a timer fires. A phone freezes applications in the background, and this clock goes on then:
/// what somebody waits for may have come meanwhile, but is still to be read. So whoever comes this late to
/// end a wait begins its time anew instead. No busy thread keeps a timer for so long. By the clock below it
/// tells of a device that has slept, too.
template <class Time>
bool StoodStill(Time due, Time now = Time::clock::now()) {
  return now > due + std::chrono::seconds(2);
}

/// For what happens outside the device too: how long a peer has been silent, how old something is, what time
/// a server has by now. It counts the time that the device sleeps. No wait runs by it.
struct ElapsedClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<ElapsedClock>;
  static constexpr bool is_steady = true;

  static time_point now() noexcept {
    timespec time{};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec) +
                      slept.load(std::memory_order_relaxed));
  }

  /// For tests: a sleep of the device that they make up.
  static inline std::atomic<duration> slept{};
};

}  // namespace nolm::base
