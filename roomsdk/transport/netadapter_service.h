// Whether the device still has an address.
#pragma once
#include <sys/socket.h>

#include <optional>

namespace netadapter_service {

/// Whether an interface that is up carries this IPv4 or IPv6 address. Nothing when the system doesn't tell.
/// It may wait for the system while interfaces change.
std::optional<bool> IsNetAdapterAvailable(const sockaddr_storage& address);

}  // namespace netadapter_service
