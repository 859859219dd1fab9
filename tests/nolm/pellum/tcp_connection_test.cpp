/*
 * Drives TCP connections with TLS against real servers on loopback. The fixture builds connections
 * through the configured factory and gives them two event loops, one for the session and one for
 * the network. Tests call a connection from tasks on the session loop, while Owner gathers the
 * callbacks into a string that the test's own thread waits for. Results that have no callback,
 * such as the connection profiles, come back through promises set on the session loop.
 */
#include "nolm/pellum/tcp_connection.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <future>

#include "nolm/base/deployment.h"
#include "nolm/pellum/over_pellum_config.h"
#include "tests/nolm/pellum/ip_stack.h"
#include "tests/nolm/pellum/tls_server.h"

namespace nolm::ryx {
namespace {

using std::chrono::seconds;

// Joins the callbacks into one string, so that a comparison covers their order and number as well.
// They arrive while the test waits on another thread, hence the mutex; sent is changed outside it
// and is atomic for that reason.
struct Owner : AbstractConnectionDelegate {
  void DidRecvOnConnection(const std::string&, std::string_view bytes,
                           const std::shared_ptr<TransferContext>& context) override {
    // Bytes count only if they come with a context, so a missing one shows up as missing text.
    if (context) Add(bytes);
  }
  void DidSendOnConnection(const std::string&, std::int64_t count) override { sent += count; }
  void ConnectedOnAbstractConnection(const std::string&) override { Add("<connected>"); }
  void ConnectFailedOnAbstractConnection(const std::string&, const base::ErrorResult& error) override {
    Add("<failed " + error.code + ">");
  }
  void DisconnectOnAbstractConnection(const std::string&) override { Add("<disconnected>"); }

  void Add(std::string_view event) {
    std::lock_guard lock(mutex);
    events += event;
    changed.notify_all();
  }
  /// Waits for these events, and gives what there was.
  std::string WaitFor(const std::string& expected) {
    std::unique_lock lock(mutex);
    // Waits for the length and not for the text. Wrong events therefore end the wait early and
    // show in the caller's comparison, and bytes that arrive in pieces are put together first.
    // After 30 seconds it gives whatever there is.
    changed.wait_for(lock, seconds(30), [&] { return events.size() >= expected.size(); });
    return std::exchange(events, {});
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::string events;
  std::atomic<std::int64_t> sent = 0;
};

class TcpConnectionTest : public testing::Test {
 protected:
  TcpConnectionTest() {
    // The deployment has to be in place before Setup; a test that changes it later calls Setup
    // again.
    Deploy("");
    NolmConfig::GetInstance()->AddConfigImplement(ConnectionPlugType::pellum_plugin,
                                                  std::make_shared<OverPellumConfig>());
    NolmConfig::GetInstance()->Setup();
    UseIpStack(3);
    session_loop_->Start();
    network_loop_->Start();
  }
  ~TcpConnectionTest() override {
    // Both loops stop before the configuration goes, since their tasks may still use it.
    session_loop_->Shutdown();
    network_loop_->Shutdown();
    NolmConfig::Destroy();
  }

  void Deploy(const std::string& verify_host) {
    base::Deployment deployment;
    deployment.roots = {root_.Pem()};
    deployment.tls_verify_host = verify_host;
    base::SetDeployment(deployment);
  }
  void ServeAt(std::uint16_t port) {
    // One site is reached by name and the other by address. The certificate of server_ lists both,
    // so either passes the check.
    Setting::Update([&](Setting& setting) {
      setting.longlink_server = {"tls://localhost:" + std::to_string(port)};
      setting.file_server = "tls://127.0.0.1:" + std::to_string(port);
    });
  }
  std::shared_ptr<AbstractConnection> Make(SiteType site = SiteType::MainSite) {
    return Setting::Get()->conn_factories.at(ConnectionPlugType::pellum_plugin)(session_loop_, network_loop_,
                                                                                site);
  }
  // Returns without waiting for the task. A task that captures locals by reference needs the test
  // to wait for its effect before they go out of scope.
  void OnSession(EventLoop::Task task) { session_loop_->AddTask(std::move(task)); }

  // Declared before the loops, so it is destroyed after them.
  Owner owner;
  const room_service::Identity root_ = room_service::MakeRoot();
  const room_service::Identity server_ = room_service::MakeServer(root_, "IP:127.0.0.1,DNS:localhost");
  const DispatchCenter session_{"session"}, network_{"network"};
  const std::shared_ptr<EventLoop> session_loop_ = std::make_shared<EventLoop>("session_loop", session_);
  const std::shared_ptr<EventLoop> network_loop_ = std::make_shared<EventLoop>("net_loop", network_);
};

TEST_F(TcpConnectionTest, TellsItsOwnerEachStepOnce) {
  TlsServer server(server_, [](SSL* ssl, int) {
    char buffer[100];
    if (SSL_accept(ssl) != 1) return;
    // Echoes until a message starts with "q". That one gets no answer: the function returns, which
    // closes the connection from the server's side.
    for (int size; (size = SSL_read(ssl, buffer, sizeof buffer)) > 0 && buffer[0] != 'q';)
      SSL_write(ssl, buffer, size);
  });
  ServeAt(server.port());
  for (const SiteType site : {SiteType::MainSite, SiteType::UploadSite}) {
    const auto connection = Make(site);
    const auto send = [&](const char* text) {
      OnSession([=] { EXPECT_EQ(connection->Send(text, nullptr), static_cast<int>(strlen(text))); });
    };
    OnSession([&, connection] {
      connection->set_delegate(&owner);
      // Before the connection is up, Send takes nothing and returns 0, and these bytes don't
      // appear in the count at the end either.
      EXPECT_EQ(connection->Send("too early", nullptr), 0);
      connection->Connect();
    });
    EXPECT_EQ(owner.WaitFor("<connected>"), "<connected>");
    send("hello");
    EXPECT_EQ(owner.WaitFor("hello"), "hello");
    send("quit");
    EXPECT_EQ(owner.WaitFor("<disconnected>"), "<disconnected>");

    OnSession([=] { connection->Connect(); });  // it can be used again
    EXPECT_EQ(owner.WaitFor("<connected>"), "<connected>");
    OnSession([=] { connection->Disconnect(); });
    EXPECT_EQ(owner.WaitFor("<disconnected>"), "<disconnected>");
    OnSession([=] { connection->Shutdown(); });
  }
  // "hello" and "quit" make 9 bytes for each of the two sites.
  EXPECT_EQ(owner.sent, 2 * 9);  // reported before the answers came
}

TEST_F(TcpConnectionTest, TellsWhichServersFailed) {
  TlsServer good(server_), impostor(room_service::MakeServer(root_, "DNS:other.test"));
  // Accepts the TCP connection and reads, but never answers the handshake, so the client stays
  // between connecting and connected.
  TlsServer silent(server_, [](SSL*, int socket) {
    char c;
    while (recv(socket, &c, 1, 0) > 0) {
    }
  });
  // The listener of the first case is a temporary that is closed when this declaration ends, so
  // its port refuses connections. The impostor's certificate comes from the trusted root but names
  // another host. The address in the profiles is left empty because the loop compares it with the
  // server's URL.
  const struct {
    std::uint16_t port;
    std::string event;
    std::vector<ConnectionProfile> profiles;
  } cases[] = {
      {pellum::comm::SocketAddress::Local(Listen(1)).port(),
       "<failed -3>",
       {{false, "kEctSocket", ECONNREFUSED, ""}}},
      {impostor.port(), "<failed -3>", {{false, "kEctTls", SSL_R_CERTIFICATE_VERIFY_FAILED, ""}}},
      {silent.port(), "<failed -3>", {}},  // this side ends it
      {good.port(), "<connected>", {{true, "", 0, ""}}},
  };
  for (const auto& each : cases) {
    const std::string server = "tls://localhost:" + std::to_string(each.port);
    const auto connection = Make();
    OnSession([&] {
      connection->set_delegate(&owner);
      connection->SetServerList({server});
      connection->Connect();
    });
    // No profile is expected where this side gives up. The pause lets the attempt get under way,
    // and Disconnect then reports a failure, not a disconnection, as there was no connection yet.
    if (each.profiles.empty()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      OnSession([&] { connection->Disconnect(); });
    }
    EXPECT_EQ(owner.WaitFor(each.event), each.event);
    std::promise<std::vector<ConnectionProfile>> answer;
    // Profiles are read on the session loop, like every other use of the connection here; the
    // promise carries them over.
    OnSession([&] { answer.set_value(connection->ConnectionProfiles()); });
    const auto profiles = answer.get_future().get();
    ASSERT_EQ(profiles.size(), each.profiles.size()) << each.port;
    if (profiles.empty()) continue;
    EXPECT_EQ(profiles[0].success, each.profiles[0].success);
    EXPECT_EQ(profiles[0].error_kind, each.profiles[0].error_kind);
    EXPECT_EQ(profiles[0].error_code, each.profiles[0].error_code);
    EXPECT_EQ(profiles[0].address, server);
  }
}

TEST_F(TcpConnectionTest, TriesIpv6WhereTheDeviceHasNothingElse) {
  for (const int stack : {0, 1, 2, 3}) {
    UseIpStack(stack);
    const auto connection = Make();
    OnSession([&] {
      connection->set_delegate(&owner);
      // Nothing is expected to listen on port 1, so the event is the same for each stack. Whether
      // the address was tried at all shows only in the number of profiles: one for stack 2, none
      // for the others.
      connection->SetServerList({"tls://[::1]:1"});
      connection->Connect();
    });
    EXPECT_EQ(owner.WaitFor("<failed -3>"), "<failed -3>");
    std::promise<std::size_t> tried;
    OnSession([&] { tried.set_value(connection->ConnectionProfiles().size()); });
    EXPECT_EQ(tried.get_future().get(), stack == 2 ? 1u : 0u) << stack;
  }
}

TEST_F(TcpConnectionTest, ServersListedByAddressProveTheDomain) {
  Deploy("*.service.test");
  NolmConfig::GetInstance()->Setup();
  for (const char* const name : {"DNS:a.service.test", "DNS:localhost,IP:127.0.0.1"}) {
    TlsServer server(room_service::MakeServer(root_, name));
    ServeAt(server.port());
    const auto connection = Make(SiteType::UploadSite);
    OnSession([&] {
      connection->set_delegate(&owner);
      connection->Connect();
    });
    const std::string expected = std::string(name) == "DNS:a.service.test" ? "<connected>" : "<failed -3>";
    EXPECT_EQ(owner.WaitFor(expected), expected);
  }
}

TEST_F(TcpConnectionTest, LetsTheServerWaitForTheSessionAndForWhoHoldsFrames) {
  std::atomic<std::size_t> written = 0;
  TlsServer server(server_, [&](SSL* ssl, int) {
    const std::vector<char> bytes(65536);
    if (SSL_accept(ssl) != 1) return;
    while (SSL_write(ssl, bytes.data(), static_cast<int>(bytes.size())) > 0) written += bytes.size();
  });
  ServeAt(server.port());
  const auto settled = [&] {  // how much it wrote until it had to wait
    // Two equal samples 200 ms apart mean that the server is stuck in SSL_write. Zero doesn't
    // count, since it may not have begun to write.
    for (std::size_t before = 0; before != written || before == 0;) {
      before = written;
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
    }
    return written.load();
  };
  constexpr std::size_t kBuffers = 20 << 20;  // what the sockets may hold, too
  const auto connection = Make();
  std::promise<void> go_on;
  std::promise<Credit> held;
  OnSession([&] {
    connection->set_delegate(&owner);
    connection->Connect();
  });
  // Has to come before the next task, which blocks the session loop until go_on is set.
  owner.WaitFor("<connected>");
  OnSession([&] {
    go_on.get_future().wait();
    connection->set_delegate(nullptr);  // what comes is of no interest
    // Taken in the same task that lets the session go on, so the credit is already held when the
    // loop turns to the bytes that have piled up.
    held.set_value(connection->Hold(2 << 20));
  });
  const std::size_t first = settled();
  EXPECT_LT(first, kBuffers);
  go_on.set_value();
  Credit frame = held.get_future().get();
  const std::size_t second = settled();
  // The session runs again, but the 2 MiB that are held keep the server from writing on freely.
  EXPECT_LT(second, first + kBuffers);
  // Giving up the credit must start the flow again. The loop below asks for 40 MiB more, twice
  // what the buffers are allowed, so filling buffers alone can't satisfy it.
  frame = nullptr;  // on any thread
  while (written < second + 2 * kBuffers) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

TEST_F(TcpConnectionTest, MayGoAtAnyMomentOnAnyThread) {
  TlsServer server(server_);
  ServeAt(server.port());
  // Queued so that both loops have their threads before these are counted.
  for (const auto& loop : {session_loop_, network_loop_}) loop->QueueTask([] {});  // their threads stay
  const auto threads = CountThreads() + 1;  // one waits for links that are still writing
  for (int i = 0; i < 200; ++i) {
    auto connection = Make();
    OnSession([this, connection] {
      connection->set_delegate(&owner);
      connection->Connect();
    });
    // The text isn't compared, because events of earlier rounds may still come in and end the
    // wait.
    if (i % 4 == 0) owner.WaitFor("<connected>");
    // Odd rounds wait from 50 microseconds up to about 10 ms, which spreads the drop over
    // different stages of connecting.
    if (i % 2) std::this_thread::sleep_for(std::chrono::microseconds(i * 50));
    // QueueTask gets a copy, and this one dies on the test's thread at the end of the round.
    // Together with the task that connects, this lets the last reference go on either loop or
    // here; when i % 3 is 2, no drop is queued at all.
    const auto drop = [connection = std::exchange(connection, nullptr)]() mutable { connection = nullptr; };
    switch (i % 3) {
      case 0:
        session_loop_->QueueTask(drop);
        break;
      case 1:
        network_loop_->QueueTask(drop);
        break;
    }
  }
  // The server keeps a thread for each open connection, so the count falls back only when the
  // dropped connections are really closed.
  EXPECT_TRUE(WaitForThreads(threads));
}

}  // namespace
}  // namespace nolm::ryx
