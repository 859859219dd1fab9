// The chat of a room that was entered.
#pragma once
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "api/Chat/TEQOChat.h"
#include "api/Utilities/component.h"

namespace tessmar::chat {
struct GetTopicInfoRsp;
}

class TEQOChat final : public TEQOChatProtocol, public std::enable_shared_from_this<TEQOChat> {
 public:
  static constexpr auto kName = "TEQOChat";
  explicit TEQOChat(std::shared_ptr<halvern::Room> room) : room_(std::move(room)) {}

  /// Ends the sending of likes. Those not sent yet stay counted.
  void End();
  void Retire() { End(); }

  void getCurrentChatInfo(std::function<void(const platform::Dict& info)> onSuccess,
                          OnFailure onFailure) override;
  void sendComment(const std::string& content, OnSuccess onSuccess, OnCommentFailure onFailure) override;
  void sendComment(const std::string& content, const std::map<std::string, std::string>& extension,
                   OnSuccess onSuccess, OnCommentFailure onFailure) override;
  void sendLike() override;
  void queryCommentsWithSortedType(
      std::int64_t sortedType, std::int32_t pageNum, std::int32_t pageSize,
      std::function<void(const TEQORoomChannelCommentsResponse& comments)> onSuccess,
      OnFailure onFailure) override;
  void banCommentWithUserID(const std::string& userID, std::int32_t banTimeInSeconds, OnSuccess onSuccess,
                            OnFailure onFailure) override;
  void cancelBanCommentWithUserID(const std::string& userID, OnSuccess onSuccess,
                                  OnFailure onFailure) override;
  void banAllComment(bool ban, OnSuccess onSuccess, OnFailure onFailure) override;
  void sendCustomMessage(const std::string& body, const std::vector<std::string>& toUsers,
                         OnSuccess onSuccess, OnFailure onFailure) override;
  void sendCustomMessageToALL(const std::string& body, OnSuccess onSuccess, OnFailure onFailure) override;

 private:
  std::optional<std::string> chatID() const { return room_->chatID(); }
  void Apply(const tessmar::chat::GetTopicInfoRsp& topic);
  void GetTopicInfo(const std::string& chatID,
                    std::function<void(const tessmar::chat::GetTopicInfoRsp& topic)> onSuccess,
                    OnFailure onFailure);
  void ArmLikeTimer();  // under the lock
  void FlushLikes(std::uint64_t generation);

  const std::shared_ptr<halvern::Room> room_;
  const std::string& userID_ = room_->user;
  mutable std::mutex mutex_;
  std::optional<std::chrono::steady_clock::time_point> last_comment_;
  std::chrono::duration<double> comment_interval_{1.0};
  bool topic_known_ = false;
  std::int32_t unsent_likes_ = 0;
  std::uint64_t like_timer_ = 0;       // its task on the main queue; 0 while nobody has liked
  std::uint64_t like_generation_ = 0;  // a tick of an older one comes too late
};
