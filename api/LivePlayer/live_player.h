// The live player of a room that was entered.
#pragma once
#include "api/LivePlayer/TEQOLivePlayer.h"
#include "api/MonitorHub/player_report.h"

namespace tessmar::live {
struct Live;
}

class TEQOLivePlayer final : public halvern::MediaComponent<TEQOLivePlayerProtocol, TEQOLivePlayerDelegate,
                                                            &TEQOLivePlayerDelegate::onTEQOLivePlayerEvent,
                                                            &TEQOLivePlayerDelegate::onTEQOLivePlayerError> {
 public:
  static constexpr auto kName = "TEQOLivePlayer";
  explicit TEQOLivePlayer(std::shared_ptr<halvern::Room> room);
  ~TEQOLivePlayer() override;

  void notifyLivePushStart(bool started);  // the anchor began to stream, or ended it

  std::shared_ptr<platform::Object> playerView() const override;
  void setPlayerView(std::shared_ptr<platform::Object> view) override { playerView_ = std::move(view); }
  std::int64_t contentMode() const override { return contentMode_; }
  void setContentMode(std::int64_t mode) override;
  bool lowDelay() const override { return lowDelay_; }
  void setLowDelay(bool low) override { lowDelay_ = low; }

  void start() override;
  void pause() override;
  void resume() override;
  void stop() override;
  void refresh() override { plays_ = true, paused_ = false, Command("refresh"); }
  void refreshWithMediaURL(const std::string& url) override;
  void snapshotAsync() override { Command("snapshot"); }
  void toggleMuted() override;
  float playerVolume() const override;
  void setPlayerVolume(float volume) override;

 private:
  void StopAll() override;
  void Load();
  // `stops`: the value of `stops_` since what plays now was asked for
  void Show(std::uint64_t stops, const tessmar::live::Live& live);
  // Unless it `settles`, the answer to a start that is under way may still take its place.
  void Play(std::uint64_t stops, const std::string& url, const std::string& protocol,
            const std::string& backup = {}, bool settles = true);
  void PlayNormal();
  bool Choose(std::uint64_t stops, const std::string& url, const std::string& backup = {},
              bool settles = true);
  void Stream(const std::string& url, const std::string& protocol);
  void Hold();
  void Halt(std::shared_ptr<platform::Object> engine);
  void Command(const char* operation) const;  // to the engine, if there is one
  void StartTiming();
  void EndTiming();

  // What the engine calls
  const platform::Operations& operations() const override;
  void Prepare(platform::Object& engine) override {
    muted_ = false;
    volume_ = std::nullopt;
    engine.Call("setPlayerView:", playerView());
  }
  void FirstFrame(const platform::Dict& info);
  void LoadingStart();
  void LoadingEnd();
  void Fail(std::uint64_t code, const std::string& message);
  void Snapshot(const platform::Value& image) { Event(TEQOLivePlayerEventSnapshotTaken, {{"image", image}}); }
  void Resize(std::int32_t width, std::int32_t height);

  const halvern::EngineLog log_{"TEQOLivePlayerEngineLog"};
  mutable TEQOAtomic<std::shared_ptr<platform::Object>> playerView_;  // null until somebody needs it
  std::atomic<std::int64_t> contentMode_ = 0;
  std::atomic<bool> lowDelay_ = true;
  std::atomic<bool> plays_ = false;       // as the host wants it; the engine may still tell of pictures
  std::atomic<std::uint64_t> stops_ = 0;  // and other choices of what plays
  std::atomic<bool> paused_ = false;      // as the host wants it, too
  // What the host has set on this engine, for the one that takes its place
  std::atomic<bool> muted_ = false;
  TEQOAtomic<std::optional<float>> volume_;
  TEQOAtomic<std::string> mediaURL_;
  // `stops_` while what was asked for loads or plays, `kFellBack` while the normal stream does in its place
  std::atomic<std::uint64_t> settled_ = 0;
  static constexpr std::uint64_t kFellBack = ~0ull;
  TEQOAtomic<std::string> backupMediaURL_;  // the normal stream, while one with low delay plays
  TEQOAtomic<std::string> timedLiveID_;     // the service counts how long the user watches it
  std::atomic<bool> watches_ = false;
};
