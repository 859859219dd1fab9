#include "roomsdk/monitorhub/producer/httpc.h"

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/beast/core/string.hpp>
#include <cerrno>
#include <memory>
#include <mutex>
#include <set>

#include "messaging/loop/log_message.h"
#include "nolm/base/http.h"
#include "nolm/base/text.h"

namespace asio = boost::asio;
namespace beast = boost::beast;

namespace {

// What all requests of a time share. Each holds it for as long as it needs it.
struct Client {
  std::mutex mutex;
  bool stopped = false;
  std::set<asio::io_context*> running;
};
struct Process {
  std::mutex mutex;
  int users = 0;
  std::shared_ptr<Client> client;
};
Process& TheProcess() {
  static auto& process = *new Process;
  return process;
}

bool SameName(std::string_view a, std::string_view b) {
  return beast::iequals({a.data(), a.size()}, {b.data(), b.size()});
}

void LogHead(std::string_view title, std::string_view first_line, const qloxsdk_httpc::Headers& headers,
             std::size_t body_size) {
  std::string text = nolm::base::Concat("[qloxsdk_httpc] ", title, " ", nolm::base::Printable(first_line));
  for (const auto& [name, value] : headers) {
    const bool secret = SameName(name, "Authorization") || SameName(name, "x-zeb-security-token");
    text += nolm::base::Concat(", ", name, ": ", secret ? "***" : nolm::base::Printable(value));
  }
  zunaloop::Log(zunaloop::kInfo, text, ", body ", body_size, " bytes");
}

asio::awaitable<void> Exchange(qloxsdk_httpc& context, boost::system::error_code& error) {
  const auto colon = context.host.rfind(':');
  const bool has_port = colon != std::string::npos && colon + 1 < context.host.size();
  std::int32_t port = 80;
  if (has_port && (!nolm::base::ParseInt(std::string_view(context.host).substr(colon + 1), &port) ||
                   port < 0 || port > 65535)) {
    error = asio::error::service_not_found;
    co_return;
  }
  const std::string first_line =
      nolm::base::Concat(context.post ? "POST " : "GET ", context.target, " HTTP/1.1");
  if (context.verbose) LogHead("Request", first_line, context.headers, context.body.size());
  // The room service names the store and its tokens; none of them may add a line.
  std::string request = nolm::base::Printable(first_line) + "\r\n";
  for (const auto& [name, value] : context.headers)
    request += nolm::base::Concat(name, ": ", nolm::base::Printable(value), "\r\n");
  request += "\r\n" + context.body;

  const nolm::base::HttpServer server{context.host.substr(0, has_port ? colon : std::string::npos),
                                      static_cast<std::uint16_t>(port)};
  const nolm::base::HttpLimits limits{.connect = context.connect_timeout, .total = context.total_timeout};
  nolm::base::HttpAnswer answer = co_await nolm::base::ExchangeHttp(server, std::move(request), limits);
  error = answer.error;
  if (error) co_return;
  context.status = answer.status;
  context.answer_headers = std::move(answer.headers);
  context.answer_body = std::move(answer.body);
  if (context.verbose)
    LogHead("Response", std::to_string(context.status), context.answer_headers, context.answer_body.size());
}

}  // namespace

void qloxsdk_httpc_init() {
  Process& process = TheProcess();
  const std::lock_guard lock(process.mutex);
  if (process.users++ == 0) process.client = std::make_shared<Client>();
}

void qloxsdk_httpc_uninit() {
  Process& process = TheProcess();
  const std::lock_guard lock(process.mutex);
  if (process.users == 0 || --process.users > 0) return;
  const auto client = std::move(process.client);
  const std::lock_guard stop(client->mutex);
  client->stopped = true;
  for (asio::io_context* io : client->running) io->stop();
}

qloxsdk_httpc qloxsdk_httpc_ctx_new(bool verbose, bool post, std::string_view host, std::string_view target,
                                    int connect_timeout_sec, int send_timeout_sec) {
  qloxsdk_httpc context;
  context.verbose = verbose;
  context.post = post;
  context.host = host;
  context.target = target;
  context.connect_timeout = std::chrono::seconds(connect_timeout_sec > 0 ? connect_timeout_sec : 3);
  context.total_timeout = std::chrono::seconds(send_timeout_sec > 0 ? send_timeout_sec : 15);
  context.total_timeout = std::max(context.total_timeout, context.connect_timeout);
  return context;
}

void qloxsdk_httpc_ctx_set_request_header(qloxsdk_httpc* context, std::string_view name,
                                          std::string_view value) {
  std::erase_if(context->headers, [name](const auto& header) { return SameName(header.first, name); });
  if (!value.empty()) context->headers.emplace_back(name, value);
}

bool qloxsdk_httpc_do_request(qloxsdk_httpc* context) {
  Process& process = TheProcess();
  std::unique_lock lock(process.mutex);
  const auto client = process.client;
  lock.unlock();

  // The exchange runs on the calling thread, which has nothing else to do.
  asio::io_context io(1);
  const auto enter = [&] {
    const std::lock_guard lock(client->mutex);
    return !client->stopped && client->running.insert(&io).second;
  };
  if (!client || !enter()) {
    context->error = std::error_code(ESHUTDOWN, std::generic_category());
    return false;
  }
  boost::system::error_code error;
  bool ended = false;
  asio::co_spawn(io, Exchange(*context, error), [&](std::exception_ptr thrown) {
    if (thrown) error = asio::error::no_memory;
    ended = true;
  });
  io.run();
  {
    const std::lock_guard lock(client->mutex);
    client->running.erase(&io);
  }
  if (!ended) error = asio::error::operation_aborted;
  context->error = error;
  return !error;
}
