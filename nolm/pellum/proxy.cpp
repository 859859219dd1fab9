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

  bool OpenHttp(const ProxyInfo_t& proxy, const SocketAddress& target) {
    const bool v6 = target.get()->sa_family == AF_INET6;
    const std::string host = nolm::base::Concat(v6 ? "[" : "", target.ip(), v6 ? "]:" : ":", target.port());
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

  bool OpenSocks(const ProxyInfo_t& proxy, const SocketAddress& target) {
    using namespace std::string_literals;
    const bool login = !proxy.username.empty();
    if (proxy.username.size() > 255 || proxy.password.size() > 255) return false;
    if (!Write(login ? "\5\1\2"s : "\5\1\0"s) || Read(2) != (login ? "\5\2"s : "\5\0"s)) return false;
    const auto with_size = [](const std::string& text) { return static_cast<char>(text.size()) + text; };
    if (login && (!Write("\1" + with_size(proxy.username) + with_size(proxy.password)) || Read(2) != "\1\0"s))
      return false;

    const bool v6 = target.get()->sa_family == AF_INET6;
    const auto* const in = reinterpret_cast<const sockaddr_in*>(target.get());
    const auto* const in6 = reinterpret_cast<const sockaddr_in6*>(target.get());
    std::string request = "\5\1\0"s + (v6 ? '\4' : '\1');
    request.append(
        v6 ? reinterpret_cast<const char*>(&in6->sin6_addr) : reinterpret_cast<const char*>(&in->sin_addr),
        v6 ? 16 : 4);
    request.append(reinterpret_cast<const char*>(&in->sin_port), 2);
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
  for (const std::string& ip : GetHostByName(proxy.host, limit, breaker, true))
    proxies.emplace_back(ip, proxy.port);
  return proxies;
}

ConnectResult ConnectByProxy(const ProxyInfo_t& proxy, std::span<const SocketAddress> proxies,
                             std::span<const SocketAddress> addresses, const ConnectPace& pace,
                             const SocketBreaker& breaker,
                             const std::function<void(std::size_t, int)>& on_failed) {
  ConnectResult result;
  for (std::size_t i = 0; i < addresses.size() && !breaker.broken(); ++i) {
    result = Connect(proxies, pace, breaker, [](std::size_t, int) {});
    result.tried = static_cast<int>(i + 1);
    result.index = static_cast<int>(i);
    if (result.socket) {
      Tunnel tunnel(result.socket, breaker, Clock::now() + pace.timeout);
      if (proxy.type == ProxyInfo_t::kSocks5 ? tunnel.OpenSocks(proxy, addresses[i])
                                             : tunnel.OpenHttp(proxy, addresses[i]))
        return result;
      result.error = ECONNREFUSED;
      result.socket = {};
    }
    result.index = -1;
    if (!breaker.broken()) on_failed(i, result.error);
  }
  return result;
}

}  // namespace pellum::comm
