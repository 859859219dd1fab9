// What goes by the clock: backoff, heartbeats, the server's time.
#include <gtest/gtest.h>

#include "nolm/base/file.h"
#include "nolm/ryx/connection_manager.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/setting.h"
#include "tests/support/temp_folder.h"

using namespace nolm::ryx;

namespace {

std::int64_t wall = 0, steady = 0;  // milliseconds

struct ClockTest : testing::Test {
  ClockTest() {
    DateTime::SetSource([] { return DateTime::Reading{wall * 1'000'000, steady * 1'000'000}; });
  }
  ~ClockTest() override { DateTime::SetSource(nullptr); }
};

TEST_F(ClockTest, EveryAttemptWaitsHalfASecondLonger) {
  ConnectBackoffStrategy backoff;
  const std::pair<int, bool> attempts[] = {{0, true},     {0, true},    {499, false},  {500, true},
                                           {1499, false}, {1500, true}, {2999, false}, {3000, true}};
  for (const auto& [at, allowed] : attempts) EXPECT_EQ(backoff.Get(1, at), allowed) << at;
  EXPECT_TRUE(backoff.Get(2, 3000)) << "each connection has its own";
  backoff.ClearWithConnectId(1);
  EXPECT_TRUE(backoff.Get(1, 3000) && backoff.Get(1, 3000));

  std::int64_t now = 3000;
  for (int i = 0; i < 200; ++i) backoff.Get(1, now += 60000);
  EXPECT_FALSE(backoff.Get(1, now + 59999));
  EXPECT_TRUE(backoff.Get(1, now + 60000));
}

TEST_F(ClockTest, APingIsDueAfterAnIntervalOfSilence) {
  struct Case {
    std::int64_t interval, silence, delay;
    bool due;
  };
  steady = 100000;
  for (const Case& c : {Case{42000, 10000, 32000, false}, Case{42000, 42000, 42000, true},
                        Case{42000, -1, 42000, true}, Case{0, 50000, -1, false}}) {
    bool due;
    EXPECT_EQ(CalculateIntervalOfHeartbeat(c.interval, steady - c.silence, &due), c.delay);
    EXPECT_EQ(due, c.due) << c.silence;
  }
}

TEST_F(ClockTest, TheServersTimeOutlivesTheProcess) {
  const TempFolder temp;
  const std::string& root = temp.path;
  Setting::Update([&](Setting& setting) { setting.root_path = root; });
  wall = 1'000'000;
  steady = 50;
  ASSERT_TRUE(nolm::base::ReplaceFile(root + "/runtime_cache.json",
                                      R"({"local_timestamp":995000,"rt_cost":200,"service_time":7000})"));
  RunTimeCenter center;
  EXPECT_EQ(center.service_time(), 12000);
  steady += 10;
  wall += 99999;  // somebody set the clock
  EXPECT_EQ(center.service_time(), 12010);

  const std::tuple<std::int64_t, int, int> samples[] = {
      {20000, 1500, 12010}, {30000, 900, 30450}, {0, 1, 30450}, {INT64_MAX, 9, 30450}};
  for (const auto& [time, cost, estimate] : samples) {
    center.set_service_time(time, cost);
    EXPECT_EQ(center.service_time(), estimate);
  }
  EXPECT_EQ(RunTimeCenter().service_time(), 30450);

  for (const auto& [time, saved] : {std::pair(31449, 30450), {29451, 30450}, {31450, 31450}}) {
    center.set_service_time(time, 0);
    EXPECT_EQ(center.service_time(), time);
    EXPECT_EQ(RunTimeCenter().service_time(), saved) << "what moves by less than a second isn't written";
  }

  for (const char* damaged :
       {R"({"service_time":7000})",
        R"({"local_timestamp":-9223372036854775807,"rt_cost":1,"service_time":9223372036854775807})"}) {
    ASSERT_TRUE(nolm::base::ReplaceFile(root + "/runtime_cache.json", damaged));
    EXPECT_EQ(RunTimeCenter().service_time(), wall);
  }
}

}  // namespace
