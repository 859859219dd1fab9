// Where an exception out of somebody else's code ends: as a line in the log.
#pragma once
#include <atomic>
#include <cstdio>
#include <exception>
#include <string_view>
#include <utility>

namespace nolm::base {

/// Takes what was thrown and where. Each shared library has its own; without one the line goes to standard
/// error.
using ExceptionLog = void (*)(std::string_view where, std::string_view what);
inline std::atomic<ExceptionLog> exception_log = nullptr;

inline void LogException(std::string_view where, std::string_view what) noexcept {
  if (const ExceptionLog log = exception_log)
    log(where, what);
  else
    std::fprintf(stderr, "%.*s threw: %.*s\n", static_cast<int>(where.size()), where.data(),
                 static_cast<int>(what.size()), what.data());
}

/// Makes the call. When it throws, that is logged, and the caller goes on. True when it didn't.
template <class Call>
bool Guarded(std::string_view where, Call&& call) noexcept {
  try {
    std::forward<Call>(call)();
    return true;
  } catch (const std::exception& error) {
    LogException(where, error.what());
  } catch (...) {
    LogException(where, "something that is no std::exception");
  }
  return false;
}

}  // namespace nolm::base
