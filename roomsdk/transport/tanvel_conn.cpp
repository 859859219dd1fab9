/*
 * Opens a TCP connection, with TLS if wanted, and moves bytes over it without blocking the thread.
 * `Open` comes first, and sets no time limit of its own. After it, `Read` and `Write` call the
 * system or OpenSSL directly, and both turn "not now" into 0 and an end or failure into -1.
 * `Flush` works through `out` from `sent_` on, and when the socket is full it leaves the rest to a
 * wait that calls it again.
 */
#include "roomsdk/transport/tanvel_conn.h"

#include <openssl/err.h>

#include <algorithm>
#include <boost/asio/connect.hpp>
#include <boost/asio/redirect_error.hpp>
#include <cerrno>
#include <cstring>
#include <mutex>

#include "messaging/loop/log_message.h"
#include "nolm/base/lookup.h"

namespace asio = boost::asio;
using asio::awaitable, asio::use_awaitable, asio::ip::tcp;
using boost::system::error_code;

namespace tanvel_client {

namespace {

/// Connections with the same roots share a context: it takes a good part of the memory of an idle one.
nolm::base::Ssl MakeSession(const std::vector<std::string>& roots) {
  struct Last {
    std::mutex mutex;
    std::vector<std::string> roots;
    nolm::base::SslCtx context;
  };
  static Last& last = *new Last;  // threads of links may outlive static objects
  std::lock_guard lock(last.mutex);
  // A failed context is stored as null, so the next call tries again even with the same roots.
  // Replacing the context leaves older sessions alone, since each SSL object holds a reference to
  // its own.
  if (!last.context || last.roots != roots) {
    last.context = nolm::base::MakeClientContext(roots);
    last.roots = roots;
  }
  return nolm::base::Ssl(last.context ? SSL_new(last.context.get()) : nullptr);
}

}  // namespace

TanvelConn::TanvelConn(const asio::any_io_executor& executor, bool tls, const std::vector<std::string>& roots)
    : socket_(executor), tls_(tls), ssl_(tls ? MakeSession(roots) : nullptr) {}

awaitable<bool> TanvelConn::Open(std::string host, std::uint16_t port) {
  if (tls_ && !ssl_) co_return false;
  if (host.starts_with('[') && host.ends_with(']'))
    host = host.substr(1, host.size() - 2);  // as in "[::1]:443"
  const auto endpoints = co_await nolm::base::LookUp(host, port, nolm::base::Event::Duration::max());
  error_code error;
  co_await asio::async_connect(socket_, endpoints, asio::redirect_error(use_awaitable, error));
  if (error) co_return false;
  socket_.set_option(tcp::no_delay(true), error);
  // `Read`, `Write` and `SSL_connect` use the descriptor itself, and would otherwise block the
  // whole network thread.
  socket_.native_non_blocking(true, error);
  if (!tls_) co_return true;

  SSL* const ssl = ssl_.get();
  SSL_set_fd(ssl, socket_.native_handle());
  // One read from the socket may now bring several TLS records. Those left in OpenSSL's buffer
  // don't make the socket ready again, so ask `More` before waiting.
  SSL_set_read_ahead(ssl, 1);
  // `out` may grow and move in memory between two tries of the same write, which OpenSSL refuses
  // without the moving-buffer mode.
  SSL_set_mode(
      ssl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
  if (!nolm::base::ExpectPeer(ssl, host)) co_return false;
  for (;;) {
    // `SSL_get_error` also looks at the thread's error queue, where an old entry from another
    // connection would pass for a failure of this one.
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
      zunaloop::Log(zunaloop::kWarning,
                    "[kqv] link TLS handshake failed: ", error ? error : "connection lost",
                    ", certificate: ", X509_verify_cert_error_string(SSL_get_verify_result(ssl)));
      co_return false;
    }
  }
}

awaitable<void> TanvelConn::Ready(tcp::socket::wait_type what) {
  co_await socket_.async_wait(what, asio::as_tuple(use_awaitable));
}

int TanvelConn::Read(char* to, std::size_t size) {
  if (!ssl_) {
    const auto count = ::recv(socket_.native_handle(), to, size, 0);
    if (count > 0) return static_cast<int>(count);
    // `recv` gives 0 when the peer has closed, hence -1. It does so for a `size` of 0 too, so the
    // buffer must have room.
    return count < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : -1;
  }
  ERR_clear_error();
  const int count = SSL_read(ssl_.get(), to, static_cast<int>(size));
  if (count > 0) return count;
  return SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_READ ? 0 : -1;
}

int TanvelConn::Write(const char* from, std::size_t size) {
  if (!ssl_) {
    const auto count = ::send(socket_.native_handle(), from, size, MSG_NOSIGNAL);
    if (count > 0) return static_cast<int>(count);
    return count < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : -1;
  }
  ERR_clear_error();
  // The length is an int here. The cap only shortens one call, as `Flush` goes on with the rest.
  const int count = SSL_write(ssl_.get(), from, static_cast<int>(std::min<std::size_t>(size, 1 << 30)));
  if (count > 0) return count;
  return SSL_get_error(ssl_.get(), count) == SSL_ERROR_WANT_WRITE ? 0 : -1;
}

void TanvelConn::Flush() {
  // One wait at a time: what is appended meanwhile goes out when that wait ends.
  if (blocked_) return;
  while (sent_ < out.size()) {
    const int count = Write(out.data() + sent_, out.size() - sent_);
    if (count < 0) {
      error_code ignored;
      // Wakes a coroutine that waits to read, whose next `Read` then finds the end.
      socket_.shutdown(tcp::socket::shutdown_both, ignored);
      return;
    }
    if (count == 0) {
      blocked_ = true;
      // The weak pointer lets the connection go while the wait is pending. The wait's error needs
      // no look, since the next write meets it.
      socket_.async_wait(tcp::socket::wait_write, [weak = weak_from_this()](error_code) {
        const auto self = weak.lock();
        if (!self) return;
        self->blocked_ = false;
        self->Flush();
      });
      return;
    }
    // If 30 of 100 bytes are taken, the next write starts at 30; `out` itself is emptied only once
    // all are sent.
    sent_ += static_cast<std::size_t>(count);
  }
  constexpr std::size_t kKeep = 64 << 10;  // an idle link holds no memory for what it once sent
  if (out.capacity() > kKeep)
    std::string().swap(out);
  else
    out.clear();
  sent_ = 0;
}

sockaddr_storage TanvelConn::LocalAddress() const {
  error_code failed;
  const tcp::endpoint local = socket_.local_endpoint(failed);
  sockaddr_storage address{};
  // On failure the address stays zeroed, and its family matches no interface in
  // `IsNetAdapterAvailable`.
  if (!failed) std::memcpy(&address, local.data(), local.size());
  return address;
}

}  // namespace tanvel_client
