// The players, as the components of the main library use them: found by name, driven and heard by name.
#include "platform/player.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <future>

#include "platform/notification_center.h"
#include "platform/queue.h"
#include "platform/system.h"
#include "platform/view.h"
#include "tests/adaptors/heard.h"
#include "tests/support/main_queue.h"

using namespace platform;
using std::chrono::seconds;

namespace {

// The adaptors are reached by class name only. An unknown class gives null instead of a crash, and
// the fixtures' SetUp turns that null into a failed test.
std::shared_ptr<Object> Create(const char* name) {
  const auto type = FindClass(name);
  return type ? type->Call("createPlayer").ToObject() : nullptr;
}

/// Lets everything run that the main queue has by now, and what follows from it at once.
void Settle() { WaitForMainQueue(3); }

// Gives each test a fresh player that already has a screen view and a recording delegate, so a
// test begins with the first thing its host would ask of the player.
class LivePlayerTest : public testing::Test {
 protected:
  void SetUp() override {
    // A fatal failure in SetUp keeps GoogleTest from running the test's body, so the tests below
    // use the player without checking it again.
    ASSERT_TRUE(player);
    player->Call("setPlayerView:", view);
    player->Call("setDelegate:", delegate);
  }

  // Members are built in this order and destroyed in the reverse one: the delegate needs heard to
  // exist, and the player is let go before the delegate and the record behind it.
  Heard heard;
  const std::shared_ptr<Object> delegate = heard.Delegate({
      "onLivePlayerEnginePrepareDone",
      "onLivePlayerEngineFirstRenderedStartWithInfo:",
      "onLivePlayerEngineLoadingStart",
      "onLivePlayerEngineLoadingEnd",
      "onLivePlayerEngineErrorCode:errorMessage:",
      "onLivePlayerEngineImageSnapshot:",
      "onLivePlayerEngineVideoRendered",
      "onLivePlayerEngineVideoSizeChanged:height:",
  });
  const std::shared_ptr<View> view = MakeScreenView();
  // Not const, unlike the player of the other fixture, because one test lets go of it in mid-play.
  std::shared_ptr<Object> player = Create("TEQOLivePlayerEngineWrapper");
};

TEST_F(LivePlayerTest, PlaysTheStreamOfAnAddress) {
  // What is asked before the first start has nothing to act on. It must do no harm, the volume
  // reads 0, and the test sets it anew once the stream plays.
  player->Call("setVolume:", 0.5);  // there is no player yet
  player->Call("pause");
  EXPECT_EQ(player->Call("volume").ToDouble(), 0);

  // The stream has to be described before the start that opens it. Its size and server come back
  // through the delegate, the server under the key "cdnIP".
  SetMedia("https://cdn/live?key=k", {.width = 640, .height = 360, .server = "10.1.2.3"});
  player->Call("startWithMediaURL:", "https://cdn/live?key=k");
  EXPECT_EQ(heard.Next("onLivePlayerEngineVideoSizeChanged:height:").arguments, (List{640, 360}));
  heard.Next("onLivePlayerEnginePrepareDone");
  EXPECT_EQ(heard.Next("onLivePlayerEngineFirstRenderedStartWithInfo:").arguments.at(0),
            (Dict{{"width", 640}, {"height", 360}, {"cdnIP", "10.1.2.3"}}));
  player->Call("setVolume:", 0.5);
  EXPECT_EQ(player->Call("volume").ToDouble(), 0.5);

  player->Call("snapshot");
  EXPECT_TRUE(heard.Next("onLivePlayerEngineImageSnapshot:").arguments.at(0).ToObject());

  // A new description of the same address changes the stream that is playing. With flows off it
  // stalls and loading starts; the next description leaves flows out, so the stream runs again,
  // now with 1280 x 720, and both the end of loading and the new size are told.
  SetMedia("https://cdn/live?key=k", {.width = 640, .height = 360, .flows = false});
  heard.Next("onLivePlayerEngineLoadingStart");
  SetMedia("https://cdn/live?key=k", {.width = 1280, .height = 720});
  heard.Next("onLivePlayerEngineLoadingEnd");
  EXPECT_EQ(heard.Next("onLivePlayerEngineVideoSizeChanged:height:").arguments, (List{1280, 720}));

  player->Call("pause");
  // Callbacks that were under way when the pause came get their turn first, so that Silent judges
  // them too.
  Settle();
  EXPECT_TRUE(heard.Silent());
  // Either call has to bring a paused picture back. The pass with "refresh" follows without a
  // second pause, and the name printed on failure tells which of them didn't work.
  for (const char* again : {"resume", "refresh"}) {
    player->Call(again);
    EXPECT_EQ(heard.Next("onLivePlayerEngineVideoRendered").name, "onLivePlayerEngineVideoRendered") << again;
  }
}

// A host on a thread of its own doesn't wait for the main queue between two calls.
TEST_F(LivePlayerTest, HearsWhatIsAskedRightBehindAStart) {
  player->Call("startWithMediaURL:", "rtmp://cdn/live");
  // The stop follows before the start need have got anywhere, and nothing of that start may reach
  // the delegate.
  player->Call("stop");
  EXPECT_TRUE(heard.Silent());
  player->Call("startWithMediaURL:", "rtmp://cdn/live");
  // A pause right behind the start doesn't cancel the preparation. The host still hears that it is
  // done, but nothing of a playing picture after it.
  player->Call("pause");
  heard.Next("onLivePlayerEnginePrepareDone");
  EXPECT_TRUE(heard.Silent());
}

TEST_F(LivePlayerTest, TellsWhatFailsWithoutTheAccessKey) {
  std::promise<std::string> line;
  // The observer refers to a promise on this test's stack, so it is removed before the test ends.
  // A promise takes one value, and a second log line for the same failure would make set_value
  // throw.
  const auto observer = NotificationCenter::AddObserver(
      "TEQOLivePlayerEngineLog", [&](const Dict& info) { line.set_value(info["log"].ToText()); });
  // Checks the lines of the system log for as long as it is set. It has to be taken away at the
  // end, or it would judge the lines of later tests as well.
  SetSystemLog([](std::string_view line) { EXPECT_EQ(line.find("secret"), line.npos) << line; });
  const std::string refusal = "refused https://cdn/live?key=secret";
  SetMedia("https://cdn/live?key=secret", {.error = {0x20010002, refusal}});
  player->Call("startWithMediaURL:", "https://cdn/live?key=secret");
  // The host gets the message word for word, key included, since the address came from the host
  // itself.
  EXPECT_EQ(heard.Next("onLivePlayerEngineErrorCode:errorMessage:").arguments, (List{0x20010002, refusal}));
  const std::string text = line.get_future().get();
  EXPECT_TRUE(text.ends_with("::QoroPlayer::https://cdn/live: refused https://cdn/live")) << text;
  NotificationCenter::RemoveObserver(observer);
  SetSystemLog(nullptr);
}

// With low delay a broken stream has to fail soon, so that the normal one can take its place.
TEST_F(LivePlayerTest, LosesPatienceSoonerWithLowDelay) {
  // Neither player gets any data from this address. After 3 seconds of media time the one with low
  // delay has given up and the normal one hasn't; 60 seconds later the normal one has too. So one
  // limit lies within 3 seconds, the other between 3 and 63.
  SetMedia("vumb://cdn/live", {.flows = false});
  Heard patient;
  const auto normal = Create("TEQOLivePlayerEngineWrapper");
  const auto other = patient.Delegate({"onLivePlayerEngineErrorCode:errorMessage:"});
  normal->Call("setDelegate:", other);
  normal->Call("startWithMediaURL:", "vumb://cdn/live");
  player->Call("setLowDelay:", true);
  player->Call("startWithMediaURL:", "vumb://cdn/live");
  // Both starts have to take effect before the clock moves, or the 3 seconds would not count in
  // full for both players.
  Settle();
  PassMediaTime(seconds(3));
  EXPECT_FALSE(heard.Next("onLivePlayerEngineErrorCode:errorMessage:").name.empty());
  EXPECT_TRUE(patient.Silent());
  PassMediaTime(seconds(60));
  EXPECT_FALSE(patient.Next("onLivePlayerEngineErrorCode:errorMessage:").name.empty());
}

// A host may let go of it while it holds a lock that its own callbacks need.
TEST_F(LivePlayerTest, IsLetGoWithoutWaitingForTheMainQueue) {
  player->Call("startWithMediaURL:", "rtmp://cdn/live");
  heard.Next("onLivePlayerEngineVideoRendered");
  std::promise<void> released;
  // Blocks the main queue until released is set, which happens after the reset below. A player
  // that waited for the main queue while it is let go would hang this test.
  MainQueue().Post([&] { released.get_future().wait(); });
  player.reset();
  released.set_value();
  // The blocking task refers to a promise on this stack, so it has to end before the test does.
  // Callbacks that were queued behind it get their chance here as well, and none may reach the
  // host of a player that is gone.
  Settle();
  EXPECT_TRUE(heard.Silent());
}

// Asks the control view for one of its parts by name. The cast also checks the part's type: a part
// that is no T comes back as null.
template <class T>
std::shared_ptr<T> Part(Object& control_view, const char* name) {
  return std::dynamic_pointer_cast<T>(control_view.Call(name).ToObject());
}

// Each test begins with a film of 100 seconds that is prepared, has shown its first picture and is
// playing. The callbacks that led there have been waited for in SetUp.
class VodPlayerTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(player);
    // Set before the film is prepared, so that the first callbacks find somebody to tell.
    player->Call("setDelegate:", delegate);
    SetMedia("https://cdn/film", {.duration = seconds(100)});
    player->Call("prepareWithMediaURL:", "https://cdn/film");
    prepared = heard.Next("onVodPlayerEnginePrepareDone:");
    heard.Next("onVodPlayerEngineFirstRenderedStart:");
    control = player->Call("playerControlView").ToObject();
  }
  // Positions are whole milliseconds, while the sliders and the media clock count in seconds.
  std::int64_t NextPosition() {
    return heard.Next("onVodPlayerEnginePositionUpdated:")
        .arguments.at(0)
        .ToDict()["currentPosition"]
        .ToInt();
  }
  // A call without a name stands for one that didn't come.
  bool Hears(const char* callback) { return !heard.Next(callback).name.empty(); }

  Heard heard;
  Heard::Call prepared;
  const std::shared_ptr<Object> delegate = heard.Delegate({
      "onVodPlayerEnginePrepareDone:",
      "onVodPlayerEngineFirstRenderedStart:",
      "onVodPlayerEngineCompletion",
      "onVodPlayerEngineLoadingStart",
      "onVodPlayerEngineLoadingEnd",
      "onVodPlayerEngineSeekEnd",
      "onVodPlayerEngineStatusChangedToPlaying",
      "onVodPlayerEngineStatusChangedToPaused",
      "onVodPlayerEnginePositionUpdated:",
      "onVodPlayerEngineErrorCode:errorMessage:",
  });
  const std::shared_ptr<Object> player = Create("TEQOVodPlayerEngineWrapper");
  std::shared_ptr<Object> control;
};

TEST_F(VodPlayerTest, FollowsTheControlView) {
  // The description in SetMedia gave no size, so 1280 x 720 are its defaults. The 100 seconds are
  // told as 100000 milliseconds and shown as "00:01:40".
  EXPECT_EQ(prepared.arguments.at(0), (Dict{{"width", 1280}, {"height", 720}, {"duration", 100000}}));
  EXPECT_EQ(Part<Label>(*control, "totalTimeLabel")->text(), "00:01:40");
  const auto button = Part<Button>(*control, "playButton");
  EXPECT_TRUE(button->selected());
  button->Tap();
  EXPECT_TRUE(Hears("onVodPlayerEngineStatusChangedToPaused"));
  // The delegate may hear of the pause before the button has followed, so the main queue gets time
  // to catch up.
  Settle();
  EXPECT_FALSE(button->selected());

  // 12.3456 seconds are 12345.6 milliseconds, and the fraction is cut off, not rounded.
  Part<Slider>(*control, "progressSlider")->Drag(12.3456);
  EXPECT_EQ(NextPosition(), 12345);
  EXPECT_TRUE(Hears("onVodPlayerEngineSeekEnd"));

  const auto layer = Part<View>(*control, "gestureRecognizerView");
  layer->Tap();
  EXPECT_FALSE(player->Call("showControlBar").ToBool());
  // Two taps in a row resume the paused film. They must not count as a single tap as well, which
  // would bring back the bar that the tap before has hidden.
  layer->Tap(2);
  EXPECT_TRUE(Hears("onVodPlayerEngineStatusChangedToPlaying"));
  EXPECT_FALSE(player->Call("showControlBar").ToBool());

  SetMedia("https://cdn/film", {.duration = seconds(100), .flows = false});
  EXPECT_TRUE(Hears("onVodPlayerEngineLoadingStart"));
  EXPECT_TRUE(Part<ActivityIndicator>(*control, "activityIndicatorView")->animating());
  SetMedia("https://cdn/film", {.duration = seconds(100)});
  EXPECT_TRUE(Hears("onVodPlayerEngineLoadingEnd"));
  EXPECT_FALSE(button->hidden());
  SetMedia("https://cdn/film", {.flows = false});
  EXPECT_TRUE(Hears("onVodPlayerEngineLoadingStart"));
  // The code needs more than 32 bits: 0x500000007 is 5 * 2^32 + 7. The host gets the lower 32
  // bits, which are 7.
  SetMedia("https://cdn/film", {.error = {0x500000007, "broke off"}});
  EXPECT_EQ(heard.Next("onVodPlayerEngineErrorCode:errorMessage:").arguments, (List{7, "broke off"}));
  // The single tap further up has hidden the bar with the play button, so it is shown again first.
  // The address still fails, and the new attempt ends in a second error.
  player->Call("setShowControlBar:", true);
  button->Tap();  // tries again
  EXPECT_TRUE(Hears("onVodPlayerEngineErrorCode:errorMessage:"));
}

TEST_F(VodPlayerTest, PlaysAgainFromTheStartOrFromWhereTheUserWent) {
  const auto button = Part<Button>(*control, "playButton");
  for (const std::int64_t place : {0, 30000}) {
    // As long as the whole film, so the end is reached from wherever the film has got to.
    PassMediaTime(seconds(100));
    EXPECT_TRUE(Hears("onVodPlayerEngineCompletion"));
    EXPECT_FALSE(button->selected());
    // The pass with 0 leaves out the seek and expects the film to begin anew. The other one seeks
    // to 30 seconds after the end, and the tap has to go on from there.
    if (place) player->Call("seekToTime:", place);
    button->Tap();
    EXPECT_EQ(NextPosition(), place);
    EXPECT_TRUE(Hears("onVodPlayerEngineStatusChangedToPlaying"));
    EXPECT_GT(NextPosition(), place);  // it did not begin anew
  }
}

TEST_F(VodPlayerTest, TheNextRecordingTakesOverTheControlView) {
  // The film is left while it loads. The control view takes no new times in that state, so if it
  // lasted into the next recording, the label would still show "00:01:40" instead of "00:00:50".
  SetMedia("https://cdn/film", {.duration = seconds(100), .flows = false});
  EXPECT_TRUE(Hears("onVodPlayerEngineLoadingStart"));
  SetMedia("https://cdn/next", {.duration = seconds(50)});
  // Comes before the preparation, so that the next recording stays paused and its button
  // unselected.
  player->Call("setAutoPlay:", false);
  player->Call("prepareWithMediaURL:", "https://cdn/next");
  EXPECT_TRUE(Hears("onVodPlayerEnginePrepareDone:"));
  Settle();
  EXPECT_EQ(Part<Label>(*control, "totalTimeLabel")->text(), "00:00:50");
  EXPECT_FALSE(Part<Button>(*control, "playButton")->selected());
}

// Tests the control view by itself, 400 x 300 in size and with the play rate button shown, without
// a player behind it.
class ControlViewTest : public testing::Test {
 protected:
  static std::shared_ptr<View> Create(const Dict& options) {
    const auto type = FindClass("TEQOPlayerControlView");
    const Dict frame{{"width", 400}, {"height", 300}};
    return type ? std::dynamic_pointer_cast<View>(
                      type->Call("initWithFrame:options:", frame, options).ToObject())
                : nullptr;
  }
  // Gap between a part's right edge and the right edge of the view. It works with the part's own
  // frame because the bar begins at 0 and is as wide as the view, 400.
  double Right(const char* part) const {
    const Rect frame = Part<View>(*view, part)->Frame();
    return 400 - frame.x - frame.width;
  }

  const std::shared_ptr<View> view = Create({{"playrateButtonHidden", false}});
};

TEST_F(ControlViewTest, MakesRoomForItsButtons) {
  ASSERT_TRUE(view);
  EXPECT_EQ(Part<View>(*view, "playerControlBar")->Frame(), (Rect{0, 255, 400, 45}));
  EXPECT_EQ(Right("playRateButton"), 8);
  EXPECT_EQ(Right("totalTimeLabel"), 48);
  // The button for the full screen takes 40 at the right edge, and what lies left of it moves over
  // by as much: 8 becomes 48, and 48 becomes 88.
  view->Call("setShowFullScreenButton:", true);
  EXPECT_EQ(Right("playRateButton"), 48);
  EXPECT_EQ(Right("totalTimeLabel"), 88);
  // The slider fills what is left: from 105 up to 6 before the label, which is 52 wide and ends 88
  // before the edge. That makes 149. It is centred in the bar, (45 - 18) / 2 = 13.5.
  EXPECT_EQ(Part<View>(*view, "progressSlider")->Frame(), (Rect{105, 13.5, 400 - 88 - 52 - 6 - 105, 18}));
}

TEST_F(ControlViewTest, ShowsTimes) {
  ASSERT_TRUE(view);
  // Fractions of a second are dropped, hours may pass 99, and what is no number shows as zero.
  // Huge values stop at 2147483647 seconds, the largest 32-bit int, which is 596523 hours, 14
  // minutes and 7 seconds.
  for (const auto& [seconds, text] : {std::pair(3661.9, "01:01:01"),
                                      {360000.0, "100:00:00"},
                                      {std::nan(""), "00:00:00"},
                                      {1e300, "596523:14:07"}})
    EXPECT_EQ(view->Call("timeStringForTimeInterval:", seconds), text);
  // Durations come in milliseconds, but the slider counts in seconds: 125000 gives a maximum of
  // 125 and the text "00:02:05".
  view->Call("refreshPlayerProgressWithTimeInfo:", Dict{{"duration", 125000}});
  view->Call("refreshPlayButtonStatus:", 3);
  view->Call("refreshPlayerProgressWithTimeInfo:", Dict{{"duration", 1000}});  // not while it loads
  EXPECT_EQ(Part<Label>(*view, "totalTimeLabel")->text(), "00:02:05");
  EXPECT_EQ(Part<Slider>(*view, "progressSlider")->maximum(), 125);
}

TEST_F(ControlViewTest, TellsWhatTheUserDoes) {
  ASSERT_TRUE(view);
  Heard heard;
  const auto delegate = heard.Delegate(
      {"playRateButtonDidClickedInControlView:", "progressSliderDidDragToTime:inControlView:"});
  view->Call("setDelegate:", delegate);
  // The rate starts at 1, and the fourth tap proves that it goes round: 1.5, 2, back to 1, and 1.5
  // again.
  for (const double rate : {1.5, 2.0, 1.0, 1.5}) {
    Part<Button>(*view, "playRateButton")->Tap();
    EXPECT_EQ(heard.Next("playRateButtonDidClickedInControlView:").arguments, List{rate});
  }

  // Without a duration there is nothing to pan through.
  view->Call("refreshPlayerProgressWithTimeInfo:", Dict{{"duration", 100000}});
  const auto layer = Part<View>(*view, "gestureRecognizerView");
  const auto slider = Part<Slider>(*view, "progressSlider");
  const auto source =
      MakeObject({{"playerDurationForControlView:", [](const List&) { return Value(100.0); }}});
  // The first pan finds no data source and stays at 0, although the slider knows a duration. The
  // source is set at the end of that pass, so the second pan covers 40 of 400 points, a tenth of
  // 100 seconds, which is 10.
  for (const double seconds : {0.0, 10.0}) {
    layer->Pan(Phase::kBegan, {1, 0});
    layer->Pan(Phase::kChanged, {40, 3});
    layer->Pan(Phase::kEnded);
    EXPECT_EQ(slider->Value(), seconds);
    view->Call("setDataSource:", source);
  }
  EXPECT_EQ(heard.Next("progressSliderDidDragToTime:inControlView:").arguments, (List{10.0, view}));
  const auto volume = Part<Slider>(*view, "volumeSlider");
  // The direction in which a pan begins decides what it changes: sideways the progress, up or down
  // the volume. Upward is negative.
  layer->Pan(Phase::kBegan, {0, -1});
  layer->Pan(Phase::kChanged, {0, -100});
  EXPECT_EQ(volume->Value(), 0.25);
}

TEST_F(ControlViewTest, DrawsACircleForTheSlidersThumb) {
  const auto image = std::dynamic_pointer_cast<Image>(
      FindClass("TEQOPlayerControlView")
          ->Call("circleImageWithColor:size:", Dict{{"red", 1}, {"alpha", 1}},
                 Dict{{"width", 9}, {"height", 9}})
          .ToObject());
  ASSERT_TRUE(image);
  // A pixel has four bytes. The end is taken as one past the fourth byte, because at() would throw
  // on the index behind the last pixel.
  const auto pixel = [&](int at) {
    return Bytes(&image->pixels.at(4 * at), &image->pixels.at(4 * at + 3) + 1);
  };
  // The corner lies outside the circle and stays transparent. Index 81 / 2 = 40 is row 4, column
  // 4, the middle of the 9 x 9 image, and has the full colour.
  EXPECT_EQ(pixel(0), Bytes(4));
  EXPECT_EQ(pixel(9 * 9 / 2), (Bytes{255, 0, 0, 255}));
}

// The player may answer while it is asked.
TEST_F(ControlViewTest, ThePlayButtonShowsWhatThePlayerSays) {
  ASSERT_TRUE(view);
  // Sets the status from within the tap's own callback. A button that changed itself after asking
  // the delegate would overwrite that answer and end up selected.
  const auto refuses = MakeObject({{"playButtonDidClickedInControlView:",
                                    [&](const List&) { return view->Call("refreshPlayButtonStatus:", 1); }}});
  view->Call("setDelegate:", refuses);
  const auto button = Part<Button>(*view, "playButton");
  button->Tap();
  EXPECT_FALSE(button->selected());
}

// One class of a library may be the host's, and another one its own. A process of its own hasn't loaded the
// library yet.
TEST(PlayerLibraryTest, LeavesTheHostsClassInPlace) {
  // This style runs the test binary anew for the child instead of going on in a forked copy, so
  // the child starts without the classes that other tests have loaded here.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto load = [] {
    const auto own = MakeObject({});
    // Has to come before the first FindClass, so that the host's class is there when the library
    // brings its own. The lookup of the other class then shows that the rest of the library is
    // loaded all the same.
    RegisterClass("TEQOLivePlayerEngineWrapper", own);
    EXPECT_TRUE(FindClass("TEQOVodPlayerEngineWrapper"));
    EXPECT_EQ(FindClass("TEQOLivePlayerEngineWrapper"), own);
    // Failed expectations in the child don't reach the parent by themselves, so they become the
    // exit code: 0 without a failure, 1 with one. _Exit also leaves out the destructors of static
    // objects.
    std::_Exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(load(), testing::ExitedWithCode(0), "");
}

}  // namespace
