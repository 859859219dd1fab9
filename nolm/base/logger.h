// Named loggers of the long link. A statement below the level costs a comparison and formats nothing.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "nolm/base/text.h"

namespace nolm::base {

enum class LogLevel : int { ALL, TRACE, DEBUG, INFO, NOTICE, WARN, ERROR, FATAL, OFF };

/// A cheap copy of a configured logger with a mark of its own. Without a factory it admits nothing.
///   logger_.Info("[net] tcp.conn=", id, ", create");
class Logger {
 public:
  /// Takes whole lines as the pattern formats them. Called on the thread that logs, by several at once.
  using Appender = std::function<void(int level, std::int64_t time_ms, const char* text, std::size_t length)>;

  /// What all copies of one configured logger share.
  struct Core {
    LogLevel level = LogLevel::OFF;
    std::string pattern;
    Appender appender;
  };

  Logger() = default;
  explicit Logger(std::shared_ptr<const Core> core) : core_(std::move(core)) {}

  Logger& set_unique_mark(std::string mark) {
    mark_ = std::move(mark);
    return *this;
  }

  bool Admits(LogLevel level) const { return core_ && level >= core_->level; }

  // Each line is the mark, "| " and the texts.
  template <class... Args>
  void Trace(At first, const Args&... rest) const {
    Log(LogLevel::TRACE, first, rest...);
  }
  template <class... Args>
  void Debug(At first, const Args&... rest) const {
    Log(LogLevel::DEBUG, first, rest...);
  }
  template <class... Args>
  void Info(At first, const Args&... rest) const {
    Log(LogLevel::INFO, first, rest...);
  }
  template <class... Args>
  void Warn(At first, const Args&... rest) const {
    Log(LogLevel::WARN, first, rest...);
  }
  template <class... Args>
  void Error(At first, const Args&... rest) const {
    Log(LogLevel::ERROR, first, rest...);
  }
  /// Writes a line like the others; the process goes on.
  template <class... Args>
  void Fatal(At first, const Args&... rest) const {
    Log(LogLevel::FATAL, first, rest...);
  }

  template <class... Args>
  void Log(LogLevel level, At first, const Args&... rest) const {
    if (Admits(level)) Emit(level, first, Concat(mark_, "| ", first.text, rest...));
  }

 private:
  void Emit(LogLevel level, const At& place, const std::string& text) const;

  std::shared_ptr<const Core> core_;
  std::string mark_;
};

/// Texts by name; setting a name again replaces its text. From any thread.
class Properties {
 public:
  void Set(const std::string& name, std::string value);
  std::string Get(const std::string& name) const;  // empty when there is none
  std::map<std::string, std::string> All() const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::string> values_;
};

/// Where loggers come from. Replacing the factory affects the loggers taken afterwards.
class LoggerFactory {
 public:
  virtual ~LoggerFactory() = default;
  virtual Logger Get(const std::string& name) const = 0;

  /// The logger configured under `name`, else the one called "root"; without a factory one that admits
  /// nothing.
  static Logger GetLogger(const std::string& name);
  static void SetInstance(std::shared_ptr<const LoggerFactory> factory);
  static std::shared_ptr<const LoggerFactory> GetInstance();
};

/// Loggers configured with "log4nolm." properties: "log4nolm.logger.NAME" = "LEVEL, APPENDER" and
/// "log4nolm.appender.APPENDER.layout.ConversionPattern". A pattern knows %D{…} (strftime's, and %Q for
/// milliseconds), %p level, %m text, %b file, %L line, %t thread and %n; "%-5p" pads. Set it up before it
/// becomes the instance.
class NolmLoggerFactory : public LoggerFactory {
 public:
  void AddCustomAppender(const std::string& name, Logger::Appender appender);
  void Init(const Properties& properties);
  Logger Get(const std::string& name) const override;

 private:
  std::map<std::string, Logger::Appender> appenders_;
  std::map<std::string, std::shared_ptr<const Logger::Core>> loggers_;
};

}  // namespace nolm::base
