// Where the public API meets telemetry: its components report events here and keep what they are doing up to
// date.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "api/Utilities/atomic.h"
#include "roomsdk/monitorhub/monitorhub_module.h"
#include "roomsdk/network/cloudconfig.h"

/// Who is in a room. Telemetry speaks of the one that was entered last.
struct TEQOMonitorHubConfigModel {
  std::string appID, userID, deviceID, roomID, roomOwnerID, bizID;
  std::optional<std::string> bizType;
  bool prereleaseEnvironment = false;
};

/// What a player shows.
struct TEQOMonitorHubVideoPlayerModel {
  TEQOAtomic<std::int64_t> status;  // 1 while frames are shown
  TEQOAtomic<std::optional<std::string>> contentID;
  TEQOAtomic<std::optional<std::string>> playType{"live"};  // or "vod"
  TEQOAtomic<std::string> url, protocol;                    // "hls", "flv", …
  TEQOAtomic<std::int32_t> videoWidth, videoHeight;

  /// The frames since the last call: reading the count starts it anew.
  std::int64_t renderedVideoFrameCount() { return frames_.exchange(0); }
  void setRenderedVideoFrameCount(std::int64_t count) { frames_ = count; }
  void addRenderedVideoFrame() { ++frames_; }

 private:
  std::atomic<std::int64_t> frames_ = 0;
};

/// Whether the user streams.
struct TEQOMonitorHubLivePusherModel {
  TEQOAtomic<std::int64_t> status;  // 1 while streaming
};

/// What the user does in a conference.
struct TEQOMonitorHubRTCModel {
  using Statistics = std::map<std::string, std::string>;

  TEQOAtomic<std::int64_t> status;  // 1 while in a conference
  TEQOAtomic<std::optional<std::string>> contentID;
  TEQOAtomic<bool> isHost;
  TEQOAtomic<std::int32_t> cameraImageWidth, cameraImageHeight;
  TEQOAtomic<Statistics> cameraVideoStreamStatistics, screenVideoStreamStatistics, audioStreamStatistics;
};

/// From any thread. What is reported reaches telemetry in the order of the calls, on telemetry's own thread.
class TEQOMonitorHubManager final : public tessmar::cloudconfig::CloudconfigNotifyCb,
                                    public tessmar::monitorhub::MonitorhubHeartbeatCallback,
                                    public std::enable_shared_from_this<TEQOMonitorHubManager> {
 public:
  using Info = std::map<std::string, std::string>;

  /// Lives to the end of the process.
  static std::shared_ptr<TEQOMonitorHubManager> sharedInstance();

  /// Reports to `module`. Everybody but tests takes the shared one.
  explicit TEQOMonitorHubManager(std::shared_ptr<tessmar::monitorhub::MonitorhubModule> module);

  /// A user has signed in while nobody is in a room. Until one is entered, telemetry speaks of him.
  void signIn(const std::string& userID);
  void startMonitoring(const TEQOMonitorHubConfigModel& identity);
  void stopMonitoring();
  /// The same, and waits until what was reported has left the device: for a second at most, and not for a log
  /// service that fails again.
  void finish();
  /// `event` is an id of the event table (roomsdk/monitorhub/metrics.h); others are dropped. "error_code" and
  /// "error_msg" of `info` are also the record's own.
  void reportEvent(std::int32_t event, Info info = {});

  TEQOMonitorHubConfigModel configModel() const { return configModel_(); }  // empty once the room is left
  std::shared_ptr<TEQOMonitorHubVideoPlayerModel> videoPlayerModel() const { return videoPlayerModel_; }
  std::shared_ptr<TEQOMonitorHubLivePusherModel> livePusherModel() const { return livePusherModel_(); }
  void setLivePusherModel(std::shared_ptr<TEQOMonitorHubLivePusherModel> model) {
    livePusherModel_ = std::move(model);
  }
  std::shared_ptr<TEQOMonitorHubRTCModel> rtcModel() const { return rtcModel_; }

  void OnGetQloxConfig(const tessmar::cloudconfig::GetQloxConfigRsp& config) override;
  void OnUpdateQloxStsToken(const tessmar::cloudconfig::StsToken& token) override;
  Info OnHeartbeatProcess() override;

 private:
  /// Runs it with the module, in turn with what was posted before.
  void Post(std::function<void(tessmar::monitorhub::MonitorhubModule& module)> task) const;

  const std::shared_ptr<tessmar::monitorhub::MonitorhubModule> module_;
  TEQOAtomic<TEQOMonitorHubConfigModel> configModel_;
  const std::shared_ptr<TEQOMonitorHubVideoPlayerModel> videoPlayerModel_ =
      std::make_shared<TEQOMonitorHubVideoPlayerModel>();
  TEQOAtomic<std::shared_ptr<TEQOMonitorHubLivePusherModel>> livePusherModel_;
  const std::shared_ptr<TEQOMonitorHubRTCModel> rtcModel_ = std::make_shared<TEQOMonitorHubRTCModel>();
};
