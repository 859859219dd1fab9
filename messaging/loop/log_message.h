// The log of the room and messaging layers. Lines go to one handler for the process, else to standard error.
#pragma once
#include <atomic>
#include <functional>
#include <string>

#include "nolm/base/text.h"

namespace zunaloop {

enum Severity : int { kDebug, kInfo, kWarning, kError, kFatal };

struct LogSettings {
  std::string prefix;        // stands before the text of every line, cut to 63 bytes
  int min_severity = kInfo;  // capped at kFatal
  std::function<void(int severity, const std::string& line)> handler;  // several threads at once
};
void SetLogSettings(LogSettings settings);

namespace detail {
extern std::atomic<int> min_severity;
}

/// Whether a line of this severity is written at all.
inline bool ShouldCreateLogMessage(int severity) {
  return severity >= detail::min_severity.load(std::memory_order_relaxed);
}

/// Writes one finished line: "[INFO:file(line)] " + prefix + text + newline.
void WriteLogLine(int severity, const nolm::base::At& place, std::string_view text);

/// Log(kInfo, "[kqv] engine started, uid=", uid). Nothing is built below the severity that is set.
template <class... Args>
void Log(int severity, nolm::base::At first, const Args&... rest) {
  if (ShouldCreateLogMessage(severity))
    WriteLogLine(severity, first, nolm::base::Concat(first.text, rest...));
}

}  // namespace zunaloop
