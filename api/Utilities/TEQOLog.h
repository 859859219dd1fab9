// Lines for the SDK's log, from its own code and from the host's.
#pragma once
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>
#include <type_traits>

#include "api/Utilities/TEQOLoggerManager.h"
#include "platform/value.h"

/// Fills the places of a format in turn: "room(%@) has %d users". The letter doesn't have to fit the value:
/// only x (hexadecimal), f (six decimals) and a width change how one looks.
HALVERN_API std::string TEQOFormat(std::string_view format, std::initializer_list<platform::Value> values);

/// A value of a log line; pointers show their address.
template <class T>
platform::Value TEQOLogValue(const T& value) {
  if constexpr (std::is_pointer_v<T> && !std::is_convertible_v<T, std::string_view>) {
    char address[24];
    std::snprintf(address, sizeof address, "%p", static_cast<const void*>(value));
    return address;
  } else {
    return value;
  }
}

/// TEQOLogInfo("room(%@) has %d users", room, count). Nothing is formatted below the level.
template <class... Args>
void TEQOLog(std::int64_t level, std::string_view format, const Args&... args) {
  auto& logger = TEQOLoggerManager::sharedInstance();
  if (level >= logger.loggerLevel()) logger.log(TEQOFormat(format, {TEQOLogValue(args)...}), level);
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
template <class... Args>
void TEQOLogError(std::string_view format, const Args&... args) {
  TEQOLog(TEQOLoggerManager::kError, format, args...);
}
