// Name look-ups for coroutines. A file that includes this includes Asio.
#pragma once
#include <netdb.h>

#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <cstring>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "nolm/base/waiting.h"

namespace nolm::base {

using TcpEndpoints = std::vector<boost::asio::ip::tcp::endpoint>;

/// The addresses of a name, or the address that `host` is; none when there are none or the limit has passed.
/// The system can't interrupt a look-up: it runs on a thread of its own, which is left behind.
inline boost::asio::awaitable<TcpEndpoints> LookUp(std::string host, std::uint16_t port,
                                                   Event::Duration limit) {
  boost::system::error_code error;
  const auto address = boost::asio::ip::make_address(host, error);
  if (!error) co_return TcpEndpoints(1, {address, port});

  OneShot<TcpEndpoints> answer;
  auto look_up = [answer, host = std::move(host), port] {
    addrinfo hints{}, *list = nullptr;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &list) != 0) return;
    TcpEndpoints found;
    for (const addrinfo* at = list; at; at = at->ai_next) {
      boost::asio::ip::tcp::endpoint endpoint;
      if (at->ai_addrlen > endpoint.capacity()) continue;
      std::memcpy(endpoint.data(), at->ai_addr, at->ai_addrlen);
      endpoint.resize(at->ai_addrlen);
      found.push_back(endpoint);
    }
    freeaddrinfo(list);
    answer.Resume(std::move(found));
  };
  std::thread(std::move(look_up)).detach();
  co_return (co_await answer.Wait(limit)).value_or(TcpEndpoints());
}

}  // namespace nolm::base
