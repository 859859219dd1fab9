// The TLS layer of a link. It works on bytes alone; the link moves them over its socket.
#pragma once
#include <openssl/ssl.h>

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/base/tls.h"

namespace pellum::comm {

/// The last session with each server, from which the next connection goes on without a new handshake. They
/// are secrets, and kept in memory only. From any thread.
class TlsSessions {
 public:
  void Resume(const std::string& server, SSL* ssl);
  void Keep(const std::string& server, SSL_SESSION* session);  // takes it; null forgets

 private:
  using Session = std::unique_ptr<SSL_SESSION, nolm::base::Free<SSL_SESSION_free>>;

  std::mutex mutex_;
  std::map<std::string, Session> sessions_;
};

/// What all TLS connections of the long link have in common.
struct TlsSetup {
  std::shared_ptr<SSL_CTX> context;
  bool check_peer = true;
  /// The name, or "*.domain", that a server proves to be when its address holds no name. Empty: its
  /// certificate must hold the address.
  std::string verify_host{};
  std::shared_ptr<TlsSessions> sessions = std::make_shared<TlsSessions>();
};

/// Trusts these PEM texts, or without any the system's. Offers TLS 1.2 and the curve P-256 only.
std::shared_ptr<SSL_CTX> MakeTlsContext(const std::vector<std::string>& roots);

/// One connection to `host`, a name or an address.
class TlsNode {
 public:
  enum class Result { kOk, kClosed, kFailed };  // closed by the peer; failed: `error` and `reason` tell why

  TlsNode(const TlsSetup& setup, const std::string& host);
  TlsNode(const TlsNode&) = delete;  // OpenSSL knows where it is
  ~TlsNode();

  /// Starts the handshake, or seals what the caller wants to send, once it is established. What must go to
  /// the peer is appended to `out`, by both operations and whatever their result.
  Result OnWrite(std::string_view plain, std::string& out);

  /// Takes in what the peer sent. `plain` is what it says; it stays valid until the next call.
  Result OnRead(std::string_view in, std::string& out, std::string_view& plain);

  /// Appends what tells the peer that nothing follows.
  void Close(std::string& out);

  /// Whether the handshake is over and the peer is who it should be.
  bool established() const { return established_; }
  int error() const { return error_; }
  const std::string& reason() const { return reason_; }

 private:
  Result Shake();
  Result Judge(int result);

  static const BIO_METHOD* Method();

  const std::shared_ptr<TlsSessions> sessions_;
  std::string server_;  // under which its session is kept: a session proves no more than its first handshake
  nolm::base::Ssl ssl_;
  bool established_ = false;
  int error_ = 0;
  std::string reason_;
  std::vector<char> plain_;

  // What the running call was given. OpenSSL reads and writes there.
  std::string_view in_;
  std::string* out_ = nullptr;
};

}  // namespace pellum::comm
