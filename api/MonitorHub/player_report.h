// What the players tell telemetry.
#pragma once
#include "api/Utilities/component.h"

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

}  // namespace halvern
