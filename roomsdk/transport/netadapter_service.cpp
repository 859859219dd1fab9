/*
 * Goes through the system's list of interface addresses until one that belongs to an interface
 * that is up equals the given address.
 */
#include "roomsdk/transport/netadapter_service.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>

#include <cstring>
#include <memory>

#include "nolm/base/free.h"

namespace netadapter_service {
namespace {

// Ports don't count, so the local address of a socket can be passed as it is. For IPv6 the scope
// does count: the same link-local address may exist on two interfaces, and only the scope tells
// them apart.
bool Same(const sockaddr& a, const sockaddr_storage& b) {
  if (a.sa_family != b.ss_family) return false;
  if (a.sa_family == AF_INET) {
    const auto& x = reinterpret_cast<const sockaddr_in&>(a);
    const auto& y = reinterpret_cast<const sockaddr_in&>(b);
    return x.sin_addr.s_addr == y.sin_addr.s_addr;
  }
  if (a.sa_family != AF_INET6) return false;
  const auto& x = reinterpret_cast<const sockaddr_in6&>(a);
  const auto& y = reinterpret_cast<const sockaddr_in6&>(b);
  return x.sin6_scope_id == y.sin6_scope_id && !std::memcmp(&x.sin6_addr, &y.sin6_addr, sizeof x.sin6_addr);
}

}  // namespace

std::optional<bool> IsNetAdapterAvailable(const sockaddr_storage& address) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0 || !list) return std::nullopt;
  const std::unique_ptr<ifaddrs, nolm::base::Free<freeifaddrs>> owner(list);
  for (const ifaddrs* at = list; at; at = at->ifa_next)
    if (at->ifa_addr && (at->ifa_flags & IFF_UP) && Same(*at->ifa_addr, address)) return true;
  return false;
}

}  // namespace netadapter_service
