// Lengths from the peer are checked in 64 bits before anything is read by them.
#include "roomsdk/transport/linkproto_codec.h"

#include <zlib.h>

#include <cstring>

namespace linkproto_codec {
namespace {

// A frame is two fixed bytes, the length after the first six bytes, the header's length, the
// payload type and a checksum of these 14 bytes, then header, body and a last checksum.
constexpr std::size_t kPreamble = GetBasicInfoLen(), kSmallestFrame = kPreamble + 4;

// Swapping puts the highest byte first on a little-endian host; memcpy allows for any alignment.
void Put32(char* p, std::uint32_t value) {
  value = __builtin_bswap32(value);
  std::memcpy(p, &value, 4);
}
std::uint32_t Get32(const char* p) {
  std::uint32_t value;
  std::memcpy(&value, p, 4);
  return __builtin_bswap32(value);
}
std::uint32_t Sum(std::uint32_t from, const char* p, std::size_t length) {
  return static_cast<std::uint32_t>(adler32_z(from, reinterpret_cast<const Bytef*>(p), length));
}

}  // namespace

// Appends one frame, or returns false and leaves `out` as it was. `body` must not point into
// `out`, which may move as it grows.
bool Encode(const linkproto::LinkMsgHeader& header, std::uint16_t payload_type, std::string_view body,
            std::string& out) {
  // ByteSizeLong also stores the sizes that the serialization below relies on, so the header must
  // not change in between.
  const std::size_t header_length = header.ByteSizeLong(), at = out.size();
  const std::uint64_t total = std::uint64_t{kSmallestFrame} + header_length + body.size();
  if (total > kMaxFrame || header_length > kMaxHeader) return false;
  out.resize(at + total);
  char* const p = out.data() + at;
  p[0] = 0x4E;
  p[1] = 0x21;
  // A header of 10 bytes and a body of 5 make a total of 37, written as 31.
  Put32(p + 2, static_cast<std::uint32_t>(total - 6));
  Put32(p + 6, static_cast<std::uint32_t>(header_length));
  Put32(p + 10, payload_type);
  const std::uint32_t sum = Sum(1, p, 14);
  Put32(p + 14, sum);
  header.SerializeWithCachedSizesToArray(reinterpret_cast<std::uint8_t*>(p + kPreamble));
  if (!body.empty()) std::memcpy(p + kPreamble + header_length, body.data(), body.size());
  // Continues the first sum over its own four bytes, header and body: 19 bytes for a total of 37.
  Put32(p + total - 4, Sum(sum, p + 14, total - 18));
  return true;
}

// Needs just the preamble, so the frame's length is known before the rest has come. `frame_length`
// is set only on kOk.
Result CheckBasicInfo(std::string_view bytes, std::uint32_t& frame_length) {
  const char* const p = bytes.data();
  if (!p) return kNoBuffer;
  if (bytes.size() < kPreamble) return kTooShort;
  if (p[0] != 0x4E || p[1] != 0x21) return kNoMagic;
  if (Get32(p + 14) != Sum(1, p, 14)) return kBadChecksum;
  // In 32 bits, 0xFFFFFFFF + 6 would wrap round to 5.
  const std::uint64_t total = std::uint64_t{Get32(p + 2)} + 6;
  const std::uint32_t header = Get32(p + 6);
  // The smallest total is tested first, or the subtraction at the end could wrap.
  if (total < kSmallestFrame || total > kMaxFrame || header > kMaxHeader || header > total - kSmallestFrame)
    return kBadLength;
  frame_length = static_cast<std::uint32_t>(total);
  return kOk;
}

Result Decode(std::string_view bytes, linkproto::LinkMsgHeader& header, std::uint16_t& payload_type,
              std::uint32_t& body_offset, std::uint32_t& body_length) {
  std::uint32_t total;
  if (const Result result = CheckBasicInfo(bytes, total); result != kOk) return result;
  if (bytes.size() < total) return kTooShort;
  const char* const p = bytes.data();
  if (Get32(p + total - 4) != Sum(Get32(p + 14), p + 14, total - 18)) return kBadChecksum;
  const std::uint32_t header_length = Get32(p + 6);
  if (!header.ParseFromArray(p + kPreamble, static_cast<int>(header_length))) return kBadHeader;
  payload_type = static_cast<std::uint16_t>(Get32(p + 10));
  // Counted from the start of `bytes`; the body isn't copied, and bytes after the frame are
  // ignored.
  body_offset = kPreamble + header_length;
  body_length = total - kSmallestFrame - header_length;
  return kOk;
}

}  // namespace linkproto_codec
