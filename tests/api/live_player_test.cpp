// The live player in a room, on an engine that writes down what it is asked.
#include <future>
#include <thread>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "platform/queue.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"
#include "tests/roomsdk/monitorhub/http_server.h"
#include "tests/support/main_queue.h"

namespace {

using platform::Dict;
using room_service::Reply;

constexpr auto kClass = "TEQOLivePlayerEngineWrapper";
constexpr auto kGetLive = "/r/LiveRyx/getLiveDetail";

// Events and errors go into one journal as number, space, text, so a test can check their order
// across both kinds: an error told as 771 with "cut" becomes "771 cut", a first frame "4 " and its
// info as JSON.
struct Viewer : TEQOLivePlayerDelegate {
  void onTEQOLivePlayerEvent(std::int64_t event, const Dict& info) override {
    events.Add(std::to_string(event) + " " + platform::ToJson(info));
  }
  void onTEQOLivePlayerError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  Journal events;
};

// Tests here act from three sides: they call the player as a host does, they let the service
// answer, hold or push, and they speak for the engine with engine.Tell. What comes of it is read
// from engine.calls, from the viewer's journal and from the telemetry's sample. Much of it happens
// on other threads, so a test waits for a line or a request before it compares.
class LivePlayerTest : public RoomTest {
 protected:
  LivePlayerTest() {
    // The live has two addresses: the player takes vumbUrl while low delay is on and falls back to
    // liveUrl. Both carry a key, which the engine needs and which telemetry and the log must not
    // show.
    service.SetAnswer(kGetLive, {R"({"live":{"status":1,"liveUrl":"http://x/a.flv?key=secret",)"
                                 R"("vumbInfo":{"vumbUrl":"vumb://x?key=secret"}}})"});
    player->setDelegate(viewer);
  }
  // Takes a sample at once instead of waiting for the next heartbeat. Taking it has an effect: the
  // frames counted so far are handed out with it and the count begins at zero again.
  TEQOMonitorHubManager::Info Heartbeat() { return telemetry->OnHeartbeatProcess(); }

  const std::shared_ptr<TEQOMonitorHubManager> telemetry = TEQOMonitorHubManager::sharedInstance();
  const std::shared_ptr<Viewer> viewer = std::make_shared<Viewer>();
  const std::shared_ptr<TEQOLivePlayerProtocol> player = channel->livePlayer();
  // The operations the engine knows, with what each returns. "volume" gives 0.5, which is how a
  // test recognises that playerVolume() really asks the engine.
  Engine engine{kClass,
                "createPlayer",
                {{"setPlayerView:", {}},
                 {"setLowDelay:", {}},
                 {"setContentMode:", {}},
                 {"startWithMediaURL:", {}},
                 {"pause", {}},
                 {"stop", {}},
                 {"toggleMuted", {}},
                 {"setVolume:", {}},
                 {"volume", 0.5}}};
};

using Lines = std::vector<std::string>;

TEST_F(LivePlayerTest, PlaysTheStreamWithLowDelay) {
  // This volume is dropped, not kept for later: the list of calls below has no setVolume, and the
  // volume read in the end is the engine's own 0.5.
  player->setPlayerVolume(1);  // there is no engine yet
  EXPECT_EQ(player->playerVolume(), 0);
  player->start();
  // The address comes from the service, so start() returns before the engine is asked to play. The
  // list is complete only when this line has arrived.
  engine.calls.With("startWith", 1);
  EXPECT_EQ(engine.calls.Lines(),
            (Lines{"createPlayer", "setPlayerView: [null]", "setDelegate: [null]", "setLowDelay: [true]",
                   "setContentMode: [0]", R"(startWithMediaURL: ["vumb://x?key=secret"])"}));
  EXPECT_EQ(player->playerVolume(), 0.5);

  // A wrong value on purpose: the sample below can say "live" only if the player sets the type
  // itself.
  telemetry->videoPlayerModel()->playType = "vod";
  const Dict info{{"width", 640}, {"height", 360}, {"cdnIP", "10.1.2.3"}};
  engine.Tell("onLivePlayerEngineFirstRenderedStartWithInfo:", info);
  EXPECT_EQ(viewer->events.With("", 1), (Lines{"4 " + platform::ToJson(info)}));
  const auto sample = Heartbeat();
  EXPECT_EQ(sample.at("status"), "live_play");
  EXPECT_EQ(sample.at("play_type"), "live");
  // The query is cut off here, although the engine got the address with its key.
  EXPECT_EQ(sample.at("live_url"), "vumb://x");
  EXPECT_EQ(sample.at("proto_type"), "rts");
  EXPECT_EQ(sample.at("remote_video_width"), "640");

  Leave();
  // A player whose room is left must not reach the engine any more, so the count stays at the one
  // start from above.
  player->refreshWithMediaURL("http://x/another.flv");
  EXPECT_EQ(engine.calls.With("startWith").size(), 1u);
}

TEST_F(LivePlayerTest, CountsEveryFrame) {
  const auto module = tessmar::monitorhub::MonitorhubModule::GetMonitorhubModule();
  while (module->GetAppInfo()->GetBizType().empty()) std::this_thread::yield();  // monitoring begins
  // A heartbeat between the two samples below would carry off some of the frames, and the sum
  // would stay under 4000.
  module->SetHeartbeatCallback(nullptr);                                         // it counts too
  player->start();
  engine.calls.With("startWith", 1);
  engine.Tell("onLivePlayerEngineFirstRenderedStartWithInfo:", Dict{});
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([this] {
      for (int frame = 0; frame < 1000; ++frame) engine.Tell("onLivePlayerEngineVideoRendered");
    });
  const auto frames = [this] { return std::stoi(Heartbeat().at("remote_video_render_frames")); };
  // The first sample is taken while the threads still tell of frames, the second after they have
  // ended. Together they must give 4 * 1000 = 4000; a frame that came between reading the count
  // and resetting it would be missing if these were two steps.
  int sum = frames();
  for (auto& thread : threads) thread.join();
  sum += frames();
  EXPECT_EQ(sum, 4000);
  EXPECT_EQ(frames(), 0);
}

// An error under low delay makes the player stop, build a new engine with low delay off and start
// liveUrl there. What the host had set on the old engine (pause, mute, volume) is then repeated on
// the new one. The second error finds low delay off already, so it is told to the viewer but
// changes no stream.
TEST_F(LivePlayerTest, FallsBackToTheNormalStreamOnce) {
  player->start();
  engine.calls.With("vumb", 1);
  WaitForAnswers(*channel);
  player->toggleMuted();
  player->setPlayerVolume(0.5);
  player->pause();
  // From here the journal holds just what the change of stream brings.
  engine.calls.Clear();
  for (int i = 0; i < 2; ++i) engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
  // The volume is the last thing to be repeated, so the list is whole once it is there.
  engine.calls.With("setVolume", 1);
  EXPECT_EQ(engine.calls.Lines(), (Lines{"stop", "createPlayer", "setPlayerView: [null]",
                                         "setDelegate: [null]", "setLowDelay: [false]", "setContentMode: [0]",
                                         R"(startWithMediaURL: ["http://x/a.flv?key=secret"])", "pause",
                                         "toggleMuted", "setVolume: [0.5]"}));
  EXPECT_FALSE(player->lowDelay());
  // The address is the same as before. A playing stream would not be begun again for it, but a
  // paused one is, hence the second startWith.
  player->start();  // it is still paused
  engine.calls.With("startWith", 2);
  engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 8, "again");
  // The viewer gets 771 for the engine's 7 as well as for its 8; only the message is passed on as
  // it was.
  EXPECT_EQ(viewer->events.With("", 3), (Lines{"771 cut", "771 cut", "771 again"}));
  EXPECT_EQ(engine.calls.With("startWith").size(), 2u);
}

TEST_F(LivePlayerTest, PlaysWhatWasStartedWhileTheStreamChanges) {
  for (const std::string next : {"http://x/a.flv?key=secret", "http://x/b.flv"}) {
    // The change of stream in the first round has turned low delay off, and without it the second
    // round would have no stream to fall back from.
    player->setLowDelay(true);
    player->start();
    engine.calls.With("vumb", 1);
    WaitForAnswers(*channel);
    // Requests add up over both rounds, so the wait below counts from here.
    const auto asked = service.Received(kGetLive).size();
    service.SetAnswer(
        kGetLive, {R"({"live":{"status":1,"vumbInfo":{"vumbUrl":"vumb://x"},"liveUrl":")" + next + "\"}}"});
    service.Disturb(kGetLive, Reply::kHold);
    // The answer to this start is held while the error moves the player to a.flv, the address
    // known from the answer before.
    player->start();
    service.WaitFor(kGetLive, asked + 1);
    engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
    engine.calls.With("a.flv", 1);
    WaitForMainQueue();
    service.ReleaseReplies();
    engine.calls.With(next, 1);
    // In the round with a.flv the wait above is met by the fallback already, so it takes this one
    // to show that no further start follows.
    WaitForAnswers(*channel);
    // With a.flv the answer names what plays already: vumb and a.flv make 2 starts. With b.flv a
    // third is needed.
    EXPECT_EQ(engine.calls.With("startWith").size(), next.find("a.flv") != next.npos ? 2u : 3u);
    engine.calls.Clear();
  }
}

// A host that stops the player at the error wants no other stream.
TEST_F(LivePlayerTest, StaysStopped) {
  player->start();
  engine.calls.With("vumb", 1);
  std::promise<void> blocked;
  // Keeps the main queue busy, where the change of stream would run, so that stop() is sure to
  // come before it. The task refers to a local promise and must have finished waiting before the
  // test ends.
  platform::MainQueue().Post([&] { blocked.get_future().wait(); });
  engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
  player->stop();
  blocked.set_value();
  engine.Tell("onLivePlayerEngineLoadingEnd");  // these were on their way
  engine.Tell("onLivePlayerEngineFirstRenderedStartWithInfo:", Dict{});
  // Late events of a stopped stream reach the player, but must not make telemetry believe that it
  // plays.
  EXPECT_EQ(Heartbeat().at("status"), "not_start");
  engine.Tell("onLivePlayerEnginePrepareDone");
  viewer->events.With("3 {}", 1);  // after whatever the error brought
  EXPECT_EQ(engine.calls.With("startWith").size(), 1u);
}

TEST_F(LivePlayerTest, StaysStoppedWhateverWasOnItsWay) {
  service.Disturb(kGetLive, Reply::kHold);
  player->start();
  service.WaitFor(kGetLive);
  player->stop();
  player->start();
  engine.calls.With("startWith", 1);
  // The second start has been answered and plays by now. The older answer belongs to a start that
  // was stopped, and must not begin the stream once more.
  service.ReleaseReplies();
  WaitForAnswers(*channel);
  EXPECT_EQ(engine.calls.With("startWith").size(), 1u);

  // In the very moment when the engine is made for it
  channel->setLivePlayer(nullptr);
  const auto next = channel->livePlayer();
  // Stops the player from inside its own call to the engine, after the address has come and before
  // it is used.
  engine.act = [&](auto& operation) {
    if (operation == "createPlayer") next->stop();
  };
  // The first player has left the same lines in the journal, which would satisfy the waits below
  // at once.
  engine.calls.Clear();
  next->start();
  engine.calls.With("createPlayer", 1);
  WaitForAnswers(*channel);
  EXPECT_TRUE(engine.calls.With("startWith").empty());
}

TEST_F(LivePlayerTest, StaysSilentForWhoPausesItWhileItStarts) {
  service.Disturb(kGetLive, Reply::kHold);
  player->start();
  service.WaitFor(kGetLive);
  player->pause();
  // The pause came before there was a stream. It has to be remembered and handed to the engine
  // behind the start.
  service.ReleaseReplies();
  engine.calls.With("pause", 1);
  engine.Tell("onLivePlayerEngineFirstRenderedStartWithInfo:", Dict{});
  service.WaitFor("/r/LiveRyx/endLiveTiming");  // he doesn't watch it
  // Message 1005 makes the player start by itself. Since the viewer had paused, this start is
  // followed by a pause as well, the second one.
  const auto anchor_begins = [this] { service.PushToRoom("r", "live", 1005, ""); };
  anchor_begins();
  engine.calls.With("pause", 2);

  // A start the host asks for ends the pause. The third stream and, after the stop, the anchor's
  // fourth therefore come without one, and the pauses stay at 2.
  player->start();
  engine.calls.With("startWith", 3);
  player->stop();
  anchor_begins();
  engine.calls.With("startWith", 4);
  WaitForAnswers(*channel);
  EXPECT_EQ(engine.calls.With("pause").size(), 2u);
}

TEST_F(LivePlayerTest, PlaysForWhoResumesWhileTheStreamChanges) {
  for (const std::string moment : {"createPlayer", "pause"}) {
    player->setLowDelay(true);
    player->start();
    engine.calls.With("vumb", 1);
    WaitForAnswers(*channel);
    // Comes before engine.act is set, so that it's the pause repeated on the new engine that
    // triggers resume(), not this one.
    player->pause();
    engine.act = [&](auto& operation) {
      if (operation == moment) player->resume();
    };
    engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
    WaitForMainQueue();  // where the stream changes
    // A pause as the last line would leave a viewer who has resumed in front of a silent player.
    EXPECT_NE(engine.calls.Lines().back().find("a.flv"), std::string::npos) << moment;
    // The function refers to moment, which ends with this round.
    engine.act = nullptr;
    engine.calls.Clear();
  }
}

TEST_F(LivePlayerTest, KeepsTheEngineOfWhatIsChosenWhileTheStreamChanges) {
  player->start();
  engine.calls.With("vumb", 1);
  WaitForAnswers(*channel);
  // Acts on the first stop alone, which is the one that opens the change of stream; choosing b.flv
  // may stop the engine again. Clearing the journal afterwards leaves there just what the
  // interrupted change still does.
  engine.act = [this, chosen = false](auto& operation) mutable {
    if (operation != "stop" || std::exchange(chosen, true)) return;
    player->refreshWithMediaURL("http://x/b.flv");
    engine.calls.Clear();
  };
  engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
  WaitForMainQueue();  // where the stream changes
  // The change must notice that its stream is no longer wanted. Another engine would replace the
  // one that has just been given b.flv.
  EXPECT_TRUE(engine.calls.With("createPlayer").empty());
}

TEST_F(LivePlayerTest, PlaysWhatWasChosenWhileTheStreamBeforeIsStopped) {
  // The first start is stopped from within, and when the engine is stopped the second time the
  // host chooses b.flv. The check for stops == 0 keeps b.flv from being stopped in the same way.
  engine.act = [this, stops = 0](auto& operation) mutable {
    if (operation == "startWithMediaURL:" && stops == 0) player->stop();
    if (operation == "stop" && ++stops == 2) player->refreshWithMediaURL("http://x/b.flv");
  };
  player->start();
  // The first start of b.flv lies inside a stop that is still running and may end it, so it is
  // begun a second time behind that stop.
  engine.calls.With("b.flv", 2);
  WaitForAnswers(*channel);
  EXPECT_NE(engine.calls.Lines().back().find("b.flv"), std::string::npos);
}

// Who taps again while it loads doesn't want it to begin anew each time.
TEST_F(LivePlayerTest, StartsTheSameStreamAgainOnlyWhenItDoesNotPlay) {
  // Returns the number of starts since the test began. It may grow by one per call: the first tap
  // begins the stream, the second finds it under way.
  const auto tap_twice = [this] {
    for (int i = 0; i < 2; ++i) player->refreshWithMediaURL("http://x/b.flv");
    return engine.calls.With("startWith").size();
  };
  EXPECT_EQ(tap_twice(), 1u);
  player->stop();
  EXPECT_EQ(tap_twice(), 2u);
  engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "cut");
  EXPECT_EQ(tap_twice(), 3u);
  player->pause();
  EXPECT_EQ(tap_twice(), 4u);

  service.Disturb(kGetLive, Reply::kHold);
  player->start();
  service.WaitFor(kGetLive);
  // A start() that waits for its answer counts as another choice, so b.flv is begun anew. The
  // answer released below is then out of date and the number stays at 5.
  EXPECT_EQ(tap_twice(), 5u);
  service.ReleaseReplies();
  WaitForAnswers(*channel);
  EXPECT_EQ(engine.calls.With("startWith").size(), 5u);

  service.Disturb(kGetLive, Reply::kHold, 2);
  for (int i = 0; i < 2; ++i) player->start();
  // Three requests in all: the one held before and the two from the line above. Of these two
  // starts just the later may play, which makes 6.
  service.WaitFor(kGetLive, 3);
  service.ReleaseReplies();
  WaitForAnswers(*channel);
  EXPECT_EQ(engine.calls.With("startWith").size(), 6u);
}

// One that begins slowly may have taken the place of what was chosen meanwhile; one that is refused can't.
TEST_F(LivePlayerTest, StartsWhatIsChosenBehindARefusedStreamOnce) {
  const std::string a = "http://x/a.flv", b = "http://x/b.flv";
  for (const bool refuses : {true, false}) {
    // Runs while the engine is still inside the start of a, and for that first start only; each
    // round makes the function anew, and begun with it.
    engine.act = [&, begun = false](auto& operation) mutable {
      if (operation != "startWithMediaURL:" || std::exchange(begun, true)) return;
      if (refuses) engine.Tell("onLivePlayerEngineErrorCode:errorMessage:", 7, "refused");
      platform::MainQueue().Post([&] { player->refreshWithMediaURL(b); });  // there the host hears of errors
      // Holds the start of a open until the host has chosen b, so that b is begun inside it.
      WaitForMainQueue();
    };
    engine.calls.Clear();
    player->refreshWithMediaURL(a);
    // A refused a can't end up over b, so one start of b is enough. An a that was merely slow
    // might, so b is started again behind it.
    EXPECT_EQ(engine.calls.With(b).size(), refuses ? 1u : 2u);
    EXPECT_EQ(engine.calls.With(a).size(), 1u);
  }
}

TEST_F(LivePlayerTest, EndsTheWatchingTimeOfTheLiveForWhichItWasBegun) {
  player->start();
  engine.calls.With("startWith", 1);
  // With this answer outstanding, the player doesn't know yet whether the watching time has begun.
  service.Disturb("/r/LiveRyx/startLiveTiming", Reply::kHold);
  engine.Tell("onLivePlayerEngineFirstRenderedStartWithInfo:", Dict{});
  const auto begun = service.WaitFor("/r/LiveRyx/startLiveTiming").at(0).body;
  service.PushToRoom("r", "live", 1002, R"({"liveId":"another"})");
  // The visitor hears of the other live by this event; from then on the room's current live is no
  // longer the one that was watched.
  visitor->events.With("\"type\":8193", 1);
  player->stop();
  // The end has to wait for the answer to the beginning, else it could reach the service first.
  EXPECT_TRUE(service.Received("/r/LiveRyx/endLiveTiming").empty());
  service.ReleaseReplies();
  EXPECT_EQ(service.WaitFor("/r/LiveRyx/endLiveTiming").at(0).body, begun);
}

TEST_F(LivePlayerTest, StartsNothingOnceTheRoomIsLeft) {
  // Two, since the host's start and the anchor's each ask for the address, and both answers must
  // come after the leaving.
  service.Disturb(kGetLive, Reply::kHold, 2);
  player->start();
  service.PushToRoom("r", "live", 1005, "");  // the anchor begins
  service.WaitFor(kGetLive, 2);
  Leave();
  service.ReleaseReplies();
  WaitForAnswers(*channel);
  EXPECT_EQ(engine.calls.Lines(), Lines{});
  EXPECT_EQ(channel->livePlayer(), nullptr);
  EXPECT_EQ(viewer->events.Lines(), Lines{});
}

TEST_F(LivePlayerTest, EndsWhenTheChannelGetsAnotherOne) {
  player->start();
  engine.calls.With("startWith", 1);
  // Handing the channel the player it has already changes nothing, so the stream goes on.
  channel->setLivePlayer(player);
  EXPECT_TRUE(engine.calls.With("stop").empty());
  service.Disturb(kGetLive, Reply::kHold);
  player->start();
  service.WaitFor(kGetLive, 2);
  // The player that is replaced stops its engine at once, and the answer it still waits for may no
  // longer start anything.
  channel->setLivePlayer(nullptr);
  EXPECT_EQ(engine.calls.Lines().back(), "stop");
  service.ReleaseReplies();
  player->start();
  host->log.With("TEQOLivePlayer::start does nothing", 1);
  channel->livePlayer()->start();  // its answer comes after that to the old one
  engine.calls.With("startWith", 2);
  EXPECT_EQ(engine.calls.With("createPlayer").size(), 2u);
  EXPECT_EQ(viewer->events.Lines(), Lines{});
}

TEST_F(LivePlayerTest, TellsTelemetryWithoutAnEngineToo) {
  // Takes the engine's class away, so the player has nothing to play on, yet must report its
  // state.
  platform::RegisterClass(kClass, nullptr);
  // At this level the log says the most, which gives the last check for the key its worth.
  TEQOLoggerManager::sharedInstance().setLoggerLevel(TEQOLoggerManager::kVerbose);
  HttpServer logs;
  telemetry->OnGetQloxConfig({{logs.address(), "p", "ls"}, {"ak", "sk", "", 0}, 1, "qlox_sdk"});
  service.PushToRoom("r", "rtc", 5, R"({"playbackUrl":"http://x/a?b\u0026key=secret"})");
  player->start();
  host->log.With("reportEvent(750)", 1);
  std::string bodies;
  // Gathers the latest body after each further request until one tells of live_play, and gives up
  // after 19.
  for (std::size_t i = 1; bodies.find("live_play") == bodies.npos && i < 20; ++i)
    bodies += logs.Wait(i).back().body;
  EXPECT_NE(bodies.find("vumb://x"), bodies.npos);
  EXPECT_EQ(bodies.find("secret"), bodies.npos);
  EXPECT_TRUE(host->log.With("secret").empty());
}

// A host may enter the next room before it leaves the last.
TEST_F(LivePlayerTest, TelemetryStaysWithTheRoomThatWasEnteredLast) {
  // The fixture's own engine hides the room engine of the base class, hence the full name.
  const auto next = ApiTest::engine.getRoomChannelWithRoomID("next");
  next->enterRoomWithUserNick("Alice");
  Leave();
  telemetry->reportEvent(750);
  host->log.With("reportEvent(750)", 1);  // after whatever leaving has brought
  EXPECT_TRUE(host->log.With("stopMonitoring").empty());
  next->leaveRoom();
  host->log.With("stopMonitoring", 1);
}

// Else the engine may stop it for a stream that it then refuses.
TEST_F(LivePlayerTest, PlaysWhatIsChosenWhileTheEngineIsMade) {
  const std::string a = "http://x/a.flv", b = "http://x/b.flv";
  // Lets another thread choose b while the engine for a is being made, once only, as b may need an
  // engine too. Because of the join, that choice must be able to finish inside createPlayer: a
  // lock held over this call and wanted by the other thread would block both for good.
  engine.act = [&, made = false](auto& operation) mutable {
    if (operation != "createPlayer" || std::exchange(made, true)) return;
    std::thread([&] { player->refreshWithMediaURL(b); }).join();
  };
  player->refreshWithMediaURL(a);
  EXPECT_TRUE(engine.calls.With(a).empty());
}

}  // namespace
