#include "nolm/pellum/profile.h"

#include <chrono>

#include "nolm/base/clock.h"
#include "nolm/base/text.h"
#include "platform/network.h"

namespace pellum::link {

std::int64_t Ticks() {
  return std::chrono::floor<std::chrono::milliseconds>(nolm::base::TimerClock::now().time_since_epoch())
      .count();
}

const char* LinkStatusName(TLinkStatus status) {
  switch (status) {
    case kTcpConnectIdle:
      return "kTcpConnectIdle";
    case kTcpConnecting:
      return "kTcpConnecting";
    case kTcpConnected:
      return "kTcpConnected";
    case kTcpDisConnected:
      return "kTcpDisConnected";
    case kTcpConnectFailed:
      return "kTcpConnectFailed";
  }
  return "kTcpStatusUndefine";
}

std::string DumpTable(const std::vector<IPPortItem>& items) {
  std::string table;
  for (const IPPortItem& item : items) {
    if (!table.empty()) table += '|';
    table +=
        nolm::base::Concat(item.ip, ":", item.port, ":", item.host, ":", IPSourceTypeString[item.source]);
  }
  return table;
}

int getCurrNetLabel(std::string* label) {
  const platform::Network network = platform::CurrentNetwork();
  const auto label_or = [&](const std::string& name, const char* fallback) {
    *label = name.empty() ? fallback : name;
  };
  switch (network.kind) {
    case platform::NetworkKind::kWifi:
      label_or(network.wifi_name, "no_ssid_wifi");
      break;
    case platform::NetworkKind::kMobile:
      label_or(network.operator_code, "no_ispCode_mobile");
      break;
    case platform::NetworkKind::kOther:
      *label = "other";
      break;
    case platform::NetworkKind::kNone:
      label->clear();
      break;
  }
  return static_cast<int>(network.kind);
}

}  // namespace pellum::link
