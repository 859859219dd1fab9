/*
 * Builds loggers from properties, and turns an admitted statement into one formatted line for an
 * appender. `Init` makes a core of level, pattern and appender for each logger entry, and `Get`
 * hands out loggers that share these cores. The factory in use sits in one slot for the process,
 * behind a mutex. `Emit` formats on the thread that logs and takes no lock of its own, so a core
 * must stay unchanged once it is handed out. Appenders have to be added before `Init`, which
 * passes over entries that name an unknown one.
 */
#include "nolm/base/logger.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ctime>

namespace nolm::base {
namespace {

// The order is that of `LogLevel`: `Emit` uses the level as an index, and `Init` casts an index
// back to a level. "WARN" is at 5, as `LogLevel::WARN` is.
constexpr std::string_view kNames[] = {"ALL",  "TRACE", "DEBUG", "INFO", "NOTICE",
                                       "WARN", "ERROR", "FATAL", "OFF"};

struct FactorySlot {
  std::mutex mutex;
  std::shared_ptr<const LoggerFactory> factory;
};
FactorySlot& TheFactory() {
  // Never deleted, so a thread that still logs while the process exits finds a live mutex.
  static FactorySlot& slot = *new FactorySlot;
  return slot;
}

// Without a slash, npos + 1 wraps to 0 and the whole path stays.
std::string_view BaseName(std::string_view path) { return path.substr(path.find_last_of('/') + 1); }

// "%Q" is the milliseconds; the rest is strftime's.
std::string FormatTime(std::string format, std::int64_t time_ms) {
  // The added 1000 keeps leading zeros: 7 ms gives "1007", then "007".
  const std::string ms = std::to_string(1000 + time_ms % 1000).substr(1);
  // Has to come before strftime, which doesn't know %Q.
  for (std::size_t at; (at = format.find("%Q")) != format.npos;) format.replace(at, 2, ms);
  const std::time_t seconds = time_ms / 1000;
  std::tm local{};
  localtime_r(&seconds, &local);
  char text[128];
  // When the result doesn't fit into the buffer, strftime returns 0 and the time is empty, not
  // cut.
  return {text, std::strftime(text, sizeof text, format.c_str(), &local)};
}

// Borrows its texts and its place, so it must not outlive the statement that it describes.
struct Line {
  std::string_view level;
  std::int64_t time_ms;
  const At& place;
  std::string_view text;
};

// "%-5p" and its like pad to a width, on the right when there is a minus.
std::string Format(std::string_view pattern, const Line& line) {
  std::string out;
  while (!pattern.empty()) {
    const std::size_t plain = std::min(pattern.find('%'), pattern.size());
    out += pattern.substr(0, plain);
    pattern.remove_prefix(plain);
    // Also drops a lone "%" at the end of the pattern.
    if (pattern.size() < 2) break;
    pattern.remove_prefix(1);
    const bool left = pattern.starts_with('-');
    if (left) pattern.remove_prefix(1);
    const std::size_t digits = std::min(pattern.find_first_not_of("0123456789"), pattern.size());
    // No digits give 0, which pads nothing.
    const auto width = static_cast<std::size_t>(ToInt(pattern.substr(0, digits)));
    pattern.remove_prefix(digits);
    if (pattern.empty()) break;
    const char kind = pattern.front();
    pattern.remove_prefix(1);

    std::string item;
    switch (kind) {
      case 'D': {
        std::string format = "%Y-%m-%d %X,%Q";
        if (const std::size_t end = pattern.find('}'); pattern.starts_with('{') && end != pattern.npos) {
          format = pattern.substr(1, end - 1);
          pattern.remove_prefix(end + 1);
        }
        item = FormatTime(std::move(format), line.time_ms);
        break;
      }
      case 'p':
        item = line.level;
        break;
      case 'm':
        item = Printable(line.text);  // a peer's text is in it, which mustn't pass for lines of its own
        break;
      case 'b':
        item = BaseName(line.place.file);
        break;
      case 'L':
        item = std::to_string(line.place.line);
        break;
      case 't':
        item = std::to_string(gettid());
        break;
      case 'n':
        item = "\n";
        break;
      default:
        // An unknown letter stands for itself, so "%%" writes "%".
        item = kind;
        break;
    }
    // Pads but never cuts: "%-5p" makes "INFO " of INFO, and a longer item stays whole.
    if (item.size() < width) item.insert(left ? item.size() : 0, width - item.size(), ' ');
    out += item;
  }
  return out;
}

}  // namespace

// Needs a core with an appender: `Log` asks `Admits` first, and `Init` makes no core with an empty
// appender.
void Logger::Emit(LogLevel level, const At& place, const std::string& text) const {
  using namespace std::chrono;
  // Read once, so that the text and the appender's argument show the same moment.
  const std::int64_t now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  const std::string line = Format(core_->pattern, {kNames[static_cast<int>(level)], now, place, text});
  // The text dies when this call returns; an appender that writes later has to copy it.
  core_->appender(static_cast<int>(level), now, line.c_str(), line.size());
}

void Properties::Set(const std::string& name, std::string value) {
  std::lock_guard lock(mutex_);
  values_[name] = std::move(value);
}

std::string Properties::Get(const std::string& name) const {
  std::lock_guard lock(mutex_);
  const auto found = values_.find(name);
  return found == values_.end() ? "" : found->second;
}

std::map<std::string, std::string> Properties::All() const {
  std::lock_guard lock(mutex_);
  return values_;
}

Logger LoggerFactory::GetLogger(const std::string& name) {
  // This copy keeps the factory alive during `Get`, even if another thread replaces it meanwhile.
  const auto factory = GetInstance();
  return factory ? factory->Get(name) : Logger();
}

void LoggerFactory::SetInstance(std::shared_ptr<const LoggerFactory> factory) {
  std::lock_guard lock(TheFactory().mutex);
  TheFactory().factory.swap(factory);  // the one before may die after the lock is gone
}

std::shared_ptr<const LoggerFactory> LoggerFactory::GetInstance() {
  std::lock_guard lock(TheFactory().mutex);
  return TheFactory().factory;
}

void NolmLoggerFactory::AddCustomAppender(const std::string& name, Logger::Appender appender) {
  appenders_[name] = std::move(appender);
}

void NolmLoggerFactory::Init(const Properties& properties) {
  constexpr std::string_view kPrefix = "log4nolm.logger.";
  // Walks a copy, so `Get` below can take the properties' mutex again without a deadlock.
  for (const auto& [name, value] : properties.All()) {
    if (!name.starts_with(kPrefix)) continue;
    const std::size_t comma = value.find(',');
    if (comma == value.npos) continue;
    // "INFO, console" names the level "INFO" and the appender "console"; blanks around both are
    // ignored.
    const auto appender = appenders_.find(std::string(Trim(std::string_view(value).substr(comma + 1))));
    if (appender == appenders_.end() || !appender->second) continue;

    auto core = std::make_shared<Logger::Core>();
    const auto level =
        std::find(std::begin(kNames), std::end(kNames), Trim(std::string_view(value).substr(0, comma)));
    // Names match in capitals only, and anything else means INFO: "debug" gives INFO, not DEBUG.
    core->level = level == std::end(kNames) ? LogLevel::INFO : static_cast<LogLevel>(level - kNames);
    core->pattern = properties.Get("log4nolm.appender." + appender->first + ".layout.ConversionPattern");
    core->appender = appender->second;
    // Replaces the entry, not the core, so loggers taken earlier keep their old settings.
    loggers_[name.substr(kPrefix.size())] = std::move(core);
  }
}

// Reads the map without a lock, so `Init` must not run at the same time.
Logger NolmLoggerFactory::Get(const std::string& name) const {
  auto found = loggers_.find(name);
  if (found == loggers_.end()) found = loggers_.find("root");
  return found == loggers_.end() ? Logger() : Logger(found->second);
}

}  // namespace nolm::base
