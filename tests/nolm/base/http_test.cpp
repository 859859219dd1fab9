// Exchanges with servers that stall, and what a connection holds.
#include "nolm/base/http.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "nolm/base/connection.h"
#include "nolm/base/waiting.h"
#include "tests/nolm/base/finish.h"
#include "tests/nolm/pellum/tls_server.h"

namespace nolm::base {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

// Sets HTTP exchanges and connections against loopback peers that stall, answer in pieces, do not
// answer or hold a second descriptor of the socket. Each test opens a listening port and passes it
// to a coroutine, which Finish runs to its end on the test's thread. A peer that has to act
// meanwhile runs beside it on another thread. The coroutines check with EXPECT, as the ASSERT
// macros contain a plain return, which a coroutine cannot have.
constexpr std::string_view kRequest = "GET / HTTP/1.1\r\n\r\n";

asio::awaitable<void> AskOneThatStopsInsideARecord(std::uint16_t port, std::string root) {
  HttpServer server;
  server.host = "127.0.0.1";
  server.port = port;
  server.tls = true;
  server.roots.push_back(std::move(root));
  HttpLimits limits;
  // Far below the 3 s allowed at the end, so a slow machine passes but an exchange that ignores
  // the limit does not.
  limits.total = 300ms;
  const auto start = std::chrono::steady_clock::now();
  const HttpAnswer answer = co_await ExchangeHttp(server, std::string(kRequest), limits);
  EXPECT_EQ(answer.error, asio::error::timed_out);
  // The handshake was done and the request sent, so the server counts as reached even though no
  // answer came.
  EXPECT_TRUE(answer.reached);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
}

// A phone that loses its network is enough for that.
TEST(Http, AnAnswerThatStopsInsideATlsRecordHoldsUpNobody) {
  const auto root = room_service::MakeRoot();
  TlsServer server(room_service::MakeServer(root, "IP:127.0.0.1"), [](SSL* ssl, int socket) {
    char request[100];
    if (SSL_accept(ssl) != 1 || SSL_read(ssl, request, sizeof request) <= 0) return;
    // Written to the bare socket, beneath TLS. The header announces application data of 0x1000 =
    // 4096 bytes, but only the 4 of "half" follow, so the client's TLS layer keeps waiting for the
    // rest.
    EXPECT_EQ(write(socket, "\x17\x03\x03\x10\x00half", 9), 9);
    // Holds the connection open until the client leaves; closing it here would end the exchange
    // before its time limit could.
    while (read(socket, request, sizeof request) > 0) {
    }
  });
  Finish(AskOneThatStopsInsideARecord(server.port(), root.Pem()));
}

asio::awaitable<void> AskOneThatAnswersInPieces(std::uint16_t port) {
  const HttpServer server{"127.0.0.1", port};
  const HttpAnswer answer = co_await ExchangeHttp(server, std::string(kRequest), {});
  EXPECT_FALSE(answer.error) << answer.error.message();
  EXPECT_EQ(answer.status, 200);
}

TEST(Http, TheEndOfAnAnswerMayComeInPieces) {
  const auto listener = Listen(1);
  std::thread server([&] {
    const pellum::comm::Socket peer(accept(listener.fd(), nullptr, nullptr));
    // The closing "0\r\n\r\n" of a chunked body is split after the first line and again between
    // the last CR and LF.
    for (const std::string_view piece :
         {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", "0\r\n", "\r", "\n"}) {
      EXPECT_EQ(write(peer.fd(), piece.data(), piece.size()), std::ssize(piece));
      // Without the pause, the pieces could arrive together in a single read.
      std::this_thread::sleep_for(50ms);
    }
  });
  Finish(AskOneThatAnswersInPieces(pellum::comm::SocketAddress::Local(listener).port()));
  server.join();
}

asio::awaitable<void> ConnectPastASilentAddress(std::uint16_t silent, std::uint16_t port) {
  using asio::ip::tcp;
  const auto loopback = asio::ip::address_v4::loopback();
  TcpEndpoints endpoints;
  // The silent address comes first, so success depends on getting past it to the second.
  endpoints.emplace_back(loopback, silent);
  endpoints.emplace_back(loopback, port);
  tcp::socket socket(co_await asio::this_coro::executor);
  const auto start = std::chrono::steady_clock::now();
  const boost::system::error_code error = co_await Connect(std::move(endpoints), socket);
  EXPECT_FALSE(error) << error.message();
  EXPECT_EQ(socket.remote_endpoint().port(), port);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST(Connection, AnAddressThatDoesNotAnswerHidesNoOther) {
  const auto silent = Listen(0), good = Listen(10);
  const auto address = pellum::comm::SocketAddress::Local(silent);
  std::vector<pellum::comm::Socket> fill;  // what is beyond the backlog gets no answer at all
  // These connects return at once and their results do not matter; they only fill the queue of the
  // silent listener. fill has to outlive Finish, or the places would become free again.
  for (int i = 0; i < 3; ++i) {
    fill.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    connect(fill.back().fd(), address.get(), address.size());
  }
  Finish(ConnectPastASilentAddress(address.port(), pellum::comm::SocketAddress::Local(good).port()));
}

asio::awaitable<void> SendWithoutAPause(std::uint16_t port) {
  const auto executor = co_await asio::this_coro::executor;
  const auto connection = std::make_shared<Connection>(executor, false, std::vector<std::string>());
  const bool opened = co_await connection->Open("127.0.0.1", port);
  EXPECT_TRUE(opened);
  std::size_t most = 0;
  for (int i = 0; i < 2000; ++i) {
    // 2000 pieces of 64 KiB are 125 MiB in all, far more than the bound of 20 MiB checked at the
    // end.
    connection->out.append(64 << 10, 'x');
    connection->Flush();
    most = std::max(most, connection->out.size());
    while (connection->out.size() > (8 << 20)) co_await Sleep(1ms);  // there is always something left
  }
  EXPECT_LE(most, 20u << 20);
}

TEST(Connection, LetsGoOfWhatWasSentWhileTheLineIsNeverIdle) {
  const auto listener = Listen(1);
  std::thread reader([&] {
    const pellum::comm::Socket peer(accept(listener.fd(), nullptr, nullptr));
    std::vector<char> buffer(256 << 10);
    // Takes in data until the connection closes, which ends the thread and lets join return.
    while (read(peer.fd(), buffer.data(), buffer.size()) > 0) {
    }
  });
  Finish(SendWithoutAPause(pellum::comm::SocketAddress::Local(listener).port()));
  reader.join();
}

/// What a process that the host forks has of the connection.
pellum::comm::Socket Copy(const Connection& connection) {
  const sockaddr_storage local = connection.LocalAddress();
  for (int fd = 0; fd < 1000; ++fd) {
    // Zeroed in each round, since getsockname fills in only part of it while memcmp compares the
    // whole storage.
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    if (getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size) != 0 ||
        std::memcmp(&address, &local, sizeof local) != 0)
      continue;
    EXPECT_TRUE(fcntl(fd, F_GETFD) & FD_CLOEXEC) << "a program that the host starts has it, too";
    // A duplicate refers to the same open socket, just as after a fork, so closing the original
    // descriptor alone does not end the TCP connection.
    return pellum::comm::Socket(fcntl(fd, F_DUPFD_CLOEXEC, 0));
  }
  return {};
}

asio::awaitable<void> OpenAndEnd(std::uint16_t port, pellum::comm::Socket& copy) {
  const auto executor = co_await asio::this_coro::executor;
  const auto connection = std::make_shared<Connection>(executor, false, std::vector<std::string>());
  const bool opened = co_await connection->Open("127.0.0.1", port);
  EXPECT_TRUE(opened);
  // copy belongs to the test and outlives the connection, which this coroutine lets go of when it
  // returns.
  copy = Copy(*connection);
}

TEST(Connection, EndsThoughAnotherProcessHasItsSocket) {
  const auto listener = Listen(1);
  pellum::comm::Socket copy;
  // Open succeeds before anyone calls accept, because the kernel completes the handshake for the
  // listener's queue.
  Finish(OpenAndEnd(pellum::comm::SocketAddress::Local(listener).port(), copy));
  EXPECT_TRUE(copy);
  const pellum::comm::Socket peer(accept(listener.fd(), nullptr, nullptr));
  pollfd end{peer.fd(), POLLIN, 0};
  // The end of the stream makes the peer readable, though copy is still open. Without it, poll
  // gives up after 20 s and returns 0.
  EXPECT_EQ(poll(&end, 1, 20'000), 1);
}

}  // namespace
}  // namespace nolm::base
