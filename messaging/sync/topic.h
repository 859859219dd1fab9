// A topic whose pushes are kept until somebody has taken them: in their order, without a gap.
#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "messaging/sync/delivery.h"
#include "messaging/sync/sync_models.h"
#include "nolm/base/file.h"
#include "nolm/base/registry.h"

namespace tessmar::wqx {

/// How far a user has got, by topic. A registration reads it from its own thread.
using SyncPoints = nolm::base::Registry<std::string, nolmidl::SyncInfoModel>;

/// Answers a push when its objects and the topic's new point are on the disk. One behind a pause goes there
/// at once; what comes shortly after it goes together, unless the user catches up. Up to a hundred pushes
/// wait for their turn. Further ones are left unanswered, and the service is asked for what was in them once
/// the hundred are done. On the sync thread.
class SyncPlusTopicChannel : public std::enable_shared_from_this<SyncPlusTopicChannel> {
 public:
  static constexpr std::size_t kMostWaiting = 100;

  /// What it shares with the user's other topics.
  struct Parts {
    std::shared_ptr<const SyncUser> user;
    std::shared_ptr<SyncPlusDatabaseImpl> store;
    std::shared_ptr<const nolm::base::Folder> folder;  // of the points' files
    std::shared_ptr<SyncPoints> points;
  };
  /// `in_file` is what the point's file holds, or empty when there is none.
  SyncPlusTopicChannel(std::string topic, BizTypes biz_types, std::string in_file, Parts parts);

  void Run() { pool_->Wake(); }  // the user is there: what waits in the store is delivered
  void Push(SyncPush push);
  /// Takes nothing more. What it returns is ready when no handler owes an answer. Answers count for as long
  /// as the channel is there.
  std::future<void> Close();
  /// Leaves on the disk what is to be known next time. Behind the answers; the last call.
  void End();

 private:
  using Point = nolmidl::SyncInfoModel;
  using Package = nolmidl::SyncPushPackageModel;
  using Clock = nolm::base::TaskLoop::Clock;
  /// What goes to the disk together.
  struct Round {
    std::vector<SyncDataObject> objects;
    std::optional<Point> next;
    std::vector<std::function<void(int status)>> answers;
  };

  Clock::duration Rest() const;  // until the next round may begin
  void PostNext();
  void Next();
  void Work();
  bool Join(Round& round, const SyncPush& push);
  void Finish();

  std::vector<SyncDataObject> MakeObjects(const Package& package, bool offline) const;
  /// Keeps the objects and moves on, if there is a next point.
  void Take(std::vector<SyncDataObject> objects, const std::optional<Point>& next,
            std::function<void(bool taken)> then);
  bool Put(std::vector<SyncDataObject>& objects, const std::optional<Point>& next);
  void Move(const Point& next);
  void OnTaken(const SyncPlusBizChannelPool::Package& package);
  /// Brings the disk up to date. What it refuses is tried again with each push, and after a while.
  void Settle();
  void Forget();
  void Save();
  void SettleLater();

  void Pull(bool offline);  // asks for what is missing, page by page
  void AdoptState();
  Point UpToWaiting(Point next) const;
  bool PutTooLong(const SyncReceivers& receivers, const Point& next);
  /// As if the service had told the user once more to ask.
  void AskLater(nolmidl::SyncExtraTypeModel::Type type);
  void Acknowledge();
  template <class M>
  SyncPlusRpc::Outcome<M> Ask(std::function<void(const M* answer)> then);

  void Follow(const SyncPush& push);
  void BeginSync();
  void EndSync();

  const std::string topic_;
  const BizTypes biz_types_;
  const Parts parts_;
  const std::shared_ptr<const SyncUser> user_ = parts_.user;
  const std::shared_ptr<SyncPlusBizChannelPool> pool_;
  std::string in_file_;  // the point that the file holds
  Point point_;
  std::optional<Point> unstored_;  // the point behind the last push that couldn't be stored
  bool moved_ = false;             // since the file was written
  std::deque<SyncPlusBizChannelPool::Package> taken_;  // and still in the store
  bool settles_later_ = false;                         // a timer does, since the disk has refused something
  std::deque<SyncPush> waiting_;
  bool missed_ = false;      // what was pushed is still to be asked for
  int missing_ = 0;          // the `SyncExtraTypeModel::Type` of a question that is still to be answered
  bool asks_later_ = false;  // a timer puts it again
  int retries_ = 0;          // so often, since the last push
  Clock::time_point spares_until_;  // a service that has just failed, however many pushes a busy room has
  bool busy_ = false, closed_ = false;
  Clock::time_point rests_until_;

  // A sync, as the topic's listeners hear of it. It is over when everything is taken that came up to its end.
  enum { kQuiet, kSyncing, kEnding } sync_ = kQuiet;
  bool too_long2_ = false;  // too much was missed in it, or in one that ends together with it
  bool first_push_ = true;
  bool last_push_ = false;  // the one that is worked on ends a sync
};

}  // namespace tessmar::wqx
