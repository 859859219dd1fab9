// Name look-ups for coroutines. A file that includes this includes Asio.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "nolm/base/name_lookup.h"
#include "nolm/base/waiting.h"

namespace nolm::base {

using TcpEndpoints = std::vector<boost::asio::ip::tcp::endpoint>;

/// The addresses of a name, or the address that `host` is; none when there are none or the limit has passed.
inline boost::asio::awaitable<TcpEndpoints> LookUp(std::string host, std::uint16_t port,
                                                   Event::Duration limit) {
  boost::system::error_code error;
  const auto literal = boost::asio::ip::make_address(host, error);
  if (!error) co_return TcpEndpoints(1, {literal, port});

  OneShot<TcpEndpoints> answer;
  auto found = [answer, port](const std::vector<std::string>& addresses) {
    TcpEndpoints endpoints;
    for (const std::string& address : addresses) {
      boost::system::error_code unknown;
      const auto ip = boost::asio::ip::make_address(address, unknown);
      if (!unknown) endpoints.emplace_back(ip, port);
    }
    answer.Resume(std::move(endpoints));
  };
  FindAddresses(std::move(host), true, std::move(found));  // a refused thread ends the wait at once
  co_return (co_await answer.Wait(limit)).value_or(TcpEndpoints());
}

}  // namespace nolm::base
