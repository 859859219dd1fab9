/*
 * Runs SmartHeartbeat against simulated networks, without any connection. Join swaps the
 * process-wide network source, and Beat then plays the link: it takes an interval and reports
 * success if the network would have kept the connection that long. What was learned goes through
 * an INI file in a temporary folder, so a second SmartHeartbeat on the same file stands for a
 * restart. The INI reader and writer are also checked on their own.
 */
#include "nolm/pellum/smart_heartbeat.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "nolm/base/file.h"
#include "platform/network.h"
#include "tests/support/temp_folder.h"

namespace pellum::link {
namespace {

using platform::NetworkKind;
using Millis = SmartHeartbeat::Millis;

class SmartHeartbeatTest : public testing::Test {
 protected:
  // The source is global, so without this reset the last Join would still answer in later tests.
  ~SmartHeartbeatTest() override { platform::SetNetworkSource(nullptr); }

  static void Join(const std::string& wifi) {
    platform::SetNetworkSource(
        [wifi] { return platform::Network{.kind = NetworkKind::kWifi, .wifi_name = wifi}; });
  }

  /// Heartbeats on a network that keeps connections for so long. Returns the interval that is used in the
  /// end.
  static Millis Beat(SmartHeartbeat& heartbeat, Millis network_limit, int times = 200) {
    // An active client gets 170,000 even where 870,000 was learned, so the result of the search
    // shows only while this is false.
    heartbeat.is_active = false;
    heartbeat.OnLongLinkEstablished();
    for (; times > 0; --times) {
      const Millis interval = heartbeat.GetNextHeartbeatInterval();
      heartbeat.NotifyHeartbeatResult(interval, interval <= network_limit);
    }
    return heartbeat.GetNextHeartbeatInterval();
  }

  // Must stay above file_, whose path is built from it.
  const TempFolder temp_;
  const std::filesystem::path file_ = temp_.path + "/Heartbeat.ini";
};

TEST_F(SmartHeartbeatTest, FindsTheLongestIntervalOfEachNetwork) {
  SmartHeartbeat heartbeat(file_);
  Join("home = [my] net\n");
  const Millis home = Beat(heartbeat, Millis(400'000));
  EXPECT_LE(home, Millis(400'000));
  EXPECT_GE(home, Millis(300'000));
  Join("office");
  EXPECT_EQ(Beat(heartbeat, Millis(1'000'000)), Millis(870'000));

  heartbeat.is_active = true;
  EXPECT_EQ(heartbeat.GetNextHeartbeatInterval(), Millis(170'000));
  heartbeat.is_foreground = true;
  EXPECT_EQ(heartbeat.GetNextHeartbeatInterval(), Millis(20'000));

  SmartHeartbeat restarted(file_);
  std::string actions;
  restarted.report_callback = [&](SmartHeartbeat::Action action, const auto&) {
    actions += std::to_string(static_cast<int>(action));
  };
  Join("home = [my] net\n");
  // Three beats are enough here because the value comes from the file. The network is found again
  // although its name holds a line break, brackets and an equals sign.
  EXPECT_EQ(Beat(restarted, Millis(400'000), 3), home);
  EXPECT_EQ(Beat(restarted, Millis(170'000), 20), Millis(170'000));  // the network has become worse
  EXPECT_EQ(actions, "22210") << "three failures, and it looks anew";
  // No interval fits into a limit of 0, so each of these beats fails.
  Beat(restarted, Millis(0), 12);
  EXPECT_EQ(actions, "2221033");

  struct stat status {};
  ASSERT_EQ(stat(file_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(SmartHeartbeatTest, KeepsTheLatestNetworks) {
  SmartHeartbeat heartbeat(file_);
  for (int i = 0; i < 30; ++i) {
    Join(std::to_string(i));
    heartbeat.OnLongLinkEstablished();
  }
  EXPECT_EQ(ParseIni(*nolm::base::ReadFile(file_)).size(), 20u);
}

TEST_F(SmartHeartbeatTest, LearnsNothingWithoutAFile) {
  SmartHeartbeat heartbeat;
  Join("home");
  // All 200 beats succeed, yet the interval stays at 170,000 instead of climbing to 870,000 as it
  // does with a file.
  EXPECT_EQ(Beat(heartbeat, Millis(1'000'000)), Millis(170'000));
}

TEST(IniTest, ReadsWhatItWrites) {
  // The value would break the format if written as it is: its second line reads like the header of
  // a section.
  const IniSections sections{{"a", {{"key", std::string(10'000, '=') + "\n[b]\n% +"}, {"other", "1"}}},
                             {"c", {{"k", "v"}}}};
  EXPECT_EQ(ParseIni(DumpIni(sections)), sections);
  // Just z survives, %41 being the byte 0x41, "A". Dropped are keys outside a valid section, names
  // with a slash, an unclosed header, a line without "=", an empty key, a cut escape and an empty
  // value.
  EXPECT_EQ(ParseIni("x=1\n// [no]\n[a/b]\nx=1\n[a\nx=1\n[a]\nx\n=1\nx/=1\nx=%2\ny=\nz=%41"),
            (IniSections{{"a", {{"z", "A"}}}}));
}

}  // namespace
}  // namespace pellum::link
