// The wire form of a group of logs, and the package it travels in.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

/// A key and its value.
using log_pair = std::pair<std::string_view, std::string_view>;

struct log_group {
  std::int64_t time = 0;  // Unix seconds at which it was begun
  std::string logs, tags, topic, source;
  std::size_t log_count = 0;

  /// What the limits are measured against.
  std::size_t size() const { return 104 + logs.size() + tags.size() + topic.size() + source.size(); }
};

void add_log_full(log_group* group, std::int64_t time, std::span<const log_pair> pairs);
void add_tag(log_group* group, std::string_view key, std::string_view value);
void add_topic(log_group* group, std::string_view topic);
void add_source(log_group* group, std::string_view source);
void add_pack_id(log_group* group, std::string_view prefix, std::uint32_t index);

/// An encoded group.
struct lz4_log_buf {
  std::string bytes;
  std::size_t raw_length = 0;  // before compression
  bool compressed = false;
};

/// Nothing when the group has no log or can't be compressed.
std::optional<lz4_log_buf> serialize_to_proto_buf(log_group group, bool compress);

/// Gives every log of an encoded group the time.
void fix_log_group_time(std::string* group, std::int64_t time);
/// The same for a package. One that can't be read stays as it is.
void fix_log_group_time(lz4_log_buf* package, std::int64_t time);
