// The clocks of the long link as numbers, which tests may set.
#pragma once
#include <cstdint>

namespace nolm::ryx {

struct DateTime {
  struct Reading {
    std::int64_t wall, steady;  // nanoseconds
  };
  using Source = Reading (*)();

  /// For tests, before any thread reads the time; null brings the system's clocks back.
  static void SetSource(Source source);

  static std::int64_t CurrentMillis();             // since 1970
  static std::int64_t CurrentSeconds();            // since 1970
  static std::int64_t CurrentSteadyClockMillis();  // by the TimerClock
  static std::int64_t Now();                       // the same in nanoseconds, for stamps of what is measured
  static std::int64_t ElapsedMillis();             // by the ElapsedClock
};

}  // namespace nolm::ryx
