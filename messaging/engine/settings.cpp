#include "messaging/engine/settings.h"

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {
namespace {

// As the service reads it: only what would break the text's form is encoded.
std::string Encode(std::string_view value) {
  static constexpr std::string_view special = "\\\"^&`<>[]{}";
  return nolm::base::PercentEncode(value.substr(0, value.find('\0')), [](char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte <= ' ' || byte >= 0x80 || special.find(c) != special.npos;
  });
}

}  // namespace

std::string GenUA(const Settings& s) {
  return nolm::base::Concat("D/1.0 ", Encode(s.os_name), "/", Encode(s.os_version), ";",
                            Encode(s.device_name), ";", Encode(s.device_type), ";", Encode(s.device_locale),
                            " App/", Encode(s.app_name), " AppVer/", Encode(s.app_version),
                            " SDKVer/1.0 lang/", Encode(s.app_locale));
}

}  // namespace tessmar::wqx
