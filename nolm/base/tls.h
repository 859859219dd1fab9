// The client's side of TLS for all transports: one maker of contexts and one check of the peer.
#pragma once
#include <openssl/ssl.h>

#include <memory>
#include <span>
#include <string>

#include "nolm/base/free.h"

namespace nolm::base {

using SslCtx = std::unique_ptr<SSL_CTX, Free<SSL_CTX_free>>;
using Ssl = std::unique_ptr<SSL, Free<SSL_free>>;

/// A context for TLS 1.2 that trusts the certificates in these PEM texts and nothing else, or without any
/// text the system's. What can't be read adds no trust. Connections may be made from it on several threads.
SslCtx MakeClientContext(std::span<const std::string> roots);

/// Makes the handshake fail unless the peer proves to be `host`: a name, an address, or "*.domain" for any
/// name directly below it. Call it before the handshake of every connection; when it returns false, don't
/// connect.
[[nodiscard]] bool ExpectPeer(SSL* ssl, const std::string& host);

}  // namespace nolm::base
