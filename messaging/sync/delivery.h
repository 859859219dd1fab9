// Pushed objects on their way to those who registered for them, and what these say.
#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "messaging/sync/sync_models.h"
#include "messaging/sync/sync_receivers.h"
#include "messaging/sync/sync_store.h"
#include "nolm/base/outcome.h"
#include "nolm/base/task_loop.h"

namespace tessmar::wqx {

/// How pushed objects are served, and how long is waited for what.
struct SyncOptions {
  using Time = std::chrono::milliseconds;

  int package_size = 200;
  int max_retry_count = 3;
  Time retry_interval{10000};
  bool asks_before_discard = false;  // the listeners of the type may want further tries
  Time data_timeout{10000}, toolong2_timeout{60000};
  bool answers_for_silent = false;  // who doesn't answer in time has succeeded
  Time request_timeout{30000};
  Time answer_timeout{20000};  // for handlers of what couldn't be stored
  Time close_timeout{3000};    // for handlers that are just being called
};

/// What the parts of a user's sync share.
struct SyncUser {
  std::shared_ptr<nolm::base::TaskLoop> sync, calls;  // as in `SyncThreads`
  std::shared_ptr<SyncPlusRpc> rpc;
  /// Who has registered. Nothing when the user has left: then nothing counts as taken.
  std::function<std::shared_ptr<const SyncReceivers>()> receivers;
  std::shared_ptr<WQXUtService> usage{};  // may be missing
  SyncOptions options{};
};

using BizTypes = std::set<std::int32_t>;

/// Runs the task on the loop, unless the object is gone by then.
template <class T, class Task>
void PostTo(nolm::base::TaskLoop& loop, std::weak_ptr<T> object, Task task, SyncOptions::Time delay = {}) {
  loop.Post(
      [object = std::move(object), task = std::move(task)] {
        if (const auto alive = object.lock()) task(*alive);
      },
      delay);
}

/// Whether all who got something have taken it.
enum class Refusal {
  kFailed,  // somebody said so
  kSilent,  // somebody has dropped it without a word
};
using Taken = nolm::base::Outcome<Refusal>;

std::vector<WQXSyncData> ToData(const std::vector<SyncDataObject>& objects);

/// Hands objects that aren't stored to the handlers of these business types, each handler once. Objects that
/// nobody wants count as taken.
void DeliverOnce(const std::shared_ptr<const SyncUser>& user, const BizTypes& biz_types,
                 std::vector<WQXSyncData> items, const WQXSyncDataExtend& extend, const Taken& taken);

/// Calls a topic's listeners.
void TellTopic(const std::shared_ptr<const SyncUser>& user, const std::string& topic,
               std::function<void(WQXSyncPlusTopicEventListener& listener)> event);

/// Brings a topic's stored objects to their handlers: for each business type in their order, one package at a
/// time. What was taken leaves the store. On the sync thread.
class SyncPlusBizChannelPool : public std::enable_shared_from_this<SyncPlusBizChannelPool> {
 public:
  SyncPlusBizChannelPool(std::string topic, const BizTypes& biz_types, std::shared_ptr<const SyncUser> user,
                         std::shared_ptr<SyncPlusDatabaseImpl> store);

  /// Something may have come.
  void Wake();
  /// Calls `then` when everything up to this row was taken. Takes the place of what was to be called before.
  void WhenTaken(std::int64_t row, std::function<void()> then);
  /// Begins nothing new.
  void Close() { closed_ = true; }

 private:
  using Package = std::shared_ptr<const std::vector<SyncDataObject>>;
  struct Channel {
    std::int64_t last = 0;      // everything up to this row was taken since the start
    Package package;            // under way, or waiting for its next try
    std::deque<Package> taken;  // and not removed yet: the disk may be full
    int unread = 0;             // so often in a row the store couldn't tell what comes next
  };

  void Next(std::int32_t biz_type, Channel& channel);
  void HandOver(std::int32_t biz_type, int retries);
  void OnAnswer(std::int32_t biz_type, int retries, bool taken);
  void TryAgain(std::int32_t biz_type, int retries);
  void Discard(std::int32_t biz_type);
  void Finish(std::int32_t biz_type);
  void CheckAwaited();
  void NoteDelays(const std::vector<SyncDataObject>& package);

  const std::string topic_;
  const std::shared_ptr<const SyncUser> user_;
  const std::shared_ptr<SyncPlusDatabaseImpl> store_;
  std::map<std::int32_t, Channel> channels_;  // by business type
  std::int64_t awaited_row_ = 0;
  std::function<void()> when_taken_;
  std::vector<std::int64_t> delays_;  // from the push to the handlers, in milliseconds
  bool closed_ = false;
};

}  // namespace tessmar::wqx
