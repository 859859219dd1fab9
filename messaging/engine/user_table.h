// The users of an engine, at most ten at a time.
#pragma once
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "messaging/engine/wqx_types.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/outcome.h"

namespace tessmar::wqx {

/// `User` is what the engine keeps for each. A user stands here from the begin of its creation, and is ready
/// from its end to its release. From any thread; nothing but `counts` is called inside the lock.
///   if (const auto user = users.Create(id, made, make)) {    // else `made` has had its outcome
///     Prepare(user, [=](const WQXError& error) { users.Finish(id, user, error, made); });
///   }
template <class User>
class UserTable {
 public:
  using UserPtr = std::shared_ptr<User>;
  using Made = nolm::base::Outcome<WQXError, UserPtr>;
  using Done = nolm::base::Outcome<WQXError>;

  static constexpr std::size_t kMost = 10;

  /// `tag` begins the lines in the log. Without `counts`, which tells whether a user takes one of the ten
  /// places, everybody does.
  explicit UserTable(std::string tag, std::function<bool(const User& user)> counts = nullptr)
      : tag_(std::move(tag)), counts_(std::move(counts)) {}

  /// Begins a user's creation: gives what `make` has made, which is in the table now. `made` has had its
  /// outcome when there is nothing to be done: a user who is ready is its result, and it fails without a
  /// name, without a free place, and while the user's creation is under way.
  UserPtr Create(const WQXUserId& id, const Made& made, const std::function<UserPtr()>& make) {
    if (id.uid.empty()) return Refuse(made, "uid is empty.");
    zunaloop::Log(zunaloop::kInfo, tag_, "begin create manager, uid=", id.uid, ",domain", id.domain);
    for (UserPtr user;; user = make()) {  // outside the lock, so that all is looked at again behind it
      std::unique_lock lock(mutex_);
      const auto found = users_.find(id);
      const Entry known = found == users_.end() ? Entry() : found->second;
      const bool free = (known.user && Counts(*known.user)) || CountPlaces() < kMost;
      const bool added = user && free && users_.try_emplace(id, Entry{user}).second;
      const std::size_t count = users_.size();
      lock.unlock();
      if (added) {
        zunaloop::Log(zunaloop::kInfo, tag_, "manager count=", count, "uid=", id.uid);
        return user;
      }
      if (known.user) zunaloop::Log(zunaloop::kWarning, tag_, "manager already exist, uid=", id.uid);
      if (known.user && !known.ready) return Refuse(made, "another create is doing.");
      if (!free) return Refuse(made, "manager count must <= 10.");
      if (known.user) return made.Succeed(known.user), nullptr;
    }
  }

  /// Ends it. With an error the user leaves the table, and `made` fails with it, as it does when the user was
  /// released in the meantime. True when the user is ready.
  bool Finish(const WQXUserId& id, const UserPtr& user, const WQXError& error, const Made& made) {
    std::unique_lock lock(mutex_);
    const auto found = users_.find(id);
    const bool there = found != users_.end() && found->second.user == user;
    const bool ready = there && error.code == 0;
    if (ready)
      found->second.ready = true;
    else if (there)
      users_.erase(found);
    lock.unlock();
    if (ready) {
      zunaloop::Log(zunaloop::kInfo, tag_, "manager create success, uid=", id.uid);
      made.Succeed(user);
    } else if (there) {
      zunaloop::Log(zunaloop::kWarning, tag_, "manager init services failed, uid=", id.uid,
                    "error=", error.code, ":", error.developerMessage);
      made.Fail(error);
    } else {
      FailAsMissing(id, made);
    }
    return ready;
  }

  /// Takes a user out, whom the caller ends before it reports success. `done` has failed when there is none.
  UserPtr Release(const WQXUserId& id, const Done& done) {
    std::unique_lock lock(mutex_);
    const auto entry = users_.extract(id);
    lock.unlock();
    if (!entry) FailAsMissing(id, done);
    return entry ? entry.mapped().user : nullptr;
  }
  /// Takes out everybody.
  std::vector<std::pair<WQXUserId, UserPtr>> ReleaseAll() {
    std::unique_lock lock(mutex_);
    const auto users = std::exchange(users_, {});
    lock.unlock();
    return List(users, true);
  }

  /// Also one whose creation is under way.
  UserPtr Find(const WQXUserId& id) const {
    std::lock_guard lock(mutex_);
    const auto found = users_.find(id);
    return found == users_.end() ? nullptr : found->second.user;
  }
  /// Those who are ready.
  std::vector<std::pair<WQXUserId, UserPtr>> Ready() const {
    std::lock_guard lock(mutex_);
    return List(users_, false);
  }

 private:
  struct Entry {
    UserPtr user;
    bool ready = false;
  };
  struct LargerFirst {
    bool operator()(const WQXUserId& a, const WQXUserId& b) const {
      return std::tie(a.uid, a.domain) > std::tie(b.uid, b.domain);
    }
  };
  using Users = std::map<WQXUserId, Entry, LargerFirst>;

  bool Counts(const User& user) const { return !counts_ || counts_(user); }
  std::size_t CountPlaces() const {
    std::size_t places = 0;
    for (const auto& [id, entry] : users_) places += Counts(*entry.user);
    return places;
  }

  static std::vector<std::pair<WQXUserId, UserPtr>> List(const Users& users, bool all) {
    std::vector<std::pair<WQXUserId, UserPtr>> list;
    for (const auto& [id, entry] : users)
      if (all || entry.ready) list.emplace_back(id, entry.user);
    return list;
  }

  UserPtr Refuse(const Made& made, const char* reason) const {
    zunaloop::Log(zunaloop::kError, tag_, " code=", 14, ",reason=", reason);
    made.Fail({.code = 14, .developerMessage = reason});
    return nullptr;
  }
  template <class AnyOutcome>
  void FailAsMissing(const WQXUserId& id, const AnyOutcome& outcome) const {
    zunaloop::Log(zunaloop::kWarning, tag_, "manager not exist.", id.uid);
    outcome.Fail({.code = 16, .developerMessage = "manager not exist."});
  }

  const std::string tag_;
  const std::function<bool(const User&)> counts_;
  mutable std::mutex mutex_;
  Users users_;
};

}  // namespace tessmar::wqx
