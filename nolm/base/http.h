// One HTTP exchange for coroutines. A file that includes this includes Asio.
#pragma once
#include <boost/asio/awaitable.hpp>
#include <boost/system/error_code.hpp>
#include <chrono>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace nolm::base {

struct HttpServer {
  std::string host;  // a name or an address
  std::uint16_t port = 80;
  bool tls = false;
  std::vector<std::string> roots = {};  // PEM texts; without any, the system's
};

struct HttpLimits {
  std::chrono::milliseconds connect{5000};  // name look-up, connection and TLS handshake together
  std::chrono::milliseconds total{15000};
  std::size_t body = 1 << 20;
  bool head_only = false;  // the answer's body isn't waited for
};

struct HttpAnswer {
  boost::system::error_code error;  // then there is no answer
  std::string problem = {};         // the same in words, for the log
  bool reached = false;             // whether the request was sent at all
  int status = 0;
  std::vector<std::pair<std::string, std::string>> headers = {};
  std::string body = {};
};

/// Sends the request as it stands, head and body, over a connection of its own.
boost::asio::awaitable<HttpAnswer> ExchangeHttp(HttpServer server, std::string request, HttpLimits limits);

}  // namespace nolm::base
