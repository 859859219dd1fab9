#include "messaging/sync/topic.h"

#include <algorithm>
#include <utility>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_point.h"
#include "nolm/base/crypto.h"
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
bool CatchesUp(const SyncPush& push) {
  return IsTooLong(push) || IsOffline(push) || push.model.package.value.hasMore.value;
}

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
      point_(LoadPoint(topic_, in_file_, *parts_.store)) {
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
  if (IsTooLong(push)) push.answer(200);
  retries_ = 0;
  push.credit = nullptr;  // the topic may wait for an answer that lies behind it
  waiting_.push_back(std::move(push));
  PostNext();  // behind the pushes that are here already, so that they can go together
}

// One write costs as much as that of many pushes, and is over before a popular room sends the next one.
// Whoever catches up waits for nothing.
SyncPlusTopicChannel::Clock::duration SyncPlusTopicChannel::Rest() const {
  if (waiting_.empty()) return spares_until_ - Clock::now();  // then comes what was missed
  const bool hurries =
      missed_ || waiting_.size() >= kMostWaiting || std::any_of(waiting_.begin(), waiting_.end(), CatchesUp);
  return hurries ? Clock::duration::zero() : rests_until_ - Clock::now();
}

void SyncPlusTopicChannel::Next() {
  if (closed_ || busy_ || (waiting_.empty() && !missed_) || Rest() > Clock::duration::zero()) return;
  busy_ = true;
  if (!waiting_.empty()) return Work();
  missed_ = false;
  Pull(false);
}

void SyncPlusTopicChannel::Finish() {
  if (std::exchange(last_push_, false)) EndSync();
  busy_ = false;
  PostNext();
}

void SyncPlusTopicChannel::PostNext() {
  PostTo(
      *user_->sync, weak_from_this(), [](auto& self) { self.Next(); }, Rest());
}

void SyncPlusTopicChannel::Work() {
  Round round;
  while (!waiting_.empty() && Join(round, waiting_.front())) waiting_.pop_front();
  if (round.answers.empty()) {
    const SyncPush push = std::move(waiting_.front());
    waiting_.pop_front();
    if (push.model.extraType.value.type.value == SyncExtraTypeModel::TYPE_TOO_LONG_TWO) return AdoptState();
    if (IsTooLong(push)) return Pull(false);
    Follow(push);
    push.answer(500);
    if (missing_ == 0 || Clock::now() >= spares_until_) return Pull(IsOffline(push));
    missed_ = true;  // one question is for all that comes meanwhile
    return Finish();
  }
  if (waiting_.empty()) rests_until_ = Clock::now() + user_->options.rest;
  Take(std::move(round.objects), round.next, [this, answers = std::move(round.answers)](bool ok) {
    Settle();  // before the answer, so that a point never goes back
    for (const auto& answer : answers) answer(ok ? 200 : 500);
    Finish();
  });
}

// False when something has to be asked for first.
bool SyncPlusTopicChannel::Join(Round& round, const SyncPush& push) {
  if (IsTooLong(push)) return false;
  const Point& point = round.next ? *round.next : point_;
  const Package& package = push.model.package.value;
  const Verdict verdict = Judge(point, package);
  Log(kInfo, "[", topic_, "]sync=> local:pts=", point.pts.value, ",highPts=", point.highPts.value,
      ",seq=", point.seq.value, ",server:startSeq=", package.startSeq.value, ",endSeq=", package.endSeq.value,
      ",pts=", package.pts.value, ",highPts=", package.highPts.value, ",hasMore=", package.hasMore.value,
      ",count=", package.data.value.size(), ",verdict=", verdict);
  if (verdict == Verdict::kGap || verdict == Verdict::kAhead) return false;
  Follow(push);
  if (verdict == Verdict::kTake || verdict == Verdict::kDeliver)
    for (SyncDataObject& object : MakeObjects(package, IsOffline(push)))
      round.objects.push_back(std::move(object));
  if (verdict == Verdict::kTake || verdict == Verdict::kTouch) round.next = After(point, package);
  round.answers.push_back(push.answer);
  return true;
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
  if (parts_.store->Put(topic_, objects, next ? SyncStep{in_file_, Packed(*next)} : SyncStep())) return true;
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
    if (!page) {
      AskLater(SyncExtraTypeModel::TYPE_TOO_LONG);
      spares_until_ = Clock::now() + user_->options.retry_interval / 10;
    }
    if (!page || !Continues(point_, *page)) return Acknowledge();
    const auto go_on = [this, offline, more = page->hasMore.value](bool taken) {
      if (!taken) {
        AskLater(SyncExtraTypeModel::TYPE_TOO_LONG);
        return Acknowledge();
      }
      missing_ = 0;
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
// However many pushes have asked in vain, there is one question for all of them; others, who miss the same,
// put theirs at other moments.
void SyncPlusTopicChannel::AskLater(SyncExtraTypeModel::Type type) {
  missing_ = asks_later_ ? std::max<int>(missing_, type) : type;
  if (asks_later_ || retries_ >= user_->options.max_question_retries) return;
  asks_later_ = true;
  ++retries_;
  const auto interval = user_->options.retry_interval.count();
  PostTo(
      *user_->sync, weak_from_this(),
      [](auto& self) {
        self.asks_later_ = false;
        if (self.missing_ == 0) return;  // he has got it meanwhile
        self.waiting_.push_back({{{}, SyncExtraTypeModel{self.missing_}, {}}, nullptr});
        self.Next();
      },
      SyncOptions::Time(interval / 2 + nolm::base::RandomInt(0, interval + 1)));
}

void SyncPlusTopicChannel::Acknowledge() {
  Settle();
  Log(kInfo, "[sync]ackDiff seq=", point_.seq.value);
  user_->rpc->AckDiff(point_);
  Finish();
}

void SyncPlusTopicChannel::AdoptState() {
  BeginSync();
  too_long2_ = true;
  const auto adopt = [this](const Point* state) {
    const auto receivers = state ? user_->receivers() : nullptr;
    const bool adopted = receivers && PutTooLong(*receivers, UpToWaiting(After(point_, *state)));
    pool_->Wake();
    EndSync();
    if (!adopted) {
      AskLater(SyncExtraTypeModel::TYPE_TOO_LONG_TWO);
      return Finish();
    }
    missing_ = 0;
    Acknowledge();
  };
  user_->rpc->GetState(point_, Ask<Point>(adopt));
}

// What was pushed while the service was asked is here, and waits for its turn.
SyncPlusTopicChannel::Point SyncPlusTopicChannel::UpToWaiting(Point next) const {
  // A service that has lost its state counts anew.
  const std::int64_t known = next.seq.value < point_.seq.value ? 0 : point_.seq.value;
  for (const SyncPush& push : waiting_) {
    const auto start = push.model.package.value.startSeq.value;
    if (known < start && start <= next.seq.value) next.seq = start - 1;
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

void SyncPlusTopicChannel::EndSync() {
  if (sync_ != kSyncing) return;
  sync_ = kEnding;
  pool_->WhenTaken(parts_.store->LastRow(topic_), [weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self || self->sync_ != kEnding) return;  // the next one has begun, and both end together
    self->sync_ = kQuiet;
    const bool too_long2 = std::exchange(self->too_long2_, false);
    TellTopic(self->user_, self->topic_, [=](auto& listener) { listener.OnEndSyncServer(too_long2); });
  });
}

}  // namespace tessmar::wqx
