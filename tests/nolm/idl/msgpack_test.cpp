// The MessagePack form, byte by byte: peers depend on it, and what they send is not to be trusted.
#include <gtest/gtest.h>

#include <utility>

#include "nolm/base/text.h"
#include "tests/nolm/idl/models.h"

namespace nolm::idl {
namespace {

using namespace std::string_literals;

// Checks the MessagePack form against bytes spelled in hex, two digits and a blank for each byte.
// Bytes turns such a spelling into input and Packed turns a model back into one. Understood joins
// both directions: it unpacks into Everything and packs the result again, so one text shows which
// fields were taken. The later tests cover cut, deeply nested and oversized input, and then the
// merging of single values.
std::string Bytes(const std::string& hex) {  // "82 01 c3"
  std::string bytes;
  for (std::size_t i = 0; i < hex.size(); i += 3)
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

template <class M>
std::string Packed(const M& model) {
  std::string bytes, hex;
  Pack(model, &bytes);
  for (const char byte : bytes) hex += base::HexDump({&byte, 1}) + ' ';
  return hex.substr(0, hex.size() - 1);
}

TEST(Msgpack, WritesTheFieldsThatAreSet) {
  Everything model;
  EXPECT_EQ(Packed(model), "80");
  model.flag = false;
  model.wide = 1;
  model.real = 0;
  model.bytes = "\xff\0"s;
  model.point = Point{5, {}};
  model.points = std::vector<Point>{{}, {{}, {"t"}}};
  model.named = std::map<std::string, Point>{{"b", {}}, {"a", {-1, {}}}};
  // The head 87 announces seven fields, each led by its position counted from 1. Position 4
  // belongs to the Unused member, and 2, 7 and 8 are missing because they were not set. False and
  // 0 were set, so they are written.
  EXPECT_EQ(Packed(model),
            "87 01 c2 03 01 05 ca 00 00 00 00 06 a2 ff 00 09 81 01 05 0a 92 80 81 02 a1 74 "
            "0b 82 a1 61 81 01 ff a1 62 80");
}

TEST(Msgpack, WritesNumbersAndSizesInTheirSmallestForm) {
  // The values sit at the edges of the forms: 127 is a single byte and 128 needs cc, just as -32
  // is a single byte and -33 needs d0.
  const std::pair<std::int64_t, std::string> numbers[] = {{127, "7f"},
                                                          {128, "cc 80"},
                                                          {256, "cd 01 00"},
                                                          {65536, "ce 00 01 00 00"},
                                                          {1LL << 31, "ce 80 00 00 00"},
                                                          {1LL << 32, "cf 00 00 00 01 00 00 00 00"},
                                                          {-32, "e0"},
                                                          {-33, "d0 df"},
                                                          {-129, "d1 ff 7f"},
                                                          {-32769, "d2 ff ff 7f ff"},
                                                          {INT64_MIN, "d3 80 00 00 00 00 00 00 00"}};
  for (const auto& [number, hex] : numbers) EXPECT_EQ(Packed(One<std::int64_t>{number}), "81 01 " + hex);

  // No form of a text with a size of 8 bits: peers don't know it.
  const std::pair<int, std::string> sizes[] = {
      {31, "bf"}, {32, "da 00 20"}, {255, "da 00 ff"}, {65535, "da ff ff"}, {65536, "db 00 01 00 00"}};
  // The length 10 + hex.size() covers "81 01 " with 6 characters, the head, and " 78 " with 4, so
  // only the first x of the text is compared.
  for (const auto& [size, hex] : sizes)
    EXPECT_EQ(Packed(One<std::string>{std::string(size, 'x')}).substr(0, 10 + hex.size()),
              "81 01 " + hex + " 78 ");
  // Sixteen entries are the first count that no longer fits the one-byte array head.
  EXPECT_EQ(Packed(One<StringList>{StringList(16)}).substr(0, 17), "81 01 dc 00 10 a0");
}

// What a peer's bytes are taken for: the fields as they would be sent again, "+" when others were passed
// over.
std::string Understood(const std::string& bytes) {
  Everything model;
  bool skipped = false;
  if (!Unpack(bytes, &model, nullptr, &skipped)) return "refused";
  return Packed(model) + (skipped ? " +" : "");
}

TEST(Msgpack, ReadsWhatFitsAndRefusesTheRest) {
  // Forms that are never written are still read: a double 0.5 comes back as a 32-bit float, and d9
  // or c4 as a short text. Nil leaves a field unset and drops out of lists and maps without a "+".
  // In "82 0c 91 c7 ..." the unknown field 12 holds an extension of two bytes, which must be
  // stepped over exactly for field 2 to be found behind it.
  const std::pair<std::string, std::string> cases[] = {
      {"c0", "80"},
      {"81 03 d1 ff f9", "81 03 f9"},
      {"81 03 cf 00 00 00 00 00 00 00 07", "81 03 07"},
      {"82 02 c0 01 c3", "81 01 c3"},
      {"82 0c 91 c7 02 05 aa bb 02 02", "81 02 02 +"},
      {"82 04 82 01 02 c0 d6 01 02 03 04 05 02 02", "81 02 02 +"},
      {"81 05 cb 3f e0 00 00 00 00 00 00", "81 05 ca 3f 00 00 00"},
      {"81 06 d9 01 78", "81 06 a1 78"},
      {"81 06 c4 01 78", "81 06 a1 78"},
      {"81 07 93 a1 61 c0 a1 62", "81 07 92 a1 61 a1 62"},
      {"81 08 84 a1 61 a1 31 a1 61 a1 32 a1 62 c0 c0 91 05", "81 08 81 a1 61 a1 31"},  // the first "a" stays
      {"81 0a 93 80 c0 81 01 05", "81 0a 92 80 81 01 05"},
      {"81 0b 81 a1 61 82 01 05 07 c0", "81 0b 81 a1 61 81 01 05 +"},
      // What does not fit, breaks off or only claims to be large
      {"", "refused"},
      {"91 01", "refused"},
      {"81 00 01", "refused"},
      {"81 a1 31 01", "refused"},
      {"81 02 ce 80 00 00 00", "refused"},
      {"81 03 cf ff ff ff ff ff ff ff ff", "refused"},
      {"81 06 05", "refused"},
      {"81 0c c1", "refused"},
      {"dd ff ff ff ff", "refused"},
      {"81 0a dd ff ff ff ff", "refused"},
      {"81 06 db ff ff ff ff 78", "refused"}};
  for (const auto& [hex, want] : cases) EXPECT_EQ(Understood(Bytes(hex)), want) << hex;

  std::string error;
  Point point;
  EXPECT_FALSE(Unpack(Bytes("81 01 a1 78"), &point, &error));
  // The offset lies behind the text "x", which was read in full before it turned out not to fit a
  // number.
  EXPECT_EQ(error, "unreadable at byte 4");
}

TEST(Msgpack, RefusesEveryCutAndDoesNotRecurseByThePeersWish) {
  // Field 12 is unknown and comes last, so the cuts below also fall inside a value that is only
  // being skipped. The known fields arrive as 2, 10, 5 and are packed again in the order 2, 5, 10.
  const std::string whole =
      Bytes("84 02 cd 01 00 0a 92 80 81 02 a1 74 05 ca 00 00 00 00 0c 92 81 01 02 da 00 01 78");
  EXPECT_EQ(Understood(whole), "83 02 cd 01 00 05 ca 00 00 00 00 0a 92 80 81 02 a1 74 +");
  for (std::size_t size = 0; size < whole.size(); ++size)
    EXPECT_EQ(Understood(whole.substr(0, size)), "refused") << size;

  // Each 91 opens an array of one element, 200000 deep. Without the innermost element the message
  // is unfinished; a single 05 completes all the levels at once.
  const std::string deep = Bytes("81 0c") + std::string(200000, '\x91');
  EXPECT_EQ(Understood(deep), "refused");
  EXPECT_EQ(Understood(deep + '\x05'), "80 +");
}

TEST(Budget, AMessageMakesNoMoreOfItselfThanItsSizeAllows) {
  const auto repeat = [](const std::string& part, std::size_t times) {
    std::string all;
    for (; times > 0; --times) all += part;
    return all;
  };
  // Writes the count as four bytes, highest first, and then one byte 80 for each record. Every
  // such byte unpacks to a whole Everything, so memory grows far faster than the message.
  const auto records = [&](std::uint32_t count) {
    std::string head = Bytes("81 01 dd");
    for (int shift = 24; shift >= 0; shift -= 8) head += static_cast<char>(count >> shift);
    return head + repeat("\x80", count);
  };
  const std::string json = "{\"value\":[" + repeat("{},", 100000) + "{}]}";
  One<std::vector<Everything>> model;
  EXPECT_TRUE(Unpack(records(10000), &model));
  EXPECT_EQ(model.value.size(), 10000);
  EXPECT_FALSE(Unpack(records(100000), &model)) << "50 MB from 100 KB";
  EXPECT_FALSE(FromJsonString(json, &model));
  // The very bytes refused above pass here, because the budget follows the second number of Input,
  // here 4 MiB.
  EXPECT_TRUE(Unpack(Input{records(100000), 4 << 20}, &model)) << "much may come of much";

  One<std::string> text;
  // The size 02 00 00 00 is 32 MiB, just the length of the text that follows. It passes on its own
  // size but not with 32 KiB given as the second number.
  const std::string long_text = Bytes("81 01 db 02 00 00 00") + std::string(32 << 20, 'x');
  EXPECT_TRUE(Unpack(long_text, &text));
  EXPECT_FALSE(Unpack(Input{long_text, 32 << 10}, &text)) << "as it comes out of gzip";
}

TEST(ModelValue, MergingFillsOnlyWhatIsNotSet) {
  ModelValue<std::string> name, other;
  name.MergeFrom(other);
  EXPECT_FALSE(name.has);
  // The first round fills the empty name with "x"; the second offers "y" and must change nothing.
  for (const char* const text : {"x", "y"}) {
    other = text;
    name.MergeFrom(other);
    EXPECT_TRUE(name.has);
    EXPECT_EQ(name.value, "x");
  }
  // Clear has to empty the value as well as the flag, or the old "x" would still be there to read.
  name.Clear();
  EXPECT_FALSE(name.has);
  EXPECT_EQ(name.value, "");
}

}  // namespace
}  // namespace nolm::idl
