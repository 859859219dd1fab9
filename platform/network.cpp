/*
 * Finds out which network the device is on and tells a handler when that changes. `ReadNetwork`
 * judges the machine's interfaces by flags, address and name; `CurrentNetwork` asks a replaceable
 * source, which is that function until another is set. `Reachability` polls: its `Watch` posts one
 * delayed look after another to the main queue, and each look compares the network with what the
 * one before saw. The queue holds the watch weakly, so the polling ends when the monitor lets go
 * of it.
 */
#include "platform/network.h"

#include <ifaddrs.h>
#include <linux/wireless.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <memory>
#include <utility>

#include "nolm/base/callback_slot.h"
#include "nolm/base/clock.h"
#include "platform/queue.h"

namespace platform {
namespace {

using nolm::base::ElapsedClock;

/// Whether the address reaches further than the device and its next neighbours.
bool Routable(const sockaddr* address) {
  // An interface without an address may be listed with a null pointer.
  if (!address) return false;
  if (address->sa_family == AF_INET) return true;
  if (address->sa_family != AF_INET6) return false;
  return !IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr);
}

NetworkKind KindOf(const std::string& interface) {
  std::error_code failed;
  // With an error code given, a failed lookup counts as "not there" instead of throwing.
  if (std::filesystem::exists("/sys/class/net/" + interface + "/wireless", failed)) return NetworkKind::kWifi;
  for (const char* prefix : {"wwan", "rmnet", "ppp"}) {
    if (interface.starts_with(prefix)) return NetworkKind::kMobile;
  }
  return NetworkKind::kOther;
}

std::string WifiName(const std::string& interface) {
  // Zeroed and one byte longer than the length passed on, so the name is terminated in any case.
  // It stays empty when the request fails, which is why the result of `ioctl` isn't looked at.
  char name[IW_ESSID_MAX_SIZE + 1] = {};
  iwreq request{};
  interface.copy(request.ifr_ifrn.ifrn_name, IFNAMSIZ - 1);
  request.u.essid.pointer = name;
  request.u.essid.length = IW_ESSID_MAX_SIZE;
  const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (socket < 0) return {};
  ioctl(socket, SIOCGIWESSID, &request);
  close(socket);
  return name;
}

auto& Source() {
  // Never destroyed, so threads that still run while the process exits can go on asking it.
  static auto* const source = new nolm::base::CallbackSlot<Network()>(ReadNetwork);
  return *source;
}

}  // namespace

Network ReadNetwork() {
  Network network;
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return network;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(interfaces, &freeifaddrs);
  std::string used;
  for (const ifaddrs* each = interfaces; each; each = each->ifa_next) {
    constexpr unsigned kUp = IFF_UP | IFF_RUNNING;
    // One comparison tests three flags: up and running must be set, loopback must not.
    if ((each->ifa_flags & (kUp | IFF_LOOPBACK)) != kUp || !Routable(each->ifa_addr)) continue;
    // "v4-rmnet0" carries IPv4 through "rmnet0", where the network has only IPv6.
    std::string name = each->ifa_name;
    if (name.starts_with("v4-")) name.erase(0, 3);
    // With several, Wi-Fi and cable come before the mobile network, as the system's routes have it.
    const NetworkKind kind = KindOf(name);
    // Wi-Fi replaces whatever was found, and anything replaces a mobile network. "eth0" then
    // "wlan0" ends as Wi-Fi, "wlan0" then "eth0" stays Wi-Fi, and "rmnet0" then "eth0" becomes the
    // cable.
    if (network.kind == NetworkKind::kNone || network.kind == NetworkKind::kMobile ||
        kind == NetworkKind::kWifi) {
      network.kind = kind;
      used = name;
    }
  }
  if (network.kind == NetworkKind::kWifi) network.wifi_name = WifiName(used);
  return network;
}

Network CurrentNetwork() { return Source()(); }

void SetNetworkSource(std::function<Network()> source) {
  // An empty source brings back the machine's own answer.
  Source().Set(source ? std::move(source) : ReadNetwork);
}

static Reachability::Status StatusOf(const Network& network) {
  switch (network.kind) {
    case NetworkKind::kNone:
      return Reachability::kNotReachable;
    case NetworkKind::kMobile:
      return Reachability::kReachableViaMobile;
    default:
      return Reachability::kReachableViaWifi;
  }
}

struct Reachability::Watch : std::enable_shared_from_this<Watch> {
  Watch(Handler handler, std::chrono::milliseconds interval)
      : handler(std::move(handler)), interval(interval) {}

  void LookLater() {
    MainQueue().Post(
        [weak = weak_from_this()] {
          if (const auto watch = weak.lock()) watch->Look();
        },
        interval);
  }
  void Look() {
    const auto time = ElapsedClock::now();
    // The last look plus the interval is when this one was due: after a look at 10 s with an
    // interval of 2 s, the present time is measured against 12 s.
    const bool stood_still = nolm::base::StoodStill(std::exchange(last_look, time) + interval, time);
    // Queued before the handler runs, as that may destroy the monitor; the queued look then finds
    // the watch gone and does nothing.
    LookLater();
    const Network network = CurrentNetwork();
    const Status now = StatusOf(network);
    // The name is stored in a statement of its own and the status comes first in the condition
    // below, so `||` can't skip either update.
    const bool other_wifi = std::exchange(wifi, network.wifi_name) != network.wifi_name;
    if (std::exchange(status, now) != now || other_wifi || stood_still) handler(now);
  }

  nolm::base::CallbackSlot<void(Status)> handler;
  const std::chrono::milliseconds interval;
  // The network at the start is what the first look compares with; the handler isn't called for
  // it.
  Status status = CurrentStatus();
  std::string wifi = CurrentNetwork().wifi_name;
  ElapsedClock::time_point last_look = ElapsedClock::now();
};

Reachability::Status Reachability::CurrentStatus() { return StatusOf(CurrentNetwork()); }

Reachability::Reachability(Handler handler, std::chrono::milliseconds interval)
    : watch_(std::make_shared<Watch>(std::move(handler), interval)) {
  // Not done in the constructor of `Watch`, where `weak_from_this` would still be empty and the
  // look would never happen.
  watch_->LookLater();
}

Reachability::~Reachability() { watch_->handler.Clear(); }  // the main queue may be looking just now

}  // namespace platform
