/*
 * Brings the log lines of two libraries to the one handler the host has set. Install stores level
 * and handler as a Sink and then points both libraries at Deliver, which looks up the current Sink
 * for each line. Both public SetLogHandler functions end in Install.
 */
#include "messaging/engine/wqx_log.h"

#include <atomic>
#include <cstdio>
#include <functional>
#include <iterator>
#include <mutex>
#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/logger.h"
#include "nolm/ryx/ryx_manager.h"

namespace {

using nolm::base::LoggerFactory;
using tessmar::wqx::WQXLogLevel;

// Never changed once it is in the slot but replaced whole, so a line can't meet the new level with
// the old handler.
struct Sink {
  int level;
  std::function<void(int level, const std::string& text)> handler;
};

// Loggers and lines on their way outlive a change of the handler, so each line asks for the one of its
// moment.
struct SinkSlot {
  std::mutex mutex;
  std::shared_ptr<const Sink> sink;
  std::mutex installing;  // both libraries end up with the same level
};
SinkSlot& TheSlot() {
  static SinkSlot& slot = *new SinkSlot;
  return slot;
}

// Anything out of range counts as info. Install relies on this for its index into kNames, whose
// five entries suppose levels from 0 to 4.
int KnownLevel(int level) {
  const bool known =
      level >= static_cast<int>(WQXLogLevel::debug) && level <= static_cast<int>(WQXLogLevel::fatal);
  return known ? level : static_cast<int>(WQXLogLevel::info);
}

void Deliver(int level, const std::string& text) {
  std::shared_ptr<const Sink> sink;
  {
    std::lock_guard lock(TheSlot().mutex);
    // Copied under the lock and called without it, so the handler may log or set another handler
    // without blocking itself.
    sink = TheSlot().sink;
  }
  if (!sink->handler || level < sink->level) return;
  try {
    sink->handler(level, text);
  } catch (...) {  // logging that would come back here
    static std::atomic<bool> told = false;
    // Goes to stderr, once per process; later exceptions are swallowed silently.
    if (!told.exchange(true)) std::fputs("[wqx]the log handler threw\n", stderr);
  }
}

void DeliverFromLongLink(int level, std::int64_t, const char* text, std::size_t length) {
  constexpr int kLevels[] = {0, 0, 0, 1, 1, 2, 3, 4};  // from ALL to FATAL
  const bool known = level >= 0 && level < std::ssize(kLevels);
  // Level 5 becomes 2 and 7 becomes 4; an unknown one counts as 1. The length is passed along, so
  // the text needs no closing zero.
  Deliver(known ? kLevels[level] : 1, "[zunanolm]" + std::string(text, length));
}

std::shared_ptr<const LoggerFactory> MakeFactory(const std::string& level) {
  nolm::base::Properties& properties = *GetRyxManager()->GetSingletonProperties();
  for (const char* name : {"nolm.ryx", "default", "root"})
    properties.Set(std::string("log4nolm.logger.") + name, level + ", CustomAppender");
  properties.Set("log4nolm.appender.CustomAppender", "CustomAppender");
  properties.Set("log4nolm.appender.CustomAppender.layout", "PatternLayout");
  properties.Set("log4nolm.appender.CustomAppender.layout.ConversionPattern",
                 "%D{%Y-%m-%d %X,%Q} %-5p %m [%b:%L] [tid=%t]%n");
  auto factory = std::make_shared<nolm::base::NolmLoggerFactory>();
  factory->AddCustomAppender("CustomAppender", DeliverFromLongLink);
  factory->Init(properties);
  return factory;
}

void Install(int level, std::function<void(int level, const std::string& text)> handler) {
  constexpr const char* kNames[] = {"DEBUG", "INFO", "WARN", "ERROR", "FATAL"};
  level = KnownLevel(level);
  auto sink = std::make_shared<const Sink>(Sink{level, std::move(handler)});
  std::lock_guard installing(TheSlot().installing);
  {
    std::lock_guard lock(TheSlot().mutex);
    // The old sink is now in the local, which was declared before the lock on installing and so
    // dies after it. A handler's destructor may therefore log or call SetLogHandler.
    TheSlot().sink.swap(sink);
  }
  // The sink is already in place here, since either library may send a line as soon as it knows
  // the way.
  zunaloop::SetLogSettings(
      {"[zuna]", level, [](int severity, const std::string& line) { Deliver(KnownLevel(severity), line); }});
  LoggerFactory::SetInstance(MakeFactory(kNames[level]));
}

}  // namespace

void tessmar::wqx::SetLogHandler(WQXLogLevel level, std::shared_ptr<WQXLogHandler> handler) {
  // Without a handler lines are dropped, but both libraries still take the level.
  if (!handler) return Install(static_cast<int>(level), nullptr);
  Install(static_cast<int>(level), [handler = std::move(handler)](int level, const std::string& text) {
    handler->OnLog(static_cast<WQXLogLevel>(level), text);
  });
}

void SetLogHandler(int level, void (*handler)(int level, const char* text)) {
  if (!handler) return Install(level, nullptr);
  // The text is valid only during the call; a handler that keeps it must copy it.
  Install(level, [handler](int level, const std::string& text) { handler(level, text.c_str()); });
}
