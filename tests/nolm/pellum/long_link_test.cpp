#include "nolm/pellum/long_link.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <condition_variable>
#include <cstring>
#include <optional>

#include "platform/network.h"
#include "tests/nolm/pellum/tls_server.h"
#include "tests/support/journal.h"
#include "tests/support/no_new_files.h"

namespace pellum::link {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

/// A link that writes down what it is told.
struct Client {
  Client(const room_service::Identity& root, std::vector<std::uint16_t> ports, LinkOptions options = {})
      : ports(std::move(ports)), link({comm::MakeTlsContext({root.Pem()})}, Callbacks(), options) {}

  LinkCallbacks Callbacks() {
    LinkCallbacks callbacks;
    callbacks.func_get_ip_items = [this](const auto&) {
      std::vector<IPPortItem> items;
      for (const auto port : ports) items.push_back({"raw", "127.0.0.1", ip, port, source});
      return items;
    };
    callbacks.func_on_response = [this](std::string_view bytes, const Credit& credit) {
      Change([&] {
        received += bytes;
        if (hold) held.push_back(credit);
        sent_before = sent;
      });
    };
    callbacks.func_on_send = [this](std::size_t bytes) { Change([&] { sent += bytes; }); };
    callbacks.func_send_progress = [this](std::uint32_t task_id, std::size_t bytes, std::size_t) {
      Change([&] { progress[task_id] = bytes; });
    };
    callbacks.func_network_report = [this](ErrCmdType type, int code, const IPPortItem&) {
      Change([&] { reports.emplace_back(type, code); });
    };
    callbacks.signal_link_status = [this](TLinkStatus status, const ConnectProfile& profile) {
      Change([&] {
        if (status == kTcpDisConnected || status == kTcpConnectFailed) ends.push_back(profile);
      });
      if (on_status) on_status(status);
    };
    callbacks.func_tls_state = [this](link_state state, std::uint64_t) {
      if (on_state) on_state(state);
      Change([&] { states.push_back(state); });
    };
    return callbacks;
  }

  template <class Do>
  void Change(Do change) {
    std::lock_guard lock(mutex);
    change();
    changed.notify_all();
  }
  template <class Condition>
  bool WaitFor(Condition condition) {
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, seconds(30), condition);
  }
  bool Establish() {
    link.MakeSureConnected();
    return WaitFor([&] { return !states.empty() && states.back() == link_state::state_established; });
  }
  /// Why the run ended.
  std::pair<int, int> End() {
    if (!WaitFor([&] { return !ends.empty(); })) return {};
    return {ends.back().disconn_errtype, ends.back().disconn_errcode};
  }

  const std::vector<std::uint16_t> ports;
  std::string ip = "127.0.0.1";
  IPSourceType source = kNullIP;
  std::mutex mutex;
  std::condition_variable changed;
  std::string received;
  std::vector<std::pair<int, int>> reports;
  std::vector<link_state> states;
  std::vector<ConnectProfile> ends;
  std::size_t sent = 0, sent_before = 0;  // in all, and before the last answer
  std::map<std::uint32_t, std::size_t> progress;
  bool hold = false;
  std::vector<Credit> held;
  std::function<void(TLinkStatus status)> on_status;
  std::function<void(link_state state)> on_state;
  LongLink link;
};

class LongLinkTest : public testing::Test {
 protected:
  const room_service::Identity root_ = room_service::MakeRoot();
  const room_service::Identity server_ = room_service::MakeServer(root_, "IP:127.0.0.1");
  using End = std::pair<int, int>;
};

TEST_F(LongLinkTest, CarriesEverythingBothWays) {
  TlsServer server(server_);
  Client client(root_, {server.port()});
  EXPECT_FALSE(client.link.Send("too early"));
  ASSERT_TRUE(client.Establish());
  const auto channel = client.link.channel_id();
  const ConnectProfile profile = client.link.Profile();
  EXPECT_EQ(client.link.ConnectStatus(), kTcpConnected);
  EXPECT_EQ(profile.ip_index, 0);
  EXPECT_EQ(profile.port, server.port());
  EXPECT_EQ(profile.local_ip, "127.0.0.1");

  std::string sent;
  for (int i = 0; i < 3000; ++i) {
    const std::string bytes(i, static_cast<char>(i));
    sent += bytes;
    ASSERT_TRUE(client.link.Send(bytes));
  }
  ASSERT_TRUE(client.WaitFor([&] { return client.received.size() >= sent.size(); }));
  EXPECT_EQ(client.received == sent, true);

  client.link.Disconnect();
  EXPECT_EQ(client.End(), (End{kEctUserClose, kCodeDisconnect}));
  EXPECT_TRUE(client.reports.empty());
  EXPECT_FALSE(client.link.Send("too late"));

  client.Change([&] { client.states.clear(); });
  ASSERT_TRUE(client.Establish());  // the next run
  EXPECT_NE(client.link.channel_id(), channel);
}

TEST_F(LongLinkTest, LogsOnceWhyItDoesntConnect) {
  Journal log;
  const auto factory = std::make_shared<nolm::base::NolmLoggerFactory>();
  factory->AddCustomAppender("test", [&](int, std::int64_t, const char* text, std::size_t size) {
    log.Add(std::string(text, size));
  });
  nolm::base::Properties properties;
  properties.Set("log4nolm.logger.root", "ERROR, test");
  properties.Set("log4nolm.appender.test.layout.ConversionPattern", "%m");
  factory->Init(properties);
  nolm::base::LoggerFactory::SetInstance(factory);
  TlsServer server(room_service::MakeServer(root_, "DNS:other.test"));
  for (int i = 0; i < 2; ++i) {
    Client client(root_, {server.port()});
    client.link.MakeSureConnected();
    EXPECT_EQ(client.End().first, kEctTls);
  }
  nolm::base::LoggerFactory::SetInstance(nullptr);
  const auto line =
      nolm::base::Concat("| [Pellum]:long link not connected, host=127.0.0.1, port=", server.port(),
                         ", reason: Fail to handshake. certificate verify failed, IP address mismatch");
  EXPECT_EQ(log.Lines(), std::vector{line});
}

TEST_F(LongLinkTest, LetsTheServerWaitForASlowReader) {
  constexpr std::size_t kAll = 16 << 20;
  TlsServer server(server_, [](SSL* ssl, int) {
    const std::vector<char> bytes(65536);
    if (SSL_accept(ssl) != 1) return;
    for (std::size_t sent = 0; sent < kAll; sent += bytes.size())
      if (SSL_write(ssl, bytes.data(), static_cast<int>(bytes.size())) <= 0) return;
    char end;
    SSL_read(ssl, &end, 1);
  });
  Client client(root_, {server.port()});
  client.hold = true;
  ASSERT_TRUE(client.Establish());
  for (std::size_t taken = 0; taken < kAll;) {
    ASSERT_TRUE(client.WaitFor([&] { return client.received.size() - taken > 1 << 20; }));
    std::this_thread::sleep_for(milliseconds(20));
    std::vector<Credit> held;
    client.Change([&] {
      EXPECT_LE(client.received.size() - taken, (1 << 20) + 100'000u);
      taken = client.received.size();
      client.hold = taken < kAll / 4;
      held.swap(client.held);
    });
    held.clear();
    if (!client.hold) break;
  }
  EXPECT_TRUE(client.WaitFor([&] { return client.received.size() == kAll; }));
}

TEST_F(LongLinkTest, HearsThePeerDuringAnUpload) {
  constexpr std::size_t kAll = 64 << 20;
  TlsServer server(server_, [](SSL* ssl, int) {
    std::vector<char> buffer(65536);
    if (SSL_accept(ssl) != 1 || SSL_read(ssl, buffer.data(), 1) != 1 || SSL_write(ssl, "!", 1) != 1) return;
    while (SSL_read(ssl, buffer.data(), static_cast<int>(buffer.size())) > 0) {
    }
  });
  Client client(root_, {server.port()});
  ASSERT_TRUE(client.Establish());
  client.link.Send(std::string(kAll, 'x'));
  ASSERT_TRUE(client.WaitFor([&] { return client.received == "!"; }));
  EXPECT_LT(client.sent_before, kAll / 4);  // the sockets hold some of it
  EXPECT_TRUE(client.WaitFor([&] { return client.sent == kAll; }));
}

TEST_F(LongLinkTest, CountsOnlyWhatItWasGiven) {
  TlsServer server(server_, [](SSL* ssl, int socket) {
    SSL_set_max_proto_version(ssl, TLS1_2_VERSION);
    std::vector<char> bytes(65536);
    if (SSL_accept(ssl) != 1 || SSL_read(ssl, bytes.data(), 1000) <= 0) return;
    SSL_renegotiate(ssl);  // which the link refuses, in the middle of its upload
    SSL_do_handshake(ssl);
    while (recv(socket, bytes.data(), bytes.size(), 0) > 0) {
    }
  });
  constexpr std::size_t kAll = 20'000'000;
  Client client(root_, {server.port()});
  ASSERT_TRUE(client.Establish());
  client.link.Send(std::string(kAll, 'x'));
  EXPECT_TRUE(client.WaitFor([&] { return client.sent >= kAll; }));
  client.link.Disconnect();
  client.End();
  EXPECT_EQ(client.sent, kAll);
}

TEST_F(LongLinkTest, WritesWhatIsLeftWhenItIsEnded) {
  std::mutex mutex;
  std::condition_variable changed;
  std::string ends;
  TlsServer server(server_, [&](SSL* ssl, int) {
    std::vector<char> buffer(65536);
    std::size_t all = 0;
    if (SSL_accept(ssl) != 1) return;
    SSL_write(ssl, "unread", 6);
    for (int size; (size = SSL_read(ssl, buffer.data(), static_cast<int>(buffer.size()))) > 0;) all += size;
    std::lock_guard lock(mutex);
    ends += std::to_string(all) + (SSL_get_shutdown(ssl) & SSL_RECEIVED_SHUTDOWN ? " closed;" : " broken;");
    changed.notify_all();
  });
  LinkOptions options;
  options.linger = seconds(30);  // for machines that are busy with other tests
  std::string expected;
  for (int i = 0; i < 20; ++i) {
    Client client(root_, {server.port()}, options);
    ASSERT_TRUE(client.Establish());
    client.link.Send(std::string(3'000'000, 'x'));
    client.link.Disconnect();
    EXPECT_FALSE(client.link.Send("too late"));
    EXPECT_EQ(client.End(), (End{kEctUserClose, kCodeDisconnect}));
    expected += "3000000 closed;";
  }
  std::unique_lock lock(mutex);
  changed.wait_for(lock, seconds(30), [&] { return ends.size() >= expected.size(); });
  EXPECT_EQ(ends, expected);
}

TEST_F(LongLinkTest, WaitsForNoDeafPeer) {
  std::atomic<bool> over = false;
  TlsServer server(server_, [&](SSL* ssl, int) {
    if (SSL_accept(ssl) == 1)
      while (!over) std::this_thread::sleep_for(milliseconds(1));
  });
  LinkOptions options;
  options.linger = milliseconds(50);
  Client client(root_, {server.port()}, options);
  ASSERT_TRUE(client.Establish());
  client.link.Send(std::string(50'000'000, 'x'));
  client.link.Disconnect();
  EXPECT_EQ(client.End(), (End{kEctUserClose, kCodeDisconnect}));
  EXPECT_LT(client.sent, 1u << 20) << "what waits in the system counts as sent";
  over = true;
}

TEST_F(LongLinkTest, BeginsTheNextRunWhereTheLastOneEnds) {
  TlsServer server(server_, [](SSL* ssl, int) {
    char byte;
    if (SSL_accept(ssl) != 1) return;
    SSL_write(ssl, SSL_session_reused(ssl) ? "r" : "n", 1);
    SSL_read(ssl, &byte, 1);
  });
  Client client(root_, {server.port()});
  client.on_status = [&](TLinkStatus status) {
    if (status == kTcpDisConnected && client.ends.size() == 1) client.link.MakeSureConnected();
  };
  const auto hears = [&](std::string_view all) {
    return client.WaitFor([&] { return client.received == all; });
  };
  client.link.MakeSureConnected();
  ASSERT_TRUE(hears("n"));
  client.link.Disconnect();
  ASSERT_TRUE(hears("nr"));  // from the callback, and without a whole handshake

  client.link.Disconnect();
  client.link.MakeSureConnected();  // while it still ends
  EXPECT_TRUE(hears("nrr"));
  EXPECT_TRUE(client.WaitFor([&] { return client.ends.size() == 2; }));
}

TEST_F(LongLinkTest, LeavesNoEndedThreadWhenTheProcessEnds) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_without_a_server = [this] {
    auto& client = *new Client(root_, {1});  // nobody listens there
    client.link.MakeSureConnected();
    client.End();
    std::exit(0);
  };
  EXPECT_EXIT(exit_without_a_server(), testing::ExitedWithCode(0), "");
}

TEST_F(LongLinkTest, ConnectsThoughItWasMadeWithoutFileDescriptors) {
  TlsServer server(server_, [](SSL* ssl, int) { SSL_accept(ssl); });
  std::optional<Client> client;
  {
    const NoNewFiles none;
    client.emplace(root_, std::vector{server.port()});
    client->link.MakeSureConnected();
    EXPECT_NE(client->End(), End());
  }
  EXPECT_TRUE(client->Establish());
}

TEST_F(LongLinkTest, TellsHowARunEnded) {
  const auto established_then = [](auto what) {
    return [what](SSL* ssl, int socket) {
      char byte;
      if (SSL_accept(ssl) == 1 && SSL_read(ssl, &byte, 1) == 1) what(ssl, socket);
    };
  };
  const struct {
    const char* name;
    TlsServer::Serve serve;
    End end;
    std::vector<link_state> states;
  } cases[] = {
      {"silent",
       [](SSL*, int socket) {
         char c;
         while (recv(socket, &c, 1, 0) > 0) {
         }
       },
       {kEctTls, 60},
       {link_state::state_handshaking}},
      {"closed by TCP",
       established_then([](SSL*, int) {}),
       {kEctSocket, kCodeRemoteClosed},
       {link_state::state_handshaking, link_state::state_established}},
      {"closed by TLS",
       established_then([](SSL* ssl, int socket) {
         SSL_shutdown(ssl);
         char c;
         while (recv(socket, &c, 1, 0) > 0) {
         }
       }),
       {kEctSocket, kCodeRemoteClosed},
       {link_state::state_handshaking, link_state::state_established, link_state::state_broken}},
      {"garbled",
       established_then([](SSL*, int socket) {
         const char record[] = "\x17\x03\x03\x00\x20 this was never sealed by anyone.";
         send(socket, record, sizeof record, MSG_NOSIGNAL);
         char c;
         while (recv(socket, &c, 1, 0) > 0) {
         }
       }),
       {kEctTls, 0},
       {link_state::state_handshaking, link_state::state_established, link_state::state_broken}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    TlsServer server(server_, each.serve);
    LinkOptions options;
    if (each.states.size() == 1) options.handshake = milliseconds(100);
    Client client(root_, {server.port()}, options);
    client.link.MakeSureConnected();
    if (each.states.size() > 1) {
      ASSERT_TRUE(client.Establish());
      client.link.Send("x");
    }
    const End end = client.End();
    EXPECT_EQ(end.first, each.end.first);
    EXPECT_TRUE(end.second == each.end.second || each.end.second == 0) << end.second;
    EXPECT_EQ(client.states, each.states);
    EXPECT_EQ(client.reports, std::vector{end});
  }
}

TEST_F(LongLinkTest, GivesUpWithoutAnAddressThatAnswers) {
  Client nowhere(root_, {});
  nowhere.link.MakeSureConnected();
  EXPECT_EQ(nowhere.End(), (End{kEctNoAddress, kCodeNoAddress}));
  EXPECT_TRUE(nowhere.reports.empty());

  const std::uint16_t refusing = comm::SocketAddress::Local(Listen(1)).port();
  Client refused(root_, {refusing});
  refused.link.MakeSureConnected();
  EXPECT_EQ(refused.End(), (End{kEctSocket, ECONNREFUSED}));
  EXPECT_EQ(refused.reports, (std::vector{End{kEctSocket, ECONNREFUSED}}));
}

/// Lets "user" with the password "word" through to where it asks for, as the proxy protocols have it.
void ServeProxy(int client) {
  const auto read = [&](std::size_t size) {
    std::string bytes(size, '\0');
    return recv(client, bytes.data(), size, MSG_WAITALL) == static_cast<ssize_t>(size) ? bytes : "";
  };
  const auto answer = [&](std::string_view bytes) { send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL); };
  using namespace std::string_literals;

  comm::SocketAddress target;
  std::string granted;
  const std::string first = read(1);
  if (first == "\5") {
    if (read(2) != "\1\2") return;
    answer("\5\2");
    if (read(11) != "\1\4user\4word") return answer("\1\1");
    answer("\1\0"s);
    const std::string request = read(10);
    if (!request.starts_with("\5\1\0\1\177\0\0\1"s)) return;
    target = {"127.0.0.1", static_cast<std::uint16_t>((request[8] & 255) << 8 | (request[9] & 255))};
    granted = "\5\0\0\3\4name\1\2"s;
  } else {
    std::string request = first;
    while (!request.ends_with("\r\n\r\n")) {
      const std::string next = read(1);
      if (next.empty()) return;
      request += next;
    }
    if (request.find("\r\nProxy-Authorization: Basic dXNlcjp3b3Jk\r\n") == request.npos)
      return answer("HTTP/1.1 407 No\r\n\r\n");
    target = {"127.0.0.1", static_cast<std::uint16_t>(atoi(request.c_str() + strlen("CONNECT 127.0.0.1:")))};
    granted = "HTTP/1.1 200 Fine\r\nVia: me\r\n\r\n";
  }
  const comm::Socket server(socket(AF_INET, SOCK_STREAM, 0));
  if (connect(server.fd(), target.get(), target.size()) != 0) return;
  answer(granted);
  const auto pass_on = [](int from, int to) {
    char buffer[4096];
    for (ssize_t size; (size = recv(from, buffer, sizeof buffer, 0)) > 0;)
      send(to, buffer, size, MSG_NOSIGNAL);
    shutdown(to, SHUT_RDWR);
  };
  std::thread back(pass_on, server.fd(), client);
  pass_on(client, server.fd());
  back.join();
}

TEST_F(LongLinkTest, GoesThroughTheNetworksProxy) {
  TlsServer server(server_);
  TlsServer proxy(server_, [](SSL*, int socket) { ServeProxy(socket); });
  TlsServer silent(server_, [](SSL*, int socket) {
    char c;
    while (recv(socket, &c, 1, 0) > 0) {
    }
  });
  platform::Network network{.kind = platform::NetworkKind::kWifi};
  platform::SetNetworkSource([&] { return network; });
  for (const auto type : {platform::Proxy::kHttpTunnel, platform::Proxy::kSocks5}) {
    network.proxy = {type, "localhost", proxy.port(), "user", "word"};
    Client client(root_, {server.port()});
    ASSERT_TRUE(client.Establish());
    EXPECT_EQ(client.link.Profile().ip_type, kProxyIP);
    client.link.Send("hello");
    EXPECT_TRUE(client.WaitFor([&] { return client.received == "hello"; }));

    Client unresolved(root_, {server.port()});
    unresolved.ip = "";  // only the proxy knows the host
    EXPECT_TRUE(unresolved.Establish());

    network.proxy.password = "nope";
    Client refused(root_, {server.port(), server.port()});
    refused.link.MakeSureConnected();
    EXPECT_EQ(refused.End(), (End{kEctSocket, ECONNREFUSED}));
    EXPECT_EQ(refused.reports.size(), 2u);

    Client direct(root_, {server.port()});
    direct.source = kDebugIP;
    EXPECT_TRUE(direct.Establish());
    EXPECT_EQ(direct.link.Profile().ip_type, kDebugIP);

    network.proxy.host = "127.0.0.1";  // a name might take longer than this link waits
    network.proxy.port = silent.port();
    LinkOptions options;
    options.connect.timeout = milliseconds(50);
    Client slow(root_, {server.port()}, options);
    slow.link.MakeSureConnected();
    EXPECT_EQ(slow.End(), (End{kEctSocket, comm::kTimeoutError}));
  }

  network.proxy.host = "";  // nobody knows where it is
  Client without(root_, {server.port()});
  EXPECT_TRUE(without.Establish());
  Client unresolved(root_, {server.port()});
  unresolved.ip = "";
  unresolved.link.MakeSureConnected();
  EXPECT_EQ(unresolved.End(), (End{kEctNoAddress, kCodeNoAddress}));
  platform::SetNetworkSource(nullptr);
}

TEST_F(LongLinkTest, KeepsItselfAlive) {
  TlsServer server(server_);
  LinkOptions options;
  std::vector<std::string> asked;
  Noop& noop = options.noop;
  noop.func_identify_request = [&](std::string* request, std::string* expected) {
    *request = *expected = "who" + std::to_string(asked.size());
    return IdentifyMode::kNow;
  };
  noop.func_identify_response = [&](std::string_view received, const std::string& expected) {
    if (received != expected) return std::optional<bool>();
    asked.emplace_back(received);
    return std::optional(asked.size() == 2);  // the first isn't accepted
  };
  noop.func_request = [] { return "noop"; };
  noop.func_is_response = [&](std::string_view received) {
    if (received != "noop") return false;
    asked.emplace_back(received);
    return asked.size() < 4;  // the last is missed
  };
  noop.interval = milliseconds(20);
  noop.timeout = milliseconds(300);
  Client client(root_, {server.port()}, options);
  client.link.MakeSureConnected();
  EXPECT_EQ(client.End(), (End{kEctSocket, kCodeIdle}));
  EXPECT_EQ(asked, (std::vector<std::string>{"who0", "who1", "noop", "noop"}));
  EXPECT_EQ(client.received, "noop");  // it took none for an answer
  const auto& profiles = client.ends[0].noop_profiles;
  ASSERT_EQ(profiles.size(), 4u);
  EXPECT_TRUE(profiles[2].success);
  EXPECT_FALSE(profiles[3].success);
}

TEST_F(LongLinkTest, GivesUpNoPeerThatItDoesNotRead) {
  TlsServer server(server_);
  LinkOptions options;
  options.max_untaken = 10;
  options.noop.func_request = [] { return "noop"; };
  options.noop.func_is_response = [](std::string_view received) { return received == "noop"; };
  options.noop.interval = milliseconds(10);
  options.noop.timeout = milliseconds(500);
  Client client(root_, {server.port()}, options);
  client.hold = true;
  ASSERT_TRUE(client.Establish());
  client.link.Send("more than it may hold");
  ASSERT_TRUE(client.WaitFor([&] { return !client.held.empty(); }));
  EXPECT_FALSE(client.link.IsReading());
  std::this_thread::sleep_for(2 * options.noop.timeout);
  EXPECT_EQ(client.link.ConnectStatus(), kTcpConnected);
  std::vector<Credit> held;
  client.Change([&] {
    held.swap(client.held);
    client.hold = false;
  });
  held.clear();
  client.link.Send("!");
  // A "noop" may come in one piece with it.
  EXPECT_TRUE(client.WaitFor([&] { return client.received.find('!') != std::string::npos; }));
}

TEST_F(LongLinkTest, TellsWhatBecomesOfEachTask) {
  std::atomic<bool> over = false;
  TlsServer server(server_, [&](SSL* ssl, int) {
    char bytes[10];
    if (SSL_accept(ssl) != 1 || SSL_read(ssl, bytes, sizeof bytes) != sizeof bytes) return;
    while (!over) std::this_thread::sleep_for(milliseconds(1));
  });
  Journal journal;
  std::atomic<std::size_t> out = 0, in = 0;
  const auto note = [&journal](std::uint32_t task_id, const std::string& what) {
    journal.Add(std::string(1, static_cast<char>(task_id)) + what);
  };
  LinkOptions options;
  options.hooks.ReportConnectSucceedProfile = [&](const auto&) { journal.Add("connected"); };
  options.hooks.ReportEndConnectProfile = [&](const ConnectProfile& profile) {
    for (const FailedTask& task : profile.failed_tasks)
      note(task.taskid, task.sent > 0 && task.sent < task.send_length ? " cut off" : "");
    journal.Add("over");
  };
  options.hooks.ReportTaskProfile = [&](const TaskProfile& profile) {
    note(profile.task.taskid, profile.transfer_profile.error_type == kEctNone ? " left" : " lost");
  };
  options.hooks.LinkSceneReport = [&](const LinkSceneProfile& profile) {
    if (profile.scene == LinkScene::kEnded) journal.Add("ended");
  };
  options.hooks.OnNetworkDataChange = [&](std::size_t sent, std::size_t received) {
    out += sent;
    in += received;
  };
  Client client(root_, {server.port()}, options);
  client.on_state = [&](link_state state) {
    if (state != link_state::state_established) return;
    client.link.Send("first", {.taskid = 'a'});  // it leaves after this callback
    client.link.Send("second", {.taskid = 'b'});
    client.link.Send("third", {.taskid = 'c'});
    EXPECT_TRUE(client.link.Stop('b'));
    EXPECT_FALSE(client.link.Stop('b'));
  };
  ASSERT_TRUE(client.Establish());
  ASSERT_TRUE(client.WaitFor([&] { return client.progress['c'] == 5; }));
  client.link.Send(std::string(50'000'000, 'x'), {.taskid = 'd'});
  ASSERT_TRUE(client.WaitFor([&] { return client.progress['d'] > 0; }));
  EXPECT_FALSE(client.link.Stop('d'));
  over = true;
  EXPECT_TRUE(journal.WaitFor("over"));
  EXPECT_EQ(journal.Lines(), (std::vector<std::string>{"connected", "a left", "c left", "ended", "d lost",
                                                       "d cut off", "over"}));
  EXPECT_GT(out, client.progress['d']);
  EXPECT_GT(in, 0u);
}

TEST_F(LongLinkTest, TellsOfASlowAnswer) {
  TlsServer server(server_, [](SSL* ssl, int) {
    char byte;
    if (SSL_accept(ssl) != 1) return;
    while (SSL_read(ssl, &byte, 1) == 1) {
      if (byte == '!') SSL_write(ssl, &byte, 1);
    }
  });
  Journal journal;
  LinkOptions options;
  options.slow_answer = milliseconds(100);
  options.hooks.LinkSceneReport = [&](const LinkSceneProfile& profile) {
    if (profile.scene == LinkScene::kSlow) journal.Add("slow");
  };
  Client client(root_, {server.port()}, options);
  ASSERT_TRUE(client.Establish());
  client.link.Send("a", {.send_only = true});
  std::this_thread::sleep_for(milliseconds(300));
  journal.Add("asked");
  client.link.Send("b");
  EXPECT_TRUE(journal.WaitFor("slow"));
  EXPECT_EQ(journal.Lines().front(), "asked");

  client.link.Send("!", {.send_only = true});
  ASSERT_TRUE(client.WaitFor([&] { return client.received == "!"; }));
  const std::size_t heard = journal.Lines().size();
  std::this_thread::sleep_for(milliseconds(300));
  EXPECT_EQ(journal.Lines().size(), heard);
}

TEST_F(LongLinkTest, EndsWhenItHasNothingToSay) {
  TlsServer server(server_);
  LinkOptions options;
  options.idle = milliseconds(200);
  Client client(root_, {server.port()}, options);
  client.link.MakeSureConnected();
  EXPECT_EQ(client.End(), (End{kEctIdleClose, kCodeIdle}));
}

TEST_F(LongLinkTest, MayBeDroppedByItsOwnCallback) {
  TlsServer server(server_);
  const auto threads = CountThreads();
  for (int i = 0; i < 20; ++i) {
    auto held = std::make_shared<std::shared_ptr<LongLink>>();
    std::atomic<bool> gone = false;
    LinkCallbacks callbacks;
    callbacks.func_get_ip_items = [&](const auto&) {
      return std::vector<IPPortItem>{{"", "127.0.0.1", "127.0.0.1", server.port()}};
    };
    callbacks.func_on_response = [held, &gone](std::string_view, const auto&) {
      while (held->use_count() > 1) std::this_thread::yield();
      held->reset();
      gone = true;
    };
    callbacks.func_network_report = [](auto...) {};
    callbacks.signal_link_status = [](auto...) {};
    callbacks.func_tls_state = [held](link_state state, std::uint64_t) {
      if (state == link_state::state_established) (*held)->Send("x");
    };
    auto link =
        std::make_shared<LongLink>(comm::TlsSetup{comm::MakeTlsContext({root_.Pem()})}, std::move(callbacks));
    *held = link;
    link->MakeSureConnected();
    link = nullptr;
    while (!gone) std::this_thread::yield();
  }
  EXPECT_TRUE(WaitForThreads(threads));  // each link's own ends behind it
}

/// Makes a network of the process's own, which ends with it.
std::string EnterOwnNetwork() {
  const auto write_file = [](const char* path, const std::string& text) {
    const comm::Socket file(open(path, O_WRONLY | O_CLOEXEC));
    return file && write(file.fd(), text.data(), text.size()) == static_cast<ssize_t>(text.size());
  };
  const unsigned user = getuid(), group = getgid();
  if (unshare(CLONE_NEWNET) != 0) {
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return std::string("no namespace: ") + strerror(errno);
    write_file("/proc/self/setgroups", "deny");
    write_file("/proc/self/uid_map", "0 " + std::to_string(user) + " 1");
    write_file("/proc/self/gid_map", "0 " + std::to_string(group) + " 1");
  }
  const comm::Socket any(socket(AF_INET, SOCK_DGRAM, 0));
  ifreq loopback{};
  strcpy(loopback.ifr_name, "lo");
  loopback.ifr_flags = IFF_UP;
  if (ioctl(any.fd(), SIOCSIFFLAGS, &loopback) != 0) return std::string("no loopback: ") + strerror(errno);
  if (!write_file("/proc/sys/net/ipv4/tcp_retries2", "3"))
    return std::string("no setting: ") + strerror(errno);
  return {};
}

TEST_F(LongLinkTest, NoticesThatNothingArrivesAnyMore) {
  if (const std::string reason = EnterOwnNetwork(); !reason.empty()) GTEST_SKIP() << reason;
  TlsServer server(server_, [](SSL* ssl, int socket) {
    char byte;
    if (SSL_accept(ssl) != 1 || SSL_read(ssl, &byte, 1) != 1) return;
    sock_filter drop_all = BPF_STMT(BPF_RET | BPF_K, 0);
    const sock_fprog filter{1, &drop_all};
    setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
    while (SSL_read(ssl, &byte, 1) == 1) {
    }
  });
  Client client(root_, {server.port()});
  ASSERT_TRUE(client.Establish());
  while (client.link.Send(std::string(10000, 'x'))) std::this_thread::sleep_for(milliseconds(20));
  EXPECT_EQ(client.End(), (End{kEctSocket, 60}));
}

}  // namespace
}  // namespace pellum::link
