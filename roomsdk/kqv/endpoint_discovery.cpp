#include "roomsdk/kqv/endpoint_discovery.h"

#include <boost/beast/http.hpp>
#include <sstream>

#include "nolm/base/deployment.h"
#include "nolm/base/http.h"
#include "nolm/base/text.h"
#include "roomsdk/transport/ssl_helper.h"

namespace http = boost::beast::http;
using boost::asio::awaitable;

namespace tessmar::kqv {
namespace {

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

}  // namespace

awaitable<DiscoveryReply> DiscoverEndpoints(EndpointKeyInfo info, std::chrono::milliseconds limit) {
  const auto deployment = nolm::base::GetDeployment(info.env_type == wqx::WQXEnvType::online);
  const nolm::base::HttpServer server{deployment.discovery_host, deployment.discovery_port, true,
                                      ssl_helper::GetDefaultCAList()};
  const nolm::base::HttpLimits limits{.connect = limit, .total = limit};
  const std::string request = Request(deployment.discovery_host, info);
  DiscoveryReply reply;
  for (int attempt = 0; attempt < 3; ++attempt) {
    nolm::base::HttpAnswer answer = co_await nolm::base::ExchangeHttp(server, request, limits);
    reply.problem = std::move(answer.problem);
    if (answer.error) continue;
    reply.body = std::move(answer.body);
    if (answer.status == 200) break;
    reply.problem = nolm::base::Concat("status ", answer.status);
  }
  co_return reply;
}

}  // namespace tessmar::kqv
