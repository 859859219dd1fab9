#include "messaging/loop/log_message.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <mutex>
#include <utility>

#include "nolm/base/guarded.h"

namespace zunaloop {
namespace {

struct SettingsSlot {
  std::mutex mutex;
  std::shared_ptr<const LogSettings> settings = std::make_shared<LogSettings>();
};
SettingsSlot& TheSettings() {
  static SettingsSlot& slot = *new SettingsSlot;
  return slot;
}

std::shared_ptr<const LogSettings> Settings() {
  std::lock_guard lock(TheSettings().mutex);
  return TheSettings().settings;
}

std::string_view SeverityName(int severity) {
  constexpr std::string_view kNames[] = {"DEBUG", "INFO", "WARNING", "ERROR", "FATAL"};
  return severity >= kDebug && severity <= kFatal ? kNames[severity] : "UNKNOWN";
}

// The base name is enough where lines come by the thousand.
std::string_view ShownPath(int severity, std::string_view path) {
  if (severity == kDebug) return path.substr(path.find_last_of('/') + 1);
  while (path.starts_with("../")) path.remove_prefix(3);
  return path;
}

// Exceptions that end on one of our threads are lines of this log.
[[maybe_unused]] const bool takes_exceptions = [] {
  nolm::base::exception_log = [](std::string_view where, std::string_view what) {
    Log(kError, "an exception ended in ", where, ": ", what);
  };
  return true;
}();

}  // namespace

std::atomic<int> detail::min_severity{kInfo};

void SetLogSettings(LogSettings settings) {
  if (settings.prefix.size() > 63) settings.prefix.resize(63);
  settings.min_severity = std::min<int>(settings.min_severity, kFatal);
  auto next = std::make_shared<const LogSettings>(std::move(settings));
  std::lock_guard lock(TheSettings().mutex);
  detail::min_severity = next->min_severity;
  TheSettings().settings.swap(next);  // the ones before may die after the lock is gone
}

void WriteLogLine(int severity, const nolm::base::At& place, std::string_view text) {
  const auto settings = Settings();
  // A peer's text is in it, which mustn't pass for lines of its own.
  const std::string line =
      nolm::base::Concat('[', SeverityName(severity), ':', ShownPath(severity, place.file), '(', place.line,
                         ")] ", settings->prefix, nolm::base::Printable(text), '\n');
  if (settings->handler) return settings->handler(severity, line);
  std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace zunaloop
