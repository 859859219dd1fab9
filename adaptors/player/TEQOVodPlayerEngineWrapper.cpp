// Plays recordings in a view of its own, with a control view that drives it.
#include "adaptors/player/TEQOPlayerControlView.h"
#include "adaptors/player/player_engine.h"
#include "platform/view.h"

using platform::Dict;
using platform::Object;
using platform::QoroPlayer;

/// The notification with the player's log lines.
extern "C" [[gnu::visibility("default")]] const char TEQOVodPlayerEngineLog[] = "TEQOVodPlayerEngineLog";

namespace {

// The first name is nullptr because onPlayerEvent tells of the finished preparation itself, with
// size and duration. The entries go by position, so the gaps have to stay.
constexpr PlayerEngine::Names kNames{
    .type = "TEQOVodPlayerEngineWrapper",
    .log = TEQOVodPlayerEngineLog,
    .events = {nullptr, nullptr, "onVodPlayerEngineFirstRenderedStart:", "onVodPlayerEngineCompletion",
               "onVodPlayerEngineLoadingStart", "onVodPlayerEngineLoadingEnd", "onVodPlayerEngineSeekEnd"},
    .snapshot = "onVodPlayerEngineImageSnapshot:",
    .frame = "onVodPlayerEngineVideoRendered"};

/// What the button of the control view shows.
enum Button { kShowsPause, kShowsPlay, kShowsPlayAgain, kShowsLoading };

// Stands between the player, the control view and the delegate. Clicks arrive as named operations
// and become player calls; the player's reports update the state here, then the control view, then
// the delegate.
class TEQOVodPlayerEngineWrapper final : public PlayerEngine {
 public:
  TEQOVodPlayerEngineWrapper() : PlayerEngine(kNames, 1) {}
  ~TEQOVodPlayerEngineWrapper() override { Log("TEQOVodPlayerEngineWrapper(%p) dealloc", this); }

 private:
  // The numbers are what a caller of vodPlayerStatus reads, so they must not be renumbered.
  // kNeither follows a stop.
  enum PlayState { kPlays = 0, kPauses = 1, kNeither = 2, kEnded = 4 };

  const platform::Operations& operations() const override {
    using platform::Bind;
    using Self = TEQOVodPlayerEngineWrapper;
    // Some names are answered here and others passed on to the control view, so a caller can use
    // this object for both.
    static const auto* const table = MakeTable({
        {"prepareWithMediaURL:", Bind(&Self::prepareWithMediaURL)},
        {"play", Bind(&Self::play)},
        {"seekToTime:", Bind(&Self::seekToTime)},
        {"rate", Bind(&Self::rate)},
        {"setRate:", Bind(&Self::setRate)},
        {"autoPlay", Bind(&Self::autoPlay)},
        {"setAutoPlay:", Bind(&Self::setAutoPlay)},
        {"vodPlayerStatus", Bind(&Self::vodPlayerStatus)},
        {"view", Bind(&Self::view)},
        {"setView:", Bind(&Self::setView)},

        {"playerControlView", Bind(&Self::playerControlView)},
        {"setPlayerControlView:", Bind(&Self::setPlayerControlView)},
        {"progressSlider", ControlView("progressSlider")},
        {"setProgressSlider:", ControlView("setProgressSlider:")},
        {"tapGestureRecognizerEnabled", ControlView("tapGestureRecognizerEnabled")},
        {"setTapGestureRecognizerEnabled:", ControlView("setTapGestureRecognizerEnabled:")},
        {"twiceTapGestureRecognizerEnabled", ControlView("twiceTapGestureRecognizerEnabled")},
        {"setTwiceTapGestureRecognizerEnabled:", ControlView("setTwiceTapGestureRecognizerEnabled:")},
        {"showControlBar", ControlView("showControlBar")},
        {"setShowControlBar:", ControlView("setShowControlBar:")},

        // What the control view tells
        {"playButtonDidClickedInControlView:", Bind(&Self::playButtonDidClickedInControlView)},
        {"pauseButtonDidClickedInControlView:", Bind(&Self::pauseButtonDidClickedInControlView)},
        {"progressSliderDidDragToTime:inControlView:", Bind(&Self::progressSliderDidDragToTime)},
        {"controlViewDidTapped:", Bind(&Self::controlViewDidTapped)},
        {"controlViewDidTwiceTapped:", Bind(&Self::controlViewDidTwiceTapped)},
    });
    return *table;
  }
  /// An operation that is the control view's.
  static platform::Operation ControlView(const char* operation) {
    return [operation](Object& self, const platform::List& arguments) {
      // playerControlView() makes the view when there is none, so these names work before the
      // first player exists.
      return static_cast<TEQOVodPlayerEngineWrapper&>(self).playerControlView()->Perform(operation,
                                                                                         arguments);
    };
  }

  // ---- Operations ----

  void prepareWithMediaURL(const std::string& url) {
    Log("prepareWithMediaURL(%@)", nolm::base::WithoutQueries(url));
    Load(url);
  }
  void SetUp(QoroPlayer& player) override {
    // view() makes a screen view if the caller has set none, so the player gets one in either
    // case.
    player.setPlayerView(view());
    auto config = player.getConfig();
    config.maxBufferDuration = 30000;
    player.setConfig(config);
    // Makes this object the receiver of the clicks and drags listed at the end of the table. It
    // needs shared ownership of this object, as shared_from_this throws without it.
    playerControlView()->Call("setDelegate:", shared_from_this());
  }

  void play() { start("play"); }
  void seekToTime(std::int64_t time) {
    Log("seekToTime(%lld)", time);
    if (const auto player = Player()) player->seekToTime(time, 1);
    // Remembers a place chosen after the end, so that PlayOn does not go back to the beginning.
    // The next start clears it.
    if (vodPlayerStatus_ == kEnded) soughtToTimeAfterCompletion_ = true;
  }
  float rate() {
    const auto player = Player();
    // Without a player the rate reads as 0, and setRate drops its value instead of keeping it for
    // later.
    return player ? player->rate() : 0;
  }
  void setRate(float rate) {
    if (const auto player = Player()) player->setRate(rate);
  }
  bool autoPlay() {
    const auto player = Player();
    return player && player->isAutoPlay();
  }
  void setAutoPlay(bool on) {
    if (const auto player = Player()) player->setAutoPlay(on);
  }
  PlayState vodPlayerStatus() { return vodPlayerStatus_; }

  std::shared_ptr<Object> view() {
    // The lock makes the check and the creation one step; two callers at once would otherwise each
    // make a view.
    const auto lock = platform::LockViews();
    if (!view_()) view_ = platform::MakeScreenView();
    return view_();
  }
  // An object that is not a view becomes null here, and the next view() then makes a new screen
  // view.
  void setView(std::shared_ptr<Object> view) { view_ = std::dynamic_pointer_cast<platform::View>(view); }
  std::shared_ptr<Object> playerControlView() {
    const auto lock = platform::LockViews();
    if (!playerControlView_()) {
      // Makes sure that view_ is set before its bounds are read. It takes the views' lock a second
      // time on this thread, so that lock has to allow it.
      view();
      playerControlView_ = MakePlayerControlView(view_()->Bounds());
    }
    return playerControlView_();
  }
  // Any object will do that answers the names used here. After null, the next use makes a standard
  // control view.
  void setPlayerControlView(std::shared_ptr<Object> view) { playerControlView_ = view; }

  // ---- What the user does ----

  /// After the end it begins anew, unless the user has chosen a place since.
  void PlayOn() {
    // seekToTime(0) sets the flag too, as the state is still kEnded, so a second click before the
    // player starts does not seek again.
    if (vodPlayerStatus_ == kEnded && !soughtToTimeAfterCompletion_) seekToTime(0);
    play();
  }
  void playButtonDidClickedInControlView() {
    Log("playButtonDidClickedInControlView");
    PlayOn();
  }
  void pauseButtonDidClickedInControlView() {
    Log("pauseButtonDidClickedInControlView");
    pause();
  }
  void progressSliderDidDragToTime(double seconds) {
    Log("progressSliderDidDragToTime");
    // The slider counts in seconds and the player in milliseconds: 12.5 becomes 12500.
    seekToTime(platform::Value(seconds * 1000).ToInt());
  }
  void controlViewDidTapped() {
    Log("controlViewDidTapped");
    const auto view = playerControlView();
    view->Call("setShowControlBar:", !view->Call("showControlBar").ToBool());
  }
  void controlViewDidTwiceTapped() {
    Log("controlViewDidTwiceTapped");
    // Paused and ended recordings play on; after a stop a double tap does nothing.
    if (vodPlayerStatus_ == kPlays)
      pause();
    else if (vodPlayerStatus_ != kNeither)
      PlayOn();
  }

  // ---- What the player tells ----

  void ShowButton(Button button) { playerControlView()->Call("refreshPlayButtonStatus:", button); }
  // Sends one entry at a time, in milliseconds; the control view leaves the other time as it is.
  void ShowTime(const char* what, std::int64_t time) {
    playerControlView()->Call("refreshPlayerProgressWithTimeInfo:", Dict{{what, time}});
  }

  void onPlayerEvent(QoroPlayer& player, unsigned event) override {
    if (event == kCompletion) ShowButton(kShowsPlayAgain);
    if (event == kLoadingStart) ShowButton(kShowsLoading);
    // Loading has hidden the play button, so its end has to bring back the look that fits the
    // state: a recording paused while it loaded shows play.
    if (event == kLoadingEnd) ShowButton(vodPlayerStatus_ == kPlays ? kShowsPause : kShowsPlay);
    // Runs after the button has changed, so a delegate that reacts to the event finds the control
    // view up to date.
    PlayerEngine::onPlayerEvent(player, event);
    if (event != kPrepareDone) return;
    Tell("onVodPlayerEnginePrepareDone:",
         Dict{{"width", player.width()}, {"height", player.height()}, {"duration", player.duration()}});
    ShowTime("duration", player.duration());
  }

  void onPlayerStatusChanged(QoroPlayer& player, unsigned before, unsigned now) override {
    Log("onPlayerStatusChanged(%lu,%lu)", before, now);
    // What played or loaded has ended, and a control view that shows loading takes no times.
    if (now == kInitialized || now == kStopped || now == kFailed) ShowButton(kShowsPlay);
    // With auto play the state counts as playing before kStarted arrives, so a loading that ends
    // in between shows pause.
    if (now == kPrepared && player.isAutoPlay()) vodPlayerStatus_ = kPlays;
    if (now == kStarted) {
      vodPlayerStatus_ = kPlays;
      // The chosen place has been used; after the next end, play begins from 0 again.
      soughtToTimeAfterCompletion_ = false;
      ShowButton(kShowsPause);
      Tell("onVodPlayerEngineStatusChangedToPlaying");
    }
    if (now == kPaused) {
      vodPlayerStatus_ = kPauses;
      ShowButton(kShowsPlay);
      Tell("onVodPlayerEngineStatusChangedToPaused");
    }
    if (now == kStopped) vodPlayerStatus_ = kNeither;
    // Sets the state alone; the button for playing again comes from the kCompletion event.
    if (now == kCompleted) vodPlayerStatus_ = kEnded;
  }

  void onCurrentPositionUpdate(QoroPlayer&, std::int64_t position) override {
    // Moves the slider first, then tells the delegate, adding the last buffered position the
    // player reported.
    ShowTime("currentTime", position);
    Tell("onVodPlayerEnginePositionUpdated:",
         Dict{{"currentPosition", position}, {"bufferedPosition", bufferedPosition_}});
  }
  void onBufferedPositionUpdate(QoroPlayer&, std::int64_t position) override { bufferedPosition_ = position; }
  void onCurrentUtcTimeUpdate(QoroPlayer&, std::int64_t time) override {
    Tell("onVodPlayerEngineCurrentUtcTimeUpdated:", time);
  }
  void onError(QoroPlayer&, const platform::BrenvoErrorModel& error) override {
    Log("onError(0x%lx,%@)", error.code, nolm::base::WithoutQueries(error.message));
    Tell("onVodPlayerEngineErrorCode:errorMessage:", static_cast<std::uint32_t>(error.code), error.message);
  }
  // Adds a log line; the base class does the rest.
  void onCaptureScreen(QoroPlayer& player, const std::shared_ptr<Object>& image) override {
    Log("onCaptureScreen");
    PlayerEngine::onCaptureScreen(player, image);
  }

  platform::Property<std::shared_ptr<platform::View>> view_;
  platform::Property<std::shared_ptr<Object>> playerControlView_;
  // Holds kPlays before the player has reported anything. Atomic, like the flag below, so it can
  // be read without a lock.
  std::atomic<PlayState> vodPlayerStatus_ = kPlays;
  std::atomic<bool> soughtToTimeAfterCompletion_ = false;
  std::int64_t bufferedPosition_ = 0;  // the main queue's
};

// Registers the class while statics are initialised; the value itself is not used.
[[maybe_unused]] const bool registered =
    PlayerEngine::Register<TEQOVodPlayerEngineWrapper>(kNames, "create(%p)");

}  // namespace
