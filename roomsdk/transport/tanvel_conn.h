// One connection to the room service, for the coroutines of a link's network thread.
#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <memory>
#include <string>
#include <vector>

#include "nolm/base/tls.h"

namespace tanvel_client {

/// Asio tells when the socket is ready, and OpenSSL reads and writes it itself: several times as fast as
/// going through Asio's TLS stream. Only on the thread of the executor; a connection is opened once.
class TanvelConn : public std::enable_shared_from_this<TanvelConn> {
 public:
  /// Plain TCP, or TLS that trusts these roots (PEM texts).
  TanvelConn(const boost::asio::any_io_executor& executor, bool tls, const std::vector<std::string>& roots);

  /// False: not reached, or with TLS its certificate isn't that of `host`.
  boost::asio::awaitable<bool> Open(std::string host, std::uint16_t port);

  /// Returns when the socket may be ready, or has failed; the next read or write tells.
  boost::asio::awaitable<void> Ready(boost::asio::ip::tcp::socket::wait_type what);

  /// How many bytes came: 0 when none are there yet, -1 when none will come any more.
  int Read(char* to, std::size_t size);
  /// Bytes have been received that `Read` hasn't given yet, so that the socket needn't get ready.
  bool More() const { return ssl_ && SSL_has_pending(ssl_.get()); }

  /// Frames are appended here, and `Flush` sends them: what the socket doesn't take at once follows by
  /// itself. When sending fails, reading does too.
  std::string out;
  void Flush();

  sockaddr_storage LocalAddress() const;

 private:
  int Write(const char* from, std::size_t size);

  boost::asio::ip::tcp::socket socket_;
  const bool tls_;
  nolm::base::Ssl ssl_;
  std::size_t sent_ = 0;  // of `out`
  bool blocked_ = false;  // until the socket takes more
};

}  // namespace tanvel_client
