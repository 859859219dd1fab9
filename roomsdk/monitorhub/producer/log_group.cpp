#include "roomsdk/monitorhub/producer/log_group.h"

#include <lz4.h>

#include <algorithm>

#include "nolm/base/text.h"
#include "roomsdk/monitorhub/producer/inner_log.h"

namespace {

constexpr std::int64_t kEarliestTime = 1263563523;

void PutVarint(std::string* out, std::uint32_t value) {
  for (; value >= 0x80; value >>= 7) *out += static_cast<char>(value | 0x80);
  *out += static_cast<char>(value);
}

std::size_t FieldSize(std::size_t length) {  // the tag's byte, the length and what follows it
  std::size_t size = 2 + length;
  for (; length >= 0x80; length >>= 7) ++size;
  return size;
}

void PutHead(std::string* out, char tag, std::size_t length) {
  *out += tag;
  PutVarint(out, static_cast<std::uint32_t>(length));
}

void PutPair(std::string* out, char tag, std::string_view key, std::string_view value) {
  PutHead(out, tag, FieldSize(key.size()) + FieldSize(value.size()));
  PutHead(out, 0x0a, key.size());
  *out += key;
  PutHead(out, 0x12, value.size());
  *out += value;
}

// Always five bytes, so that it can be replaced.
void PutTime(char* out, std::int64_t time) {
  const auto seconds = static_cast<std::uint32_t>(std::max(time, kEarliestTime));
  for (int i = 0; i < 4; ++i) out[i] = static_cast<char>(seconds >> (7 * i) | 0x80);
  out[4] = static_cast<char>(seconds >> 28);
}

bool Compress(const std::string& raw, std::string* out) {
  if (raw.size() > LZ4_MAX_INPUT_SIZE) return false;
  out->resize(LZ4_compressBound(static_cast<int>(raw.size())));
  const int size = LZ4_compress_default(raw.data(), out->data(), static_cast<int>(raw.size()),
                                        static_cast<int>(out->size()));
  out->resize(std::max(size, 0));
  out->shrink_to_fit();  // it may wait for long
  return size > 0;
}

}  // namespace

void add_log_full(log_group* group, std::int64_t time, std::span<const log_pair> pairs) {
  std::size_t length = 6;
  for (const auto& [key, value] : pairs) length += FieldSize(FieldSize(key.size()) + FieldSize(value.size()));
  std::string& out = group->logs;
  PutHead(&out, 0x0a, length);
  out += '\x08';
  out.append(5, '\0');
  PutTime(&out[out.size() - 5], time);
  for (const auto& [key, value] : pairs) PutPair(&out, 0x12, key, value);
  ++group->log_count;
}

void add_tag(log_group* group, std::string_view key, std::string_view value) {
  PutPair(&group->tags, 0x32, key, value);
}

void add_topic(log_group* group, std::string_view topic) {
  PutHead(&group->topic, 0x1a, topic.size());
  group->topic += topic;
}

void add_source(log_group* group, std::string_view source) {
  PutHead(&group->source, 0x22, source.size());
  group->source += source;
}

void add_pack_id(log_group* group, std::string_view prefix, std::uint32_t index) {
  add_tag(group, "__pack_id__", nolm::base::TextF("%@-%X", prefix, index));
}

std::optional<lz4_log_buf> serialize_to_proto_buf(log_group group, bool compress) {
  if (group.log_count == 0) return std::nullopt;
  std::string raw = std::move(group.logs);
  raw.append(group.topic).append(group.source).append(group.tags);
  lz4_log_buf package{.bytes = {}, .raw_length = raw.size(), .compressed = compress};
  if (!compress)
    package.bytes = std::move(raw);
  else if (!Compress(raw, &package.bytes))
    return std::nullopt;
  return package;
}

void fix_log_group_time(std::string* group, std::int64_t time) {
  if (time < kEarliestTime) return;  // the clock hasn't been set; the logs know better
  const auto byte = [group](std::size_t at) { return static_cast<unsigned char>((*group)[at]); };
  std::size_t at = 0;
  while (at < group->size() && byte(at) == 0x0a) {  // the logs come first
    std::size_t length = 0;
    int shift = 0;
    do {
      if (++at >= group->size() || shift > 28) return;
      length |= static_cast<std::size_t>(byte(at) & 0x7f) << shift;
      shift += 7;
    } while (byte(at) & 0x80);
    ++at;
    if (length < 6 || length > group->size() - at) return;
    if (byte(at) == 0x08) PutTime(&(*group)[at + 1], time);
    at += length;
  }
}

void fix_log_group_time(lz4_log_buf* package, std::int64_t time) {
  producer_log(LOG_PRODUCER_LEVEL_DEBUG, "rebuild log.");
  if (!package->compressed) return fix_log_group_time(&package->bytes, time);
  std::string raw(package->raw_length, '\0'), compressed;
  if (LZ4_decompress_safe(package->bytes.data(), raw.data(), static_cast<int>(package->bytes.size()),
                          static_cast<int>(raw.size())) != static_cast<int>(raw.size()))
    return producer_log(LOG_PRODUCER_LEVEL_FATAL, "LZ4_decompress_safe error");
  fix_log_group_time(&raw, time);
  if (!Compress(raw, &compressed))
    return producer_log(LOG_PRODUCER_LEVEL_FATAL, "LZ4_compress_default error");
  package->bytes = std::move(compressed);
}
