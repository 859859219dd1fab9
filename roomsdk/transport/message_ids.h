// The ids of messages: making new ones, and knowing those that have been seen.
#pragma once
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <unordered_set>

namespace snowflake_id {

/// A new id for the process: 41 bits of time in milliseconds, 10 of the node, 12 of a count; never negative.
/// Nothing when this millisecond's 4096 are used up. From any thread.
std::optional<std::int64_t> Gen(std::uint16_t node);

}  // namespace snowflake_id

namespace idrecord {

/// The ids that came last. When it is full, it forgets the oldest fifth at once. From any thread.
class IDRecord {
 public:
  explicit IDRecord(std::size_t capacity) : capacity_(capacity) {}

  /// False: it was there already.
  bool Insert(std::int64_t id);

 private:
  const std::size_t capacity_;
  std::mutex mutex_;
  std::unordered_set<std::int64_t> known_;
  std::deque<std::int64_t> order_;
};

}  // namespace idrecord
