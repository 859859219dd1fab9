// Co-hosting: what a room's component asks for by name becomes calls of the device's engine, and what the
// engine tells reaches the component by name.
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "adaptors/log.h"
#include "platform/object.h"
#include "platform/queue.h"
#include "platform/rtc_engine.h"

using namespace platform;

namespace {

// Puts the class name before the format, so callers pass only the method and its values.
template <class... Args>
void Log(const std::string& format, const Args&... args) {
  adaptors::Log("TEQORTCEngineWrapper::" + format, args...);
}

// The process has one engine. It belongs to the adaptor that used it last: a host may let go of the last
// room's component when the next room's conference runs already.
std::mutex engine_mutex;
// Weak, so that it doesn't keep an engine alive by itself. The pointer object is never deleted and
// stays usable while other statics are destroyed at exit.
auto& current_engine = *new std::weak_ptr<QoroRtcEngine>;

/// Operations run on the caller's thread, callbacks on the engine's. What concerns views is done on the main
/// queue.
class TEQORTCEngineWrapper final : public Object, public QoroRtcEngineDelegate {
 public:
  ~TEQORTCEngineWrapper() override { Log("dealloc(%p)", this); }

 private:
  const Operations& operations() const override;

  // Answers the engine bound to this adaptor, making one if there is none or another adaptor has
  // taken over. Say A has used its engine and then B calls this: B's engine_ is empty, so A's
  // engine is destroyed and B gets a new one. If A calls again, its engine_ differs from the
  // current one and the same happens the other way round. An operation that shouldn't take the
  // engine from another adaptor has to use LastEngine() instead.
  std::shared_ptr<QoroRtcEngine> Engine() {
    std::shared_ptr<QoroRtcEngine> before, current;  // die after the lock is given back, with their views
    const std::lock_guard lock(engine_mutex);
    current = current_engine.lock();
    // Both may be null, and two null pointers are equal, so the first test is needed to get past
    // this line and make an engine.
    if (engine_ && engine_ == current) return engine_;
    before.swap(engine_);
    QoroRtcEngine::destroy();
    QoroRtcEngine::setH5CompatibleMode(1);
    // The pointer shares ownership with this adaptor but points to its delegate part. That needs
    // an adaptor which is itself held by a shared_ptr, as "createRTCEngine" makes it.
    engine_ =
        QoroRtcEngine::sharedInstance(std::shared_ptr<QoroRtcEngineDelegate>(shared_from_this(), this), "");
    engine_->setLogLevel(3);
    current_engine = engine_;
    // It may not be this adaptor's first one.
    if (audio_only_) engine_->setAudioOnlyMode(true);
    // The order is engine_mutex first, then mutex_. Whoever holds mutex_ must therefore not call
    // Engine(), or two threads could wait for each other. The encoder settings are kept in the
    // adaptor so that each engine made here starts with them.
    const std::lock_guard own(mutex_);
    engine_->setVideoEncoderConfiguration(encoder_);
    return engine_;
  }
  /// The engine of this adaptor's last use; when it belongs to another one by now, it does nothing any more.
  std::shared_ptr<QoroRtcEngine> LastEngine() const {
    // Null as long as this adaptor hasn't used an engine.
    const std::lock_guard lock(engine_mutex);
    return engine_;
  }
  void destroyEngine() {
    Log("destroyEngine");
    const std::lock_guard lock(engine_mutex);
    // A component let go of late must not take down the engine that the next room's component has
    // made since, so only the current engine's owner destroys it.
    if (engine_ && engine_ == current_engine.lock()) QoroRtcEngine::destroy();
  }

  // ---- The delegate, which hears only what it has an operation for ----

  void setDelegate(std::shared_ptr<Object> delegate) {
    // Held weakly: the delegate's owner decides how long it lives, and Tell drops what comes after
    // that.
    const std::lock_guard lock(mutex_);
    delegate_ = delegate;
  }
  template <class... Args>
  void Tell(const char* callback, const Args&... args) {
    std::unique_lock lock(mutex_);
    const auto delegate = delegate_.lock();
    // Given back before the call, as the delegate may answer with an operation that takes the same
    // lock.
    lock.unlock();
    if (delegate) delegate->Call(callback, args...);
  }

  // ---- What others see of this user, and the user's own preview ----

  void setVideoDimensions(const Dict& size) {
    // Only the size changes; the mirror mode set earlier stays in the kept settings.
    ChangeEncoder([&](auto& encoder) {
      encoder.width = size["width"].ToDouble();
      encoder.height = size["height"].ToDouble();
    });
  }
  template <class Change>
  void ChangeEncoder(Change change) {
    // Fetched before the lock, since Engine() may take mutex_ itself. The change and its handover
    // then share one lock, so two threads can't leave the engine with older settings than the
    // adaptor keeps. For the same reason the change given here must not call Engine() or anything
    // else that locks mutex_.
    const auto engine = Engine();
    const std::lock_guard lock(mutex_);
    change(encoder_);
    engine->setVideoEncoderConfiguration(encoder_);
  }
  void setAudioOnlyMode(bool on) {
    // Set first: if Engine() has to make an engine now, it reads this flag.
    audio_only_ = on;
    Engine()->setAudioOnlyMode(on);
  }

  std::shared_ptr<Object> rtcEngine() { return Engine(); }
  std::shared_ptr<Object> localView() { return PreviewCanvas().view; }
  QoroVideoCanvas PreviewCanvas() {
    // A view is made at each call but kept only if there is none yet, so the host and the engine
    // get the same one throughout. A surplus view dies after the lock is given back, as it was
    // declared before it.
    auto first = MakeScreenView();  // outside the lock, as it takes that of all views
    const std::lock_guard lock(mutex_);
    if (!preview_) preview_ = std::move(first);
    return {preview_, preview_mode_, preview_mirrored_ ? 0 : 2};
  }
  void BindPreview() {
    // The engine is fetched at once on the caller's thread; only the binding waits for the main
    // queue. Mode and mirroring are read when the closure runs, so after two quick changes the
    // last binding has the latest values. Holding self keeps the adaptor alive until the closure
    // is through.
    MainQueue().Post([this, weak = weak_from_this(), engine = Engine()] {
      if (const auto self = weak.lock()) engine->setLocalViewConfig(PreviewCanvas(), kCameraTrack);
    });
  }
  bool previewMirrorEnabled() { return preview_mirrored_; }
  void setPreviewMirrorEnabled(bool on) {
    preview_mirrored_ = on;
    BindPreview();
  }
  std::uint64_t previewContentMode() { return preview_mode_; }
  void setPreviewContentMode(std::uint64_t mode) {
    preview_mode_ = mode;
    BindPreview();
  }
  void startPreview() {
    Log("startPreview");
    // Set before the closure is posted, as the closure checks it. The binding is posted first, so
    // the engine has its view when the preview starts.
    previews_ = true;
    BindPreview();
    MainQueue().Post([this, weak = weak_from_this(), engine = Engine()] {
      // By now the camera may be muted again.
      if (const auto self = weak.lock(); self && previews_) engine->startPreview();
    });
  }

  bool videoStreamMirrorEnabled() { return stream_mirrored_; }
  void setVideoStreamMirrorEnabled(bool on) {
    // Keeps what the host asked for, which may differ from what the encoder does. With true and
    // direction 0 the encoder gets 0 while the getter still answers true. With direction 1 or -1
    // the encoder gets the flag, and with any other value it keeps its mode.
    stream_mirrored_ = on;
    const int direction = Engine()->getCurrentCameraDirection();
    ChangeEncoder([&](auto& encoder) {
      if (direction == 0) encoder.mirrorMode = 0;  // nobody wants to see the world mirrored
      if (direction == 1 || direction == -1) encoder.mirrorMode = on;
    });
  }
  void toggleLocalCamera() {
    Log("toggleLocalCamera");
    Engine()->switchCamera();
    // The mirror mode depends on the camera's direction, so it is worked out again after the
    // switch. When mirroring is off there is nothing to redo, as either direction leads to 0.
    if (stream_mirrored_) setVideoStreamMirrorEnabled(true);
  }
  void setBasicFaceBeauty(bool on, float whitening, float smoothness) {
    Engine()->setBeautyEffect(on, {whitening, smoothness});
  }

  std::int32_t muteLocalMicphone(bool mute) {
    Log("muteLocalMicphone(%d)", mute);
    return Engine()->muteLocalMic(mute, 0);
  }
  std::int32_t muteLocalCamera(bool mute) {
    Log("muteLocalCamera(%d)", mute);
    // Marks the camera as decided, so that a later join doesn't turn it on by itself. It is set
    // before the engine is asked and so holds even if a step below fails.
    camera_was_set_ = true;
    const auto engine = Engine();
    // Each step answers 0 for success; the first other code is returned and the remaining steps
    // are left out.
    if (const auto failed = engine->muteLocalCamera(mute, kCameraTrack)) return failed;
    if (const auto failed = engine->publishLocalVideoStream(!mute)) return failed;
    if (!mute) {
      startPreview();
    } else if (!joined_) {
      // Cleared before the preview is stopped, so that a start still waiting in the main queue
      // finds it false and doesn't bring the preview back. In a conference this branch is skipped
      // and the camera is switched off below instead.
      previews_ = false;
      if (const auto failed = engine->stopPreview()) return failed;
    }
    // While it joins, the camera may still be off from the conference before.
    return joined_ || !mute ? engine->enableLocalVideo(!mute) : 0;
  }
  std::int32_t startScreenShare(const std::string& group) { return Engine()->startScreenShare(group, 1); }
  std::int32_t stopScreenShare() { return Engine()->stopScreenShare(); }

  // ---- The conference ----

  /// `config` is asked by name, as it may be the host's.
  void joinChannelWithConfig(const std::shared_ptr<Object>& given) {
    Log("joinChannelWithConfig");
    // Without a config an object with no operations is asked, so the lines below need no null
    // checks.
    const auto config = given ? given : MakeObject({});
    const auto text = [&](const char* name) { return config->Call(name).ToText(); };
    const auto engine = Engine();
    engine->setChannelProfile(1);
    engine->setClientRole(0);
    if (!config->Call("audioOnlyModeEnabled").ToBool()) {
      engine->publishLocalDualStream(config->Call("dualStreamPublished").ToBool());
      // Only when nobody has set the camera yet. The call marks it as set, so a second join keeps
      // whatever the host chose in between.
      if (!camera_was_set_) muteLocalCamera(false);
    }
    engine->enableAudioVolumeIndication(350, 3, 1);
    engine->setDefaultSubscribeAllRemoteAudioStreams(true);
    // Remote audio comes by default, but video only once the host subscribes to a user's camera or
    // screen.
    engine->setDefaultSubscribeAllRemoteVideoStreams(false);
    // Cleared before the call: the result comes on the engine's thread, perhaps before joinChannel
    // returns, and clearing it afterwards could wipe out a success.
    joined_ = false;
    engine->joinChannel({.appId = text("appId"),
                         .agent = {""},
                         .channelId = text("conferenceID"),
                         .gslb = {text("gslb")},
                         .nonce = text("nonce"),
                         .timestamp = config->Call("timestamp").ToInt(),
                         .token = text("token"),
                         .userId = text("userID")},
                        text("userNick"));
  }
  void leaveChannel() {
    Log("leaveChannel");
    // Leaving must not make an engine or take it from the adaptor of the next room, as Engine()
    // would.
    if (const auto engine = LastEngine()) engine->leaveChannel();
  }

  std::int32_t muteAllRemoteAudioPlaying(bool mute) {
    Log("muteAllRemoteAudioPlaying(%d)", mute);
    return Engine()->muteAllRemoteAudioPlaying(mute);
  }
  std::int32_t muteRemoteAudioPlaying(bool mute, const std::string& user) {
    Log("muteRemoteAudioPlaying(%d, %@)", mute, user);
    // The operation has the flag first and the user second; the engine wants them the other way
    // round.
    return Engine()->muteRemoteAudioPlaying(user, mute);
  }
  void subscribeRemoteAudioStream(bool on, const std::string& user) {
    Log("subscribeRemoteAudioStream(%d, %@)", on, user);
    Engine()->subscribeRemoteAudioStream(user, on);
  }
  void subscribeRemoteVideoStream(bool on, std::int8_t type, const std::string& user) {
    Log("subscribeRemoteVideoStream(%d, %d, %@)", on, int{type}, user);
    const auto engine = Engine();
    // Chosen before subscribing, so that the stream begins with the wanted type.
    engine->setRemoteVideoStreamType(user, type);
    engine->subscribeRemoteVideoStream(user, kCameraTrack, on);
  }
  void subscribeRemoteScreenShareStream(bool on, const std::string& user) {
    Engine()->subscribeRemoteVideoStream(user, kScreenTrack, on);
  }
  std::uint64_t remoteVideoStreamContentMode() { return remote_mode_; }
  // Only kept here. It is read when a user's camera becomes available, so views already handed out
  // stay as they are.
  void setRemoteVideoStreamContentMode(std::uint64_t mode) { remote_mode_ = mode; }

  // ---- What the engine tells ----

  void onJoinChannelResult(std::int32_t result) override {
    const std::string description = QoroRtcEngine::getErrorDescription(result);
    Log("onJoinChannelResult 0x%x, %@", result, description);
    if (result == 0) joined_ = true;
    {
      // Not with the call: until now the engine may have told of the conference before.
      const std::lock_guard lock(mutex_);
      // With the old entries, a user who has the same tracks as in the last conference would look
      // unchanged, and no view would be made for them.
      tracks_.clear();
    }
    Tell("reportJoinChannelSucceeded:errorCode:", result == 0, description);
  }
  void onLeaveChannelResult(std::int32_t result) override {
    const std::string description = QoroRtcEngine::getErrorDescription(result);
    Log("onLeaveChannelResult 0x%x, %@", result, description);
    Tell("reportLeaveChannelSucceeded:errorCode:", result == 0, description);
  }
  void onFirstLocalVideoFrameDrawn() override { Tell("onLocalPreviewStarted"); }
  void onOccurError(std::int32_t error) override {
    Tell("onRTCEngineError:message:", error, QoroRtcEngine::getErrorDescription(error));
  }

  void onRemoteTrackAvailableNotify(const std::string& user, int now) override {
    std::unique_lock lock(mutex_);
    // A user not seen before gets an entry of 0, so the first report is compared with 0. A
    // repeated report equals the entry and ends below.
    const int before = std::exchange(tracks_[user], now);
    lock.unlock();
    if (now == before) return;
    // Each closure carries its own pair of old and new state, so reports in quick succession are
    // worked off one by one without skipping a change. LastEngine() is used because a late
    // callback must not take the engine over.
    MainQueue().Post([this, weak = weak_from_this(), engine = LastEngine(), user, now, before] {
      const auto self = weak.lock();
      if (!self) return;
      // The host's content mode applies to the camera only; a shared screen has mode 0.
      const Track tracks[] = {{kCameraTrack, remote_mode_,
                               "onRemotePeerCameraViewAvailable:view:", "onRemotePeerCameraViewUnavailable:"},
                              {kScreenTrack, 0, "onRemotePeerScreenShareViewAvailable:view:",
                               "onRemotePeerScreenShareViewUnavailable:"}};
      // From camera only to both, the camera is unchanged and skipped, and the screen gets a view.
      // From both to screen only, the camera is reported as gone and the screen is skipped.
      for (const Track& track : tracks) {
        const bool shown = Has(now, track.number);
        if (shown == Has(before, track.number)) continue;
        if (!shown) {
          Tell(track.gone, user);
          continue;
        }
        const QoroVideoCanvas canvas{MakeScreenView(), track.mode};
        // Bound before the delegate is told, so that the view it receives is already the engine's
        // target.
        engine->setRemoteViewConfig(canvas, user, track.number);
        Tell(track.available, user, canvas.view);
      }
    });
  }
  struct Track {
    int number;
    std::uint64_t mode;
    const char *available, *gone;
  };
  // The state is one of several whole values and not a set of bits to test: the value for both
  // counts for either track.
  static bool Has(int tracks, int track) { return tracks == track || tracks == kBothTracks; }

  void onFirstRemoteVideoFrameDrawn(const std::string& user, int track) override {
    if (track == kCameraTrack) Tell("onFirstRemoteCameraVideoFrameDrawn:", user);
    if (track == kScreenTrack) Tell("onFirstRemoteScreenShareVideoFrameDrawn:", user);
  }
  void onRemoteUserOnLineNotify(const std::string& user) override {
    Tell("onRTCEngineRemoteUserOnlineNotify:userInfo:", user, LastEngine()->getUserInfo(user));
  }
  void onRemoteUserOffLineNotify(const std::string& user, int reason) override {
    static constexpr const char* kReasons[] = {"quit", "dropped", "other"};
    // Reasons 0 to 2 become "quit", "dropped" and "other"; anything else, such as -1 or 3, is
    // passed on as an empty value.
    Tell("onRTCEngineRemoteUserOfflineNotify:reason:", user,
         reason >= 0 && reason < 3 ? Value(kReasons[reason]) : Value());
  }
  void onUserAudioMuted(const std::string& user, bool muted) override {
    Tell("onRTCEngineUserAudioMuted:audioMuted:", user, muted);
  }
  void onUserVideoMuted(const std::string& user, bool muted) override {
    Tell("onRTCEngineUserVideoMuted:videoMuted:", user, muted);
  }
  void onActiveSpeaker(const std::string& user) override { Tell("onRTCEngineActiveSpeaker:", user); }
  void onAudioVolumeCallback(const List& volumes, std::int32_t total) override {
    Tell("onRTCEngineAudioVolumeCallback:totalVolume:", volumes, total);
  }

  void onConnectionLost() override { Tell("onRTCEngineNetworkConnectionLost"); }
  void onConnectionRecovery() override { Tell("onRTCEngineNetworkReconnectSuccess"); }
  void onConnectionStatusChange(int status) override {
    // Other statuses are passed over here; loss and recovery come through the two callbacks above.
    if (status == RtcConference::kReconnecting) Tell("onRTCEngineNetworkReconnectStart");
    if (status == RtcConference::kFailed) Tell("onRTCEngineNetworkConnectFailed");
  }
  void onNetworkQualityChanged(const std::string& user, int up, int down) override {
    Tell("onRTCEngineNetworkQualityChanged:upNetworkQuality:downNetworkQuality:", user, up, down);
  }
  void onRtcLocalVideoStats(const QoroRtcLocalVideoStats& stats) override {
    // Bitrates and frame rates go out as text, the bitrates divided by 1000 first; the track stays
    // as it is.
    Tell("onRTCEngineLocalVideoStatistics:",
         Dict{{"track", stats.track},
              {"actual_encode_bitrate", std::to_string(stats.actual_encode_bitrate / 1000)},
              {"sent_bitrate", std::to_string(stats.sent_bitrate / 1000)},
              {"capture_fps", std::to_string(stats.capture_fps)},
              {"sent_fps", std::to_string(stats.sent_fps)},
              {"encode_fps", std::to_string(stats.encode_fps)}});
  }
  void onRtcLocalAudioStats(const QoroRtcLocalAudioStats& stats) override {
    Tell("onRTCEngineLocalAudioStatistics:",
         Dict{{"track", stats.track}, {"actual_send_bitrate", std::to_string(stats.sent_bitrate)}});
  }

  std::shared_ptr<QoroRtcEngine> engine_;  // guarded by `engine_mutex`

  // Atomic because operations set them on the caller's thread while closures on the main queue and
  // the engine's callbacks use them too. Preview and sent stream are mirrored independently: by
  // default the user sees a mirrored picture and the others don't.
  std::atomic<bool> preview_mirrored_ = true, stream_mirrored_ = false, audio_only_ = false;
  std::atomic<std::uint64_t> preview_mode_ = 0, remote_mode_ = 0;
  // In turn: whether a preview is wanted, whether the camera was ever set, and whether the last
  // join has succeeded.
  std::atomic<bool> previews_ = false, camera_was_set_ = false, joined_ = false;

  // If engine_mutex is needed as well, that one is taken first.
  std::mutex mutex_;  // of what follows
  std::weak_ptr<Object> delegate_;
  std::shared_ptr<View> preview_;
  QoroRtcVideoEncoderConfiguration encoder_;
  std::map<std::string, int> tracks_;  // what was last reported of each user's video
};

const Operations& TEQORTCEngineWrapper::operations() const {
  using Self = TEQORTCEngineWrapper;
  // The parts of a name give the order of the arguments:
  // "subscribeRemoteVideoStream:type:fromUser:" takes the flag, the type and then the user, as the
  // bound method does.
  static const auto* const table = new Operations{
      {"setDelegate:", Bind(&Self::setDelegate)},
      {"destroyEngine", Bind(&Self::destroyEngine)},
      {"setVideoDimensions:", Bind(&Self::setVideoDimensions)},
      {"setAudioOnlyMode:", Bind(&Self::setAudioOnlyMode)},
      {"rtcEngine", Bind(&Self::rtcEngine)},
      {"localView", Bind(&Self::localView)},
      {"startPreview", Bind(&Self::startPreview)},
      {"previewMirrorEnabled", Bind(&Self::previewMirrorEnabled)},
      {"setPreviewMirrorEnabled:", Bind(&Self::setPreviewMirrorEnabled)},
      {"previewContentMode", Bind(&Self::previewContentMode)},
      {"setPreviewContentMode:", Bind(&Self::setPreviewContentMode)},
      {"videoStreamMirrorEnabled", Bind(&Self::videoStreamMirrorEnabled)},
      {"setVideoStreamMirrorEnabled:", Bind(&Self::setVideoStreamMirrorEnabled)},
      {"remoteVideoStreamContentMode", Bind(&Self::remoteVideoStreamContentMode)},
      {"setRemoteVideoStreamContentMode:", Bind(&Self::setRemoteVideoStreamContentMode)},
      {"toggleLocalCamera", Bind(&Self::toggleLocalCamera)},
      {"setBasicFaceBeauty:whiteningLevel:smoothnessLevel:", Bind(&Self::setBasicFaceBeauty)},
      {"muteLocalMicphone:", Bind(&Self::muteLocalMicphone)},
      {"muteLocalCamera:", Bind(&Self::muteLocalCamera)},
      {"startScreenShare:", Bind(&Self::startScreenShare)},
      {"stopScreenShare", Bind(&Self::stopScreenShare)},
      {"joinChannelWithConfig:", Bind(&Self::joinChannelWithConfig)},
      {"leaveChannel", Bind(&Self::leaveChannel)},
      {"muteAllRemoteAudioPlaying:", Bind(&Self::muteAllRemoteAudioPlaying)},
      {"muteRemoteAudioPlaying:remotePeer:", Bind(&Self::muteRemoteAudioPlaying)},
      {"subscribeRemoteAudioStream:fromUser:", Bind(&Self::subscribeRemoteAudioStream)},
      {"subscribeRemoteVideoStream:type:fromUser:", Bind(&Self::subscribeRemoteVideoStream)},
      {"subscribeRemoteScreenShareStream:fromUser:", Bind(&Self::subscribeRemoteScreenShareStream)},
  };
  return *table;
}

// Registers the class during static initialization. The adaptor has to come from make_shared,
// since Engine() and the posted closures get their pointers to it from its shared ownership.
[[maybe_unused]] const bool registered = [] {
  const auto create = [](const List&) {
    const auto engine = std::make_shared<TEQORTCEngineWrapper>();
    Log("create(%p)", engine.get());
    return Value(engine);
  };
  RegisterClass("TEQORTCEngineWrapper", MakeObject({{"createRTCEngine", create}}));
  return true;
}();

}  // namespace
