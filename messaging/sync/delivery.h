// Pushed objects on their way to those who registered for them, and what these say.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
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
  int max_question_retries = 12;  // for what is missing, since the last push
  Time retry_interval{10000};
  bool asks_before_discard = false;  // the listeners of the type may want further tries
  Time data_timeout{10000}, toolong2_timeout{60000};
  bool answers_for_silent = false;  // who doesn't answer in time has succeeded
  Time request_timeout{30000};
  Time answer_timeout{20000};  // for what couldn't be stored: until its turn, and then for its handlers
  Time close_timeout{3000};    // for handlers that still have to answer
  Time rest{100};              // pushes that come within it go together
};

/// What the parts of a user's sync share.
struct SyncUser {
  std::shared_ptr<nolm::base::TaskLoop> sync, calls;  // as in `SyncThreads`
  std::shared_ptr<SyncPlusRpc> rpc;
  /// Who has registered. Nothing when the user is gone: then nothing counts as taken.
  std::function<std::shared_ptr<const SyncReceivers>()> receivers;
  std::shared_ptr<WQXUtService> usage{};  // may be missing
  SyncOptions options{};
  /// Set when his sync is closed: from then on nobody is called.
  std::shared_ptr<std::atomic<bool>> closed = std::make_shared<std::atomic<bool>>(false);
};

using BizTypes = std::set<std::int32_t>;

/// Runs the task on the loop, unless the object is gone by then.
template <class T, class Task>
void PostTo(nolm::base::TaskLoop& loop, std::weak_ptr<T> object, Task task,
            nolm::base::TaskLoop::Clock::duration delay = {}) {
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

/// Hands objects to the handlers of these business types, each handler once, without any order. Objects that
/// nobody wants count as taken.
void DeliverOnce(const std::shared_ptr<const SyncUser>& user, const BizTypes& biz_types,
                 std::vector<WQXSyncData> items, const WQXSyncDataExtend& extend, const Taken& taken);

/// Calls a topic's listeners.
void TellTopic(const std::shared_ptr<const SyncUser>& user, const std::string& topic,
               std::function<void(WQXSyncPlusTopicEventListener& listener)> event);

/// Brings a topic's objects to their handlers: for each business type in their order, one package at a time.
/// On the sync thread.
class SyncPlusBizChannelPool : public std::enable_shared_from_this<SyncPlusBizChannelPool> {
 public:
  using Package = std::shared_ptr<const std::vector<SyncDataObject>>;

  /// `on_taken` hears of packages that the store needn't keep any longer.
  SyncPlusBizChannelPool(std::string topic, const BizTypes& biz_types, std::shared_ptr<const SyncUser> user,
                         std::shared_ptr<SyncPlusDatabaseImpl> store,
                         std::function<void(const Package& package)> on_taken);

  /// Something may have come into the store.
  void Wake();
  /// Hands over a push that couldn't be stored, each object behind all that is stored of its business type,
  /// and tells once whether everything was taken. When somebody refuses it or is silent for too long, or the
  /// turn of a part doesn't come in time, it wasn't, and what still waits is dropped. One push after the
  /// other.
  void HandOverUnstored(std::vector<SyncDataObject> objects, std::function<void(bool taken)> then);
  /// Calls `then` when everything up to this row was taken. Takes the place of what was to be called before.
  void WhenTaken(std::int64_t row, std::function<void()> then);
  /// Only hands over what is stored, for as long as it is taken. What it returns is ready when nobody owes an
  /// answer.
  std::future<void> Close();
  /// What nobody has taken yet of a push that couldn't be stored.
  std::vector<SyncDataObject> UnstoredRest() const;

 private:
  // One that couldn't be stored. Its parts wait here until the store has nothing more of their business type,
  // and are packages like any other from then on, except that nobody gets them twice.
  struct Push {
    std::map<std::int32_t, Package> waiting;  // by business type
    std::size_t open = 0;                     // so many parts still have to be taken
    std::function<void(bool taken)> then;
    std::atomic<bool> ended = false;  // and answered, though handlers may still be at it
  };
  struct Channel {
    std::int64_t last = 0;       // up to this row the store has nothing that it still needs
    Package package;             // under way, or waiting for its next try
    std::shared_ptr<Push> push;  // that the package is a part of, unless it is stored
    int unread = 0;              // so often in a row the store couldn't tell what comes next
  };
  using Report = std::function<void(bool yes)>;
  using Question = std::function<void(const SyncReceivers& receivers,
                                      const std::vector<SyncDataObject>& package, const Report& report)>;

  void Next(std::int32_t biz_type, Channel& channel);
  bool ReadsAgain(const Channel& channel) const;  // after a while, what the store couldn't read
  void HandOver(std::int32_t biz_type, int retries);
  void OnAnswer(std::int32_t biz_type, int retries, bool taken);
  void TryAgain(std::int32_t biz_type, int retries);
  void Discard(std::int32_t biz_type);
  void Finish(std::int32_t biz_type, bool taken);
  void End(Push& push, bool taken);
  void Ask(std::int32_t biz_type, Question question, Report then);
  void CheckAwaited();
  void NoteDelays(const std::vector<SyncDataObject>& package);

  const std::string topic_;
  const std::shared_ptr<const SyncUser> user_;
  const std::shared_ptr<SyncPlusDatabaseImpl> store_;
  const std::function<void(const Package& package)> on_taken_;
  std::map<std::int32_t, Channel> channels_;               // by business type
  std::shared_ptr<Push> push_ = std::make_shared<Push>();  // the last one that couldn't be stored
  // Every question that is still to be answered holds it, and once this is closed nobody else.
  std::shared_ptr<std::promise<void>> answers_ = std::make_shared<std::promise<void>>();
  const std::weak_ptr<std::promise<void>> open_ = answers_;
  std::int64_t awaited_row_ = 0;
  std::function<void()> when_taken_;
  std::vector<std::int64_t> delays_;  // from the push to the handlers, in milliseconds
};

}  // namespace tessmar::wqx
