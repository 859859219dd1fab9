// The live pusher of a room's owner.
#pragma once
#include "api/LivePusher/TEQOLivePusher.h"
#include "api/Utilities/component.h"

class TEQOLivePusher final : public halvern::MediaComponent<TEQOLivePusherProtocol, TEQOLivePusherDelegate,
                                                            &TEQOLivePusherDelegate::onTEQOLivePuhserEvent,
                                                            &TEQOLivePusherDelegate::onTEQOLivePusherError> {
 public:
  static constexpr auto kName = "TEQOLivePusher";
  explicit TEQOLivePusher(std::shared_ptr<halvern::Room> room)
      : MediaComponent(std::move(room), kName, "TEQOLivePusherEngineWrapper", "createPusherEngine") {}
  ~TEQOLivePusher() override;

  TEQOLivePusherOptions options() const override { return options_(); }
  void setOptions(const TEQOLivePusherOptions& options) override { options_ = options; }
  void startLocalPreviewWithOptions(const TEQOLivePusherOptions& options) override;
  void startLiveStreaming() override;
  void restartLiveStreaming() override { Command("restartLiveStreaming"); }
  void pauseLiveStreaming() override { Command("pauseLiveStreaming"); }
  void resumeLiveStreaming() override { Command("resumeLiveStreaming"); }
  void stopLiveStreaming(bool destroyLive) override;
  void updateLiveBusinessOptions(const std::optional<TEQOLivePusherLiveBusinessOptions>& options,
                                 OnSuccess onSuccess, OnFailure onFailure) override;

  std::shared_ptr<platform::Object> pusherView() override;
  void setPusherView(std::shared_ptr<platform::Object> view) override { pusherView_ = std::move(view); }
  std::int64_t contentMode() const override { return contentMode_; }
  void setContentMode(std::int64_t mode) override;
  std::shared_ptr<platform::Object> faceBeautyConfigViewController() override;
  void toggleCamera() override { Command("toggleCamera"); }
  void toggleMuted() override { Command("toggleMuted"); }
  void toggleFaceBeauty() override { Command("toggleLiveFaceBeauty"); }
  void setPreviewMirror(bool mirrored) override { Command("setPreviewMirror:", mirrored); }
  void setStreamingVideoMirror(bool mirrored) override { Command("setStreamingVideoMirror:", mirrored); }

 private:
  void StopAll() override;
  template <class... Args>
  void Command(const char* operation, Args... arguments);
  void Push(std::uint64_t wish, const std::string& live);

  // What the engine calls
  const platform::Operations& operations() const override;
  void StreamingStarted();
  void ReconnectEnded(bool succeeded);
  void Fail(std::int32_t code, const std::string& message);

  TEQOAtomic<TEQOLivePusherOptions> options_;
  TEQOAtomic<TEQOLivePusherLiveBusinessOptions> texts_;  // of the last update
  TEQOAtomic<std::shared_ptr<platform::Object>> pusherView_;
  std::atomic<std::int64_t> contentMode_ = 0;
  /// Counts the host's starts and stops. Answers to a start lead to a stream only while it is the last.
  std::atomic<std::uint64_t> wish_ = 0;
  std::atomic<std::uint64_t> stops_ = 0;     // these alone
  std::atomic<bool> streams_ = false;        // whether the last one was a start
  TEQOAtomic<std::string> liveID_;           // that is streamed
  std::atomic<bool> livePublished_ = false;  // before this stream
  /// `stops_` when the service refused to publish a stream: nobody sees it.
  std::atomic<std::uint64_t> unseen_ = ~0ull;
  const std::shared_ptr<TEQOMonitorHubLivePusherModel> sample_ =
      std::make_shared<TEQOMonitorHubLivePusherModel>();
};
