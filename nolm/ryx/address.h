// The address of a long-link server, such as "tls://host:443?sni=name".
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "nolm/base/uri.h"

namespace nolm::ryx {

struct Address {
  enum class Kind : std::int32_t { kTcp, kLws, kTls };

  Address() = default;
  explicit Address(std::string_view text) { ParseAddress(text); }

  /// False for an unknown scheme and for a port that there isn't. Host and port are filled all the same.
  bool ParseAddress(std::string_view text);

  base::Uri uri;
  bool valid = true;  // the last result
  Kind kind = Kind::kTcp;
  std::string sni;
  std::string tls_sni;  // only for "tls"
};

}  // namespace nolm::ryx
