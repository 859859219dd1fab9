#include "nolm/base/tls.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace nolm::base {

SslCtx MakeClientContext(std::span<const std::string> roots) {
  SslCtx context(SSL_CTX_new(TLS_client_method()));
  if (!context) return nullptr;
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  for (const std::string& pem : roots) {
    std::unique_ptr<BIO, Free<BIO_free>> text(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    using Certificate = std::unique_ptr<X509, Free<X509_free>>;
    while (const Certificate root{PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr)})
      X509_STORE_add_cert(SSL_CTX_get_cert_store(context.get()), root.get());
  }
  if (roots.empty()) SSL_CTX_set_default_verify_paths(context.get());
  ERR_clear_error();  // the end of a text counts as one, and the next connection would take it for its own
  return context;
}

bool ExpectPeer(SSL* ssl, const std::string& host) {
  SSL_set_verify(ssl, SSL_VERIFY_PEER, nullptr);
  if (host.empty()) return false;  // OpenSSL would check no name at all
  X509_VERIFY_PARAM* const expected = SSL_get0_param(ssl);
  if (X509_VERIFY_PARAM_set1_ip_asc(expected, host.c_str())) return true;
  // A certificate's subject is free text: only the names that it lists count.
  X509_VERIFY_PARAM_set_hostflags(expected, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS |
                                                X509_CHECK_FLAG_SINGLE_LABEL_SUBDOMAINS |
                                                X509_CHECK_FLAG_NEVER_CHECK_SUBJECT);
  if (host.starts_with("*.")) return X509_VERIFY_PARAM_set1_host(expected, host.data() + 1, host.size() - 1);
  return X509_VERIFY_PARAM_set1_host(expected, host.data(), host.size()) &&
         SSL_set_tlsext_host_name(ssl, host.c_str());
}

}  // namespace nolm::base
