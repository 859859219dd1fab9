// The real transport and a TLS server that speaks frames.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "nolm/base/deployment.h"
#include "nolm/pellum/over_pellum_config.h"
#include "nolm/ryx/parser.h"
#include "tests/nolm/pellum/tls_server.h"

/// Everybody who connects in this process ends here, as long as it lives.
class TlsPeer {
 public:
  /// Appends what the server sends for a frame. False closes the connection.
  using Answer = std::function<bool(const nolm::ryx::Message& frame, std::string* out)>;

  /// The same, for answers that are too long to be held: it may also write by itself.
  using Stream = std::function<bool(SSL* ssl, const nolm::ryx::Message& frame, std::string* out)>;

  // Echoes the body under the request's own mid, by which the caller finds its answer; a
  // registration gets a session id and a fixed body instead. A response only returns true: it
  // needs no answer, and the connection stays open.
  static bool AnswerAll(const nolm::ryx::Message& frame, std::string* out) {
    if (frame.message_type == nolm::ryx::Message::Type::kResponse) return true;
    nolm::ryx::Response response(200);
    response.mid = frame.mid;
    response.body = frame.body;
    if (frame.StartLine() == "RYX /reg") {
      response.AddHeader("reg-sid", "session-1");
      response.body = "\x80";
    }
    *out += response.Dumps(true);
    return true;
  }

  explicit TlsPeer(Answer answer = AnswerAll)
      : TlsPeer(Stream([answer = std::move(answer)](SSL*, const auto& frame, std::string* out) {
          return answer(frame, out);
        })) {}
  explicit TlsPeer(Stream answer)
      : server_(room_service::MakeServer(root_, "IP:127.0.0.1,DNS:localhost"),
                [answer = std::move(answer)](SSL* ssl, int) { Serve(ssl, answer); }) {
    using namespace nolm::ryx;
    nolm::base::Deployment deployment;
    deployment.roots = {root_.Pem()};
    nolm::base::SetDeployment(deployment);
    Setting::Reset();
    // The port is known only once server_ has been built, so the address is set here in the body,
    // and ahead of Setup below.
    Setting::Update([this](Setting& setting) {
      setting.longlink_server = {"tls://localhost:" + std::to_string(server_.port())};
      setting.file_server = setting.longlink_server.front();
      setting.master_connection_type = ConnectionPlugType::pellum_plugin;
      setting.times.check_connection = 10;
    });
    NolmConfig::GetInstance()->AddConfigImplement(ConnectionPlugType::pellum_plugin,
                                                  std::make_shared<OverPellumConfig>());
    NolmConfig::GetInstance()->Setup();
  }
  // Runs before the members go, so the server is still there while the configuration is torn down.
  ~TlsPeer() { nolm::ryx::NolmConfig::Destroy(); }

  std::uint16_t port() const { return server_.port(); }
  const room_service::Identity& root() const { return root_; }

 private:
  static void Serve(SSL* ssl, const Stream& answer) {
    if (SSL_accept(ssl) != 1) return;
    // Outlives the single reads, since a frame may be spread over several of them.
    nolm::ryx::Parser parser;
    std::string buffer(65536, '\0');
    for (int size; (size = SSL_read(ssl, buffer.data(), static_cast<int>(buffer.size()))) > 0;) {
      parser.AddBuffer(std::string_view(buffer).substr(0, static_cast<std::size_t>(size)));
      std::string out;
      bool error;
      // One read may bring several frames; their answers gather in out and leave together. A false
      // answer ends the connection at once, and drops what out holds for the frames before it.
      while (const auto frame = parser.Parse(&error))
        if (!answer(ssl, *frame, &out)) return;
      // A broken frame also costs the good ones ahead of it their answers, as nothing is written
      // after an error.
      if (error || (!out.empty() && SSL_write(ssl, out.data(), static_cast<int>(out.size())) <= 0)) return;
    }
  }

  // Stands ahead of server_, whose initializer uses it: members are built in this order.
  const room_service::Identity root_ = room_service::MakeRoot();
  TlsServer server_;
};
