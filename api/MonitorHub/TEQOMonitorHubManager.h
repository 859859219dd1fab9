// Where the public API meets telemetry: its components report events here and keep what they are doing up to
// date.
#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "platform/queue.h"
#include "roomsdk/monitorhub/monitorhub_module.h"
#include "roomsdk/network/cloudconfig.h"

/// A value that is read and written whole, from any thread.
template <class T>
class TEQOAtomic {
 public:
  TEQOAtomic() = default;
  explicit TEQOAtomic(T value) : value_(std::move(value)) {}

  T get() const {
    const std::lock_guard lock(mutex_);
    return value_;
  }
  void set(T value) {
    const std::lock_guard lock(mutex_);
    std::swap(value_, value);
  }

 private:
  mutable std::mutex mutex_;
  T value_{};
};

/// Whom telemetry speaks of. It is read when monitoring starts.
class TEQOMonitorHubConfigModel {
 public:
  std::string appID() const { return appID_.get(); }
  void setAppID(std::string appID) { appID_.set(std::move(appID)); }
  std::string userID() const { return userID_.get(); }
  void setUserID(std::string userID) { userID_.set(std::move(userID)); }
  std::string deviceID() const { return deviceID_.get(); }
  void setDeviceID(std::string deviceID) { deviceID_.set(std::move(deviceID)); }
  std::string roomID() const { return roomID_.get(); }
  void setRoomID(std::string roomID) { roomID_.set(std::move(roomID)); }
  std::string roomOwnerID() const { return roomOwnerID_.get(); }
  void setRoomOwnerID(std::string roomOwnerID) { roomOwnerID_.set(std::move(roomOwnerID)); }
  bool prereleaseEnvironment() const { return prereleaseEnvironment_.get(); }
  void setPrereleaseEnvironment(bool prerelease) { prereleaseEnvironment_.set(prerelease); }
  std::string bizID() const { return bizID_.get(); }
  void setBizID(std::string bizID) { bizID_.set(std::move(bizID)); }
  std::optional<std::string> bizType() const { return bizType_.get(); }
  void setBizType(std::optional<std::string> bizType) { bizType_.set(std::move(bizType)); }

 private:
  TEQOAtomic<std::string> appID_, userID_, deviceID_, roomID_, roomOwnerID_, bizID_;
  TEQOAtomic<bool> prereleaseEnvironment_;
  TEQOAtomic<std::optional<std::string>> bizType_;
};

/// What a player shows.
class TEQOMonitorHubVideoPlayerModel {
 public:
  std::int64_t status() const { return status_.get(); }  // 1 while frames are shown
  void setStatus(std::int64_t status) { status_.set(status); }
  std::optional<std::string> contentID() const { return contentID_.get(); }
  void setContentID(std::optional<std::string> contentID) { contentID_.set(std::move(contentID)); }
  std::optional<std::string> playType() const { return playType_.get(); }  // "live" or "vod"
  void setPlayType(std::optional<std::string> playType) { playType_.set(std::move(playType)); }
  std::string url() const { return url_.get(); }
  void setUrl(std::string url) { url_.set(std::move(url)); }
  std::string protocol() const { return protocol_.get(); }  // "hls", "flv", …
  void setProtocol(std::string protocol) { protocol_.set(std::move(protocol)); }
  std::int32_t videoWidth() const { return videoWidth_.get(); }
  void setVideoWidth(std::int32_t width) { videoWidth_.set(width); }
  std::int32_t videoHeight() const { return videoHeight_.get(); }
  void setVideoHeight(std::int32_t height) { videoHeight_.set(height); }

  /// The frames since the last call: reading the count starts it anew.
  std::int64_t renderedVideoFrameCount() { return frames_.exchange(0); }
  void setRenderedVideoFrameCount(std::int64_t count) { frames_ = count; }
  void addRenderedVideoFrame() { ++frames_; }

 private:
  TEQOAtomic<std::int64_t> status_;
  std::atomic<std::int64_t> frames_ = 0;
  TEQOAtomic<std::optional<std::string>> contentID_, playType_{"live"};
  TEQOAtomic<std::string> url_, protocol_;
  TEQOAtomic<std::int32_t> videoWidth_, videoHeight_;
};

/// Whether the user streams.
class TEQOMonitorHubLivePusherModel {
 public:
  std::int64_t status() const { return status_.get(); }  // 1 while streaming
  void setStatus(std::int64_t status) { status_.set(status); }

 private:
  TEQOAtomic<std::int64_t> status_;
};

/// What the user does in a conference.
class TEQOMonitorHubRTCModel {
 public:
  using Statistics = std::map<std::string, std::string>;

  std::int64_t status() const { return status_.get(); }  // 1 while in a conference
  void setStatus(std::int64_t status) { status_.set(status); }
  std::optional<std::string> contentID() const { return contentID_.get(); }
  void setContentID(std::optional<std::string> contentID) { contentID_.set(std::move(contentID)); }
  bool isHost() const { return isHost_.get(); }
  void setIsHost(bool isHost) { isHost_.set(isHost); }
  std::int32_t cameraImageWidth() const { return cameraImageWidth_.get(); }
  void setCameraImageWidth(std::int32_t width) { cameraImageWidth_.set(width); }
  std::int32_t cameraImageHeight() const { return cameraImageHeight_.get(); }
  void setCameraImageHeight(std::int32_t height) { cameraImageHeight_.set(height); }
  Statistics cameraVideoStreamStatistics() const { return camera_.get(); }
  void setCameraVideoStreamStatistics(Statistics statistics) { camera_.set(std::move(statistics)); }
  Statistics screenVideoStreamStatistics() const { return screen_.get(); }
  void setScreenVideoStreamStatistics(Statistics statistics) { screen_.set(std::move(statistics)); }
  Statistics audioStreamStatistics() const { return audio_.get(); }
  void setAudioStreamStatistics(Statistics statistics) { audio_.set(std::move(statistics)); }

 private:
  TEQOAtomic<std::int64_t> status_;
  TEQOAtomic<std::optional<std::string>> contentID_;
  TEQOAtomic<bool> isHost_;
  TEQOAtomic<std::int32_t> cameraImageWidth_, cameraImageHeight_;
  TEQOAtomic<Statistics> camera_, screen_, audio_;
};

/// From any thread. What is reported reaches telemetry in the order of the calls, on a queue of its own.
class TEQOMonitorHubManager final : public tessmar::cloudconfig::CloudconfigNotifyCb,
                                    public tessmar::monitorhub::MonitorhubHeartbeatCallback,
                                    public std::enable_shared_from_this<TEQOMonitorHubManager> {
 public:
  using Info = std::map<std::string, std::string>;

  /// Lives to the end of the process.
  static std::shared_ptr<TEQOMonitorHubManager> sharedInstance();

  /// Reports to `module`. Everybody but tests takes the shared one.
  explicit TEQOMonitorHubManager(std::shared_ptr<tessmar::monitorhub::MonitorhubModule> module);

  void startMonitoring();
  void stopMonitoring();
  /// `event` is an id of the event table (roomsdk/monitorhub/metrics.h); others are dropped. "error_code" and
  /// "error_msg" of `info` are also the record's own.
  void reportEvent(std::int32_t event, Info info = {});

  std::shared_ptr<TEQOMonitorHubConfigModel> configModel() const { return configModel_; }
  std::shared_ptr<TEQOMonitorHubVideoPlayerModel> videoPlayerModel() const { return videoPlayerModel_; }
  std::shared_ptr<TEQOMonitorHubLivePusherModel> livePusherModel() const { return livePusherModel_.get(); }
  void setLivePusherModel(std::shared_ptr<TEQOMonitorHubLivePusherModel> model) {
    livePusherModel_.set(std::move(model));
  }
  std::shared_ptr<TEQOMonitorHubRTCModel> rtcModel() const { return rtcModel_; }

  void OnGetQloxConfig(const tessmar::cloudconfig::GetQloxConfigRsp& config) override;
  void OnUpdateQloxStsToken(const tessmar::cloudconfig::StsToken& token) override;
  Info OnHeartbeatProcess() override;

 private:
  const std::shared_ptr<tessmar::monitorhub::MonitorhubModule> module_;
  const std::shared_ptr<TEQOMonitorHubConfigModel> configModel_ =
      std::make_shared<TEQOMonitorHubConfigModel>();
  const std::shared_ptr<TEQOMonitorHubVideoPlayerModel> videoPlayerModel_ =
      std::make_shared<TEQOMonitorHubVideoPlayerModel>();
  TEQOAtomic<std::shared_ptr<TEQOMonitorHubLivePusherModel>> livePusherModel_;
  const std::shared_ptr<TEQOMonitorHubRTCModel> rtcModel_ = std::make_shared<TEQOMonitorHubRTCModel>();
  platform::SerialQueue taskQueue_{"TEQOMonitorHub"};  // last: its tasks use the rest
};
