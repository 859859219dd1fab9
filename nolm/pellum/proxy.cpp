#include "nolm/pellum/proxy.h"

#include <errno.h>
#include <sys/socket.h>

#include <optional>
#include <string_view>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"

namespace pellum::comm {
namespace {

constexpr std::size_t kMaxAnswer = 16384;

/// Talks to the proxy until it has made the connection, or the time is over.
class Tunnel {
 public:
  Tunnel(const Socket& socket, const SocketBreaker& breaker, Clock::time_point until)
      : socket_(socket), breaker_(breaker), until_(until) {}

  bool OpenHttp(const ProxyInfo_t& proxy, const ProxyTarget& target) {
    if (target.host.find_first_of(" \r\n") != std::string::npos) return false;  // it would end its line
    const bool v6 = target.host.find(':') != std::string::npos;
    const std::string host = nolm::base::Concat(v6 ? "[" : "", target.host, v6 ? "]:" : ":", target.port);
    std::string request = "CONNECT " + host + " HTTP/1.1\r\nHost: " + host + "\r\n";
    if (!proxy.username.empty())
      request += "Proxy-Authorization: Basic " +
                 nolm::base::Base64Encode(proxy.username + ":" + proxy.password) + "\r\n";
    if (!Write(request + "\r\n")) return false;

    std::string answer;  // read byte by byte: what follows belongs to the server behind the proxy
    while (!answer.ends_with("\r\n\r\n")) {
      const auto next = Read(1);
      if (!next || answer.size() == kMaxAnswer) return false;
      answer += *next;
    }
    return answer.starts_with("HTTP/1.") && answer.substr(8, 2) == " 2";
  }

  bool OpenSocks(const ProxyInfo_t& proxy, const ProxyTarget& target) {
    using namespace std::string_literals;
    const bool login = !proxy.username.empty();
    if (proxy.username.size() > 255 || proxy.password.size() > 255) return false;
    if (!Write(login ? "\5\1\2"s : "\5\1\0"s) || Read(2) != (login ? "\5\2"s : "\5\0"s)) return false;
    const auto with_size = [](const std::string& text) { return static_cast<char>(text.size()) + text; };
    if (login && (!Write("\1" + with_size(proxy.username) + with_size(proxy.password)) || Read(2) != "\1\0"s))
      return false;

    const SocketAddress address(target.host, target.port);
    std::string request = "\5\1\0"s;
    if (!address.valid()) {
      if (target.host.size() > 255) return false;
      request += '\3' + with_size(target.host);
    } else if (address.get()->sa_family == AF_INET6) {
      const auto* const v6 = reinterpret_cast<const sockaddr_in6*>(address.get());
      request += '\4' + std::string(reinterpret_cast<const char*>(&v6->sin6_addr), 16);
    } else {
      const auto* const v4 = reinterpret_cast<const sockaddr_in*>(address.get());
      request += '\1' + std::string(reinterpret_cast<const char*>(&v4->sin_addr), 4);
    }
    request += {static_cast<char>(target.port >> 8), static_cast<char>(target.port)};
    if (!Write(request)) return false;

    const auto answer = Read(5);  // up to the kind of its own address, and that one's first byte
    if (!answer || !answer->starts_with("\5\0"s)) return false;
    const int kind = (*answer)[3];
    const std::size_t size = kind == 1 ? 4 : kind == 4 ? 16 : 1 + static_cast<unsigned char>((*answer)[4]);
    return Read(size - 1 + 2).has_value();
  }

 private:
  bool Await(short event) const {
    pollfd watched[] = {breaker_.Watch(), {socket_.fd(), event, 0}};
    return Wait(watched, until_) > 0 && !watched[0].revents;
  }

  bool Write(std::string_view bytes) const {
    while (!bytes.empty()) {
      if (!Await(POLLOUT)) return false;
      const ssize_t size = send(socket_.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (size < 0 && errno != EAGAIN) return false;
      bytes.remove_prefix(size < 0 ? 0 : size);
    }
    return true;
  }

  /// Exactly so many bytes.
  std::optional<std::string> Read(std::size_t size) const {
    std::string bytes(size, '\0');
    for (std::size_t at = 0; at < size;) {
      if (!Await(POLLIN)) return std::nullopt;
      const ssize_t read = recv(socket_.fd(), bytes.data() + at, size - at, 0);
      if (read == 0 || (read < 0 && errno != EAGAIN)) return std::nullopt;
      at += read < 0 ? 0 : read;
    }
    return bytes;
  }

  const Socket& socket_;
  const SocketBreaker& breaker_;
  const Clock::time_point until_;
};

}  // namespace

std::vector<SocketAddress> FindProxy(const ProxyInfo_t& proxy, std::chrono::milliseconds limit,
                                     const SocketBreaker& breaker) {
  std::vector<SocketAddress> proxies;
  if (proxy.type == ProxyInfo_t::kNone || proxy.type == ProxyInfo_t::kHttp || proxy.port == 0) return proxies;
  for (const std::string& ip : GetHostByName(proxy.host, limit, breaker, true))
    proxies.emplace_back(ip, proxy.port);
  return proxies;
}

ConnectResult ConnectByProxy(const ProxyInfo_t& proxy, std::span<const SocketAddress> proxies,
                             std::span<const ProxyTarget> targets, const ConnectPace& pace,
                             const SocketBreaker& breaker,
                             const std::function<void(std::size_t, int)>& on_failed) {
  ConnectResult result;
  for (std::size_t i = 0; i < targets.size() && !breaker.broken(); ++i) {
    result = Connect(proxies, pace, breaker, [](std::size_t, int) {});
    result.tried = static_cast<int>(i + 1);
    result.index = static_cast<int>(i);
    if (result.socket) {
      const auto until = Clock::now() + pace.timeout;
      Tunnel tunnel(result.socket, breaker, until);
      if (proxy.type == ProxyInfo_t::kSocks5 ? tunnel.OpenSocks(proxy, targets[i])
                                             : tunnel.OpenHttp(proxy, targets[i]))
        return result;
      result.error = Clock::now() < until ? ECONNREFUSED : kTimeoutError;
      result.socket = {};
    }
    result.index = -1;
    if (!breaker.broken()) on_failed(i, result.error);
  }
  return result;
}

}  // namespace pellum::comm
