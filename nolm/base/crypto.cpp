#include "nolm/base/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <cstdlib>
#include <random>

#include "nolm/base/text.h"

namespace nolm::base {
namespace {

// Most applications exit without ending what they use of ours. Its threads may be within OpenSSL at that
// moment, so OpenSSL must not tear itself down. A linker leaves out files that nobody needs: all of ours that
// use OpenSSL need something of this one.
[[maybe_unused]] const int kept_at_exit = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

const unsigned char* Bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

int HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

std::string Md5Hex(std::string_view bytes) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!EVP_Digest(bytes.data(), bytes.size(), digest, &size, EVP_md5(), nullptr)) return {};
  return HexDump({reinterpret_cast<char*>(digest), size});
}

std::string HmacSha1(std::string_view key, std::string_view message) {
  unsigned char code[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  const char empty = 0;  // without a key pointer OpenSSL would take the key of the call before
  if (!HMAC(EVP_sha1(), key.empty() ? &empty : key.data(), static_cast<int>(key.size()), Bytes(message),
            message.size(), code, &size))
    return {};
  return {reinterpret_cast<char*>(code), size};
}

std::string Base64Encode(std::string_view bytes) {
  std::string out((bytes.size() + 2) / 3 * 4 + 1, '\0');  // OpenSSL ends it with a zero byte
  out.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(out.data()), Bytes(bytes),
                             static_cast<int>(bytes.size())));
  return out;
}

std::string PercentEncode(std::string_view text, bool (*escapes)(char c)) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (escapes(c))
      out += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    else
      out += c;
  }
  return out;
}

std::string UrlEncode(std::string_view text) {
  static constexpr std::string_view kPlain =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~";
  return PercentEncode(text, [](char c) { return kPlain.find(c) == kPlain.npos; });
}

std::optional<std::string> UrlDecode(std::string_view text) {
  if (text.empty()) return {};
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      out += text[i];
      continue;
    }
    if (text.size() - i < 3) return {};
    const int high = HexDigit(text[i + 1]), low = HexDigit(text[i + 2]);
    if (high < 0 || low < 0) return {};
    out += static_cast<char>(high << 4 | low);
    i += 2;
  }
  return out;
}

std::string RandomBytes(std::size_t size) {
  std::string out(size, '\0');
  // Going on with bytes that can be foreseen would be worse than not going on.
  if (RAND_bytes(reinterpret_cast<unsigned char*>(out.data()), static_cast<int>(size)) != 1) std::abort();
  return out;
}

std::string GenerateGUID() {
  std::string bytes = RandomBytes(16);
  bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40);
  bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);
  std::string guid = HexDump(bytes);
  for (const int dash : {8, 13, 18, 23}) guid.insert(dash, 1, '-');
  return guid;
}

std::int64_t RandomInt(std::int64_t low, std::int64_t high) {
  if (high < low) return 0;
  if (high == low) return low;
  thread_local std::mt19937 engine{std::random_device()()};
  return std::uniform_int_distribution<std::int64_t>(low, high - 1)(engine);
}

}  // namespace nolm::base
