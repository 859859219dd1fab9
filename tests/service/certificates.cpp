#include "tests/service/certificates.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <random>

#include "nolm/base/text.h"

namespace room_service {
namespace {

constexpr long kDay = 24 * 3600;

// Signed by `issuer`, or by itself.
Identity Make(const char* name, const Identity* issuer, long from, long to) {
  static std::atomic<long> serial = 0;
  Identity made;
  made.certificate.reset(X509_new());
  made.key.reset(EVP_EC_gen("P-256"));
  X509* const x = made.certificate.get();
  X509_set_version(x, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(x), ++serial);
  X509_gmtime_adj(X509_getm_notBefore(x), from);
  X509_gmtime_adj(X509_getm_notAfter(x), to);
  X509_NAME_add_entry_by_txt(X509_get_subject_name(x), "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
  X509_set_issuer_name(x, X509_get_subject_name(issuer ? issuer->certificate.get() : x));
  X509_set_pubkey(x, made.key.get());
  return made;
}

void Extend(X509* certificate, int kind, const std::string& value) {
  X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

}  // namespace

std::string Identity::Pem() const {
  BIO* const out = BIO_new(BIO_s_mem());
  PEM_write_bio_X509(out, certificate.get());
  char* text;
  const long length = BIO_get_mem_data(out, &text);
  std::string pem(text, length);
  BIO_free(out);
  return pem;
}

Identity MakeRoot() {
  // Whoever trusts the roots of two services finds the right one by its name.
  const std::string name = nolm::base::Concat("Loopback root ", std::random_device()());
  Identity root = Make(name.c_str(), nullptr, -kDay, kDay);
  Extend(root.certificate.get(), NID_basic_constraints, "critical,CA:TRUE");
  X509_sign(root.certificate.get(), root.key.get(), EVP_sha256());
  return root;
}

Identity MakeServer(const Identity& root, const std::string& names, bool expired) {
  Identity server = Make("Loopback service", &root, expired ? -3 * kDay : -kDay, expired ? -2 * kDay : kDay);
  Extend(server.certificate.get(), NID_subject_alt_name, names);
  X509_sign(server.certificate.get(), root.key.get(), EVP_sha256());
  return server;
}

nolm::base::SslCtx ServerContext(const Identity& server) {
  nolm::base::SslCtx context(SSL_CTX_new(TLS_server_method()));
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_use_certificate(context.get(), server.certificate.get());
  SSL_CTX_use_PrivateKey(context.get(), server.key.get());
  return context;
}

}  // namespace room_service
