#include "roomsdk/transport/message_ids.h"

#include <algorithm>
#include <atomic>
#include <chrono>

namespace snowflake_id {

std::optional<std::int64_t> Gen(std::uint16_t node) {
  using namespace std::chrono;
  // The time of day at the start, carried on by a clock that nobody sets back.
  static const auto start = system_clock::now().time_since_epoch() - steady_clock::now().time_since_epoch();
  static std::atomic<std::int64_t> last = 0;  // the time, and in its lowest 12 bits the count

  const auto time = duration_cast<milliseconds>(start + steady_clock::now().time_since_epoch()).count();
  const std::int64_t first = time << 12;
  std::int64_t before = last, next;
  do {
    next = std::max(before + 1, first);
    if (next > first + 4095) return std::nullopt;
  } while (!last.compare_exchange_weak(before, next));
  return (next >> 12 & 0x1FF'FFFF'FFFF) << 22 | std::int64_t{node & 1023} << 12 | (next & 4095);
}

}  // namespace snowflake_id

namespace idrecord {

bool IDRecord::Insert(std::int64_t id) {
  std::lock_guard lock(mutex_);
  if (!known_.insert(id).second) return false;
  if (order_.size() == capacity_) {
    const auto end = order_.begin() + static_cast<std::ptrdiff_t>(std::max<std::size_t>(capacity_ / 5, 1));
    for (auto old = order_.begin(); old != end; ++old) known_.erase(*old);
    order_.erase(order_.begin(), end);
  }
  order_.push_back(id);
  return true;
}

}  // namespace idrecord
