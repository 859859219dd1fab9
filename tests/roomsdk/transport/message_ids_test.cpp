/*
 * Makes ids on four threads at once and puts them through the record that recognises repeats, then
 * checks which ids a full record forgets.
 */
#include "roomsdk/transport/message_ids.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

TEST(MessageIds, AreUniqueOnAllThreads) {
  std::vector<std::vector<std::int64_t>> made(4);
  {
    std::vector<std::jthread> threads;
    for (auto& ids : made)
      threads.emplace_back([&ids] {
        while (ids.size() < 10000)  // more than some milliseconds have
          if (const auto id = snowflake_id::Gen(0xFC05)) ids.push_back(*id);
      });
  }
  // Larger than the 40000 ids, so none is forgotten and a repeat would show.
  idrecord::IDRecord all(50000);
  for (const auto& ids : made)
    for (const std::int64_t id : ids) {
      ASSERT_GT(id, 0);
      // Ten bits above the lowest twelve carry the machine: 0xFC05 & 1023 is 5.
      ASSERT_EQ(id >> 12 & 1023, 5);
      ASSERT_TRUE(all.Insert(id));
    }
}

// The eleventh id finds ten, and a fifth of them, 1 and 2, goes. A record for one id still has to
// make room, though a fifth of one rounds down to 0.
TEST(MessageIds, TheOldestFifthIsForgotten) {
  idrecord::IDRecord record(10);
  for (int id = 1; id <= 11; ++id) EXPECT_TRUE(record.Insert(id));
  for (int id = 3; id <= 11; ++id) EXPECT_FALSE(record.Insert(id)) << id;
  EXPECT_TRUE(record.Insert(2));

  idrecord::IDRecord small(1);
  EXPECT_TRUE(small.Insert(-7));
  EXPECT_FALSE(small.Insert(-7));
  EXPECT_TRUE(small.Insert(7));
  EXPECT_TRUE(small.Insert(-7));
}

}  // namespace
