#include "nolm/pellum/tcp_connection.h"

#include <gtest/gtest.h>

#include <condition_variable>

#include "nolm/base/deployment.h"
#include "nolm/pellum/over_pellum_config.h"
#include "tests/nolm/pellum/tls_server.h"

namespace nolm::ryx {
namespace {

using std::chrono::seconds;

struct Owner : AbstractConnectionDelegate {
  void DidRecvOnConnection(const std::string&, std::string_view bytes,
                           const std::shared_ptr<TransferContext>& context) override {
    if (context) Add(bytes);
  }
  void DidSendOnConnection(const std::string&, std::int64_t) override {}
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
    changed.wait_for(lock, seconds(30), [&] { return events.size() >= expected.size(); });
    return std::exchange(events, {});
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::string events;
};

class TcpConnectionTest : public testing::Test {
 protected:
  TcpConnectionTest() {
    base::Deployment deployment;
    deployment.roots = {root_.Pem()};
    base::SetDeployment(deployment);
    NolmConfig::GetInstance()->AddConfigImplement(ConnectionPlugType::pellum_plugin,
                                                  std::make_shared<OverPellumConfig>());
    NolmConfig::GetInstance()->Setup();
    session_loop_->Start();
    network_loop_->Start();
  }
  ~TcpConnectionTest() override {
    session_loop_->Shutdown();
    network_loop_->Shutdown();
    NolmConfig::Destroy();
  }

  void ServeAt(std::uint16_t port) {
    Setting::Update([&](Setting& setting) {
      setting.longlink_server = {"tls://localhost:" + std::to_string(port)};
      setting.file_server = "tls://127.0.0.1:" + std::to_string(port);
    });
  }
  std::shared_ptr<AbstractConnection> Make(SiteType site = SiteType::MainSite) {
    return Setting::Get()->conn_factories.at(ConnectionPlugType::pellum_plugin)(session_loop_, network_loop_,
                                                                                site);
  }
  void OnSession(EventLoop::Task task) { session_loop_->AddTask(std::move(task)); }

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
}

TEST_F(TcpConnectionTest, TellsWhichServersFailed) {
  ServeAt(pellum::comm::SocketAddress::Local(Listen(1)).port());
  const auto connection = Make();
  OnSession([&] {
    connection->set_delegate(&owner);
    connection->Connect();
  });
  EXPECT_EQ(owner.WaitFor("<failed -3>"), "<failed -3>");
  session_loop_->Shutdown();  // waits for it
  const auto profiles = connection->ConnectionProfiles();
  ASSERT_EQ(profiles.size(), 1u);
  EXPECT_FALSE(profiles[0].success);
  EXPECT_EQ(profiles[0].error_code, ECONNREFUSED);
  EXPECT_EQ(profiles[0].address, Setting::Get()->longlink_server[0]);
}

TEST_F(TcpConnectionTest, MayGoAtAnyMomentOnAnyThread) {
  TlsServer server(server_);
  ServeAt(server.port());
  for (const auto& loop : {session_loop_, network_loop_}) loop->QueueTask([] {});  // their threads stay
  const auto threads = Threads();
  for (int i = 0; i < 200; ++i) {
    auto connection = Make();
    OnSession([this, connection] {
      connection->set_delegate(&owner);
      connection->Connect();
    });
    if (i % 4 == 0) owner.WaitFor("<connected>");
    if (i % 2) std::this_thread::sleep_for(std::chrono::microseconds(i * 50));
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
  EXPECT_TRUE(WaitForThreads(threads));
}

}  // namespace
}  // namespace nolm::ryx
