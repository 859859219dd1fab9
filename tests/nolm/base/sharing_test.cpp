// What threads share: single objects, outcomes, callbacks and listeners.
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <string>
#include <thread>
#include <vector>

#include "nolm/base/callback_slot.h"
#include "nolm/base/outcome.h"
#include "nolm/base/registry.h"
#include "nolm/base/singleton.h"

namespace nolm::base {
namespace {

// Tests the objects through which threads meet: a singleton, an outcome with two callbacks, a slot
// whose callback can be changed while it is called, and a registry of listeners. The tests provoke
// overlaps with latches and spinning threads, or let a callback change the very object that is
// calling it. Much of what they check is lifetime: what a callback uses may die as soon as the
// slot was cleared, and an outcome dropped unanswered still reports a failure.
struct Counted {
  Counted() { ++made; }
  ~Counted() {
    // As a service does whose threads ask for it while it ends: they get the next one.
    if (made == 1) std::thread([] { Singleton<Counted>::GetInstance(); }).join();
  }
  static inline std::atomic<int> made = 0;
};

TEST(Singleton, IsMadeOnceByManyThreads) {
  Counted::made = 0;
  // Holds the 16 threads back until the last has arrived, so that their first calls collide.
  std::latch start(16);
  std::vector<std::thread> threads;
  for (int i = 0; i < 16; ++i)
    threads.emplace_back([&] {
      start.arrive_and_wait();
      EXPECT_EQ(Singleton<Counted>::GetInstance(), Singleton<Counted>::GetInstance());
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Counted::made, 1);
  Singleton<Counted>::Destroy();
  // The first object's destructor had a thread ask for the singleton, which made the second
  // object. That one sees made at 2 and starts no thread, so the next Destroy ends the chain.
  EXPECT_EQ(Counted::made, 2);
  Singleton<Counted>::Destroy();
}

TEST(Outcome, TheFirstOneCountsAndDroppingFails) {
  std::string heard;
  using Text = Outcome<int, std::string>;
  const auto on_success = [&](const std::string& text) { heard += text; };
  const auto on_failure = [&](int error) { heard += std::to_string(error); };
  {
    const Text outcome(on_success, on_failure, -1);
    const Text copy = outcome;
    EXPECT_TRUE(copy.Succeed("ok "));
    // Both calls must return false, as copies share one outcome and the copy has already
    // succeeded.
    EXPECT_FALSE(outcome.Fail(5) || outcome.Succeed("again"));
  }
  { Text(on_success, on_failure, -1).Fail(5); }
  {
    std::vector<std::function<void()>> queue;
    // The queue dies with its task unrun, and the last copy of the outcome reports the -1 it was
    // made with.
    queue.push_back([outcome = Text(on_success, on_failure, -1)] { outcome.Succeed("never"); });
  }
  Text(nullptr, nullptr, -1).Succeed("nobody hears");
  EXPECT_EQ(heard, "ok 5-1");
}

TEST(CallbackSlot, NoEarlierCallbackRunsAfterAChange) {
  CallbackSlot<void()> slot;
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&] {
      while (!done) slot();
    });
  for (int i = 0; i < 300; ++i) {
    auto alive = std::make_unique<std::atomic<int>>(0);
    // A shared_ptr runs its deleter even for a null pointer, so the counter is also touched when
    // the last copy of the callback is destroyed, not just when it is called.
    const std::shared_ptr<void> held(nullptr, [&calls = *alive](void*) { ++calls; });
    slot.Set([&calls = *alive, held] { ++calls; });
    while (i % 10 == 0 && *alive == 0) std::this_thread::yield();
    slot.Clear();  // the sanitizers tell when a call still uses what dies here
  }
  done = true;
  for (std::thread& thread : threads) thread.join();
}

TEST(CallbackSlot, CallbacksMayReplaceEachOther) {
  CallbackSlot<int(int)> slot;
  EXPECT_EQ(slot(5), 0);
  std::latch both(2);
  // The latch opens once both calls are inside the callback. Each then clears the slot, so a Clear
  // that waited for the other call would hang here.
  slot.Set([&](int value) {
    both.arrive_and_wait();
    slot.Clear();
    return value;
  });
  std::thread other([&] { EXPECT_EQ(slot(1), 1); });
  EXPECT_EQ(slot(2), 2);
  other.join();
  EXPECT_FALSE(slot);

  auto owner = std::make_unique<CallbackSlot<void()>>();
  // The callback destroys the slot that is running it.
  owner->Set([&] { owner.reset(); });
  (*owner)();
}

TEST(Registry, ListenersMayLeaveDuringAWalk) {
  Registry<std::string, std::shared_ptr<int>> registry;
  EXPECT_TRUE(registry.Add("a", std::make_shared<int>(1)));
  // A second Add under the same key returns false but replaces the listener, hence the 2 in "a2b3"
  // below.
  EXPECT_FALSE(registry.Add("a", std::make_shared<int>(2)));
  registry.Add("b", std::make_shared<int>(3));
  std::string walked;
  registry.ForEach([&](const std::string& key, const std::shared_ptr<int>& listener) {
    walked += key + std::to_string(*listener);
    EXPECT_TRUE(registry.Remove(key));
    EXPECT_FALSE(registry.Remove(key));
  });
  EXPECT_EQ(walked, "a2b3");
  EXPECT_FALSE(registry.Find("a"));
}

}  // namespace
}  // namespace nolm::base
