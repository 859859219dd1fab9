// How answers become models and errors, and texts addresses.
#include <gtest/gtest.h>

#include "nolm/ryx/address.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/request_context.h"

using namespace nolm::ryx;

namespace {

struct Model {
  nolm::idl::ModelValue<std::string> name;
};

TEST(Answer, EndsInOneOfItsFunctions) {
  struct Case {
    int code;
    std::string body, outcome;
    bool ignore = false;
  };
  const std::string exception =
      "\x86\x01\xa1"
      "c"
      "\x02\xa1"
      "r"
      "\x03\xa1"
      "x"
      "\x04\xa1"
      "d"
      "\x05\xa1"
      "e"
      "\x06\xa1"
      "s";
  const Case cases[] = {
      {200, "\x81\x01\xa1n", "n"},
      {200, "\x82\x01\xa1n\x63\x01", "n, skipped"},  // a field that we don't know
      {200, "\xc0", ""},
      {200, "", "500^DadEvo^-11^^unpackb_exception"},
      {200, "\x81\x01\x01", "500^DadEvo^-11^^unpackb_exception"},
      {200, "\x81\x01\x01", "", true},
      {404, exception, "404^s^c^r^d"},
      {404, "", "500^DadEvo^-11^^unpackb_exception"},
      {401, "", "401^DadEvo^-11^^unpackb_exception"},
      {408, "", "408^DadEvo^-11^^unpackb_exception"},
      {-1, "", "-3^DadEvo^-3^^timeout"},
  };
  for (const Case& c : cases) {
    std::string outcome = "none";
    RequestHandler<Model> handler([&](const Model& model) { outcome = model.name.value; },
                                  [&](const auto& error) { outcome = error.ToShortString(); });
    handler.ignore_unpack_failure = c.ignore;
    const auto request = std::make_shared<Request>("/r/a");
    const auto response = std::make_shared<Response>(c.code);
    response->body = c.body;
    response->local_error = ErrorResultHelper::BuildLocalError(ErrorCode::kTimeout);
    response->local_error.status = -3;
    c.code == 200 ? handler.OnSuccess(request, response) : handler.OnFailure(request, response);
    EXPECT_EQ(outcome + (handler.skipped_fields ? ", skipped" : ""), c.outcome) << c.code;
  }
}

TEST(Address, TellsWhatItCannotUse) {
  struct Case {
    const char* text;
    bool valid;
    Address::Kind kind;
    const char* host;
    int port;
    const char *sni, *tls_sni;
  };
  using enum Address::Kind;
  const Case cases[] = {
      {"tls://h", true, kTls, "h", 443, "", ""},
      {"TLS://h:1", true, kTls, "h", 1, "", ""},
      {"lws://h", true, kLws, "h", 80, "", ""},
      {"tcp://h:65535?tls_sni=b", true, kTcp, "h", 65535, "", ""},
      {"tls://h:443/p?sni=a&tls_sni=b", true, kTls, "h", 443, "a", "b"},
      {"udp://h:80", false, kTcp, "h", 80, "", ""},
      {"tcp://h:65536", false, kTcp, "h", 65536, "", ""},
      {"h:81", false, kTcp, "h", 81, "", ""},
  };
  for (const Case& c : cases) {
    const Address address(c.text);
    EXPECT_EQ(address.valid, c.valid) << c.text;
    EXPECT_EQ(address.kind, c.kind) << c.text;
    EXPECT_EQ(address.uri.host, c.host) << c.text;
    EXPECT_EQ(address.uri.port, c.port) << c.text;
    EXPECT_EQ(address.sni + "|" + address.tls_sni, std::string(c.sni) + "|" + c.tls_sni) << c.text;
  }
}

}  // namespace
