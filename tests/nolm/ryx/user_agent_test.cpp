/*
 * Drives a whole agent against a server in the same process and compares both sides: the frames
 * that reached the server, and what the owner and the single outcomes heard. A test first changes
 * settings or the server's handler, then starts the agent, and steers it by answering, holding
 * back or closing. The work is done on other threads, so a test waits for a visible state before
 * its next step. Many tests end by dropping the last reference to the agent, which has to end
 * whatever is pending. An outcome's text joins its results with semicolons, so one semicolon
 * betrays a second result.
 */
#include "nolm/ryx/user_agent.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <set>
#include <utility>

#include "nolm/base/clock.h"
#include "nolm/base/crypto.h"
#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/auth_service.h"
#include "nolm/ryx/push_listener.h"
#include "nolm/ryx/run_time_center.h"
#include "tests/nolm/ryx/fake_server.h"
#include "tests/nolm/ryx/owner.h"

using namespace nolm::ryx;
using nolm::base::ErrorResult;

namespace {

struct UserAgentTest : testing::Test {
  // The owner and the device id are handed over before the agent starts, as the first registration
  // already carries the token and the id.
  void Start(bool auto_run = true) {
    agent->set_delegate(owner);
    agent->set_did("device-1");
    agent->Start(auto_run);
  }
  template <class... Args>
  std::shared_ptr<Outcomes> Send(const Args&... args) {
    // Needs its full name, since the member of the same name hides the free function.
    return nolm::ryx::Send(*agent, args...);
  }
  // Counts requests by their uri and the agent's answers to pushes by their code, so Seen("200")
  // works as well. It counts in one copy, because frames may go on coming meanwhile.
  std::size_t Seen(const std::string& what) {
    const auto seen = server.seen();
    return static_cast<std::size_t>(std::count(seen.begin(), seen.end(), what));
  }

  FakeServer server;  // outlives the agent
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  std::shared_ptr<UserAgent> agent = CreateUserAgent("mark");
};

TEST_F(UserAgentTest, RegistersThenSendsWhatWaited) {
  Start(false);
  const auto waits = Send("/r/a", "one");
  // The false says that it needs no registration. That is why it arrives ahead of /reg, although
  // it was sent after the other one.
  const auto goes = Send("/pub", "two", false);
  agent->StartAutoRun();
  EXPECT_TRUE(Eventually([&] { return waits->text() == "200 one" && goes->text() == "200 two"; }));
  EXPECT_EQ(server.seen(), (std::vector<std::string>{"/pub", "/reg", "/r/a"}));
  EXPECT_EQ(owner->heard(), "status 2; status 3; status 4; session session-1; status 5; ");

  const auto frames = server.frames();
  // The nine bytes of the body are what len announces. The literal is broken before the d, which
  // would otherwise be read as another digit of the hex escape.
  const std::string tail =
      "\ndid:device-1\ndt:p\ntoken:token-1\nvhost:h\nlen:9\n\n"
      "\x83\x05\x01\x08\xa1u\x09\xa1"
      "d";
  EXPECT_TRUE(frames[1].starts_with("RYX /reg\nmid:") && frames[1].ends_with(tail)) << frames[1];
  EXPECT_EQ(frames[2].find("did:"), std::string::npos) << "it is known by now: " << frames[2];
}

TEST_F(UserAgentTest, EveryAnswerToARegistrationHasItsResult) {
  // What the server replies to one registration, and what both the caller and the owner must hear
  // of it. The result is made of success, error code and status, in this order.
  struct Case {
    int code;
    std::string body;
    bool sid;
    std::string result, heard;  // after the connection was made
  };
  const std::string closed = "status 3; status 1; disconnect; ";
  const std::string exception =
      "\x82\x01\xa3"
      "old"
      "\x02\xa1"
      "r";
  // 200 and 299 with a readable body both register. An error code inside a 200 is passed on, as
  // the 7 shows, and an unreadable body becomes -11; both end with status 500. A 401 keeps the
  // connection and asks the owner for another token, a 418 ends it without a return to status 3,
  // and a 503 is treated like an unreadable answer.
  const Case cases[] = {
      {200, "\x80", true, "1 0 -1", "session s; status 5; "},
      {299, "\x80", true, "1 0 -1", "session s; status 5; "},
      {200, "\x81\x04\x07", false, "0 7 500", closed},
      {200, "\xc1", true, "0 -11 500", closed},
      {401, exception, false, "0 old 401", "status 3; new token for 401; "},
      {401, "", false, "0 -11 401", "status 3; new token for 401; "},
      {418, "", false, "0 -11 418", "status 1; disconnect; "},
      {503, "", false, "0 -11 500", closed},
      {0, "", false, "0 -3 -1", closed},  // no answer
  };
  // Lets the case without an answer end after 300 ms.
  Setting::Update([](Setting& setting) { setting.times.registration = 300; });
  for (const Case& c : cases) {
    SCOPED_TRACE(c.code);
    server.handler = [&c](const auto& link, const auto& frame) {
      if (c.code == 0) return;
      link->Reply(static_cast<const Request&>(*frame), c.code, c.body, {{"reg-sid", c.sid ? "s" : ""}});
    };
    const auto owner = std::make_shared<Owner>();
    const auto agent = CreateUserAgent("");
    agent->set_delegate(owner);
    // With this and Start(false) only CheckAuth brings up a connection. Otherwise the agent could
    // connect again after a loss, and the exact comparison of what was heard would fail.
    agent->SetEnableAutoConnect(false);
    agent->Start(false);
    std::atomic<int> calls = 0;
    std::string result;
    agent->CheckAuth([&](bool success, const ErrorResult& error) {
      result = std::to_string(success) + " " + error.code + " " + std::to_string(error.status);
      // Raised after the result is written: the test reads the result only when it has seen the
      // count, so it needs no lock.
      ++calls;
    });
    const std::string heard = "status 2; status 3; status 4; " + c.heard;
    EXPECT_TRUE(Eventually([&] { return calls == 1 && owner->heard() == heard; }, std::chrono::seconds(20)))
        << owner->heard();
    EXPECT_EQ(result, c.result);
  }
}

// It was refused on another connection first, and the owner has exchanged it.
TEST_F(UserAgentTest, ARegistrationWithAnOldTokenGoesOnWithTheNewOne) {
  server.handler = [](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    if (request.GetHeaderValueByName("token") != "token-1") return FakeServer::Answer(link, frame);
    link->Reply(request, 401);
  };
  owner->act = [this](const std::string& what) {
    // The first registration is on its way with token-1 when the owner changes it. When the 401
    // comes, the agent finds another token than the refused one and registers with that, so no
    // "new token for 401" is heard.
    if (what.starts_with("status 4")) owner->token = "token-2";
  };
  Start(false);
  std::promise<bool> registered;
  agent->CheckAuth([&](bool success, const ErrorResult&) { registered.set_value(success); });
  EXPECT_TRUE(registered.get_future().get());
  EXPECT_EQ(owner->heard(),
            "status 2; status 3; status 4; status 3; status 4; session session-1; status 5; ");
}

TEST_F(UserAgentTest, AfterALossOnlyWhatMayIsSentAgain) {
  std::atomic<int> links = 0;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    if (request.uri == "/reg") ++links;
    // The first connection answers nothing but its registration, so both requests are pending when
    // it is closed. Any later one answers everything.
    if (request.uri == "/reg" || links > 1) FakeServer::Answer(link, frame);
  };
  Start();
  const auto plain = Send("/r/plain");
  // The last argument allows it to be sent again; the plain one above fails with the connection.
  const auto again = Send("/r/again", "x", true, true);
  ASSERT_TRUE(Eventually([&] { return Seen("/r/plain") == 1 && Seen("/r/again") == 1; }));
  server.link()->Close();
  EXPECT_TRUE(Eventually([&] { return plain->text() == "-1 0" && again->text() == "200 x"; }));
  EXPECT_EQ(server.seen(), (std::vector<std::string>{"/reg", "/r/plain", "/r/again", "/reg", "/r/again"}));
  const auto frames = server.frames();
  // Fourteen characters reach from "mid:" to the digit behind the id. The id stays the same when
  // the request is sent again, and only this digit goes from 0 to 1.
  const auto mid = [](const std::string& frame) { return frame.substr(frame.find("mid:"), 14); };
  EXPECT_EQ(mid(frames[2]).back(), '0');
  EXPECT_EQ(mid(frames[4]), mid(frames[2]).substr(0, 13) + "1");
}

TEST_F(UserAgentTest, ALossWhileRegisteringIsReportedOnce) {
  server.handler = [](const auto& link, const auto&) { link->Close(); };
  agent->SetEnableAutoConnect(false);
  Start(false);
  std::atomic<int> calls = 0;
  // A success would add 100 and a second failure would make 2, so a count of 1 means one failure
  // and nothing else.
  agent->CheckAuth([&](bool success, const ErrorResult&) { calls += success ? 100 : 1; });
  EXPECT_TRUE(Eventually([&] { return calls == 1 && owner->Heard("disconnect"); }));
  // Ends the agent before the comparison, so that a second report on its way out would be noticed
  // too.
  agent = nullptr;
  EXPECT_EQ(owner->heard(), "status 2; status 3; status 4; status 1; disconnect; ");
}

TEST_F(UserAgentTest, ASlowConnectionIsReportedAndStillTaken) {
  Setting::Update([](Setting& setting) { setting.times.connect = 20; });
  server.accepts = false;
  Start();
  // After 20 ms the attempt is reported as failed and the next one is announced, but the link
  // itself stays open and waiting.
  EXPECT_TRUE(
      Eventually([&] { return owner->Heard("connect failed -3; status 2; status 1; connect failed"); }));
  server.link()->Accept();
  EXPECT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  // The slow link was taken as it was, and none has been given up for it.
  EXPECT_EQ(server.closed(), 0);
  agent->DisconnectOnce();
  EXPECT_TRUE(Eventually([&] { return owner->Heard("disconnect; status 2; status 1; connect failed"); }));
  agent = nullptr;
  // One was closed by DisconnectOnce; the other was still waiting to be accepted when the agent
  // went.
  EXPECT_EQ(server.closed(), 2);
}

TEST_F(UserAgentTest, WithoutATransportTheConnectFails) {
  Setting::Update([](Setting& setting) { setting.conn_factories.clear(); });
  Start();
  EXPECT_TRUE(Eventually([&] { return owner->Heard("connect failed -6"); }));
}

// Answers a model with 1 at once and hands the ack of one with 2 to the test, which uses it too
// late. The promise can be set once, so only one such push may be sent.
struct Listener : PushListener<RpcRegModel> {
  void Dispatch(const RpcRegModel& model, const std::shared_ptr<AckStatus>& ack) override {
    if (model.number5.value == 1) ack->SendAckWithStatus(201);
    if (model.number5.value == 2) late.set_value(ack);
  }
  std::promise<std::shared_ptr<AckStatus>> late;
};

TEST_F(UserAgentTest, PushesAreAnsweredOnce) {
  const auto listener = std::make_shared<Listener>();
  agent->Subscribe("/push", listener);
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  // A push that nobody listens to and one whose body can't be read both get a 400. The last one is
  // left without an ack, so the agent answers 408 itself.
  const std::pair<const char*, const char*> cases[] = {
      {"RYX /!\nmid:m 0\n\n", "200"},
      {"RYX /unknown\nmid:m 0\n\n", "400"},
      {"RYX /push\nmid:m 0\nlen:3\n\n\x81\x05\x01", "201"},
      {"RYX /push\nmid:m 0\nlen:1\n\n\xc1", "400"},
      {"RYX /push\nmid:m 0\nlen:3\n\n\x81\x05\x02", "408"},
  };
  std::vector<std::string> expected = {"/reg"};
  for (const auto& [push, answer] : cases) {
    // Shortened only for the push that is meant to run out of time, so a slow machine can't turn
    // the other answers into a 408.
    if (answer == std::string("408")) Setting::Update([](Setting& setting) { setting.times.push = 100; });
    server.link()->SendBytes(push);
    expected.push_back(answer);
    // Compares the whole list, so a second answer to an earlier push would be noticed as well.
    EXPECT_TRUE(Eventually([&] { return server.seen() == expected; })) << push;
    EXPECT_NE(server.frames().back().find("mid:m 0\n"), std::string::npos);
  }
  // The 408 has already gone out, so this ack must not send anything.
  listener->late.get_future().get()->SendAckWithStatus(200);
  // Comes behind whatever the late ack might have sent. Once it is answered, such a frame would
  // stand before /r/a in the list.
  EXPECT_TRUE(Eventually([&, sent = Send("/r/a")] { return sent->text() == "200 x"; }));
  expected.push_back("/r/a");
  EXPECT_EQ(server.seen(), expected);
}

TEST_F(UserAgentTest, FilesTravelOnConnectionsOfTheirOwn) {
  Setting::Update([](Setting& setting) {
    setting.times.idle = 1000;  // no busy machine takes so long between two uploads
    setting.times.check_idle = 10;
  });
  std::mutex mutex;
  std::vector<std::pair<std::shared_ptr<Link>, std::shared_ptr<Request>>> held;  // all are answered at once
  std::size_t enough = 1;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto request = std::static_pointer_cast<Request>(frame);
    if (request->uri != "/upload") return FakeServer::Answer(link, frame);
    std::lock_guard lock(mutex);
    // Nothing is answered until enough uploads have arrived. With 5, all five must be on their way
    // at the same time, or the test would wait in vain.
    held.push_back({link, request});
    if (held.size() < enough) return;
    // Empties the list before answering, so the next batch starts from none.
    for (const auto& [link, request] : std::exchange(held, {})) link->Reply(*request, 200);
  };
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  const auto upload = [&] {
    const auto outcome = std::make_shared<Outcomes>();
    outcome->site_id = SiteType::UploadSite;
    agent->SendRequest(std::make_shared<Request>("/upload"), outcome);
    return outcome;
  };
  for (int i = 0; i < 3; ++i)
    EXPECT_TRUE(Eventually([outcome = upload()] { return outcome->text() == "200 "; }));
  // One registration for the master and one for uploads: three uploads, each sent after the answer
  // to the last, use the same connection.
  EXPECT_EQ(Seen("/reg"), 1 + 1) << "nobody used the first one any more";
  enough = 5;
  std::vector<std::shared_ptr<Outcomes>> outcomes;
  for (int i = 0; i < 5; ++i) outcomes.push_back(upload());
  for (const auto& outcome : outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
  EXPECT_TRUE(Eventually([&] { return server.closed() == 3; })) << "they go when they are idle";
  // The first upload connection is used again and two more are made. With the master that makes
  // four registrations.
  EXPECT_EQ(Seen("/reg"), 1 + 3) << "five requests share three connections";

  enough = 1;
  const auto late = upload();
  EXPECT_TRUE(Eventually([&] { return late->text() == "200 "; }));
  std::atomic<bool> out = false;
  agent->Logout([&] { out = true; });
  // The three idle ones, the one for the late upload and the master make five.
  EXPECT_TRUE(Eventually([&] { return out && server.closed() >= 5; }));
  agent = nullptr;  // the server may still hold the mutex
}

TEST_F(UserAgentTest, ARequestWaitsForTheConnectionThatRegistersForIt) {
  std::vector<std::pair<std::shared_ptr<Link>, std::shared_ptr<Request>>> held;  // on the network loop
  server.handler = [&](const auto& link, const auto& frame) {
    const auto request = std::static_pointer_cast<Request>(frame);
    // Picks out the registrations of the upload connections; the master's doesn't have this header
    // and is answered at once.
    if (request->GetHeaderValueByName("subscribe") != "false") return FakeServer::Answer(link, frame);
    held.push_back({link, request});
    // Both must be registering at once before either is answered. Had the second request just
    // waited for the first connection, a second registration wouldn't come and nobody would get an
    // answer.
    if (held.size() < 2) return;
    for (const auto& [link, request] : held) link->Reply(*request, 200, "\x80");
  };
  Start();
  std::vector<std::shared_ptr<Outcomes>> outcomes;
  for (int i = 0; i < 2; ++i) {
    outcomes.push_back(std::make_shared<Outcomes>());
    outcomes.back()->site_id = SiteType::UploadSite;
    agent->SendRequest(std::make_shared<Request>("/upload"), outcomes.back());
  }
  for (const auto& outcome : outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
  EXPECT_EQ(Seen("/reg"), 1 + 2);
}

TEST_F(UserAgentTest, AQuietServerIsAskedAndThenGivenUp) {
  std::atomic<bool> answers = true;
  server.handler = [&](const auto& link, const auto& frame) {
    // Registrations are answered even in the silent phase, so the agent can come back on a new
    // connection.
    if (answers || static_cast<const Request&>(*frame).uri == "/reg") FakeServer::Answer(link, frame);
  };
  Setting::Update([](Setting& setting) {
    setting.times.idle = 200;
    setting.times.ping = 20;
  });
  // This belongs to the whole process, not to the agent, and is put back at the end so that later
  // tests don't ping every 20 ms.
  DisasterStrategy::GetInstance().heartbeat_interval = 20;
  Start();
  EXPECT_TRUE(Eventually([&] { return Seen("/!") > 2; }));
  EXPECT_EQ(Seen("/reg"), 1);
  // Now the server neither reads nor answers. Unread pings are no proof of a dead server, so 500
  // ms pass without a disconnect, although a ping may take only 20.
  answers = server.is_read = false;
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_FALSE(owner->Heard("disconnect")) << "its answers may be there";
  // The pings are read now and still get no answer, which does count: the agent gives up and
  // registers a second time.
  server.is_read = true;
  EXPECT_TRUE(Eventually([&] { return owner->Heard("disconnect") && Seen("/reg") == 2; }));
  agent = nullptr;  // its pings would still ask for `answers`
  DisasterStrategy::GetInstance().heartbeat_interval = 42000;
}

TEST_F(UserAgentTest, ALinkThatDiedWhileTheDeviceSleptIsFoundOut) {
  std::atomic<int> dead = 0;  // so many connections are
  server.handler = [&](const auto& link, const auto& frame) {
    // Every registration stands for a connection. With dead at 1 the first one answers nothing but
    // /reg, and as soon as a second /reg has been seen everything is answered again.
    if (frame->StartLine() == "RYX /reg" || Seen("/reg") > static_cast<std::size_t>(dead))
      FakeServer::Answer(link, frame);
  };
  // Moves the clock's count of time asleep on by ten minutes, instead of waiting for them.
  const auto sleep = [&slept = nolm::base::ElapsedClock::slept] {
    slept = slept.load() + std::chrono::minutes(10);
  };
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));

  const std::int64_t time = RunTimeCenter::GetInstance().service_time();
  sleep();
  // Ten minutes are 600,000 ms: the time asleep has to be part of the service time.
  EXPECT_GE(RunTimeCenter::GetInstance().service_time(), time + 600'000);
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(Eventually([sent = Send("/r/a")] { return sent->text() == "200 x"; }));
  EXPECT_EQ(Seen("/!"), 1) << "by the second request it is known to live";
  EXPECT_EQ(server.seen()[1], "/!") << "nor does its answer wait until a large request has left";

  // Short only from here on, where pings are meant to fail. Before, a slow machine might have
  // taken the living link for dead.
  Setting::Update([](Setting& setting) { setting.times.ping = 50; });
  dead = 1;
  sleep();
  // May be sent again, so it survives the dead link and is answered on the second connection.
  const auto again = Send("/r/a", "x", true, true);
  EXPECT_TRUE(Eventually([&] { return again->text() == "200 x"; }));
  EXPECT_EQ(Seen("/reg"), 2);

  dead = 2;
  // Asks the server without any sleep before it. Of the three pings by now, one was for each sleep
  // and this is the third.
  agent->EnterForeground();
  EXPECT_TRUE(Eventually([&] { return Seen("/reg") == 3; }));
  EXPECT_EQ(Seen("/!"), 3);

  dead = 3;
  agent->EnterForeground();
  // The ping must have arrived before the old push is sent, so that the push comes in while the
  // agent waits for the answer. It may not be taken for that answer.
  ASSERT_TRUE(Eventually([&] { return Seen("/!") == 4; }));
  server.link()->SendBytes("RYX /old\nmid:m 0\n\n");  // it has lain in the socket
  EXPECT_TRUE(Eventually([&] { return Seen("/reg") == 4; }));

  dead = 4;  // and no sleep
  // Neither a sleep nor a return to the foreground prompts a ping here. That the request stays
  // unanswered has to be enough to find the link dead.
  const auto awake = Send("/r/a", "x", true, true);
  EXPECT_TRUE(Eventually([&] { return awake->text() == "200 x"; }));
}

TEST_F(UserAgentTest, APingThatWaitsBehindALargeRequestEndsNothing) {
  Setting::Update([](Setting& setting) { setting.times.ping = 2000; });
  // Only registrations are answered, so the ping stays without an answer in both halves of the
  // test.
  server.handler = [](const auto& link, const auto& frame) {
    if (frame->StartLine() == "RYX /reg") FakeServer::Answer(link, frame);
  };
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  const auto link = server.link();
  // Lets the server take what was sent a little at a time, about every 10 ms, until the condition
  // holds.
  const auto take_until = [&](auto condition) {
    return Eventually([&] {
      link->Take();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      return condition();
    });
  };
  // Stands ahead of the ping in what is to be written, and holds it back while the server takes so
  // little.
  Send("/r/large", nolm::base::RandomBytes(1000));
  agent->EnterForeground();
  // 500 ms more than a ping may take. If its time ran from when it was queued, the connection
  // would be gone by the end of this.
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2500);
  take_until([&] { return std::chrono::steady_clock::now() > end; });
  EXPECT_FALSE(owner->Heard("disconnect"));

  link->SendBytes("RYX /!\nmid:m 0\n\n");  // it lived until now
  ASSERT_TRUE(Eventually([&] { return Seen("200") == 1; }));
  // Takes a large piece at once, so that the rest of the request and the ping behind it can leave.
  // Now the time for its answer does run.
  link->Take(2000);
  EXPECT_TRUE(take_until([&] { return owner->Heard("disconnect"); }))
      << "what leaves behind it doesn't count";
}

TEST_F(UserAgentTest, AnAnswerFromBeforeASleepDoesntSetTheClock) {
  auto& center = RunTimeCenter::GetInstance();
  constexpr std::int64_t kTime = 1'000'000'000'000;
  center.set_service_time(kTime, 0);
  server.handler = [](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    if (request.uri != "/!") return FakeServer::Answer(link, frame);
    auto& slept = nolm::base::ElapsedClock::slept;
    slept = slept.load() + std::chrono::minutes(10);
    // Bears the time from before the sleep that was just added. Taking it over would set the clock
    // back by ten minutes.
    link->Reply(request, 200, "", {{"server-timestamp", std::to_string(kTime)}});
  };
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  agent->EnterForeground();
  // Sent behind the ping and answered behind it, so the old time has been dealt with when this
  // outcome is there.
  ASSERT_TRUE(Eventually([sent = Send("/r/a")] { return sent->text() == "200 x"; }));
  EXPECT_GE(center.service_time(), kTime + 600'000);
}

TEST_F(UserAgentTest, ALostNetworkClosesAndAReturningOneRegisters) {
  Start();
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  // Keeps the agent from connecting by itself, so the loss of the network is not followed by
  // further attempts.
  agent->SetEnableAutoConnect(false);
  NotifyNetworkChange(false);
  EXPECT_TRUE(Eventually([&] { return owner->Heard("disconnect"); }));
  // Turned off before the network returns, so that the return alone registers nothing and the
  // count stays at 1. Turning it on again makes up for it.
  agent->SetEnableAutoAuth(false);
  NotifyNetworkChange(true);
  EXPECT_EQ(Seen("/reg"), 1);
  agent->SetEnableAutoAuth(true);
  EXPECT_TRUE(Eventually([&] { return Seen("/reg") == 2; }));
}

TEST_F(UserAgentTest, ARefusedRefreshTokenIsToldFromAFailure) {
  struct Case {
    int code;
    std::string error, outcome;
  };
  // Read by the handler on another thread. It changes only between two refreshes, when no request
  // is on its way.
  Case c;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    // The registration stays unanswered throughout, so refreshing a token must work without one.
    if (request.uri == "/reg") return;
    EXPECT_EQ(request.body,
              "\x83\x01\xa3old\x02\xa3key\x03\xa8"
              "device-1");
    std::string body = "\x81\x01";
    // The byte ahead of the text is 0xa0 plus its length: "new" gets 0xa3 and "110100" gets 0xa6.
    body += static_cast<char>(0xa0 + c.error.size());
    link->Reply(request, c.code, body + c.error);
  };
  Setting::Update([](Setting& setting) { setting.app_key = "key"; });
  Start();
  // A 401 means an invalid token whatever its code. With a 500 the code decides: 110100 and 119800
  // count as invalid, while their neighbours 110101 and 119799 are passed on as failures.
  for (const Case& each : {Case{200, "new", "new"}, Case{401, "1", "invalid"}, Case{500, "110100", "invalid"},
                           Case{500, "110101", "110101"}, Case{500, "119799", "119799"},
                           Case{500, "119800", "invalid"}, Case{500, "101002", "invalid"}}) {
    c = each;
    std::promise<std::string> outcome;
    RefreshToken(
        agent, "old", [&](const OAuthModel& tokens) { outcome.set_value(tokens.access_token.value); },
        [&] { outcome.set_value("invalid"); },
        [&](const ErrorResult& error) { outcome.set_value(error.code); });
    EXPECT_EQ(outcome.get_future().get(), each.outcome);
  }
}

TEST_F(UserAgentTest, AnAgentMayOutliveTheEngine) {
  server.handler = [](const auto& link, const auto& frame) {
    if (static_cast<const Request&>(*frame).uri == "/reg") FakeServer::Answer(link, frame);
  };
  Start();
  const auto pending = Send("/r/a");
  ASSERT_TRUE(Eventually([&] { return Seen("/r/a") == 1; }));
  DispatchManager::Destroy();
  // With the engine gone, a request is refused with -2, and its outcome still comes.
  EXPECT_TRUE(Eventually([late = Send("/r/b")] { return late->text() == "-1 -2"; }));
  std::atomic<bool> over = false;
  // The agent stays with the engine it began with: one that another thread starts in the meantime
  // must not take its requests, nor may its end disturb them.
  std::thread engines([&] {  // others begin and end meanwhile
    while (!over) {
      DispatchManager::GetInstance();
      DispatchManager::Destroy();
    }
  });
  std::vector<std::shared_ptr<Outcomes>> late;
  for (int i = 0; i < 2000; ++i) late.push_back(Send("/r/c"));
  over = true;
  engines.join();
  for (const auto& outcome : late) EXPECT_TRUE(Eventually([&] { return outcome->text() == "-1 -2"; }));
  agent = nullptr;
  // Read without waiting: whatever is pending has to be ended before the reset above returns.
  EXPECT_EQ(pending->text(), "-1 -13");
}

TEST_F(UserAgentTest, RefusedRequestsHearOfIt) {
  std::promise<std::string> result;
  // The agent hasn't been started, so the check is refused at once instead of waiting for a
  // connection.
  agent->CheckAuth([&](bool success, const ErrorResult& error) {
    result.set_value(std::to_string(success) + " " + error.code);
  });
  EXPECT_EQ(result.get_future().get(), "0 -2");
  server.handler = [](const auto& link, const auto& frame) {
    if (static_cast<const Request&>(*frame).uri == "/reg") FakeServer::Answer(link, frame);
  };
  Start();
  // A line break in the uri would add a line of its own to the frame, so such a request is refused
  // with -1.
  EXPECT_TRUE(Eventually([broken = Send("/r/a\nmid:1 1")] { return broken->text() == "-1 -1"; }));

  const auto request = std::make_shared<Request>("/r/twice");
  const auto first = std::make_shared<Outcomes>(), second = std::make_shared<Outcomes>();
  agent->SendRequest(request, first);
  // The same request is already on its way, so only this second call is refused. The first one
  // stays pending until the logout ends it with -13.
  agent->SendRequest(request, second);
  EXPECT_TRUE(Eventually([&] { return second->text() == "-1 -2"; }));
  std::atomic<bool> out = false;
  agent->Logout([&] { out = true; });
  EXPECT_TRUE(Eventually([&] { return out && first->text() == "-1 -13"; }));
}

// A caller that tries again whenever it fails would fill its stack if the failure came inside its call.
TEST_F(UserAgentTest, NoOutcomeComesInsideTheCall) {
  constexpr int kEnough = 20000;
  struct Stubborn : RequestContext, std::enable_shared_from_this<Stubborn> {
    void OnFailure(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>&) override {
      // Each failure sends the request again from inside the outcome, 20,000 times in all. The
      // agent isn't started, so each attempt fails.
      if (++failures < kEnough) agent->SendRequest(request, shared_from_this());
    }
    UserAgent* agent;
    std::atomic<int> failures = 0;
  };
  const auto context = std::make_shared<Stubborn>();
  context->agent = agent.get();
  agent->SendRequest(std::make_shared<Request>("/r/a"), context);
  EXPECT_TRUE(Eventually([&] { return context->failures == kEnough; }));

  const auto caller = std::this_thread::get_id();
  std::atomic<int> elsewhere = 0;
  // Adds 1 only when it is called on another thread than the caller's. An outcome given inside the
  // call would add 0, and the count below would stay under 3.
  const auto note = [&](const auto&...) { elsewhere += std::this_thread::get_id() != caller; };
  // An empty upload, a missing download and a logout before any start: all three can be decided at
  // once, and must still report later.
  agent->SendRequest(std::make_shared<FileUploadTask>(), nullptr, nullptr, nullptr, note);
  agent->SendRequest(std::shared_ptr<FileDownloadTask>(), nullptr, nullptr, nullptr, note);
  agent->Logout(note);
  EXPECT_TRUE(Eventually([&] { return elsewhere == 3; }));
}

TEST_F(UserAgentTest, OutcomesComeOnTheLoopThatTheSettingsName) {
  Setting::Update([](Setting& setting) { setting.direct_callback_uris.push_back("/r/direct"); });
  struct Where : Outcomes {
    void OnSuccess(const std::shared_ptr<Request>& request,
                   const std::shared_ptr<Response>& response) override {
      // Noted before the text is written, as the test reads it as soon as the text is there.
      on_callback_loop = agent->IsRunInCallbackThread();
      Outcomes::OnSuccess(request, response);
    }
    UserAgent* agent = nullptr;
    bool on_callback_loop = false;
  };
  Start();
  for (const auto& [uri, on_callback_loop] :
       std::map<std::string, bool>{{"/r/direct", false}, {"/r/a", true}}) {
    const auto where = std::make_shared<Where>();
    where->agent = agent.get();
    agent->SendRequest(std::make_shared<Request>(uri), where);
    EXPECT_TRUE(Eventually([&] { return where->text() == "200 "; }));
    EXPECT_EQ(where->on_callback_loop, on_callback_loop) << uri;
  }
}

TEST_F(UserAgentTest, ARequestForALostConnectionGetsANewOne) {
  Start();
  for (const auto site : {SiteType::HugeUploadSite, SiteType::HugeDownloadSite, SiteType::UploadSite}) {
    const auto outcome = std::make_shared<Outcomes>();
    outcome->site_id = site;
    // There is no such connection. The request may neither fail nor wait for it, but gets a new
    // one.
    outcome->expect_connect_id = 77;
    agent->SendRequest(std::make_shared<Request>("/upload"), outcome);
    EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
  }
  // The three kinds of site share nothing, so each request brings a registration of its own beside
  // the master's.
  EXPECT_EQ(Seen("/reg"), 1 + 3);
}

TEST_F(UserAgentTest, RequestsDontHurryAServerThatRegistersAndCloses) {
  constexpr std::chrono::milliseconds kPause(50);
  Setting::Update([&](Setting& setting) { setting.times.check_connection = kPause.count(); });
  server.handler = [](const auto& link, const auto& frame) {
    FakeServer::Answer(link, frame);
    link->Close();
  };
  const auto begin = std::chrono::steady_clock::now();
  Start();
  EXPECT_TRUE(Eventually([&] {
    // Sends another request with every poll; none of them may shorten the pause before the next
    // connection.
    Send("/r/a", "");
    return Seen("/reg") >= 6;
  }));
  // Six registrations have five pauses between them. Five of 50 ms would make 250, but 375 are
  // asked for, so on average a pause must last at least one and a half times the setting.
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 5 * kPause * 3 / 2);
}

TEST_F(UserAgentTest, ACallersTokenIsTheOneThatIsChecked) {
  agent->SetEnableAutoConnect(false);
  Start(false);
  for (const std::string token : {"caller-1", "caller-2"}) {
    std::promise<bool> result;
    const auto info = std::make_shared<SubscribeExternInfo>();
    // Refers to the loop's own variables, which is possible because the result is awaited before
    // the round ends.
    info->token = [&] { return token; };
    info->make_body = [](const auto& request) { request->body = "body"; };
    info->callback = [&](bool success, const auto&) { result.set_value(success); };
    agent->CheckAuthWithExternInfo(info);
    EXPECT_TRUE(result.get_future().get());
    // Nothing else is sent, so the last frame is the registration.
    const std::string frame = server.frames().back();
    EXPECT_NE(frame.find("token:" + token), std::string::npos) << frame;
    EXPECT_TRUE(frame.ends_with("\nbody")) << frame;
    // Without this the second caller would find a registered connection, and its token might not
    // be sent.
    agent->DisconnectOnce();
  }
}

TEST_F(UserAgentTest, WhoeverGivesATokenMayActThere) {
  server.accepts = false;
  agent->SetEnableAutoConnect(false);
  Start(false);
  std::promise<bool> result;
  auto info = std::make_shared<SubscribeExternInfo>();
  info->token = [this, asked = 0, token = std::string(100, 't')]() mutable {
    // Kept apart from the counter, because the call below asks for a token again and raises it.
    // Turn 2 must still return the token after turn 3 has returned none.
    const int turn = ++asked;
    if (turn == 2) agent->TriggerAuth();  // asks again at once, and gives up without a token
    return turn == 3 ? "" : token;
  };
  info->callback = [&](bool success, const auto&) { result.set_value(success); };
  // Leaves the agent as the only holder of the info. It must keep it alive while the token
  // function runs, even if the check is given up inside that function.
  agent->CheckAuthWithExternInfo(std::exchange(info, nullptr));
  ASSERT_TRUE(Eventually([&] { return server.link() != nullptr; }));
  server.link()->Accept();
  EXPECT_FALSE(result.get_future().get());
  EXPECT_TRUE(Eventually([&] { return Seen("/reg") == 1; }));
}

TEST_F(UserAgentTest, AConnectionThatIsWaitedOnIsNotIdle) {
  std::promise<std::pair<std::shared_ptr<Link>, std::shared_ptr<Request>>> asked;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto request = std::static_pointer_cast<Request>(frame);
    // The promise can be set once, so an upload that was sent a second time would be noticed here.
    request->uri == "/upload" ? asked.set_value({link, request}) : FakeServer::Answer(link, frame);
  };
  Setting::Update([](Setting& setting) {
    setting.times.idle = 30;
    setting.times.check_idle = 5;
  });
  Start();
  const auto outcome = std::make_shared<Outcomes>();
  outcome->site_id = SiteType::UploadSite;
  agent->SendRequest(std::make_shared<Request>("/upload"), outcome);
  const auto [link, request] = asked.get_future().get();
  // Five times the idle limit of 30 ms, with a look every 5. If waiting for an answer counted as
  // idle, the connection would be closed and the upload would fail.
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
  link->Reply(*request, 200, "late");
  EXPECT_TRUE(Eventually([&] { return outcome->text() != ""; }));
  EXPECT_EQ(outcome->text(), "200 late");
}

TEST_F(UserAgentTest, NoAttemptOutlivesTheWishForIt) {
  Setting::Update([](Setting& setting) { setting.times.connect = 1; });
  server.accepts = false;
  Start();
  const std::string attempt = "status 2; status 1; connect failed -3; ";
  // The comparison is exact, so it holds only between the second attempt and the third.
  ASSERT_TRUE(Eventually([&] { return owner->heard() == attempt + attempt; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the third is wanted by now, and held back
  agent->SetEnableAutoConnect(false);
  std::promise<void> out;
  agent->Logout([&] { out.set_value(); });
  out.get_future().wait();
  // Gives the third attempt the time to come after all; it would add to what the owner has heard.
  std::this_thread::sleep_for(std::chrono::milliseconds(700));
  EXPECT_EQ(owner->heard(), attempt + attempt);
}

TEST_F(UserAgentTest, WhatWasSentLeavesBeforeTheConnectionEnds) {
  struct Hasty : RequestContext {
    void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) override {
      // Sent on the session loop and followed at once by the disconnect. The frame must be written
      // before the connection goes, though this outcome hasn't yet returned.
      nolm::ryx::Send(*agent, "/r/last");
      agent->DisconnectOnce();
    }
    UserAgent* agent;
  };
  Start();
  const auto context = std::make_shared<Hasty>();
  context->agent = agent.get();
  context->inner_callback = true;
  agent->SendRequest(std::make_shared<Request>("/r/a"), context);
  EXPECT_TRUE(Eventually([&] { return Seen("/r/last") == 1; }));
}

TEST_F(UserAgentTest, TheLastReferenceEndsWhatIsPending) {
  server.handler = [](const auto& link, const auto& frame) {
    if (static_cast<const Request&>(*frame).uri != "/r/silent") FakeServer::Answer(link, frame);
  };
  Start();
  std::vector<std::shared_ptr<Outcomes>> pending;
  for (int i = 0; i < 3; ++i) pending.push_back(Send("/r/silent"));
  agent = nullptr;
  // No waiting here either: the outcomes must be there when the last reference is gone.
  for (const auto& outcome : pending) EXPECT_EQ(outcome->text(), "-1 -13");
}

TEST_F(UserAgentTest, AnAnswerToAPushHoldsNoAgent) {
  struct Answering : PushListenerBase {
    void OnRecvRequest(const std::shared_ptr<Request>& request) override {
      began = true;
      // Keeps answering while the test drops the agent. If an answer held the agent even for a
      // moment, the test's reference might not be the last one, and its reset wouldn't wait for
      // the end.
      while (!over) {
        SendResponse(request, 200);
        AckLater(request).SendAckWithStatus(200);
      }
    }
    std::atomic<bool> began = false, over = false;
  };
  server.handler = [](const auto& link, const auto& frame) {
    if (frame->message_type == Message::Type::kRequest && frame->StartLine() == "RYX /reg")
      FakeServer::Answer(link, frame);
  };
  for (int round = 0; round < 20; ++round) {
    const auto listener = std::make_shared<Answering>();
    agent = CreateUserAgent("");
    agent->Subscribe("/push", listener);
    Start();
    const auto pending = Send("/r/silent");
    // The server stays for all rounds and goes on counting, so each round expects one more.
    ASSERT_TRUE(Eventually([&] { return Seen("/r/silent") == static_cast<std::size_t>(round) + 1; }));
    server.link()->SendBytes("RYX /push\nmid:m 0\n\n");
    ASSERT_TRUE(Eventually([&] { return listener->began.load(); }));
    // Has to be running before the reset, which waits for the listener and so can't release it
    // itself.
    std::thread end([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      listener->over = true;
    });
    agent = nullptr;
    EXPECT_EQ(pending->text(), "-1 -13") << "the last reference has waited for it";
    end.join();
  }
}

TEST_F(UserAgentTest, TheLastReferenceMayGoInsideACallback) {
  server.handler = [](const auto& link, const auto& frame) {
    if (static_cast<const Request&>(*frame).uri != "/r/silent") FakeServer::Answer(link, frame);
  };
  struct Dropper : RequestContext {
    void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) override {
      agent = nullptr;
    }
    std::shared_ptr<UserAgent> agent;
  };
  for (const bool on_session_loop : {false, true}) {
    agent = CreateUserAgent("");
    Start();
    std::vector<std::shared_ptr<Outcomes>> pending;
    for (int i = 0; i < 3; ++i) pending.push_back(Send("/r/silent"));
    const auto dropper = std::make_shared<Dropper>();
    // Chooses the loop on which the last reference goes: the one for callbacks first, the session
    // loop then.
    dropper->inner_callback = on_session_loop;
    dropper->agent = agent;
    // Gives up the test's own reference, so that the one in the dropper is the last as soon as
    // this call is over.
    std::exchange(agent, nullptr)->SendRequest(std::make_shared<Request>("/r/a"), dropper);
    for (const auto& outcome : pending)
      EXPECT_TRUE(Eventually([&] { return outcome->text() == "-1 -13"; })) << outcome->text();
  }
}

TEST_F(UserAgentTest, AnyEndInAnyStateIsClean) {
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> frames = 0;
    server.handler = [&](const auto& link, const auto& frame) {
      // Rounds divisible by 7 don't close, as the count starts at 1. In round 10 the third frame
      // closes its connection.
      if (++frames == round % 7) return link->Close();
      FakeServer::Answer(link, frame);
    };
    agent = CreateUserAgent("");
    Start();
    std::vector<std::shared_ptr<Outcomes>> outcomes;
    // Mixes all four combinations of needing a registration and being allowed to be sent again.
    for (int i = 0; i < 5; ++i) outcomes.push_back(Send("/r/a", "x", i % 2 == 0, i % 3 == 0));
    // From 0 to 1960 µs, so that the end falls into another state from round to round.
    std::this_thread::sleep_for(std::chrono::microseconds(round * 40));
    agent = nullptr;
    for (const auto& outcome : outcomes) {
      // The reset has returned, so each request must have exactly one result by now.
      EXPECT_NE(outcome->text(), "");
      EXPECT_EQ(outcome->text().find(';'), std::string::npos) << outcome->text();
    }
  }
}

// What an owner hears, always on the session loop.
constexpr const char* kHeard[] = {"status 1",   "status 2", "status 3", "status 4",         "status 5",
                                  "disconnect", "token",    "headers",  "session session-1"};

TEST_F(UserAgentTest, ItsOwnerMayDropItInWhateverItHears) {
  server.handler = [](const auto& link, const auto& frame) {
    // Closes on every request but the registration, so that the owner gets to hear of a disconnect
    // as well.
    static_cast<const Request&>(*frame).uri == "/reg" ? FakeServer::Answer(link, frame) : link->Close();
  };
  for (const char* event : kHeard) {
    SCOPED_TRACE(event);
    struct Last {
      std::promise<void> alone;
      std::shared_ptr<UserAgent> agent;
    };
    const auto last = std::make_shared<Last>();  // the owner may hear of things behind the last outcome
    last->agent = agent = CreateUserAgent("");
    const auto owner = std::make_shared<Owner>();
    owner->act = [last, event](const std::string& what) {
      // After the drop it returns here, which also matters because the future may be fetched only
      // once.
      if (what != event || !last->agent) return;
      // Waits until the test has dropped its own reference, so that the next line releases the
      // last one, inside the callback.
      last->alone.get_future().wait();
      last->agent = nullptr;
    };
    agent->set_delegate(owner);
    agent->Start(false);
    std::vector<std::shared_ptr<Outcomes>> outcomes;
    for (int i = 0; i < 3; ++i) outcomes.push_back(Send("/r/a"));
    agent->StartAutoRun();
    agent = nullptr;
    // Must come after the reset above; otherwise the reference dropped in the callback might not
    // be the last.
    last->alone.set_value();
    for (const auto& outcome : outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() != ""; }));
    for (const auto& outcome : outcomes) EXPECT_EQ(outcome->text().find(';'), std::string::npos);
  }
}

TEST_F(UserAgentTest, ItsOwnerMayActOnWhateverItHears) {
  // The owner hears it on the session loop, where the agent does at once what it is told.
  std::atomic<int> checks = 0, checked = 0;
  const std::pair<std::string, std::function<void(UserAgent&)>> actions[] = {
      {"disconnect", [](UserAgent& agent) { agent.DisconnectOnce(); }},
      {"log out", [](UserAgent& agent) { agent.Logout(nullptr); }},
      {"run", [](UserAgent& agent) { agent.StartAutoRun(); }},
      {"check",
       [&](UserAgent& agent) {
         ++checks;
         agent.CheckAuth([&](bool, const ErrorResult&) { ++checked; });
       }},
      {"reconnect",
       [](UserAgent& agent) {
         agent.DisconnectOnce();
         agent.StartAutoRun();
       }},
      {"send", [](UserAgent& agent) { nolm::ryx::Send(agent, "/r/more"); }},
  };
  // Every agent loses its first connection while it registers, and another one with requests on the way.
  std::set<std::string> lost;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    // An insert succeeds only the first time. The token names the run, so its first registration
    // is lost; the body names it too, so the first of its requests to arrive costs it another
    // connection.
    const bool lose = (request.uri == "/reg" && lost.insert(request.GetHeaderValueByName("token")).second) ||
                      (request.uri == "/r/a" && lost.insert(request.body).second);
    lose ? link->Close() : FakeServer::Answer(link, frame);
  };
  struct Run {
    std::string name;
    std::shared_ptr<Owner> owner = std::make_shared<Owner>();
    std::shared_ptr<UserAgent> agent = CreateUserAgent("");
    std::vector<std::shared_ptr<Outcomes>> outcomes;
  };
  std::vector<Run> runs;
  for (const char* event : kHeard) {
    for (const auto& [name, action] : actions) {
      Run& run = runs.emplace_back();
      // The brackets make a string first; two plain character pointers can't be added.
      run.name = event + (", " + name);
      run.owner->token = "token of " + run.name;
      // Takes the agent's plain pointer and not the run, since the vector moves its runs as it
      // grows. A shared pointer would let agent and owner keep each other alive.
      run.owner->act = [event, action = action, agent = run.agent.get(),
                        acted = false](const auto& what) mutable {
        // Acts once only: an action may cause the same event again, and a disconnect on every
        // disconnect would have no end.
        if (what == event && !std::exchange(acted, true)) action(*agent);
      };
      run.agent->set_delegate(run.owner);
      run.agent->Start(true);
      for (int i = 0; i < 4; ++i)
        run.outcomes.push_back(nolm::ryx::Send(*run.agent, "/r/a", run.name, true, i > 1));
    }
  }
  for (Run& run : runs) {
    SCOPED_TRACE(run.name);
    for (const auto& outcome : run.outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() != ""; }));
    // Whatever the owner did, even a logout, the agent must still be able to take a new request
    // through.
    EXPECT_TRUE(
        Eventually([sent = nolm::ryx::Send(*run.agent, "/r/last")] { return sent->text() == "200 x"; }));
    run.agent = nullptr;
    for (const auto& outcome : run.outcomes) EXPECT_EQ(outcome->text().find(';'), std::string::npos);
    // One lost connection must not be reported twice in a row.
    EXPECT_FALSE(run.owner->Heard("disconnect; disconnect")) << run.owner->heard();
  }
  // Every check that an owner began has been called back, and none of them twice.
  EXPECT_EQ(checked, checks);
}

TEST_F(UserAgentTest, SecretsAppearInNoLog) {
  std::mutex mutex;
  std::string log;
  const auto factory = std::make_shared<nolm::base::NolmLoggerFactory>();
  factory->AddCustomAppender("test", [&](int, std::int64_t, const char* text, std::size_t size) {
    std::lock_guard lock(mutex);
    log.append(text, size);
  });
  nolm::base::Properties properties;
  // Lets every level through to the appender above, so the search below covers the most detailed
  // lines too.
  properties.Set("log4nolm.logger.root", "ALL, test");
  properties.Set("log4nolm.appender.test.layout.ConversionPattern", "%m%n");
  factory->Init(properties);
  nolm::base::LoggerFactory::SetInstance(factory);

  const std::string secrets[] = {"secret-token", "secret-device", "secret-key", "secret-session",
                                 "secret-new-token"};
  Setting::Update([&](Setting& setting) {
    setting.app_key = secrets[2];
    setting.device_id = secrets[1];
    setting.cache_headers = {{"app-key", secrets[2]}, {"did", secrets[1]}};
  });
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    // The secret stands where a frame should begin, and in the next case where a header should be.
    // Reports about input that can't be read must not quote it.
    if (request.uri == "/r/broken") return link->SendBytes(secrets[4] + "\n");
    if (request.uri == "/r/cut") return link->SendBytes("200\n" + secrets[4] + "\n");
    link->Reply(request, 200, request.uri == "/reg" ? "\x80" : secrets[4], {{"reg-sid", secrets[3]}});
  };
  // Replaces the fixture's agent, which was made before the logger and the settings were in place.
  agent = CreateUserAgent("mark");
  owner->token = secrets[0];
  agent->set_delegate(owner);
  agent->Start(true);
  for (const char* uri : {"/r/a", "/r/broken", "/r/cut"})
    EXPECT_TRUE(Eventually([sent = Send(uri)] { return sent->text() != ""; }));
  std::promise<std::string> refreshed;
  RefreshToken(agent, secrets[0], nullptr, nullptr,
               [&](const auto& error) { refreshed.set_value(error.code); });
  // The body of the answer is one of the secrets and no readable model, so the refresh fails, and
  // that failure mustn't repeat it.
  EXPECT_EQ(refreshed.get_future().get(), "-11");
  agent = nullptr;
  // Comes after the agent's end, and before the string and the mutex that the appender refers to
  // are gone.
  nolm::base::LoggerFactory::SetInstance(nullptr);

  // Proves that the log was written at all; in an empty one no secret could be found either.
  EXPECT_NE(log.find("mark| [rpc] callback, uri=/r/a"), std::string::npos);
  for (const auto& secret : secrets) EXPECT_EQ(log.find(secret), std::string::npos) << secret;
}

}  // namespace
