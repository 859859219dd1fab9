#include "sqlite-ext/pinyin.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "sqlite-ext/pinyin_table.h"

namespace {

/// Of a sequence of three bytes.
constexpr int Code(const char* text) {
  return (text[0] & 0x0F) << 12 | (text[1] & 0x3F) << 6 | (text[2] & 0x3F);
}

constexpr int kFirst = 0x4E00, kLast = 0x9FA5;

/// Many characters share their readings, so each text stands there once, and the table says where. The
/// compiler makes it, since a program that did couldn't run where the library is built for another machine.
struct Pinyin {
  static constexpr std::size_t kSize = [] {
    std::size_t size = 0;
    for (const auto& [readings, characters] : kReadings) size += std::string_view(readings).size() + 1;
    return size;
  }();

  constexpr Pinyin() {
    std::uint16_t end = 0;
    for (const auto& [readings, characters] : kReadings) {
      for (const char* c = characters; *c; c += 3) places[Code(c) - kFirst] = end;
      for (const char* c = readings; *c; ++c) texts[end++] = *c;
      texts[end++] = '\0';
    }
  }

  char texts[kSize] = {};
  std::uint16_t places[kLast - kFirst + 1] = {};
};
constexpr Pinyin kPinyin;

// As a surname these have the second reading of their entry.
constexpr int FAMILY_NAMES[] = {
    0x4E07, 0x4E50, 0x4EC7, 0x4F1A, 0x533A, 0x5361, 0x53E5, 0x53EC, 0x5401, 0x5458, 0x555C, 0x5708, 0x5B93,
    0x6298, 0x6734, 0x67CF, 0x67E5, 0x6D17, 0x7387, 0x79CD, 0x79D8, 0x7B2E, 0x7C98, 0x7E41, 0x7FDF, 0x851A,
    0x8584, 0x8983, 0x89E3, 0x8D32, 0x8F67, 0x9022, 0x90C7, 0x90FD, 0x9561, 0x963F, 0x9697, 0x9889};

int Write(std::string_view reading, char* out) {
  out[reading.copy(out, 9)] = '\0';
  return reading.size() > 1;
}

std::string_view First(std::string_view readings) { return readings.substr(0, readings.find('#')); }

}  // namespace

int utf8_to_code(const char* text) {
  return !text || (text[0] & 0xF0) != 0xE0 || !text[1] || !text[2] ? 0 : Code(text);
}

const char* code_to_pinyin_multi(int code) {
  return code >= kFirst && code <= kLast ? kPinyin.texts + kPinyin.places[code - kFirst] : nullptr;
}

const char* chinese_to_pinyin_multi(const char* text) { return code_to_pinyin_multi(utf8_to_code(text)); }

int chinese_to_pinyin_single(const char* text, char* out) {
  const char* const readings = chinese_to_pinyin_multi(text);
  return readings ? Write(First(readings), out) : 0;
}

int chinese_to_family_pinyin_single(const char* text, char* out) {
  const int code = utf8_to_code(text);
  if (!std::binary_search(std::begin(FAMILY_NAMES), std::end(FAMILY_NAMES), code))
    return chinese_to_pinyin_single(text, out);
  const std::string_view readings = code_to_pinyin_multi(code);
  const std::size_t second = readings.find('#');
  return Write(second == readings.npos ? "" : First(readings.substr(second + 1)), out);
}
