// Connections through a proxy.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "nolm/pellum/connect.h"

namespace pellum::comm {

struct ProxyInfo_t {
  enum Type { kNone, kHttpTunnel, kSocks5 };
  Type type = kNone;
  std::string host;  // a name or an address
  std::uint16_t port = 0;
  std::string username, password;  // none: it asks for none
};

/// Where the proxy can be reached; nowhere when its name isn't known.
std::vector<SocketAddress> FindProxy(const ProxyInfo_t& proxy, std::chrono::milliseconds limit,
                                     const SocketBreaker& breaker);

/// Has the proxy connect to one address after the other, until one answers. Reports each that failed.
ConnectResult ConnectByProxy(const ProxyInfo_t& proxy, std::span<const SocketAddress> proxies,
                             std::span<const SocketAddress> addresses, const ConnectPace& pace,
                             const SocketBreaker& breaker,
                             const std::function<void(std::size_t index, int error)>& on_failed);

}  // namespace pellum::comm
