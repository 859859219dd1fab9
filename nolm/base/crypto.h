// Digests, encodings and random values.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace nolm::base {

/// 32 lower-case digits.
std::string Md5Hex(std::string_view bytes);

std::string HmacSha1(std::string_view key, std::string_view message);  // 20 bytes

/// With padding and without line breaks.
std::string Base64Encode(std::string_view bytes);

/// Every byte for which `escapes` holds becomes "%XX".
std::string PercentEncode(std::string_view text, bool (*escapes)(char c));
/// Every byte but letters, digits and "-_.~" becomes "%XX".
std::string UrlEncode(std::string_view text);
/// Nothing when the text is empty or a "%" isn't followed by two hex digits. A "+" stays as it is.
std::optional<std::string> UrlDecode(std::string_view text);

/// Bytes that nobody can foresee, fit for keys and nonces.
std::string RandomBytes(std::size_t size);

/// A random (version 4) GUID in lower case. Nobody can foresee it.
std::string GenerateGUID();

/// A number from `low` up to, not including, `high`; `low` when they are equal, 0 when `high` is less. For
/// spreading load, not for secrets.
std::int64_t RandomInt(std::int64_t low, std::int64_t high);

}  // namespace nolm::base
