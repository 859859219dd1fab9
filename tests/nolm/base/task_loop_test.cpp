// The order, cancellation and end of tasks.
#include "nolm/base/task_loop.h"

#include <gtest/gtest.h>

#include <latch>
#include <memory>
#include <string>

namespace nolm::base {
namespace {

using namespace std::chrono_literals;

TEST(TaskLoop, RunsWhatIsDueFirstThenWhatWasPostedFirst) {
  TaskLoop loop;
  std::string order;
  const auto add = [&](char c) { return [&order, c] { order += c; }; };
  loop.Post(add('d'), 20ms);
  loop.Post(add('c'), 5ms);
  loop.Post(add('a'));
  loop.Post(add('b'));
  const auto cancelled = loop.Post(add('x'));
  EXPECT_TRUE(loop.Cancel(cancelled));
  EXPECT_FALSE(loop.Cancel(cancelled));
  loop.Post([&] { loop.Quit(); }, 20ms);
  loop.Post(add('y'), 1h);
  loop.Run();
  EXPECT_EQ(order, "abcd");
}

TEST(TaskLoop, TheEndTakesWhatIsDueAndDropsTheRestOnItsThread) {
  TaskLoop loop;
  std::thread::id dropped_on;
  auto watch = std::shared_ptr<int>(new int, [&](int* p) {
    dropped_on = std::this_thread::get_id();
    EXPECT_EQ(loop.Post([] {}), 0);  // a loop that ends can be asked all the same
    delete p;
  });
  int ran = 0;
  for (int i = 0; i < 3; ++i) loop.Post([&] { ++ran; });
  loop.Post([watch = std::move(watch)] { FAIL(); }, 1h);
  loop.Quit();
  std::thread thread([&] { loop.Run(); });
  const std::thread::id id = thread.get_id();
  thread.join();
  EXPECT_EQ(ran, 3);
  EXPECT_EQ(dropped_on, id);
}

TEST(TaskLoop, CancelOwnedWaitsForTheTaskThatRuns) {
  TaskLoop loop;
  std::thread thread([&] { loop.Run(); });
  const int owner = 0;
  for (int i = 0; i < 200; ++i) {
    auto used = std::make_unique<int>(0);
    std::latch runs(1);
    const auto id = loop.Post(
        [&] {
          runs.count_down();
          ++*used;
          loop.CancelOwned(&owner, true);  // on the loop's own thread there is nobody to wait for
        },
        {}, &owner);
    loop.Post([&] { ++*used; }, 1ms, &owner);
    if (i % 2) runs.wait();
    loop.CancelOwned(&owner, true);
    EXPECT_FALSE(loop.Cancel(id));
  }
  loop.Quit();
  thread.join();
}

}  // namespace
}  // namespace nolm::base
