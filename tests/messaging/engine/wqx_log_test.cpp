// One handler for all logs.
#include "messaging/engine/wqx_log.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include "messaging/loop/log_message.h"
#include "nolm/base/logger.h"
#include "nolm/ryx/ryx_manager.h"

namespace tessmar::wqx {
namespace {

using nolm::base::LoggerFactory;

std::vector<std::string> lines;  // the level and the text of each
void Keep(int level, const char* text) { lines.push_back(std::to_string(level) + text); }

struct Handler : WQXLogHandler {
  void OnLog(WQXLogLevel level, const std::string& text) override {
    Keep(static_cast<int>(level), text.c_str());
  }
};

// Both libraries at every level; gives the levels that came through, the long link's after "|".
std::string Heard() {
  lines.clear();
  for (int severity = 0; severity < 5; ++severity) zunaloop::Log(severity, "room");
  const auto logger = LoggerFactory::GetLogger("nolm.ryx");
  for (int level = 1; level < 8; ++level) logger.Log(static_cast<nolm::base::LogLevel>(level), "link");
  std::string levels;
  bool link = false;
  for (const std::string& line : lines) {
    if (!link && line.substr(1).starts_with("[zunanolm]")) {
      levels += '|';
      link = true;
    }
    levels += line[0];
  }
  return levels;
}

TEST(WqxLog, BothLibrariesReachTheHandlerFromTheLevelOn) {
  const std::pair<int, std::string> cases[] = {{0, "01234|011234"}, {1, "1234|11234"}, {2, "234|234"},
                                               {4, "4|4"},          {7, "1234|11234"}, {-1, "1234|11234"}};
  for (const auto& [level, heard] : cases) {
    ::SetLogHandler(level, Keep);
    EXPECT_EQ(Heard(), heard) << level;
  }
  EXPECT_EQ(GetRyxManager()->GetSingletonProperties()->Get("log4nolm.logger.root"), "INFO, CustomAppender");
  EXPECT_NE(lines[0].find(")] [zuna]room\n"), std::string::npos) << lines[0];
  EXPECT_NE(lines.back().find(" FATAL | link [wqx_log_test.cpp:"), std::string::npos) << lines.back();

  const auto early = LoggerFactory::GetLogger("nolm.ryx");
  SetLogHandler(WQXLogLevel::error, std::make_shared<Handler>());
  EXPECT_EQ(Heard(), "34|34");
  lines.clear();
  early.Info("a logger that was taken before keeps to the level too");
  EXPECT_TRUE(lines.empty());
  early.Error("heard");
  EXPECT_EQ(lines.size(), 1);

  struct Thrower : WQXLogHandler {
    void OnLog(WQXLogLevel, const std::string&) override { throw std::runtime_error("not our fault"); }
  };
  SetLogHandler(WQXLogLevel::debug, std::make_shared<Thrower>());
  EXPECT_NO_THROW(Heard());

  SetLogHandler(WQXLogLevel::debug, nullptr);
  EXPECT_EQ(Heard(), "");
  ::SetLogHandler(1, nullptr);
  EXPECT_EQ(Heard(), "");
}

TEST(WqxLog, TheHandlerIsReplacedWhileOthersLog) {
  struct Count : WQXLogHandler {
    void OnLog(WQXLogLevel, const std::string&) override { ++heard; }
    std::atomic<int> heard = 0;
  };
  SetLogHandler(WQXLogLevel::info, std::make_shared<Count>());
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&, logger = LoggerFactory::GetLogger("nolm.ryx")] {
      while (!done) {
        logger.Info("link");
        zunaloop::Log(zunaloop::kInfo, "room");
      }
    });
  for (int i = 0; i < 200; ++i) {
    const auto count = std::make_shared<Count>();
    SetLogHandler(WQXLogLevel::info, count);
    while (i % 50 == 0 && count->heard == 0) std::this_thread::yield();
  }
  done = true;
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace tessmar::wqx
