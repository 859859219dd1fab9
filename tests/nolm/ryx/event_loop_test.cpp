#include "nolm/ryx/event_loop.h"

#include <gtest/gtest.h>

#include <future>

using namespace nolm::ryx;

namespace {

TEST(EventLoop, RunsAtOnceOnlyOnItsOwnThread) {
  DispatchCenter center("center");
  EventLoop loop("loop", center), sibling("sibling", center);
  EXPECT_FALSE(loop.AddTask([] {})) << "it isn't started";
  loop.Start();
  sibling.Start();
  std::string order;
  std::promise<void> ran;
  loop.AddTask([&] {
    order += 'a';
    loop.AddTask([&] { order += 'b'; });
    sibling.AddTask([&] { order += 'c'; });
    loop.QueueTask([&] {
      order += 'e';
      ran.set_value();
    });
    order += 'd';
  });
  ran.get_future().wait();
  EXPECT_EQ(order, "abcde");
  loop.AddTask([&] { order += 'f'; });
  loop.Shutdown();
  EXPECT_EQ(order, "abcdef") << "it runs what is queued first";
  EXPECT_FALSE(loop.AddTask([] {}));
  loop.Start();
  EXPECT_TRUE(loop.AddTask([] {}));
}

TEST(EventLoop, TimersFireInOrderOrNotAtAll) {
  DispatchCenter center("center");
  EventLoop loop("loop", center);
  loop.Start();
  std::string order;
  std::promise<void> last;
  loop.AddTask([&] {
    loop.AddTimer(100, [&] {  // longer than a busy machine takes for the next line
      order += '2';
      last.set_value();
    });
    loop.AddTimer(0, [&] { order += '1'; });
    const auto removed = loop.AddTimer(5, [&] { order += 'x'; });
    EXPECT_TRUE(loop.RemoveTimer(removed));
    EXPECT_FALSE(loop.RemoveTimer(removed));
  });
  last.get_future().wait();
  loop.AddTimer(30, [&] { order += 'x'; });
  loop.Shutdown();
  EXPECT_EQ(loop.AddTimer(0, [] {}), EventLoop::kInvalidTimerId);
  std::this_thread::sleep_for(std::chrono::milliseconds(40));
  EXPECT_EQ(order, "12");
}

TEST(EventLoop, WhatMustRunRunsOnceWhateverBecomesOfTheLoop) {
  std::atomic<int> ran = 0;
  const auto task = [&] { return Surely([&] { ++ran; }); };
  {
    DispatchCenter center("center");
    EventLoop loop("loop", center);
    loop.AddTask(task());  // refused
    EXPECT_EQ(ran, 1);
    loop.Start();
    loop.AddTask([&] {
      loop.QueueTask(task());  // dropped
      loop.Shutdown();
      loop.Start();
    });
    loop.AddTask(task());           // maybe dropped too
    loop.AddTimer(100000, task());  // dropped with the center
  }
  EXPECT_EQ(ran, 4);
}

TEST(EventLoop, EndsAfterItsThread) {
  auto center = std::make_unique<DispatchCenter>("center");
  EventLoop loop("loop", *center);
  loop.Start();
  center = nullptr;
  EXPECT_FALSE(loop.AddTask([] {}));
  loop.Shutdown();  // doesn't wait for a thread that is gone
}

TEST(EventLoop, ACenterMayGoOnItsOwnThread) {
  auto center = std::make_unique<DispatchCenter>("center");
  EventLoop loop("loop", *center);
  loop.Start();
  std::promise<void> gone;
  loop.AddTask([&] {
    center = nullptr;
    gone.set_value();
  });
  gone.get_future().wait();
}

}  // namespace
