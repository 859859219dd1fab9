/*
 * Reads numbers, fills printf-like formats and makes texts fit for logs. `TextF` in the header
 * drives the format functions: each `NextDirective` call eats the format up to one directive, and
 * `AppendPadded` then writes the argument's text in its place. Both work on the caller's view and
 * output, so the calls have to follow the order of the arguments.
 */
#include "nolm/base/text.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <system_error>

#include "nolm/base/crypto.h"

namespace nolm::base {
namespace {

constexpr std::string_view kBlanks = " \t\n\v\f\r";

}  // namespace

template <std::signed_integral T>
bool ParseInt(std::string_view text, T* out) {
  *out = 0;
  std::string_view number = text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
  const bool blanks = number.size() < text.size();
  // from_chars takes no plus, so it is removed here. "+-5" is emptied, else it would read as -5.
  if (number.starts_with('+')) number.remove_prefix(number.starts_with("+-") ? number.size() : 1);
  const char* const all = number.data() + number.size();
  const auto [end, error] = std::from_chars(number.data(), all, *out);
  // from_chars leaves the output alone on overflow, so the sign picks the limit.
  if (error == std::errc::result_out_of_range)
    *out = number.starts_with('-') ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
  return error == std::errc() && !blanks && end == all;
}
// The header only declares these two; another integer type needs its own line here and there.
template bool ParseInt(std::string_view text, std::int32_t* out);
template bool ParseInt(std::string_view text, std::int64_t* out);

detail::Directive detail::NextDirective(std::string_view* format, std::string* out) {
  while (true) {
    const std::size_t text = std::min(format->find('%'), format->size());
    *out += format->substr(0, text);
    format->remove_prefix(text);
    if (format->empty()) return {};
    format->remove_prefix(1);

    Directive directive;
    std::size_t end = std::min(format->find_first_not_of("-+ #0"), format->size());
    directive.zeros = format->substr(0, end).find('0') != format->npos;
    // "%08x" gives zeros and width 8. The clamp keeps a format from asking for huge padding.
    directive.width = std::clamp(ToInt(format->substr(end)), 0, 64);
    // Precision and length letters are skipped without effect: "%.2f" still writes six decimals.
    end = std::min(format->find_first_not_of("0123456789.hlqzjt", end), format->size());
    // A format that ends inside a directive counts as "%%" and leaves a "%" in the text.
    directive.kind = end < format->size() ? (*format)[end] : '%';
    format->remove_prefix(std::min(end + 1, format->size()));
    if (directive.kind != '%') return directive;
    *out += '%';
  }
}

// Pads on the left even if the directive has a minus: "1f" under "%04x" becomes "001f".
void detail::AppendPadded(std::string* out, const Directive& directive, std::string_view item) {
  if (item.size() < directive.width) out->append(directive.width - item.size(), directive.zeros ? '0' : ' ');
  *out += item;
}

std::string detail::Hexadecimal(std::uint64_t bits, bool upper) {
  // 64 bits need at most 16 hexadecimal digits.
  char digits[16];
  char* const end = std::to_chars(digits, std::end(digits), bits, 16).ptr;
  if (upper) std::transform(digits, end, digits, [](char c) { return c >= 'a' ? c - 'a' + 'A' : c; });
  return {digits, end};
}

std::string detail::SixDecimals(double value) {
  char digits[330];  // the largest number has 309 digits before the point
  return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 6).ptr};
}

std::string HexDump(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string out;
  out.reserve(2 * bytes.size());
  for (const char c : bytes) {
    // Without the cast, a byte from 0x80 up could be negative and give a negative index.
    out += kDigits[static_cast<unsigned char>(c) >> 4];
    out += kDigits[c & 15];
  }
  return out;
}

std::string Digest(std::string_view secret) { return "(md5)" + Md5Hex(secret); }

// Call it right after the failure, since other calls may change errno.
std::string ErrorString() { return std::generic_category().message(errno); }

std::string Printable(std::string_view text) {
  std::string out(text);
  // Bytes from 0x80 up stay, so UTF-8 text survives.
  for (char& c : out)
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) c = '?';
  return out;
}

std::string WithoutQueries(std::string_view text) {
  std::string shown;
  bool query = false;
  for (const char c : text) {
    // A query ends at a quote, blank or newline, which is kept: "/a?k=1 end" becomes "/a end".
    query = (query || c == '?') && c != '"' && c != ' ' && c != '\n';
    if (!query) shown += c;
  }
  return shown;
}

std::string_view Trim(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  // For a text of blanks only, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

}  // namespace nolm::base
