/*
 * Sends the comments, likes, mutes and messages of a room to its chat service and passes the
 * answers to the caller's handlers. Comments, queries and mutes fail early without a chat id. Two
 * kinds of traffic are held back here: comments by a least interval taken from the topic, and
 * likes by a timer that sends them as one count. Their state is shared under mutex_, and End must
 * stop the timer, which otherwise sets itself again for as long as the object lives.
 */
#include "api/Chat/chat_component.h"

#include "api/Utilities/TEQOLog.h"
#include "api/Utilities/module_call.h"
#include "platform/queue.h"
#include "roomsdk/network/chat.h"

using namespace tessmar::chat;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Later;
using halvern::Run;
using nolm::base::TextF;

namespace {

constexpr std::chrono::milliseconds kLikeInterval{2500};

}  // namespace

// ---- The topic ----

void TEQOChat::Apply(const GetTopicInfoRsp& topic) {
  const std::lock_guard lock(mutex_);
  comment_interval_ =
      std::chrono::milliseconds(topic.sendCommentInterval > 0 ? topic.sendCommentInterval : 1000);
  topic_known_ = true;
}

void TEQOChat::GetTopicInfo(const std::string& chatID, std::function<void(const GetTopicInfoRsp&)> onSuccess,
                            OnFailure onFailure) {
  CallModule<ChatModule>(
      userID_, &ChatRpcInterface::GetTopicInfo, {chatID},
      [self = shared_from_this(), onSuccess = std::move(onSuccess)](const GetTopicInfoRsp& topic) {
        // The interval is stored before the caller's handler runs, so it counts even when that
        // handler is null, as in sendComment.
        self->Apply(topic);
        Run(onSuccess, topic);
      },
      [onFailure = std::move(onFailure)](const std::string& message) {
        TEQOLogError("TEQOChat::failed to getCurrentChatInfo when error%@", message);
        Run(onFailure, message);
      });
}

void TEQOChat::getCurrentChatInfo(std::function<void(const platform::Dict&)> onSuccess, OnFailure onFailure) {
  const auto chatID = this->chatID();
  if (!chatID || chatID->empty())
    return Later(std::move(onFailure), std::string("You can't get chat info until entered room."));
  GetTopicInfo(
      *chatID,
      [onSuccess = std::move(onSuccess)](const GetTopicInfoRsp& topic) {
        Run(onSuccess, platform::Dict{{"total_like", topic.likeCount},
                                      {"total_comment", topic.commentCount},
                                      {"ban", topic.mute},
                                      {"ban_all", topic.muteAll}});
      },
      std::move(onFailure));
}

// ---- Comments ----

void TEQOChat::sendComment(const std::string& content, OnSuccess onSuccess, OnCommentFailure onFailure) {
  sendComment(content, {}, std::move(onSuccess), std::move(onFailure));
}

void TEQOChat::sendComment(const std::string& content, const std::map<std::string, std::string>& extension,
                           OnSuccess onSuccess, OnCommentFailure onFailure) {
  std::unique_lock lock(mutex_);
  const auto now = std::chrono::steady_clock::now();
  const auto interval = comment_interval_;
  const bool too_early = last_comment_ && now - *last_comment_ < interval;
  // The time is taken in the same locked step as the check, so two threads can't both pass. With
  // an interval of 1000 ms and a comment at 0, one at 600 is refused and doesn't move the time,
  // and one at 1000 passes. An accepted try counts even if it fails further down.
  if (!too_early) last_comment_ = now;
  const bool topic_known = topic_known_;
  // The calls below run without the lock, since Apply needs mutex_ when the topic arrives.
  lock.unlock();
  const auto chatID = this->chatID();

  if (too_early)
    return Later(std::move(onFailure), std::int64_t(TEQOChatErrorCommentFrequencyExceeded),
                 TextF("comment sent frequency exceeds %f", 1.0 / interval.count()));
  if (!chatID)
    return Later(std::move(onFailure), std::int64_t(TEQOChatErrorRoomNotEntered),
                 std::string("You can't send message until entered room."));
  // Until an answer has come, each comment that gets this far asks again.
  if (!topic_known) GetTopicInfo(*chatID, nullptr, nullptr);  // for the next comment; this one doesn't wait

  TEQOLogDebug("TEQOChat::send message(%d bytes) with chatID:(%@) %@", content.size(), *chatID, userID_);
  CallModule<ChatModule>(userID_, &ChatRpcInterface::SendComment, {*chatID, content, extension},
                         IgnoreAnswer(std::move(onSuccess)),
                         [onFailure = std::move(onFailure)](const std::string& message) {
                           // A failed call gets this one code whatever the cause; the message
                           // tells causes apart.
                           Run(onFailure, TEQOChatErrorFailedToSendComment, message);
                         });
}

void TEQOChat::queryCommentsWithSortedType(
    std::int64_t sortedType, std::int32_t pageNum, std::int32_t pageSize,
    std::function<void(const TEQORoomChannelCommentsResponse&)> onSuccess, OnFailure onFailure) {
  const auto chatID = this->chatID();
  if (!chatID)
    return Later(std::move(onFailure), std::string("You can't query comments until entered room."));
  CallModule<ChatModule>(
      userID_, &ChatRpcInterface::ListComment, {*chatID, static_cast<int>(sortedType), pageNum, pageSize},
      [onSuccess = std::move(onSuccess)](const ListCommentRsp& rsp) {
        TEQORoomChannelCommentsResponse page{rsp.total, rsp.hasMore, {}};
        for (const CommentModel& comment : rsp.commentModelList)
          page.commentList.push_back({comment.topicId, comment.commentId, comment.type, comment.creatorId,
                                      comment.creatorNick, comment.content, comment.createAt,
                                      comment.extension});
        Run(onSuccess, page);
      },
      std::move(onFailure));
}

// ---- Likes ----

void TEQOChat::sendLike() {
  const std::lock_guard lock(mutex_);
  ++unsent_likes_;
  // A running timer takes this like along with the others: seven within one interval travel as a
  // single call with 7.
  if (!like_timer_) ArmLikeTimer();
}

void TEQOChat::ArmLikeTimer() {
  // The caller must hold mutex_, as like_timer_ and like_generation_ are used here. The weak
  // pointer lets the chat go while a timer is pending.
  like_timer_ = platform::MainQueue().Post(
      [weak = weak_from_this(), generation = like_generation_] {
        if (const auto self = weak.lock()) self->FlushLikes(generation);
      },
      kLikeInterval);
}

void TEQOChat::FlushLikes(std::uint64_t generation) {
  std::unique_lock lock(mutex_);
  // A timer that End was too late to cancel stops here, before it can set the next one.
  if (generation != like_generation_) return;
  // Set again before anything is sent and even when there is nothing to send, so after the first
  // like the timer ticks until End.
  ArmLikeTimer();
  const std::string chatID = this->chatID().value_or("");
  // Without a chat id the likes stay counted for a later tick. Otherwise the count is taken and
  // zeroed under the lock, so a like that arrives during the call goes with the next one; the
  // likes of a failed call aren't added back.
  const int likes = chatID.empty() ? 0 : std::exchange(unsent_likes_, 0);
  lock.unlock();
  if (chatID.empty()) return TEQOLogError("TEQOChat::sendlike failed(invalid chat id)");
  if (likes <= 0) return;
  CallModule<ChatModule>(
      userID_, &ChatRpcInterface::SendLike, {chatID, likes}, nullptr,
      [](const std::string& message) { TEQOLogError("TEQOChat::sendlike failed%@", message); });
}

void TEQOChat::End() {
  std::unique_lock lock(mutex_);
  // The new number makes a callback that is already waiting for mutex_ give up; Cancel is for one
  // that hasn't begun. With like_timer_ at 0, a later sendLike starts a timer with the new number.
  ++like_generation_;
  const auto timer = std::exchange(like_timer_, 0);
  lock.unlock();
  if (timer) platform::MainQueue().Cancel(timer);
}

// ---- Mutes ----

void TEQOChat::banCommentWithUserID(const std::string& userID, std::int32_t banTimeInSeconds,
                                    OnSuccess onSuccess, OnFailure onFailure) {
  const auto chatID = this->chatID();
  if (!chatID) return Later(std::move(onFailure), std::string("You can't mute user until entered room."));
  TEQOLogDebug("TEQOChat::ban user(%@) for %d seconds", userID, banTimeInSeconds);
  CallModule<ChatModule>(userID_, &ChatRpcInterface::MuteUser, {*chatID, userID, banTimeInSeconds},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQOChat::cancelBanCommentWithUserID(const std::string& userID, OnSuccess onSuccess,
                                          OnFailure onFailure) {
  const auto chatID = this->chatID();
  if (!chatID) return Later(std::move(onFailure), std::string("You can't unmuted user until entered room."));
  TEQOLogDebug("TEQOChat::cancel ban of user(%@)", userID);
  CallModule<ChatModule>(userID_, &ChatRpcInterface::CancelMuteUser, {*chatID, userID},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQOChat::banAllComment(bool ban, OnSuccess onSuccess, OnFailure onFailure) {
  const auto chatID = this->chatID();
  if (!chatID)
    return Later(std::move(onFailure), std::string("You can't mute all users until entered room."));
  TEQOLogDebug("TEQOChat::ban all(%d)", ban);
  const auto succeeded = IgnoreAnswer(std::move(onSuccess));
  if (ban)
    CallModule<ChatModule>(userID_, &ChatRpcInterface::MuteAll, {*chatID}, succeeded, std::move(onFailure));
  else
    CallModule<ChatModule>(userID_, &ChatRpcInterface::CancelMuteAll, {*chatID}, succeeded,
                           std::move(onFailure));
}

// ---- Custom messages: these travel without a chat id too ----

void TEQOChat::sendCustomMessage(const std::string& body, const std::vector<std::string>& toUsers,
                                 OnSuccess onSuccess, OnFailure onFailure) {
  // A missing id is no error here, unlike in the mutes above, so onFailure hears just what the
  // call itself reports.
  CallModule<ChatModule>(userID_, &ChatRpcInterface::SendCustomMessageToUsers,
                         {chatID().value_or(""), body, toUsers}, IgnoreAnswer(std::move(onSuccess)),
                         std::move(onFailure));
}

void TEQOChat::sendCustomMessageToALL(const std::string& body, OnSuccess onSuccess, OnFailure onFailure) {
  CallModule<ChatModule>(userID_, &ChatRpcInterface::SendCustomMessage, {chatID().value_or(""), body},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}
