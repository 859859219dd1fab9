// The live pusher of a room's owner, on an engine that writes down what it is asked.
#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"

namespace {

using platform::Dict;
using Lines = std::vector<std::string>;

constexpr auto kCreate = "/r/RoomPlugin/createInstance", kDestroy = "/r/RoomPlugin/destroyInstance",
               kGetLive = "/r/LiveRyx/getLiveDetail", kPublish = "/r/LiveRyx/publishLive",
               kUpdate = "/r/LiveRyx/updateLive";

// Events and errors share one journal, so their order shows. A published live reads "1 " and its
// info, a refused call of the service "520 (7,broken)": the pusher's number for the call, then the
// service's code and message.
struct Anchor : TEQOLivePusherDelegate {
  void onTEQOLivePuhserEvent(std::int64_t event, const Dict& info) override {
    events.Add(std::to_string(event) + " " + platform::ToJson(info));
  }
  void onTEQOLivePusherError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  Journal events;
};

// A start asks the service for the room's live, making one if there is none, and gives its address
// to the engine. The live is published only when the engine tells that it streams, and the anchor
// hears event 1 after that. A stop ends the live at the service and is told as event 11. The tests
// step in between these stages by holding replies or by speaking for the engine.
class LivePusherTest : public RoomTest {
 protected:
  LivePusherTest() { pusher->setDelegate(anchor); }
  /// The live isn't published before the service releases its replies.
  void StartAndHoldThePublication() {
    service.Disturb(kPublish, room_service::Reply::kHold);
    pusher->startLiveStreaming();
    engine.calls.With("startLiveStreaming", 1);
    engine.Tell("onLivePuhserStreamingStarted");
    // Once the request has arrived, whatever the test does next falls between the publication and
    // its answer.
    service.WaitFor(kPublish);
  }

  const std::shared_ptr<Anchor> anchor = std::make_shared<Anchor>();
  Engine engine{"TEQOLivePusherEngineWrapper",
                "createPusherEngine",
                {{"setupLivePusherEngineWithOptions:", {}},
                 {"setMediaURL:", {}},
                 {"startLiveStreaming", {}},
                 {"stopLiveStreaming", {}},
                 {"setContentMode:", {}}}};
  const std::shared_ptr<TEQOLivePusherProtocol> pusher = channel->livePusher();
};

TEST_F(LivePusherTest, SetsThePreviewUp) {
  // Stands for the class of the options, which the pusher fills before it sets its engine up.
  Engine options{"TEQOLivePusherEngineOptions",
                 "defaultOptions",
                 {{"setOnlyVideo:", {}},
                  {"setVideoFrameRate:", {}},
                  {"setVideoBitrate:", {}},
                  {"setMaxVideoKeyFrameInterval:", {}},
                  {"setCameraDefaultType:", {}},
                  {"setOnlyAudio:", {}},
                  {"setMevraLivePushConfig:", {}}}};
  auto chosen = TEQOLivePusherOptions::defaultOptions();
  EXPECT_EQ(chosen.businessOptions.liveEndTime - chosen.businessOptions.liveStartTime, 3600000);
  // Differs from the default, to show that a host's own configuration reaches the engine's
  // options.
  chosen.mediaStreamingOptions.mevraLivePushConfig = "own";
  pusher->startLocalPreviewWithOptions(chosen);
  EXPECT_EQ(options.calls.Lines(),
            (Lines{"defaultOptions", "setOnlyVideo: [false]", "setVideoFrameRate: [20]",
                   "setVideoBitrate: [1500]", "setMaxVideoKeyFrameInterval: [4]", "setCameraDefaultType: [1]",
                   "setOnlyAudio: [false]", R"(setMevraLivePushConfig: ["own"])"}));
  // The journal shows the options object as null here; what is in it was checked above, in the
  // journal of its class.
  EXPECT_EQ(engine.calls.Lines(),
            (Lines{"createPusherEngine", "setDelegate: [null]", "setupLivePusherEngineWithOptions: [null]"}));
}

TEST_F(LivePusherTest, PublishesALiveOnceAndMakesAnotherWhenItIsGone) {
  const auto telemetry = TEQOMonitorHubManager::sharedInstance();
  pusher->startLiveStreaming();
  // The content mode is set behind the start, so with it the five calls are complete.
  engine.calls.With("setContentMode", 1);
  const Lines calls = engine.calls.Lines();
  ASSERT_EQ(calls.size(), 5u);
  EXPECT_TRUE(calls[2].starts_with(R"(setMediaURL: ["rtmp://127.0.0.1/live/live-)")) << calls[2];
  EXPECT_EQ(calls[3], "startLiveStreaming");
  // The room had a live from the beginning, and the pusher has to use that one.
  EXPECT_TRUE(service.Received(kCreate).empty());

  engine.Tell("onLivePuhserStreamingStarted");
  const std::string published = anchor->events.With("", 1).at(0);
  EXPECT_TRUE(published.starts_with(R"(1 {"liveID":"live-)")) << published;
  EXPECT_EQ(telemetry->OnHeartbeatProcess().at("status"), "live_push");

  pusher->startLiveStreaming();
  engine.calls.With("startLiveStreaming", 2);
  engine.Tell("onLivePuhserStreamingStarted");
  // The same info under another number: "1 {...}" becomes "3 {...}". Event 3 tells of a stream
  // that began for a live which is published already, so the service is not asked to publish
  // again.
  EXPECT_EQ(anchor->events.With("", 2).at(1), "3" + published.substr(1));
  EXPECT_EQ(service.Received(kPublish).size(), 1u);

  pusher->stopLiveStreaming();
  // The stream is stopped, so this must bring neither an event nor the status live_push.
  engine.Tell("onLivePuhserStreamingStarted");  // it was on its way
  anchor->events.With("11 {}", 1);
  EXPECT_EQ(telemetry->OnHeartbeatProcess().at("status"), "not_start");
  // The live is gone and the next start makes another, which takes its title from these options.
  pusher->setOptions(TEQOLivePusherOptions::defaultOptions());
  pusher->startLiveStreaming();
  engine.calls.With("startLiveStreaming", 3);
  EXPECT_NE(service.Received(kCreate).at(0).body.find("DefaultLiveTitle"), std::string::npos);
  engine.Tell("onLivePuhserStreamingStarted");
  // The info holds the id of the live, so a new live gives another text.
  EXPECT_NE(anchor->events.With("1 {\"liveID", 2).at(1), published);
}

TEST_F(LivePusherTest, StaysOffTheAirOnceItIsStopped) {
  service.Disturb(kGetLive, room_service::Reply::kHold, 1);
  pusher->startLiveStreaming();
  service.WaitFor(kGetLive);
  // With false the live itself stays in the room, and the next start can ask for it again.
  pusher->stopLiveStreaming(false);
  service.ReleaseReplies();
  pusher->startLiveStreaming();  // its answer comes after that to the first
  engine.calls.With("setContentMode", 1);
  EXPECT_EQ(service.Received(kGetLive).size(), 2u);
  // Both answers have come, but the first belongs to the start that was stopped. Two starts here
  // would mean that it had put her on the air.
  EXPECT_EQ(engine.calls.With("startLiveStreaming").size(), 1u);
}

TEST_F(LivePusherTest, TellsOfNoStartBehindTheStop) {
  StartAndHoldThePublication();
  pusher->stopLiveStreaming(false);
  // The live is published, yet the answer comes behind the stop, so event 1 must not be told any
  // more.
  service.ReleaseReplies();
  pusher->startLiveStreaming();  // its answer comes after that
  engine.calls.With("startLiveStreaming", 2);
  engine.Tell("onLivePuhserStreamingStarted");
  // It's 3 and not 1, as the service had published the live before the stop. With this as the
  // single line, it's also shown that stopping with false tells nothing of an end.
  anchor->events.With("3 {\"liveID", 1);
  EXPECT_EQ(anchor->events.Lines().size(), 1u);
}

// An engine that streams already has nothing to tell about the second tap.
TEST_F(LivePusherTest, TellsWhoStartsTwiceThatItHasStarted) {
  StartAndHoldThePublication();
  // The engine isn't made to tell of this start, so the event has to come from the answer to the
  // first one, although a newer start has been asked for since.
  pusher->startLiveStreaming();
  service.ReleaseReplies();
  anchor->events.With("1 {\"liveID", 1);
}

// An engine that streams already tells nothing of the next start, unless it begins anew.
TEST_F(LivePusherTest, PublishesAtTheNextStartWhatWasRefused) {
  // Imitates such an engine: it tells of a start only when it wasn't streaming, and a stop makes
  // it ready to tell again.
  engine.act = [this, streams = false](const std::string& operation) mutable {
    if (operation == "stopLiveStreaming") streams = false;
    if (operation == "startLiveStreaming" && !std::exchange(streams, true))
      engine.Tell("onLivePuhserStreamingStarted");
  };
  service.SetAnswer(kPublish, {"{}", 500, "7", "broken"}, 1);
  pusher->startLiveStreaming();
  anchor->events.With("520 (7,broken)", 1);
  // To get event 1 the pusher must stop the engine before it starts it. Otherwise the engine stays
  // silent and the live is never published.
  pusher->startLiveStreaming();
  anchor->events.With("1 {\"liveID", 1);
}

// A host needn't wait for the service between two calls.
TEST_F(LivePusherTest, ObeysWhatIsAskedRightBehindAStop) {
  pusher->startLiveStreaming();
  engine.calls.With("setContentMode", 1);
  pusher->stopLiveStreaming();
  // These starts come while the end of the old live is still under way. They must wait for it,
  // else they would take up a live that is about to vanish, and together they may make just one
  // new live.
  for (int i = 0; i < 3; ++i) pusher->startLiveStreaming();
  engine.calls.With("setContentMode", 2);
  engine.Tell("onLivePuhserStreamingStarted");
  anchor->events.With("1 {\"liveID", 1);
  EXPECT_EQ(anchor->events.With("").size(), 2u);  // the old live has ended
  EXPECT_EQ(service.Received(kCreate).size(), 1u);
}

TEST_F(LivePusherTest, LeavesNoLiveThatIsStartedAndStoppedAtOnce) {
  pusher->stopLiveStreaming();
  pusher->startLiveStreaming();
  pusher->stopLiveStreaming();
  anchor->events.With("11 {}", 2);
  // One for the live the room had and one for the live made by the start in between, which must
  // not outlast its stop.
  EXPECT_EQ(service.Received(kDestroy).size(), 2u);
}

TEST_F(LivePusherTest, NothingHasEndedWhileTheRoomHasAnotherLive) {
  // Drops what the service would tell this device, so the pusher still believes in the live that
  // is destroyed in the next line.
  service.Redirect("alice", [](auto&) {});  // another device of hers makes it
  As("alice", kDestroy, {{"roomId", "r"}, {"instanceId", Instances("live").at(0)}});
  As("alice", kCreate, {{"roomId", "r"}, {"pluginId", "live"}});
  pusher->stopLiveStreaming();
  // The live it knew is gone, but the room has another one. Telling event 11 now would be wrong,
  // so the stop fails and the next one ends the live that is really there.
  anchor->events.With("521 ", 1);
  pusher->stopLiveStreaming();
  anchor->events.With("11 {}", 1);
  EXPECT_EQ(Instances("live"), Lines());
}

TEST_F(LivePusherTest, MakesNoLiveWhileTheRoomCannotSayWhatItHas) {
  const auto start = [this] {
    // Refuses a single request, so each start meets one failure of its own.
    service.SetAnswer("/r/RoomInteract/getRoomDetail", {"{}", 500, "7", "broken"}, 1);
    pusher->startLiveStreaming();
  };
  start();  // the last one that was known has to do
  engine.calls.With("startLiveStreaming", 1);
  pusher->stopLiveStreaming();
  anchor->events.With("11 {}", 1);
  // The live has been ended, so there's no known one to use. The room may have got another
  // meanwhile, and making one without knowing could leave it with two; the start fails instead.
  start();
  anchor->events.With("512 (7,broken)", 1);
  EXPECT_TRUE(service.Received(kCreate).empty());
}

// Who owns the room is known only when what it has is known too.
TEST_F(LivePusherTest, MakesNoSecondLiveWhileTheRoomsDetailIsTaken) {
  std::string detail = R"({"roomId":"r","ownerId":"alice","pluginInstanceModelList":[)";
  // Thousands of entries before the live make the detail slow to take in. That widens the moment
  // in which the owner might be known and the live not yet.
  for (int i = 0; i < 3000; ++i) detail += R"({"pluginId":"x"},)";
  service.SetAnswer("/r/RoomInteract/getRoomDetail",
                    {detail + R"({"pluginId":"live","instanceId":"the room's"}]})"});
  Leave();
  channel->enterRoomWithUserNick("Alice");
  std::shared_ptr<TEQOLivePusherProtocol> quick;
  while (!quick) quick = channel->livePusher();
  // Starts in the very moment the pusher appears. If it appeared before the list was complete, the
  // start would find no live and make a second one.
  quick->startLiveStreaming();
  EXPECT_NE(service.WaitFor(kGetLive).at(0).body.find("the room's"), std::string::npos);
  EXPECT_TRUE(service.Received(kCreate).empty());
}

TEST_F(LivePusherTest, TellsWhatHappensToTheStream) {
  pusher->toggleMuted();  // makes the engine
  const std::pair<const char*, const char*> events[] = {
      {"onLivePusherPreviewStarted", "0 {}"},         {"onLivePuhserStreamingRestarted", "2 {}"},
      {"onLivePusherStreamingNetworkPoor", "4 {}"},   {"onLivePusherStreamingNetworkRecoveried", "5 {}"},
      {"onLivePusherStreamingConnectFailed", "6 {}"}, {"onLivePusherStreamingNetworkConnectionLost", "7 {}"},
      {"onLivePusherStreamingReconnectStart", "8 {}"}};
  Lines expected;
  // One call of the engine per event, told one after another, so the journal must hold them in
  // this order.
  for (const auto& [call, event] : events) {
    engine.Tell(call);
    expected.push_back(event);
  }
  // One call with two outcomes: true is told as event 9, false as event 10.
  engine.Tell("onLivePusherStreamingReconnectSuccess:", true);
  engine.Tell("onLivePusherStreamingReconnectSuccess:", false);
  // An error of the engine keeps its own code, unlike a refused service call, which gets a number
  // of the pusher's.
  engine.Tell("onLivePusherErrorWithCode:message:", -5, "broken");
  expected.insert(expected.end(), {"9 {}", "10 {}", "-5 broken"});
  EXPECT_EQ(anchor->events.With("", expected.size()), expected);
}

TEST_F(LivePusherTest, TellsWhichCallFailed) {
  // Each call is refused once, so repeating a step gets past it to the next: 513 for asking, 520
  // for publishing, 521 for ending. Making a live comes last, with 512, because it is needed only
  // after the room's live has been ended.
  for (const auto url : {kGetLive, kPublish, kDestroy, kCreate})
    service.SetAnswer(url, {"{}", 500, "7", "broken"}, 1);
  pusher->startLiveStreaming();
  anchor->events.With("513 (7,broken)", 1);
  pusher->startLiveStreaming();
  engine.calls.With("startLiveStreaming", 1);
  engine.Tell("onLivePuhserStreamingStarted");
  anchor->events.With("520 (7,broken)", 1);
  pusher->stopLiveStreaming();
  anchor->events.With("521 (7,broken)", 1);
  pusher->stopLiveStreaming();
  anchor->events.With("11 {}", 1);
  pusher->startLiveStreaming();
  anchor->events.With("512 (7,broken)", 1);
}

class LiveTextsTest : public LivePusherTest {
 protected:
  // Success and failure are written into the anchor's journal, success as "changed". The callbacks
  // hold a share of the anchor, so it outlives an answer that comes late.
  void Change(const std::optional<TEQOLivePusherLiveBusinessOptions>& options) {
    pusher->updateLiveBusinessOptions(
        options, [anchor = anchor] { anchor->events.Add("changed"); },
        [anchor = anchor](auto& message) { anchor->events.Add(message); });
  }
  /// What the service has: title, introduction, cover and the host's own.
  Lines Texts() {
    const Dict live = As("alice", kGetLive, {{"uuid", id}})["live"].ToDict();
    return {live["title"].ToText(), live["introduction"].ToText(), live["coverUrl"].ToText(),
            live["userDefineField"].ToText()};
  }

  const std::string id = Instances("live").at(0);
  // The two complete each other: one gives just the title, the other the rest. In these options
  // the cover stands before the introduction, while Texts() lists the introduction first.
  const TEQOLivePusherLiveBusinessOptions title{"New", {}, {}, 0, 0, {}},
      rest{{}, "New C", "New I", 0, 0, "New E"};
};

TEST_F(LiveTextsTest, ChangesWhatIsGiven) {
  pusher->setOptions(TEQOLivePusherOptions::defaultOptions());
  Change(title);
  anchor->events.With("changed", 1);
  // The introduction wasn't in the change; it comes from the options set before, not from the
  // service.
  EXPECT_EQ(Texts(), (Lines{"New", "DefaultLiveIntroduction", "", ""}));
  Change(std::nullopt);
  anchor->events.With("Invalid input option.", 1);
  // Missing options fail without a request, so the one update is that of the title.
  EXPECT_EQ(service.Received(kUpdate).size(), 1u);
}

// She has come back: only the service knows the rest.
TEST_F(LiveTextsTest, KeepsWhatNobodyChanges) {
  As("alice", kUpdate,
     {{"uuid", id}, {"title", "Old"}, {"introduction", "I"}, {"coverUrl", "C"}, {"userDefineField", "E"}});
  // The other texts must be read before the title can be sent. When that fails, the whole change
  // is given up, and the service keeps what it had.
  service.SetAnswer(kGetLive, {"{}", 500, "7", "broken"}, 1);
  Change(title);
  anchor->events.With("(7,broken)", 1);
  EXPECT_EQ(Texts(), (Lines{"Old", "I", "C", "E"}));

  // The second names all that is left, and could go at once.
  service.Disturb(kGetLive, room_service::Reply::kHold, 1);
  Change(title);
  service.WaitFor(kGetLive, 2);
  // If this overtook the first change, that one could write back the texts it had read before. The
  // changes must therefore reach the service in the order they were asked for.
  Change(rest);
  service.ReleaseReplies();
  anchor->events.With("changed", 2);
  EXPECT_EQ(Texts(), (Lines{"New", "New I", "New C", "New E"}));
}

// An answer may take a while, and the host goes on meanwhile.
TEST_F(LiveTextsTest, ReachTheServiceWhateverOptionsTheNextPreviewHas) {
  service.Disturb(kGetLive, room_service::Reply::kHold, 1);
  Change(title);
  service.WaitFor(kGetLive);
  // These options have a title of their own. The change that still waits must go out with the
  // texts it was given, not with these.
  pusher->startLocalPreviewWithOptions(TEQOLivePusherOptions::defaultOptions());
  service.ReleaseReplies();
  anchor->events.With("changed", 1);
  EXPECT_EQ(Texts().front(), "New");
}

TEST_F(LivePusherTest, IsForTheOwnerAndEndsWithTheVisit) {
  pusher->startLiveStreaming();
  engine.calls.With("startLiveStreaming", 1);
  Login("bob");
  // Bob doesn't own the room, so he gets no pusher at all.
  EXPECT_EQ(Enter(std::make_shared<Visitor>())->livePusher(), nullptr);
  Leave();
  // Leaving takes her off the air but doesn't end the live, as the last line shows: no request to
  // destroy it was made.
  EXPECT_EQ(engine.calls.Lines().back(), "stopLiveStreaming");
  engine.Tell("onLivePuhserStreamingStarted");  // too late
  EXPECT_TRUE(service.Received(kPublish).empty() && service.Received(kDestroy).empty());
}

}  // namespace
