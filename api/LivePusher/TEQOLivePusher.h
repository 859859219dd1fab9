// Publishes the live stream of a room.
//
// The host brings the engine that films and sends, as two classes that it registers with
// `platform::RegisterClass`; examples/host_engines.h has small ones. Operations that an engine leaves out do
// nothing.
//
// TEQOLivePusherEngineWrapper answers `createPusherEngine` with a new engine, which has
//   setDelegate: takes the pusher, to be held weakly
//   setupLivePusherEngineWithOptions: takes an object of the class below; the preview begins
//   setMediaURL: takes the address for the stream. Whoever has its query can publish too: never log it.
//   startLiveStreaming, restartLiveStreaming, pauseLiveStreaming, resumeLiveStreaming, stopLiveStreaming
//   preview, faceBeautyConfigViewController answer a view, and the view controller of its settings
//   setContentMode:, setPreviewMirror:, setStreamingVideoMirror:
//   toggleCamera, toggleMuted, toggleLiveFaceBeauty
// and tells its delegate, on any thread, of
//   onLivePusherPreviewStarted, onLivePuhserStreamingStarted, onLivePuhserStreamingRestarted
//   onLivePusherStreamingConnectFailed, onLivePusherStreamingNetworkConnectionLost
//   onLivePusherStreamingNetworkPoor, onLivePusherStreamingNetworkRecoveried
//   onLivePusherStreamingReconnectStart, onLivePusherStreamingReconnectSuccess:
//   onLivePusherErrorWithCode:message:
//
// TEQOLivePusherEngineOptions answers `defaultOptions` with an object that has a setter for each field of
// TEQOLivePusherMediaStreamingOptions: setOnlyVideo:, setVideoFrameRate: and so on.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "api/Export.h"
#include "platform/object.h"

struct TEQOLivePusherLiveBusinessOptions {
  std::optional<std::string> liveTitle, liveCoverUrl, liveIntroduction;
  std::int64_t liveStartTime = 0, liveEndTime = 0;  // as planned, in milliseconds since 1970
  std::optional<std::string> extension;             // the host's own
};

struct TEQOLivePusherMediaStreamingOptions {
  bool onlyVideo = false;
  std::int16_t videoFrameRate = 0;
  std::int32_t videoBitrate = 0;
  std::int16_t maxVideoKeyFrameInterval = 0;
  std::int64_t cameraDefaultType = 0;
  bool onlyAudio = false;
  platform::Value mevraLivePushConfig;  // whatever else the engine takes
};

struct HALVERN_API TEQOLivePusherOptions {
  TEQOLivePusherLiveBusinessOptions businessOptions;
  TEQOLivePusherMediaStreamingOptions mediaStreamingOptions;

  /// A live that begins now and takes an hour. Its title and introduction are for a new one: take them out
  /// for one that goes on, or `updateLiveBusinessOptions` writes them there.
  static TEQOLivePusherOptions defaultOptions();
};

enum TEQOLivePusherEvent : std::int64_t {
  TEQOLivePusherEventPreviewStarted = 0,
  TEQOLivePusherEventStreamingStarted = 1,  // "liveID"; viewers are told
  TEQOLivePusherEventStreamingRestarted = 2,
  TEQOLivePusherEventStreamingResumed = 3,  // "liveID"; of a live that was published before
  TEQOLivePusherEventNetworkPoor = 4,
  TEQOLivePusherEventNetworkRecovered = 5,
  TEQOLivePusherEventConnectFailed = 6,
  TEQOLivePusherEventConnectionLost = 7,
  TEQOLivePusherEventReconnectStarted = 8,
  TEQOLivePusherEventReconnectSucceeded = 9,
  TEQOLivePusherEventReconnectFailed = 10,
  TEQOLivePusherEventLiveDestroyed = 11,
};

/// What the engine reports comes with its own codes.
enum TEQOLivePusherErrorCode : std::int64_t {
  TEQOLivePusherErrorFailedToCreateLive = 512,
  TEQOLivePusherErrorFailedToGetLive = 513,
  TEQOLivePusherErrorFailedToPublishLive = 520,
  TEQOLivePusherErrorFailedToDestroyLive = 521,
};

/// What the host hears of the pusher. It is held weakly.
class HALVERN_API TEQOLivePusherDelegate {
 public:
  virtual ~TEQOLivePusherDelegate() = default;
  virtual void onTEQOLivePuhserEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQOLivePusherError(std::int64_t /*code*/, const std::string& /*message*/) {}
};

/// From the channel of a room's owner. First comes the preview, then the stream.
class TEQOLivePusherProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQOLivePusherProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQOLivePusherDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQOLivePusherDelegate> delegate() const = 0;
  virtual TEQOLivePusherOptions options() const = 0;
  virtual void setOptions(const TEQOLivePusherOptions& options) = 0;

  virtual void startLocalPreviewWithOptions(const TEQOLivePusherOptions& options) = 0;
  /// Event 1 or 3, or an error, unless it is stopped before or there is no engine. A room without a live gets
  /// one.
  virtual void startLiveStreaming() = 0;
  virtual void restartLiveStreaming() = 0;
  virtual void pauseLiveStreaming() = 0;
  virtual void resumeLiveStreaming() = 0;
  /// The live itself, if there is one, ends with event 11, unless it is to be kept for another stream.
  virtual void stopLiveStreaming(bool destroyLive = true) = 0;
  /// Changes what is given, in `options()` too. Other texts that these name go along, and the live keeps the
  /// rest. Nothing given at all is refused.
  virtual void updateLiveBusinessOptions(const std::optional<TEQOLivePusherLiveBusinessOptions>& options,
                                         OnSuccess onSuccess, OnFailure onFailure) = 0;

  virtual std::shared_ptr<platform::Object> pusherView() = 0;  // the engine's preview, if it has one
  virtual void setPusherView(std::shared_ptr<platform::Object> view) = 0;
  virtual std::int64_t contentMode() const = 0;
  virtual void setContentMode(std::int64_t mode) = 0;
  virtual std::shared_ptr<platform::Object> faceBeautyConfigViewController() = 0;
  virtual void toggleCamera() = 0;
  virtual void toggleMuted() = 0;
  virtual void toggleFaceBeauty() = 0;
  virtual void setPreviewMirror(bool mirrored) = 0;
  virtual void setStreamingVideoMirror(bool mirrored) = 0;
};
