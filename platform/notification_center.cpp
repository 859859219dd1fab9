/*
 * Keeps one list of named observers for the process and calls those whose name equals the posted
 * one.
 */
#include "platform/notification_center.h"

#include <atomic>
#include <utility>

#include "nolm/base/guarded.h"
#include "nolm/base/registry.h"

namespace platform {
namespace {

struct Entry {
  std::string name;
  NotificationCenter::Observer observer;
};

auto& Observers() {
  // Never destroyed, so posts and removals still find it while the process exits.
  static auto* const observers = new nolm::base::Registry<std::uint64_t, Entry>;
  return *observers;
}

}  // namespace

std::uint64_t NotificationCenter::AddObserver(std::string name, Observer observer) {
  static std::atomic<std::uint64_t> last_id;
  // Counted atomically, so threads that add at the same time get different ids; the first is 1.
  const std::uint64_t id = ++last_id;
  Observers().Add(id, {std::move(name), std::move(observer)});
  return id;
}

void NotificationCenter::RemoveObserver(std::uint64_t id) { Observers().Remove(id); }

void NotificationCenter::Post(const std::string& name, const Dict& info) {
  Observers().ForEach([&](std::uint64_t, const Entry& entry) {
    if (entry.name == name) nolm::base::Guarded("an observer", [&] { entry.observer(info); });
  });
}

}  // namespace platform
