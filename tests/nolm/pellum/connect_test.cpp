#include "nolm/pellum/connect.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "nolm/pellum/local_network.h"
#include "platform/network.h"
#include "tests/nolm/pellum/tls_server.h"
#include "tests/support/no_new_files.h"
#include "tests/support/no_new_threads.h"

namespace pellum::comm {
namespace {

using std::chrono::milliseconds;
using Reports = std::vector<std::pair<std::size_t, int>>;

SocketAddress AddressOf(const Socket& listener) {
  return {"127.0.0.1", SocketAddress::Local(listener).port()};
}

/// Answers no further connection: its queue is full.
struct BlackHole {
  BlackHole() {
    for (auto& socket : filling) {
      socket = Socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0));
      connect(socket.fd(), address.get(), address.size());
    }
  }
  Socket listener = Listen(0);
  SocketAddress address = AddressOf(listener);
  Socket filling[4];
};

class ConnectTest : public testing::Test {
 protected:
  ConnectResult Run(const std::vector<SocketAddress>& addresses, ConnectPace pace) {
    return Connect(addresses, pace, breaker_,
                   [this](std::size_t index, int error) { reports_.emplace_back(index, error); });
  }

  const Socket good_ = Listen(64);
  const SocketAddress refusing_ = AddressOf(Listen(1));  // closed again
  const SocketBreaker breaker_;
  Reports reports_;
};

TEST_F(ConnectTest, TakesTheFirstToAnswer) {
  const BlackHole hole;
  const ConnectResult result = Run({hole.address, AddressOf(good_), refusing_},
                                   {.timeout = milliseconds(10000), .interval = milliseconds(300)});
  EXPECT_TRUE(result.socket);
  EXPECT_EQ(result.index, 1);
  EXPECT_EQ(result.tried, 2);
  EXPECT_GE(result.cost, milliseconds(300));
  EXPECT_EQ(reports_, (Reports{{0, kTimeoutError}}));
}

TEST_F(ConnectTest, ReportsEachFailureOnce) {
  const BlackHole hole;
  const ConnectPace pace{.timeout = milliseconds(100), .interval = milliseconds(10)};
  EXPECT_EQ(Run({refusing_}, pace).error, ECONNREFUSED);
  EXPECT_EQ(Run({hole.address}, pace).error, kTimeoutError);
  EXPECT_EQ(reports_, (Reports{{0, ECONNREFUSED}, {0, kTimeoutError}}));
  EXPECT_EQ(Run({}, pace).index, -1);
}

TEST_F(ConnectTest, WaitsForNoAddressThatRefuses) {
  std::vector<SocketAddress> addresses(39, refusing_);
  addresses.push_back(AddressOf(good_));
  const auto result = Run(addresses, {});
  EXPECT_EQ(result.index, 39);
  EXPECT_EQ(result.error, 0);
  EXPECT_EQ(reports_.size(), 39u);
  EXPECT_LT(result.cost, ConnectPace().interval);
}

TEST_F(ConnectTest, BreaksOffAtOnce) {
  const BlackHole hole;
  auto fastest = Clock::duration::max();  // a loaded machine may be late, but not always
  for (int i = 0; i < 10; ++i) {
    breaker_.Clear();
    Clock::time_point broken;
    std::thread other([&] {
      std::this_thread::sleep_for(milliseconds(5));
      broken = Clock::now();
      breaker_.Break();
    });
    const auto result = Run({hole.address, hole.address}, {});
    const auto end = Clock::now();
    other.join();
    fastest = std::min(fastest, end - broken);
    EXPECT_FALSE(result.socket);
    EXPECT_EQ(result.error, 0);
  }
  EXPECT_LT(fastest, milliseconds(50));
  EXPECT_TRUE(reports_.empty());
}

TEST(SocketBreakerTest, EndsEveryWaitWhenItCouldNotBeMade) {
  const NoNewFiles none;
  EXPECT_TRUE(SocketBreaker().broken());
}

TEST(GetHostByNameTest, FindsNamesAndTakesAddresses) {
  const SocketBreaker breaker;
  const auto find = [&](const char* host, bool ipv6) {
    return GetHostByName(host, milliseconds(10000), breaker, ipv6);
  };
  using Ips = std::vector<std::string>;
  EXPECT_EQ(find("localhost", false), Ips{"127.0.0.1"});
  EXPECT_EQ(find("127.0.0.2", false), Ips{"127.0.0.2"});
  EXPECT_EQ(find("::1", true), Ips{"::1"});
  EXPECT_EQ(find("::1", false), Ips());
  EXPECT_EQ(find("", true), Ips());
  const NoNewThreads none;
  EXPECT_EQ(find("localhost", true), Ips());
}

TEST(GetHostByNameTest, LeavesLateAnswersBehind) {
  const SocketBreaker open, broken;
  broken.Break();
  std::thread([] {}).join();  // with the first one ThreadSanitizer starts a thread of its own
  const auto before = CountThreads();
  for (int i = 0; i < 20; ++i) {
    GetHostByName("localhost", milliseconds(0), open, true);
    EXPECT_TRUE(GetHostByName("localhost", milliseconds(10000), broken, true).empty());
  }
  EXPECT_TRUE(WaitForThreads(before));
}

TEST(LocalNetworkTest, NamesTheKindOfNetwork) {
  using platform::NetworkKind;
  const struct {
    NetworkKind kind;
    const char* radio;
    int expected;
  } cases[] = {
      {NetworkKind::kNone, "LTE", 0},     {NetworkKind::kWifi, "LTE", 1},
      {NetworkKind::kOther, "LTE", 100},  {NetworkKind::kMobile, "UMTS", 3},
      {NetworkKind::kMobile, "HSPA+", 4}, {NetworkKind::kMobile, "LTE", 5},
      {NetworkKind::kMobile, "NR", 6},    {NetworkKind::kMobile, "lte", 100},
      {NetworkKind::kMobile, "", 100},
  };
  nolm::ryx::LocalNetworkImplement network;
  for (const auto& each : cases) {
    platform::SetNetworkSource([&] { return platform::Network{.kind = each.kind, .radio = each.radio}; });
    EXPECT_EQ(network.net_type(), each.expected) << each.radio;
    EXPECT_EQ(network.IsNetworkAvailable(), each.kind != NetworkKind::kNone);
  }
  platform::SetNetworkSource(nullptr);
}

}  // namespace
}  // namespace pellum::comm
