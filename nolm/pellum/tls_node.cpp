/*
 * Runs a TLS client over plain byte buffers instead of a socket. OpenSSL reads and writes through
 * a BIO of its own kind, whose two ends are `in_` and `out_`; OnWrite and OnRead point these at
 * the caller's data before they enter OpenSSL. Calls drive the handshake through Shake until it is
 * over, then carry data, and Judge turns OpenSSL's outcome into a Result. Nodes made from one
 * setup share its sessions, so a finished handshake can shorten a later one.
 */
#include "nolm/pellum/tls_node.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cstring>

#include "nolm/pellum/socket.h"

namespace pellum::comm {
namespace {

// The most plain text that one TLS record can carry, 2^14 bytes.
constexpr std::size_t kMaxRecord = 16384;

}  // namespace

std::shared_ptr<SSL_CTX> MakeTlsContext(const std::vector<std::string>& roots) {
  auto context = nolm::base::MakeClientContext(roots);
  if (!context) return nullptr;
  SSL_CTX_set1_groups_list(context.get(), "P-256");
  SSL_CTX_set_mode(context.get(), SSL_MODE_RELEASE_BUFFERS);  // a link is idle most of the time
  // The shared pointer becomes the owner; each SSL made from the context holds a reference of its
  // own.
  return {context.release(), SSL_CTX_free};
}

void TlsSessions::Resume(const std::string& server, SSL* ssl) {
  std::lock_guard lock(mutex_);
  if (const auto found = sessions_.find(server); found != sessions_.end())
    SSL_set_session(ssl, found->second.get());
}

void TlsSessions::Keep(const std::string& server, SSL_SESSION* session) {
  std::lock_guard lock(mutex_);
  // Frees the session kept before. Null leaves an empty entry, with which Resume offers no
  // session.
  sessions_[server].reset(session);
}

const BIO_METHOD* TlsNode::Method() {
  static const BIO_METHOD* const method = [] {
    BIO_METHOD* method = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "tls node");
    BIO_meth_set_read(method, [](BIO* bio, char* data, int size) {
      std::string_view& in = static_cast<TlsNode*>(BIO_get_data(bio))->in_;
      BIO_clear_retry_flags(bio);
      // Asking for a retry, not reporting an end, makes OpenSSL answer "want read", which Judge
      // counts as kOk.
      if (in.empty()) {
        BIO_set_retry_read(bio);
        return -1;
      }
      const std::size_t taken = in.copy(data, size);
      in.remove_prefix(taken);
      return static_cast<int>(taken);
    });
    BIO_meth_set_write(method, [](BIO* bio, const char* data, int size) {
      // Takes all bytes at once, so OpenSSL never has to wait for room and Judge needs no case for
      // that.
      static_cast<TlsNode*>(BIO_get_data(bio))->out_->append(data, size);
      return size;
    });
    // The handshake flushes its BIO and would fail if this command did.
    BIO_meth_set_ctrl(method,
                      [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
    return method;
  }();
  return method;
}

TlsNode::TlsNode(const TlsSetup& setup, const std::string& host)
    : sessions_(setup.sessions), ssl_(SSL_new(setup.context.get())) {
  if (!ssl_) return;
  BIO* const bio = BIO_new(Method());
  BIO_set_data(bio, this);
  BIO_set_init(bio, 1);
  // One BIO serves both directions, and from here on it is freed together with the SSL.
  SSL_set_bio(ssl_.get(), bio, bio);
  SSL_set_connect_state(ssl_.get());

  // A server that is listed by its address alone may have a certificate for its domain only.
  const bool by_domain = !setup.verify_host.empty() && SocketAddress(host, 0).valid();
  const std::string& expected = by_domain ? setup.verify_host : host;
  if (!nolm::base::ExpectPeer(ssl_.get(), expected) && setup.check_peer) {
    ssl_ = nullptr;
  } else if (!setup.check_peer) {
    // `server_` stays empty here, so a session from an unchecked handshake is neither offered nor
    // kept.
    SSL_set_verify(ssl_.get(), SSL_VERIFY_NONE, nullptr);
  } else {
    server_ = host + " " + expected;
    sessions_->Resume(server_, ssl_.get());
  }
}

TlsNode::~TlsNode() {
  // A server may close the connection because of the session that it was offered, or fall silent.
  if (!established_ && !server_.empty()) sessions_->Keep(server_, nullptr);
  // OpenSSL resumes no session that wasn't closed, but a lost connection is what it is kept for.
  if (ssl_ && reason_.empty()) SSL_set_shutdown(ssl_.get(), SSL_SENT_SHUTDOWN);
}

TlsNode::Result TlsNode::OnWrite(std::string_view plain, std::string& out) {
  out_ = &out;
  in_ = {};
  // `plain` is left unused by this call, even if the handshake ends in it.
  if (!established_) return Shake();
  if (plain.empty()) return Result::kOk;
  ERR_clear_error();  // or the error of another connection on this thread would end this one
  std::size_t written;
  return Judge(SSL_write_ex(ssl_.get(), plain.data(), plain.size(), &written));
}

TlsNode::Result TlsNode::OnRead(std::string_view in, std::string& out, std::string_view& plain) {
  out_ = &out;
  in_ = in;
  plain = {};
  if (!established_) {
    const Result result = Shake();
    // If the handshake has just ended, go on: the same bytes may already hold data behind it.
    if (!established_) return result;
  }
  // Room for all of `in` plus one record begun before: 1000 new bytes need 1000 + 16384 = 17384.
  plain_.resize(std::max(plain_.size(), in.size() + kMaxRecord));  // a record may have begun in earlier calls
  std::size_t size = 0;
  for (;;) {
    ERR_clear_error();
    std::size_t read = 0;
    const int result = SSL_read_ex(ssl_.get(), plain_.data() + size, plain_.size() - size, &read);
    size += read;
    // Set in every round, so that text read ahead of a close or a failure still reaches the
    // caller.
    plain = {plain_.data(), size};
    if (result <= 0) return Judge(result);
  }
}

void TlsNode::Close(std::string& out) {
  out_ = &out;
  ERR_clear_error();
  SSL_shutdown(ssl_.get());
}

TlsNode::Result TlsNode::Shake() {
  if (!ssl_) {
    reason_ = "no TLS client for this host";
    return Result::kFailed;
  }
  ERR_clear_error();
  const int result = SSL_do_handshake(ssl_.get());
  established_ = result == 1;
  // SSL_get1_session adds a reference, which Keep takes over.
  if (established_ && !server_.empty()) sessions_->Keep(server_, SSL_get1_session(ssl_.get()));
  return Judge(result);
}

TlsNode::Result TlsNode::Judge(int result) {
  switch (SSL_get_error(ssl_.get(), result)) {
    case SSL_ERROR_NONE:
    case SSL_ERROR_WANT_READ:
      return Result::kOk;
    case SSL_ERROR_ZERO_RETURN:
      return Result::kClosed;
  }
  const unsigned long error = ERR_peek_error();
  const char* const text = ERR_reason_error_string(error);
  error_ = ERR_GET_REASON(error);
  reason_ = text ? text : "unknown";
  if (const long verified = SSL_get_verify_result(ssl_.get()); verified != X509_V_OK && !established_)
    reason_ += std::string(", ") + X509_verify_cert_error_string(verified);
  return Result::kFailed;
}

}  // namespace pellum::comm
