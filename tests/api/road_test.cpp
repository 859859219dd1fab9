// Users get in while any of the two roads is open, and stay where they are as long as it serves.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <thread>

#include "platform/queue.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/kqv/room_backend.h"
#include "tests/api/host.h"
#include "tests/service/long_link_service.h"

namespace {

using namespace std::chrono_literals;
using room_service::Reply;
using tessmar::kqv::KqvEngineType;
using Clock = std::chrono::steady_clock;

/// So much less time than in an application passes here. With 1 all times are real.
constexpr int kFaster = 10;

// The fixture divides the times of the engine and of Pass() by kFaster, but the limits in GetIn()
// and in the tests are real seconds. They only end a test that hangs, so a slow machine does no
// harm. There is no long link until a test makes one.
class Roads : public ApiTest {
 protected:
  Roads() {
    auto deployment = service.deployment();
    deployment.longlink_address = "tls://127.0.0.1:1";  // nobody is there
    SetDeployment(deployment);
    MakeEngine();
  }
  // long_link is a member of this class and is destroyed right after this body, before anything of
  // ApiTest. A release left to the base would come too late.
  ~Roads() override { engine.release(); }  // before the long link's service

  /// The one that the host gets at its next start.
  static void MakeEngine() {
    tessmar::kqv::EngineOptions options;
    // These three limits are shortened in place: one of 40 s becomes 4 s. The other options, such
    // as sign_in_pause, keep their real length.
    for (auto* const time : {&options.login_limit, &options.request_limit, &options.longest_turn})
      *time /= kFaster;
    options.backends[KqvEngineType::kRoom].make = [] {
      // The default parameter supplies the application's values, so the shortened ones follow when
      // those change.
      const tanvel_client::TanvelLinkParam real;
      return std::make_shared<tessmar::kqv::RoomBackend>(
          tanvel_client::TanvelLinkParam{.min_reconnect_interval = real.min_reconnect_interval / kFaster,
                                         .token_fetch_timeout = real.token_fetch_timeout / kFaster});
    };
    tessmar::kqv::CreateKQVEngine(KqvEngineType::kRoom, options);
  }
  // Takes the time as an application would see it: Pass(12s) sleeps for 1.2 s.
  static void Pass(std::chrono::milliseconds time) { std::this_thread::sleep_for(time / kFaster); }
  static KqvEngineType Road() { return tessmar::kqv::KQVEngine::GetEngineType(); }
  // There is no limit here, so a road that is never taken hangs the test.
  static void WaitForRoad(KqvEngineType type) {
    while (Road() != type) std::this_thread::sleep_for(1ms);
  }

  /// Gets in over the room service, however slow this machine is. Then the long link is open too.
  void LoginToBoth() {
    // The long link exists before the start but does not listen, which leaves the room service as
    // the one way in.
    long_link.emplace(&service);
    long_link->Listen(false);
    Start();
    Login("alice");
    EXPECT_EQ(Road(), KqvEngineType::kRoom);
    long_link->Listen(true);
  }

  /// Waits until somebody has got in so often.
  void GetIn(std::chrono::seconds limit, std::size_t times = 1) {
    // The count includes sign-ins from before the call, so a test that waits for a second one
    // passes 2 unless it has cleared the journal. A failed ASSERT leaves this method only, and the
    // test goes on.
    const auto begin = Clock::now();
    while (host->events.With("authenticated").size() < times) {
      ASSERT_LT(Clock::now() - begin, limit);
      std::this_thread::sleep_for(1ms);
    }
    // The count is part of the key, so several waits in one test keep their own times.
    RecordProperty("milliseconds_" + std::to_string(times), std::to_string((Clock::now() - begin) / 1ms));
  }

  std::optional<room_service::LongLinkService> long_link;
};

TEST(TEQORoomEngine, KeepsNobodyWaitingForLongerThanItsHeaderSays) {
  EXPECT_EQ(tessmar::kqv::EngineOptions().sign_in_pause, 3s) << "logout() in TEQORoomEngine.h tells hosts";
}

TEST_F(Roads, FirstStartComesBeforeTheNetwork) {
  service.Listen(false);
  Start();
  engine.loginWithUserID("alice");
  Pass(1s);
  service.Listen(true);
  GetIn(25s);
}

TEST_F(Roads, NetworkGoesBeforeTheFirstSignIn) {
  Start();
  WaitForRoad(KqvEngineType::kRoom);
  service.Listen(false);
  engine.loginWithUserID("alice");
  Pass(12s);
  service.Listen(true);
  GetIn(25s);
}

TEST_F(Roads, SystemSuspendsTheApplicationDuringTheFirstSignIn) {
  Start();
  WaitForRoad(KqvEngineType::kRoom);
  // Two registrations get no answer, so the first sign-in is still under way when the process
  // stops.
  service.Disturb("/reg", Reply::kLose, 2);
  engine.loginWithUserID("alice");
  service.WaitFor("/reg");
  // A stopped process can't wake itself, so a child does it. The child has none of the other
  // threads, and locks they held would stay locked in it, so it does no more than sleep and send
  // signals.
  const pid_t waker = fork();
  if (waker == 0)
    for (;;) {
      // Every 1.2 s, again and again, because a SIGCONT that came before the SIGSTOP would wake
      // nobody.
      usleep(12'000'000 / kFaster);
      kill(getppid(), SIGCONT);
    }
  kill(getpid(), SIGSTOP);
  kill(waker, SIGKILL);
  // Collects the killed child, which would otherwise stay behind as a zombie.
  waitpid(waker, nullptr, 0);
  GetIn(25s);
}

TEST_F(Roads, DiscoveryKnowsOfNone) {
  service.SetDiscoveryAnswer({"", 503});
  Start();
  engine.loginWithUserID("alice");
  GetIn(25s);
}

TEST_F(Roads, SilentRoomServiceIsLeftForGood) {
  long_link.emplace(&service);
  service.Disturb("/reg", Reply::kLose, INT_MAX);
  Start();
  WaitForRoad(KqvEngineType::kRoom);
  engine.loginWithUserID("alice");
  GetIn(25s);
  EXPECT_EQ(Road(), KqvEngineType::kMessaging);
  // The room service answers again, so there is a road to go back to. 65 s, here 6.5 s, must then
  // pass without an event or a change of road.
  service.Disturb("/reg", Reply::kLose, 0);
  host->events.Clear();
  Pass(65s);
  EXPECT_EQ(host->events.Lines(), std::vector<std::string>());
  EXPECT_EQ(Road(), KqvEngineType::kMessaging);
}

TEST_F(Roads, UserIsInOnOneAndOnlyTheOtherStaysOpen) {
  LoginToBoth();
  Journal outcomes;
  const auto call = [&] {
    Pass(30s);  // a request waits for no more than 40 seconds itself
    engine.getRoomChannelWithRoomID("r")->updateRoomTitle(
        "title", [&] { outcomes.Add("done"); }, [&](const std::string& message) { outcomes.Add(message); });
  };
  // The order matters: registrations have to be lost before the connections drop, or the user
  // would be back on the same road at once.
  service.Disturb("/reg", Reply::kLose, INT_MAX);  // it is still listed
  service.DropConnections();
  call();
  GetIn(75s, 2);
  EXPECT_EQ(Road(), KqvEngineType::kMessaging);
  service.Disturb("/reg", Reply::kLose, 0);
  long_link->Listen(false);
  call();
  GetIn(75s, 3);
  EXPECT_EQ(Road(), KqvEngineType::kRoom);
  // One failure for each change of road: a request made while its road is dead ends with an error
  // and isn't carried over to the other.
  EXPECT_EQ(outcomes.With("", 2), std::vector<std::string>(2, "(100004,Request Fail)"));
}

// The host is asked for the tokens of the last one only.
TEST_F(Roads, EverybodyTakesHisTokensAlong) {
  const std::vector<std::string> users{"alice", "bob"};
  const auto both_get_in = [&](KqvEngineType road) {
    const auto begin = Clock::now();
    const auto in = [&](const std::string& user) { return engine.isLogined(user); };
    while (Road() != road || !std::all_of(users.begin(), users.end(), in)) {
      ASSERT_LT(Clock::now() - begin, 25s);
      std::this_thread::sleep_for(1ms);
    }
  };
  // The token is made from whoever is signed in at the moment of the question, so alice and bob
  // get different ones.
  host = std::make_shared<HostWithTokens>([this](const auto& reply) {
    const std::string token = engine.userID() + "'s token";
    reply({token, token + " for others"});
  });
  engine.setDelegate(host);
  LoginToBoth();
  // Both services must know the same tokens, or the change of road would fail for a reason that
  // isn't tested here.
  for (const std::string& user : users) {
    service.SetToken(user, user + "'s token");
    long_link->SetTokens(user, user + "'s token", user + "'s token for others");
  }
  Login("bob");
  engine.release();

  // From now on the host has none. First they are in the room link's store, then the long link refreshes
  // them.
  host = std::make_shared<HostWithTokens>([](const auto& reply) { reply({}); });
  engine.setDelegate(host);
  MakeEngine();
  Start();
  for (const std::string& user : users) engine.loginWithUserID(user);
  both_get_in(KqvEngineType::kRoom);
  service.Disturb("/reg", Reply::kLose, INT_MAX);
  service.DropConnections();
  both_get_in(KqvEngineType::kMessaging);
  for (const std::string& user : users) {
    // The long link now expects another access token but still takes the old refresh token. After
    // the drop the user has to refresh, and the loop below ends when a fresh access token has
    // replaced this one.
    long_link->SetTokens(user, "a newer one", user + "'s token for others");
    long_link->DropConnections();
    while (long_link->access_token(user) == "a newer one") std::this_thread::sleep_for(1ms);
    // The room service learns the refreshed token, so the way back works only if the users bring
    // that one.
    service.SetToken(user, long_link->access_token(user));
  }
  both_get_in(KqvEngineType::kMessaging);
  service.Disturb("/reg", Reply::kLose, 0);
  long_link->Listen(false);
  both_get_in(KqvEngineType::kRoom);
  EXPECT_EQ(host->requests, 0);
}

TEST_F(Roads, HostTakesItsTimeForTokens) {
  long_link.emplace(&service);
  // The one in use when the host first has tokens
  const auto road = std::make_shared<std::atomic<KqvEngineType>>(KqvEngineType::kNone);
  host = std::make_shared<HostWithTokens>([road](const auto& reply) {
    const auto give = [road, reply] {
      auto none = KqvEngineType::kNone;
      // Stores the road only while kNone is there, so later questions change nothing. A failed
      // exchange overwrites its first argument, hence the local copy.
      road->compare_exchange_strong(none, Road());
      reply({"access", "refresh"});
    };
    platform::MainQueue().Post(give, std::chrono::milliseconds(12s) / kFaster);
  });
  engine.setDelegate(host);
  Start();
  WaitForRoad(KqvEngineType::kRoom);
  engine.loginWithUserID("alice");
  GetIn(25s);
  EXPECT_EQ(*road, KqvEngineType::kRoom);
}

// The user has tokens. That the host is asked for others is no reason to stay.
TEST_F(Roads, RoomServiceFailsAndTheHostHasNoAnswer) {
  LoginToBoth();
  engine.release();
  // The replies are kept and never called, so the question stays open.
  host = std::make_shared<HostWithTokens>(
      [kept = std::vector<TEQORoomEngineTokenReply>()](const auto& reply) mutable { kept.push_back(reply); });
  engine.setDelegate(host);
  service.RefuseRegistrations(503, INT_MAX);
  MakeEngine();
  Start();
  engine.loginWithUserID("alice");
  GetIn(25s);
  EXPECT_EQ(Road(), KqvEngineType::kMessaging);
}

TEST_F(Roads, TunnelCostsNoComment) {
  LoginToBoth();
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = Enter(visitor);
  // The comment is sent while nobody listens. It has to arrive after the tunnel, and once: a
  // repeated request would show in the count at the end.
  service.Listen(false);
  Journal outcomes;
  channel->chat()->sendComment(
      "from the tunnel", [&] { outcomes.Add("sent"); },
      [&](std::int64_t code, const std::string& message) { outcomes.Add(std::to_string(code) + message); });
  Pass(20s);
  service.Listen(true);
  EXPECT_EQ(outcomes.With("", 1), std::vector<std::string>{"sent"});
  EXPECT_EQ(service.Received("/r/CommentCommon/sendComment").size(), 1u);
}

}  // namespace
