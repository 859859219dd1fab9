/*
 * Makes one HTTP exchange: opens a `Connection`, sends the finished request and feeds what comes
 * back to Beast's parser. `ExchangeHttp` races first the opening and then the reading against a
 * timer; `answer` holds the time-out error beforehand, so a lost race returns it as it is.
 * `ReadAnswer` keeps the bytes that the parser hasn't used yet at the front of `in`.
 */
#include "nolm/base/http.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/beast/http.hpp>

#include "nolm/base/connection.h"
#include "nolm/base/waiting.h"

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::awaitable;
using boost::system::error_code;

namespace nolm::base {
namespace {

using Parser = http::response_parser<http::string_body>;

awaitable<error_code> ReadAnswer(Connection& connection, Parser& answer, bool head_only) {
  constexpr std::size_t kWindow = 16 << 10;  // a line that long is none
  std::string in(kWindow, '\0');
  for (std::size_t have = 0, seen = 0;;) {
    const int count = co_await connection.Receive(in.data() + have, in.size() - have);
    error_code error;
    if (count < 0) {
      // An end before the first byte means no answer. Later it may be what ends a body without a
      // stated length, and `put_eof` decides that.
      if (!answer.got_some()) co_return asio::error::eof;
      answer.put_eof(error);
      co_return error;
    }
    have += static_cast<std::size_t>(count);
    // When a last chunk comes in pieces, Beast asserts that it sees the whole of it the second time. Newer
    // ones take its line at once; then the rest doesn't begin with "0", and nothing would follow it.
    if (seen > 0 && in[0] == '0' && have < std::string_view("0\r\n\r\n").size()) continue;
    const std::size_t used = answer.put(asio::buffer(in.data(), have), error);
    if (answer.is_done() || (head_only && answer.is_header_done())) co_return error_code();
    if (error && error != http::error::need_more) co_return error;
    // The rest moves to the front: with 100 bytes left over, the next read may bring 16384 - 100 =
    // 16284.
    in.erase(0, used);
    in.resize(kWindow);
    seen = have -= used;
    if (have == in.size()) co_return http::error::buffer_overflow;
  }
}

}  // namespace

awaitable<HttpAnswer> ExchangeHttp(HttpServer server, std::string request, HttpLimits limits) {
  using namespace asio::experimental::awaitable_operators;
  // Counted from before the connecting: if that takes 4 of the default 15 seconds, 11 are left for
  // the answer.
  const auto until = std::chrono::steady_clock::now() + limits.total;
  const auto executor = co_await asio::this_coro::executor;
  const auto connection = std::make_shared<Connection>(executor, server.tls, server.roots);
  HttpAnswer answer;
  answer.error = asio::error::timed_out;
  answer.problem = "no answer in time";
  const auto opened = co_await (connection->Open(server.host, server.port) || Sleep(limits.connect));
  if (opened.index() != 0) co_return answer;
  if (!std::get<0>(opened)) {
    answer.error = connection->error();
    answer.problem = connection->tls_problem().empty() ? answer.error.message() : connection->tls_problem();
    co_return answer;
  }
  answer.reached = true;
  connection->out = std::move(request);
  connection->Flush();

  Parser parser;
  // Lets one `put` go on from the header into the body; otherwise the loop would wait for more
  // bytes with the body already in `in`.
  parser.eager(true);
  parser.body_limit(limits.body);
  const auto read = co_await (ReadAnswer(*connection, parser, limits.head_only) || SleepUntil(until));
  if (read.index() != 0) co_return answer;
  answer.error = std::get<0>(read);
  answer.problem = answer.error ? answer.error.message() : "";
  if (answer.error) co_return answer;
  answer.status = parser.get().result_int();
  for (const auto& header : parser.get()) answer.headers.emplace_back(header.name_string(), header.value());
  answer.body = std::move(parser.get().body());
  co_return answer;
}

}  // namespace nolm::base
