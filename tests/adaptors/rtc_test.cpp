// Co-hosting, as a room's component uses it: found by name, driven and heard by name.
#include <gtest/gtest.h>

#include <future>

#include "platform/rtc_engine.h"
#include "tests/adaptors/heard.h"

using namespace platform;

namespace {

// The callbacks that several tests name. They have to match the selectors that the engine calls
// letter by letter, colons included.
constexpr const char* kJoined = "reportJoinChannelSucceeded:errorCode:";
constexpr const char* kLeft = "reportLeaveChannelSucceeded:errorCode:";
constexpr const char* kPreview = "onLocalPreviewStarted";
constexpr const char* kCamera = "onRemotePeerCameraViewAvailable:view:";
constexpr const char* kNoCamera = "onRemotePeerCameraViewUnavailable:";
constexpr const char* kScreen = "onRemotePeerScreenShareViewAvailable:view:";
constexpr const char* kNoScreen = "onRemotePeerScreenShareViewUnavailable:";

// Runs an adaptor against conferences that the tests change and read by name. These live outside
// the fixture, so a test can play the other participants and see what the engine has published
// there.
class RtcTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(engine); }
  ~RtcTest() override {
    // The destructor also runs when SetUp has failed for want of an engine, hence the check. The
    // engine goes first, so that the conference is emptied after it has left.
    if (engine) engine->Call("destroyEngine");
    // The conference outlasts the test, and a peer or an error left in "c" would show up in the
    // next one. The other conference names are used by one test each and need no such care.
    ChangeRtcConference("c", [](RtcConference& conference) { conference = {}; });
  }

  // Static because a member initializer uses it, and one test makes a second adaptor with it. The
  // delegate is set at once, before anything can be told.
  static std::shared_ptr<Object> Create(const std::shared_ptr<Object>& delegate) {
    const auto type = FindClass("TEQORTCEngineWrapper");
    const auto engine = type ? type->Call("createRTCEngine").ToObject() : nullptr;
    if (engine) engine->Call("setDelegate:", delegate);
    return engine;
  }
  // Returns without waiting for the join to succeed. A test that relies on it waits for kJoined
  // first.
  static void Join(Object& engine, const char* conference) {
    const auto config = FindClass("TEQORTCEngineConfig")->Call("createConfig").ToObject();
    config->Call("setConferenceID:", conference);
    config->Call("setUserID:", "me");
    config->Call("setUserNick:", "Me");
    config->Call("setToken:", "token");
    engine.Call("joinChannelWithConfig:", config);
  }
  // The lookup makes a default user if "me" isn't there, so this can't show that somebody is
  // absent. Tests for that look at whether users is empty.
  static RtcUser Me(const char* conference = "c") { return GetRtcConference(conference).users["me"]; }

  Heard heard;
  const std::shared_ptr<Object> delegate = heard.Delegate({
      kJoined,
      kLeft,
      kPreview,
      kCamera,
      kNoCamera,
      kScreen,
      kNoScreen,
      "onRTCEngineError:message:",
      "onFirstRemoteCameraVideoFrameDrawn:",
      "onFirstRemoteScreenShareVideoFrameDrawn:",
      "onRTCEngineActiveSpeaker:",
      "onRTCEngineAudioVolumeCallback:totalVolume:",
      "onRTCEngineNetworkConnectionLost",
      "onRTCEngineNetworkReconnectStart",
      "onRTCEngineNetworkReconnectSuccess",
      "onRTCEngineNetworkConnectFailed",
      "onRTCEngineLocalVideoStatistics:",
      "onRTCEngineLocalAudioStatistics:",
      "onRTCEngineRemoteUserOnlineNotify:userInfo:",
      "onRTCEngineRemoteUserOfflineNotify:reason:",
      "onRTCEngineUserAudioMuted:audioMuted:",
      "onRTCEngineUserVideoMuted:videoMuted:",
  });
  // Comes after the delegate, which it is created with, and is therefore destroyed before it.
  const std::shared_ptr<Object> engine = Create(delegate);
};

TEST_F(RtcTest, OpensTheCameraWithTheJoinUnlessItWasMuted) {
  Join(*engine, "c");
  EXPECT_TRUE(heard.HasAll({kJoined, kPreview}));
  EXPECT_EQ(Me().video, kCameraTrack);
  engine->Call("muteLocalCamera:", true);
  EXPECT_EQ(Me().video, kNoTrack);
  engine->Call("leaveChannel");
  EXPECT_EQ(heard.Next(kLeft).arguments, (List{true, ""}));
  EXPECT_TRUE(GetRtcConference("c").users.empty());

  // The mute from before the leave still holds, so this join must not open the camera.
  Join(*engine, "c");
  EXPECT_EQ(heard.Next(kJoined).arguments, (List{true, ""}));
  EXPECT_EQ(Me().video, kNoTrack);
  // Proves that the user is really in the conference. Without it the missing track could also be
  // the default of a user who isn't there.
  EXPECT_EQ(Me().name, "Me");
}

TEST_F(RtcTest, OpensTheCameraWhileItJoinsAgain) {
  Join(*engine, "c");
  heard.Next(kJoined);
  engine->Call("muteLocalCamera:", true);
  std::promise<void> opened, joined;
  // The callback for the leave blocks until opened is set. This holds the engine between leaving
  // and joining again, so the call that opens the camera falls exactly in between.
  const auto holds_up = MakeObject({{kLeft, [&](const List&) { return opened.get_future().wait(), Value(); }},
                                    {kJoined, [&](const List&) { return joined.set_value(), Value(); }}});
  engine->Call("setDelegate:", holds_up);
  engine->Call("leaveChannel");
  Join(*engine, "c");
  engine->Call("muteLocalCamera:", false);
  opened.set_value();
  joined.get_future().wait();
  // The request came when there was no conference to publish in, and the join has to make up for
  // it.
  EXPECT_EQ(Me().video, kCameraTrack);
}

TEST_F(RtcTest, HandsOutTheEngineItself) {
  Join(*engine, "c");
  EXPECT_TRUE(heard.HasAll({kJoined, kPreview}));
  const auto own = std::dynamic_pointer_cast<QoroRtcEngine>(engine->Call("rtcEngine").ToObject());
  ASSERT_TRUE(own);
  // Goes past the adaptor to the engine and still acts on the running conference, so the two are
  // one and the same. Asking again has to give that object too, not a new one.
  EXPECT_EQ(own->muteLocalCamera(true, kCameraTrack), 0);
  EXPECT_EQ(Me().video, kNoTrack);
  EXPECT_EQ(engine->Call("rtcEngine").ToObject(), own);
}

TEST_F(RtcTest, StopsAtTheFirstStepOfACameraThatFails) {
  Heard preview;
  const auto delegate = preview.Delegate({kPreview});
  engine->Call("setDelegate:", delegate);
  // Without video the camera can't be opened. The caller gets a code other than 0, and no preview
  // may be announced for a step that was not reached.
  engine->Call("setAudioOnlyMode:", true);
  EXPECT_NE(engine->Call("muteLocalCamera:", false).ToInt(), 0);
  EXPECT_TRUE(preview.Silent());
  engine->Call("setAudioOnlyMode:", false);
  EXPECT_EQ(engine->Call("muteLocalCamera:", false), 0);
  EXPECT_EQ(preview.Names(1).size(), 1u);
}

TEST_F(RtcTest, SaysWhyItCannotJoin) {
  // Prepared before the join. The refusal is told twice: as a failed join with its text, and as an
  // error that also has the code 5.
  ChangeRtcConference("refusing", [](RtcConference& conference) { conference.join_result = 5; });
  Join(*engine, "refusing");
  EXPECT_EQ(heard.Next(kJoined).arguments, (List{false, "the media server refused"}));
  EXPECT_EQ(heard.Next("onRTCEngineError:message:").arguments, (List{5, "the media server refused"}));
  // A missing configuration is answered with a failed join as well, so that a host isn't left
  // waiting.
  engine->Call("joinChannelWithConfig:", nullptr);
  EXPECT_FALSE(heard.Next(kJoined).arguments.at(0).ToBool());
}

TEST_F(RtcTest, MakesAViewForEachTrackThatComes) {
  Join(*engine, "c");
  heard.Next(kJoined);
  // This delegate takes over after the join and knows the four view callbacks alone, so that
  // volumes and statistics don't mix with the names compared below.
  Heard views;
  const auto delegate = views.Delegate({kCamera, kNoCamera, kScreen, kNoScreen});
  engine->Call("setDelegate:", delegate);
  using Names = std::vector<std::string>;
  // Each row sets what the peer publishes and names what has to be told for the change from the
  // row before, in order. From camera to screen, for example, the camera's view goes before the
  // screen's comes.
  const struct {
    RtcTrack video;
    Names told;
  } steps[] = {
      {kNoTrack, {}},
      {kBothTracks, {kCamera, kScreen}},
      {kCameraTrack, {kNoScreen}},
      {kScreenTrack, {kNoCamera, kScreen}},
  };
  for (const auto& step : steps) {
    ChangeRtcConference("c", [&](auto& conference) { conference.users["peer"].video = step.video; });
    EXPECT_EQ(views.Names(step.told.size()), step.told);
  }
  // The engine names the video again when only the sound changes.
  ChangeRtcConference("c", [](auto& conference) { conference.users["peer"].audio = false; });
  EXPECT_TRUE(views.Silent());
  Join(*engine, "c");  // and so does a new join, for which the host needs a new view
  // The last row has left the peer with the screen alone, so that is the one view to make again.
  EXPECT_EQ(views.Names(1), Names{kScreen});
}

// Until the engine leaves a conference for the next one, it tells what happens there.
TEST_F(RtcTest, ShowsWhoOpensTheCameraJustWhenItJoinsAgain) {
  Join(*engine, "again");
  heard.Next(kJoined);
  const auto text = [](const char* text) { return [text](const List&) { return Value(text); }; };
  const auto token = [&](const List&) {  // is asked for just before the engine joins
    ChangeRtcConference("again", [](auto& conference) { conference.users["peer"].video = kCameraTrack; });
    // This camera is still told by the old stay in the conference. Waiting for it here makes sure
    // that it comes before the new join, so the one expected at the end belongs to that join.
    heard.Next(kCamera);
    return Value("token");
  };
  // Built from functions instead of the config class, so that reading the token can run code in
  // the middle of the join.
  const auto config = MakeObject({{"conferenceID", text("again")}, {"userID", text("me")}, {"token", token}});
  engine->Call("joinChannelWithConfig:", config);
  EXPECT_EQ(heard.Next(kCamera).name, kCamera);
}

TEST_F(RtcTest, HearsOfTheOthers) {
  // The peer is there before the join, so this one also has to be told who is in the conference
  // already.
  ChangeRtcConference(
      "c", [](auto& conference) { conference.users["peer"] = {.name = "Peer", .video = kCameraTrack}; });
  Join(*engine, "c");
  const auto online = heard.Next("onRTCEngineRemoteUserOnlineNotify:userInfo:").arguments;
  EXPECT_EQ(online.at(0), "peer");
  EXPECT_EQ(online.at(1).ToDict()["displayName"], "Peer");
  EXPECT_TRUE(online.at(1).ToDict()["hasCameraMaster"].ToBool());
  heard.Next(kCamera);
  engine->Call("subscribeRemoteVideoStream:type:fromUser:", true, 1, "peer");
  EXPECT_EQ(heard.Next("onFirstRemoteCameraVideoFrameDrawn:").arguments, List{"peer"});

  ChangeRtcConference("c", [](auto& conference) { conference.users["peer"].volume = 30; });
  List volumes;
  // Volumes are reported again and again, and some reports may date from before the change. The
  // loop passes over them until the total is 30.
  while (volumes.empty() || volumes.at(1) != 30)
    volumes = heard.Next("onRTCEngineAudioVolumeCallback:totalVolume:").arguments;
  EXPECT_EQ(volumes.at(0).ToList().back(), (Dict{{"uid", "peer"}, {"speech_state", true}, {"volume", 30}}));
  EXPECT_EQ(heard.Next("onRTCEngineActiveSpeaker:").arguments, List{"peer"});
  EXPECT_EQ(heard.Next("onRTCEngineLocalVideoStatistics:").arguments.at(0).ToDict()["capture_fps"], "15");
  engine->Call("muteRemoteAudioPlaying:remotePeer:", true, "peer");
  // Muting what is played here takes the peer out of the total, although the peer still speaks.
  // Earlier reports with 30 are skipped.
  while (heard.Next("onRTCEngineAudioVolumeCallback:totalVolume:").arguments.at(1) != 0) {
  }

  ChangeRtcConference("c", [](auto& conference) { conference.users["peer"].audio = false; });
  EXPECT_EQ(heard.Next("onRTCEngineUserAudioMuted:audioMuted:").arguments, (List{"peer", true}));
  // A dropped peer is still listed, but the view goes. When the peer is back, a new view comes,
  // and erasing the entry then counts as leaving, with the reason "quit".
  ChangeRtcConference("c", [](auto& conference) { conference.users["peer"].presence = RtcUser::kDropped; });
  heard.Next(kNoCamera);
  // No view stays behind, whatever the reason.
  ChangeRtcConference("c", [](auto& conference) { conference.users["peer"].presence = RtcUser::kHere; });
  heard.Next(kCamera);
  ChangeRtcConference("c", [](auto& conference) { conference.users.erase("peer"); });
  EXPECT_EQ(heard.Next("onRTCEngineRemoteUserOfflineNotify:reason:").arguments, (List{"peer", "quit"}));
}

TEST_F(RtcTest, TellsHowTheConnectionFares) {
  Join(*engine, "c");
  heard.Next(kJoined);
  const auto set = [](RtcConference::Connection connection) {
    ChangeRtcConference("c", [&](auto& conference) { conference.connection = connection; });
  };
  set(RtcConference::kReconnecting);
  // One change of state gives two callbacks here: the connection is lost, and a new attempt
  // begins.
  heard.Next("onRTCEngineNetworkConnectionLost");
  heard.Next("onRTCEngineNetworkReconnectStart");
  set(RtcConference::kFailed);
  heard.Next("onRTCEngineNetworkConnectFailed");
  set(RtcConference::kConnected);
  EXPECT_FALSE(heard.Next("onRTCEngineNetworkReconnectSuccess").name.empty());
  ChangeRtcConference("c", [](auto& conference) { conference.error = 0x1010552; });
  EXPECT_EQ(heard.Next("onRTCEngineError:message:").arguments.at(0), 0x1010552);
}

TEST_F(RtcTest, MirrorsWhatTheFrontCameraPublishes) {
  Join(*engine, "c");
  heard.Next(kJoined);
  engine->Call("setVideoDimensions:", Dict{{"width", 1280.0}, {"height", 720.0}});
  EXPECT_EQ(Me().width, 1280);
  engine->Call("setVideoStreamMirrorEnabled:", true);
  EXPECT_TRUE(Me().mirrored);
  // The mirror setting stays on, but it counts for the front camera alone. The other camera
  // publishes unmirrored, and switching back mirrors again without a new call.
  engine->Call("toggleLocalCamera");
  EXPECT_FALSE(Me().mirrored);
  engine->Call("toggleLocalCamera");
  EXPECT_TRUE(Me().mirrored);
}

// A host lets go of the last room's component when the next conference runs already.
TEST_F(RtcTest, AnOlderAdaptorLeavesTheNextConferenceAlone) {
  Join(*engine, "c");
  heard.Next(kJoined);
  Heard next_heard;
  const auto next_delegate = next_heard.Delegate({kJoined});
  const auto next = Create(next_delegate);
  Join(*next, "next");
  next_heard.Next(kJoined);
  // Joining through the second adaptor has taken the user out of the first conference, although
  // the first adaptor was never asked to leave.
  EXPECT_TRUE(GetRtcConference("c").users.empty());
  // Both calls come from an adaptor whose conference is over. They must not end the one that the
  // other adaptor has joined since.
  engine->Call("leaveChannel");
  engine->Call("destroyEngine");
  EXPECT_EQ(Me("next").name, "Me");
  Join(*engine, "c");  // the user comes back
  EXPECT_TRUE(heard.Next(kJoined).arguments.at(0).ToBool());
  EXPECT_TRUE(GetRtcConference("next").users.empty());
  // The same with the roles exchanged: now the second adaptor is the outdated one.
  next->Call("destroyEngine");
  EXPECT_EQ(Me().name, "Me");
}

}  // namespace
