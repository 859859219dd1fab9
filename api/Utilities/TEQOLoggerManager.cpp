/*
 * Turns a format and its values into text and hands finished lines to the host's delegate. The
 * templates of TEQOLog.h compare the level, call TEQOFormat and pass the result to log, which adds
 * the local time. Without a living delegate a line is dropped.
 */
#include "api/Utilities/TEQOLoggerManager.h"

#include <chrono>
#include <cstdio>
#include <ctime>
#include <utility>

#include "api/Utilities/TEQOLog.h"
#include "nolm/base/text.h"
#include "platform/system.h"

std::string TEQOFormat(std::string_view format, std::initializer_list<platform::Value> values) {
  using namespace nolm::base::detail;
  std::string out;
  for (const platform::Value& value : values) {
    const Directive directive = NextDirective(&format, &out);
    // There are more values than places, so the rest of them is left out.
    if (!directive.kind) break;
    std::string text = value.ToText();
    // Numbers are written anew according to the letter of their place, and a bool becomes 1 or 0;
    // other values keep their ToText form.
    if (const auto* number = value.If<std::int64_t>()) text = Item(directive.kind, *number);
    if (const auto* number = value.If<double>()) text = Item(directive.kind, *number);
    if (const auto* flag = value.If<bool>()) text = *flag ? '1' : '0';
    AppendPadded(&out, directive, text);
  }
  // Takes over the text behind the last place that was filled, such as " users" in "%d users".
  while (NextDirective(&format, &out).kind) {
  }
  return out;
}

TEQOLoggerManager& TEQOLoggerManager::sharedInstance() {
  static auto& manager = *new TEQOLoggerManager;
  return manager;
}

void TEQOLoggerManager::setDelegate(std::weak_ptr<TEQOLoggerManagerDelegate> delegate) {
  const std::lock_guard lock(mutex_);
  delegate_ = std::move(delegate);
}

void TEQOLoggerManager::log(std::string_view text, std::int64_t level) {
  // Compared again here, as log can also be called without TEQOLog.
  if (level < level_) return;
  std::unique_lock lock(mutex_);
  // The shared pointer keeps the delegate alive during the call. The lock is released first,
  // because a delegate that logs or calls setDelegate would otherwise block on mutex_ itself.
  const auto delegate = delegate_.lock();
  lock.unlock();
  if (!delegate) return;

  const auto now = std::chrono::system_clock::now();
  const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
  // The part below a second: 1700000000042 % 1000 is 42, which is printed as ".042".
  const auto milliseconds =
      std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() % 1000;
  std::tm local{};
  localtime_r(&seconds, &local);
  char stamp[32], fraction[8];
  std::strftime(stamp, sizeof stamp, "%Y-%m-%d %H:%M:%S", &local);
  std::snprintf(fraction, sizeof fraction, ".%03d", static_cast<int>(milliseconds));
  // Texts of users and servers are in it; none of them may pass for a line of its own.
  const std::string line = nolm::base::Concat(stamp, fraction, " [Halvern] ", nolm::base::Printable(text));
  try {
    delegate->onLogMessage(line);
  } catch (...) {  // whoever writes a line has something else to do; one about this would end here too
    platform::SystemLog(line);
  }
}
