#include "nolm/pellum/socket.h"

#include <arpa/inet.h>
#include <errno.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <limits>
#include <memory>
#include <mutex>
#include <utility>

#include "nolm/base/name_lookup.h"

namespace pellum::comm {

int ErrorNumber(int error) { return error == ETIMEDOUT ? kTimeoutError : error; }

Socket::~Socket() {
  if (fd_ >= 0) close(fd_);
}

SocketBreaker::SocketBreaker() : socket_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {}
void SocketBreaker::Break() const { eventfd_write(socket_.fd(), 1); }
void SocketBreaker::Clear() const {
  eventfd_t count;
  eventfd_read(socket_.fd(), &count);
}

pollfd SocketBreaker::Watch() const {
  constexpr int kNeverOpen = std::numeric_limits<int>::max();  // negative numbers would be passed over
  return {socket_ ? socket_.fd() : kNeverOpen, POLLIN, 0};
}

bool SocketBreaker::broken() const {
  pollfd watched = Watch();
  return poll(&watched, 1, 0) == 1;
}

int Wait(std::span<pollfd> watched, Clock::time_point until) {
  for (;;) {
    // Rounded up, or the last millisecond would be spent in turns without a wait.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now()).count();
    const int happened =
        poll(watched.data(), watched.size(), static_cast<int>(std::clamp<std::int64_t>(left, 0, 1 << 30)));
    if (happened >= 0 || errno != EINTR) return happened;
  }
}

SocketAddress::SocketAddress(const std::string& ip, std::uint16_t port) {
  auto* v4 = reinterpret_cast<sockaddr_in*>(&storage_);
  auto* v6 = reinterpret_cast<sockaddr_in6*>(&storage_);
  if (inet_pton(AF_INET, ip.c_str(), &v4->sin_addr) == 1) {
    v4->sin_family = AF_INET;
    v4->sin_port = htons(port);
  } else if (inet_pton(AF_INET6, ip.c_str(), &v6->sin6_addr) == 1) {
    v6->sin6_family = AF_INET6;
    v6->sin6_port = htons(port);
  }
}

socklen_t SocketAddress::size() const {
  return storage_.ss_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
}

std::string SocketAddress::ip() const {
  char text[INET6_ADDRSTRLEN] = {};
  const void* address =
      storage_.ss_family == AF_INET6
          ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in6*>(get())->sin6_addr)
          : &reinterpret_cast<const sockaddr_in*>(get())->sin_addr;
  inet_ntop(storage_.ss_family, address, text, sizeof text);
  return text;
}

std::uint16_t SocketAddress::port() const {
  return ntohs(reinterpret_cast<const sockaddr_in*>(get())->sin_port);  // at the same place for both kinds
}

SocketAddress SocketAddress::Local(const Socket& socket) {
  SocketAddress address;
  socklen_t size = sizeof address.storage_;
  getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&address.storage_), &size);
  return address;
}

std::vector<std::string> GetHostByName(const std::string& host, std::chrono::milliseconds limit,
                                       const SocketBreaker& breaker, bool keep_ipv6) {
  if (host.empty()) return {};
  if (const SocketAddress literal(host, 0); literal.valid()) {
    if (literal.get()->sa_family == AF_INET6 && !keep_ipv6) return {};
    return {host};
  }

  struct LookUp {  // may be left behind
    std::mutex mutex;
    std::vector<std::string> found;
    SocketBreaker done;
  };
  const auto look_up = std::make_shared<LookUp>();
  const auto take = [look_up](std::vector<std::string> addresses) {
    {
      std::lock_guard lock(look_up->mutex);
      look_up->found = std::move(addresses);
    }
    look_up->done.Break();
  };
  if (!nolm::base::FindAddresses(host, keep_ipv6, take)) return {};

  pollfd watched[] = {breaker.Watch(), look_up->done.Watch()};
  Wait(watched, Clock::now() + limit);
  if (watched[0].revents || !watched[1].revents) return {};
  std::lock_guard lock(look_up->mutex);
  return std::move(look_up->found);
}

int DetectLocalIpstack() {
  // Connecting a datagram socket only asks the routes. The addresses are those of a root name server.
  const auto local_address = [](const char* remote) {
    const SocketAddress address(remote, 53);
    const Socket socket(::socket(address.get()->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!socket || connect(socket.fd(), address.get(), address.size()) != 0) return SocketAddress();
    return SocketAddress::Local(socket);
  };
  const SocketAddress v4 = local_address("198.41.0.4"), v6 = local_address("2001:503:ba3e::2:30");
  // Where nobody hands out IPv4 addresses, a device may give itself one, with a route to everywhere.
  const bool given = v4.valid() && !v4.ip().starts_with("169.254.");
  const bool global =
      v6.valid() && (reinterpret_cast<const sockaddr_in6*>(v6.get())->sin6_addr.s6_addr[0] & 0xe0) == 0x20;
  return (given ? 1 : 0) | (global ? 2 : 0);
}

}  // namespace pellum::comm
