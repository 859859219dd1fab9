// Named notifications between parts that don't know each other.
#pragma once
#include <cstdint>
#include <functional>
#include <string>

#include "platform/value.h"

#pragma GCC visibility push(default)
namespace platform {

/// One for the process, from any thread. Observers are called on the thread that posts, in the order in which
/// they were added; one that was just removed may still hear a notification that is under way.
struct NotificationCenter {
  using Observer = std::function<void(const Dict& info)>;

  static std::uint64_t AddObserver(std::string name, Observer observer);  // answers what removes it
  static void RemoveObserver(std::uint64_t id);
  static void Post(const std::string& name, const Dict& info = {});
};

}  // namespace platform
#pragma GCC visibility pop
