/*
 * Splits a server address into its parts and accepts it only with a known scheme and a usable
 * port.
 */
#include "nolm/ryx/address.h"

#include <strings.h>

#include <algorithm>
#include <iterator>

namespace nolm::ryx {

bool Address::ParseAddress(std::string_view text) {
  static constexpr const char* kSchemes[] = {"tcp", "lws", "tls"};
  *this = Address();
  valid = uri.Parse(text);
  const auto scheme = std::find_if(std::begin(kSchemes), std::end(kSchemes), [this](const char* name) {
    return strcasecmp(name, uri.scheme.c_str()) == 0;
  });
  if (scheme == std::end(kSchemes) || uri.port < 1 || uri.port > 65535) return valid = false;
  // kSchemes must keep the order of Kind: "LWS" matches at index 1, which is kLws.
  kind = static_cast<Kind>(scheme - kSchemes);
  sni = uri.GetParameter("sni");
  if (kind == Kind::kTls) tls_sni = uri.GetParameter("tls_sni");
  return valid;
}

}  // namespace nolm::ryx
