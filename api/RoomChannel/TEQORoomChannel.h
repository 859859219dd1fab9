// One user's part in one room.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "api/Chat/TEQOChat.h"
#include "api/Export.h"
#include "api/RoomEngine/TEQORoomBasicInfo.h"
#include "platform/value.h"

class TEQOLivePusherProtocol;
class TEQOLivePlayerProtocol;
class TEQOVodPlayerProtocol;
class TEQORTCProtocol;
class TEQOWhiteBoardProtocol;
class TEQODocumentProtocol;

enum TEQORoomChannelEvent : std::int64_t {
  TEQORoomChannelEventEntered = 0,
  /// "type" (see below), "message_id" and "data": the service's JSON text. That of a comment has "topicId",
  /// "commentId", "type", "creatorId", "creatorNick", "content", "createAt" and "extension".
  TEQORoomChannelEventMessageReceived = 1,
  TEQORoomChannelEventLeft = 2,
  // "type", "title", "notice", "onlineCount", "uv", "pv", "extension"
  TEQORoomChannelEventRoomInfoUpdated = 3,
};

/// The "type" of a received message. The families of live, co-hosting and class messages begin at 0x2000,
/// 0x3000 and 0x4000. Those of live messages have empty "data".
enum TEQORoomMessageType : std::int64_t {
  TEQORoomMessageUserEntered = 0x0000,
  TEQORoomMessageUserLeft = 0x0001,
  TEQORoomMessageTitleUpdated = 0x0002,
  TEQORoomMessagePluginInstanceChanged = 0x0003,
  TEQORoomMessageNoticeUpdated = 0x0004,
  TEQORoomMessageUserKicked = 0x0005,  // who hears it of himself, after event 0, calls `leaveRoom`
  TEQORoomMessageCommentReceived = 0x1000,
  TEQORoomMessageLikeReceived = 0x1001,
  TEQORoomMessageUserMuted = 0x1002,
  TEQORoomMessageAllMuted = 0x1003,
  TEQORoomMessageCustomReceived = 0x1004,
  TEQORoomMessageLiveCreated = 0x2001,
  TEQORoomMessageLiveStarted = 0x2003,
  TEQORoomMessageLiveStopped = 0x2004,
  TEQORoomMessageConferenceChanged = 0x3004,
};

enum TEQORoomChannelErrorCode : std::int64_t {
  TEQORoomChannelErrorFailedToEnterRoom = 256,
  TEQORoomChannelErrorFailedToGetRoomDetail = 257,
  TEQORoomChannelErrorFailedToLeaveRoom = 258,
};

/// What the host hears of a room. It is held weakly.
class HALVERN_API TEQORoomChannelDelegate {
 public:
  virtual ~TEQORoomChannelDelegate() = default;
  virtual void onTEQORoomChannelEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQORoomChannelError(std::int64_t /*code*/, const std::string& /*message*/) {}
};

struct TEQORoomChannelUser {
  std::string openID, nick, role;
  std::map<std::string, std::string> extension;
};
struct TEQORoomChannelUserListResponse {
  std::int32_t totalCount = 0;
  std::vector<TEQORoomChannelUser> userList;
  bool hasMore = false;
};

/// From the engine. A channel that was entered stays until it leaves, even if the host lets go of it.
class TEQORoomChannelProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQORoomChannelProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQORoomChannelDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQORoomChannelDelegate> delegate() const = 0;

  /// Events 0 and 3, or error 256 or 257. Each call has its own: the user is in the room once one succeeds.
  virtual void enterRoomWithUserNick(const std::string& nick,
                                     const std::map<std::string, std::string>& extension = {}) = 0;
  /// Everything of the room ends here and now; event 2 or error 258 tells what the service said. When the
  /// process ends right behind it, `TEQORoomEngine::release` in between sees to it that the service hears.
  virtual void leaveRoom() = 0;

  /// The detail, or none when it failed.
  virtual void getRoomDetail(std::function<void(const std::optional<TEQORoomBasicInfo>& room)> callback) = 0;
  virtual void updateRoomTitle(const std::string& title, OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void updateRoomNotice(const std::string& notice, OnSuccess onSuccess, OnFailure onFailure) = 0;
  /// The service numbers the pages.
  virtual void getRoomUserListWithPageNum(
      std::int32_t pageNum, std::int32_t pageSize,
      std::function<void(const TEQORoomChannelUserListResponse& users)> onSuccess, OnFailure onFailure) = 0;
  /// Without a number of seconds the user stays out for 300.
  virtual void kickRoomUserWithUserID(const std::string& userID, OnSuccess onSuccess,
                                      OnFailure onFailure) = 0;
  virtual void kickRoomUserWithUserID(const std::string& userID, std::int32_t kickedSeconds,
                                      OnSuccess onSuccess, OnFailure onFailure) = 0;

  // The room's components: made at first use, none before the room is entered. All but the document end when
  // it is left, for good: who enters again takes new ones from here, and sets their delegates. An old one
  // tells nothing any more, and the log warns of what is started with it. A sign-out doesn't end them.
  virtual std::shared_ptr<TEQOChatProtocol> chat() = 0;
  virtual std::shared_ptr<TEQOLivePusherProtocol> livePusher() = 0;  // null for all but the room's owner
  virtual std::shared_ptr<TEQOLivePlayerProtocol> livePlayer() = 0;
  virtual std::shared_ptr<TEQOVodPlayerProtocol> vodPlayer() = 0;
  virtual std::shared_ptr<TEQORTCProtocol> rtc() = 0;
  virtual std::shared_ptr<TEQOWhiteBoardProtocol> whiteboard() = 0;
  virtual std::shared_ptr<TEQODocumentProtocol> document() = 0;

  // What a channel has made takes the place of the component, and the log warns of anything else; after null
  // the next call above makes a new one. The one before ends as if the room were left.
  //
  // A new one, also after another entry, begins with its own switches. Its microphone and camera are open: if
  // the user had muted himself, mute it before it joins.
  virtual void setChat(std::shared_ptr<TEQOChatProtocol> chat) = 0;
  virtual void setLivePusher(std::shared_ptr<TEQOLivePusherProtocol> pusher) = 0;
  virtual void setLivePlayer(std::shared_ptr<TEQOLivePlayerProtocol> player) = 0;
  virtual void setVodPlayer(std::shared_ptr<TEQOVodPlayerProtocol> player) = 0;
  virtual void setRtc(std::shared_ptr<TEQORTCProtocol> rtc) = 0;
  virtual void setWhiteboard(std::shared_ptr<TEQOWhiteBoardProtocol> board) = 0;
  virtual void setDocument(std::shared_ptr<TEQODocumentProtocol> document) = 0;
};
