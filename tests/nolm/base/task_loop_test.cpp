// The order, cancellation and end of tasks, and what becomes of one that throws.
#include "nolm/base/task_loop.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <future>
#include <latch>
#include <memory>
#include <stdexcept>
#include <string>

namespace nolm::base {
namespace {

using namespace std::chrono_literals;

// Posts tasks to loops and work threads and checks when they run, when they are dropped and on
// which thread. Latches and promises hold a loop's thread or wait for it, so that most orders
// don't hang on the machine's speed. Post returns an id for Cancel, or 0 when the loop doesn't
// take the task. Leaving a WorkThread's scope is also a way to wait for its due tasks, and some
// tests read their results right after it.
TEST(TaskLoop, RunsWhatIsDueFirstThenWhatWasPostedFirst) {
  std::string order;
  const auto add = [&](char c) { return [&order, c] { order += c; }; };
  std::promise<void> last;
  WorkThread thread("a name that is longer than the kernel takes");
  std::latch posted(1);
  // Keeps the thread busy until the other tasks are queued, so the queue and not the moment of
  // posting decides their order.
  thread->Post([&] { posted.wait(); });
  thread->Post(add('d'), 500ms);  // far enough behind the others for a machine that stands still meanwhile
  thread->Post(add('a'));
  thread->Post(add('b'));
  thread->Post(add('c'), 5ms);
  const auto cancelled = thread->Post(add('x'));
  EXPECT_TRUE(thread->Cancel(cancelled));
  EXPECT_FALSE(thread->Cancel(cancelled));
  thread->Post([&] { last.set_value(); }, 500ms);
  // Added to the present time this delay would overflow, and a due time in the past would put 'y'
  // in front of the rest.
  thread->Post(add('y'), TaskLoop::Clock::duration::max());
  posted.count_down();
  last.get_future().wait();
  EXPECT_EQ(order, "abcd");
}

TEST(TaskLoop, TheEndTakesWhatIsDueAndDropsTheRestOnItsThread) {
  auto loop = std::make_shared<TaskLoop>("loop");
  std::thread::id ran_on, dropped_on;
  auto watch = std::shared_ptr<int>(new int, [&](int* p) {
    dropped_on = std::this_thread::get_id();
    EXPECT_EQ(loop->Post([] {}), 0);  // a loop that ends can be asked all the same
    delete p;
  });
  int ran = 0;
  // The task holds the last reference to watch, so the deleter runs exactly when and where the
  // loop drops the task.
  loop->Post([watch = std::move(watch)] { FAIL(); }, 1h);
  for (int i = 0; i < 3; ++i) loop->Post([&] { ++ran, ran_on = std::this_thread::get_id(); });
  loop->End();
  EXPECT_EQ(ran, 3);
  EXPECT_EQ(dropped_on, ran_on);
  EXPECT_EQ(loop->Post([] {}), 0);
}

TEST(TaskLoop, MayBeEndedByItsOwnTask) {
  auto thread = std::make_shared<WorkThread>("short");
  // The loop is kept apart from its WorkThread, since the task destroys the WorkThread and then
  // still posts to the loop.
  const auto loop = thread->loop();
  auto behind_the_end = std::make_shared<std::promise<void>>();
  // A promise that dies without a value makes its future ready with an error, so a ready future
  // shows that the task was destroyed.
  const auto ended = behind_the_end->get_future();
  loop->Post([loop, thread = std::move(thread), behind = std::move(behind_the_end)]() mutable {
    thread.reset();
    loop->Post([behind = std::move(behind)] { FAIL(); });  // the end stands before it in the queue
  });
  EXPECT_EQ(ended.wait_for(10s), std::future_status::ready) << "the task died unrun";
}

TEST(TaskLoop, CancelOwnedWaitsForTheTaskThatRuns) {
  WorkThread loop("loop");
  const int owner = 0;
  for (int i = 0; i < 200; ++i) {
    // Dies at the end of the round, so a task that still ran after CancelOwned returned would
    // write to freed memory.
    auto used = std::make_unique<int>(0);
    std::latch runs(1);
    const auto id = loop->Post(
        [&] {
          runs.count_down();
          ++*used;
          loop->CancelOwned(&owner);  // on the loop's own thread there is nobody to wait for
        },
        {}, &owner);
    loop->Post([&] { ++*used; }, 1ms, &owner);
    // Odd rounds cancel while the task runs or has just run, even rounds may cancel it before it
    // starts.
    if (i % 2) runs.wait();
    loop->CancelOwned(&owner);
    EXPECT_FALSE(loop->Cancel(id));
  }
}

TEST(TaskLoop, ATaskThatThrowsIsLoggedAndFollowedByTheNext) {
  // Static because the hook stays installed after this test and its lambda reaches the text
  // without a capture.
  static std::string log;
  exception_log = [](std::string_view where, std::string_view what) {
    log.append(where).append(": ").append(what).append("\n");
  };
  int ran = 0;
  {
    WorkThread thread("worker");
    thread->Post([] { throw std::runtime_error("boom"); });
    thread->Post([] { throw 5; });
    thread->Post([&] { ++ran; });
  }
  EXPECT_EQ(ran, 1);
  EXPECT_EQ(log, "worker: boom\nworker: something that is no std::exception\n");
}

TEST(TaskLoop, APeerThatHasGoneDoesNotEndTheProcess) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // Writing to a pipe that nobody reads raises SIGPIPE, which by default ends the process. The
  // test expects a plain -1 from write instead.
  close(ends[0]);
  ssize_t written = 0;
  {
    WorkThread thread("worker");
    thread->Post([&] { written = write(ends[1], "x", 1); });
  }
  EXPECT_EQ(written, -1);
  close(ends[1]);
}

TEST(TaskLoop, WithoutAThreadFromTheSystemTasksDieAndTheProcessGoesOn) {
  pthread_attr_t usual, huge;
  // The default attributes hold for the whole process, so the usual ones are kept to be put back
  // before the last Post.
  pthread_getattr_default_np(&usual);
  pthread_attr_init(&huge);
  ASSERT_EQ(pthread_attr_setstacksize(&huge, std::size_t(1) << 47), 0);  // more than there can be
  ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
  WorkThread loop("loop");
  EXPECT_EQ(loop->Post([] { FAIL(); }), 0);
  ASSERT_EQ(pthread_setattr_default_np(&usual), 0);
  EXPECT_NE(loop->Post([] {}), 0) << "the next task tries again";
}

}  // namespace
}  // namespace nolm::base
