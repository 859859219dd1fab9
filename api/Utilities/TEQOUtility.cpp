/*
 * Turns a request's method, path, parameters and chosen headers into a signature, and offers small
 * helpers for time, random numbers, device models and character checks. Parameters and headers
 * each become one sorted, percent-encoded string; joined with method and path, these are signed
 * with HMAC-SHA1, and the Base64 result is percent-encoded.
 */
#include "api/Utilities/TEQOUtility.h"

#include <algorithm>
#include <ctime>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"
#include "platform/system.h"

using nolm::base::Concat;

namespace {

bool MachineHolds(std::string_view model) {
  return platform::CurrentSystemInfo().machine.find(model) != std::string::npos;
}

// Plain ASCII ranges, so the answer doesn't depend on the locale and negative `char` values are
// simply refused.
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

}  // namespace

std::string TEQOUtility::getSignedRequestStringWithSecret(const std::string& secret,
                                                          const std::string& method, const std::string& path,
                                                          const Texts& parameters, const Texts& headers) {
  // Sorted by name like any `Texts`, so the order of the list below doesn't affect the signature.
  // An absent header is skipped without an error.
  Texts signed_headers;
  for (const char* name : {APP_ID_KEY, SIGNATURE_KEY, SIGNATURE_METHOD_KEY, TIMESTAMP_KEY,
                           SIGNATURE_VERSION_KEY, SIGNATURE_NONCE_KEY})
    if (const auto found = headers.find(name); found != headers.end()) signed_headers.insert(*found);
  const std::string header_string = canonicalizedStringWithDictionary(signed_headers);
  const std::string query_string = canonicalizedStringWithDictionary(parameters);
  const std::string text = buildSignString(method, path, query_string, header_string);

  // Parameters may hold tokens: enough to compare with the server's own steps, not to read them.
  platform::SystemLog(Concat("signedHeaders:", nolm::base::Digest(header_string)));
  platform::SystemLog(Concat("headerString:", nolm::base::Digest(header_string)));
  platform::SystemLog(Concat("queryString:", nolm::base::Digest(query_string)));
  platform::SystemLog(Concat("stringToSign:", nolm::base::Digest(text)));
  // The key is the secret plus "&"; `signWithString` doesn't append that itself. Base64 may
  // contain "+", "/" and "=", which the encoding escapes.
  return encodeToPercentEscapeString(signWithString(text, secret + "&"));
}

std::string TEQOUtility::canonicalizedStringWithDictionary(const Texts& texts) {
  std::string canonical;
  for (const auto& [key, value] : texts) {
    // Even an empty key with an empty value leaves "=", so only the first pair goes without "&":
    // {a: 1, b: 2} gives "a=1&b=2".
    if (!canonical.empty()) canonical += '&';
    canonical += encodeToPercentEscapeString(key) + "=" + encodeToPercentEscapeString(value);
  }
  return canonical;
}

std::string TEQOUtility::buildSignString(const std::string& method, const std::string& path,
                                         const std::string& queryString, const std::string& headerString) {
  // Keys and values are encoded a second time here: "b c" became "b%20c" and now becomes
  // "b%2520c". The method goes in as it is.
  return Concat(method, "+", encodeToPercentEscapeString(path), "+", encodeToPercentEscapeString(queryString),
                "+", encodeToPercentEscapeString(headerString));
}

std::string TEQOUtility::signWithString(const std::string& text, const std::string& secret) {
  return TEQOHMACSHA1::hmacsha1(text, secret);
}

std::string TEQOUtility::encodeToPercentEscapeString(std::string_view text) {
  static constexpr std::string_view escaped = "?!@#$^&%*+,:;='\"`<>()[]{}/\\| ";
  return nolm::base::PercentEncode(text, [](char c) { return escaped.find(c) != escaped.npos; });
}

std::string TEQOUtility::currentDateString() {
  const std::time_t now = std::time(nullptr);
  std::tm utc{};
  gmtime_r(&now, &utc);
  char text[32];
  // The text takes 20 characters and a terminating null, so it fits the buffer.
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &utc);
  return text;
}

std::string TEQOUtility::randomNumString() {
  std::uint32_t number = 0;
  for (const unsigned char byte : nolm::base::RandomBytes(4)) number = number << 8 | byte;
  // Not padded: the bytes 0, 0, 1, 44 make 300, which gives "0".
  return std::to_string(number % 100);
}

bool TEQOUtility::currentDeviceiPad() { return MachineHolds("iPad"); }
bool TEQOUtility::currentDeviceiPhone() { return MachineHolds("iPhone"); }

bool TEQOUtility::isNum(std::string_view text) { return std::all_of(text.begin(), text.end(), IsDigit); }
bool TEQOUtility::isNumOrCharacter(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return IsDigit(c) || IsLetter(c); });
}

std::string TEQOHMACSHA1::hmacsha1(const std::string& text, const std::string& key) {
  // `HmacSha1` takes the key first, the reverse of this method; both are strings, so a swap would
  // compile and change every signature.
  return nolm::base::Base64Encode(nolm::base::HmacSha1(key, text));
}
