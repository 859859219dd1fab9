// What ends with a user's sign-out and with the engine, and what goes on.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <future>

#include "api/Utilities/delegate_slot.h"
#include "platform/rtc_engine.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"
#include "tests/support/main_queue.h"

namespace {

using platform::Dict;
using room_service::Reply;

constexpr auto kGetLive = "/r/LiveRyx/getLiveDetail", kReportLeave = "/r/RtcRyx/reportLeaveStatus";

// It notes joining and leaving as the numbers of their events. The conference is stored before the
// event is noted, so whoever has waited for the event finds it set.
struct CoHost : TEQORTCDelegate {
  void onTEQORTCEvent(std::int64_t event, const Dict& info) override {
    if (event == TEQORTCEventJoined) conference = info["conferenceID"].ToText();
    if (event == TEQORTCEventJoined || event == TEQORTCEventLeft) events.Add(std::to_string(event));
  }
  void onTEQORTCError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  // It asks the platform who is in the conference, so that the tests need not rely on the events
  // alone.
  bool OnAir() const { return platform::GetRtcConference(conference()).users.contains("alice"); }

  TEQOAtomic<std::string> conference;
  Journal events;
};

/// The owner of a room, who is on stage, streams and watches.
class SignOutTest : public RoomTest {
 protected:
  SignOutTest() { channel->rtc()->setDelegate(stage); }

  void Join() {
    // The journals keep the lines of earlier rounds, so it waits for one more than there were.
    // GoOnAir does the same with the pusher's calls.
    const auto before = stage->events.With("1").size();
    rtc->joinChannel();
    stage->events.With("1", before + 1);
    EXPECT_TRUE(stage->OnAir());
  }
  void GoOnAir() {
    Join();
    const auto streams = pusher_engine.calls.With("startLiveStreaming").size();
    channel->livePusher()->startLiveStreaming();
    pusher_engine.calls.With("startLiveStreaming", streams + 1);
  }
  void ExpectOff() {
    // The stream has to be stopped already when this is called, so nothing waits for it. The
    // conference may take a little longer to lose the user: up to a hundred looks, 10 ms apart.
    EXPECT_EQ(pusher_engine.calls.Lines().back(), "stopLiveStreaming");
    const auto left = stage->events.With("2", 1);
    for (int i = 0; i < 100 && stage->OnAir(); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(stage->OnAir());
  }

  const std::shared_ptr<CoHost> stage = std::make_shared<CoHost>();
  const std::shared_ptr<TEQORTCProtocol> rtc = channel->rtc();
  Engine pusher_engine{"TEQOLivePusherEngineWrapper",
                       "createPusherEngine",
                       {{"startLiveStreaming", {}}, {"stopLiveStreaming", {}}}};
  Engine player_engine{
      "TEQOLivePlayerEngineWrapper", "createPlayer", {{"startWithMediaURL:", {}}, {"stop", {}}}};
};

TEST_F(SignOutTest, EndsWhatIsOnTheAirAndTheVisitGoesOn) {
  GoOnAir();
  std::promise<void> signed_out;
  engine.logout([&] { signed_out.set_value(); }, nullptr);
  ExpectOff();
  signed_out.get_future().wait();
  const auto reports = service.Received(kReportLeave).size();  // two from who leaves while he still joins
  EXPECT_GE(reports, 1u);
  Login("alice");
  // Nobody enters the room again after the login. That the message arrives shows that the visit
  // has outlasted the sign-out.
  service.PushToRoom("r", "chat", 10000, "hello");
  visitor->events.With("hello", 1);
  GoOnAir();

  // Without this, ExpectOff would be content with the event of the previous leave.
  stage->events.Clear();
  service.KickOut("alice", "elsewhere");
  host->events.With("kicked out", 1);
  ExpectOff();
  Login("alice");
  service.PushToRoom("r", "chat", 10000, "again");
  visitor->events.With("again", 1);
  GoOnAir();

  stage->events.Clear();
  engine.release();
  ExpectOff();
  EXPECT_GT(service.WaitFor(kReportLeave, reports + 1).size(), reports);
  // The same channel and visitor are used on after the engine was released and started anew.
  Start();
  Login("alice");
  service.PushToRoom("r", "chat", 10000, "back");
  visitor->events.With("back", 1);
  GoOnAir();
}

// The live's record has come, and waits for a callback of the host's, when the user signs out.
TEST_F(SignOutTest, APlayerThatIsJustStartingDoesNotPlay) {
  std::promise<void> reached, blocked, signed_out;
  // This callback stands still until the test lets it go, so the live's answer can arrive but
  // can't be acted upon.
  channel->getRoomDetail([&](auto&) {
    reached.set_value();
    blocked.get_future().wait();
  });
  reached.get_future().wait();
  service.SetAnswer(kGetLive, {R"({"live":{"status":1,"liveUrl":"http://x/a.flv"}})"});
  channel->livePlayer()->start();
  service.WaitFor(kGetLive);
  const auto pushes = service.Received("/p").size();
  // The push goes out behind the live's answer. The request to "/p" that follows it shows that the
  // client has received that far, so the sign-out below comes after the record and before its use.
  service.PushToRoom("r", "chat", 10000, "behind the answer");
  service.WaitFor("/p", pushes + 1);
  // The sign-out has to be asked for before the callback is let go. The other way round, the
  // player could rightly start first.
  engine.logout([&] { signed_out.set_value(); }, nullptr);
  blocked.set_value();
  signed_out.get_future().wait();
  EXPECT_EQ(player_engine.calls.Lines(), std::vector<std::string>{});
  Login("alice");  // who leaves the room now
}

// The message comes while the sign-out, or the engine's end, is under way.
TEST_F(SignOutTest, AStreamThatBeginsMeanwhileDoesNotPlayOn) {
  constexpr auto kRecordings = "TEQOVodPlayerEngineWrapper";
  service.SetAnswer(kGetLive, {R"({"live":{"status":1,"liveUrl":"http://x/a.flv"}})"});
  std::size_t streams = 0;
  // It runs in the middle of the sign-out or the release. It returns only when the live player has
  // started again, so the engine has to stop that player once more; the test then expects "stop"
  // as the last call.
  const auto stop = [&](auto&) {  // what ends right behind the live player
    service.PushToRoom("r", "live", 1005, "");
    player_engine.calls.With("startWith", ++streams);
    return platform::Value();
  };
  // The functions registered below refer to local variables of this test, so the former class is
  // put back before they go.
  const auto before = platform::FindClass(kRecordings);
  const auto create = [&](auto&) { return platform::Value(platform::MakeObject({{"stop", stop}})); };
  platform::RegisterClass(kRecordings, platform::MakeObject({{"createPlayer", create}}));
  channel->livePlayer();
  const std::function<void()> ends[] = {[this] { engine.logout(nullptr, nullptr); },
                                        [this] { engine.release(); }};
  for (const auto& end : ends) {
    channel->vodPlayer()->prepareWithMediaURL("http://x/a.mp4");
    end();
    EXPECT_EQ(player_engine.calls.Lines().back(), "stop");
    // A sign-out leaves the engine initialised, and only the release calls for a new start.
    if (!engine.isInited()) Start();
    Login("alice");
  }
  platform::RegisterClass(kRecordings, before);
}

TEST_F(RoomTest, TheLogWarnsOfWhatIsStartedWithAComponentOfAnEarlierVisit) {
  const auto pusher = channel->livePusher();
  const auto player = channel->livePlayer();
  const auto recording = channel->vodPlayer();
  const auto rtc = channel->rtc();
  const auto board = channel->whiteboard();
  // The components above were fetched during the first visit. The channel is entered again, yet
  // they stay those of the earlier visit.
  Leave();
  channel->enterRoomWithUserNick("Alice");
  visitor->events.With("room {", 2);
  pusher->startLocalPreviewWithOptions({});
  pusher->startLiveStreaming();
  player->start();
  player->refreshWithMediaURL("http://x/a.flv");
  recording->prepareWithMediaURL("http://x/a.mp4");
  rtc->joinChannel();
  rtc->startBypassLiveStreaming(1);
  board->openWithConfig({});
  // One warning for each of the eight calls above. No count to wait for is given, so the lines
  // must be there when the calls have returned.
  EXPECT_EQ(host->log.With("does nothing: the room was left").size(), 8u);
}

/// What the callbacks of a host use, which lives no longer than the engine.
struct Book {
  void Add(const std::string& line) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the next ones have to wait
    ++lines_so_far;                                             // before what a sanitizer doesn't see through
    lines.Add(line);
  }
  std::atomic<int> lines_so_far = 0;
  Journal lines;
};

// One object serves as four kinds of delegate and writes all it hears into the Book, which it
// doesn't own. Others may share the Reader and keep it longer than the Book lives, so a call that
// comes too late touches freed memory.
struct Reader : TEQORoomEngineDelegate, TEQORoomChannelDelegate, TEQORTCDelegate, TEQOWhiteBoardDelegate {
  explicit Reader(Book& book) : book(book) {}
  void onTEQORoomEngineEvent(std::int64_t event, const Dict&) override { Note("engine", event); }
  void onTEQORoomEngineError(std::int64_t code, const std::string&) override { Note("engine", code); }
  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override { reply({"a", "r"}); }
  void onLog(const std::string& line) override { book.Add(line); }
  void onTEQORoomChannelEvent(std::int64_t event, const Dict&) override { Note("room", event); }
  void onTEQORTCEvent(std::int64_t event, const Dict&) override { Note("stage", event); }
  void onTEQORTCError(std::int64_t code, const std::string&) override { Note("stage", code); }
  void onTEQOWhiteBoardEvent(std::int64_t event, const Dict&) override { Note("board", event); }
  void onTEQOWhiteBoardError(std::int64_t code, const std::string&) override { Note("board", code); }
  void Note(const std::string& who, std::int64_t what) { book.Add(who + " " + std::to_string(what)); }

  Book& book;
};

TEST_F(ApiTest, AHostFreesWhatItsCallbacksUseRightBehindTheRelease) {
  service.SetAnswer("/r/DocRyx/getDoc", {R"({"docType":"pdf"})"});
  // The request is accepted but no notice follows, so the conversion is still waiting when the
  // engine is released.
  service.SetAnswer("/r/DocRyx/createDocConversionTask", {});  // and nothing comes of it
  for (int round = 0; round < 10; ++round) {
    auto book = std::make_unique<Book>();
    const auto reader = std::make_shared<Reader>(*book);
    engine.setDelegate(reader);
    engine.globalInitOnceWithConfig(config);
    book->lines.With("engine 0", 1);
    engine.loginWithUserID("alice");
    book->lines.With("engine 5", 1);
    const auto channel = engine.getRoomChannelWithRoomID("r");
    channel->setDelegate(reader);
    channel->enterRoomWithUserNick("Alice");
    book->lines.With("room 3", 1);
    const auto rtc = channel->rtc();
    rtc->setDelegate(reader);
    rtc->joinChannel();
    // Odd rounds wait until the user is on stage and sign out halfway through the loop. Even
    // rounds do neither, so the release may meet a joining that isn't finished.
    if (round % 2) book->lines.With("stage 1", 1);
    const auto board = channel->whiteboard();
    board->setDelegate(reader);
    board->openWithConfig({});
    // It refers to the Book itself and not to the pointer, which is reset below: a late answer
    // would then touch the freed object, where a sanitizer sees it.
    const auto note = [&book = *book](auto&&...) { book.Add("answer"); };
    channel->document()->convertDocumentFormat("d", TEQODocumentFormatPNG, note, note);
    for (int i = 0; i < 100; ++i) {
      if (i == 50 && round % 2) engine.logout(nullptr, nullptr);
      service.PushToRoom("r", "chat", 10000, "hello");
      channel->chat()->sendComment("hello", note, note);  // the room allows one
      rtc->applyForJoining(true);
    }
    for (int i = 0; i < 5; ++i) rtc->leaveChannel(true);  // each waits for the one before
    engine.release();
    // From here on no callback may run. The release has to have waited for those under way and
    // dropped the others.
    book = nullptr;
    WaitForMainQueue(10);  // for what comes too late
  }
}

// The answer may take a moment. No thread stands still for a second in each of five rounds.
TEST_F(ApiTest, WhoLeavesAndReleasesAtOnceHearsOfNoFailure) {
  constexpr auto kLeave = "/r/RoomInteract/leaveRoom";
  bool left = false;
  for (std::size_t round = 1; round <= 5 && !left; ++round) {
    host->events.Clear();
    Start();
    Login("alice");
    const auto visitor = std::make_shared<Visitor>();
    // With the reply held, the leave is certainly unanswered when the release begins. The thread
    // below lets the reply go 100 ms later, while this one is inside the release.
    service.Disturb(kLeave, Reply::kHold);
    Enter(visitor)->leaveRoom();  // and the host keeps no channel
    service.WaitFor(kLeave, round);
    std::thread answers([this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      service.ReleaseReplies();
    });
    engine.release();
    left = !visitor->events.With("left").empty();
    // Exactly one of the two outcomes is heard, and before the release returns. A round that ends
    // in failure is allowed and repeated; one that succeeds ends the loop.
    EXPECT_EQ(left, visitor->events.With("failed to leave").empty());
    answers.join();
  }
  EXPECT_TRUE(left);
}

TEST_F(ApiTest, WhoSignsOutRightBehindHisLoginStaysOut) {
  engine.globalInitOnceWithConfig(config);
  for (int round = 0; round < 3; ++round) {  // before the start, for the first time, and again
    std::promise<void> out;
    engine.loginWithUserID("alice");
    engine.logout([&] { out.set_value(); }, nullptr);
    out.get_future().wait();
    host->events.With("started", 1);
    Login("bob");  // whose turn is behind hers
    // Had Alice's login still been carried out, it would have come before Bob's, and she would be
    // in the list.
    EXPECT_EQ(tessmar::kqv::KQVEngine::GetKQVEngine()->GetUserIds(), std::vector<std::string>{"bob"});
    engine.logout(nullptr, nullptr);
  }
}

// The engine ends, and the user is in, when the turn of a login comes.
TEST_F(RoomTest, ALoginDuringTheReleaseKeepsTheOrderOfMessages) {
  struct Ear : Visitor {
    void onTEQORoomChannelEvent(std::int64_t event, const Dict& info) override {
      Visitor::onTEQORoomChannelEvent(event, info);
      // Waiting here holds back "two". If "three" were delivered on another thread meanwhile, it
      // would be heard ahead of "two", and the order checked at the end would be wrong.
      if (info["data"] == "one" && releases) events.With("three", 1);
    }
    std::atomic<bool> releases = true;
  };
  const auto ear = std::make_shared<Ear>();
  channel->setDelegate(ear);
  // It returns only when the request to "/p" for this message has come, so the client has the
  // message before the next step.
  const auto say = [&](const char* text) {
    const auto before = service.Received("/p").size();
    service.PushToRoom("r", "chat", 10000, text);
    service.WaitFor("/p", before + 1);
  };
  Engine recordings{
      "TEQOVodPlayerEngineWrapper", "createPlayer", {{"prepareWithMediaURL:", {}}, {"stop", {}}}};
  // It acts once, in the first "stop" of the release: two messages arrive, the connection is lost,
  // the user signs in again and a third message arrives. Clearing the flag lets later stops pass
  // and ends the waiting in Ear.
  recordings.act = [&](auto& operation) {
    if (operation != "stop" || !ear->releases) return;
    say("one");
    say("two");
    service.DropConnections();
    while (engine.isLogined("alice")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    engine.loginWithUserID("alice");
    while (!engine.isLogined("alice")) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    say("three");
    ear->releases = false;
  };
  channel->vodPlayer()->prepareWithMediaURL("http://x/a.mp4");
  engine.release();
  host->events.Clear();
  Start();
  Login("alice");
  const auto heard = ear->events.With("message ", 3);
  // All three have to be heard although the engine was released in between, and in the order in
  // which they were sent.
  for (int i = 0; i < 3; ++i)
    EXPECT_NE(heard.at(i).find(std::vector{"one", "two", "three"}[i]), std::string::npos) << heard.at(i);
}

// On threads of its own, in an event, in the answer to a call, and while it asks anew whenever it is refused.
TEST_F(ApiTest, AHostReleasesWhereverItIs) {
  for (int round = 0; round < 5; ++round) {
    host->events.Clear();
    Start();
    Login("alice");
    const auto visitor = std::make_shared<Visitor>();
    const auto channel = Enter(visitor);
    std::atomic<bool> asks = true;
    // It hands itself on as the failure callback, so each refusal leads to a new question until
    // asks is cleared.
    const std::function<void(const std::string&)> ask = [&](auto&) {
      if (asks) engine.getRoomDetailWithID("r", nullptr, ask);
    };
    const auto release = [&] { engine.release(); };
    std::promise<void> in_event, in_answer;
    // The promise is fulfilled only behind the release. If a release waited for the very callback
    // it was called from, the test would stand still at the futures below.
    halvern::Later(std::function([&] { release(), in_event.set_value(); }));
    channel->getRoomDetail([&](auto&) { release(), in_answer.set_value(); });
    ask("");
    std::thread threads[] = {std::thread(release), std::thread(release)};
    for (auto& thread : threads) thread.join();
    in_event.get_future().wait();
    in_answer.get_future().wait();
    // It is cleared before the last release, so a refusal that still comes asks nothing new. The
    // callback refers to variables of this round.
    asks = false;
    release();
  }
}

// What was kept for the main thread has gone by then.
TEST_F(RoomTest, AGlobalObjectLeavesTheRoomWhenMainHasReturned) {
  // This style runs the test binary anew for the child instead of only forking, which matters
  // since the process has other threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit = [this] {
    // The function is never deleted, so the destruction of static objects can't take it away
    // before the handler runs. It is static because a handler for atexit can't capture anything.
    static const auto& end = *new std::function<void()>([this] {
      Leave();
      engine.release();
      std::filesystem::remove_all(folder);
      // It ends the process inside the handler with 0 if nothing has failed. No destructors run
      // after it, which is why the folder is removed by hand just before.
      _exit(HasFailure());
    });
    std::atexit([] { end(); });
    // The exit destroys this thread's thread-local objects and then runs the handler. It doesn't
    // unwind the stack, so the fixture is still there. A status of 2 would mean that the handler
    // never reached its end.
    std::exit(2);
  };
  EXPECT_EXIT(exit(), testing::ExitedWithCode(0), "");
}

}  // namespace
