// The co-hosting engine that a device brings, without cameras and microphones: it joins conferences,
// publishes, and hears of the others. Who else is in a conference, and what goes wrong there, is set by its
// id.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "platform/view.h"

#pragma GCC visibility push(default)
namespace platform {

enum RtcTrack { kNoTrack = 0, kCameraTrack = 1, kScreenTrack = 2, kBothTracks = 3 };

/// What the others see and hear of somebody.
struct RtcUser {
  enum Presence { kQuit, kDropped, kOther, kHere };

  std::string name{};
  bool audio = true;
  RtcTrack video = kNoTrack;
  int width = 640, height = 480;  // of the camera's picture
  bool mirrored = false;
  int volume = 0;  // with which the user speaks just now
  Presence presence = kHere;
};

struct RtcConference {
  enum Connection { kConnected = 3, kReconnecting = 4, kFailed = 5 };

  std::int32_t join_result = 0;  // of whoever joins from now on; only 0 lets them in
  std::int32_t error = 0;        // which happened to those who are in it
  Connection connection = kConnected;
  std::map<std::string, RtcUser> users{};  // by id; this device's user too
};
RtcConference GetRtcConference(const std::string& id);
/// The engine tells what is new as soon as the change is done. `change` uses nothing else of this header.
void ChangeRtcConference(const std::string& id, const std::function<void(RtcConference&)>& change);

struct QoroRtcAuthInfo {
  std::string appId;
  std::vector<std::string> agent;
  std::string channelId;
  std::vector<std::string> gslb;
  std::string nonce;
  std::int64_t timestamp = 0;
  std::string token, userId;
};

struct QoroVideoCanvas {
  std::shared_ptr<View> view;
  std::uint64_t renderMode = 0;
  int mirrorMode = 0;  // 0: the front camera's picture, 2: none
};

struct QoroRtcVideoEncoderConfiguration {
  double width = 640, height = 480;
  int mirrorMode = 0;  // 1: the others see the picture mirrored
};

struct QoroRtcBeautyConfig {
  float whiteningLevel = 0, smoothnessLevel = 0;
};

struct QoroRtcLocalVideoStats {
  std::uint32_t track, actual_encode_bitrate, sent_bitrate, capture_fps, sent_fps, encode_fps;
};
struct QoroRtcLocalAudioStats {
  std::uint32_t track, sent_bitrate;
};

/// Hears of the engine on the engine's own thread.
class QoroRtcEngineDelegate {
 public:
  virtual ~QoroRtcEngineDelegate();
  virtual void onJoinChannelResult(std::int32_t result) = 0;
  virtual void onLeaveChannelResult(std::int32_t result) = 0;
  virtual void onFirstLocalVideoFrameDrawn() = 0;
  virtual void onOccurError(std::int32_t error) = 0;
  virtual void onRemoteUserOnLineNotify(const std::string& user) = 0;
  virtual void onRemoteUserOffLineNotify(const std::string& user, int reason) = 0;
  virtual void onRemoteTrackAvailableNotify(const std::string& user, int video) = 0;
  virtual void onFirstRemoteVideoFrameDrawn(const std::string& user, int track) = 0;
  virtual void onUserAudioMuted(const std::string& user, bool muted) = 0;
  virtual void onUserVideoMuted(const std::string& user, bool muted) = 0;
  virtual void onActiveSpeaker(const std::string& user) = 0;
  /// Of everybody who can be heard: {"uid", "speech_state", "volume"}.
  virtual void onAudioVolumeCallback(const List& volumes, std::int32_t total) = 0;
  virtual void onConnectionLost() = 0;
  virtual void onConnectionRecovery() = 0;
  virtual void onConnectionStatusChange(int status) = 0;
  virtual void onNetworkQualityChanged(const std::string& user, int up, int down) = 0;
  virtual void onRtcLocalVideoStats(const QoroRtcLocalVideoStats& stats) = 0;
  virtual void onRtcLocalAudioStats(const QoroRtcLocalAudioStats& stats) = 0;
};

/// One for the process. Operations come from any thread and answer 0, or what went wrong; an engine that was
/// destroyed does nothing and says so. It passes by name as an object, whose operations are these alone.
class QoroRtcEngine : public Object {
 public:
  using Delegate = std::weak_ptr<QoroRtcEngineDelegate>;

  /// Whoever asks last is the delegate.
  static std::shared_ptr<QoroRtcEngine> sharedInstance(Delegate delegate, const std::string& extras);
  static void destroy();  // leaves the conference too
  static void setH5CompatibleMode(int) {}
  static std::string getErrorDescription(std::int32_t result);  // empty for 0

  std::int32_t setLogLevel(int) { return 0; }
  std::int32_t setChannelProfile(int) { return 0; }
  std::int32_t setClientRole(int) { return 0; }
  std::int32_t setAudioOnlyMode(bool on);
  std::int32_t setVideoEncoderConfiguration(const QoroRtcVideoEncoderConfiguration& encoder);
  std::int32_t setBeautyEffect(bool, const QoroRtcBeautyConfig&) { return 0; }

  std::int32_t setLocalViewConfig(const QoroVideoCanvas& canvas, int track);
  std::int32_t startPreview();
  std::int32_t stopPreview();
  int getCurrentCameraDirection() const;  // 0: the rear one, 1: the front one
  std::int32_t switchCamera();

  std::int32_t joinChannel(const QoroRtcAuthInfo& auth, const std::string& name);  // leaves the one before
  std::int32_t leaveChannel();
  std::int32_t muteLocalMic(bool mute, int mode);
  std::int32_t muteLocalCamera(bool mute, int track);
  std::int32_t enableLocalVideo(bool on);
  std::int32_t publishLocalVideoStream(bool on);  // refused in audio-only mode
  std::int32_t publishLocalDualStream(bool) { return 0; }
  std::int32_t startScreenShare(const std::string& group, int mode);
  std::int32_t stopScreenShare();

  Dict getUserInfo(const std::string& user) const;
  std::int32_t setRemoteViewConfig(const QoroVideoCanvas& canvas, const std::string& user, int track);
  std::int32_t setDefaultSubscribeAllRemoteAudioStreams(bool on);
  std::int32_t setDefaultSubscribeAllRemoteVideoStreams(bool on);
  std::int32_t subscribeRemoteAudioStream(const std::string& user, bool on);
  std::int32_t subscribeRemoteVideoStream(const std::string& user, int track, bool on);
  std::int32_t setRemoteVideoStreamType(const std::string&, std::int64_t) { return 0; }
  std::int32_t muteAllRemoteAudioPlaying(bool mute);
  std::int32_t muteRemoteAudioPlaying(const std::string& user, bool mute);
  std::int32_t enableAudioVolumeIndication(int interval, int smooth, int vad);

 private:
  /// What this device asked for of somebody else. Without a wish the default holds.
  struct Remote {
    struct Video {
      std::optional<bool> wanted;
      std::shared_ptr<View> view;
      bool drawn = false;
    };
    std::optional<bool> audio;
    bool muted = false;
    Video camera, screen;
  };
  struct News {
    std::vector<std::function<void(QoroRtcEngineDelegate&)>> calls;
    std::vector<std::shared_ptr<View>>
        views;  // that are no longer used: a view takes a lock of its own to die
  };
  friend void ChangeRtcConference(const std::string&, const std::function<void(RtcConference&)>&);

  std::int32_t Do(const std::function<std::int32_t()>& change);
  template <class T>
  std::int32_t Set(T& member, std::type_identity_t<T> value);
  void Leave();
  std::shared_ptr<QoroRtcEngine> Self() {
    return std::static_pointer_cast<QoroRtcEngine>(shared_from_this());
  }

  void LookLater();
  void Look();
  void Join(News& news);
  void LookAtConnection(const RtcConference& now, News& news);
  void LookAtUser(const std::string& id, const RtcUser& now, News& news);
  void ReportLater();
  void Report(std::uint64_t join);
  void Tell(const News& news) const;

  // Everything is guarded by the lock of the conferences.
  Delegate delegate_;
  QoroRtcAuthInfo auth_;
  RtcUser self_;  // as the others know this user
  bool joins_ = false, joined_ = false, leaves_ = false;
  std::uint64_t joins_so_far_ = 0;

  bool audio_only_ = false, publishes_ = false, camera_on_ = true, camera_muted_ = false, shares_ = false;
  bool front_camera_ = true, mic_muted_ = false;
  QoroRtcVideoEncoderConfiguration encoder_;
  std::shared_ptr<View> preview_;
  bool previews_ = false, preview_drawn_ = false;

  bool takes_audio_ = true, takes_video_ = true, all_muted_ = false;
  std::map<std::string, Remote> remotes_;
  int report_interval_ = 0;  // in milliseconds; 0 for no reports

  RtcConference told_;  // what the delegate knows
  int told_quality_ = 0;
  std::string told_speaker_;
};

}  // namespace platform
#pragma GCC visibility pop
