#include "nolm/ryx/date_time.h"

#include <atomic>
#include <chrono>

#include "nolm/base/clock.h"

namespace nolm::ryx {
namespace {

std::atomic<DateTime::Source> the_source{nullptr};

template <class Clock>
std::int64_t Read(std::int64_t DateTime::Reading::*member) {
  if (const auto source = the_source.load(std::memory_order_relaxed)) return source().*member;
  return std::chrono::nanoseconds(Clock::now().time_since_epoch()).count();
}
std::int64_t Wall() { return Read<std::chrono::system_clock>(&DateTime::Reading::wall); }

}  // namespace

void DateTime::SetSource(Source source) { the_source = source; }
std::int64_t DateTime::CurrentMillis() { return Wall() / 1'000'000; }
std::int64_t DateTime::CurrentSeconds() { return Wall() / 1'000'000'000; }
std::int64_t DateTime::Now() { return Read<base::TimerClock>(&Reading::steady); }
std::int64_t DateTime::CurrentSteadyClockMillis() { return Now() / 1'000'000; }
std::int64_t DateTime::ElapsedMillis() { return Read<base::ElapsedClock>(&Reading::steady) / 1'000'000; }

}  // namespace nolm::ryx
