// What the device tells, and who hears of changes.
#include "platform/network.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <memory>
#include <stdexcept>
#include <thread>

#include "platform/queue.h"
#include "platform/system.h"

namespace platform {
namespace {

using std::chrono::milliseconds;

// Plays the network, the environment and the log's receiver, and checks what the platform makes of
// them. Reachability looks at the network source again and again on its own and calls back on a
// change, so these tests change the source and wait for the callback. System information and log
// lines are asked for or written directly. Sources and receivers are set for the whole process,
// and the first test takes its source back because it refers to local variables.
TEST(ReachabilityTest, ReportsEachChangeOnce) {
  std::atomic kind = NetworkKind::kWifi;
  std::atomic<const char*> wifi = "home";
  SetNetworkSource([&] { return Network{.kind = kind, .wifi_name = wifi.load()}; });
  std::atomic<int> reports = 0, last = -1;
  {
    Reachability monitor(
        [&](Reachability::Status status) {
          // The status is stored before the count, so whoever sees the new count also reads the
          // status that belongs to it.
          last = status;
          ++reports;
        },
        milliseconds(1));
    const auto change = [&](NetworkKind next, int expected) {
      // Counted before the change, as the report may come right after it.
      const int before = reports;
      kind = next;
      while (reports == before) std::this_thread::yield();
      EXPECT_EQ(last, expected);
    };
    change(NetworkKind::kNone, 0);
    change(NetworkKind::kMobile, 1);
    change(NetworkKind::kOther, 2);
    kind = NetworkKind::kWifi;  // neither is worth a report
    std::this_thread::sleep_for(milliseconds(20));
    EXPECT_EQ(reports, 3);
    // A pause of this length brings a report although the status is still 2.
    MainQueue().Post(
        [] { std::this_thread::sleep_for(milliseconds(2100)); });  // as if the process was frozen
    while (reports == 3) std::this_thread::yield();
    EXPECT_EQ(last, 2);
    // Another network of the same kind also counts as a change.
    wifi = "school";
    while (reports == 4) std::this_thread::yield();
    EXPECT_EQ(last, 2);
  }
  SetNetworkSource(nullptr);
}

TEST(ReachabilityTest, MayEndInItsOwnReport) {
  static std::atomic<NetworkKind> kind;  // a last look may come after the end
  kind = NetworkKind::kWifi;
  SetNetworkSource([] { return Network{.kind = kind}; });
  auto gone = std::make_shared<std::promise<void>>();
  auto waits = gone->get_future();
  std::unique_ptr<Reachability> monitor;
  monitor = std::make_unique<Reachability>(
      [&monitor, gone](Reachability::Status) {
        const auto done = gone;                         // this function dies with the monitor
        std::this_thread::sleep_for(milliseconds(10));  // the next look is due by now
        monitor.reset();
        done->set_value();
      },
      milliseconds(1));
  // Changed only now, when the pointer is assigned, so the report finds a monitor to reset.
  kind = NetworkKind::kNone;
  waits.wait();
}

TEST(SystemInfoTest, ReadsTheEnvironment) {
  setenv("XDG_DATA_HOME", "/data", 1);
  // Emptied so that it doesn't come before LC_ALL, from which "de_DE.UTF-8" becomes "de-DE".
  setenv("LANGUAGE", "", 1);
  setenv("LC_ALL", "de_DE.UTF-8", 1);
  setenv("TZ", ":Europe/Berlin", 1);
  auto info = CurrentSystemInfo();
  EXPECT_EQ(info.documents_folder, "/data/platform_test");
  EXPECT_EQ(info.languages, std::vector<std::string>{"de-DE"});
  EXPECT_EQ(info.time_zone, "Europe/Berlin");
  EXPECT_FALSE(info.os_version.empty());

  SetSystemInfoSource([] {
    // Starts from what the environment says and replaces only the name.
    auto info = ReadSystemInfo();
    info.app_name = "Host";
    return info;
  });
  EXPECT_EQ(CurrentSystemInfo().app_name, "Host");
  setenv("LC_ALL", "C", 1);
  EXPECT_FALSE(CurrentSystemInfo().languages.empty());
}

TEST(SystemLogTest, GoesToTheHost) {
  std::string heard;
  SetSystemLog([&](std::string_view line) {
    heard += line;
    throw std::runtime_error("disk full");  // which is nothing to whoever writes a line
  });
  // The receiver's exception must not come out here, or the test would fail.
  SystemLog("a line");
  SetSystemLog(nullptr);
  SystemLog("to the terminal");
  EXPECT_EQ(heard, "a line");
}

}  // namespace
}  // namespace platform
