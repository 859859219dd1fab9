// The video player that a device brings, without picture and sound: it prepares, plays, waits for data, seeks
// and ends, as one with them would. What it plays is set by address.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/value.h"

#pragma GCC visibility push(default)
namespace platform {

class QoroPlayer;

struct BrenvoErrorModel {
  std::uint64_t code = 0;
  std::string message;
};

/// What an address holds. An address that nobody set holds a minute's recording when it names a file (".mp4",
/// ".m3u8"), else a live stream; one without a scheme can't be opened.
struct Media {
  std::int32_t width = 1280, height = 720;
  std::chrono::milliseconds duration{};  // none: a live stream
  std::string server = "127.0.0.1";      // where it comes from
  bool flows = true;                     // else players wait for data, until their patience ends
  BrenvoErrorModel error{};              // with a code: the address is refused, or breaks off
};
/// Players that are at the address notice it with their next frame.
void SetMedia(const std::string& address, Media media);
/// All that plays goes on as if this time had passed.
void PassMediaTime(std::chrono::milliseconds time);

struct BrenvoUrlSource {
  std::string url;
};

/// Times in milliseconds. Of the buffers, only the largest counts here.
struct QoroPlayerConfig {
  int maxDelayTime = 5000, maxBufferDuration = 50000, highBufferDuration = 3000, startBufferDuration = 500;
  int networkTimeout = 15000, networkRetryCount = 2;
};

/// Hears of the player on the main queue.
class BrenvoDelegate {
 public:
  enum Event { kPrepareDone, kAutoPlayStart, kFirstFrame, kCompletion, kLoadingStart, kLoadingEnd, kSeekEnd };
  enum Status { kIdle, kInitialized, kPrepared, kStarted, kPaused, kStopped, kCompleted, kFailed };

  virtual ~BrenvoDelegate();
  virtual void onPlayerEvent(QoroPlayer&, unsigned /*event*/) {}
  virtual void onPlayerStatusChanged(QoroPlayer&, unsigned /*before*/, unsigned /*now*/) {}
  virtual void onCurrentPositionUpdate(QoroPlayer&, std::int64_t /*position*/) {}
  virtual void onBufferedPositionUpdate(QoroPlayer&, std::int64_t /*position*/) {}
  virtual void onCurrentUtcTimeUpdate(QoroPlayer&, std::int64_t /*time*/) {}  // of live streams
  virtual void onError(QoroPlayer&, const BrenvoErrorModel&) {}
  virtual void onCaptureScreen(QoroPlayer&, const std::shared_ptr<Object>& /*image*/) {}
  virtual void onVideoRendered(QoroPlayer&) {}
  virtual void onVideoSizeChanged(QoroPlayer&, std::int32_t /*width*/, std::int32_t /*height*/) {}
};

/// Made with std::make_shared. Operations may come from any thread: they take effect on the main queue, in
/// their order. View, delegate and configuration are set before the player is first prepared.
class QoroPlayer : public std::enable_shared_from_this<QoroPlayer> {
 public:
  /// One for the process: the last one set gets the lines of all players. Only what fails is written.
  using LogCallback = std::function<void(unsigned level, const std::string& line)>;
  static void setLogCallbackInfo(unsigned level, LogCallback callback);

  /// Without a view no frame is shown.
  void setPlayerView(std::weak_ptr<Object> view) { view_ = std::move(view); }
  void setDelegate(std::weak_ptr<BrenvoDelegate> delegate) { delegate_ = std::move(delegate); }
  QoroPlayerConfig getConfig() const { return config_; }
  void setConfig(const QoroPlayerConfig& config) { config_ = config; }
  void setScalingMode(std::int64_t) {}  // there is no picture

  void setUrlSource(BrenvoUrlSource source);
  void prepare();
  void start();  // a player that was stopped begins anew
  void pause();  // also what is about to play
  void stop();
  void seekToTime(std::int64_t position, int mode);  // 1: exactly there, as every seek is here
  void snapShot();                                   // of a frame that was shown

  bool isAutoPlay() const { return auto_play_; }
  void setAutoPlay(bool on) { auto_play_ = on; }
  bool isMuted() const { return muted_; }
  void setMuted(bool on) { muted_ = on; }
  float volume() const { return volume_; }
  void setVolume(float volume) { volume_ = volume; }
  float rate() const { return rate_; }
  void setRate(float rate) { rate_ = rate; }

  // Of what was prepared. For the delegate, while it is called.
  std::int32_t width() const { return width_; }
  std::int32_t height() const { return height_; }
  std::int64_t duration() const { return duration_; }
  /// 1: {"ip": the server's address}. Others are empty.
  std::string getPropertyString(int property) const;

 private:
  using Time = std::chrono::duration<double, std::milli>;

  void Do(std::function<void()> operation);
  template <class... Params, class... Args>
  void Tell(void (BrenvoDelegate::*event)(QoroPlayer&, Params...), const Args&... values);
  void Enter(BrenvoDelegate::Status status);
  void Open(std::optional<bool> plays);
  void Play();
  void Run();
  void Step();
  void Wait(Time elapsed);
  void Show(Time elapsed);
  void TellPosition();
  void Fail(const BrenvoErrorModel& error);

  std::weak_ptr<Object> view_;
  std::weak_ptr<BrenvoDelegate> delegate_;
  QoroPlayerConfig config_;
  std::atomic<bool> auto_play_ = false, muted_ = false;
  std::atomic<float> volume_ = 1, rate_ = 1;

  // Only the main queue uses what follows.
  std::string address_, server_;
  std::int32_t width_ = 0, height_ = 0;
  std::int64_t duration_ = 0;
  BrenvoDelegate::Status status_ = BrenvoDelegate::kIdle;
  std::optional<bool> plays_when_prepared_;  // as it was asked since; else auto-play decides
  bool shown_ = false, loading_ = false;
  Time position_{}, told_position_{}, waited_{};
  std::chrono::steady_clock::time_point last_step_;
  std::uint64_t next_step_ = 0;  // its task
};

}  // namespace platform
#pragma GCC visibility pop
