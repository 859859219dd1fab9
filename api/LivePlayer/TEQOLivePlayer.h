// Plays the live stream of a room.
//
// The engine that comes along shows nothing. A host brings its own as a class that it registers with
// `platform::RegisterClass`: TEQOLivePlayerEngineWrapper answers `createPlayer` with a new engine, which has
//   setDelegate: takes the player, to be held weakly
//   setPlayerView:, setLowDelay:, setContentMode:
//   startWithMediaURL: takes an address whose query may hold keys: never log it
//   pause, resume, stop, refresh, snapshot, toggleMuted, volume, setVolume:
// and tells its delegate, on any thread, of
//   onLivePlayerEnginePrepareDone
//   onLivePlayerEngineFirstRenderedStartWithInfo:, which takes what event 4 tells
//   onLivePlayerEngineVideoRendered, with every frame
//   onLivePlayerEngineVideoSizeChanged:height:, onLivePlayerEngineImageSnapshot:
//   onLivePlayerEngineLoadingStart, onLivePlayerEngineLoadingEnd, onLivePlayerEngineErrorCode:errorMessage:
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "api/Export.h"
#include "platform/object.h"

enum TEQOLivePlayerEvent : std::int64_t {
  // The answer to a start when there is nothing to play. That the live which plays has ended, the channel
  // tells: TEQORoomMessageLiveStopped.
  TEQOLivePlayerEventNoLive = 0,
  TEQOLivePlayerEventNotStarted = 1,
  TEQOLivePlayerEventEnded = 2,
  TEQOLivePlayerEventPrepared = 3,
  TEQOLivePlayerEventFirstFrameRendered = 4,  // "width", "height", "cdnIP"
  TEQOLivePlayerEventLoadingStarted = 5,
  TEQOLivePlayerEventLoadingEnded = 6,
  TEQOLivePlayerEventSnapshotTaken = 7,     // "image"
  TEQOLivePlayerEventVideoSizeChanged = 9,  // "width", "height"
};

enum TEQOLivePlayerErrorCode : std::int64_t {
  TEQOLivePlayerErrorFailedToGetLive = 769,
  TEQOLivePlayerErrorPlaybackFailed = 771,
};

/// What the host hears of the player. It is held weakly.
class HALVERN_API TEQOLivePlayerDelegate {
 public:
  virtual ~TEQOLivePlayerDelegate() = default;
  virtual void onTEQOLivePlayerEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQOLivePlayerError(std::int64_t /*code*/, const std::string& /*message*/) {}
};

/// From the room channel. A player starts by itself whenever the anchor does.
class TEQOLivePlayerProtocol {
 public:
  virtual ~TEQOLivePlayerProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQOLivePlayerDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQOLivePlayerDelegate> delegate() const = 0;

  /// Where the pictures appear, from the first start on: a view of the host's engine, or one that the player
  /// makes.
  virtual std::shared_ptr<platform::Object> playerView() const = 0;
  virtual void setPlayerView(std::shared_ptr<platform::Object> view) = 0;
  virtual std::int64_t contentMode() const = 0;  // how the engine scales them
  virtual void setContentMode(std::int64_t mode) = 0;

  /// Whether the next start takes the stream with the shorter delay, if the live has one. True at first;
  /// false once such a stream has failed and the normal one has taken its place.
  virtual bool lowDelay() const = 0;
  virtual void setLowDelay(bool low) = 0;

  virtual void start() = 0;
  virtual void pause() = 0;  // also what still loads, and what the anchor begins meanwhile
  virtual void resume() = 0;
  virtual void stop() = 0;
  virtual void refresh() = 0;
  /// Plays another stream, or the same one again if it was paused, stopped or cut.
  virtual void refreshWithMediaURL(const std::string& url) = 0;
  virtual void snapshotAsync() = 0;  // event 7
  virtual void toggleMuted() = 0;
  virtual float playerVolume() const = 0;
  virtual void setPlayerVolume(float volume) = 0;
};
