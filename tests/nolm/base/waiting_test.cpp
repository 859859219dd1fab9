// Coroutines that wait for other threads.
#include "nolm/base/waiting.h"

#include <gtest/gtest.h>

#include <boost/asio/detached.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <string>
#include <thread>
#include <vector>

#include "nolm/base/lookup.h"
#include "tests/nolm/base/finish.h"
#include "tests/support/no_new_threads.h"

namespace nolm::base {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

// Runs coroutines that wait for answers, events and name lookups which come from other threads.
// The coroutines are handed to Finish, except in the test that destroys an io_context under a
// waiting one. Copies of a OneShot or an Event share one state, which is how a thread reaches the
// waiting side. An empty optional or a false tells that a wait ended without an answer or a
// notification.
asio::awaitable<void> AskThreads() {
  for (int i = 0; i < 200; ++i) {
    OneShot<std::string> answer;
    std::vector<std::thread> threads;
    std::atomic<int> wins = 0;
    for (int j = 0; j < 2; ++j) threads.emplace_back([answer, &wins] { wins += answer.Resume("yes"); });
    const std::optional<std::string> got = co_await answer.Wait(1min);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(got, "yes");
    EXPECT_EQ(wins, 1);
  }
}
TEST(OneShot, TheFirstAnswerWins) { Finish(AskThreads()); }

asio::awaitable<void> AskNobody() {
  OneShot<int> dropped;
  std::thread forgetful([copy = dropped] {});
  EXPECT_EQ(co_await dropped.Wait(1min), std::nullopt);
  forgetful.join();

  OneShot<int> silent;
  // This copy could still answer, so the wait ends by its time limit and not because the last
  // possible sender has gone.
  const OneShot<int> kept = silent;
  EXPECT_EQ(co_await silent.Wait(10ms), std::nullopt);
  EXPECT_FALSE(kept.Resume(5));  // too late, and nobody is hurt
}
TEST(OneShot, EveryWaitEnds) { Finish(AskNobody()); }

asio::awaitable<void> Exchange() {
  Event event;
  event.Notify();
  // Two notifications before a wait count as one: the first Wait returns true and the second runs
  // into its limit.
  event.Notify();
  EXPECT_TRUE(co_await event.Wait());
  EXPECT_FALSE(co_await event.Wait(1ms));

  std::thread notifier([event] {
    for (int i = 0; i < 300; ++i) event.Notify();
  });
  EXPECT_TRUE(co_await event.Wait());
  notifier.join();

  using namespace asio::experimental::awaitable_operators;
  Event never;
  // Whether or not one of the 300 notifications is left over, event's wait ends within about a
  // millisecond, so index 1 comes first and the other wait is cancelled.
  const auto first = co_await (never.Wait() || event.Wait(1ms));
  EXPECT_EQ(first.index(), 1);
  never.Notify();  // what waited for it was cancelled
}
TEST(Event, ANotifyBeforeTheWaitIsNotLost) { Finish(Exchange()); }

// Takes the event by value, so the coroutine's frame owns a copy that dies with the io_context.
asio::awaitable<void> WaitFor(Event event) { co_await event.Wait(); }
TEST(Event, ANotifyMeetsAnIoContextThatEnds) {
  for (int i = 0; i < 300; ++i) {
    const Event event;
    std::atomic<bool> ends = false;
    std::thread notifier([&] {
      while (!ends) std::this_thread::yield();
      event.Notify();
    });
    {
      asio::io_context io(1);
      asio::co_spawn(io, WaitFor(event), asio::detached);
      // Runs the coroutine up to its wait and returns. Setting ends right before the io_context
      // dies lets Notify collide with that destruction.
      io.poll();
      ends = true;
    }
    notifier.join();
  }
}

asio::awaitable<void> LookUpNames() {
  const TcpEndpoints literal = co_await LookUp("::1", 443, 1min);
  EXPECT_EQ(literal.at(0).address().to_string(), "::1");
  EXPECT_EQ(literal.at(0).port(), 443);
  const TcpEndpoints local = co_await LookUp("localhost", 80, 1min);
  EXPECT_TRUE(local.at(0).address().is_loopback());
  EXPECT_EQ(local.at(0).port(), 80);
  EXPECT_TRUE((co_await LookUp("no..name", 80, 1min)).empty());
  // While this object lives, even the name found above gives the empty list of a name that doesn't
  // exist.
  const NoNewThreads none;
  EXPECT_TRUE((co_await LookUp("localhost", 80, 1min)).empty());
}
TEST(LookUp, AnswersNamesAndAddresses) { Finish(LookUpNames()); }

}  // namespace
}  // namespace nolm::base
