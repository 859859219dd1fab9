#include "nolm/discovery/https_client.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <optional>
#include <utility>

#include "nolm/base/deployment.h"
#include "nolm/base/http.h"
#include "nolm/base/outcome.h"
#include "nolm/base/text.h"
#include "nolm/base/uri.h"
#include "nolm/ryx/local_error.h"

namespace asio = boost::asio;

namespace nolm::ryx {
namespace {

asio::awaitable<base::HttpAnswer> Get(const std::string& url, const base::Uri& uri) {
  const std::string_view rest = std::string_view(url).substr(url.find("://") + 3);
  const std::string_view host = rest.substr(0, rest.find_first_of("/?"));
  const std::string_view target = rest.substr(host.size());
  base::HttpServer server{uri.host, static_cast<std::uint16_t>(uri.port), true, base::GetDeployment().roots};
  std::string request =
      base::Concat("GET ", target.starts_with('/') ? "" : "/", target, " HTTP/1.1\r\nHost: ", host,
                   "\r\nAccept: application/json\r\nConnection: close\r\n\r\n");
  const base::HttpLimits limits{.body = HttpsClient::kMaxBody};
  return base::ExchangeHttp(std::move(server), std::move(request), limits);
}

}  // namespace

struct HttpsClient::Exchanges {
  asio::io_context io{1};
  // An end of its work would stop it for good, as the client's end does.
  const asio::executor_work_guard<asio::io_context::executor_type> more = asio::make_work_guard(io);
};

HttpsClient::HttpsClient() : exchanges_(std::make_shared<Exchanges>()) {}
HttpsClient::~HttpsClient() { exchanges_->io.stop(); }

void HttpsClient::Fetch(const std::string& url, std::function<void(const std::string&)> on_success,
                        std::function<void(const base::ErrorResult&)> on_failure) {
  const base::Outcome<base::ErrorResult, std::string> outcome(
      std::move(on_success), std::move(on_failure),
      ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
  thread_->Post([exchanges = exchanges_, url, outcome] {
    const base::Uri uri(url);
    if (uri.scheme != "https" || uri.host.empty() || !std::in_range<std::uint16_t>(uri.port)) {
      outcome.Fail(ErrorResultHelper::BuildLocalError(ErrorCode::kInvalidParam));
      return;
    }
    asio::io_context& io = exchanges->io;
    std::optional<base::HttpAnswer> answer;
    asio::co_spawn(io, Get(url, uri), [&answer](std::exception_ptr thrown, base::HttpAnswer result) {
      if (thrown) result.error = asio::error::no_memory;
      answer = std::move(result);
    });
    while (!answer && io.run_one() > 0) {
    }
    if (!answer) return;  // the client ends
    if (!answer->error && answer->status == 200) {
      outcome.Succeed(answer->body);
      return;
    }
    outcome.Fail(ErrorResultHelper::BuildLocalError(
        ErrorCodeHelper::Code(ErrorCode::kNetworkBroken), "",
        answer->error ? answer->error.message() : base::Concat("http status ", answer->status)));
  });
}

}  // namespace nolm::ryx
