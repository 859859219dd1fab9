// The clocks behind every time stamp and time-out of the long link.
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
  static std::int64_t Now();                       // steady, in nanoseconds
  static std::int64_t CurrentSteadyClockMillis();  // steady
};

}  // namespace nolm::ryx
