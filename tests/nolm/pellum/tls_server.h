// A blocking TLS server on loopback, with a thread for each connection.
#pragma once
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>

#include <functional>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "nolm/pellum/socket.h"
#include "tests/service/certificates.h"
#include "tests/support/threads.h"

/// Listens on a free port. Nobody accepts before somebody asks for it.
inline pellum::comm::Socket Listen(int backlog) {
  pellum::comm::Socket listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const pellum::comm::SocketAddress any("127.0.0.1", 0);
  if (bind(listener.fd(), any.get(), any.size()) != 0 || listen(listener.fd(), backlog) != 0) abort();
  return listener;
}

class TlsServer {
 public:
  /// What a connection does; it ends with the function.
  using Serve = std::function<void(SSL* ssl, int socket)>;

  static void Echo(SSL* ssl, int) {
    std::vector<char> buffer(65536);
    if (SSL_accept(ssl) != 1) return;
    for (int size; (size = SSL_read(ssl, buffer.data(), buffer.size())) > 0;) {
      if (SSL_write(ssl, buffer.data(), size) <= 0) return;
    }
  }

  explicit TlsServer(const room_service::Identity& identity, Serve serve = Echo)
      : context_(room_service::ServerContext(identity)), serve_(std::move(serve)), listener_(Listen(1024)) {
    signal(SIGPIPE, SIG_IGN);  // OpenSSL writes without MSG_NOSIGNAL
    SSL_CTX_set_read_ahead(context_.get(), 1);
    accepter_ = std::thread([this] {
      for (int socket; (socket = accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        std::lock_guard lock(mutex_);
        sockets_.emplace_back(socket);
        threads_.emplace_back([this, socket] {
          const nolm::base::Ssl ssl(SSL_new(context_.get()));
          SSL_set_fd(ssl.get(), socket);
          const int on = 1;
          setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
          serve_(ssl.get(), socket);
          shutdown(socket, SHUT_RDWR);
        });
      }
    });
  }

  ~TlsServer() {
    shutdown(listener_.fd(), SHUT_RDWR);
    accepter_.join();
    for (const auto& socket : sockets_) shutdown(socket.fd(), SHUT_RDWR);
    for (auto& thread : threads_) thread.join();
  }

  std::uint16_t port() const { return pellum::comm::SocketAddress::Local(listener_).port(); }

 private:
  const nolm::base::SslCtx context_;
  const Serve serve_;
  const pellum::comm::Socket listener_;
  std::mutex mutex_;
  std::vector<pellum::comm::Socket> sockets_;  // closed at the end, so that no number is used twice
  std::vector<std::thread> threads_;
  std::thread accepter_;
};
