// The public API as a host application uses it, against the room service on loopback.
#include <future>
#include <regex>
#include <stdexcept>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "api/Utilities/delegate_slot.h"
#include "messaging/loop/log_message.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "roomsdk/monitorhub/monitor_hub.h"
#include "tests/api/host.h"
#include "tests/support/no_new_files.h"
#include "tests/support/threads.h"

namespace {

using namespace std::chrono_literals;
using platform::Dict;

TEST_F(ApiTest, StartsOnceAndLogs) {
  Start();
  // A second start with another configuration is no error: the host hears "started" again, hence
  // two events.
  engine.globalInitOnceWithConfig({"another", "", ""});
  EXPECT_EQ(host->events.With("started", 2).size(), 2u);
  const auto started = host->log.With("TEQORoomEngine::kqvEngine started.", 1).at(0);
  EXPECT_TRUE(std::regex_match(
      started,
      std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} \[Halvern\] TEQORoomEngine::kqvEngine started\.)")))
      << started;
  zunaloop::Log(zunaloop::kInfo, "too low");
  // The text has to pass through as it is: "%d" and "%@" are not taken for placeholders, and the
  // line break turns into "?", so one message can't pose as two log lines.
  zunaloop::Log(zunaloop::kError, "100%d %@\nforged");
  EXPECT_TRUE(host->log.With("100%d %@", 1).at(0).ends_with("100%d %@?forged"));
  // With this call "%@" is a placeholder, and the line break is replaced in the argument as well.
  TEQOLogError("%@", "from a peer\nforged");
  EXPECT_TRUE(host->log.With("from a peer", 1).at(0).ends_with("from a peer?forged"));
  // Looked up after later messages have arrived, so a line that had passed the level would be
  // there by now.
  EXPECT_TRUE(host->log.With("too low").empty());
}

TEST_F(ApiTest, StartsAfterAFailure) {
  // /dev/null is no directory, so no folder can be made below it and the start has to fail.
  TEQOEnvironments::shareInstance().setDataPath("/dev/null/folder");
  engine.globalInitOnceWithConfig(config);
  host->events.With("failed to start: (-200001,", 1);
  EXPECT_FALSE(engine.isInited());
  // The same engine object must be able to start after the failure. The folder doesn't exist yet;
  // the engine makes it, with access for its owner alone.
  TEQOEnvironments::shareInstance().setDataPath(folder + "/new/");
  Start();
  EXPECT_EQ(std::filesystem::status(folder + "/new").permissions(), std::filesystem::perms::owner_all);
}

TEST_F(ApiTest, StartsAndSignsInOnceThereAreFileDescriptors) {
  {
    // The guard lasts to the end of the block, so the failure has to be awaited inside it; the
    // Start() behind it has descriptors again.
    const NoNewFiles none;
    engine.globalInitOnceWithConfig(config);
    host->events.With("failed to start", 1);
  }
  Start();
  // The start event may come before the engine type is kRoom. Without this wait the guard below
  // could hit that change instead of the sign-in under test.
  while (tessmar::kqv::KQVEngine::GetEngineType() != tessmar::kqv::KqvEngineType::kRoom)
    std::this_thread::sleep_for(1ms);
  {
    const NoNewFiles none;
    engine.loginWithUserID("alice");
    host->log.With("no threads or file descriptors are left for a link", 1);
  }
  Login("alice");
}

TEST_F(ApiTest, SaysWhyNobodyGetsIn) {
  // With a root that the client doesn't know the connection fails, and the log line has to name
  // the certificate as the cause rather than just a lost connection.
  service.Present(room_service::Certificate::kUnknownRoot);
  Start();
  const auto line = host->log.With("the discovery service", 1).at(0);
  EXPECT_NE(line.find("certificate"), std::string::npos) << line;
  // An empty user ID is reported through the event, like other failures to log in. It leaves
  // nobody signed in, which the attempt to enter a room below relies on.
  engine.loginWithUserID("");
  EXPECT_EQ(host->events.With("failed", 1).at(0), "failed to log in: uid is empty.");
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = engine.getRoomChannelWithRoomID("r");
  channel->setDelegate(visitor);
  channel->enterRoomWithUserNick("Alice");
  visitor->events.With("failed to enter: There is no user: log in first", 1);
}

TEST_F(ApiTest, TheSystemsLogTellsWhatNoDelegateHears) {
  Journal lines;
  platform::SetSystemLog([&](std::string_view line) { lines.Add(std::string(line)); });
  Start();
  // The engine keeps no delegate alive: this one is gone at the end of the statement. The error
  // about the token then has no one to go to and lands in the system's log.
  engine.setDelegate(std::make_shared<HostWithTokens>(host->answer));  // nobody holds it
  engine.loginWithUserID("alice");
  lines.With("error(2, failed to get token when nil selector.) has no delegate to hear it", 1);
  engine.release();
  // The function refers to the local journal, so it has to be taken out before the journal is
  // destroyed, and after the engine has ended.
  platform::SetSystemLog(nullptr);
}

TEST_F(ApiTest, AUserInARoomTakesFewThreads) {
  // Counted before the start, so the limit of six covers what the engine, the sign-in, the room
  // and the pending like add together.
  const std::size_t before = CountThreads();
  Start();
  Login("alice");
  Enter(std::make_shared<Visitor>())->chat()->sendLike();
  EXPECT_TRUE(WaitForThreads(before + 6)) << CountThreads() - before;
}

TEST_F(ApiTest, AsksTheHostForTokens) {
  Start();
  // This delegate has no way to supply tokens, which is reported as an error of its own kind,
  // unlike the invalid answers below.
  const auto bare = std::make_shared<Host>();
  engine.setDelegate(bare);
  engine.loginWithUserID("alice");
  EXPECT_EQ(bare->events.With("failed", 1).at(0),
            "failed to get a token: failed to get token when nil selector.");

  // One host answers with an empty second token, the other returns without answering. Both must
  // end in an error rather than leave the sign-in waiting.
  const HostWithTokens::Answer bad[] = {[](auto& reply) { reply({"secret1", ""}); }, [](auto&) {}};
  for (const auto& answer : bad) {
    std::promise<void> ended;
    // Either outcome will do, as the sign-in before has failed and there may be nobody to log out.
    // The next round just has to begin after it.
    engine.logout([&] { ended.set_value(); }, [&](auto&) { ended.set_value(); });
    ended.get_future().wait();
    const auto hesitant = std::make_shared<HostWithTokens>(answer);
    engine.setDelegate(hesitant);
    engine.loginWithUserID("alice");
    const auto error = hesitant->events.With("failed", 1).at(0);
    EXPECT_TRUE(error.starts_with("failed to get a token: invalid token(")) << error;
    // The half of the answer that was filled in must not show up in the error text, which a host
    // might log.
    EXPECT_EQ(error.find("secret1"), std::string::npos);
  }
}

// A host may wait for the sign-in on the queue that tells it of everything.
TEST_F(ApiTest, TakesTokensWhileTheHostWaitsInsideAnEvent) {
  struct Waiting : HostWithTokens {
    using HostWithTokens::HostWithTokens;
    void onTEQORoomEngineEvent(std::int64_t event, const Dict&) override {
      // Later events pass through here too, and setting the promise a second time would throw.
      if (event != TEQORoomEngineEventStarted) return;
      auto& engine = TEQORoomEngine::sharedInstance();
      engine.loginWithUserID("alice");
      // Blocks the event queue for up to 10 s (1000 times 10 ms). If the token or the sign-in
      // needed this queue, the loop would run out and the promise would get false instead of the
      // test hanging.
      for (int i = 0; i < 1000 && !engine.isLogined("alice"); ++i) std::this_thread::sleep_for(10ms);
      signed_in.set_value(engine.isLogined("alice"));
    }
    std::promise<bool> signed_in;
  };
  const auto waiting = std::make_shared<Waiting>(host->answer);
  engine.setDelegate(waiting);
  engine.globalInitOnceWithConfig(config);
  EXPECT_TRUE(waiting->signed_in.get_future().get());
}

TEST_F(ApiTest, GivesAUsersTokensToNobodyElse) {
  host = std::make_shared<HostWithTokens>([](auto& reply) {
    reply({"right", "refresh"});
    reply({"wrong", "refresh"});  // the first answer counts
  });
  engine.setDelegate(host);
  // The service takes just "right" for Alice, so her sign-in would fail if the second answer
  // replaced the first.
  service.SetToken("alice", "right");
  Start();
  Login("alice");
  EXPECT_EQ(host->events.With("connected").size(), 1u);
  Login("bob");
  // Alice's stored token is now out of date. When the connections come back she is turned away,
  // and Bob's token must not be tried for her, nor the host be asked again.
  service.SetToken("alice", "new");
  service.DropConnections();
  host->log.With("alice has to log in again", 1);
  host->events.With("authenticated", 3);  // Bob is back
  // One request for Alice and one for Bob; the reconnection adds none.
  EXPECT_EQ(host->requests, 2);
}

TEST_F(ApiTest, RecodesWhatARoomHears) {
  // At the most talkative level the check below, that message texts stay out of the log, means the
  // most.
  engine.setLogLevel(TEQOLoggerManager::kVerbose);
  Start();
  Login("alice");
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = Enter(visitor);
  // An empty pattern matches every event. Entering yields exactly two, in this order: the entry,
  // then the room's information.
  const auto entered = visitor->events.With("");
  ASSERT_EQ(entered.size(), 2u);
  EXPECT_EQ(entered[0], "entered {}");
  EXPECT_EQ(entered[1],
            R"(room {"type":"updateRoomInfo","title":"","notice":"","onlineCount":1,"uv":1,"pv":1,)"
            R"("extension":{}})");

  constexpr int kNone = -1;
  // Pairs what the service pushes with the type that the host hears, or kNone where nothing may
  // arrive. For the room the numbers are not just shifted: 20003 becomes 4, but 20005 becomes 3.
  const struct {
    const char* plugin;
    int pushed, type;
  } cases[] = {{"room", 19999, kNone},  {"room", 20000, 0},     {"room", 20003, 4},
               {"room", 20004, 5},      {"room", 20005, 3},     {"room", 20006, kNone},
               {"chat", 10003, 0x1003}, {"chat", 10004, kNone}, {"chat", 30000, 0x1004},
               {"live", 1002, 0x2001},  {"live", 1004, kNone},  {"live", 1006, 0x2004},
               {"rtc", 5, 0x3004},      {"rtc", 12, 0x300B},    {"rtc", 13, kNone},
               {"class", 2, 0x4001},    {"doc", 2002, kNone},   {"chat", 10000, 0x1000}};
  std::vector<std::string> expected;
  for (const auto& [plugin, pushed, type] : cases) {
    service.PushToRoom("r", plugin, pushed, "no JSON");
    // The comma ends the number, so "4," can't match a longer one: 0x1003 is looked for as
    // "4099,", and type 4 doesn't match it.
    if (type != kNone) expected.push_back("\"type\":" + std::to_string(type) + ",");
  }
  // Twelve of the 18 cases are delivered, in the order they were pushed. A message passed on by
  // mistake would move the later ones out of their places, as the last case is a delivered one.
  const auto heard = visitor->events.With("message", expected.size());
  EXPECT_TRUE(host->log.With("no JSON").empty());  // what people write stays out of it at every level
  ASSERT_EQ(heard.size(), expected.size());
  for (std::size_t i = 0; i < heard.size(); ++i) {
    EXPECT_NE(heard[i].find(expected[i]), std::string::npos) << heard[i];
    // 0x2001 is 8193 and 0x2004 is 8196, so the prefix 819 picks out the live types. Their data
    // must be JSON; what can't be parsed becomes an empty string, while other types pass the raw
    // text on.
    const bool live = expected[i].starts_with("\"type\":819");  // 0x2000 and up
    EXPECT_TRUE(heard[i].ends_with(live ? R"("data":""})" : R"("data":"no JSON"})")) << heard[i];
  }
}

TEST_F(ApiTest, HoldsBackCommentsAndGathersLikes) {
  engine.setLogLevel(TEQOLoggerManager::kVerbose);
  Start();
  Login("alice");
  const auto chat = Enter(std::make_shared<Visitor>())->chat();
  Journal answers;
  const auto say = [&answers](TEQOChatProtocol& chat) {
    chat.sendComment(
        "hello", [&answers] { answers.Add("ok"); },
        [&answers](std::int64_t code, const std::string& message) {
          answers.Add(std::to_string(code) + " " + message);
        });
  };
  // Taken before the first like, so that the time measured below can't come out shorter than the
  // delay really was.
  const auto first_like = std::chrono::steady_clock::now();
  for (int i = 0; i < 7; ++i) chat->sendLike();
  say(*chat);
  // Follows the first comment at once and is refused by the client itself: the error comes back,
  // but the service sees a single sendComment request.
  say(*chat);
  EXPECT_EQ(answers.With("1794", 1).at(0), "1794 comment sent frequency exceeds 1.000000");
  answers.With("ok", 1);
  EXPECT_EQ(service.Received("/r/CommentCommon/sendComment").size(), 1u);
  EXPECT_TRUE(host->log.With("hello").empty());

  // Seven taps make one request with a count of 7, sent no sooner than 2.5 s after the first tap.
  const auto likes = service.WaitFor("/r/CommentCommon/sendLike");
  ASSERT_EQ(likes.size(), 1u);
  EXPECT_NE(likes[0].body.find("\"count\":7"), std::string::npos) << likes[0].body;
  EXPECT_GE(std::chrono::steady_clock::now() - first_like, 2500ms);

  // A room whose detail can't be had has no topic.
  service.SetAnswer("/r/RoomInteract/getRoomDetail", {"{}", 500, "7", "broken"});
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = engine.getRoomChannelWithRoomID("other");
  channel->setDelegate(visitor);
  channel->enterRoomWithUserNick("Alice");
  EXPECT_EQ(visitor->events.With("", 1).at(0), "failed to get the detail: (7,broken)");
  // The channel has a chat even though entering failed, and the chat refuses with a code of its
  // own, 1793, instead of the 1794 for too many comments.
  say(*channel->chat());
  EXPECT_EQ(answers.With("1793", 1).at(0), "1793 You can't send message until entered room.");
}

TEST_F(ApiTest, HearsNothingOfARoomThatItHasLeft) {
  Start();
  Login("alice");
  // Holds the reply back, so that the user leaves while the request to enter is still open.
  service.Disturb("/r/RoomInteract/enterRoom", room_service::Reply::kHold);
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = engine.getRoomChannelWithRoomID("r");
  channel->setDelegate(visitor);
  channel->enterRoomWithUserNick("Alice");
  service.WaitFor("/r/RoomInteract/enterRoom");
  channel->leaveRoom();
  visitor->events.With("left", 1);
  service.ReleaseReplies();
  // Makes sure that the late reply has been dealt with. Without it the checks below could pass
  // simply because nothing had happened yet.
  WaitForAnswers(*channel);
  EXPECT_EQ(channel->chat(), nullptr);
  // The one event is "left": the entry that succeeded too late is not reported.
  EXPECT_EQ(visitor->events.With("").size(), 1u);
  EXPECT_EQ(service.Received("/r/RoomInteract/getRoomDetail").size(), 1u);
}

TEST_F(ApiTest, LeavingWithOneChannelLeavesTheOtherInTheRoom) {
  Start();
  Login("alice");
  const auto leave = [](TEQORoomChannelProtocol& channel, Visitor& visitor) {
    channel.leaveRoom();
    visitor.events.With("left", 1);
  };
  const auto first = std::make_shared<Visitor>(), second = std::make_shared<Visitor>();
  const auto older = Enter(first), newer = Enter(second);
  // Two channels of one user share his presence in the room. The newer one goes, and the older
  // must still hear messages.
  leave(*newer, *second);
  service.PushToRoom("r", "chat", 10000, "hello");
  first->events.With("hello", 1);

  // The other one is still on its way.
  const auto third = std::make_shared<Visitor>();
  // While this entry is held, the last channel inside leaves. The user's departure has to wait for
  // the outcome, since an immediate request to leave could throw out the channel that is about to
  // get in.
  service.Disturb("/r/RoomInteract/enterRoom", room_service::Reply::kHold);
  const auto last = engine.getRoomChannelWithRoomID("r");
  last->setDelegate(third);
  last->enterRoomWithUserNick("Alice");
  leave(*older, *first);
  service.WaitFor("/r/RoomInteract/enterRoom", 3);
  service.ReleaseReplies();
  third->events.With("entered", 1);
  service.PushToRoom("r", "chat", 10000, "hello");
  third->events.With("hello", 1);
  // The entry succeeded, so somebody was inside or on the way throughout, and the service was
  // never told to let the user go.
  EXPECT_TRUE(service.Received("/r/RoomInteract/leaveRoom").empty());

  // And in the end it doesn't get in.
  service.SetAnswer("/r/RoomInteract/enterRoom", {"{}", 500, "7", "full"});
  service.Disturb("/r/RoomInteract/enterRoom", room_service::Reply::kHold);
  older->enterRoomWithUserNick("Alice");
  // Again the last channel inside leaves during a pending entry, but this one is refused. That
  // leaves nobody, and the postponed leaveRoom has to go out now, once.
  leave(*last, *third);
  service.WaitFor("/r/RoomInteract/enterRoom", 4);
  service.ReleaseReplies();
  first->events.With("failed to enter", 1);
  EXPECT_EQ(service.WaitFor("/r/RoomInteract/leaveRoom").size(), 1u);

  // Nor does one behind whose back another comes and goes.
  service.SetAnswer("/r/RoomInteract/enterRoom", {"{}", 500, "7", "full"}, 1);
  service.Disturb("/r/RoomInteract/enterRoom", room_service::Reply::kHold);
  older->enterRoomWithUserNick("Alice");
  service.WaitFor("/r/RoomInteract/enterRoom", 5);
  const auto fourth = std::make_shared<Visitor>();
  // The refusal set above is for one request, the held one, so this channel gets in and leaves
  // again meanwhile. Once the held entry fails, the service has to be told a second time.
  leave(*Enter(fourth), *fourth);
  service.ReleaseReplies();
  first->events.With("failed to enter", 2);
  EXPECT_EQ(service.WaitFor("/r/RoomInteract/leaveRoom", 2).size(), 2u);
}

TEST_F(ApiTest, AChannelThatFailsToEnterTakesNothingFromTheOneInTheRoom) {
  Start();
  Login("alice");
  const auto first = std::make_shared<Visitor>(), second = std::make_shared<Visitor>();
  const auto staying = Enter(first);
  service.SetAnswer("/r/RoomInteract/enterRoom", {"{}", 500, "7", "full"});
  const auto refused = engine.getRoomChannelWithRoomID("r");
  refused->setDelegate(second);
  refused->enterRoomWithUserNick("Alice");
  second->events.With("failed to enter", 1);
  service.PushToRoom("r", "chat", 10000, "hello");
  first->events.With("hello", 1);
  // Checked after the first channel has heard the message, which a refused channel must not
  // receive.
  EXPECT_TRUE(second->events.With("hello").empty());
  // The refused entry must not count as a visitor: the one channel inside leaves, and the request
  // goes out at once.
  staying->leaveRoom();
  first->events.With("left", 1);
  EXPECT_EQ(service.Received("/r/RoomInteract/leaveRoom").size(), 1u);
}

// The calls overlap, and their outcomes come in the order of the taps ('+': it succeeds).
TEST_F(ApiTest, WhoTapsAgainIsInTheRoomOnceACallSucceeds) {
  constexpr auto kEnter = "/r/RoomInteract/enterRoom", kLeave = "/r/RoomInteract/leaveRoom";
  Start();
  Login("alice");
  const auto channel = engine.getRoomChannelWithRoomID("r");
  for (const bool takes_over : {false, true})  // from another channel, which leaves behind the first tap
    for (const std::string taps : {"-+", "+-", "--", "--+", "-+-"}) {
      SCOPED_TRACE(taps + (takes_over ? " with another channel" : ""));
      auto other = takes_over ? Enter(std::make_shared<Visitor>()) : nullptr;
      const auto visitor = std::make_shared<Visitor>();
      channel->setDelegate(visitor);
      std::promise<void> reached, tapped;
      // This callback blocks until every tap is made, which keeps the outcomes from being handled
      // between taps. That is how the calls come to overlap.
      channel->getRoomDetail([&](auto&) {
        reached.set_value();
        tapped.get_future().wait();
      });
      reached.get_future().wait();
      auto calls = service.Received(kEnter).size();
      const auto left = service.Received(kLeave).size();
      for (const char tap : taps) {
        // The refusal is good for one request. Since each tap waits until its request has reached
        // the service, the n-th sign in the string decides the n-th outcome.
        if (tap == '-') service.SetAnswer(kEnter, {"{}", 500, "7", "full"}, 1);
        channel->enterRoomWithUserNick("Alice");
        service.WaitFor(kEnter, ++calls);
        // The exchange empties the pointer, so the other channel leaves once, right after the
        // first tap, while that tap's outcome is still open.
        if (const auto leaves = std::exchange(other, nullptr)) leaves->leaveRoom();
      }
      tapped.set_value();
      const std::size_t successes = std::ranges::count(taps, '+');
      // For "-+-" that makes two failures and one entry; the failure after the success must not
      // take the user out again.
      visitor->events.With("failed to enter", taps.size() - successes);
      visitor->events.With("entered", successes);
      if (successes) {
        service.PushToRoom("r", "chat", 10000, "hello");
        EXPECT_EQ(visitor->events.With("hello", 1).size(), 1u);
        // Even where the other channel has left, no request to leave may have gone out by now,
        // because this channel took its place.
        EXPECT_EQ(service.Received(kLeave).size(), left);
        channel->leaveRoom();
        visitor->events.With("left", 1);
      }
      // The service hears once that the user has gone, unless he never was there.
      const std::size_t leaves = successes || takes_over;
      EXPECT_EQ(service.WaitFor(kLeave, left + leaves).size(), left + leaves);
    }
}

TEST_F(RoomTest, TheChannelsComponentsCanBeReplaced) {
  struct Own : TEQODocumentProtocol {
    using Text = const std::string&;
    void uploadDocument(Text, std::function<void(Text)>, OnFailure) override {}
    void downloadDocument(Text, std::function<void(const platform::Bytes&, bool)>, OnFailure) override {}
    void convertDocumentFormat(Text, std::int64_t, std::function<void(Text, const std::vector<std::string>&)>,
                               OnFailure) override {}
    void getDocumentURLs(Text, OnURLs, OnFailure) override {}
  };
  const auto document = channel->document();
  // Unlike the chat below, the document component can't be replaced: the call is logged as doing
  // nothing, and the old object stays.
  channel->setDocument(std::make_shared<Own>());
  host->log.With("set TEQODocument does nothing", 1);
  EXPECT_EQ(channel->document(), document);

  const auto other = Enter(std::make_shared<Visitor>());
  const auto chat = other->chat();
  channel->setChat(chat);
  EXPECT_EQ(channel->chat(), chat);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      // chat() is dereferenced while other threads set it to null, so it must never return null:
      // null stands for the channel's own chat. Four threads of 50 rounds give a race the chance
      // to show.
      for (int round = 0; round < 50; ++round) channel->chat()->sendLike(), channel->setChat(nullptr);
    });
  for (auto& thread : threads) thread.join();
  std::promise<void> sent;
  channel->chat()->sendComment(
      "hello", [&] { sent.set_value(); }, nullptr);
  sent.get_future().wait();
}

TEST_F(ApiTest, ManagesRoomsWithoutEnteringThem) {
  EXPECT_EQ(engine.getRoomSceneLive(), nullptr);
  Start();
  Login("alice");
  const auto live = engine.getRoomSceneLive();
  const auto classes = engine.getRoomSceneClass();
  // For the same user the same object comes back; after Bob's login below it has to be another.
  EXPECT_EQ(engine.getRoomSceneLive(), live);
  Journal heard;
  const auto hear = [&](const Dict& info) { heard.Add(platform::ToJson(info)); };
  const auto done = [&] { heard.Add("done"); };
  const auto fail = [&](const std::string& message) { heard.Add("failed: " + message); };
  // Waits for the next answer in line, so each call must be followed by one next() before the
  // following call. "done" is no JSON and takes the fallback; a failure would end up there too and
  // show in the checks on the result.
  auto next = [&, count = 0u]() mutable {
    return platform::ParseJson(heard.With("", ++count).back()).value_or("done").ToDict();
  };

  live->createLiveWithTitle("Title", "Notice", "", "Alice", {{"a", "b"}}, hear, fail);
  const Dict made = next();
  const std::string id = made["live_id"].ToText();
  EXPECT_EQ(made["extension"], (Dict{{"a", "b"}}));
  // Empty fields don't wipe what is there: the detail has the new title, but its anchor_nick is
  // still Alice.
  live->updateLiveBusinessInfo({id, "Another", "", "", {}}, done, fail);
  next();
  live->getLiveDetailWithLiveID(id, hear, fail);
  const Dict detail = next();
  EXPECT_EQ(detail.size(), 14u);
  EXPECT_EQ(detail["room_id"], made["room_id"]);
  EXPECT_EQ(detail["title"], "Another");
  EXPECT_EQ(detail["anchor_nick"], "Alice");
  EXPECT_EQ(detail["uv"], 0);
  live->stopLiveWithLiveID(id, done, fail);
  next();
  // The live that was just stopped is listed under status 2, and the item names its ID "liveId",
  // not "live_id" as the answer to the creation does.
  live->getLiveListWithStatus(2, 0, 10, hear, fail);
  const Dict page = next();
  EXPECT_EQ(page["total_live"], 1);
  EXPECT_EQ(page["live_list"].ToList().at(0).ToDict()["liveId"], id);

  classes->createClassWithTitle("Class", "Alice", hear, fail);
  const Dict created = next();
  EXPECT_EQ(created.size(), 12u);
  const std::string class_id = created["class_id"].ToText();
  classes->startClassWithClassID(class_id, done, fail);
  next();
  classes->getClassDetailWithClassID(class_id, hear, fail);
  const Dict running = next();
  EXPECT_EQ(running["status"], 1);
  EXPECT_EQ(running["conference_id"], created["conference_id"]);
  Login("bob");
  EXPECT_NE(engine.getRoomSceneLive(), live);
  // Bob tries to stop the class that Alice made. The service's refusal must reach the failure
  // callback with its code and text.
  engine.getRoomSceneClass()->stopClassWithClassID(class_id, done, fail);
  EXPECT_EQ(heard.With("failed", 1).at(0), "failed: (40300,Only for the owner of the room)");
}

TEST_F(ApiTest, TelemetrySpeaksOfWhoIsInARoomOrElseOfWhoSignedInLast) {
  const auto named = [] {
    // Telemetry is updated on this loop, so it has to catch up before the names are read.
    halvern::WaitFor(*monitorhub::MonitorHubManager::Loop());
    const auto info = tessmar::monitorhub::MonitorhubModule::GetMonitorhubModule()->GetAppInfo();
    return info->GetUid() + "@" + info->GetRoomId();
  };
  const auto logout = [this] {
    std::promise<void> left;
    engine.logout([&] { left.set_value(); }, nullptr);
    left.get_future().wait();
  };
  Start();
  Login("alice");
  EXPECT_EQ(named(), "alice@");
  const auto visitor = std::make_shared<Visitor>();
  const auto channel = Enter(visitor);
  EXPECT_EQ(named(), "alice@r");
  Login("bob");
  // Bob signed in last, but Alice is in a room, and she takes precedence.
  EXPECT_EQ(named(), "alice@r");
  engine.loginWithUserID("alice");  // she was there all the time
  logout();
  Login("alice");  // and so was her visit
  EXPECT_EQ(named(), "alice@r");
  logout();
  Login("carol");
  EXPECT_EQ(named(), "carol@");
  Enter(std::make_shared<Visitor>())->leaveRoom();
  // Leaving doesn't clear the room's ID; the sign-in of another user does, as Dave's shows.
  EXPECT_EQ(named(), "carol@r");
  Login("dave");
  EXPECT_EQ(named(), "dave@");
}

TEST_F(ApiTest, TelemetryHearsEachStatusOnceUntilTheUserIsIn) {
  Start();
  Login("alice");
  // The number so far is the base, as losses may have been reported before; the two awaited below
  // are counted from it.
  const auto lost = host->events.With("lost the connection").size();
  service.Listen(false);
  host->events.With("lost the connection", lost + 2);  // the loss, and an attempt that fails
  service.Listen(true);
  host->events.With("authenticated", 2);
  // Ends the engine before the count, so that no report is still to come and the ten are final.
  engine.release();
  // Five on the way in, two while nobody gets in, and the other three once he does
  EXPECT_EQ(host->log.With("reportEvent(801)").size(), 10u);
}

TEST_F(ApiTest, AKickOutIsOfTheUserWhoWasKickedOut) {
  Start();
  Login("alice");
  Login("bob");
  // Bob is the current user when Alice is kicked out. The event has to be matched by its user and
  // not by who signed in last.
  service.KickOut("alice", "elsewhere");
  host->events.With("kicked out", 1);
  EXPECT_TRUE(engine.isLogined("bob"));
  EXPECT_FALSE(engine.isLogined("alice"));
  Login("alice");
  EXPECT_TRUE(engine.isLogined("alice") && engine.isLogined("bob"));
}

// A host may hold a lock of its own in every callback and in every call but the release, and what it throws
// is its own affair.
TEST_F(ApiTest, NeverCallsTheHostInsideACall) {
  struct Locking : HostWithTokens {
    using HostWithTokens::HostWithTokens;
    void onTEQORoomEngineEvent(std::int64_t event, const Dict& info) override {
      // The test holds this same mutex during its calls. Were the host called from inside one of
      // them, the thread would wait for itself.
      const std::lock_guard lock(mutex);
      HostWithTokens::onTEQORoomEngineEvent(event, info);
      throw std::runtime_error("a host's own fault");
    }
    void onLog(const std::string&) override { throw std::runtime_error("no room for a log"); }
    std::mutex mutex;
  };
  const auto locking = std::make_shared<Locking>(host->answer);
  // The fixture's own host is replaced as well, because its events are what the checks at the end
  // look at.
  engine.setDelegate(host = locking);
  Start();
  Login("alice");
  const auto channel = Enter(std::make_shared<Visitor>());
  Journal answers;
  std::mutex mine;
  const auto failed = [&](const std::string& text) {
    const std::lock_guard lock(mine);
    answers.Add(text);
  };
  std::unique_lock events(locking->mutex), outcomes(mine);
  engine.globalInitOnceWithConfig(config);
  engine.loginWithUserID("alice");
  channel->chat()->sendComment("a", nullptr, nullptr);
  // The comment before it makes this one come too soon, so its failure is certain, and it must be
  // reported after the call has returned.
  channel->chat()->sendComment("b", nullptr, [&](std::int64_t, auto& text) { failed(text); });
  // Both locks have to be free for the release, which waits for callbacks that may need them.
  events.unlock();
  outcomes.unlock();
  engine.release();
  events.lock();
  outcomes.lock();
  // After the end the calls fail at once, but these answers too have to come from outside the
  // call, as the locks are held again.
  channel->updateRoomTitle("title", nullptr, failed);
  engine.getRoomDetailWithID("r", nullptr, failed);
  engine.logout([&] { failed("logged out"); }, nullptr);
  engine.loginWithUserID("alice");
  events.unlock();
  outcomes.unlock();
  // The four are the refused comment, the title, the detail and the logout, which succeeds even
  // without a running engine.
  EXPECT_EQ(answers.With("", 4).size(), 4u);
  host->events.With("started", 2);
  host->events.With("logged in", 1);
  host->events.With("failed to log in", 1);
}

TEST_F(ApiTest, EndsAndStartsAgain) {
  std::size_t before = 0;
  for (int round = 0; round < 2; ++round) {
    host = std::make_shared<HostWithTokens>([](auto& reply) { reply({"access", "refresh"}); });
    engine.setDelegate(host);
    Start();
    Login("alice");
    const auto visitor = std::make_shared<Visitor>();
    const auto channel = Enter(visitor);
    const auto chat = channel->chat();
    chat->sendLike();
    if (round == 1) {
      // The second round ends with the user already kicked out; the first ends with him signed in.
      // The release has to cope with both and must not add a kick-out of its own.
      service.KickOut("alice", "elsewhere");
      host->events.With("kicked out", 1);
      EXPECT_FALSE(engine.isLogined("alice"));
    }
    engine.release();
    EXPECT_FALSE(engine.isInited());
    EXPECT_EQ(host->events.With("kicked out").size(), round == 1 ? 1u : 0u);

    // Whoever asks now hears so, once.
    Journal answers;
    const auto fail = [&](const std::string& message) { answers.Add(message); };
    // The channel and the chat outlive the engine in the test's hands. Their calls must still
    // answer, once each, instead of staying silent.
    engine.getRoomListWithPageNum(1, 10, nullptr, fail);
    engine.getRoomDetailWithID("r", nullptr, fail);
    channel->updateRoomTitle("title", nullptr, fail);
    chat->banAllComment(true, nullptr, fail);
    EXPECT_EQ(answers.With("", 4).size(), 4u);
    channel->enterRoomWithUserNick("Alice");
    EXPECT_EQ(visitor->events.With("failed to enter", 1).size(), 1u);
    engine.loginWithUserID("alice");
    EXPECT_EQ(host->events.With("failed to log in", 1).size(), 1u);

    // Measured after a whole round and not at the beginning, so threads that outlast an engine are
    // part of the base. The second round may not add to them.
    if (round == 0) before = CountThreads();
  }
  EXPECT_TRUE(WaitForThreads(before));
}

TEST_F(ApiTest, LogsInAgainRightAfterALogout) {
  Start();
  Login("alice");
  // No callback and no waiting: the login that follows has to line up behind the logout by itself.
  engine.logout(nullptr, nullptr);
  Login("alice");
  std::promise<void> left;
  engine.logout(
      [&] {
        EXPECT_FALSE(engine.isLogined("alice"));
        left.set_value();
        // Logs in from inside the logout's own callback, where the user already counts as gone.
        // This makes the third "authenticated" after the two logins above.
        engine.loginWithUserID("alice");
      },
      nullptr);
  left.get_future().wait();
  host->events.With("authenticated", 3);
  EXPECT_TRUE(engine.isLogined("alice"));
}

// The service doesn't send again what the link has acknowledged. But the engine's end waits for no host that
// is slow with a crowd's messages.
TEST_F(ApiTest, HearsBehindALogoutWhatHasCome) {
  struct Leaves : Visitor {
    void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
      Visitor::onTEQORoomChannelEvent(event, info);
      if (event == TEQORoomChannelEventMessageReceived)
        if (const auto now = std::exchange(leave, nullptr)) now();
    }
    std::function<void()> leave;
  };
  Start();
  Login("alice");
  const auto visitor = std::make_shared<Leaves>();
  const auto channel = Enter(visitor);
  const auto push = [&](std::function<void()> leave) {
    std::promise<void> has_left;
    const auto before = service.Received("/p").size();
    visitor->leave = [&, leave = std::move(leave)] {
      // Still inside the handler of "one", it waits for two more requests at "/p". By then both
      // messages have come in, and "two" is queued behind this callback when the user leaves.
      service.WaitFor("/p", before + 2);
      leave();
      has_left.set_value();
    };
    service.PushToRoom("r", "chat", 10000, "one");
    service.PushToRoom("r", "chat", 10000, "two");
    // The function refers to local variables of this call, which therefore may not return before
    // it has run.
    has_left.get_future().wait();
  };
  push([this] { engine.logout(nullptr, nullptr); });
  visitor->events.With("two", 1);
  Login("alice");
  push([this] { engine.release(); });
  engine.release();  // waits for the same end
  // The one "two" is from before the logout. The release has dropped the second, which was waiting
  // behind the handler.
  EXPECT_EQ(visitor->events.With("two", 1).size(), 1u);
}

TEST_F(ApiTest, EndsInsideACallback) {
  Start();
  Login("alice");
  auto channel = Enter(std::make_shared<Visitor>());
  // Watches the channel without keeping it alive, to see whether the ended engine, the pending
  // like or the chat still held here does.
  const std::weak_ptr<TEQORoomChannelProtocol> room = channel;
  const auto chat = channel->chat();
  chat->sendLike();
  std::promise<void> released;
  channel->getRoomDetail([&](auto&) {
    // The release runs on a thread that delivers callbacks, so it can't wait for this callback to
    // finish without blocking for good.
    engine.release();
    released.set_value();
  });
  released.get_future().wait();
  EXPECT_FALSE(engine.isInited());
  channel.reset();
  // The cleanup may go on after the release has returned, so this allows up to 60 s (6000 times 10
  // ms).
  for (int i = 0; i < 6000 && !room.expired(); ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(room.expired());

  // A fresh host for a fresh start: an end from inside a callback must leave the engine fit for
  // another full round.
  const auto next = std::make_shared<HostWithTokens>([](auto& reply) { reply({"access", "refresh"}); });
  engine.setDelegate(next);
  host = next;
  Start();
  Login("alice");
  Enter(std::make_shared<Visitor>());
}

TEST(UtilityTest, SignsRequests) {
  using U = TEQOUtility;
  // The signature comes already percent-encoded, hence "%3D" for the "=" at its end. The next two
  // checks add a header: an unknown one changes nothing, while the app ID's becomes part of what
  // is signed.
  EXPECT_EQ(U::getSignedRequestStringWithSecret("s", "GET", "/r/x", {{"b", "2"}, {"a", "x y"}}, {}),
            "ZjZwARwaXu55lc7MtvqO8D8qtlg%3D");
  EXPECT_EQ(
      U::getSignedRequestStringWithSecret("s", "GET", "/r/x", {{"b", "2"}, {"a", "x y"}}, {{"other", "x"}}),
      "ZjZwARwaXu55lc7MtvqO8D8qtlg%3D");
  EXPECT_NE(U::getSignedRequestStringWithSecret("s", "GET", "/r/x", {{"b", "2"}, {"a", "x y"}},
                                                {{APP_ID_KEY, "x"}}),
            "ZjZwARwaXu55lc7MtvqO8D8qtlg%3D");
  // Letters and "-_.~" stay, a space becomes "%20" and not "+", and the character outside ASCII
  // passes through unchanged.
  EXPECT_EQ(U::encodeToPercentEscapeString("?!@#$^&%*+,:;='\"`<>()[]{}/\\| 课-_.~a"),
            "%3F%21%40%23%24%5E%26%25%2A%2B%2C%3A%3B%3D%27%22%60%3C%3E%28%29%5B%5D%7B%7D%2F%5C%7C%20课-_.~a");
  // An empty string counts as a number, so a caller that needs digits has to check for emptiness
  // itself.
  EXPECT_TRUE(U::isNum("0123") && U::isNum("") && !U::isNum("12a"));
  EXPECT_TRUE(U::isNumOrCharacter("ab12") && !U::isNumOrCharacter("ab_12"));
}

}  // namespace
