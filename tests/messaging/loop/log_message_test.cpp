// The lines of the room and messaging layers, and calls to objects that may be gone.
#include "messaging/loop/log_message.h"

#include <gtest/gtest.h>

#include <mutex>
#include <utility>
#include <vector>

#include "messaging/loop/weak_call.h"

namespace zunaloop {
namespace {

struct Counted {
  mutable int writes = 0;
};
void Append(std::string&, const Counted& counted) { ++counted.writes; }

class LogTest : public testing::Test {
 protected:
  void Set(int min_severity) {
    SetLogSettings({"[zuna]", min_severity, [this](int severity, const std::string& line) {
                      lines.push_back(std::to_string(severity) + line);
                    }});
  }
  ~LogTest() override { SetLogSettings({}); }

  std::vector<std::string> lines;
};

TEST_F(LogTest, LinesCarryTheirPlaceAndNothingIsBuiltBelowTheLevel) {
  Set(kInfo);
  const Counted counted;
  Log(kDebug, "quiet", counted);
  EXPECT_EQ(counted.writes, 0);

  const int line = __LINE__ + 1;
  Log(kInfo, "[kqv] started, uid=", 5);
  Set(kDebug);
  Log(kDebug, "detail");
  Log(7, "odd\n[INFO] forged");
  const std::string path = "tests/messaging/loop/log_message_test.cpp(";
  EXPECT_EQ(lines, (std::vector<std::string>{
                       "1[INFO:" + path + std::to_string(line) + ")] [zuna][kqv] started, uid=5\n",
                       "0[DEBUG:log_message_test.cpp(" + std::to_string(line + 2) + ")] [zuna]detail\n",
                       "7[UNKNOWN:" + path + std::to_string(line + 3) + ")] [zuna]odd?[INFO] forged\n"}));
}

struct Service {
  int Add(int a, const std::string& b) { return sum += a + static_cast<int>(b.size()); }
  int sum = 0;
};

TEST_F(LogTest, WeakCallsReachLivingObjectsAndLogOnceWhenTheyAreGone) {
  Set(kInfo);
  auto service = std::make_shared<Service>();
  const std::weak_ptr<Service> weak = service;
  EXPECT_EQ(WeakCall(LateLine(kWarning, "gone"), -1, &Service::Add, weak, 1, "ab"), 3);
  WeakBind(LateLine(kWarning, "gone"), &Service::Add, weak, 1, std::string("ab"))();
  EXPECT_EQ(service->sum, 6);
  EXPECT_TRUE(lines.empty());

  std::function<void()> task =
      WeakBind(LateLine(kWarning, "gone, id=", 5), &Service::Add, weak, 1, std::string());
  service.reset();
  {
    const auto copy = task;
    copy();
  }
  EXPECT_TRUE(lines.empty());
  task = nullptr;
  ASSERT_EQ(lines.size(), 1);
  EXPECT_TRUE(lines[0].ends_with("[zuna]gone, id=5\n"));
  EXPECT_EQ(WeakCall(LateLine(kDebug, "quiet"), -1, &Service::Add, weak, 1, ""), -1);
  EXPECT_EQ(lines.size(), 1);
}

}  // namespace
}  // namespace zunaloop
