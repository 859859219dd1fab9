// The lines of the room and messaging layers.
#include "messaging/loop/log_message.h"

#include <gtest/gtest.h>

#include <vector>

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

}  // namespace
}  // namespace zunaloop
