// The on-demand player in a room, on the adaptor that ships with the SDK.
#include <future>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "platform/player.h"
#include "platform/queue.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"
#include "tests/support/main_queue.h"

namespace {

using namespace std::chrono_literals;
using platform::Dict;
using Lines = std::vector<std::string>;

// The query carries the word "secret", which the first test searches the host's log for. The
// heartbeat is expected to give this address without its query.
constexpr auto kLesson = "http://x/lesson.mp4?key=secret";

// Each callback becomes one line of text, the number first, so an event without details reads "5
// {}" and an error reads as its code and message.
struct Viewer : TEQOVodPlayerDelegate {
  void onTEQOVodPlayerEvent(std::int64_t event, const Dict& info) override {
    events.Add(std::to_string(event) + " " + platform::ToJson(info));
  }
  void onTEQOVodPlayerError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  void onTEQOVodPlayerImageSnapshot(const std::shared_ptr<platform::Object>& image) override {
    events.Add(image ? "image" : "no image");
  }
  Journal events;
};

class VodPlayerTest : public RoomTest {
 protected:
  // Members are initialized before this body runs, so the viewer and the player both exist here.
  VodPlayerTest() { player->setDelegate(viewer); }
  // The length is set to 60 s whatever the caller passes, which is why the tests expect 60000.
  // Called again for the same address, it changes what a recording already being played meets.
  void SetMedia(platform::Media media) {
    media.duration = 60s;
    platform::SetMedia(kLesson, media);
  }
  TEQOMonitorHubManager::Info Heartbeat() {
    return TEQOMonitorHubManager::sharedInstance()->OnHeartbeatProcess();
  }

  const std::shared_ptr<Viewer> viewer = std::make_shared<Viewer>();
  // This pointer keeps the player alive after the visit, when the channel no longer hands one out.
  const std::shared_ptr<TEQOVodPlayerProtocol> player = channel->vodPlayer();
};

TEST_F(VodPlayerTest, PlaysARecording) {
  // The search for the secret at the end covers just what was logged, so the level is set before
  // anything else happens.
  TEQOLoggerManager::sharedInstance().setLoggerLevel(TEQOLoggerManager::kVerbose);
  SetMedia({.width = 640, .height = 360});
  player->setShowControlBar(false);
  EXPECT_FALSE(player->showControlBar());
  EXPECT_TRUE(player->playerView() && player->playerControlView() && player->progressSliderInControlBar());
  player->setPlayerRate(2);  // nothing plays yet
  EXPECT_EQ(player->playerRate(), 0);

  player->prepareWithMediaURL(kLesson, "lesson");
  // The empty text matches any line, so this checks the first three events and their order.
  EXPECT_EQ(viewer->events.With("", 3),
            (Lines{R"(0 {"width":640,"height":360,"duration":60000})", "5 {}", "1 {}"}));
  const auto sample = Heartbeat();
  EXPECT_EQ(sample.at("play_type"), "vod");
  EXPECT_EQ(sample.at("content_id"), "lesson");
  EXPECT_EQ(sample.at("live_url"), "http://x/lesson.mp4");
  EXPECT_EQ(sample.at("proto_type"), "hls");
  EXPECT_EQ(sample.at("remote_video_width"), "640");
  while (Heartbeat().at("remote_video_render_frames") == "0") std::this_thread::yield();  // they keep coming
  player->setPlayerRate(2);
  EXPECT_EQ(player->playerRate(), 2);

  player->pause();
  viewer->events.With("6 {}", 1);
  EXPECT_EQ(Heartbeat().at("status"), "not_start");
  player->snapshotAsync();
  viewer->events.With("image", 1);
  // 40000 lies within the 60 s of the recording, and the buffer is told to reach to its end,
  // 60000.
  player->seekToTime(40000);
  viewer->events.With(R"(9 {"currentPosition":40000,"bufferedPosition":60000})", 1);
  viewer->events.With("7 {}", 1);
  player->play();
  // The journal keeps old lines. The first start already left one "5 {}", so playing on has to
  // bring the second.
  viewer->events.With("5 {}", 2);
  // The media stops flowing in the middle of play, which brings event 3, and its return brings
  // event 4.
  SetMedia({.flows = false});
  viewer->events.With("3 {}", 1);
  SetMedia({});
  viewer->events.With("4 {}", 1);
  // Play went on from 40 s, so at most 20 s are left and 60 s pass the end in any case.
  platform::PassMediaTime(60s);
  viewer->events.With("2 {}", 1);
  EXPECT_EQ(Heartbeat().at("status"), "not_start");

  // The engine's message holds the full address with its query, so the error path too could carry
  // the secret into the log.
  SetMedia({.error = {7, "no access to http://x/lesson.mp4?key=secret"}});
  player->prepareWithMediaURL(kLesson);
  viewer->events.With("1536 no access", 1);
  player->stop();
  for (const auto event : {"750", "758", "761", "764", "765", "763", "751"})
    host->log.With("reportEvent(" + std::string(event), 1);
  EXPECT_EQ(host->log.With("secret"), Lines());
}

// What the engine still tells of playing comes behind the stop.
TEST_F(VodPlayerTest, TelemetryHearsThatItWasStopped) {
  SetMedia({});
  player->prepareWithMediaURL(kLesson);
  viewer->events.With("5 {}", 1);
  player->pause();
  viewer->events.With("6 {}", 1);
  std::promise<void> blocked;
  // The main queue stands still until the promise is set, so play and stop are both called before
  // anything posted behind this can run.
  platform::MainQueue().Post([&] { blocked.get_future().wait(); });
  player->play();
  player->stop();
  blocked.set_value();
  // The viewer does hear of the second start, yet the sample below must not count it as playing.
  viewer->events.With("5 {}", 2);
  EXPECT_EQ(Heartbeat().at("status"), "not_start");
}

TEST_F(VodPlayerTest, TellsTheTimeOfAStreamThatHasNoEnd) {
  player->prepareWithMediaURL("http://x/a.flv");
  // The time differs from run to run, so the text ends after its first digit.
  viewer->events.With(R"(10 {"currentUtcTime":1)", 1);
  EXPECT_EQ(Heartbeat().at("content_id"), "null");
}

TEST_F(VodPlayerTest, PlaysNothingWhenItEndsWhileItsEngineIsMade) {
  // This engine records its calls in place of the shipped one and runs act for each operation,
  // which lets a test step in while the player is in the middle of a call.
  Engine engine{"TEQOVodPlayerEngineWrapper", "createPlayer", {{"prepareWithMediaURL:", {}}, {"stop", {}}}};
  const std::function<void()> ends[] = {[this] { ApiTest::engine.logout(nullptr, nullptr); },
                                        [this] { player->stop(); }};
  for (const auto& end : ends) {
    engine.act = [&end](auto& operation) {
      if (operation == "createPlayer") end();
    };
    player->prepareWithMediaURL(kLesson);
    // Either outcome will do: nothing was prepared, or a stop came last and left nothing playing.
    EXPECT_TRUE(engine.calls.With("prepareWith").empty() || engine.calls.Lines().back() == "stop");
  }
}

TEST_F(VodPlayerTest, PlaysWhatWasChosenWhileTheRecordingBeforeIsStopped) {
  Engine engine{"TEQOVodPlayerEngineWrapper", "createPlayer", {{"prepareWithMediaURL:", {}}, {"stop", {}}}};
  // Preparing a calls stop from within. The second stop that the engine hears then chooses b from
  // within, and as stops is 2 by now, b is not stopped in turn.
  engine.act = [this, stops = 0](auto& operation) mutable {
    if (operation == "prepareWithMediaURL:" && stops == 0) player->stop();
    if (operation == "stop" && ++stops == 2) player->prepareWithMediaURL("http://x/b");
  };
  player->prepareWithMediaURL("http://x/a");
  // A further stop behind this line would end the recording that was chosen last.
  EXPECT_EQ(engine.calls.Lines().back(), R"(prepareWithMediaURL: ["http://x/b"])");
}

TEST_F(VodPlayerTest, PreparesTheNextRecordingOnceWhenTheEngineRefusesOne) {
  Engine engine{"TEQOVodPlayerEngineWrapper", "createPlayer", {{"prepareWithMediaURL:", {}}, {"stop", {}}}};
  engine.act = [&, begun = false](auto& operation) mutable {
    // Other operations return before the exchange, so begun turns true with the first preparation,
    // and that of b passes through untouched.
    if (operation != "prepareWithMediaURL:" || std::exchange(begun, true)) return;
    engine.Tell("onVodPlayerEngineErrorCode:errorMessage:", 7, "refused");
    platform::MainQueue().Post([this] { player->prepareWithMediaURL("http://x/b"); });  // the host hears it
    // The call for a has not returned while b is being chosen. A player that took up the choice
    // once more on return would prepare b twice.
    WaitForMainQueue();
  };
  player->prepareWithMediaURL("http://x/a");
  EXPECT_EQ(engine.calls.With("http://x/b").size(), 1u);
}

TEST_F(VodPlayerTest, TelemetryHearsOfTheNextRecordingWhileTheMainQueueIsBusy) {
  Engine engine{"TEQOVodPlayerEngineWrapper", "createPlayer", {{"prepareWithMediaURL:", {}}, {"stop", {}}}};
  player->prepareWithMediaURL("http://x/a");
  std::promise<void> blocked;
  // Whatever is posted to the main queue from here on waits until b is already reported as
  // playing. Late news of a must not overwrite that.
  platform::MainQueue().Post([&] { blocked.get_future().wait(); });
  player->stop();
  player->prepareWithMediaURL("http://x/b");
  engine.Tell("onVodPlayerEngineFirstRenderedStart:", Dict{});
  engine.Tell("onVodPlayerEngineStatusChangedToPlaying");
  blocked.set_value();
  WaitForMainQueue();
  EXPECT_EQ(Heartbeat().at("status"), "live_play");
}

TEST_F(VodPlayerTest, EndsWithTheVisit) {
  Engine engine{"TEQOVodPlayerEngineWrapper",
                "createPlayer",
                {{"setContentMode:", {}}, {"prepareWithMediaURL:", {}}, {"stop", {}}}};
  player->setContentMode(2);
  player->prepareWithMediaURL("http://x/a");
  Leave();
  player->prepareWithMediaURL("http://x/b");
  // The list is exact: leaving brought the stop, and b, chosen after the visit, never reached the
  // engine.
  EXPECT_EQ(engine.calls.Lines(), (Lines{"createPlayer", "setDelegate: [null]", "setContentMode: [2]",
                                         R"(prepareWithMediaURL: ["http://x/a"])", "stop"}));
  EXPECT_EQ(channel->vodPlayer(), nullptr);
}

}  // namespace
