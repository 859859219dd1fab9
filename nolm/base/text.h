// Building and reading texts. Log lines, error texts and wire numbers all come through here.
#pragma once
#include <locale.h>
#include <stdlib.h>

#include <charconv>
#include <concepts>
#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>
#include <type_traits>

namespace nolm::base {

// One way to write each kind of value: numbers in decimal, bools as 0 and 1, pointers in hex.
inline void Append(std::string& out, std::string_view text) { out += text; }
inline void Append(std::string& out, char c) { out += c; }
template <class T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) void Append(std::string& out, T value) {
  if constexpr (std::is_enum_v<T>) {
    Append(out, static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::same_as<T, bool>) {
    out += value ? '1' : '0';
  } else if constexpr (std::is_integral_v<T>) {
    char digits[24];
    out.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
  } else {
    char digits[32];
    out.append(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr);
  }
}
template <class T>
requires(!std::convertible_to<const T*, std::string_view>) void Append(std::string& out, const T* pointer) {
  char digits[20];
  out += "0x";
  out.append(digits,
             std::to_chars(digits, std::end(digits), reinterpret_cast<std::uintptr_t>(pointer), 16).ptr);
}

/// The values written one after the other.
template <class... Args>
std::string Concat(const Args&... args) {
  std::string out;
  (Append(out, args), ...);
  return out;
}

namespace detail {

struct Directive {
  char kind = 0;  // 0 when the format had none left
  bool zeros = false;
  std::size_t width = 0;
};
/// Moves the text before the next directive from the format to `out`, then reads the directive.
Directive NextDirective(std::string_view* format, std::string* out);
void AppendPadded(std::string* out, const Directive& directive, std::string_view item);

std::string Hexadecimal(std::uint64_t bits, bool upper);
std::string SixDecimals(double value);

template <class T>
std::string Item(char kind, const T& value) {
  if constexpr (std::integral<T> && !std::same_as<T, bool>)
    if (kind == 'x' || kind == 'X') return Hexadecimal(std::make_unsigned_t<T>(value), kind == 'X');
  if constexpr (std::floating_point<T>)
    if (kind == 'f') return SixDecimals(value);
  return Concat(value);
}

}  // namespace detail

/// Fills the places of a format in turn, for texts that are given with them: "%@(%x)". The letter doesn't
/// have to fit the argument's type: only x (hexadecimal), f (six decimals) and a width change how a value
/// looks.
template <class... Args>
std::string TextF(std::string_view format, const Args&... args) {
  std::string out;
  [[maybe_unused]] const auto fill = [&](const auto& value) {
    if (const detail::Directive directive = detail::NextDirective(&format, &out); directive.kind)
      detail::AppendPadded(&out, directive, detail::Item(directive.kind, value));
  };
  (fill(args), ...);
  while (detail::NextDirective(&format, &out).kind) {
  }
  return out;
}

/// The first text of a log statement. It brings along its place in the source, without a macro.
struct At {
  template <std::convertible_to<std::string_view> Text>
  At(const Text& text, const char* file = __builtin_FILE(), int line = __builtin_LINE(),
     const char* function = __builtin_FUNCTION())
      : text(text), file(file), line(line), function(function) {}

  std::string_view text;
  const char* file;
  int line;
  const char* function;
};

/// Reads the number that the text begins with, after blanks and a sign: none gives 0, too large a one the
/// nearest that fits. `out` is always written. True only when the whole text is one number that fits, without
/// blanks.
template <std::signed_integral T>
bool ParseInt(std::string_view text, T* out);
extern template bool ParseInt(std::string_view text, std::int32_t* out);
extern template bool ParseInt(std::string_view text, std::int64_t* out);

/// The number that the text begins with, or 0.
template <std::signed_integral T = std::int32_t>
T ToInt(std::string_view text) {
  T value = 0;
  ParseInt(text, &value);
  return value;
}

/// The same for a fraction, with a point in every locale of the host's. Too large a number is infinite.
inline double ToDouble(const std::string& text) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(text.c_str(), nullptr, plain);
}

/// Two lower-case digits for each byte.
std::string HexDump(std::string_view bytes);

/// How a token, key, device id or session id appears in any log: "(md5)" and 32 digits.
std::string Digest(std::string_view secret);

/// The text of the calling thread's last system error.
std::string ErrorString();

/// Text from outside as it may stand in a line: control characters, line ends too, become "?". Loggers do this
/// with all that they write.
std::string Printable(std::string_view text);

/// A text as logs and reports may show it: the queries of addresses hold keys.
std::string WithoutQueries(std::string_view text);

std::string_view Trim(std::string_view text);  // blank, \t \n \v \f \r

}  // namespace nolm::base
