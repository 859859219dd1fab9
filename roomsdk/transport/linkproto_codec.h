// The frame of the room-service link. All numbers are big-endian:
//
//   2  the bytes 4E 21
//   4  length of everything after this field
//   4  length of the header
//   2  reserved: 0, not looked at
//   2  form of the body (linkproto::PayloadTypeEnum)
//   4  Adler-32 of the 14 bytes before it
//   …  header, a linkproto::LinkMsgHeader
//   …  body
//   4  the same Adler-32, carried on over everything since its first value, that value included
//
// From any thread; nothing here throws or logs.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "roomsdk/transport/linkproto.pb.h"

namespace linkproto_codec {

enum Result : int {
  kOk = 0,
  kTooShort = 1,  // a good frame so far, but not all of it
  kNoMagic = 2,
  kNoBuffer = 3,
  kBadLength = 4,  // lengths that no frame has, or a frame above `kMaxFrame`
  kBadChecksum = 5,
  kBadHeader = 6,
};

inline constexpr std::uint32_t kMaxFrame = 64u << 20;
inline constexpr std::uint32_t kMaxHeader = 256u << 10;  // parsed, it takes many times its bytes

/// Appends one frame to `out`. False: it would be above `kMaxFrame` or `kMaxHeader`, and nothing is written.
bool Encode(const linkproto::LinkMsgHeader& header, std::uint16_t payload_type, std::string_view body,
            std::string& out);

/// How many bytes `CheckBasicInfo` needs.
constexpr std::uint32_t GetBasicInfoLen() { return 18; }

/// The length of the whole frame that `bytes` begins with.
Result CheckBasicInfo(std::string_view bytes, std::uint32_t& frame_length);

/// Reads the frame that `bytes` begins with; its body stays where it is. The frame ends 4 bytes after the
/// body.
Result Decode(std::string_view bytes, linkproto::LinkMsgHeader& header, std::uint16_t& payload_type,
              std::uint32_t& body_offset, std::uint32_t& body_length);

}  // namespace linkproto_codec
