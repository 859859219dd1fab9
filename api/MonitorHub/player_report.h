// What the players tell telemetry.
#pragma once
#include "api/Utilities/component.h"
#include "platform/notification_center.h"

namespace halvern {

enum class PlayerReport : std::int32_t {  // ids of telemetry's event table
  kPlaying = 750,
  kStopped = 751,
  kFirstFrame = 758,
  kPaused = 761,
  kFailed = 763,
  kLoadingBegan = 764,
  kLoadingEnded = 765,
};

inline void Report(PlayerReport event, TEQOMonitorHubManager::Info info = {}) {
  info.try_emplace("error_code");
  info.try_emplace("error_msg");
  TEQOMonitorHubManager::sharedInstance()->reportEvent(static_cast<std::int32_t>(event), std::move(info));
}

/// What the heartbeat tells of the player that shows pictures.
inline TEQOMonitorHubVideoPlayerModel& PlayerSample() {
  return *TEQOMonitorHubManager::sharedInstance()->videoPlayerModel();
}

inline void ReportPlaying(const std::string& url, const std::string& protocol) {
  Report(PlayerReport::kPlaying, {{"type", protocol}, {"url", WithoutQueries(url)}});
  PlayerSample().url = WithoutQueries(url);
}

/// `info` is what the engine tells of it.
inline void ReportFirstFrame(const platform::Dict& info, const char* play_type,
                             std::optional<std::string> content, TEQOMonitorHubManager::Info more = {}) {
  more["cdn_ip"] = info["cdnIP"].ToText();
  Report(PlayerReport::kFirstFrame, std::move(more));
  auto& sample = PlayerSample();
  sample.playType = play_type;  // the other kind of player may have played before
  sample.contentID = std::move(content);
  sample.videoWidth = static_cast<std::int32_t>(info["width"].ToInt());
  sample.videoHeight = static_cast<std::int32_t>(info["height"].ToInt());
  sample.status = 1;
}

/// `where` is the callback that the engine told it with.
inline void ReportFailure(const char* where, std::uint64_t code, const std::string& message) {
  const std::string shown = WithoutQueries(message);
  TEQOLogError("%@(%@)", where, shown);
  Report(PlayerReport::kFailed, {{"error_code", std::to_string(code)}, {"error_msg", shown}});
}

/// The entry of a player's table for the callback that comes with every frame.
inline platform::Value CountFrame(platform::Object&, const platform::List&) {
  PlayerSample().addRenderedVideoFrame();
  return {};
}

/// Passes on what a kind of engine logs, for as long as it lives.
class EngineLog {
 public:
  explicit EngineLog(const char* notification)
      : observer_(platform::NotificationCenter::AddObserver(notification, [](const platform::Dict& info) {
          TEQOLogError("%@", WithoutQueries(info["log"].ToText()));
        })) {}
  ~EngineLog() { platform::NotificationCenter::RemoveObserver(observer_); }
  EngineLog(const EngineLog&) = delete;

 private:
  const std::uint64_t observer_;
};

}  // namespace halvern
