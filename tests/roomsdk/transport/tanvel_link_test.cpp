// The link against a room service on loopback.
#include "roomsdk/transport/tanvel_link.h"

#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <condition_variable>
#include <future>
#include <map>
#include <thread>

#include "messaging/loop/log_message.h"
#include "nolm/base/clock.h"
#include "roomsdk/transport/linkproto_codec.h"
#include "tests/service/certificates.h"
#include "tests/service/room_service.h"
#include "tests/support/no_new_files.h"
#include "tests/support/threads.h"

namespace {

using namespace tanvel_client;
using namespace std::chrono_literals;
using room_service::Certificate, room_service::Reply, room_service::RoomService;
using Clock = std::chrono::steady_clock;
using Strings = std::vector<std::string>;

constexpr char kCall[] = "/r/Test/call", kOther[] = "/r/Test/other";

// What a link tells of itself, by TanvelLinkState
constexpr const char* kStates[] = {"token? ",    "token ",       "off ",       "connecting ",
                                   "connected ", "registering ", "registered "};

// Short pauses, so that tests with many attempts end soon. A test that measures time sets its own
// values on top.
TanvelLinkParam Fast() {
  TanvelLinkParam param;
  param.min_reconnect_interval = 20ms;
  param.check_interval = 20ms;
  param.token_retry_pause = 20ms;
  return param;
}

/// The link's owner, which writes down what it hears.
class User {
 public:
  // The handlers are in place before the link can start. They run on threads of the link and hold
  // this object, so what they write is guarded by the mutex through Note.
  explicit User(const RoomService& service, std::string id = "ann", const TanvelLinkParam& param = Fast())
      : link(param) {
    login.ca_list = {service.ca()};
    login.host = service.host();
    login.port = service.port();
    login.app_id = "app";
    login.user_agent = "test/1";
    login.user_id = std::move(id);
    login.device_id = "device";
    login.device_type = "ios";
    link.SetTanvelLinkStateCallback([this](TanvelLinkState state) {
      Note([&] {
        states += kStates[static_cast<int>(state)];
        // Each attempt to connect passes through this state, even with a stored token at hand, so
        // these times count attempts and not questions to the owner.
        if (state == TanvelLinkState::kGettingToken) attempts.push_back(Clock::now());
      });
    });
    // The answer is given after Note has released the mutex: succeed enters the link, which may
    // call another handler that needs the same mutex. The tokens are "fresh1", "fresh2" and so on.
    link.SetGetAuthTokenCallback([this](const auto& succeed, const auto&) {
      int count = 0;
      Note([&] { count = ++asked; });
      succeed("fresh" + std::to_string(count), "");
    });
    link.SetResponseHandler([this](const TanvelError& error, const TanvelResponse& response) {
      Note([&] {
        // Kept as code, message and body with bars between them. A success has neither code nor
        // message, so an answer of "{}" reads "||{}".
        outcomes[response.request_id].push_back(error.code + "|" + error.message + "|" + response.body);
      });
    });
    link.SetPushHandler([this](const TanvelPush& push) { Note([&] { pushes.push_back(push.body); }); });
    link.SetKickoutHandler(
        [this](const std::string& message) { Note([&] { kickouts.push_back(message); }); });
  }
  // Ends the callbacks before the members they use are destroyed.
  ~User() { link.Stop(); }

  // The order matters: a link that isn't started ignores Login, and the token has to be there
  // before the link looks for one.
  void Login() {
    link.Start();
    link.UpdateAuthToken("stored", "");
    link.Login(login);
  }
  // A failed ASSERT leaves this function but not the test that called it.
  void LoginAndWait() {
    Login();
    ASSERT_TRUE(Wait([this] { return link.IsLinkReady(); }));
  }

  // Gives 0 when the link doesn't take the request. Ids begin at 1, so 0 can't be mistaken for
  // one.
  std::uint64_t Request(const std::string& url, bool retry = true, const std::string& body = "{}") {
    const std::uint64_t id = link.MakeRequestID();
    return link.Request({id, url, body, 3, retry}) ? id : 0;
  }
  // Asking for an id without outcomes adds an empty entry to the map, which tests that walk
  // through the map will meet.
  Strings Outcomes(std::uint64_t id) {
    std::lock_guard lock(mutex);
    return outcomes[id];
  }
  /// The first outcome of a request.
  std::string Outcome(std::uint64_t id) {
    return Wait([&] { return !outcomes[id].empty(); }) ? Outcomes(id).front() : "none";
  }

  // The condition runs with the mutex held, so it mustn't call Note or Outcomes. It is looked at
  // again when Note notifies, also when it asks the link itself. A test that replaces a handler
  // must therefore still call Note somewhere. With a limit of 0 it is a single look under the
  // lock.
  template <class Condition>
  bool Wait(Condition condition, std::chrono::milliseconds limit = 60s) {
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, limit, condition);
  }
  template <class Change>
  void Note(Change change) {
    std::lock_guard lock(mutex);
    change();
    changed.notify_all();
  }

  std::mutex mutex;  // of these
  std::condition_variable changed;
  std::string states;                       // one after the other
  std::vector<Clock::time_point> attempts;  // when each began
  std::map<std::uint64_t, Strings> outcomes;
  Strings pushes, kickouts;
  int asked = 0;

  TanvelLogin login;
  TanvelLink link;
};

/// Of a push: links know all that the process has had.
std::int64_t NewId() {
  // Not synchronised: tests call it on their own thread.
  static std::int64_t last = 0;
  return ++last;
}

std::string Token(const room_service::Frame& registration) {
  linkproto::RegisterReq request;
  request.ParseFromString(registration.body);
  return request.access_token();
}

TEST(TanvelLink, LogsInWithAStoredToken) {
  RoomService service;
  User user(service);
  user.link.Login(user.login);  // ignored: it isn't started
  user.link.Start();
  // Start reports "off" once and the accepted login reports it again, which is why the full list
  // below begins with two.
  ASSERT_TRUE(user.Wait([&] { return user.states == "off "; }));
  user.link.UpdateAuthToken("stored", "");
  user.link.Login(user.login);
  ASSERT_TRUE(user.Wait([&] { return user.states.ends_with("registered "); }));
  EXPECT_EQ(user.states, "off off token? token connecting connected registering registered ");
  EXPECT_EQ(user.asked, 0);

  // A heartbeat shows that the registration is through. If none came, an empty frame makes the
  // comparison fail instead of front() being called on an empty list.
  const auto first = service.WaitFor("/h").size() ? service.Received().front() : room_service::Frame();
  EXPECT_EQ(first.url, "/reg");
  EXPECT_EQ(first.metadata, (std::map<std::string, std::string>{{"ua", "test/1"}, {"device-type", "ios"}}));
  linkproto::RegisterReq request;
  ASSERT_TRUE(request.ParseFromString(first.body));
  EXPECT_EQ(request.app_id() + request.access_token() + request.did() + request.uid(), "appstoreddeviceann");
}

// Four refusals make five attempts. The first two replacements are tried without a pause, the next
// two wait for the interval of 2 s.
TEST(TanvelLink, ReplacesARefusedTokenAtOnceAndThenInPaces) {
  RoomService service;
  service.RefuseRegistrations(401, 4);
  TanvelLinkParam param = Fast();
  param.min_reconnect_interval = 2s;
  User user(service, "ann", param);
  const auto start = Clock::now();
  user.Login();
  ASSERT_TRUE(user.Wait([&] { return user.states.ends_with("registered "); }));
  Strings tokens;
  for (const auto& registration : service.Received("/reg")) tokens.push_back(Token(registration));
  EXPECT_EQ(tokens, (Strings{"stored", "fresh1", "fresh2", "fresh3", "fresh4"}));

  const auto& attempts = user.attempts;
  ASSERT_EQ(attempts.size(), 5u);
  for (const int i : {1, 2}) EXPECT_LT(attempts[i] - attempts[i - 1], 2s);
  // Measured from before the login, so a slow machine can only make these times longer. The fourth
  // attempt comes after one interval at the earliest, the fifth after two.
  EXPECT_GE(attempts[3] - start, 2s);
  EXPECT_GE(attempts[4] - start, 4s);
}

// The owner is asked once in both rounds, although there are three refusals. With 503 it has
// nothing to give and the link goes on with "stored". With 429 it gives "fresh", which the link
// keeps through the refusals that follow.
TEST(TanvelLink, KeepsItsTokenWhileTheServerFails) {
  for (const auto& [status, next] : {std::pair(503, std::string("stored")), {429, "fresh"}}) {
    RoomService service;
    service.RefuseRegistrations(status, 3);
    User user(service);
    user.link.SetGetAuthTokenCallback([&, next = next](const auto& succeed, const auto& fail) {
      user.Note([&] { ++user.asked; });
      next == "fresh" ? succeed(next, "") : fail();
    });
    user.LoginAndWait();
    Strings tokens;
    for (const auto& registration : service.Received("/reg")) tokens.push_back(Token(registration));
    EXPECT_EQ(tokens, (Strings{"stored", next, next, next}));
    EXPECT_EQ(user.asked, 1);
  }
}

// Many links go through the same together. These times are far below what chance makes of them, and above
// those of links that keep to their intervals.
TEST(TanvelLink, ComesAtMomentsOfItsOwnAndLessOftenWhileTheServerIsBusy) {
  // Twenty refusals make 21 attempts with 20 gaps. At a fixed 20 ms these would take 400 ms, and
  // both limits are above that.
  for (const auto& [status, least] : {std::pair(401, 415ms), {429, 800ms}}) {
    RoomService service;
    service.RefuseRegistrations(status, 20);
    User user(service);
    user.LoginAndWait();
    ASSERT_EQ(user.attempts.size(), 21u);
    EXPECT_GT(user.attempts.back() - user.attempts.front(), least) << status;
  }
}

// A registration isn't enough to count as success: the service drops the connection as soon as the
// link reports it, and the link has to ask for another server in spite of that.
TEST(TanvelLink, LeavesAServerThatRegistersAndCloses) {
  RoomService service;
  TanvelLinkParam param = Fast();
  param.min_reconnect_interval = 1s;
  User user(service, "ann", param);
  int servers = 0;
  user.login.next_server = [&] {
    user.Note([&] { ++servers; });
    return std::pair(service.host(), service.port());
  };
  user.link.SetTanvelLinkStateCallback([&](TanvelLinkState state) {
    if (state == TanvelLinkState::kRegistered) service.DropConnections();
  });
  user.Login();
  EXPECT_TRUE(user.Wait([&] { return servers == 3; }));
}

// Goes through the ways in which a token can fail to come: no answer, a failure, an empty token
// and a failure again. The fifth question gets a real one.
TEST(TanvelLink, AsksEverLessOftenForTokensThatDoNotCome) {
  RoomService service;
  TanvelLinkParam param = Fast();
  param.token_fetch_timeout = 50ms;
  param.max_token_retry_pause = 50ms;
  User user(service, "ann", param);
  std::vector<TanvelLink::TokenSuccess> asked;
  user.link.SetGetAuthTokenCallback([&](const auto& succeed, const auto& fail) {
    asked.push_back(succeed);  // the first one stays without an answer
    if (asked.size() == 2) fail();
    if (asked.size() == 3) succeed("", "");
    if (asked.size() == 4) fail();
    if (asked.size() == 5) succeed("good", "");
  });
  const auto begin = Clock::now();
  user.link.Start();
  user.link.Login(user.login);
  ASSERT_TRUE(user.Wait([&] { return user.states.ends_with("registered "); }));
  // The first question runs into its timeout of 50 ms. The pauses after it double from 20 to 40 ms
  // and then stay at the maximum of 50 instead of reaching 80, which makes 210 ms in all.
  EXPECT_GE(Clock::now() - begin, 50ms + 20ms + 40ms + 50ms + 50ms);
  // After this the callback no longer runs, so the list can be read without a lock.
  user.link.Stop();
  ASSERT_EQ(asked.size(), 5u);
  EXPECT_EQ(Token(service.Received("/reg").at(0)), "good");
  // An owner may keep the callback for longer than the link runs, so calling it then must do no
  // harm.
  asked[0]("nobody listens", "");
}

// Each failure is followed by a new login from inside the callback. If a login always asked at
// once, the two would chase each other without a pause.
TEST(TanvelLink, AsksInPacesAnOwnerWhoAnswersWithALogin) {
  RoomService service;
  User user(service);
  user.link.SetGetAuthTokenCallback([&](const auto&, const auto& fail) {
    user.Note([&] { ++user.asked; });
    fail();
    user.link.Login(user.login);
  });
  const auto begin = Clock::now();
  user.link.Start();
  user.link.Login(user.login);
  ASSERT_TRUE(user.Wait([&] { return user.asked == 12; }));
  // Twelve questions have eleven gaps, of which one may be missing: 10 times 20 ms.
  EXPECT_GE(Clock::now() - begin, 10 * Fast().token_retry_pause) << "the first login may skip a pause";
}

TEST(TanvelLink, TakesTokensHoweverLateTheyCome) {
  RoomService service;
  TanvelLinkParam param = Fast();
  param.token_fetch_timeout = 20ms;
  // With an hour between retries, further questions can come from a new login alone.
  param.token_retry_pause = param.max_token_retry_pause = 1h;
  User user(service, "ann", param);
  std::vector<TanvelLink::TokenSuccess> asked;
  user.link.SetGetAuthTokenCallback(
      [&](const auto& succeed, const auto&) { user.Note([&] { asked.push_back(succeed); }); });
  const auto wait_for_question = [&](std::size_t count) {
    return user.Wait([&] { return asked.size() == count; });
  };
  user.link.Start();
  user.link.Login(user.login);
  ASSERT_TRUE(wait_for_question(1));
  user.link.Login(user.login);  // the application may have some by now
  ASSERT_TRUE(wait_for_question(2));
  // Lets the 20 ms for an answer pass, for both questions. The token that then comes through the
  // older one is still taken.
  std::this_thread::sleep_for(100ms);
  asked[0]("late", "");
  ASSERT_TRUE(user.Wait([&] { return user.link.IsLinkReady(); }));

  user.link.Logout();
  user.link.UpdateAuthToken("", "");
  user.link.Login(user.login);
  ASSERT_TRUE(wait_for_question(3));
  // This question was asked before the logout, so its token may belong to somebody else. It is
  // answered first: if the link took it, it would show up in the list of registrations.
  asked[1]("of the login before", "");
  asked[2]("new", "");
  ASSERT_TRUE(user.Wait([&] { return user.link.IsLinkReady(); }));
  Strings tokens;
  for (const auto& registration : service.Received("/reg")) tokens.push_back(Token(registration));
  EXPECT_EQ(tokens, (Strings{"late", "new"}));
}

// What came while the service was looking at the old ones isn't refused with them.
TEST(TanvelLink, KeepsNewerTokensThanTheRefusedOnes) {
  RoomService service;
  // The service accepts "new" alone, but the registration it holds carries "stored". When it
  // refuses that, the link must see that its token has changed and try the new one without asking.
  service.SetToken("ann", "new");
  service.Disturb("/reg", Reply::kHold);
  User user(service);
  user.Login();
  ASSERT_FALSE(service.WaitFor("/reg").empty());
  user.link.UpdateAuthToken("new", "");
  service.ReleaseReplies();
  ASSERT_TRUE(user.Wait([&] { return user.link.IsLinkReady(); }));
  EXPECT_EQ(user.asked, 0);
}

// Whoever signs out drops them first.
TEST(TanvelLink, RegistersNobodyWhoseTokensGoWhileItConnects) {
  // The tokens go at the moment when the link already has one and is connecting. It has to look
  // again before it registers, and ask the owner instead of sending an empty token.
  RoomService service;
  User user(service);
  user.link.SetTanvelLinkStateCallback([&, first = true](TanvelLinkState state) mutable {
    if (state == TanvelLinkState::kConnecting && std::exchange(first, false))
      user.link.UpdateAuthToken("", "");
    // This callback replaces the one that calls Note, and without a notification LoginAndWait
    // wouldn't look again.
    user.Note([] {});
  });
  user.LoginAndWait();
  for (const auto& registration : service.Received("/reg")) EXPECT_NE(Token(registration), "");
}

// While no file can be opened, Start fails and the calls after it have to do nothing. The same
// link starts later without being made anew.
TEST(TanvelLink, StartsOnceThereAreFileDescriptors) {
  RoomService service;
  User user(service);
  {
    const NoNewFiles none;
    EXPECT_FALSE(user.link.Start());
    user.link.Login(user.login);
    EXPECT_EQ(user.Request(kCall), 0u);
  }
  user.LoginAndWait();
  // Now the link runs and loses its connection without being able to open a socket. It has to go
  // on trying.
  const NoNewFiles none;
  service.DropConnections();
  ASSERT_TRUE(user.Wait([&] { return user.attempts.size() > 2; }));
}

// Both replies are held until both requests have arrived. Each must then reach the request that it
// belongs to, along with the service's own code and message if the status is an error.
TEST(TanvelLink, GivesEachReplyToItsRequest) {
  RoomService service;
  service.SetAnswer(kCall, {"first", 200, "", ""});
  service.SetAnswer(kOther, {"second", 503, "50300", "Busy"});
  service.Disturb(kCall, Reply::kHold);
  service.Disturb(kOther, Reply::kHold);
  User user(service);
  user.Login();
  const auto one = user.Request(kCall), two = user.Request(kOther);  // they wait for the registration
  service.WaitFor(kOther);
  service.ReleaseReplies();
  EXPECT_EQ(user.Outcome(one), "||first");
  EXPECT_EQ(user.Outcome(two), "50300|Busy|second");
  EXPECT_EQ(one, 1u);
  EXPECT_EQ(two, 2u);
}

// The service has seen both requests when the connection goes, so a client can't know whether they
// took effect. One may be repeated and the other fails.
TEST(TanvelLink, SendsAgainOnlyWhatMayBeSentAgain) {
  RoomService service;
  service.SetAnswer(kCall, {});
  service.SetAnswer(kOther, {});
  User user(service);
  user.LoginAndWait();
  service.Disturb(kCall, Reply::kLose);
  service.Disturb(kOther, Reply::kLose);
  const auto again = user.Request(kCall, true), once = user.Request(kOther, false);
  service.WaitFor(kCall);
  service.WaitFor(kOther);
  service.DropConnections();
  EXPECT_EQ(user.Outcome(again), "||{}");
  EXPECT_EQ(user.Outcome(once), "100004|Request Fail|");
  const auto calls = service.Received(kCall);
  ASSERT_EQ(calls.size(), 2u);
  // The repeat keeps its id, by which a server can recognise it, and travels over another
  // connection.
  EXPECT_EQ(calls[0].id, calls[1].id);
  EXPECT_NE(calls[0].connection, calls[1].connection);
  EXPECT_EQ(service.Received(kOther).size(), 1u);
  // Stop ends what is still open, and neither of these may get a second outcome from it.
  user.link.Stop();
  EXPECT_EQ(user.Outcomes(again).size() + user.Outcomes(once).size(), 2u);
}

TEST(TanvelLink, EndsRequestsInEveryWay) {
  RoomService service;
  service.SetAnswer(kCall, {});
  // Two replies are held, for the cancelled request and the open one. The call after the next
  // login is answered at once.
  service.Disturb(kCall, Reply::kHold, 2);
  User user(service);
  EXPECT_EQ(user.Request(kCall), 0u);  // not started
  user.link.Start();
  // A link that is started but has no login takes the request and ends it, while one that isn't
  // started gives no id.
  EXPECT_EQ(user.Outcome(user.Request(kCall)), "100013|Request Abort (Logout)|");  // not logged in
  user.LoginAndWait();
  const auto cancelled = user.Request(kCall), open = user.Request(kCall);
  EXPECT_TRUE(user.link.CancelRequest(cancelled));
  EXPECT_FALSE(user.link.CancelRequest(cancelled));
  EXPECT_EQ(user.Outcome(cancelled), "-900001|Request Cancel|");
  service.WaitFor(kCall, 2);

  // The logout ends the open request, but not the one made right after the new login, which waits
  // for the next registration.
  user.link.Logout();
  user.link.Login(user.login);
  const auto next = user.Request(kCall);
  EXPECT_EQ(user.Outcome(open), "100013|Request Abort (Logout)|");
  EXPECT_EQ(user.Outcome(next), "||{}");

  service.Disturb(kCall, Reply::kLose);
  const auto last = user.Request(kCall);
  user.link.Stop();
  EXPECT_EQ(user.Outcomes(last), Strings{"100001|Request Timeout|"});
  EXPECT_EQ(user.Request(kCall), 0u);
  // Every request that was taken has exactly one outcome, however it ended.
  for (const auto& [id, outcomes] : user.outcomes) EXPECT_EQ(outcomes.size(), 1u) << id;
}

TEST(TanvelLink, AnswersForAServerThatDoesNot) {
  RoomService service;
  service.SetAnswer(kCall, {});
  service.Disturb(kCall, Reply::kHold);
  TanvelLinkParam param = Fast();
  param.request_timeout = 200ms;
  User user(service, "ann", param);
  user.LoginAndWait();
  const auto late = user.Request(kCall);
  EXPECT_EQ(user.Outcome(late), "100001|Request Timeout|");
  service.ReleaseReplies();  // for nobody
  // The outcome of another request gives the released reply time to come in before the count is
  // checked.
  user.Outcome(user.Request(kCall));
  EXPECT_EQ(user.Outcomes(late).size(), 1u);
}

// As all threads do when the system freezes the application. The answer may have come meanwhile.
TEST(TanvelLink, CountsNoTimeInWhichItStoodStill) {
  RoomService service;
  service.SetAnswer(kCall, {});
  TanvelLinkParam param = Fast();
  param.request_timeout = 2s;
  User user(service, "ann", param);
  std::uint64_t call = 0;
  // The first time, the request is made and the link is sent to port 1, so that it has to try
  // again. The second time, this sleeps on the network thread for 2.1 s, longer than the request's
  // 2 s. The request must survive that and be sent over the connection that follows.
  user.login.next_server = [&] {  // on the network thread
    const bool first = call == 0;
    if (first)
      call = user.Request(kCall);
    else
      std::this_thread::sleep_for(param.request_timeout + 100ms);
    return std::pair(service.host(), first ? std::uint16_t{1} : service.port());
  };
  user.LoginAndWait();
  EXPECT_EQ(user.Outcome(call), "||{}");
}

// Each answer brings the next request, so eight chains keep going while Stop runs. It has to
// refuse new requests at some point or it would never get to the end.
TEST(TanvelLink, StopsWhileAHandlerKeepsSending) {
  RoomService service;
  service.SetAnswer(kCall, {});
  User user(service);
  std::atomic<int> heard = 0, sent = 0;
  // Counts the requests that were taken. After Stop the two numbers have to be equal, as each of
  // these gets one answer, be it from the service or from Stop.
  const auto send = [&] { sent += user.Request(kCall) != 0; };
  user.link.SetResponseHandler([&](const TanvelError&, const TanvelResponse&) {
    ++heard;
    send();
  });
  user.LoginAndWait();
  for (int i = 0; i < 8; ++i) send();
  while (heard < 100) std::this_thread::yield();
  const auto start = Clock::now();
  user.link.Stop();
  EXPECT_LT(Clock::now() - start, 2s);
  EXPECT_EQ(heard, sent);
}

TEST(TanvelLink, MayEndInItsOwnCallback) {
  RoomService service;
  auto user = std::make_unique<User>(service);
  static std::atomic<bool> gone = false;  // the callback may return after the test
  user->link.SetTanvelLinkStateCallback([&user](TanvelLinkState state) {
    if (state != TanvelLinkState::kRegistered) return;
    // The destructor calls Stop on the very thread that runs this callback, so Stop can't wait for
    // that thread here. After this line the callback may touch nothing of the user.
    user.reset();
    gone = true;
    gone.notify_all();
  });
  user->Login();
  gone.wait(false);
}

TEST(TanvelLink, HandsOnEachPushOnce) {
  RoomService service;
  User user(service);
  user.LoginAndWait();
  // One id is positive and one negative: both are valid, and each is sent twice.
  const std::int64_t one = NewId(), other = -NewId();
  for (const std::int64_t id : {one, one, other, other})
    service.SendFrame("ann", {"/p", id, "push", 2, {}, {}, 0});
  // The repeats are acknowledged as well, or the service would have to send them again. An
  // acknowledgement has the id of its push, type 2 and no body.
  const auto acknowledged = service.WaitFor("/p", 4);
  ASSERT_EQ(acknowledged.size(), 4u);
  EXPECT_EQ(acknowledged[1].id, one);
  EXPECT_EQ(acknowledged[1].type, 2);
  EXPECT_EQ(acknowledged[3].id, other);
  EXPECT_EQ(acknowledged[3].body, "");
  user.link.Stop();
  EXPECT_EQ(user.pushes, (Strings{"push", "push"}));

  // The ids that were handed on are remembered for each user beyond the life of a link. Ann's next
  // link drops the old push and Bob gets it. The push "last" marks the point at which the first
  // one has been dealt with.
  for (const std::string id : {"ann", "bob"}) {  // over her next link, and to somebody in the same room
    User next(service, id);
    next.LoginAndWait();
    service.SendFrame(id, {"/p", one, "push", 2, {}, {}, 0});
    service.SendFrame(id, {"/p", NewId(), "last", 2, {}, {}, 0});
    EXPECT_TRUE(next.Wait([&] { return !next.pushes.empty() && next.pushes.back() == "last"; }));
    EXPECT_EQ(next.pushes.size(), id == "ann" ? 1u : 2u);
  }
}

// These bytes are no readable message. The link still has to log out, with an empty text for the
// owner, to end the open request and to acknowledge the frame.
TEST(TanvelLink, LogsOutWhenItIsKickedOut) {
  RoomService service;
  service.SetAnswer(kCall, {});
  service.Disturb(kCall, Reply::kLose);
  User user(service);
  user.LoginAndWait();
  const auto open = user.Request(kCall);
  service.SendFrame("ann", {"/kickout", 9, "\xff\xff\xff", 1, {}, {}, 0});
  EXPECT_EQ(user.Outcome(open), "100013|Request Abort (Logout)|");
  EXPECT_EQ(user.kickouts, Strings{""});
  EXPECT_EQ(service.WaitFor("/p").at(0).id, 9);
  EXPECT_FALSE(user.link.IsLinkReady());

  // Being kicked out isn't final: the owner may log in again on the same link.
  user.link.Login(user.login);
  ASSERT_TRUE(user.Wait([&] { return user.link.IsLinkReady(); }));
  service.KickOut("ann", "elsewhere");
  ASSERT_TRUE(user.Wait([&] { return user.kickouts.size() == 2; }));
  EXPECT_EQ(user.kickouts[1], "elsewhere");
  EXPECT_EQ(service.WaitFor("/p", 2).size(), 2u);
}

// The link starts to connect and falls back without having been connected. The service must have
// received nothing, so no token has gone to a server that didn't prove its name.
TEST(TanvelLink, TrustsOnlyTheServerItWants) {
  RoomService service;
  User user(service);
  for (const auto certificate : {Certificate::kWrongName, Certificate::kUnknownRoot, Certificate::kExpired}) {
    service.Present(certificate);
    user.Note([&] { user.states.clear(); });
    user.Login();
    ASSERT_TRUE(user.Wait([&] { return user.states.find("connecting off ") != std::string::npos; }));
    // Once the link has stopped, the states can be read without the lock.
    user.link.Stop();
    EXPECT_EQ(user.states.find("connected "), std::string::npos);
  }
  EXPECT_TRUE(service.Received().empty());

  service.Present(Certificate::kGood);
  // The good certificate holds for this name too.
  user.login.host = "localhost";
  user.LoginAndWait();

  service.Present(Certificate::kSilence);
  user.Login();
  ASSERT_TRUE(user.Wait([&] { return user.states.ends_with("connecting "); }));
  std::this_thread::sleep_for(50ms);  // into the handshake
  // Stop has to break off the handshake instead of waiting until it times out.
  const auto start = Clock::now();
  user.link.Stop();
  EXPECT_LT(Clock::now() - start, 2s);
}

TEST(TanvelLink, LeavesAConnectionThatIsNoGood) {
  RoomService service;
  TanvelLinkParam param = Fast();
  param.connect_timeout = 200ms;
  param.register_timeout = 200ms;
  param.read_idle_timeout = 400ms;
  User user(service, "ann", param);
  // Forgets what was before, so that a state counts only if it is reached from now on.
  const auto again = [&](const char* states) {
    user.Note([&] { user.states.clear(); });
    return user.Wait([&] { return user.states.find(states) != std::string::npos; });
  };

  service.Present(Certificate::kSilence);
  user.Login();
  EXPECT_TRUE(again("connecting off "));  // no handshake
  service.Disturb("/reg", Reply::kLose);
  service.Present(Certificate::kGood);
  EXPECT_TRUE(again("connected registering off "));  // no answer to the registration
  EXPECT_TRUE(again("registered "));
  EXPECT_TRUE(again("off "));  // nothing came: heartbeats are 8 s apart
  EXPECT_TRUE(again("registered "));
  std::string frame;
  // The frame has more than 200 bytes and one goes out every 10 ms, so it would take over 2 s, far
  // longer than the 400 ms without life. The last byte isn't sent, so the frame can't be
  // completed.
  linkproto_codec::Encode({}, 1, std::string(200, 'x'), frame);
  user.Note([&] { user.states.clear(); });
  bool left = false;
  for (std::size_t i = 0; i < frame.size() - 1 && !left; ++i) {  // bytes that take too long to become a frame
    service.SendBytes("ann", frame.substr(i, 1));
    left = user.Wait([&] { return !user.states.empty(); }, 10ms);
  }
  EXPECT_TRUE(left);
  EXPECT_TRUE(again("registered "));
  // Neither of these is a frame. The second one begins with the two right bytes and fails after
  // them.
  for (const char* bytes : {"GET / HTTP/1.1\r\n\r\n", "N!and then whatever"}) {
    user.Note([&] { user.states.clear(); });
    service.SendBytes("ann", bytes);
    EXPECT_TRUE(user.Wait(
        [&] { return user.states.find("off token? token connecting connected ") != std::string::npos; }));
    EXPECT_TRUE(user.Wait([&] { return user.link.IsLinkReady(); }));
  }
}

// Each comment wakes a sleeping phone over the connection that it has. It mustn't lose a living one, nor keep
// a dead one because it sleeps again each time before that is noticed.
TEST(TanvelLink, LeavesAConnectionBehindASleepOnlyWhenNobodyAnswers) {
  RoomService service;
  TanvelLinkParam param = Fast();
  param.check_interval = 1s;  // time for an answer before the link looks again
  User user(service, "ann", param);
  user.LoginAndWait();
  const auto sleep = [&](std::chrono::seconds time) {
    // Moves the elapsed clock forward as if the device had slept, without any waiting. The push
    // then stands for the comment that wakes it.
    nolm::base::ElapsedClock::slept = nolm::base::ElapsedClock::slept.load() + time;
    service.Push("ann", "comment");
  };
  // If the link has sent one heartbeat by now, there are three sleeps until the fourth. After each
  // one it asks with a heartbeat whether the connection lives, and the answer saves it. The single
  // registration below shows that the connection was the same throughout.
  for (std::size_t asked = service.WaitFor("/h").size(); asked < 4;) {
    sleep(60s);
    EXPECT_EQ(service.WaitFor("/h", ++asked).size(), asked);
  }
  EXPECT_TRUE(user.Wait([&] { return user.pushes.size() == 3; }));
  EXPECT_EQ(service.Received("/reg").size(), 1u);

  service.Disturb("/h", Reply::kLose, INT_MAX);  // the comments may be as old as the sleep
  const auto left = [&] { return user.states.find("registered off ") != std::string::npos; };
  // Each sleep is short and comes with a push. With the heartbeats unanswered, the link has to
  // leave after ten of them at the latest.
  for (int sleeps = 0; sleeps < 10 && !user.Wait(left, param.check_interval); ++sleeps) sleep(15s);
  EXPECT_TRUE(user.Wait(left, 0s));
  user.link.Stop();
  // The clock is shared by the whole process, and later tests expect it unshifted.
  nolm::base::ElapsedClock::slept = 0s;
}

// The radio has to wake up, too.
TEST(TanvelLink, KeepsAConnectionWhoseFirstAnswerBehindAShortSleepIsSlow) {
  RoomService service;
  service.SetAnswer(kCall, {});
  TanvelLinkParam param = Fast();
  param.check_interval = 1s;
  param.heartbeat_interval = 500ms;  // so that the service hears of each look
  User user(service, "ann", param);
  user.LoginAndWait();
  service.Disturb("/h", Reply::kHold, 2);
  const std::size_t before = service.Received("/h").size();
  // The connection now looks silent for as long as it may be. Two further heartbeats have to go
  // out while the answers are held, which shows that the link doesn't give up at its first look.
  nolm::base::ElapsedClock::slept = param.read_idle_timeout;
  EXPECT_GE(service.WaitFor("/h", before + 2).size(), before + 2);
  service.ReleaseReplies();
  EXPECT_EQ(user.Outcome(user.Request(kCall)), "||{}");
  EXPECT_EQ(service.Received("/reg").size(), 1u);
  user.link.Stop();
  nolm::base::ElapsedClock::slept = 0s;
}

// Whoever runs an application finds the reason in its log, and not a line for each attempt.
TEST(TanvelLink, TellsOnceWhyNobodyGetsIn) {
  // The handler captures nothing, so its counters are static. They are set to 0 again in case the
  // test runs more than once in a process.
  static std::atomic<int> certificates = 0, refusals = 0;
  certificates = refusals = 0;
  zunaloop::LogSettings log;
  log.min_severity = zunaloop::kError;
  log.handler = [](int, std::string_view line) {
    certificates += line.find("link not connected") != line.npos;
    refusals += line.find("registration refused, status=401") != line.npos;
  };
  zunaloop::SetLogSettings(log);
  RoomService service;
  User user(service);
  // A root that didn't sign the service's certificate, so no handshake succeeds. Four attempts
  // must leave one line.
  user.login.ca_list = {room_service::MakeRoot().Pem()};
  user.Login();
  ASSERT_TRUE(user.Wait([&] { return user.attempts.size() > 3; }));
  EXPECT_EQ(certificates, 1);

  user.link.Stop();
  user.login.ca_list = {service.ca()};
  service.RefuseRegistrations(401, 3);
  user.LoginAndWait();
  EXPECT_EQ(refusals, 1);
  zunaloop::SetLogSettings({});
}

TEST(TanvelLink, CarriesLargeBodies) {
  RoomService service;
  const std::string large(1 << 20, 'x');
  service.SetAnswer(kCall, {large, 200, "", ""});
  TanvelLinkParam param = Fast();
  param.read_idle_timeout = 10min;  // a busy machine takes its time to copy all that
  User user(service, "ann", param);
  user.LoginAndWait();
  std::vector<std::uint64_t> ids;
  // Eight requests of 1 MiB are on their way together, and as much comes back. The size expected
  // below has 2 more for the bars in front of the body.
  for (int i = 0; i < 8; ++i) ids.push_back(user.Request(kCall, true, large));
  for (const auto id : ids) EXPECT_EQ(user.Outcome(id).size(), 2 + large.size());
  for (const auto& call : service.Received(kCall)) EXPECT_EQ(call.body.size(), large.size());
}

sockaddr_in OnLoopback(std::uint16_t port) {
  return {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

/// A socket that listens on a free port.
int Listen(std::uint16_t* port) {
  // Port 0 lets the system choose, and getsockname tells which one it was. All three calls give 0
  // on success, so the chain stops at the first that fails. The caller closes the socket.
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address = OnLoopback(0);
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  EXPECT_FALSE(bind(listener, any, size) || listen(listener, 1) || getsockname(listener, any, &size));
  *port = ntohs(address.sin_port);
  return listener;
}

/// A line to the service for one connection, which carries so many bytes a second each way.
class SlowLine {
 public:
  // Connects to the service at once and accepts a single client on its own port. The thread
  // carries what the client sends, and a second one what the service sends. The small receive
  // buffer is set on the listener, from which the accepted socket inherits it.
  SlowLine(const RoomService& service, std::size_t rate) : rate_(rate) {
    const int little = 4096;  // what the line holds itself
    setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &little, sizeof little);
    const sockaddr_in to = OnLoopback(service.port());
    EXPECT_EQ(connect(service_, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    up_ = std::thread([this] {
      const int link = accept(listener_, nullptr, nullptr);
      std::thread down([&] { Carry(service_, link); });
      Carry(link, service_);
      down.join();
      close(link);
    });
  }
  ~SlowLine() {
    // Ends an accept that nobody has answered. A connection that exists has to be closed by one of
    // its ends, or the join waits, so the user must go before the line.
    shutdown(listener_, SHUT_RDWR);
    up_.join();
    close(service_);
    close(listener_);
  }

  std::uint16_t port = 0;

 private:
  void Carry(int from, int to) const {
    // At 50000 bytes a second the buffer has 2500, and a full one is followed by a pause of 50 ms.
    // A read of 1000 bytes pauses for 20 ms, so the rate holds for small pieces too.
    std::string bytes(rate_ / 20, 0);
    for (ssize_t size; (size = read(from, bytes.data(), bytes.size())) > 0;) {
      if (send(to, bytes.data(), static_cast<std::size_t>(size), MSG_NOSIGNAL) != size) break;
      std::this_thread::sleep_for(1000000us * size / rate_);
    }
    // Closes both directions of both sockets, which also ends the read of the thread that carries
    // the other way.
    for (const int end : {from, to}) shutdown(end, SHUT_RDWR);
  }

  const std::size_t rate_;
  // Writes the port, which has to be declared above it: members are set in that order, and the 0
  // would otherwise overwrite the number.
  const int listener_ = Listen(&port);
  const int service_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::thread up_;
};

// Each way, the line is busy for longer than it may be silent.
TEST(TanvelLink, TakesWhatComesOverASlowLineForASignOfLifeAndNotWhatGoes) {
  RoomService service;
  // 200000 bytes at 50000 a second take 4 s, and the link allows 3 s of silence. The answer
  // arrives because its parts count as life.
  const std::string large(200'000, 'x');
  service.SetAnswer(kCall, {large, 200, "", ""});
  const SlowLine line(service, 50'000);
  TanvelLinkParam param = Fast();
  param.read_idle_timeout = 3s;
  User user(service, "ann", param);
  user.login.port = line.port;
  user.LoginAndWait();
  EXPECT_EQ(user.Outcome(user.Request(kCall)).size(), 2 + large.size());

  // The system sends on for an application that was frozen, and to a server that has gone.
  user.Note([&] { user.states.clear(); });
  // This would take 10 s to send, and nothing comes back meanwhile. The link has to leave before
  // the service has the whole request.
  user.Request(kOther, false, std::string(500'000, 'x'));
  EXPECT_TRUE(user.Wait([&] { return !user.states.empty(); }));
  EXPECT_TRUE(service.Received(kOther).empty());
}

TEST(TanvelLink, ReadsNoFasterThanItsOwnerTakesPushes) {
  constexpr std::size_t kPushes = 300;
  RoomService service;
  auto times = Fast();
  times.read_idle_timeout = 2s;
  User user(service, "ann", times);
  std::promise<void> go;
  // The handler blocks until the test lets it go. The future is shared because a callback has to
  // be copyable, which a plain future isn't.
  user.link.SetPushHandler([&, ready = go.get_future().share()](const TanvelPush& push) {
    ready.wait();
    user.Note([&] { user.pushes.push_back(push.body); });
  });
  user.LoginAndWait();
  for (std::size_t i = 0; i < kPushes; ++i)
    service.SendFrame("ann", {.url = "/p", .id = NewId(), .body = std::string(1 << 16, 'x')});
  service.WaitFor("/p");
  // Longer than the 2 s of silence that are allowed. The link has stopped reading by itself here,
  // so the silence says nothing about the server.
  std::this_thread::sleep_for(2500ms);
  EXPECT_LT(service.Received("/p").size(), 50u) << "each push is acknowledged when it is read";
  go.set_value();
  EXPECT_TRUE(user.Wait([&] { return user.pushes.size() == kPushes; }));
  EXPECT_EQ(service.Received("/reg").size(), 1u) << "a link that waits for its owner isn't idle";
}

TEST(TanvelLink, WaitsForAnswersBehindPushesThatNobodyTakes) {
  RoomService service;
  service.SetAnswer(kCall, {});
  TanvelLinkParam param = Fast();
  param.request_timeout = 1s;
  User user(service, "ann", param);
  std::promise<void> go;
  user.link.SetPushHandler([&, ready = go.get_future().share()](const TanvelPush& push) {
    // Noted before the wait, so the test knows that the handler is blocked when it makes its
    // request.
    user.Note([&] { user.pushes.push_back(push.body); });
    ready.wait();
  });
  user.LoginAndWait();
  service.SendFrame("ann", {.url = "/p", .id = NewId(), .body = std::string(2 << 20, 'x')});
  EXPECT_TRUE(user.Wait([&] { return !user.pushes.empty(); }));
  const auto call = user.Request(kCall);
  // The answer may lie unread behind the push for longer than the request's 1 s. As it was the
  // link that didn't read, the request must not time out.
  std::this_thread::sleep_for(param.request_timeout + 100ms);
  go.set_value();
  EXPECT_EQ(user.Outcome(call), "||{}");
}

// After the large one the link waits for its owner, and it has read the next one by then: both must be told.
TEST(TanvelLink, HandsOnALargePushWithMoreBehindIt) {
  constexpr std::size_t kRecord = 16384;  // of TLS
  RoomService service;
  auto times = Fast();
  times.check_interval = 1h;  // nothing else may wake it up
  User user(service, "ann", times);
  user.LoginAndWait();
  // The sizes grow by one record each round, to meet different places at which a read can end.
  // Bytes that TLS has already taken from the socket don't make it readable again, so the link has
  // to come back to them without being woken.
  for (std::size_t round = 1; round <= 5; ++round) {  // since it reads several records at a time
    std::string both;
    for (const std::size_t size : {(2 << 20) + round * kRecord, kRecord + round}) {
      linkproto::LinkMsgHeader header;
      header.set_url("/p");
      header.set_msg_id(NewId());
      ASSERT_TRUE(linkproto_codec::Encode(header, 1, std::string(size, 'x'), both));
    }
    service.SendBytes("ann", both);
    ASSERT_TRUE(user.Wait([&] { return user.pushes.size() == 2 * round; }));
  }
}

TEST(TanvelLink, SpeaksPlainTcpToo) {
  std::uint16_t port = 0;
  const int listener = Listen(&port);
  std::jthread server([listener] {  // says 200 to every frame
    const int peer = accept(listener, nullptr, nullptr);
    char bytes[4096];
    std::string in;
    for (ssize_t count; (count = recv(peer, bytes, sizeof(bytes), 0)) > 0;) {
      in.append(bytes, static_cast<std::size_t>(count));
      linkproto::LinkMsgHeader header;
      std::uint16_t type;
      std::uint32_t offset, size;
      std::string out;
      // One read may bring several frames or a part of one, so whatever is complete is answered
      // and the rest waits for more. The answer uses the header that came, and with it the
      // request's id.
      while (linkproto_codec::Decode(in, header, type, offset, size) == linkproto_codec::kOk) {
        (*header.mutable_meta_kv())["httpStatus"] = "200";
        linkproto_codec::Encode(header, type, "plain", out);
        // A frame goes on for four bytes behind its body.
        in.erase(0, offset + size + 4);
      }
      send(peer, out.data(), out.size(), MSG_NOSIGNAL);
    }
    close(peer);
  });

  // Provides no more than the host and the certificate for the login. The port is replaced by that
  // of the plain server.
  RoomService unused;
  User user(unused);
  user.login.connection_type = ConnTypeEnum::kTcp;
  user.login.port = port;
  user.LoginAndWait();
  EXPECT_EQ(user.Outcome(user.Request(kCall)), "||plain");
  user.link.Stop();
  close(listener);
}

TEST(TanvelLink, LeavesAnAddressThatTheDeviceHasLost) {
  // Must come before the service and the link: it changes the calling thread, and threads made
  // later inherit the new network. A process with several threads can't make a user namespace, so
  // the second try asks for the network alone, which needs privileges.
  if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0 && unshare(CLONE_NEWNET) != 0)
    GTEST_SKIP() << "no network namespace of our own";
  const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
  ifreq loopback{};
  loopback.ifr_name[0] = 'l';
  loopback.ifr_name[1] = 'o';
  // Loopback is down in a new network namespace.
  loopback.ifr_flags = IFF_UP;
  ASSERT_EQ(ioctl(socket, SIOCSIFFLAGS, &loopback), 0);

  RoomService service;
  TanvelLinkParam param = Fast();
  param.adapter_missing_threshold = 50ms;
  User user(service, "ann", param);
  user.LoginAndWait();
  // Four times the threshold, during which an address that exists must not end the link.
  std::this_thread::sleep_for(200ms);
  EXPECT_TRUE(user.link.IsLinkReady());
  auto& address = reinterpret_cast<sockaddr_in&>(loopback.ifr_addr);
  address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK + 1);
  ASSERT_EQ(ioctl(socket, SIOCSIFADDR, &loopback), 0);
  EXPECT_TRUE(user.Wait([&] { return user.states.find("registered off ") != std::string::npos; }));
  close(socket);
}

TEST(TanvelLink, LivesThroughManyShortLives) {
  RoomService service;
  service.SetAnswer(kCall, {});
  const std::size_t threads = CountThreads();
  // The four workers draw their rounds from one counter. Each has a user name of its own, so that
  // it gets its own pushes.
  std::atomic<int> rounds = 200;
  std::vector<std::jthread> workers;
  for (int worker = 0; worker < 4; ++worker)
    workers.emplace_back([&, name = "user" + std::to_string(worker)] {
      while (rounds-- > 0) {
        User user(service, name);
        user.LoginAndWait();
        // Requests and a cancellation run beside pushes, lost connections, the logout and Stop. Id
        // 3 may be open, finished or not yet made by then.
        std::jthread other([&] {
          for (int i = 0; i < 10; ++i) user.Request(kCall);
          user.link.CancelRequest(3);
        });
        service.Push(name, "push");
        if (rounds % 2) service.DropConnections();  // everybody's
        EXPECT_TRUE(user.Wait([&] { return !user.pushes.empty(); }));
        user.Outcome(user.Request(kCall));
        if (rounds % 3) user.link.Logout();
        const auto end = Clock::now();
        // Two threads stop the link at once, and the call measured here must be quick whether it
        // comes first or second.
        std::jthread stop([&] { user.link.Stop(); });
        user.link.Stop();
        EXPECT_LT(Clock::now() - end, 2s);
        other.join();
        // Here an id may have no outcome, since asking for one leaves an empty entry, but two
        // would be wrong.
        for (const auto& [id, outcomes] : user.outcomes) EXPECT_LE(outcomes.size(), 1u);
      }
    });
  // Joins the workers, and with them ends all links, before the threads are counted.
  workers.clear();
  // One that asks the system for its addresses isn't waited for.
  EXPECT_TRUE(WaitForThreads(threads));
}

}  // namespace
