/*
 * Tests TlsNode, the client's end of TLS, against an OpenSSL server without sockets. Both ends
 * only turn bytes into bytes: TlsNode appends what it wants to send to a string, and Server keeps
 * its side in memory BIOs. Talk carries the bytes back and forth, which also completes the
 * handshake. Clients of one test share setup_, through which sessions pass from one connection to
 * the next.
 */
#include "nolm/pellum/tls_node.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include "tests/service/certificates.h"

namespace pellum::comm {
namespace {

using Result = TlsNode::Result;
using room_service::MakeRoot;
using room_service::MakeServer;

/// The other end, in memory.
class Server {
 public:
  explicit Server(const room_service::Identity& identity) : context_(room_service::ServerContext(identity)) {
    // Zero lifts the upper limit to the newest version OpenSSL supports, so a lower version in a
    // handshake is the client's doing.
    SSL_CTX_set_max_proto_version(context_.get(), 0);
    Accept();
  }

  /// The next connection.
  void Accept() {
    // Only the SSL object is new. The context stays, and with it what the server needs to resume
    // earlier sessions.
    ssl_.reset(SSL_new(context_.get()));
    // The SSL object takes ownership of both BIOs: the first holds bytes from the client, the
    // second those for it.
    SSL_set_bio(ssl_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    SSL_set_accept_state(ssl_.get());
  }

  /// Takes in what the client sent, and answers what it says.
  std::string Read(std::string_view in) {
    BIO_write(SSL_get_rbio(ssl_.get()), in.data(), static_cast<int>(in.size()));
    std::string plain;
    char buffer[16384];
    // SSL_read also drives the handshake. Until that is done it yields no plain text, but leaves
    // the server's replies for Sent to collect.
    for (int size; (size = SSL_read(ssl_.get(), buffer, sizeof buffer)) > 0;) plain.append(buffer, size);
    // Running out of input ends the loop with an error or a retry. OpenSSL's error queue belongs
    // to the thread, which the client shares, so leftovers could be taken for its own.
    ERR_clear_error();
    return plain;
  }
  void Write(std::string_view plain) { SSL_write(ssl_.get(), plain.data(), static_cast<int>(plain.size())); }

  std::string Sent() {
    std::string sent(BIO_pending(SSL_get_wbio(ssl_.get())), '\0');
    if (!sent.empty()) BIO_read(SSL_get_wbio(ssl_.get()), sent.data(), static_cast<int>(sent.size()));
    return sent;
  }
  SSL* ssl() { return ssl_.get(); }

 private:
  nolm::base::SslCtx context_;
  nolm::base::Ssl ssl_;
};

/// Both ends talk until neither has anything to say. `received` is what the client heard.
Result Talk(TlsNode& client, Server& server, std::string* received = nullptr, std::size_t piece = 1 << 20) {
  // Writing nothing makes a new client begin its handshake. On an established one this merely
  // starts the loop, so the same function also delivers what the server has already written.
  std::string out;
  Result result = client.OnWrite({}, out);
  while (result == Result::kOk) {
    server.Read(std::exchange(out, {}));
    const std::string sent = server.Sent();
    if (sent.empty()) break;
    // Replies to several pieces gather in out and go to the server together in the next round.
    for (std::size_t at = 0; at < sent.size() && result == Result::kOk; at += piece) {
      std::string_view plain;
      result = client.OnRead(std::string_view(sent).substr(at, piece), out, plain);
      if (received) *received += plain;
    }
  }
  // After a failure out may still hold the client's last words, such as an alert, which the loop
  // no longer delivers.
  server.Read(out);
  return result;
}

class TlsNodeTest : public testing::Test {
 protected:
  const room_service::Identity root_ = MakeRoot();
  TlsSetup setup_{MakeTlsContext({root_.Pem()})};
};

TEST_F(TlsNodeTest, CarriesBytesHoweverTheyAreCut) {
  std::string text(1'000'000, 'x');
  // The bytes vary, so that lost or swapped parts of the text don't go unnoticed.
  for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(i * 31 >> 3);
  for (const std::size_t piece : {1, 7, 16384, 1 << 20}) {
    Server server(MakeServer(root_, "DNS:host.test"));
    TlsNode client(setup_, "host.test");
    ASSERT_EQ(Talk(client, server, nullptr, piece), Result::kOk);
    ASSERT_TRUE(client.established());

    std::string out, received;
    ASSERT_EQ(client.OnWrite(text, out), Result::kOk);
    // The server sends back what it has read. A million bytes need at least 62 TLS records, as one
    // carries at most 16,384.
    server.Write(server.Read(out));
    EXPECT_EQ(Talk(client, server, &received, piece), Result::kOk);
    // Compared as a bool, so a mismatch doesn't print a million bytes.
    EXPECT_EQ(received == text, true) << piece;

    std::string_view plain;
    out.clear();
    EXPECT_EQ(client.OnRead({}, out, plain), Result::kOk);
    EXPECT_TRUE(plain.empty() && out.empty());
  }
}

TEST_F(TlsNodeTest, SaysNothingToTheWrongPeer) {
  const auto other_root = MakeRoot();
  // For a host name, verify_host changes nothing: it neither spoils a matching certificate nor
  // rescues a wrong one. For an address it replaces the address as the name to prove. Its asterisk
  // stands for exactly one label, so a.service.test passes and a.b.service.test doesn't. An empty
  // host is refused.
  const struct {
    std::string host, names, verify_host;
    bool good;
    bool expired = false, unknown = false;
  } cases[] = {
      {"host.test", "DNS:host.test", "", true},
      {"host.test", "DNS:host.test", "*.other.test", true},
      {"host.test", "DNS:other.test", "", false},
      {"host.test", "DNS:other.test", "other.test", false},
      {"host.test", "DNS:host.test", "", false, true},
      {"host.test", "DNS:host.test", "", false, false, true},
      {"10.0.0.1", "IP:10.0.0.1", "", true},
      {"10.0.0.1", "IP:10.0.0.2,DNS:a.service.test", "", false},
      {"10.0.0.1", "DNS:a.service.test", "*.service.test", true},
      {"10.0.0.1", "DNS:*.service.test", "*.service.test", true},
      {"10.0.0.1", "DNS:a.b.service.test", "*.service.test", false},
      {"10.0.0.1", "DNS:service.test.evil.test", "*.service.test", false},
      {"", "DNS:host.test", "", false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.host + " " + each.names + " " + each.verify_host);
    setup_.verify_host = each.verify_host;
    Server server(MakeServer(each.unknown ? other_root : root_, each.names, each.expired));
    TlsNode client(setup_, each.host);
    EXPECT_EQ(Talk(client, server), each.good ? Result::kOk : Result::kFailed) << client.reason();
    EXPECT_EQ(client.established(), each.good);

    std::string out;
    // The result is ignored on purpose; what matters is that after a failed handshake nothing
    // readable reaches the server.
    client.OnWrite("secret", out);
    EXPECT_EQ(server.Read(out), each.good ? "secret" : "");
  }
  setup_.check_peer = false;  // whoever asks for it gets it
  Server anybody(MakeServer(other_root, "DNS:other.test"));
  TlsNode client(setup_, "host.test");
  EXPECT_EQ(Talk(client, anybody), Result::kOk);
  EXPECT_TRUE(client.established());
}

TEST_F(TlsNodeTest, GoesOnFromTheLastSession) {
  Server server(MakeServer(root_, "DNS:host.test,DNS:other.test,DNS:a.service.test"));
  // Each call is a new connection to the same server context, and the server's side tells whether
  // the handshake was a short one.
  const auto resumed = [&](const std::string& host) {
    server.Accept();
    TlsNode client(setup_, host);
    EXPECT_EQ(Talk(client, server), Result::kOk) << client.reason();
    return SSL_session_reused(server.ssl()) == 1;
  };
  EXPECT_FALSE(resumed("host.test"));
  EXPECT_TRUE(resumed("host.test"));
  // A resumed connection leaves a session behind as well, so the third one is short again.
  EXPECT_TRUE(resumed("host.test"));
  // The certificate covers this name too, but sessions are kept apart by host.
  EXPECT_FALSE(resumed("other.test"));

  setup_.verify_host = "*.service.test";
  EXPECT_FALSE(resumed("10.0.0.1"));
  EXPECT_TRUE(resumed("10.0.0.1"));
  setup_.verify_host = "host.test";  // which no handshake with that address has proven
  EXPECT_FALSE(resumed("10.0.0.1"));
  setup_.check_peer = false;
  // A session for this host exists from the checked connections above, yet it isn't used once
  // checking is off.
  EXPECT_FALSE(resumed("host.test"));
}

TEST_F(TlsNodeTest, ForgetsASessionThatAServerDoesntAnswer) {
  Server server(MakeServer(root_, "DNS:host.test"));
  // Sends a first message that nobody answers and returns its size, which grows when a session is
  // offered.
  const auto offered = [&] {
    TlsNode client(setup_, "host.test");
    std::string out;
    EXPECT_EQ(client.OnWrite({}, out), Result::kOk);
    return out.size();
  };
  const std::size_t without = offered();
  {
    TlsNode client(setup_, "host.test");
    ASSERT_EQ(Talk(client, server), Result::kOk);
  }
  // Offering a session uses it up. It is in the first of these messages; as no answer brings a new
  // one, the second is as short as before the handshake.
  EXPECT_GT(offered(), without);
  EXPECT_EQ(offered(), without);
}

TEST_F(TlsNodeTest, OffersOneVersionAndOneCurve) {
  Server server(MakeServer(root_, "DNS:host.test"));
  TlsNode client(setup_, "host.test");
  ASSERT_EQ(Talk(client, server), Result::kOk);
  EXPECT_EQ(SSL_version(server.ssl()), TLS1_2_VERSION);
  int group = 0;
  // On the server's side this tells which groups the client offered. With nullptr it only counts
  // them, and since group has room for one, the count must be checked before the list is fetched.
  ASSERT_EQ(SSL_get1_groups(server.ssl(), nullptr), 1);
  SSL_get1_groups(server.ssl(), &group);
  EXPECT_EQ(group, NID_X9_62_prime256v1);
}

TEST_F(TlsNodeTest, TellsAClosedConnectionFromABrokenOne) {
  for (const bool garbled : {false, true}) {
    Server server(MakeServer(root_, "DNS:host.test"));
    TlsNode client(setup_, "host.test");
    ASSERT_EQ(Talk(client, server), Result::kOk);

    server.Write("last words");
    SSL_shutdown(server.ssl());
    std::string sent = server.Sent(), out;
    // The last byte belongs to the closing alert, so the text before it can still be decrypted in
    // both cases.
    if (garbled) sent.back() ^= 1;
    std::string_view plain;
    EXPECT_EQ(client.OnRead(sent, out, plain), garbled ? Result::kFailed : Result::kClosed);
    EXPECT_EQ(plain, "last words");
    // Tells that the handshake was completed, and stays true after the connection has ended either
    // way.
    EXPECT_TRUE(client.established());
    EXPECT_EQ(client.reason().empty(), !garbled);
  }
}

}  // namespace
}  // namespace pellum::comm
