// The on-demand player of a room that was entered.
#pragma once
#include "api/MonitorHub/player_report.h"
#include "api/VodPlayer/TEQOVodPlayer.h"

// Adapts the host's player interface to an engine that is called by operation name. Settings such
// as volume, rate and the control bar live in the engine: their getters ask it anew and keep
// nothing here. The content mode and the host's two views are kept in the player, so they hold
// while there is no engine. In the other direction, operations() leads the engine's callbacks to
// the private methods, which pass them on as events and update the shared sample.
class TEQOVodPlayer final : public halvern::MediaComponent<TEQOVodPlayerProtocol, TEQOVodPlayerDelegate,
                                                           &TEQOVodPlayerDelegate::onTEQOVodPlayerEvent,
                                                           &TEQOVodPlayerDelegate::onTEQOVodPlayerError> {
 public:
  static constexpr auto kName = "TEQOVodPlayer";
  // The base gets the name of the class that the host registers and of the operation that answers
  // with a new engine. Hosts implement both names, so they can't change here alone.
  explicit TEQOVodPlayer(std::shared_ptr<halvern::Room> room)
      : MediaComponent(std::move(room), kName, "TEQOVodPlayerEngineWrapper", "createPlayer") {}
  ~TEQOVodPlayer() override;

  void prepareWithMediaURL(const std::string& url, const std::optional<std::string>& contentID) override;
  // The flag goes up before the command, so the task that an earlier stop has posted finds it
  // raised and leaves the status alone.
  void play() override { plays_ = true, Command("play"); }
  void pause() override;
  void stop() override;
  void seekToTime(std::int64_t time) override;
  void snapshotAsync() override { Command("snapshot"); }
  void toggleMuted() override { Command("toggleMuted"); }

  std::shared_ptr<platform::Object> playerView() override { return ViewOr("view", playerView_()); }
  // Only stored, not handed to the engine. It comes back from playerView() when the engine has no
  // view of its own.
  void setPlayerView(std::shared_ptr<platform::Object> view) override { playerView_ = std::move(view); }
  std::shared_ptr<platform::Object> playerControlView() override {
    return ViewOr("playerControlView", playerControlView_());
  }
  void setPlayerControlView(std::shared_ptr<platform::Object> view) override {
    playerControlView_ = std::move(view);
  }
  std::int64_t contentMode() const override { return contentMode_; }
  void setContentMode(std::int64_t mode) override;

  bool tapGestureRecognizerEnabled() override { return Ask("tapGestureRecognizerEnabled").ToBool(); }
  void setTapGestureRecognizerEnabled(bool on) override { Ask("setTapGestureRecognizerEnabled:", on); }
  bool twiceTapGestureRecognizerEnabled() override {
    return Ask("twiceTapGestureRecognizerEnabled").ToBool();
  }
  void setTwiceTapGestureRecognizerEnabled(bool on) override {
    Ask("setTwiceTapGestureRecognizerEnabled:", on);
  }
  bool showControlBar() override { return Ask("showControlBar").ToBool(); }
  void setShowControlBar(bool show) override { Ask("setShowControlBar:", show); }
  std::shared_ptr<platform::Object> progressSliderInControlBar() override {
    return Ask("progressSlider").ToObject();
  }
  void setProgressSliderInControlBar(std::shared_ptr<platform::Object> slider) override {
    Ask("setProgressSlider:", slider);
  }
  bool autoPlay() override { return Ask("autoPlay").ToBool(); }
  void setAutoPlay(bool on) override { Ask("setAutoPlay:", on); }
  float playerVolume() override { return static_cast<float>(Ask("volume").ToDouble()); }
  void setPlayerVolume(float volume) override { Ask("setVolume:", volume); }
  float playerRate() override { return static_cast<float>(Ask("rate").ToDouble()); }
  void setPlayerRate(float rate) override;

 private:
  void StopAll() override;
  template <class... Args>
  platform::Value Ask(const char* operation, const Args&... arguments) {
    return Engine()->Call(operation, arguments...);
  }
  std::shared_ptr<platform::Object> ViewOr(const char* operation, std::shared_ptr<platform::Object> own);

  // What the engine calls
  const platform::Operations& operations() const override;
  // The engine's dictionary is passed on as it is, so its keys are the ones the host reads.
  void Prepared(const platform::Dict& info) { Event(TEQOVodPlayerEventPrepared, info); }
  void FirstFrame(const platform::Dict& info);
  /// Pictures are shown from now on, or no more.
  template <TEQOVodPlayerEvent event, bool shows, halvern::PlayerReport... report>
  void Change() {
    // The host hears first, then the reports go out, then the status changes. Example: loading
    // start sends event 3, reports kLoadingBegan and sets the status to false. Completion names no
    // report, so the fold below expands to nothing.
    Event(event);
    (..., halvern::Report(report));
    halvern::PlayerSample().status = shows;
  }
  void Fail(std::uint32_t code, const std::string& message);
  void Snapshot(const std::shared_ptr<platform::Object>& image);
  void Moved(const platform::Dict& info) { Event(TEQOVodPlayerEventPositionUpdated, info); }
  // The engine gives a bare number here, so the dictionary that the host expects is made around
  // it.
  void TimeUpdated(std::int64_t time) { Event(TEQOVodPlayerEventUtcTimeUpdated, {{"currentUtcTime", time}}); }

  const halvern::EngineLog log_{"TEQOVodPlayerEngineLog"};
  TEQOAtomic<std::shared_ptr<platform::Object>> playerView_, playerControlView_;
  std::atomic<std::int64_t> contentMode_ = 0;
  // Raised by play and prepareWithMediaURL, lowered by stop. pause leaves it raised, so a paused
  // player still counts as wanted.
  std::atomic<bool> plays_ = false;  // as the host wants it
  // Empty if the host gave no name with the latest recording.
  TEQOAtomic<std::optional<std::string>> contentID_;
  // Holds the whole address with its query, so it must not be logged as it is.
  TEQOAtomic<std::string> mediaURL_;
};
