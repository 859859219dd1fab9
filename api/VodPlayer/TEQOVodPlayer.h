// Plays recordings.
//
// The engine that comes along shows nothing. A host brings its own as a class that it registers with
// `platform::RegisterClass`: TEQOVodPlayerEngineWrapper answers `createPlayer` with a new engine, which has
//   setDelegate: takes the player, to be held weakly
//   prepareWithMediaURL: takes an address whose query may hold keys: never log it
//   play, pause, stop, seekToTime:, snapshot, toggleMuted, setContentMode:, view, playerControlView
//   autoPlay, volume, rate, progressSlider, showControlBar, tapGestureRecognizerEnabled and
//   twiceTapGestureRecognizerEnabled, each with its setter: setAutoPlay: and so on
// and tells its delegate, on any thread, of
//   onVodPlayerEnginePrepareDone:, onVodPlayerEnginePositionUpdated:, which take what events 0 and 9 tell
//   onVodPlayerEngineFirstRenderedStart:, which takes {"width", "height", "cdnIP"}
//   onVodPlayerEngineVideoRendered, with every frame
//   onVodPlayerEngineStatusChangedToPlaying, onVodPlayerEngineStatusChangedToPaused
//   onVodPlayerEngineSeekEnd, onVodPlayerEngineCompletion, onVodPlayerEngineCurrentUtcTimeUpdated:
//   onVodPlayerEngineLoadingStart, onVodPlayerEngineLoadingEnd, onVodPlayerEngineErrorCode:errorMessage:
//   onVodPlayerEngineImageSnapshot:
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "api/Export.h"
#include "platform/object.h"

enum TEQOVodPlayerEvent : std::int64_t {
  TEQOVodPlayerEventPrepared = 0,  // "width", "height", "duration"
  TEQOVodPlayerEventFirstFrameRendered = 1,
  TEQOVodPlayerEventCompleted = 2,
  TEQOVodPlayerEventLoadingStarted = 3,
  TEQOVodPlayerEventLoadingEnded = 4,
  TEQOVodPlayerEventPlaying = 5,
  TEQOVodPlayerEventPaused = 6,
  TEQOVodPlayerEventSeekEnded = 7,
  TEQOVodPlayerEventPositionUpdated = 9,  // "currentPosition", "bufferedPosition"
  TEQOVodPlayerEventUtcTimeUpdated = 10,  // "currentUtcTime"
};

enum TEQOVodPlayerErrorCode : std::int64_t {
  TEQOVodPlayerErrorPlaybackFailed = 1536,
};

/// What the host hears of the player. It is held weakly.
class HALVERN_API TEQOVodPlayerDelegate {
 public:
  virtual ~TEQOVodPlayerDelegate() = default;
  virtual void onTEQOVodPlayerEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQOVodPlayerError(std::int64_t /*code*/, const std::string& /*message*/) {}
  virtual void onTEQOVodPlayerImageSnapshot(const std::shared_ptr<platform::Object>& /*image*/) {}
};

/// From the room channel. Times are in milliseconds.
class TEQOVodPlayerProtocol {
 public:
  virtual ~TEQOVodPlayerProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQOVodPlayerDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQOVodPlayerDelegate> delegate() const = 0;

  /// Plays as soon as it can. Telemetry knows the recording by `contentID`.
  virtual void prepareWithMediaURL(const std::string& url,
                                   const std::optional<std::string>& contentID = {}) = 0;
  virtual void play() = 0;
  virtual void pause() = 0;
  virtual void stop() = 0;
  virtual void seekToTime(std::int64_t time) = 0;
  virtual void snapshotAsync() = 0;  // the delegate gets the image
  virtual void toggleMuted() = 0;

  // What shows the pictures, and the controls over it. Those of the engine, if it has any, come first.
  virtual std::shared_ptr<platform::Object> playerView() = 0;
  virtual void setPlayerView(std::shared_ptr<platform::Object> view) = 0;
  virtual std::shared_ptr<platform::Object> playerControlView() = 0;
  virtual void setPlayerControlView(std::shared_ptr<platform::Object> view) = 0;
  virtual std::int64_t contentMode() const = 0;  // how the engine scales the pictures
  virtual void setContentMode(std::int64_t mode) = 0;
  virtual bool tapGestureRecognizerEnabled() = 0;
  virtual void setTapGestureRecognizerEnabled(bool enabled) = 0;
  virtual bool twiceTapGestureRecognizerEnabled() = 0;
  virtual void setTwiceTapGestureRecognizerEnabled(bool enabled) = 0;
  virtual bool showControlBar() = 0;
  virtual void setShowControlBar(bool show) = 0;
  virtual std::shared_ptr<platform::Object> progressSliderInControlBar() = 0;
  virtual void setProgressSliderInControlBar(std::shared_ptr<platform::Object> slider) = 0;

  // These have no effect before the first recording is prepared.
  virtual bool autoPlay() = 0;
  virtual void setAutoPlay(bool on) = 0;
  virtual float playerVolume() = 0;
  virtual void setPlayerVolume(float volume) = 0;
  virtual float playerRate() = 0;
  virtual void setPlayerRate(float rate) = 0;
};
