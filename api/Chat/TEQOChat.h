// A room's comments, likes, mutes and messages.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/value.h"

enum TEQOChatErrorCode : std::int64_t {
  TEQOChatErrorFailedToSendComment = 1792,
  TEQOChatErrorRoomNotEntered = 1793,
  TEQOChatErrorCommentFrequencyExceeded = 1794,
};

struct TEQORoomChannelComment {
  std::string topicId, commentId;
  std::int32_t type = 0;
  std::string creatorId, creatorNick, content;
  std::int64_t createAt = 0;
  std::map<std::string, std::string> extension;
};
struct TEQORoomChannelCommentsResponse {
  std::int32_t total = 0;
  bool hasMore = false;
  std::vector<TEQORoomChannelComment> commentList;
};

/// From the room channel. What other users write comes as the channel's events.
class TEQOChatProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;
  using OnCommentFailure = std::function<void(std::int64_t code, const std::string& message)>;

  virtual ~TEQOChatProtocol() = default;

  /// "total_like", "total_comment", "ban" and "ban_all".
  virtual void getCurrentChatInfo(std::function<void(const platform::Dict& info)> onSuccess,
                                  OnFailure onFailure) = 0;

  /// The room's topic sets the least time between two comments, a second at first; one that comes too early
  /// is refused.
  virtual void sendComment(const std::string& content, OnSuccess onSuccess, OnCommentFailure onFailure) = 0;
  virtual void sendComment(const std::string& content, const std::map<std::string, std::string>& extension,
                           OnSuccess onSuccess, OnCommentFailure onFailure) = 0;
  /// Likes are counted and travel together, every 2.5 seconds.
  virtual void sendLike() = 0;
  /// The sort types are the service's, and it numbers the pages.
  virtual void queryCommentsWithSortedType(
      std::int64_t sortedType, std::int32_t pageNum, std::int32_t pageSize,
      std::function<void(const TEQORoomChannelCommentsResponse& comments)> onSuccess,
      OnFailure onFailure) = 0;

  virtual void banCommentWithUserID(const std::string& userID, std::int32_t banTimeInSeconds,
                                    OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void cancelBanCommentWithUserID(const std::string& userID, OnSuccess onSuccess,
                                          OnFailure onFailure) = 0;
  virtual void banAllComment(bool ban, OnSuccess onSuccess, OnFailure onFailure) = 0;

  virtual void sendCustomMessage(const std::string& body, const std::vector<std::string>& toUsers,
                                 OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void sendCustomMessageToALL(const std::string& body, OnSuccess onSuccess, OnFailure onFailure) = 0;
};
