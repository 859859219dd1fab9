// Certificates for servers on loopback, made in memory.
#pragma once
#include <openssl/x509.h>

#include <memory>
#include <string>

#include "nolm/base/tls.h"

namespace room_service {

struct Identity {
  std::unique_ptr<X509, nolm::base::Free<X509_free>> certificate;
  std::unique_ptr<EVP_PKEY, nolm::base::Free<EVP_PKEY_free>> key;

  std::string Pem() const;  // the certificate
};

Identity MakeRoot();

/// `names` as OpenSSL writes them: "IP:127.0.0.1,DNS:localhost".
Identity MakeServer(const Identity& root, const std::string& names, bool expired = false);

/// For TLS 1.2 servers that show this certificate.
nolm::base::SslCtx ServerContext(const Identity& server);

}  // namespace room_service
