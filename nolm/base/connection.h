// A TCP or TLS connection for coroutines. A file that includes this includes Asio.
#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <memory>
#include <string>
#include <vector>

#include "nolm/base/lookup.h"
#include "nolm/base/tls.h"

namespace nolm::base {

/// Connects to one of several addresses: each has a head start on the next one, and the first that answers
/// stays.
boost::asio::awaitable<boost::system::error_code> Connect(TcpEndpoints endpoints,
                                                          boost::asio::ip::tcp::socket& socket);

/// Asio tells when the socket is ready, and OpenSSL reads and writes it itself: several times as fast as
/// going through Asio's TLS stream. Only on the thread of the executor; a connection is opened once, and has
/// to be in a shared_ptr.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  /// Plain TCP, or TLS that trusts these roots (PEM texts).
  Connection(const boost::asio::any_io_executor& executor, bool tls, const std::vector<std::string>& roots);
  ~Connection();

  /// An address that doesn't answer at once doesn't hold up the next one. False: not reached, or with TLS its
  /// certificate isn't that of `host`.
  boost::asio::awaitable<bool> Open(std::string host, std::uint16_t port);
  /// Why it couldn't be opened. An error without a text is one of the network.
  const boost::system::error_code& error() const { return error_; }
  const std::string& tls_problem() const { return tls_problem_; }

  /// How many bytes came; -1 when none will come any more.
  boost::asio::awaitable<int> Receive(char* to, std::size_t size);

  // The same by hand, for whoever takes bytes in bursts.

  /// 0 when none are there yet; then wait until it is ready, whatever `More` says: a part of a TLS record may
  /// have come, which gives nothing.
  int Read(char* to, std::size_t size);
  /// Bytes have been received that `Read` hasn't given yet.
  bool More() const { return ssl_ && SSL_has_pending(ssl_.get()); }
  /// Returns when the socket may be ready, or has failed; the next read or write tells.
  boost::asio::awaitable<void> Ready(boost::asio::ip::tcp::socket::wait_type what);

  /// What is to be sent is appended here, and `Flush` sends it: what the socket doesn't take at once follows
  /// by itself. When sending fails, reading does too.
  std::string out;
  void Flush();

  sockaddr_storage LocalAddress() const;

 private:
  boost::asio::awaitable<bool> Handshake(std::string host);
  int Write(const char* from, std::size_t size);

  boost::asio::ip::tcp::socket socket_;
  const bool tls_;
  Ssl ssl_;
  boost::system::error_code error_;
  std::string tls_problem_;
  std::size_t sent_ = 0;  // of `out`
  bool blocked_ = false;  // until the socket takes more
};

}  // namespace nolm::base
