// What telemetry hears of a conference.
#pragma once
#include <string>
#include <utility>

#include "api/MonitorHub/TEQOMonitorHubManager.h"

namespace halvern::rtc {

// The values themselves are sent, so a new entry needs its own number and the present ones must
// stay. They have gaps, such as 107.
enum ReportId : std::int32_t {  // of telemetry's event table
  kStreamShown = 100,
  kStreamHidden = 101,
  kPreviewStarted = 102,
  kPreviewStopped = 103,
  kCreated = 104,
  kDestroyed = 105,
  kRelayed = 106,
  kJoined = 108,
  kLeft = 109,
  kInvited = 110,
  kRemoved = 111,
  kRecordingStarted = 112,
  kRecordingStopped = 113,
  kFailed = 114,
  kDisconnected = 117,
  kReconnects = 118,
  kReconnected = 119,
  kFirstFrame = 120,
  kQualityChanged = 121,
  kAnswered = 122,
  kGotToken = 127,
};

// Gives the word "null" as text, so a field without a value is still sent.
inline std::string OrNull(const std::string& text) { return text.empty() ? "null" : text; }

inline void Report(ReportId event, TEQOMonitorHubManager::Info info = {}) {
  TEQOMonitorHubManager::sharedInstance()->reportEvent(event, std::move(info));
}
// Sets rtc_id last, so it replaces an entry of that name in the caller's info.
inline void ReportOf(const std::string& conference, ReportId event, TEQOMonitorHubManager::Info info = {}) {
  info["rtc_id"] = OrNull(conference);
  Report(event, std::move(info));
}

}  // namespace halvern::rtc
