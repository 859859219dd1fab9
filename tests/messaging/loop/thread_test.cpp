// Threads, pools and their ends.
#include "messaging/loop/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <set>

#include "messaging/loop/event.h"

namespace zunaloop {
namespace {

using namespace std::chrono_literals;

TEST(Thread, RunsWhatIsDueBeforeItsEnd) {
  std::string order;
  char name[16];
  {
    Thread thread("xoj.sync.dispatch.worker");
    const auto runner = thread.GetTaskRunner();
    runner->Post([&] {
      pthread_getname_np(pthread_self(), name, sizeof name);
      EXPECT_EQ(GetCurrentTaskRunner(), runner);
      RunNowOrPostTask(*runner, [&] { order += "a"; });
      order += "b";
    });
    RunNowOrPostTask(*runner, [&] { order += "c"; });
    runner->Post([&] { order += "late"; }, 1h);
  }
  EXPECT_EQ(order, "abc");
  EXPECT_STREQ(name, "xoj.sync.dispat");
  EXPECT_FALSE(GetCurrentTaskRunner());
}

TEST(Thread, MayBeDestroyedByItsOwnTask) {
  AutoResetWaitableEvent ended;
  auto thread = std::make_shared<Thread>("short");
  const auto runner = thread->GetTaskRunner();
  std::weak_ptr<int> left;
  {
    auto alive = std::make_shared<int>();
    left = alive;
    runner->Post([alive] {}, 1h);
  }
  runner->Post([&, thread = std::move(thread)]() mutable {
    thread.reset();
    runner->Post([&] { ended.Signal(); });  // the end stands before it in the queue
  });
  EXPECT_TRUE(ended.WaitWithTimeout(50ms));
  while (!left.expired()) std::this_thread::yield();
}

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
  AutoResetWaitableEvent ended;
  auto pool = std::make_shared<ConcurrentMessageLoop>(2);
  const auto runner = pool->GetTaskRunner();
  runner->PostTask([&, pool = std::move(pool)](std::size_t) mutable {
    pool.reset();
    ended.Signal();
  });
  ended.Wait();
}

}  // namespace
}  // namespace zunaloop
