// What an adaptor's delegate was told, in order.
#pragma once
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/object.h"

class Heard {
 public:
  struct Call {
    std::string name;  // empty when there was none
    platform::List arguments;
  };

  /// An object with these operations, each of which is written down. It may be called until the end.
  std::shared_ptr<platform::Object> Delegate(std::initializer_list<const char*> operations) const {
    std::map<std::string, platform::Function> functions;
    for (const std::string name : operations)
      functions[name] = [state = state_, name](const platform::List& arguments) {
        const std::lock_guard lock(state->mutex);
        state->calls.push_back({name, arguments});
        state->changed.notify_all();
        return platform::Value();
      };
    return platform::MakeObject(std::move(functions));
  }

  /// Waits for the next call of that name, and forgets what came before it.
  Call Next(const std::string& name) {
    std::unique_lock lock(state_->mutex);
    auto& calls = state_->calls;
    const auto found = [&] { return std::ranges::find(calls, name, &Call::name); };
    if (!Wait(lock, [&] { return found() != calls.end(); })) return {};
    const Call call = *found();
    calls.erase(calls.begin(), found() + 1);
    return call;
  }

  /// Waits for all of these, whose order is open, and forgets nothing.
  bool HasAll(std::initializer_list<const char*> names) {
    std::unique_lock lock(state_->mutex);
    return Wait(lock, [&] {
      return std::ranges::all_of(names, [&](const std::string name) {
        return std::ranges::find(state_->calls, name, &Call::name) != state_->calls.end();
      });
    });
  }

  /// The names of the next so many calls.
  std::vector<std::string> Names(std::size_t count) {
    std::unique_lock lock(state_->mutex);
    Wait(lock, [&] { return state_->calls.size() >= count; });
    std::vector<std::string> names;
    for (const Call& call : std::exchange(state_->calls, {})) names.push_back(call.name);
    return names;
  }

  /// Whether nothing comes for a while.
  bool Silent() {
    std::unique_lock lock(state_->mutex);
    state_->calls.clear();
    return !Wait(
        lock, [&] { return !state_->calls.empty(); }, std::chrono::milliseconds(150));
  }

 private:
  struct State {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Call> calls;
  };

  template <class Condition>
  bool Wait(std::unique_lock<std::mutex>& lock, Condition condition,
            std::chrono::milliseconds limit = std::chrono::seconds(30)) {
    return state_->changed.wait_for(lock, limit, condition);
  }

  const std::shared_ptr<State> state_ = std::make_shared<State>();
};
