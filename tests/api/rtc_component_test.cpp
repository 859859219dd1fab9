// Co-hosting in a room: on an engine that writes down what it is asked, and with the real adaptor and
// somebody else on stage.
#include <future>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "platform/rtc_engine.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"
#include "tests/support/main_queue.h"

namespace {

using platform::Dict;
using room_service::Reply;
using Lines = std::vector<std::string>;

// The class name under which an engine is found. BusyHostTest and RegisterStrictEngine() register
// objects of their own under it, which has to happen before the component makes its engine.
constexpr auto kClass = "TEQORTCEngineWrapper", kCreate = "createRTCEngine";
// What an engine calls on the component when joining has ended: whether it succeeded, and an error
// code as text.
constexpr auto kJoinEnded = "reportJoinChannelSucceeded:errorCode:";
constexpr auto kGetToken = "/r/RtcRyx/getToken", kReportJoin = "/r/RtcRyx/reportJoinStatus",
               kReportLeave = "/r/RtcRyx/reportLeaveStatus", kAddMembers = "/r/RtcRyx/addMembers",
               kPush = "/r/RtcRyx/pushLiveStream", kStopPush = "/r/RtcRyx/stopLiveStream",
               kStartRecord = "/r/RtcRyx/startRecord", kStopRecord = "/r/RtcRyx/stopRecord",
               kCreateInstance = "/r/RoomPlugin/createInstance", kDestroy = "/r/RoomPlugin/destroyInstance";

const std::string kChanged = "\"type\":" + std::to_string(TEQORoomMessageConferenceChanged);

// Writes each callback down as one line that begins with its number, so tests can wait for the
// start of a line. In these tests 1 follows a join, 2 leaving, 3 the end of a conference, 4 the
// start of a relay, 5 its stop and 6 the end of what the relay belongs to.
struct CoHost : TEQORTCDelegate {
  void onTEQORTCEvent(std::int64_t event, const Dict& info) override {
    events.Add(std::to_string(event) + " " + platform::ToJson(info));
  }
  void onTEQORTCError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  void onTEQORTCRemotePeerViewAvailable(bool available, const std::string& user, const View& view,
                                        std::int64_t type) override {
    // A view comes exactly when one is available.
    EXPECT_EQ(available, view != nullptr);
    events.Add((available ? "view of " : "no view of ") + user + " " + std::to_string(type));
  }
  void onTEQORTCRemotePeerViewAvailable(const std::string& user, const View&, std::int64_t type) override {
    events.Add("new view of " + user + " " + std::to_string(type));
  }
  void onTEQORTCRemotePeerVideoFirstFrameDrawn(const std::string& user, std::int64_t type) override {
    events.Add("picture of " + user + " " + std::to_string(type));
  }
  void onTEQORTCActiveSpeaker(const std::string& user) override { events.Add(user + " speaks"); }
  void onTEQORTCAudioVolumeCallback(const platform::List& volumes, std::int32_t total) override {
    // Keeps the last value and adds no line, so volumes don't get into the events that tests
    // compare as a whole.
    volume = platform::ToJson(volumes) + " " + std::to_string(total);
  }
  Journal events;
  TEQOAtomic<std::string> volume;
};

// Alice is the user of the engine. Whatever others do goes straight to the service through As(),
// or into the media engine's record, so one process can play both sides.
class StageTest : public ApiTest {
 protected:
  /// Whoever comes first owns the room.
  void Come(const std::string& owner) {
    Start();
    Login("alice");
    // Another owner has to enter before alice does, as the service gives the room to the first who
    // comes.
    if (owner != "alice") As(owner, "/r/RoomInteract/enterRoom", {{"roomId", "r"}, {"nick", owner}});
    channel = Enter(visitor);
    rtc = channel->rtc();
    rtc->setDelegate(host_on_stage);
    const Lines conferences = Instances("rtc");
    // Stays empty when the room has no conference.
    if (!conferences.empty()) conference = conferences.back();
  }
  Journal& events() { return host_on_stage->events; }

  void JoinOnce() {
    // Counted beforehand, because the event waited for below may be there from an earlier join of
    // the same conference. One more report shows that this join has come through.
    const auto reports = service.Received(kReportJoin).size();
    rtc->joinChannel();
    events().With("1 {\"conferenceID\":\"" + conference, 1);
    service.WaitFor(kReportJoin, reports + 1);
  }
  void HangUp() {
    const auto ends = events().With("2 {}").size();
    rtc->leaveChannel(false);
    events().With("2 {}", ends + 1);
  }
  /// Bob, who owns the room, does so, and alice has been told.
  void EndConference() {
    As("bob", kDestroy, {{"roomId", "r"}, {"instanceId", conference}});
    // The quotes are escaped once more since the message carries its own JSON as a string. Without
    // the wait, the next step could run before alice's side knows of the end.
    visitor->events.With("instanceId\\\":\\\"" + conference, 1);
  }
  void BeginConference() {
    As("bob", kCreateInstance, {{"roomId", "r"}, {"pluginId", "rtc"}});
    // The newest instance stands last. From here on the tests expect this id.
    conference = Instances("rtc").back();
    visitor->events.With("confId\\\":\\\"" + conference, 1);
  }
  /// Alice is a guest in one conference of bob's after the other.
  void FollowTheOwner() {
    // Goes through the orders in which a guest can meet the change: joining anew while still on
    // stage, hanging up before the next conference exists, and hanging up after it has begun. It
    // runs with the real adaptor and with the strict engine.
    Come("bob");
    JoinOnce();
    EndConference();
    BeginConference();
    rtc->applyForJoining(true);
    service.WaitFor("/r/RtcRyx/applyLinkMic");
    // The request has reached the service already; this waits until the answers are back as well.
    WaitForAnswers(*channel);
    const Dict page{{"confId", conference}, {"pageIndex", 1}};
    EXPECT_EQ(As("bob", "/r/RtcRyx/listApplyLinkMicUser", page)["userList"].ToList().size(), 1u);
    rtc->acceptCall(true);
    // The first report is from JoinOnce() above, the second from accepting the call. Without this
    // wait JoinOnce() could count the latter as its own.
    service.WaitFor(kReportJoin, 2);
    JoinOnce();
    EXPECT_EQ(As("bob", "/r/RtcRyx/listConfUser", page)["userList"].ToList().size(), 1u);
    EXPECT_EQ(events().With("2 {}"), Lines());  // she was on stage all the time

    EndConference();
    HangUp();  // before there is another one
    BeginConference();
    JoinOnce();
    EndConference();
    BeginConference();
    // The next conference has begun, but she hasn't joined it: what she leaves here is the stage
    // of the last one.
    HangUp();
    JoinOnce();
    // The service would say so if it were asked about a conference that has ended.
    EXPECT_EQ(events().With("There is no such thing"), Lines());
  }

  const std::shared_ptr<Visitor> visitor = std::make_shared<Visitor>();
  const std::shared_ptr<CoHost> host_on_stage = std::make_shared<CoHost>();
  std::shared_ptr<TEQORoomChannelProtocol> channel;
  std::shared_ptr<TEQORTCProtocol> rtc;
  // The id that the tests expect. A conference that the component makes by itself doesn't change
  // it.
  std::string conference;
};

// ---- With the real adaptor ----

// What the others do in the conference, and what they know of alice, stands in the media engine's record of
// it.
TEST_F(StageTest, AGuestComesOnStageAndIsTakenOff) {
  Come("bob");
  // Bob is on stage before alice joins, so she has to learn of him from the media engine when she
  // arrives.
  platform::ChangeRtcConference(
      conference, [](auto& stage) { stage.users["bob"] = {.name = "Bob", .video = platform::kCameraTrack}; });
  rtc->applyForJoining(true);
  visitor->events.With(kChanged, 1);
  const Dict applicants =
      As("bob", "/r/RtcRyx/listApplyLinkMicUser", {{"confId", conference}, {"pageIndex", 1}});
  EXPECT_EQ(applicants["userList"].ToList().at(0).ToDict()["userId"], "alice");
  // Approving and inviting are two calls to the service. Only the second brings alice the
  // invitation that she accepts below.
  As("bob", "/r/RtcRyx/approveLinkMic", {{"confId", conference}, {"calleeUid", "alice"}, {"approve", true}});
  As("bob", kAddMembers,
     {{"confId", conference}, {"addedCalleeList", platform::List{Dict{{"userId", "alice"}, {"status", 2}}}}});
  visitor->events.With(R"(\"userId\":\"alice\")", 1);  // the invitation

  rtc->acceptCall(true);
  rtc->joinChannel();
  events().With("1 {\"conferenceID\":\"" + conference, 1);
  EXPECT_EQ(platform::GetRtcConference(conference).users["alice"].video, platform::kCameraTrack);
  events().With(R"(12 {"userID":"bob","userNick":"Bob","cameraOpened":true,"micphoneOpened":true)", 1);
  events().With("new view of bob 1", 1);
  // The view alone shows nothing yet: the first picture comes after the subscription.
  rtc->subscribeRemoteVideoStream(true, 1, "bob");
  events().With("picture of bob 1", 1);
  rtc->muteLocalCamera(true, nullptr, nullptr);
  EXPECT_EQ(platform::GetRtcConference(conference).users["alice"].video, platform::kNoTrack);
  // One change, two effects: the volume makes bob the active speaker, and the lost camera track
  // takes his view away.
  platform::ChangeRtcConference(conference, [](auto& stage) {
    stage.users["bob"].volume = 7;
    stage.users["bob"].video = platform::kNoTrack;
  });
  events().With("bob speaks", 1);
  events().With("no view of bob 1", 1);

  service.WaitFor("/r/RtcRyx/operateCamera");
  As("bob", "/r/RtcRyx/kickMembers", {{"confId", conference}, {"kickedUserList", platform::List{"alice"}}});
  rtc->leaveChannel(false);
  events().With("2 {}", 1);
  EXPECT_FALSE(platform::GetRtcConference(conference).users.contains("alice"));
}

TEST_F(StageTest, TheOwnerBringsAGuestOnStageAndLeavesTheRoom) {
  Come("alice");
  rtc->joinChannel();
  events().With("1 {", 1);
  events().With("0 {}", 1);
  As("bob", "/r/RoomInteract/enterRoom", {{"roomId", "r"}, {"nick", "Bob"}});
  As("bob", "/r/RtcRyx/applyLinkMic", {{"confId", conference}, {"apply", true}});

  rtc->approveJoiningApplication(true, "bob");
  service.WaitFor(kAddMembers);
  WaitForAnswers(*channel);
  // The service and the media engine keep separate records, so bob is entered in both by hand.
  As("bob", kReportJoin, {{"confId", conference}, {"joinStatus", 3}});
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users["bob"] = {.name = "Bob"}; });
  events().With(R"(12 {"userID":"bob")", 1);
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users["bob"].audio = false; });
  events().With(R"(15 {"userID":"bob","muted":true})", 1);
  rtc->removePeers({"bob"});
  service.WaitFor("/r/RtcRyx/kickMembers");
  // removePeers() has told the service, which doesn't change the media engine's record here. Event
  // 13 comes when bob is gone from that one.
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users.erase("bob"); });
  events().With(R"(13 {"userID":"bob","reason":"quit"})", 1);
  // Who comes back does so with a microphone that is on.
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users["bob"] = {}; });
  EXPECT_NE(events().With(R"(12 {"userID":"bob")", 2).at(1).find(R"("micphoneOpened":true)"),
            std::string::npos);

  rtc->startBypassLiveStreaming(1);
  events().With("4 {}", 1);
  // A last message, awaited before the journals are cleared: pushes that were on their way before
  // it have then arrived and can't spoil the comparison at the end.
  service.PushToRoom("r", "chat", 10000, "the last push");
  visitor->events.With("the last push", 1);
  visitor->events.Clear();
  events().Clear();
  channel->leaveRoom();
  // Bob's microphone goes off after alice has left. An event 15 here would mean that the component
  // still listens.
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users["bob"].audio = false; });
  visitor->events.With("left", 1);
  service.WaitFor(kReportLeave);
  service.WaitFor(kStopPush);
  // An event that must not come could still be queued, so the queue runs empty before the checks.
  WaitForMainQueue();
  EXPECT_FALSE(platform::GetRtcConference(conference).users.contains("alice"));
  EXPECT_EQ(visitor->events.Lines(), Lines{"left {}"});
  EXPECT_EQ(events().Lines(), Lines{});
}

TEST_F(StageTest, AGuestFollowsTheOwnerIntoTheNextConference) { FollowTheOwner(); }

// ---- With an engine that writes down what it is asked ----

class RtcComponentTest : public StageTest {
 protected:
  // The first group answers with a number, where 0 is success and another value ends up in the
  // error text; the second group answers with nothing.
  static Engine::Answers Answers(int result) {
    Engine::Answers answers;
    for (const auto operation :
         {"muteLocalMicphone:", "muteLocalCamera:", "muteAllRemoteAudioPlaying:",
          "muteRemoteAudioPlaying:remotePeer:", "startScreenShare:", "stopScreenShare"})
      answers[operation] = result;
    for (const auto operation : {"setVideoDimensions:", "setAudioOnlyMode:", "joinChannelWithConfig:",
                                 "leaveChannel", "destroyEngine"})
      answers[operation] = {};
    return answers;
  }
  void Join() {
    // This engine records a join but doesn't end it, so the test answers in its place once the
    // call has arrived. Counting first lets Join() be used repeatedly in one test.
    const auto calls = engine.calls.With("joinChannelWithConfig").size(), joins = events().With("1 {").size();
    rtc->joinChannel();
    engine.calls.With("joinChannelWithConfig", calls + 1);
    engine.Tell(kJoinEnded, true, "");
    events().With("1 {", joins + 1);
  }
  /// The callbacks of one request. Each is to be answered once.
  TEQORTCProtocol::OnSuccess Done() {
    return [this] { answers.Add("done"); };
  }
  TEQORTCProtocol::OnFailure Refused() {
    return [this](const std::string& message) { answers.Add(message); };
  }

  // This member hides the engine of the fixture below, which is why the tests that sign out write
  // ApiTest::engine.
  Engine engine{kClass, kCreate, Answers(0)};
  // The component fills a config object before it joins. Here the object only notes the setters,
  // so a test can compare values and order.
  Engine config{"TEQORTCEngineConfig",
                "createConfig",
                {{"setToken:", {}},
                 {"setAppId:", {}},
                 {"setGslb:", {}},
                 {"setNonce:", {}},
                 {"setTimestamp:", {}},
                 {"setUserID:", {}},
                 {"setUserNick:", {}},
                 {"setConferenceID:", {}},
                 {"setAudioOnlyModeEnabled:", {}},
                 {"setVideoDimensions:", {}},
                 {"setDualStreamPublished:", {}}}};
  Journal answers;
};

TEST_F(RtcComponentTest, JoinsWithWhatTheServiceGives) {
  Come("alice");
  // With the most talkative level, the search for the secret at the end covers what is logged at
  // the lower ones too.
  TEQOLoggerManager::sharedInstance().setLoggerLevel(TEQOLoggerManager::kVerbose);
  service.SetAnswer(
      kGetToken,
      {R"({"token":"secret","gslb":"g","appId":"a","nonce":"n","timestamp":5,"mediaConfig":"m"})"});
  // Muted before there is a conference: the wish has to last until the join.
  rtc->muteLocalMicphone(true, Done(), Refused());
  answers.With("done", 1);
  Join();
  EXPECT_EQ(
      config.calls.Lines(),
      (Lines{"createConfig", R"(setToken: ["secret"])", R"(setAppId: ["a"])", R"(setGslb: ["g"])",
             R"(setNonce: ["n"])", "setTimestamp: [5]", R"(setUserID: ["alice"])",
             R"(setUserNick: ["Alice"])", "setConferenceID: [\"" + conference + "\"]",
             "setAudioOnlyModeEnabled: [false]",
             "setVideoDimensions: [" + platform::ToJson(Dict{{"width", 640.0}, {"height", 480.0}}) + "]",
             "setDualStreamPublished: [true]"}));
  // The first muting is the call above, the second repeats it for the join. The camera was not
  // touched and is switched on explicitly. All of this stands before joinChannelWithConfig, so
  // nobody is heard by mistake on arrival.
  EXPECT_EQ(engine.calls.Lines(),
            (Lines{kCreate, "setDelegate: [null]", "muteLocalMicphone: [true]", "muteLocalMicphone: [true]",
                   "muteLocalCamera: [false]", "joinChannelWithConfig: [null]"}));
  // Muting off stage is not reported by itself. The report of the join carries the state instead:
  // camera 1, microphone 0.
  EXPECT_TRUE(service.Received("/r/RtcRyx/reportRtcMute").empty());
  const std::string joined = service.WaitFor(kReportJoin).at(0).body;
  EXPECT_NE(joined.find(R"("joinStatus":3,"errorCode":"","cameraStatus":1,"micphoneStatus":0)"),
            std::string::npos)
      << joined;
  // The heartbeat takes its values from the running conference: the owner is rtc_host, a guest
  // rtc_participant, and the width is that of the config, 640.
  const auto sample = TEQOMonitorHubManager::sharedInstance()->OnHeartbeatProcess();
  EXPECT_EQ(sample.at("status"), "rtc_host");
  EXPECT_EQ(sample.at("content_id"), conference);
  EXPECT_EQ(sample.at("camera_width"), "640");

  rtc->muteLocalMicphone(false, Done(), Refused());
  answers.With("done", 2);
  // On stage the change is reported at once, and the other way round: muting false is open true.
  EXPECT_NE(service.Received("/r/RtcRyx/reportRtcMute").at(0).body.find(R"("open":true)"), std::string::npos);

  service.SetAnswer("/r/LiveRyx/getLiveDetail", {R"({"live":{"status":1,"pushUrl":"rtmp://x?key=secret"}})"});
  rtc->startBypassLiveStreaming(1);
  events().With("4 {}", 1);
  // The service needs the whole address, key included; the log may have the call but not the key.
  EXPECT_NE(service.Received(kPush).at(0).body.find("?key=secret"), std::string::npos);
  host->log.With("TEQORTC::startBypassLiveStreaming", 1);
  EXPECT_TRUE(host->log.With("secret").empty());
}

TEST_F(RtcComponentTest, TheOwnerMakesAConferenceWhenThereIsNone) {
  Come("alice");
  Join();
  Join();  // a host may do it again
  // This join gets no answer from the engine, so the conference is ended while a join is under
  // way.
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 3);
  rtc->leaveChannel(true);
  // Three taps make one conference and one engine call: the count goes from 3 to 4.
  for (int i = 0; i < 3; ++i) rtc->joinChannel();  // the old one ends
  engine.calls.With("joinChannelWithConfig", 4);
  events().With("3 {}", 1);
  events().With("2 {}", 1);
  // A message about the old one may be slower than the answer to its end.
  service.PushToRoom("r", "rtc", 5, R"({"confInfoModel":{"title":"late","confId":")" + conference + "\"}}");
  // The message names the old conference. If the component took it for the current one, the next
  // join would go there.
  visitor->events.With("late", 1);
  Join();
  EXPECT_EQ(service.Received(kDestroy).size(), 1u);
  EXPECT_EQ(service.Received(kCreateInstance).size(), 1u);
  // Just the first two joins were in the old conference; the last one has another id.
  EXPECT_EQ(events().With("1 {\"conferenceID\":\"" + conference).size(), 2u);
}

TEST_F(RtcComponentTest, AGuestFindsNoConference) {
  // This answer about the room mentions no conference, whatever the service itself has.
  service.SetAnswer("/r/RoomInteract/getRoomDetail", {R"({"roomId":"r","ownerId":"bob"})"});
  Come("bob");
  rtc->joinChannel();
  rtc->applyForJoining(true);
  // The last two are refused by the component itself, with an error for each call.
  EXPECT_EQ(events().With("", 3),
            (Lines{R"(7 {"type":"TEQORTCStatus","data":"RTC未创建"})",
                   "1280 Failed to join channel when no RTC here", "1287 invalid rtc id."}));
  service.PushToRoom("r", "rtc", 5, R"({"confInfoModel":{"confId":"c"}})");
  visitor->events.With(kChanged, 1);
  // The conference "c" exists only in the pushed message, so the token is answered here and not
  // looked up by the service.
  service.SetAnswer(kGetToken, {});
  Join();
  EXPECT_EQ(TEQOMonitorHubManager::sharedInstance()->OnHeartbeatProcess().at("status"), "rtc_participant");
}

TEST_F(RtcComponentTest, LeavingEndsAJoinThatIsUnderWay) {
  Come("alice");
  service.Disturb(kGetToken, Reply::kHold);
  rtc->joinChannel();
  service.WaitFor(kGetToken);
  rtc->leaveChannel(false);
  service.ReleaseReplies();
  WaitForAnswers(*channel);
  // The token came after the leave and is dropped: no engine was even made.
  EXPECT_EQ(engine.calls.Lines(), Lines{});

  // The engine's answer may be on its way already.
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 1);
  rtc->leaveChannel(false);
  // The success comes after the leave. Alice was never on stage for the host, so there is neither
  // a joined nor a left event, and no report.
  engine.Tell(kJoinEnded, true, "");
  WaitForAnswers(*channel);
  EXPECT_EQ(service.Received(kReportJoin).size(), 0u);
  EXPECT_EQ(events().Lines(), Lines{});
}

/// Another thread of the host does something while the engine is told to join, and the engine is quick.
class BusyHostTest : public RtcComponentTest {
 protected:
  using Value = platform::Value;

  BusyHostTest() {
    // Registered after the base has set up its engine and before Come(), so the component gets
    // this object under the same name.
    const auto create = [this](auto&) { return Value(platform::MakeObject(operations)); };
    platform::RegisterClass(kClass, platform::MakeObject({{kCreate, create}}));
    Come("alice");
  }
  ~BusyHostTest() override {  // while what the engine writes to is there
    channel->leaveRoom();
    WaitForMainQueue();
  }
  std::size_t OnStage() {
    const Dict list = As("alice", "/r/RtcRyx/listConfUser", {{"confId", conference}, {"pageIndex", 1}});
    return list["userList"].ToList().size();
  }

  // Runs inside muteLocalCamera, which the component calls just before joinChannelWithConfig. It
  // is emptied before it runs, so a join started from within doesn't start it again.
  std::function<void()> act;  // once
  // Weak, so that the engine doesn't keep the component alive.
  std::weak_ptr<platform::Object> component;
  const std::map<std::string, platform::Function> operations{
      {"setDelegate:",
       [this](auto& arguments) {
         component = arguments.at(0).ToObject();
         return Value();
       }},
      {"muteLocalCamera:",
       [this](auto&) {
         if (const auto now = std::exchange(act, nullptr)) now();
         // The answer 0 means success.
         return Value(0);
       }},
      {"joinChannelWithConfig:", [this](auto&) { return component.lock()->Call(kJoinEnded, true, ""); }}};
};

TEST_F(BusyHostTest, NobodyStaysInTheServicesListWhoHasLeft) {
  // The leave falls between the start of the join and its success. Both events still come in
  // pairs, and the service's list must end up empty.
  act = [this] { rtc->leaveChannel(false); };
  rtc->joinChannel();
  events().With("1 {", 1);
  events().With("2 {}", 1);
  EXPECT_EQ(OnStage(), 0u);
}

TEST_F(BusyHostTest, ASecondTapOnJoinDoesNotLeave) {
  act = [this] { rtc->joinChannel(); };
  rtc->joinChannel();
  events().With("1 {", 2);
  // That an event is missing proves something only when the answers and the queued work are
  // through.
  WaitForAnswers(*channel);
  WaitForMainQueue();
  EXPECT_EQ(events().With("2 {}"), Lines());
  EXPECT_EQ(OnStage(), 1u);
}

TEST_F(RtcComponentTest, TellsWhatWentWrong) {
  Come("alice");
  rtc->toggleLocalCamera();  // makes the engine
  engine.Tell("onRTCEngineError:message:", 0x1010552, "boom");
  engine.Tell("onRTCEngineError:message:", 0x1010555, "boom");
  engine.Tell("onRTCEngineError:message:", 0x10, "boom");
  // The engine's code is appended in hexadecimal without its prefix: 0x10 becomes "boom(10)". Of
  // these three, only 0x1010552 has an error number of its own, 1299; the others share 1283.
  EXPECT_EQ(events().With("", 3), (Lines{"1299 boom(1010552)", "1283 boom(1010555)", "1283 boom(10)"}));

  const auto fails = [this](const char* url, const std::function<void()>& call, int code) {
    // Just one answer fails, so the same address works again afterwards and can be broken anew for
    // another call. The order of the calls below matters, as each starts from the state that the
    // last one left.
    service.SetAnswer(url, {"{}", 500, "7", "broken"}, 1);
    call();
    events().With(std::to_string(code) + " (7,broken)", 1);
  };
  fails(
      kGetToken, [this] { rtc->joinChannel(); }, 1281);
  fails(
      kAddMembers, [this] { rtc->addPeers({"bob"}); }, 1284);
  fails(
      "/r/RtcRyx/kickMembers", [this] { rtc->removePeers({"bob"}); }, 1285);
  fails(
      "/r/RtcRyx/approveLinkMic", [this] { rtc->approveJoiningApplication(true, "bob"); }, 1286);
  fails(
      "/r/RtcRyx/applyLinkMic", [this] { rtc->applyForJoining(true); }, 1287);
  fails(
      kReportJoin, [this] { Join(); }, 1290);
  fails(
      kReportLeave, [this] { rtc->leaveChannel(false); }, 1291);
  // Starting a relay asks for its details, pushes and then publishes. Each step is broken in turn
  // and has its own number: 1297, 1295, 1294.
  fails(
      "/r/LiveRyx/getLiveDetail", [this] { rtc->startBypassLiveStreaming(1); }, 1297);
  fails(
      kPush, [this] { rtc->startBypassLiveStreaming(1); }, 1295);
  fails(
      "/r/LiveRyx/publishLive", [this] { rtc->startBypassLiveStreaming(1); }, 1294);
  fails(
      kStopPush, [this] { rtc->stopBypassLiveStreaming(false); }, 1296);
  fails(
      kDestroy, [this] { rtc->stopBypassLiveStreaming(true); }, 1298);
  events().With("5 {}", 1);  // the relay that couldn't be stopped before
  fails(
      kDestroy, [this] { rtc->leaveChannel(true); }, 1289);
  events().With("2 {}", 1);  // and so with leaving
  // With the relay's instance gone, the next start has to create one, and that is what fails next.
  // Leaving with true does the same for the conference below.
  rtc->stopBypassLiveStreaming(true);
  events().With("6 {}", 1);
  fails(
      kCreateInstance, [this] { rtc->startBypassLiveStreaming(1); }, 1292);
  rtc->leaveChannel(true);
  events().With("3 {}", 1);
  fails(
      kCreateInstance, [this] { rtc->joinChannel(); }, 1282);
}

TEST_F(RtcComponentTest, KnowsWhoIsInTheConference) {
  Come("alice");
  // Nobody to invite, so nothing is sent: the first request that the service has is the one with
  // u2.
  rtc->addPeers({});
  rtc->addPeers({"u1", "u2"});
  const std::string invited = service.WaitFor(kAddMembers).at(0).body;
  // Without a nickname the user's id takes its place, and status 2 marks an invitation.
  EXPECT_NE(invited.find(R"("userId":"u2","nickname":"u2","extension":"","status":2)"), std::string::npos);

  const std::string page =
      R"({"userList":[{"userId":"u1","status":2},{"userId":"u2","nickname":"Zwei","status":3,"cameraStatus":1},)"
      R"({"userId":"u3","status":3}],"totalCount":9,"hasMore":true})";
  service.SetAnswer("/r/RtcRyx/listConfUser", {page});
  service.SetAnswer("/r/RtcRyx/listApplyLinkMicUser", {page}, 1);
  // The second argument is how many answers there must be by then; the last of them belongs to
  // this call.
  const auto list = [this](std::int64_t type, std::size_t answer) {
    rtc->queryCurrentPeerListWithType(
        type, 1, 10,
        [this](const TEQORoomChannelUserListResponse& users) {
          std::string text = std::to_string(users.totalCount) + (users.hasMore ? "+" : "");
          for (const auto& user : users.userList)
            text += " " + user.openID + user.nick + user.extension.at("cameraOpen");
          answers.Add(text);
        },
        Refused());
    return answers.With("", answer).back();
  };
  // Of those listed as joined only status 3 counts, so u1 is dropped and the total is 2, not the
  // service's 9. The text is id, nick and camera: "u2Zwei1" is u2, Zwei, 1, and "u30" is u3
  // without a nick, 0.
  EXPECT_EQ(list(TEQORTCPeerListTypeJoined, 1), "2+ u2Zwei1 u30");
  // Applicants are passed on unfiltered, with the service's total of 9; "u10" is u1 with the
  // camera at 0.
  EXPECT_EQ(list(TEQORTCPeerListTypeApplied, 2), "9+ u10 u2Zwei1 u30");
  service.SetAnswer("/r/RtcRyx/listApplyLinkMicUser", {"{}", 500, "7", "broken"});
  EXPECT_EQ(list(TEQORTCPeerListTypeApplied, 3), "listApplyLinkMicUser failed when (7,broken)");
}

TEST_F(RtcComponentTest, TellsWhoCannotBeSilenced) {
  // Takes the place of the fixture's engine under the same name. It has to stand before Come().
  Engine failing{kClass, kCreate, Answers(5)};
  Come("alice");
  rtc->muteLocalCamera(true, Done(), Refused());
  rtc->muteLocalMicphone(true, Done(), Refused());
  rtc->muteRemoteMicphone(true, "bob", Done(), Refused());
  rtc->muteAllRemoteMicphone(true, Done(), Refused());
  EXPECT_EQ(answers.With("", 4), (Lines{"Failed to mute local camera with internal error(5).",
                                        "Failed to mute local micphone with internal error(5).",
                                        "Failed to mute remote micphone with internal error(5).",
                                        "Failed to mute all remote micphone with internal error(5)."}));
  EXPECT_EQ(rtc->startScreenShare(""), 5);
  EXPECT_EQ(rtc->stopScreenShare(), 5);
  // The first report about the screen says false: a share that didn't start isn't announced.
  EXPECT_NE(service.WaitFor("/r/RtcRyx/shareScreen").at(0).body.find("false"), std::string::npos);
  rtc->joinChannel();  // the camera is still wanted
  failing.calls.With("muteLocalCamera: [false]", 1);
  channel->updateRoomTitle("next", Done(), Refused());
  answers.With("done", 1);  // so nobody is at the joining any more
}

TEST_F(RtcComponentTest, TellsOfTheOthersWhatWasHeardLast) {
  Come("alice");
  rtc->toggleLocalCamera();
  // The view and the muting come before the notice that bob is online, and that notice says the
  // opposite of both. Event 12 has to carry the earlier news: camera on, microphone off.
  engine.Tell("onRemotePeerCameraViewAvailable:view:", "bob", platform::MakeObject({}));
  engine.Tell("onRTCEngineUserAudioMuted:audioMuted:", "bob", true);
  engine.Tell("onRTCEngineRemoteUserOnlineNotify:userInfo:", "bob",
              Dict{{"displayName", "Bob"}, {"hasCameraMaster", false}, {"hasAudio", true}});
  events().With(
      R"(12 {"userID":"bob","userNick":"Bob","cameraOpened":true,"micphoneOpened":0,"screenSharing":null})",
      1);
}

TEST_F(RtcComponentTest, ARelayEndsWithTheRoomAlsoWhenItIsJustBeginning) {
  Come("alice");
  service.Disturb(kPush, Reply::kHold);
  rtc->startBypassLiveStreaming(3);
  const std::string push = service.WaitFor(kPush).at(0).body;
  EXPECT_NE(push.find(R"("resolutionType":3)"), std::string::npos);
  rtc->startRecording(1, Done(), Refused());
  // Asked for while the start may still be unanswered. Both callbacks are due even though the room
  // is left in between.
  rtc->stopRecording(Done(), Refused());
  rtc = nullptr;  // only the calls under way hold it now
  channel->leaveRoom();
  // The stop is sent although the push is still unanswered; waiting for that answer could leave
  // the relay running. When it comes, the relay is over and is not published.
  EXPECT_EQ(service.WaitFor(kStopPush).size(), 1u);
  service.ReleaseReplies();
  answers.With("done", 2);
  EXPECT_TRUE(service.Received("/r/LiveRyx/publishLive").empty());
}

// In a tunnel, where people tap again before an answer has come.
TEST_F(RtcComponentTest, TheServiceDoesWhatTheHostAskedForLast) {
  Come("alice");
  // Lists the addresses in the order in which the service got them. "LiveStream" finds both the
  // push and its stop, "Record" both start and stop of a recording.
  const auto calls = [this](const std::string& service_name) {
    Lines urls;
    for (const auto& frame : service.Received())
      if (frame.url.find(service_name) != std::string::npos) urls.push_back(frame.url);
    return urls;
  };
  service.Disturb(kPush, Reply::kHold);
  rtc->startBypassLiveStreaming(1);
  service.WaitFor(kPush);
  // Both calls come while the push is held. They are neither dropped nor merged: the service gets
  // push, stop, push, which ends with the relay on.
  rtc->stopBypassLiveStreaming(false);
  rtc->startBypassLiveStreaming(1);
  service.ReleaseReplies();
  events().With("4 {}", 1);
  EXPECT_EQ(calls("LiveStream"), (Lines{kPush, kStopPush, kPush}));

  rtc->startRecording(1, Done(), Refused());
  answers.With("done", 1);
  service.Disturb(kStopRecord, Reply::kHold);
  rtc->stopRecording(Done(), Refused());
  service.WaitFor(kStopRecord);
  // The stop is still unanswered, so this start waits for it and isn't refused as a second
  // recording.
  rtc->startRecording(1, Done(), Refused());
  service.ReleaseReplies();
  EXPECT_EQ(answers.With("", 3), (Lines{"done", "done", "done"}));
  EXPECT_EQ(calls("Record"), (Lines{kStartRecord, kStopRecord, kStartRecord}));
}

// It may have done what it says it couldn't.
TEST_F(RtcComponentTest, AFailedAnswerLeavesTheNextCallToTheService) {
  Come("alice");
  service.SetAnswer(kPush, {"{}", 500, "7", "broken"}, 1);
  rtc->startBypassLiveStreaming(1);
  events().With("1295 (7,broken)", 1);
  // The failed push doesn't count as proof that nothing runs, so the stop goes out and is
  // confirmed with event 5.
  rtc->stopBypassLiveStreaming(false);
  events().With("5 {}", 1);

  rtc->startRecording(1, Done(), Refused());
  service.SetAnswer(kStopRecord, {"{}", 500, "7", "broken"}, 1);
  rtc->stopRecording(Done(), Refused());
  // After a failed stop it is open whether the recording goes on. The start is left to the service
  // and isn't refused here.
  rtc->startRecording(1, Done(), Refused());
  EXPECT_EQ(answers.With("", 3), (Lines{"done", "(7,broken)", "done"}));
}

TEST_F(RtcComponentTest, NothingStaysOnTheAirBehindASignOut) {
  Come("alice");
  service.Disturb(kPush, Reply::kHold);
  rtc->startBypassLiveStreaming(1);
  service.WaitFor(kPush);
  ApiTest::engine.logout(nullptr, nullptr);
  // The push is still held: signing out sends the stop without waiting for it.
  EXPECT_EQ(service.WaitFor(kStopPush).size(), 1u);
}

// It would hit what the host has begun when he is back.
TEST_F(RtcComponentTest, NoStopWaitsUntilTheUserHasGone) {
  Come("alice");
  rtc->startBypassLiveStreaming(1);
  events().With("4 {}", 1);
  service.Disturb(kStopPush, Reply::kHold);
  service.Disturb(kStartRecord, Reply::kHold);
  rtc->stopBypassLiveStreaming(false);
  rtc->startRecording(1, Done(), Refused());
  rtc->stopRecording(Done(), Refused());
  channel->leaveRoom();
  // The first stop is the host's and is held, the second comes from leaving the room and doesn't
  // wait for the first.
  service.WaitFor(kStopPush, 2);
  // The recording's stop has gone out and been answered, while the answer to its start is still
  // held.
  answers.With("done", 1);
  service.ReleaseReplies();
  answers.With("done", 2);
  rtc->startRecording(1, Done(), Refused());  // the answer to the first start came behind its end
  answers.With("done", 3);
}

TEST_F(RtcComponentTest, RecordsOnce) {
  Come("alice");
  rtc->startRecording(1, Done(), Refused());
  answers.With("done", 1);
  // Refused while a recording runs; after the pause below the same call succeeds.
  rtc->resumeRecording(1, Done(), Refused());
  answers.With("Recording has been started.", 1);
  rtc->pauseRecording(Done(), Refused());
  answers.With("done", 2);
  rtc->resumeRecording(1, Done(), Refused());
  answers.With("done", 3);
  rtc->stopRecording(Done(), Refused());
  answers.With("done", 4);
  const auto url = [this](const std::string& url) { answers.Add(url); };
  rtc->getRecordedVideoUrlWithConferenceID("", url, Refused());
  answers.With("Failed to get url with empty conference id.", 1);
  rtc->getRecordedVideoUrlWithConferenceID(conference, url, Refused());
  answers.With("/recordings/" + conference, 1);
}

TEST_F(RtcComponentTest, ARecordingAndARelayEndWithTheirConference) {
  Come("alice");
  Join();
  rtc->startRecording(1, Done(), Refused());
  answers.With("done", 1);
  rtc->startBypassLiveStreaming(1);
  events().With("4 {}", 1);
  // Ending twice is told once.
  for (int i = 0; i < 2; ++i) rtc->leaveChannel(true);
  events().With("3 {}", 1);
  rtc->stopBypassLiveStreaming(false);
  events().With("5 {}", 1);
  Join();
  // The first recording was never stopped by the host. This start succeeds because that one ended
  // with its conference.
  rtc->startRecording(1, Done(), Refused());
  answers.With("done", 2);
  EXPECT_EQ(events().With("3 {}").size(), 1u);  // one conference has ended
}

// A host needn't wait for the service between two calls.
TEST_F(RtcComponentTest, WhatTheRoomHasIsMadeOnceAndEndsWhenTheHostSaysSo) {
  Come("alice");
  // Removes the relay's instance, so the calls below have to create one.
  rtc->stopBypassLiveStreaming(true);
  events().With("6 {}", 1);
  service.SetAnswer(kCreateInstance, {"{}", 500, "7", "broken"}, 1);
  for (int i = 0; i < 3; ++i) rtc->startBypassLiveStreaming(1);
  channel->livePusher()->startLiveStreaming();
  events().With("1292 (7,broken)", 1);  // for the first, and the next one tries again
  events().With("4 {}", 2);
  // Of the three starts the first fails with the creation, and the second and third relay. These
  // two and the live pusher ask for the details, which makes three, and they share one instance.
  service.WaitFor("/r/LiveRyx/getLiveDetail", 3);
  EXPECT_EQ(Instances("live").size(), 1u);

  rtc->leaveChannel(true);
  rtc->joinChannel();  // gets a new one
  rtc->leaveChannel(true);
  events().With("3 {}", 2);
  EXPECT_EQ(Instances("rtc"), Lines());
  rtc->startBypassLiveStreaming(1);
  host->log.With("startBypassLiveStreaming does nothing: there is no conference", 1);

  service.Disturb(kCreateInstance, Reply::kHold);
  rtc->joinChannel();
  rtc->leaveChannel(true);
  // The fourth creation: a failed and a good one for the relay, one for the conference made in
  // between, and this one, whose answer is held.
  service.WaitFor(kCreateInstance, 4);
  channel->leaveRoom();
  service.ReleaseReplies();
  // The fourth end: one for the relay's instance and three for conferences. The last one belongs
  // to the creation that was answered after the room had been left; without it a conference would
  // remain that nobody knows of.
  service.WaitFor(kDestroy, 4);
  EXPECT_EQ(Instances("rtc"), Lines());
}

// On another device of hers, or with an answer that never came.
TEST_F(RtcComponentTest, TheOwnerBeginsAnewWhenTheConferenceHasEndedUnheard) {
  Come("alice");
  const auto end_unheard = [this] {
    // Goes to the service directly, past the component, which still believes in its conference.
    As("alice", kDestroy, {{"roomId", "r"}, {"instanceId", Instances("rtc").back()}});
  };
  Join();
  HangUp();
  end_unheard();
  Join();
  end_unheard();
  // The service no longer has this conference, and the host is told of its end all the same.
  rtc->leaveChannel(true);
  events().With("3 {}", 1);
  Join();
  // The replacement is the only one: the lost conferences leave nothing behind.
  EXPECT_EQ(Instances("rtc").size(), 1u);
}

/// An engine that is in one channel at a time, and answers at once.
void RegisterStrictEngine() {
  struct Record {
    TEQOAtomic<std::weak_ptr<platform::Object>> component;
    std::atomic<bool> joined = false;
  };
  // Shared by the three operations, which live longer than this function.
  const auto record = std::make_shared<Record>();
  const std::map<std::string, platform::Function> operations{
      {"setDelegate:",
       [record](auto& arguments) {
         record->component = arguments.at(0).ToObject();
         return platform::Value();
       }},
      {"joinChannelWithConfig:",
       [record](auto&) {
         // Sets the flag and learns its old value in one step. A join without a leave in between
         // gets "busy", so the component has to leave on the engine before it joins elsewhere.
         const bool free = !record->joined.exchange(true);
         return record->component().lock()->Call(kJoinEnded, free, free ? "" : "busy");
       }},
      {"leaveChannel", [record](auto&) {
         record->joined = false;
         return platform::Value();
       }}};
  const auto create = [operations](auto&) { return platform::Value(platform::MakeObject(operations)); };
  platform::RegisterClass(kClass, platform::MakeObject({{kCreate, create}}));
}

TEST_F(RtcComponentTest, AGuestLeavesTheLastConferenceForTheNext) {
  RegisterStrictEngine();
  FollowTheOwner();
}

TEST_F(RtcComponentTest, StaysOnStageWhenTheEngineRefusesToJoinAgain) {
  Come("alice");
  Join();
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 2);
  // Refused, but she is on stage from the first join, so hanging up still ends with event 2.
  engine.Tell(kJoinEnded, false, "busy");
  HangUp();
  EXPECT_EQ(service.Received(kReportJoin).size(), 2u);

  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 3);
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 4);
  engine.Tell(kJoinEnded, false, "busy");  // the second one, while the first goes on
  engine.Tell(kJoinEnded, true, "");
  // One from the join at the beginning and one from here: the refusal of the second call didn't
  // end the first.
  events().With("1 {", 2);
  HangUp();
}

// The last tap counts, also when an earlier report fails behind it.
TEST_F(RtcComponentTest, TheServicesListIsRightHoweverOftenTheUserTaps) {
  Come("alice");
  const room_service::Answer broken{"{}", 500, "7", "broken"};
  service.SetAnswer(kReportJoin, broken, 1);
  Join();
  events().With("1290 ", 1);
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 2);
  engine.Tell(kJoinEnded, false, "busy");  // it is there already
  // The engine refuses since she is in already. For the service that is a success, so the report
  // that failed before is made up for with status 3 and no error.
  EXPECT_NE(service.WaitFor(kReportJoin, 2).at(1).body.find(R"("joinStatus":3,"errorCode":"")"),
            std::string::npos);

  // The held answer to the first leave will be a failure. By then a second leave has been asked
  // for and succeeds, so the host hears event 2 once and no error.
  service.SetAnswer(kReportLeave, broken, 1);
  service.Disturb(kReportLeave, Reply::kHold);
  for (int i = 0; i < 2; ++i) rtc->leaveChannel(false);
  service.WaitFor(kReportLeave);
  service.ReleaseReplies();
  events().With("2 {}", 1);
  EXPECT_EQ(service.Received(kReportLeave).size(), 2u);
  EXPECT_EQ(events().With("1291 "), Lines());

  Join();
  service.SetAnswer(kReportLeave, broken, 1);
  rtc->leaveChannel(false);
  events().With("1291 ", 1);
  rtc->joinChannel();
  engine.calls.With("joinChannelWithConfig", 4);
  engine.Tell(kJoinEnded, false, "no network");  // it isn't there any more
  // Here the leave had taken her off the engine and only its report failed. The refused join
  // therefore means that she is absent, which is status 4 and not 3 as above.
  EXPECT_NE(service.WaitFor(kReportJoin, 4).at(3).body.find(R"("joinStatus":4)"), std::string::npos);
  HangUp();
}

// A report of leaving that fails late, when the user has left or signed out, is no news.
TEST_F(RtcComponentTest, NobodyHearsOfALeaveThatIsLongPast) {
  Come("alice");
  Join();
  service.SetAnswer(kReportLeave, {"{}", 500, "7", "broken"}, 1);
  service.Disturb(kReportLeave, Reply::kHold);
  rtc->leaveChannel(false);
  service.WaitFor(kReportLeave);
  channel->leaveRoom();
  const auto next = std::make_shared<Visitor>();
  channel = Enter(next);
  next->events.With("entered", 1);
  rtc = channel->rtc();
  rtc->setDelegate(host_on_stage);
  Join();
  service.WaitFor(kReportJoin, 2);
  service.ReleaseReplies();
  for (int i = 0; i < 3; ++i) WaitForAnswers(*channel);  // to the failure, and to what follows it
  // The failed leave isn't repeated: she is on stage again by now, and another report would take
  // her off the service's list.
  EXPECT_EQ(service.Received(kReportLeave).size(), 1u);

  service.Disturb(kReportLeave, Reply::kHold);
  rtc->leaveChannel(false);
  service.WaitFor(kReportLeave, 2);
  ApiTest::engine.logout(nullptr, nullptr);
  // Signing out while the report is held still ends with event 2, and its outcome is no longer
  // told.
  events().With("2 {}", 1);
  EXPECT_EQ(events().With("1291 "), Lines());
}

TEST_F(RtcComponentTest, OnlyTheOwnerRecordsAndSilencesOthers) {
  Come("bob");
  rtc->muteAllRemoteMicphone(true, Done(), Refused());
  rtc->muteRemoteMicphone(true, "bob", Done(), Refused());
  rtc->startBypassLiveStreaming(1);
  rtc->startRecording(1, Done(), Refused());
  rtc->pauseRecording(Done(), Refused());  // the service decides
  answers.With("(40300,Only for the owner of the room)", 1);
  answers.With("Only the room owner can start recording.", 1);
  // They belong to the two recording calls: the start is refused by the component, the pause by
  // the service.
  EXPECT_EQ(answers.Lines().size(), 2u);
  host->log.With("startBypassLiveStreaming does nothing: only the room's owner may do so", 1);
  // A guest's attempts don't even make an engine.
  EXPECT_EQ(engine.calls.Lines(), Lines{});
}

TEST_F(RtcComponentTest, TheCameraGoesOffWithTheRoomWhoeverKeepsTheComponent) {
  Come("alice");
  rtc->muteLocalCamera(false, Done(), Refused());
  channel->leaveRoom();
  engine.calls.With("destroyEngine", 1);
  // The test still holds the component, so it can be called after the room is gone. The muting is
  // answered as done, but nothing reaches the engine after destroyEngine.
  rtc->joinChannel();
  rtc->muteLocalCamera(false, Done(), Refused());
  answers.With("done", 2);
  EXPECT_EQ(engine.calls.Lines().back(), "destroyEngine");
}

// What an engine is asked after its end may bring it back to life.
TEST_F(RtcComponentTest, TheCameraGoesOffWithTheRoomInTheMomentInWhichItIsOpened) {
  Come("alice");
  // Leaves the room from inside the engine's own call and lets the queue run there, so the end
  // falls into the moment in which the camera opens. Whatever the component does afterwards,
  // destroyEngine has to be the last thing the engine hears.
  engine.act = [this](auto& operation) {
    if (operation != "muteLocalCamera:") return;
    channel->leaveRoom();
    WaitForMainQueue();
  };
  rtc->muteLocalCamera(false, Done(), Refused());
  WaitForMainQueue();
  EXPECT_EQ(engine.calls.Lines().back(), "destroyEngine");
}

}  // namespace
