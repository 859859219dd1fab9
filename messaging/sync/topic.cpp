#include "messaging/sync/topic.h"

#include <utility>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_point.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {

using nolmidl::SyncExtraTypeModel;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

namespace {

bool IsTooLong(const SyncPush& push) {
  const std::int32_t type = push.model.extraType.value.type.value;
  return type == SyncExtraTypeModel::TYPE_TOO_LONG || type == SyncExtraTypeModel::TYPE_TOO_LONG_TWO;
}
bool IsOffline(const SyncPush& push) { return push.model.extension.value.offline.value == 1; }

std::string Packed(const nolmidl::SyncInfoModel& point) {
  std::string bytes;
  nolm::idl::Pack(point, &bytes);
  return bytes;
}

// The store knows a newer point than the file when the process was killed between the two.
nolmidl::SyncInfoModel LoadPoint(const std::string& topic, const std::string& in_file,
                                 const SyncPlusDatabaseImpl& store) {
  const std::string behind = store.PointBehind(topic, in_file);
  return ReadPoint(topic, behind.empty() ? in_file : behind);
}

}  // namespace

SyncPlusTopicChannel::SyncPlusTopicChannel(std::string topic, BizTypes biz_types, std::string in_file,
                                           Parts parts)
    : topic_(std::move(topic)),
      biz_types_(std::move(biz_types)),
      parts_(std::move(parts)),
      pool_(std::make_shared<SyncPlusBizChannelPool>(topic_, biz_types_, user_, parts_.store,
                                                     [this](const auto& package) { OnTaken(package); })),
      in_file_(std::move(in_file)),
      point_(LoadPoint(topic_, in_file_, *parts_.store)),
      last_row_(parts_.store->LastOldRow(topic_)) {
  parts_.points->Add(topic_, point_);
}

std::future<void> SyncPlusTopicChannel::Close() {
  closed_ = true;
  waiting_.clear();
  return pool_->Close();
}

void SyncPlusTopicChannel::End() {
  // Of a push that couldn't be stored some may be taken, which would come again with the rest.
  std::vector<SyncDataObject> rest = pool_->UnstoredRest();
  if (unstored_ && !rest.empty() && Put(rest, unstored_)) Move(*unstored_);
  Settle();
}

// ---- One push after the other ----

void SyncPlusTopicChannel::Push(SyncPush push) {
  Log(kInfo, "[sync]startDownSync topic=", topic_);
  if (waiting_.size() >= kMostWaiting) Next();
  if (closed_ || waiting_.size() >= kMostWaiting) {
    missed_ = true;
    return Log(kWarning, "[sync]startDownSync putTaskToQueue failed topic=", topic_);
  }
  if (IsTooLong(push)) {
    push.answer(200);
    failures_ = 0;
  }
  waiting_.push_back(std::move(push));
  PostNext();  // behind the pushes that are here already, so that they can go together
}

void SyncPlusTopicChannel::Next() {
  if (closed_ || busy_ || (waiting_.empty() && !missed_)) return;
  busy_ = true;
  if (waiting_.empty()) {
    missed_ = false;
    return Pull(false);
  }
  const SyncPush push = std::move(waiting_.front());
  waiting_.pop_front();
  Work(push);
}

void SyncPlusTopicChannel::Finish() {
  if (std::exchange(last_push_, false)) EndSync(false);
  busy_ = false;
  PostNext();
}

void SyncPlusTopicChannel::PostNext() {
  PostTo(*user_->sync, weak_from_this(), [](auto& self) { self.Next(); });
}

void SyncPlusTopicChannel::Work(const SyncPush& push) {
  const std::int32_t type = push.model.extraType.value.type.value;
  if (type == SyncExtraTypeModel::TYPE_TOO_LONG) return Pull(false);
  if (type == SyncExtraTypeModel::TYPE_TOO_LONG_TWO) return AdoptState();

  const Package& package = push.model.package.value;
  const Verdict verdict = Judge(point_, package);
  Log(kInfo, "[", topic_, "]sync=> local:pts=", point_.pts.value, ",highPts=", point_.highPts.value,
      ",seq=", point_.seq.value, ",server:startSeq=", package.startSeq.value,
      ",endSeq=", package.endSeq.value, ",pts=", package.pts.value, ",highPts=", package.highPts.value,
      ",hasMore=", package.hasMore.value, ",count=", package.data.value.size(), ",verdict=", verdict);
  Follow(push);
  std::vector<SyncDataObject> objects;
  std::optional<Point> next;
  std::vector<std::function<void(int)>> answers = {push.answer};
  switch (verdict) {
    case Verdict::kGap:
    case Verdict::kAhead:
      push.answer(500);
      return Pull(IsOffline(push));
    case Verdict::kTouch:
      Move(After(point_, package));
      break;
    case Verdict::kDeliver:
      objects = MakeObjects(package, IsOffline(push));
      break;
    case Verdict::kTake:
      next = After(point_, package);
      objects = MakeObjects(package, IsOffline(push));
      // What waits behind it goes along while it fits: the disk takes them all in the time of one.
      for (; !waiting_.empty() && !IsTooLong(waiting_.front()); waiting_.pop_front()) {
        const SyncPush& also = waiting_.front();
        const Package& more = also.model.package.value;
        if (Judge(*next, more) != Verdict::kTake) break;
        Follow(also);
        next = After(*next, more);
        for (SyncDataObject& object : MakeObjects(more, IsOffline(also)))
          objects.push_back(std::move(object));
        answers.push_back(also.answer);
      }
      break;
    case Verdict::kOld:
      break;
  }
  Take(std::move(objects), next, [this, answers](bool ok) {
    Settle();  // before the answer, so that a point never goes back
    for (const auto& answer : answers) answer(ok ? 200 : 500);
    Finish();
  });
}

// ---- Objects and points ----

std::vector<SyncDataObject> SyncPlusTopicChannel::MakeObjects(const Package& package, bool offline) const {
  std::vector<SyncDataObject> objects;
  for (const auto& item : package.data.value) {
    const std::int32_t biz_type = item.bizType.value;
    if (biz_types_.contains(biz_type))
      objects.push_back({.object_id = static_cast<std::int64_t>(IDGenerater::GetUniqueId()),
                         .biz_type = biz_type,
                         .timestamp = TimeUtil::GetTimeStamp(),
                         .data_type = SyncDataObject::kData,
                         .object_type = item.objectType.value,
                         .data = item.data.value,
                         .serve_id = package.serveId.value,
                         .is_offline = offline});
    else
      Log(kWarning, "[sync]nobody serves biz_type=", biz_type, ",topic=", topic_);
  }
  return objects;
}

void SyncPlusTopicChannel::Take(std::vector<SyncDataObject> objects, const std::optional<Point>& next,
                                std::function<void(bool taken)> then) {
  const auto move_on = [this, next, then] {
    if (next) Move(*next);
    pool_->Wake();
    then(true);
  };
  if (Put(objects, next)) return move_on();

  // They can't wait here for their handlers, so the service waits for these.
  unstored_ = next;
  pool_->HandOverUnstored(std::move(objects),
                          [move_on, then](bool taken) { taken ? move_on() : then(false); });
}

bool SyncPlusTopicChannel::Put(std::vector<SyncDataObject>& objects, const std::optional<Point>& next) {
  if (objects.empty()) return true;
  if (parts_.store->Put(topic_, objects, next ? SyncStep{in_file_, Packed(*next)} : SyncStep())) {
    last_row_ = objects.back()._id;
    return true;
  }
  ReportSyncError(user_->usage, SyncError::kNotStored, nolm::base::Concat("topic ack failed:topic=", topic_));
  return false;
}

void SyncPlusTopicChannel::Move(const Point& next) {
  point_ = next;
  moved_ = true;
  parts_.points->Add(topic_, next);
}

// ---- What the disk still has to learn ----

void SyncPlusTopicChannel::OnTaken(const SyncPlusBizChannelPool::Package& package) {
  taken_.push_back(package);
  Forget();
  if (taken_.empty()) return;
  if (taken_.size() == 1)  // a failure that lasts is told once
    ReportSyncError(
        user_->usage, SyncError::kNotRemoved,
        nolm::base::Concat("biz ack failed:topic=", topic_, ",biz_type=", package->front().biz_type));
  SettleLater();
}

void SyncPlusTopicChannel::Settle() {
  Forget();
  Save();
  SettleLater();
}

void SyncPlusTopicChannel::SettleLater() {
  if ((!moved_ && taken_.empty()) || std::exchange(settles_later_, true)) return;
  PostTo(
      *user_->sync, weak_from_this(),
      [](auto& self) {
        self.Settle();  // silently: a failure that lasts is told once
        self.settles_later_ = false;
        self.SettleLater();
      },
      user_->options.retry_interval);
}

void SyncPlusTopicChannel::Forget() {
  while (!taken_.empty() && parts_.store->Remove(topic_, *taken_.front())) taken_.pop_front();
}

// While this fails, the old point stays in the file, and the next process would hear again what this one has
// taken. While page follows page, the store alone knows how far they have come: the disk has enough to do.
void SyncPlusTopicChannel::Save() {
  if (!moved_) return;
  std::string bytes = Packed(point_), error;
  moved_ = !parts_.folder->Replace(topic_, bytes, &error);
  if (!moved_)
    in_file_ = std::move(bytes);
  else if (!settles_later_)
    Log(kError, "[sync]updateSyncInfo failed topic= ", topic_, ",error=", error);
}

// ---- Asking the service ----

template <class M>
SyncPlusRpc::Outcome<M> SyncPlusTopicChannel::Ask(std::function<void(const M* answer)> then) {
  const auto report = [sync = user_->sync, weak = weak_from_this(), then](const std::optional<M>& answer) {
    PostTo(*sync, weak, [then, answer](auto& self) {
      if (!self.closed_) then(answer ? &*answer : nullptr);
    });
  };
  const SyncPlusRpc::Outcome<M> outcome([report](const M& answer) { report(answer); },
                                        [report, topic = topic_](const nolm::base::ErrorResult& error) {
                                          Log(kWarning, "[sync]no answer,topic=", topic,
                                              ",error=", error.ToShortString());
                                          report({});
                                        },
                                        {0, "-3", "timeout"});
  user_->sync->Post([outcome] { outcome.Fail({0, "-3", "timeout"}); }, user_->options.request_timeout);
  return outcome;
}

void SyncPlusTopicChannel::Pull(bool offline) {
  const auto take = [this, offline](const Package* page) {
    if (!page) AskLater(SyncExtraTypeModel::TYPE_TOO_LONG);
    if (!page || !Continues(point_, *page)) return Acknowledge();
    const auto go_on = [this, offline, more = page->hasMore.value](bool taken) {
      if (!taken) {
        AskLater(SyncExtraTypeModel::TYPE_TOO_LONG);
        return Acknowledge();
      }
      failures_ = 0;
      if (more) return Pull(offline);
      // Whoever has come to the end isn't too far behind any more, whatever was pushed on the way there.
      missed_ |= std::erase_if(waiting_, IsTooLong) > 0;
      Acknowledge();
    };
    Take(MakeObjects(*page, offline), After(point_, *page), go_on);
  };
  user_->rpc->GetDiff(point_, Ask<Package>(take));
}

// The service takes for done what it has told the user to ask for, and the next push may be long in coming.
void SyncPlusTopicChannel::AskLater(SyncExtraTypeModel::Type type) {
  if (++failures_ > user_->options.max_retry_count) return;
  PostTo(
      *user_->sync, weak_from_this(),
      [type](auto& self) {
        if (self.failures_ == 0) return;  // he has got it meanwhile, or the service has told him anew
        self.waiting_.push_back({{{}, SyncExtraTypeModel{type}, {}}, nullptr});
        self.Next();
      },
      user_->options.retry_interval);
}

void SyncPlusTopicChannel::Acknowledge() {
  Settle();
  Log(kInfo, "[sync]ackDiff seq=", point_.seq.value);
  user_->rpc->AckDiff(point_);
  Finish();
}

void SyncPlusTopicChannel::AdoptState() {
  BeginSync();
  const auto adopt = [this](const Point* state) {
    const auto receivers = state ? user_->receivers() : nullptr;
    const bool adopted = receivers && PutTooLong(*receivers, UpToWaiting(After(point_, *state)));
    pool_->Wake();
    EndSync(true);
    if (!adopted) {
      AskLater(SyncExtraTypeModel::TYPE_TOO_LONG_TWO);
      return Finish();
    }
    failures_ = 0;
    Acknowledge();
  };
  user_->rpc->GetState(point_, Ask<Point>(adopt));
}

// What was pushed while the service was asked is here, and waits for its turn.
SyncPlusTopicChannel::Point SyncPlusTopicChannel::UpToWaiting(Point next) const {
  for (const SyncPush& push : waiting_) {
    const auto start = push.model.package.value.startSeq.value;
    if (point_.seq.value < start && start <= next.seq.value) next.seq = start - 1;
  }
  return next;
}

// The listeners hear of it behind everything that came before.
bool SyncPlusTopicChannel::PutTooLong(const SyncReceivers& receivers, const Point& next) {
  std::vector<SyncDataObject> events;
  for (const std::int32_t biz_type : biz_types_)
    if (!receivers.BizListeners(biz_type).empty())
      events.push_back({.object_id = static_cast<std::int64_t>(IDGenerater::GetUniqueId()),
                        .biz_type = biz_type,
                        .timestamp = TimeUtil::GetTimeStamp(),
                        .data_type = SyncDataObject::kEvent,
                        .event_type = SyncDataObject::kTooLong2,
                        .min_create_time = point_.createTime.value});
  if (!Put(events, next)) return false;
  Move(next);
  return true;
}

// ---- What the topic's listeners hear ----

void SyncPlusTopicChannel::Follow(const SyncPush& push) {
  const auto& more = push.model.package.value.hasMore;
  if (std::exchange(first_push_, false) || IsOffline(push) || more.value) BeginSync();
  if (more.has) last_push_ = !more.value;
}

void SyncPlusTopicChannel::BeginSync() {
  if (std::exchange(sync_, kSyncing) == kQuiet)
    TellTopic(user_, topic_, [](auto& listener) { listener.OnStartSyncServer(); });
}

void SyncPlusTopicChannel::EndSync(bool is_too_long2) {
  if (sync_ != kSyncing) return;
  sync_ = kEnding;
  pool_->WhenTaken(last_row_, [weak = weak_from_this(), is_too_long2] {
    const auto self = weak.lock();
    if (!self || self->sync_ != kEnding) return;  // the next one has begun, and both end together
    self->sync_ = kQuiet;
    TellTopic(self->user_, self->topic_, [=](auto& listener) { listener.OnEndSyncServer(is_too_long2); });
  });
}

}  // namespace tessmar::wqx
