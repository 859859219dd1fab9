/*
 * Checks timeout arithmetic against tables of worked cases. TaskProfile derives the time for a
 * whole task from its retries, server cost and total limit. FirstPkgTimeout depends on the kind of
 * network, which comes from the process-wide source and not from an argument, and its result is
 * the input of ReadWriteTimeout.
 */
#include "nolm/pellum/task_profile.h"

#include <gtest/gtest.h>

#include "platform/network.h"

namespace pellum::link {
namespace {

using platform::NetworkKind;

TEST(TaskProfileTest, ARequestHasTimeForAllItsTries) {
  // A total of -1 or 0 sets no limit. A positive one can only shorten the time: 1000 replaces
  // 75000, but 90000 leaves 40000 as it is.
  const struct {
    std::int32_t retry_count, server_process_cost, total_timeout;
    std::uint64_t expected;
  } cases[] = {{-1, -1, -1, 40000}, {2, 5000, 0, 75000}, {2, 5000, 1000, 1000}, {-1, -1, 90000, 40000}};
  for (const auto& each : cases) {
    Task task;
    task.retry_count = each.retry_count;
    task.server_process_cost = each.server_process_cost;
    task.total_timeout = each.total_timeout;
    EXPECT_EQ(TaskProfile(task, 4).task_timeout, each.expected);
  }
}

TEST(TaskProfileTest, SlowNetworksHaveMoreTime) {
  const struct {
    NetworkKind kind;
    std::int64_t init, length, count, status;
    std::uint64_t first, all;
  } cases[] = {
      {NetworkKind::kWifi, 0, 12288, 1, 0, 19500, 24833},
      {NetworkKind::kWifi, 0, 122880, 1, 0, 22000, 27333},
      {NetworkKind::kWifi, 0, 12288, 2, 2, 10000, 15333},
      {NetworkKind::kWifi, 50000, 12288, 1, 0, 52500, 57833},
      {NetworkKind::kMobile, 0, 4096, 1, 0, 24000, 40000},
      {NetworkKind::kMobile, 0, 122880, 1, 0, 30000, 46000},
  };
  for (const auto& each : cases) {
    platform::SetNetworkSource([&] { return platform::Network{.kind = each.kind}; });
    const auto first = FirstPkgTimeout(each.init, each.length, each.count, each.status, 0);
    EXPECT_EQ(first, each.first);
    // The second timeout adds a fixed amount to the first: 5333 on Wi-Fi (19500 to 24833) and
    // 16000 on mobile (24000 to 40000).
    EXPECT_EQ(ReadWriteTimeout(static_cast<std::int64_t>(first)), each.all);
  }
  // The source refers to the loop's variable, so it must not outlive the loop.
  platform::SetNetworkSource(nullptr);
}

}  // namespace
}  // namespace pellum::link
