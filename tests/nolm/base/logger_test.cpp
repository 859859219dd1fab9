// The loggers of the long link.
#include "nolm/base/logger.h"

#include <gtest/gtest.h>

#include <atomic>
#include <regex>
#include <thread>
#include <vector>

namespace nolm::base {
namespace {

// Sends log lines through factories built from properties, with an appender that hands the
// finished text back to the test. The first test compares a line with its conversion pattern and
// checks the levels; the second replaces the installed factory while eight threads log through it.
// The installed factory is shared by the whole process, so both tests end by setting it to null.
struct Counted {
  mutable int writes = 0;
};
void Append(std::string& out, const Counted& counted) {
  ++counted.writes;
  out += "counted";
}

std::shared_ptr<NolmLoggerFactory> MakeFactory(const std::string& level, Logger::Appender appender) {
  Properties properties;
  properties.Set("log4nolm.logger.nolm.ryx", level + ", CustomAppender");
  properties.Set("log4nolm.logger.root", "ERROR, CustomAppender");
  properties.Set("log4nolm.logger.lost", "DEBUG, Unknown");
  properties.Set("log4nolm.appender.CustomAppender.layout.ConversionPattern",
                 "%D{%Y-%m-%d %X,%Q} %-5p %m [%b:%L] [tid=%t]%n");
  auto factory = std::make_shared<NolmLoggerFactory>();
  factory->AddCustomAppender("CustomAppender", std::move(appender));
  factory->Init(properties);
  return factory;
}

TEST(Logger, WritesLinesInItsPatternFromItsLevelOn) {
  std::string text;
  // No factory is installed yet, so not even FATAL is admitted.
  EXPECT_FALSE(LoggerFactory::GetLogger("nolm.ryx").Admits(LogLevel::FATAL));
  LoggerFactory::SetInstance(MakeFactory(
      "INFO", [&](int, std::int64_t, const char* line, std::size_t size) { text.append(line, size); }));
  Logger logger = LoggerFactory::GetLogger("nolm.ryx");
  logger.set_unique_mark("u1");

  const Counted counted;
  // DEBUG lies below INFO, and the arguments aren't even turned into text: Append would have
  // raised writes to 1.
  logger.Debug("quiet", counted);
  EXPECT_EQ(counted.writes, 0);
  // The line break inside the message comes out as a question mark, so one call stays one line.
  logger.Info("conn=", 5, "\n", counted);
  EXPECT_TRUE(std::regex_match(
      text,
      std::regex(
          R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d,\d{3} INFO  u1\| conn=5\?counted \[logger_test.cpp:\d+\] \[tid=\d+\]\n)")))
      << text;

  text.clear();
  LoggerFactory::GetLogger("some other").Warn("quiet");  // root's level
  EXPECT_EQ(text, "");
  LoggerFactory::SetInstance(nullptr);
}

TEST(Logger, FactoriesAreReplacedWhileOthersLog) {
  std::atomic<int> lines = 0;
  const auto count = [&](int, std::int64_t, const char*, std::size_t) { ++lines; };
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      while (!done) LoggerFactory::GetLogger("nolm.ryx").Info("line");
    });
  // Goes on after 200 replacements until 1000 lines were counted, so the threads have really
  // logged through these factories.
  for (int i = 0; i < 200 || lines < 1000; ++i) LoggerFactory::SetInstance(MakeFactory("INFO", count));
  done = true;
  for (std::thread& thread : threads) thread.join();
  LoggerFactory::SetInstance(nullptr);
}

}  // namespace
}  // namespace nolm::base
