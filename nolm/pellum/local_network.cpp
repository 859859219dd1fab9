/*
 * Translates the platform's current network into numbers for the long link: 0 for none, 1 for
 * Wi-Fi, 3 to 6 by the name of the mobile radio and 100 for the rest.
 */
#include "nolm/pellum/local_network.h"

#include <string_view>
#include <unordered_map>

#include "nolm/pellum/socket.h"
#include "platform/network.h"

namespace nolm::ryx {
namespace {

constexpr int kOther = 100;

// Allocated and not freed, so a lookup while the process exits still finds it whole.
const auto& kRadios = *new std::unordered_map<std::string_view, int>{
    {"GPRS", 3},  {"CDMA1x", 3},       {"Edge", 3},  {"CDMAEVDORev0", 3}, {"UMTS", 3},         {"CDMA", 3},
    {"WCDMA", 4}, {"CDMAEVDORevA", 4}, {"HSDPA", 4}, {"HSUPA", 4},        {"CDMAEVDORevB", 4}, {"eHRPD", 4},
    {"HSPA+", 4}, {"HSPA", 4},         {"LTE", 5},   {"NR", 6},
};

}  // namespace

bool LocalNetworkImplement::IsNetworkAvailable() {
  return platform::CurrentNetwork().kind != platform::NetworkKind::kNone;
}

int LocalNetworkImplement::net_type() {
  const platform::Network network = platform::CurrentNetwork();
  switch (network.kind) {
    case platform::NetworkKind::kNone:
      return 0;
    case platform::NetworkKind::kWifi:
      return 1;
    case platform::NetworkKind::kOther:
      return kOther;
    case platform::NetworkKind::kMobile:
      break;
  }
  // The name must match exactly: "LTE" gives 5, while "lte" or an empty name gives 100.
  const auto radio = kRadios.find(network.radio);
  return radio == kRadios.end() ? kOther : radio->second;
}

int LocalNetworkImplement::LocalIpstack() { return pellum::comm::DetectLocalIpstack(); }

}  // namespace nolm::ryx
