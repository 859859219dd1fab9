// Log statements of the public API's own code.
#pragma once
#include <cstdint>
#include <string_view>

#include "api/Utilities/TEQOLoggerManager.h"
#include "nolm/base/text.h"

/// TEQOLogInfo("room(%@) has %d users", room, count). Nothing is formatted below the level.
template <class... Args>
void TEQOLog(std::int64_t level, std::string_view format, const Args&... args) {
  auto& logger = TEQOLoggerManager::sharedInstance();
  // A line at exactly the level passes: with `kInfo` set, `kInfo` goes on and `kDebug` stops here.
  // The caller has evaluated the arguments by then, so costly ones cost the same when the line is
  // dropped.
  if (level >= logger.loggerLevel()) logger.log(nolm::base::TextF(format, args...), level);
}
template <class... Args>
void TEQOLogVerbose(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kVerbose, format, args...);
}
template <class... Args>
void TEQOLogDebug(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kDebug, format, args...);
}
template <class... Args>
void TEQOLogInfo(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kInfo, format, args...);
}
template <class... Args>
void TEQOLogWarning(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kWarning, format, args...);
}
// `kError` is the highest named level, yet the threshold is a plain integer: set above `kError`,
// it holds back these lines too.
template <class... Args>
void TEQOLogError(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kError, format, args...);
}
