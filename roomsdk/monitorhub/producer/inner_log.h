// The log producer's lines. They have a level of their own, since a batch is news only when it is lost.
#pragma once
#include <atomic>

#include "messaging/loop/log_message.h"

enum log_producer_level : int {
  LOG_PRODUCER_LEVEL_NONE = 1,
  LOG_PRODUCER_LEVEL_FATAL,
  LOG_PRODUCER_LEVEL_ERROR,
  LOG_PRODUCER_LEVEL_WARN,
  LOG_PRODUCER_LEVEL_INFO,
  LOG_PRODUCER_LEVEL_DEBUG,
  LOG_PRODUCER_LEVEL_TRACE,  // requests and answers too
};

inline std::atomic<int> producer_log_level = LOG_PRODUCER_LEVEL_WARN;
inline void producer_log_set_level(int level) { producer_log_level = level; }

template <class... Args>
void producer_log(log_producer_level level, nolm::base::At first, const Args&... rest) {
  if (level > producer_log_level) return;
  const int severity = level <= LOG_PRODUCER_LEVEL_ERROR  ? zunaloop::kError
                       : level == LOG_PRODUCER_LEVEL_WARN ? zunaloop::kWarning
                       : level == LOG_PRODUCER_LEVEL_INFO ? zunaloop::kInfo
                                                          : zunaloop::kDebug;
  zunaloop::Log(severity, first, rest...);
}
