/*
 * Hands a user's synchronised data to the receivers registered for it and makes one outcome of
 * their answers. A pool has one channel for each biz type, with at most one package in hand: Next
 * reads it from the store or takes it from the current push, HandOver offers it, OnAnswer retries
 * or finishes, and Finish leads back to Next. Receivers are called through the user's calls;
 * answers, retries and timers come back through the user's sync, where channels are worked on.
 * DeliverOnce and TellTopic use neither pool nor store and don't retry.
 */
#include "messaging/sync/delivery.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <numeric>
#include <optional>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/guarded.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Concat;
using nolm::base::Guarded;
using zunaloop::kError;
using zunaloop::kWarning;
using zunaloop::Log;

constexpr std::string_view kReceiver = "a receiver of pushed data";

// The answer of one who got a part. The answers of all make one outcome: success when all have succeeded,
// else the first failure.
class SyncPlusAckImpl final : public WQXSyncPlusAck {
 public:
  struct All {
    const Taken taken;
    // Receivers that haven't succeeded yet. A failure doesn't count down: with three receivers and
    // one failure it goes 3, 2, 1 and stays there, so success can't follow.
    std::atomic<std::size_t> open;
  };

  SyncPlusAckImpl(std::shared_ptr<All> all, std::string tag) : all_(std::move(all)), tag_(std::move(tag)) {}
  // Dropping the ack is an answer too. When a receiver throws or forgets it, the last reference
  // goes and the part is refused as silent.
  ~SyncPlusAckImpl() override {
    if (!answered_) all_->taken.Fail(Refusal::kSilent);
  }

  void OnSuccess() override {
    // The exchange lets one answer through, even from two threads. Counting a second success would
    // stand in for another receiver's answer.
    if (answered_.exchange(true))
      Log(kError, "[sync]ack not match ", tag_);
    else if (--all_->open == 0)
      all_->taken.Succeed();
  }
  void OnFailed(const std::string& reason) override {
    Log(kWarning, "[sync]ack failed ", tag_, ' ', reason);
    if (!answered_.exchange(true)) all_->taken.Fail(Refusal::kFailed);
  }

  const std::string& tag() const { return tag_; }
  bool answered() const { return answered_; }

 private:
  const std::shared_ptr<All> all_;
  const std::string tag_;
  std::atomic<bool> answered_ = false;
};

// Calls those who have registered, unless the user has left by then.
void Call(const std::shared_ptr<const SyncUser>& user, std::function<void(const SyncReceivers&)> call) {
  // Checked inside the task, because the user may leave between posting and running. The call is
  // then dropped without being run.
  user->calls->Post([user, call = std::move(call)] {
    if (const auto receivers = *user->closed ? nullptr : user->receivers()) call(*receivers);
  });
}

// What one receiver gets.
struct Part {
  std::string tag;
  std::function<void(const std::shared_ptr<WQXSyncPlusAck>& ack)> hand_over;
};

// How long a receiver may be silent, and what is noted then.
struct Patience {
  SyncOptions::Time limit;
  SyncError error;
  std::string text;
};

void Watch(const std::shared_ptr<const SyncUser>& user,
           const std::vector<std::shared_ptr<SyncPlusAckImpl>>& acks, const Patience& patience) {
  // Weak, since a strong reference would keep a dropped ack alive until the limit and delay its
  // refusal.
  const std::vector<std::weak_ptr<SyncPlusAckImpl>> watched(acks.begin(), acks.end());
  PostTo(
      *user->sync, std::weak_ptr(user),
      [watched, patience](const SyncUser& user) {
        for (const auto& weak : watched) {
          const auto ack = weak.lock();
          if (!ack || ack->answered()) continue;
          ReportSyncError(user.usage, patience.error, Concat(patience.text, ",tag=", ack->tag()));
          // The silent receiver counts as having succeeded; if it does answer later, that is
          // logged as a mismatch.
          if (user.options.answers_for_silent) ack->OnSuccess();
        }
      },
      patience.limit);
}

void HandOut(const std::shared_ptr<const SyncUser>& user, const std::vector<Part>& parts, const Taken& taken,
             const std::optional<Patience>& patience = {}) {
  // Nobody to ask counts as taken. Objects without a handler and events other than kTooLong2 end
  // here, so the channel moves on.
  if (parts.empty()) return void(taken.Succeed());
  // All answers are there before the first receiver is called: its answer alone can't be the outcome.
  const auto all = std::make_shared<SyncPlusAckImpl::All>(taken, parts.size());
  std::vector<std::shared_ptr<SyncPlusAckImpl>> acks;
  for (const Part& part : parts) acks.push_back(std::make_shared<SyncPlusAckImpl>(all, part.tag));
  if (patience) Watch(user, acks, *patience);
  // The exchange leaves the receiver with the last strong reference, on which the refusal in the
  // destructor depends. If the user leaves midway, the remaining acks die with this function and
  // refuse.
  for (std::size_t i = 0; i < parts.size() && !*user->closed; ++i)
    Guarded(kReceiver, [&] { parts[i].hand_over(std::exchange(acks[i], nullptr)); });
}

// What a receiver throws here must not cost the others their objects.
template <class Receiver>
std::string TagOf(Receiver& receiver) {
  std::string tag;
  Guarded(kReceiver, [&] { tag = receiver.OnGetTag(); });
  return tag;
}

// Who takes which object type. Whoever was registered later takes it over.
using Handlers = std::map<std::int32_t, SyncReceivers::DataHandler>;
Handlers FindHandlers(const SyncReceivers& receivers, const BizTypes& biz_types) {
  Handlers handlers;
  for (const auto& handler : receivers.DataHandlers(biz_types))
    Guarded(kReceiver, [&] {
      for (const std::int32_t object_type : handler->OnSupportTypes()) handlers[object_type] = handler;
    });
  return handlers;
}

// Say handler A takes type 1 and B type 2, and items of types 1, 1, 2, 1 arrive. kKeepOrder makes
// three parts: A with two items, B with one, A with one. kEachHandlerOnce makes two: A with three,
// B with one.
enum class Split { kKeepOrder, kEachHandlerOnce };
std::vector<Part> Divide(std::vector<WQXSyncData> items, const WQXSyncDataExtend& extend,
                         const Handlers& handlers, Split split) {
  std::vector<std::pair<SyncReceivers::DataHandler, std::vector<WQXSyncData>>> shares;
  for (WQXSyncData& item : items) {
    const auto handler = handlers.find(item.objectType);
    if (handler == handlers.end()) {
      Log(kWarning, "[sync]can't find data listener:biz_type=", item.bizType,
          ",object_type=", item.objectType);
      continue;
    }
    // To keep the order, the search starts at the last share, so only neighbours are joined. An
    // empty list has no last share, hence the extra test.
    const auto first =
        split == Split::kEachHandlerOnce || shares.empty() ? shares.begin() : std::prev(shares.end());
    auto share =
        std::find_if(first, shares.end(), [&](const auto& known) { return known.first == handler->second; });
    if (share == shares.end()) share = shares.insert(share, {handler->second, {}});
    share->second.push_back(std::move(item));
  }
  std::vector<Part> parts;
  for (auto& [handler, own] : shares)
    parts.push_back({TagOf(*handler), [handler = handler, own = std::move(own), extend](const auto& ack) {
                       handler->OnReceived(own, extend, ack);
                     }});
  return parts;
}

// Hands a package to its receivers.
void Deliver(const std::shared_ptr<const SyncUser>& user, const SyncReceivers& receivers,
             const std::vector<SyncDataObject>& package, const Taken& taken) {
  // The package must not be empty. Its first object decides how all of it is treated, which fits
  // stored packages because Next lets an event stand alone.
  const SyncDataObject& first = package.front();
  const std::int32_t biz_type = first.biz_type;
  const auto patience = [&](SyncError error, std::string_view what, SyncOptions::Time limit) {
    return Patience{limit, error,
                    Concat(what, " callback timeout:millis=", limit.count(), ",biz_type=", biz_type)};
  };
  if (first.data_type != SyncDataObject::kEvent) {
    return HandOut(user, Divide(ToData(package), {}, FindHandlers(receivers, {biz_type}), Split::kKeepOrder),
                   taken, patience(SyncError::kSilentHandler, "handle data", user->options.data_timeout));
  }
  std::vector<Part> parts;
  if (first.event_type == SyncDataObject::kTooLong2)
    for (const auto& listener : receivers.BizListeners(biz_type))
      parts.push_back({TagOf(*listener), [listener, since = first.min_create_time](const auto& ack) {
                         listener->OnTooLong2({since}, ack);
                       }});
  HandOut(user, parts, taken,
          patience(SyncError::kSilentListener, "toolong2", user->options.toolong2_timeout));
}

}  // namespace

std::vector<WQXSyncData> ToData(const std::vector<SyncDataObject>& objects) {
  std::vector<WQXSyncData> items;
  for (const SyncDataObject& object : objects)
    items.push_back(
        {object.object_type, object.data, object.data, object.biz_type, object.serve_id, object.is_offline});
  return items;
}

void DeliverOnce(const std::shared_ptr<const SyncUser>& user, const BizTypes& biz_types,
                 std::vector<WQXSyncData> items, const WQXSyncDataExtend& extend, const Taken& taken) {
  // No patience is given, so no timer watches these receivers: one that holds its ack without
  // answering leaves the outcome open.
  Call(user, [=, items = std::move(items)](const SyncReceivers& receivers) {
    HandOut(user, Divide(items, extend, FindHandlers(receivers, biz_types), Split::kEachHandlerOnce), taken);
  });
}

void TellTopic(const std::shared_ptr<const SyncUser>& user, const std::string& topic,
               std::function<void(WQXSyncPlusTopicEventListener& listener)> event) {
  Call(user, [=](const SyncReceivers& receivers) {
    for (const auto& listener : receivers.TopicListeners(topic))
      Guarded(kReceiver, [&] { event(*listener); });
  });
}

// ---- In their order ----

SyncPlusBizChannelPool::SyncPlusBizChannelPool(std::string topic, const BizTypes& biz_types,
                                               std::shared_ptr<const SyncUser> user,
                                               std::shared_ptr<SyncPlusDatabaseImpl> store,
                                               std::function<void(const Package& package)> on_taken)
    : topic_(std::move(topic)),
      user_(std::move(user)),
      store_(std::move(store)),
      on_taken_(std::move(on_taken)) {
  for (const std::int32_t biz_type : biz_types) channels_[biz_type];
}

void SyncPlusBizChannelPool::Wake() {
  for (auto& [biz_type, channel] : channels_) Next(biz_type, channel);
}

void SyncPlusBizChannelPool::HandOverUnstored(std::vector<SyncDataObject> objects,
                                              std::function<void(bool taken)> then) {
  std::map<std::int32_t, std::vector<SyncDataObject>> parts;
  for (SyncDataObject& object : objects) parts[object.biz_type].push_back(std::move(object));
  push_ = std::make_shared<Push>();
  // Each biz type is one part, and all must be taken before then gets true. At least one object is
  // needed, or nothing would end the push; its type needs a channel, or the part waits until the
  // timer refuses it.
  push_->open = parts.size();
  push_->then = std::move(then);
  for (auto& [biz_type, part] : parts)
    push_->waiting[biz_type] = std::make_shared<const std::vector<SyncDataObject>>(std::move(part));
  // Covers parts that no channel picks up in time, for instance behind an older package. Once all
  // are picked up it does nothing, and the timer from Next counts instead. It holds its own push
  // and so can't end a newer one.
  PostTo(
      *user_->sync, weak_from_this(),
      [push = push_](auto& self) {
        if (!push->waiting.empty()) self.End(*push, false);
      },
      user_->options.answer_timeout);
  Wake();
}

// Leaves answers_ null, by which Next knows that the pool is closed. So it can be called only
// once.
std::future<void> SyncPlusBizChannelPool::Close() { return std::exchange(answers_, nullptr)->get_future(); }

std::vector<SyncDataObject> SyncPlusBizChannelPool::UnstoredRest() const {
  std::vector<SyncDataObject> rest;
  // An ended push has had its result and leaves nothing. Otherwise, if one of three parts is
  // taken, one is with its receivers and one waits, the last two are returned.
  if (push_->ended) return rest;
  const auto add = [&rest](const Package& part) { rest.insert(rest.end(), part->begin(), part->end()); };
  for (const auto& [biz_type, part] : push_->waiting) add(part);
  for (const auto& [biz_type, channel] : channels_)
    if (channel.push == push_) add(channel.package);
  return rest;
}

void SyncPlusBizChannelPool::Next(std::int32_t biz_type, Channel& channel) {
  // While a package is in hand its answer is still due, and reading on would overtake it.
  if (open_.expired() || channel.package) return;
  auto objects = store_->Next(topic_, biz_type, channel.last, user_->options.package_size);
  // Null is a failed read, an empty list a good one without rows. With max_retry_count 3, the
  // first three failures are tried again and the fourth goes on to the unstored part.
  channel.unread = objects ? 0 : channel.unread + 1;
  if (ReadsAgain(channel))
    return PostTo(
        *user_->sync, weak_from_this(),
        [biz_type](auto& self) {
          self.Next(biz_type, self.channels_[biz_type]);
          self.CheckAwaited();
        },
        user_->options.retry_interval);
  if (objects && !objects->empty()) {
    // An event is a package of its own.
    const auto event = std::find_if(objects->begin(), objects->end(), [](const SyncDataObject& object) {
      return object.data_type == SyncDataObject::kEvent;
    });
    // Data, data, event, data is cut to the first two. The next read starts with the event, where
    // begin() + 1 keeps just that one, and the last object follows in a third package. What is cut
    // off stays in the store.
    if (event != objects->end()) objects->erase(std::max(event, objects->begin() + 1), objects->end());
    channel.package = std::make_shared<const std::vector<SyncDataObject>>(std::move(*objects));
  } else {
    // Whoever gets little must not look again through all that waits for others.
    if (objects) channel.last = store_->LastRow(topic_);
    if (!answers_) return;  // closed: what couldn't be stored is for `UnstoredRest`
    // What can't be read for so long holds nobody back: the next push asks for it again.
    const auto part = push_->waiting.extract(biz_type);
    // With nothing unstored for this type either, the channel rests until it is woken.
    if (!part) return;
    channel.package = part.mapped();
    channel.push = push_;
    if (push_->waiting.empty())  // now only its handlers can keep the service waiting
      PostTo(
          *user_->sync, weak_from_this(), [push = push_](auto& self) { self.End(*push, false); },
          user_->options.answer_timeout);
  }
  HandOver(biz_type, 0);
}

bool SyncPlusBizChannelPool::ReadsAgain(const Channel& channel) const {
  return channel.unread > 0 && channel.unread <= user_->options.max_retry_count;
}

void SyncPlusBizChannelPool::HandOver(std::int32_t biz_type, int retries) {
  if (open_.expired()) return;
  const Channel& channel = channels_[biz_type];
  NoteDelays(*channel.package);
  const auto deliver = [user = user_, push = channel.push](const SyncReceivers& receivers,
                                                           const auto& package, const Report& report) {
    if (push && push->ended) return report(false);  // it comes again, and would be heard twice
    Deliver(user, receivers, package,
            {[report] { report(true); }, [report](Refusal) { report(false); }, Refusal::kSilent});
  };
  Ask(biz_type, deliver, [=, this](bool taken) { OnAnswer(biz_type, retries, taken); });
}

// Without receivers nobody is asked, and the package stays where it is: a stored one for the next time.
void SyncPlusBizChannelPool::Ask(std::int32_t biz_type, Question question, Report then) {
  // The copy of open keeps open_ from expiring until the answer is dealt with, so a question asked
  // before Close still counts. The function then holds a bare this and must run inside the task
  // that PostTo makes for the weak pointer.
  const Report report = [then, sync = user_->sync, weak = weak_from_this(), open = open_.lock()](bool yes) {
    PostTo(*sync, weak, [then, yes, open](auto&) { then(yes); });
  };
  Call(user_, [question, report, package = channels_[biz_type].package](const SyncReceivers& receivers) {
    question(receivers, *package, report);
  });
}

void SyncPlusBizChannelPool::OnAnswer(std::int32_t biz_type, int retries, bool taken) {
  const SyncOptions& options = user_->options;
  if (taken || channels_[biz_type].push) return Finish(biz_type, taken);
  // With max_retry_count 3 a stored package is offered four times, with retries 0 to 3. If a
  // listener then wants to keep it, counting restarts at 1, which gives three more offers before
  // the next question.
  if (retries < options.max_retry_count) return TryAgain(biz_type, retries + 1);
  if (!options.asks_before_discard) return Discard(biz_type);
  const auto may_go = [biz_type](const SyncReceivers& receivers, const auto& package, const Report& report) {
    const auto listeners = receivers.BizListeners(biz_type);
    const auto items = ToData(package);
    // Stays true when there is no listener or one throws, so neither can block the channel for
    // good. One false is enough to keep the package, and listeners after it aren't asked.
    bool discard = true;
    Guarded(kReceiver, [&] {
      discard = std::all_of(listeners.begin(), listeners.end(),
                            [&](const auto& listener) { return listener->OnDispatchRetryFailed(items); });
    });
    report(discard);
  };
  Ask(biz_type, may_go, [=, this](bool discard) { discard ? Discard(biz_type) : TryAgain(biz_type, 1); });
}

void SyncPlusBizChannelPool::TryAgain(std::int32_t biz_type, int retries) {
  PostTo(
      *user_->sync, weak_from_this(), [=](auto& self) { self.HandOver(biz_type, retries); },
      user_->options.retry_interval);
}

void SyncPlusBizChannelPool::Discard(std::int32_t biz_type) {
  Log(kWarning, "[sync]retry failed, discard data:biz_type=", biz_type);
  // Counts as taken, so on_taken_ hears of it and the channel moves past its rows.
  Finish(biz_type, true);
}

void SyncPlusBizChannelPool::Finish(std::int32_t biz_type, bool taken) {
  Channel& channel = channels_[biz_type];
  // Emptied before Next, which does nothing while a package is in hand.
  const Package package = std::exchange(channel.package, nullptr);
  if (const auto push = std::exchange(channel.push, nullptr)) {
    End(*push, taken);
  } else {
    // The next read starts behind this row. An unstored package didn't come from the store and
    // leaves the position alone.
    channel.last = package->back()._id;
    on_taken_(package);
  }
  Next(biz_type, channel);
  // Comes after Next, so that a further package up to the awaited row still holds the callback
  // back.
  CheckAwaited();
}

void SyncPlusBizChannelPool::End(Push& push, bool taken) {
  // One refusal ends the push at once, while success needs all parts: with three, open goes 2, 1,
  // 0 and the last one passes. Answers after that change nothing.
  if (push.ended || (taken && --push.open > 0)) return;
  push.ended = true;
  push.waiting.clear();
  std::exchange(push.then, nullptr)(taken);
}

// Replaces an earlier callback that hasn't run yet. When nothing stands in the way, then is called
// before this returns.
void SyncPlusBizChannelPool::WhenTaken(std::int64_t row, std::function<void()> then) {
  awaited_row_ = row;
  when_taken_ = std::move(then);
  CheckAwaited();
}

void SyncPlusBizChannelPool::CheckAwaited() {
  // If row 20 is awaited, a channel holding rows 18 to 25 is waited for, and one whose package
  // starts at 21 isn't. A channel without a package doesn't count, so rows new in the store need
  // Wake first.
  const bool waits = std::any_of(channels_.begin(), channels_.end(), [this](const auto& entry) {
    const Channel& channel = entry.second;
    // Behind what couldn't be stored there may be more in the store by now.
    return ReadsAgain(channel) ||
           (channel.package && (channel.push || channel.package->front()._id <= awaited_row_));
  });
  // Taken out before the call, so that the callback may set the next one.
  if (const auto then = waits ? nullptr : std::exchange(when_taken_, nullptr)) then();
}

void SyncPlusBizChannelPool::NoteDelays(const std::vector<SyncDataObject>& package) {
  constexpr std::size_t kCount = 50;
  for (const SyncDataObject& object : package) {
    if (object.data_type == SyncDataObject::kEvent) continue;
    delays_.push_back(TimeUtil::GetTimeStamp() - object.timestamp);
    if (delays_.size() < kCount) continue;
    // Signed on purpose: a delay is negative when this clock is behind the object's timestamp. A
    // sum of -100 averages to -2, but dividing by the unsigned kCount would give a huge number.
    const std::int64_t sum = std::accumulate(delays_.begin(), delays_.end(), std::int64_t(0));
    if (user_->usage)
      user_->usage->CommitStat("quorva_sync", "quorva_syncDelta", {},
                               {{"delta", sum},
                                {"avgdelta", sum / std::int64_t(kCount)},
                                {"maxdelta", *std::max_element(delays_.begin(), delays_.end())},
                                {"count", kCount}});
    // Cleared without a usage service too, or the list would grow without end.
    delays_.clear();
  }
}

}  // namespace tessmar::wqx
