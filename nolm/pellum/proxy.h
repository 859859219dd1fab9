// Connections through a proxy.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "nolm/pellum/connect.h"
#include "platform/network.h"

namespace pellum::comm {

using ProxyInfo_t = platform::Proxy;

/// What the proxy is to connect to. It may know names that this device doesn't.
struct ProxyTarget {
  std::string host;  // a name or an address
  std::uint16_t port;
};

/// Where the proxy can be reached; nowhere when there is none for connections, or its name isn't known.
std::vector<SocketAddress> FindProxy(const ProxyInfo_t& proxy, std::chrono::milliseconds limit,
                                     const SocketBreaker& breaker);

/// Has the proxy connect to one target after the other, until one answers. Reports each that failed.
ConnectResult ConnectByProxy(const ProxyInfo_t& proxy, std::span<const SocketAddress> proxies,
                             std::span<const ProxyTarget> targets, const ConnectPace& pace,
                             const SocketBreaker& breaker,
                             const std::function<void(std::size_t index, int error)>& on_failed);

}  // namespace pellum::comm
