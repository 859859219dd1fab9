// The bytes of the link's frames, and frames that want to do harm.
#include "roomsdk/transport/linkproto_codec.h"

#include <gtest/gtest.h>

#include "nolm/base/text.h"

namespace {

using namespace linkproto_codec;

// Takes two digits a byte without separators, as HexDump writes them: "4e21" becomes "N!".
std::string Bytes(std::string_view hex) {
  std::string bytes;
  for (std::size_t i = 0; i < hex.size(); i += 2)
    bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
  return bytes;
}

// For tests that care about the result alone. It hides the codec's function of the same name,
// which is why the others write the namespace out.
Result Decode(std::string_view bytes) {
  linkproto::LinkMsgHeader header;
  std::uint16_t type;
  std::uint32_t offset, length;
  return linkproto_codec::Decode(bytes, header, type, offset, length);
}

// The body would begin at 24 and is empty, and four more bytes end the frame, which makes 28.
TEST(LinkFrame, HasTheseBytes) {
  linkproto::LinkMsgHeader header;
  header.set_url("/h");
  header.set_msg_id(1);
  std::string frame;
  ASSERT_TRUE(Encode(header, 1, {}, frame));
  EXPECT_EQ(nolm::base::HexDump(frame),
            "4e210000001600000006000000010"
            "6e4008d0a022f6810011adc02b8");

  std::uint16_t type;
  std::uint32_t offset, length;
  EXPECT_EQ(linkproto_codec::Decode(frame, header, type, offset, length), kOk);
  EXPECT_EQ(std::tuple(header.url(), header.msg_id(), type, offset, length), std::tuple("/h", 1, 1, 24u, 0u));

  EXPECT_EQ(CheckBasicInfo({frame.data(), 17}, length), kTooShort);
  EXPECT_EQ(Decode({frame.data(), frame.size() - 1}), kTooShort);
  // Turns one bit in each byte. The first two are the magic. Behind them even a changed length is
  // reported as a bad checksum, so the checksum is compared before the lengths are acted on.
  for (std::size_t i = 0; i < frame.size(); ++i) {
    std::string changed = frame;
    changed[i] ^= 0x10;
    EXPECT_EQ(Decode(changed), i < 2 ? kNoMagic : kBadChecksum) << i;
  }
}

TEST(LinkFrame, CarriesABodyAndMetadata) {
  linkproto::LinkMsgHeader header;
  (*header.mutable_meta_kv())["httpStatus"] = "200";
  // Encode appends to what is there. The offset that Decode gives counts from the start of the
  // frame, not of the string, so the six characters are cut off first.
  std::string frames = "before";
  ASSERT_TRUE(Encode(header, 3, "{}", frames));
  const auto frame = std::string_view(frames).substr(6);
  linkproto::LinkMsgHeader read;
  std::uint16_t type;
  std::uint32_t offset, length;
  ASSERT_EQ(linkproto_codec::Decode(frame, read, type, offset, length), kOk);
  EXPECT_EQ(frame.substr(offset, length), "{}");
  EXPECT_EQ(read.meta_kv().at("httpStatus"), "200");
}

TEST(LinkFrame, NeedsAReadableHeader) {
  linkproto::LinkMsgHeader header;
  // 0xff can't occur in UTF-8. The frame is intact and its checksums fit, so it is the protobuf
  // parser that refuses it.
  header.set_url("/\xff");
  std::string frame;
  ASSERT_TRUE(Encode(header, 1, {}, frame));
  EXPECT_EQ(Decode(frame), kBadHeader);
}

TEST(LinkFrame, WithLyingLengthsIsRefused) {
  // All checksums are right.
  EXPECT_EQ(Decode(Bytes("4e210000001000000001000000000694"
                         "00810aed019c")),
            kBadLength);  // a header that reaches past the frame
  linkproto::LinkMsgHeader huge;
  // The url alone fills the limit, and protobuf adds a tag and a length to it.
  huge.set_url(std::string(kMaxHeader, 'x'));
  std::string frame;
  EXPECT_FALSE(Encode(huge, 1, {}, frame));  // parsed, a header takes many times its bytes
  EXPECT_EQ(Decode(Bytes("4e21fffffffa00000000000000002fa80467446705a9")), kBadLength);  // 0 in 32 bits
  EXPECT_EQ(Decode(Bytes("4e210000000f00000000000000000686007f0aab018a")), kBadLength);
  EXPECT_EQ(Decode({}), kNoBuffer);

  // A body of the maximal frame size leaves no room for the header and the checksums. The refusal
  // must not leave half a frame in the output.
  std::string out;
  EXPECT_FALSE(Encode({}, 3, std::string(kMaxFrame, 'x'), out));
  EXPECT_EQ(out, "");
}

}  // namespace
