/*
 * Carries bytes over a TCP socket, plain or under TLS, and waits in coroutines instead of blocking
 * the thread. `Open` looks the host up, lets its addresses race in `Connect` and, for TLS, runs
 * `Handshake`. From then on `Read` and `Write` work on the descriptor or the TLS session directly:
 * zero means to try again later, a negative number that the connection is over. Outgoing bytes
 * gather in `out`, and `Flush` sends them from `sent_` on.
 */
#include "nolm/base/connection.h"

#include <openssl/err.h>
#include <unistd.h>

#include <algorithm>
#include <boost/asio/error.hpp>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <optional>
#include <utility>

#include "nolm/base/text.h"
#include "nolm/base/waiting.h"

namespace asio = boost::asio;
using asio::awaitable, asio::use_awaitable, asio::ip::tcp;
using boost::system::error_code;

namespace nolm::base {

namespace {

/// Connections with the same roots share a context: it takes a good part of the memory of an idle one.
Ssl MakeSession(const std::vector<std::string>& roots) {
  struct Last {
    std::mutex mutex;
    std::vector<std::string> roots;
    SslCtx context;
  };
  // Never destroyed, so that a connection made while the process exits still finds it.
  static Last& last = *new Last;
  std::lock_guard lock(last.mutex);
  // Only the latest roots are remembered. A context that is replaced lives on in the sessions made
  // from it, and one that couldn't be made is tried again next time.
  if (!last.context || last.roots != roots) {
    last.context = MakeClientContext(roots);
    last.roots = roots;
  }
  return Ssl(last.context ? SSL_new(last.context.get()) : nullptr);
}

}  // namespace

Connection::Connection(const asio::any_io_executor& executor, bool tls, const std::vector<std::string>& roots)
    : socket_(executor), tls_(tls), ssl_(tls ? MakeSession(roots) : nullptr) {}

Connection::~Connection() {
  // A process that the host has forked may still hold the socket. The peer shall see the end all the same.
  error_code ignored;
  socket_.shutdown(tcp::socket::shutdown_both, ignored);
}

// ---- Opening ----

namespace {

/// Connects to several addresses at once, each with a head start on the next one.
struct Race {
  Race(const asio::any_io_executor& executor, std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) sockets.emplace_back(executor);
  }
  static void Begin(const std::shared_ptr<Race>& race, std::size_t index, const tcp::endpoint& to) {
    // The first success wins and later ones are ignored. `ended` counts both outcomes, so that
    // `Connect` can tell when nobody is left.
    const auto end = [race, index](error_code error) {
      if (error)
        race->error = error;
      else if (!race->winner)
        race->winner = index;
      ++race->ended;
      race->changed.Notify();
    };
    tcp::socket& socket = race->sockets[index];
    if (const error_code error = Open(socket, to.protocol())) return end(error);
    socket.async_connect(to, end);
  }
  /// A socket that Asio makes would go to every program that the host starts, and live on with it.
  static error_code Open(tcp::socket& socket, const tcp& protocol) {
    const int fd = ::socket(protocol.family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return {errno, asio::error::get_system_category()};
    error_code error;
    socket.assign(protocol, fd, error);
    // After a failed `assign` the socket doesn't own the descriptor, so it would leak.
    if (error) ::close(fd);
    return error;
  }

  std::vector<tcp::socket> sockets;
  std::optional<std::size_t> winner;
  std::size_t ended = 0;
  error_code error;
  Event changed;
};

}  // namespace

awaitable<error_code> Connect(TcpEndpoints endpoints, tcp::socket& socket) {
  constexpr std::chrono::milliseconds kHeadStart{250};
  if (endpoints.empty()) co_return asio::error::host_not_found;
  const auto race = std::make_shared<Race>(socket.get_executor(), endpoints.size());
  // The winner has been moved out by the time this runs, so only the others are closed. Their
  // handlers still come, and keep the race alive until then.
  struct End {  // also of those that nobody waits for any more
    ~End() {
      error_code ignored;
      for (tcp::socket& other : race.sockets) other.close(ignored);
    }
    Race& race;
  } end{*race};
  // With three silent addresses the attempts begin at 0, 250 and 500 ms; if the first fails after
  // 100 ms, the second begins then. Once all have begun, the wait has no limit of its own.
  for (std::size_t begun = 0; !race->winner && race->ended < endpoints.size();) {
    const bool more = begun < endpoints.size();
    if (more) Race::Begin(race, begun, endpoints[begun]), ++begun;
    co_await race->changed.Wait(more ? Event::Duration(kHeadStart) : Event::Duration::max());
  }
  if (!race->winner) co_return race->error;
  socket = std::move(race->sockets[*race->winner]);
  co_return error_code();
}

awaitable<bool> Connection::Open(std::string host, std::uint16_t port) {
  if (tls_ && !ssl_) co_return false;
  if (host.starts_with('[') && host.ends_with(']'))
    host = host.substr(1, host.size() - 2);  // as in "[::1]:443"
  auto endpoints = co_await LookUp(host, port, Event::Duration::max());
  error_ = co_await Connect(std::move(endpoints), socket_);
  if (error_) co_return false;
  error_code ignored;
  socket_.set_option(tcp::no_delay(true), ignored);
  // `recv`, `send` and OpenSSL use the descriptor behind Asio's back and would otherwise block the
  // thread.
  socket_.native_non_blocking(true, ignored);
  if (!tls_) co_return true;
  const bool secure = co_await Handshake(std::move(host));
  // Stands for every failed handshake.
  if (!secure) error_ = asio::error::connection_refused;
  co_return secure;
}

awaitable<bool> Connection::Handshake(std::string host) {
  SSL* const ssl = ssl_.get();
  SSL_set_fd(ssl, socket_.native_handle());
  // OpenSSL may now take more from the socket than was asked for, so bytes can be waiting in the
  // session while the socket has none.
  SSL_set_read_ahead(ssl, 1);
  // Partial writes let `sent_` advance piece by piece. Between two tries `out` may grow or be
  // shifted, and without the moving buffer mode OpenSSL would reject the retry.
  SSL_set_mode(
      ssl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
  if (!ExpectPeer(ssl, host)) co_return false;
  for (;;) {
    // `SSL_get_error` also looks at the thread's error queue, where a leftover from another
    // connection would make a mere wait look like a failure.
    ERR_clear_error();
    const int result = SSL_connect(ssl);
    if (result == 1) co_return true;
    const int reason = SSL_get_error(ssl, result);
    if (reason == SSL_ERROR_WANT_READ) {
      co_await Ready(tcp::socket::wait_read);
    } else if (reason == SSL_ERROR_WANT_WRITE) {
      co_await Ready(tcp::socket::wait_write);
    } else {
      const char* const error = ERR_reason_error_string(ERR_peek_error());
      tls_problem_ = Concat(error ? error : "connection lost",
                            ", certificate: ", X509_verify_cert_error_string(SSL_get_verify_result(ssl)));
      co_return false;
    }
  }
}

// ---- Reading and writing ----

awaitable<int> Connection::Receive(char* to, std::size_t size) {
  // Reads before it waits, because what the session already holds doesn't make the socket
  // readable.
  for (;;) {
    const int count = Read(to, size);
    if (count != 0) co_return count;
    co_await Ready(tcp::socket::wait_read);
  }
}

awaitable<void> Connection::Ready(tcp::socket::wait_type what) {
  // An error of the wait is dropped, not thrown: the next try on the socket meets it.
  co_await socket_.async_wait(what, asio::as_tuple(use_awaitable));
}

int Connection::Read(char* to, std::size_t size) {
  if (!ssl_) {
    const auto count = ::recv(socket_.native_handle(), to, size, 0);
    if (count > 0) return static_cast<int>(count);
    // A count of zero is the peer's orderly end and becomes -1, since zero means here that nothing
    // has come yet. So `size` must not be zero.
    return count < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : -1;
  }
  ERR_clear_error();
  const int count = SSL_read(ssl_.get(), to, static_cast<int>(size));
  if (count > 0) return count;
  return SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_READ ? 0 : -1;
}

int Connection::Write(const char* from, std::size_t size) {
  if (!ssl_) {
    // Without the flag, writing to a connection that the peer has closed would raise SIGPIPE,
    // which ends the process by default.
    const auto count = ::send(socket_.native_handle(), from, size, MSG_NOSIGNAL);
    if (count > 0) return static_cast<int>(count);
    return count < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : -1;
  }
  ERR_clear_error();
  // `SSL_write` takes an int, so a huge buffer goes in several calls.
  const int count = SSL_write(ssl_.get(), from, static_cast<int>(std::min<std::size_t>(size, 1 << 30)));
  if (count > 0) return count;
  return SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_WRITE ? 0 : -1;
}

void Connection::Flush() {
  // A wait is pending already and will send what has been added to `out` meanwhile.
  if (blocked_) return;
  while (sent_ < out.size()) {
    const int count = Write(out.data() + sent_, out.size() - sent_);
    if (count < 0) {
      error_code ignored;
      // Ends the reading side too, so that a waiting `Receive` wakes and reports the end.
      socket_.shutdown(tcp::socket::shutdown_both, ignored);
      return;
    }
    // With 60 of 100 bytes sent, the front is dropped and 40 remain; with 50 sent, nothing is
    // moved yet.
    if (count == 0) {
      // On a line that is never idle nothing else would let go of what was sent.
      if (sent_ > out.size() / 2) out.erase(0, std::exchange(sent_, 0));
      blocked_ = true;
      // The wait doesn't keep the connection alive. Its error needs no check, as the next `Write`
      // fails by itself.
      socket_.async_wait(tcp::socket::wait_write, [weak = weak_from_this()](error_code) {
        const auto self = weak.lock();
        if (!self) return;
        self->blocked_ = false;
        self->Flush();
      });
      return;
    }
    sent_ += static_cast<std::size_t>(count);
  }
  constexpr std::size_t kKeep = 64 << 10;  // an idle link holds no memory for what it once sent
  if (out.capacity() > kKeep)
    std::string().swap(out);
  else
    out.clear();
  sent_ = 0;
}

sockaddr_storage Connection::LocalAddress() const {
  error_code failed;
  const tcp::endpoint local = socket_.local_endpoint(failed);
  // Stays all zero, with the family AF_UNSPEC, when the socket has no local address.
  sockaddr_storage address{};
  if (!failed) std::memcpy(&address, local.data(), local.size());
  return address;
}

}  // namespace nolm::base
