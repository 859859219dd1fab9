// Queues with a thread of their own.
#include "platform/queue.h"

#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <optional>

namespace platform {
namespace {

using std::chrono::milliseconds;

// Checks when tasks run and how a queue ends. The first task waits for a promise, so all others
// are posted, and one is cancelled, before any can run. The destructor then runs what is due in
// the order of posting and drops the task that is an hour away.
TEST(SerialQueueTest, RunsWhatIsDueBeforeItEnds) {
  std::string order;  // written on the queue, read after its end
  std::promise<void> posted;
  {
    SerialQueue queue("a name that is longer than the kernel takes");
    queue.Post([&] { posted.get_future().wait(); });
    queue.Post([&] { order += "late"; }, std::chrono::hours(1));
    const auto cancelled = queue.Post([&] { order += "cancelled"; });
    queue.Post([&] { order += queue.IsCurrent() ? "a" : "?"; });
    queue.Post([&] { order += "b"; });
    EXPECT_TRUE(queue.Cancel(cancelled));
    EXPECT_FALSE(queue.Cancel(cancelled));
    EXPECT_FALSE(queue.IsCurrent());
    posted.set_value();
  }
  EXPECT_EQ(order, "ab");
}

TEST(SerialQueueTest, MayDieOnItsOwnThread) {
  auto queue = std::make_optional<SerialQueue>("own");
  auto gone = std::make_shared<std::promise<void>>();
  auto waits = gone->get_future();
  // The promise is held by the task too, which goes on after the queue object is gone.
  queue->Post([&queue, gone] {
    // A thread can't join itself, so this end must not wait for the thread.
    queue.reset();
    gone->set_value();
  });
  waits.wait();
}

TEST(SerialQueueTest, TheMainQueueIsThereAtOnce) {
  auto ran = std::make_shared<std::promise<bool>>();
  auto waits = ran->get_future();
  MainQueue().Post([ran] { ran->set_value(MainQueue().IsCurrent()); }, milliseconds(1));
  EXPECT_TRUE(waits.get());
}

}  // namespace
}  // namespace platform
