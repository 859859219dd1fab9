#include "roomsdk/kqv/endpoint_discovery.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/beast/http.hpp>
#include <csignal>
#include <sstream>

#include "nolm/base/deployment.h"
#include "nolm/base/waiting.h"
#include "roomsdk/transport/ssl_helper.h"
#include "roomsdk/transport/tanvel_conn.h"

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::awaitable, asio::ip::tcp;

namespace tessmar::kqv {
namespace {

using Parser = http::response_parser<http::string_body>;

std::string Request(const std::string& host, const EndpointKeyInfo& info) {
  http::request<http::string_body> request(http::verb::post, "/cluster/getEndpoint", 11);
  request.set(http::field::host, host);
  request.set(http::field::user_agent, "Boost.Beast/322");  // the service knows its clients by it
  request.set(http::field::content_type, "application/json");
  request.body() = EndpointRequestBody(info);
  request.prepare_payload();
  std::ostringstream text;
  text << request;
  return text.str();
}

// True when the whole reply has come.
awaitable<bool> Exchange(const std::string& host, std::uint16_t port, const std::string& request,
                         Parser& reply) {
  const auto executor = co_await asio::this_coro::executor;
  const std::vector<std::string> roots = ssl_helper::GetDefaultCAList();
  const auto shared_connection = std::make_shared<tanvel_client::TanvelConn>(executor, true, roots);
  tanvel_client::TanvelConn& connection = *shared_connection;
  const bool opened = co_await connection.Open(host, port);
  if (!opened) co_return false;
  connection.out = request;
  connection.Flush();

  std::string in(16384, '\0');
  std::size_t have = 0;
  for (;;) {
    if (!connection.More()) co_await connection.Ready(tcp::socket::wait_read);
    const int count = connection.Read(in.data() + have, in.size() - have);
    boost::system::error_code error;
    if (count < 0) {
      if (reply.got_some()) reply.put_eof(error);
      co_return !error && reply.is_done();
    }
    have += static_cast<std::size_t>(count);
    const std::size_t used = reply.put(asio::buffer(in.data(), have), error);
    if (reply.is_done()) co_return true;
    if (error && error != http::error::need_more) co_return false;
    in.erase(0, used);
    in.resize(16384);
    have -= used;
    if (have == in.size()) co_return false;  // a header that long is none
  }
}

}  // namespace

awaitable<std::string> DiscoverEndpoints(EndpointKeyInfo info, std::chrono::milliseconds limit) {
  using namespace asio::experimental::awaitable_operators;
  const nolm::base::Deployment deployment = nolm::base::GetDeployment();
  const std::string request = Request(deployment.discovery_host, info);
  std::signal(SIGPIPE, SIG_IGN);  // OpenSSL writes to sockets whose peer may have gone
  std::string body;
  for (int attempt = 0; attempt < 3; ++attempt) {
    Parser reply;
    reply.eager(true);
    reply.body_limit(1 << 20);
    const auto ended =
        co_await (Exchange(deployment.discovery_host, deployment.discovery_port, request, reply) ||
                  nolm::base::Sleep(limit));
    if (ended.index() != 0 || !std::get<0>(ended)) continue;
    body = reply.get().body();
    if (reply.get().result() == http::status::ok) break;
  }
  co_return body;
}

}  // namespace tessmar::kqv
