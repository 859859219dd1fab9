// Sockets as the long link uses them: what ends a wait, addresses, and a name look-up that can be abandoned.
#pragma once
#include <netinet/in.h>
#include <poll.h>

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "nolm/base/clock.h"

namespace pellum::comm {

using Clock = nolm::base::TimerClock;

/// The number under which every time-out is reported, whatever the system calls it.
inline constexpr int kTimeoutError = 60;
/// An errno as it is reported.
int ErrorNumber(int error);

/// Owns a file descriptor.
class Socket {
 public:
  Socket() = default;
  explicit Socket(int fd) : fd_(fd) {}
  Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Socket& operator=(Socket&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Socket();

  explicit operator bool() const { return fd_ >= 0; }
  int fd() const { return fd_; }

 private:
  int fd_ = -1;
};

/// Ends the waits that watch it, from any thread, until it is cleared. One that the system had no room for
/// ends them all, since nobody else could.
class SocketBreaker {
 public:
  SocketBreaker();
  void Break() const;
  void Clear() const;
  bool broken() const;
  pollfd Watch() const;

 private:
  Socket socket_;
};

/// Waits until something has happened to one of them, or for the time. Returns how many it happened to.
int Wait(std::span<pollfd> watched, Clock::time_point until);

class SocketAddress {
 public:
  SocketAddress() = default;
  SocketAddress(const std::string& ip, std::uint16_t port);  // not valid when `ip` is no address

  bool valid() const { return storage_.ss_family != AF_UNSPEC; }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage_); }
  socklen_t size() const;
  std::string ip() const;
  std::uint16_t port() const;

  static SocketAddress Local(const Socket& socket);

 private:
  sockaddr_storage storage_{};
};

/// The addresses of a name, or the address that `host` is; none when the time is over or the breaker broken.
std::vector<std::string> GetHostByName(const std::string& host, std::chrono::milliseconds limit,
                                       const SocketBreaker& breaker, bool keep_ipv6);

/// Which kinds of addresses reach the internet: 0 none, 1 IPv4, 2 IPv6, 3 both. Sends nothing.
int DetectLocalIpstack();

}  // namespace pellum::comm
