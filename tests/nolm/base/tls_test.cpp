// Who may answer a TLS connection.
#include "nolm/base/tls.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "tests/service/certificates.h"

namespace nolm::base {
namespace {

// Whether a client with these roots accepts a server that shows this identity.
bool Accepts(const std::vector<std::string>& roots, const room_service::Identity& server,
             const std::string& host) {
  int ends[2];
  // A connected pair of local sockets carries the handshake, so no port is needed.
  socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
  // Both sides block during the handshake, so the server needs a thread of its own.
  std::thread peer([&] {
    const auto context = room_service::ServerContext(server);
    const Ssl ssl(SSL_new(context.get()));
    SSL_set_fd(ssl.get(), ends[1]);
    SSL_accept(ssl.get());
    shutdown(ends[1], SHUT_WR);
  });
  const SslCtx context = MakeClientContext(roots);
  const Ssl ssl(SSL_new(context.get()));
  SSL_set_fd(ssl.get(), ends[0]);
  const bool accepted = ExpectPeer(ssl.get(), host) && SSL_connect(ssl.get()) == 1;
  // If ExpectPeer refuses the host, SSL_connect isn't called at all. The end of the stream then
  // releases the server from SSL_accept, without which the join would hang.
  shutdown(ends[0], SHUT_WR);
  peer.join();
  close(ends[0]);
  close(ends[1]);
  return accepted;
}

TEST(Tls, OnlyTheExpectedPeerIsAccepted) {
  const auto root = room_service::MakeRoot(), other = room_service::MakeRoot();
  const auto server = room_service::MakeServer(root, "IP:127.0.0.1,DNS:room.test,DNS:*.wild.test");
  // The first text holds no certificate and must not spoil the second, where the root comes after
  // another certificate.
  const std::vector<std::string> roots = {"no certificate", server.Pem() + root.Pem()};
  for (const char* const host : {"room.test", "127.0.0.1", "a.wild.test", "*.wild.test"})
    EXPECT_TRUE(Accepts(roots, server, host)) << host;
  // A wildcard stands for a single label: a.wild.test matches *.wild.test and a.b.wild.test
  // doesn't. An empty host is refused, not taken as any host.
  for (const char* const host : {"other.test", "127.0.0.2", "a.b.wild.test", "*.room.test", ""})
    EXPECT_FALSE(Accepts(roots, server, host)) << host;
  EXPECT_FALSE(Accepts({other.Pem()}, server, "room.test"));
  EXPECT_FALSE(Accepts({}, server, "room.test"));
  // The common name of these certificates.
  EXPECT_FALSE(Accepts(roots, room_service::MakeServer(root, "IP:127.0.0.1"), "Loopback service"));
  EXPECT_FALSE(Accepts(roots, room_service::MakeServer(root, "DNS:room.test", true), "room.test"));
}

}  // namespace
}  // namespace nolm::base
