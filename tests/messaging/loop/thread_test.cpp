// The worker pool and its end.
#include "messaging/loop/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <stdexcept>

#include "tests/support/no_new_threads.h"

namespace zunaloop {
namespace {

TEST(ConcurrentMessageLoop, WorkersTakeTheirOwnTasksAndRunAllBeforeTheEnd) {
  std::atomic<int> ran = 0;
  std::shared_ptr<ConcurrentTaskRunner> runner;
  {
    ConcurrentMessageLoop pool(3);
    runner = pool.GetTaskRunner();
    for (std::size_t i = 0; i < 300; ++i)
      runner->PostTask(
          [&, i](std::size_t worker) {
            EXPECT_TRUE(pool.CurrentlyOnWorkerThread());
            EXPECT_TRUE(i % 4 == 3 ? worker < 3 : worker == i % 4) << i;
            ++ran;
          },
          i % 4);
  }
  EXPECT_EQ(ran, 300);
  runner->PostTask([&](std::size_t worker) { ran = worker == ConcurrentTaskRunner::kAnyWorker; });
  EXPECT_EQ(ran, 1);
}

TEST(ConcurrentMessageLoop, MayBeDestroyedByItsOwnTask) {
  std::latch ended(1);
  auto pool = std::make_shared<ConcurrentMessageLoop>(2);
  const auto runner = pool->GetTaskRunner();
  runner->PostTask([&, pool = std::move(pool)](std::size_t) mutable {
    pool.reset();
    ended.count_down();
  });
  ended.wait();
}

TEST(ConcurrentMessageLoop, OutlivesWhatTasksThrowAndASystemWithoutThreads) {
  std::atomic<int> ran = 0;
  {
    ConcurrentMessageLoop pool(1);
    pool.GetTaskRunner()->PostTask([](std::size_t) { throw std::runtime_error("a task"); });
    pool.GetTaskRunner()->PostTask([&](std::size_t) { ++ran; });
  }
  EXPECT_EQ(ran, 1);
  const NoNewThreads refused;
  ConcurrentMessageLoop pool(3);
  pool.GetTaskRunner()->PostTask([&](std::size_t) { ++ran; }, 2);
  EXPECT_EQ(ran, 2);
}

}  // namespace
}  // namespace zunaloop
