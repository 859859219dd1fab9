// The channel behind TEQORoomChannelProtocol: it also receives the room's pushes.
#pragma once
#include <memory>
#include <mutex>
#include <string>

#include "api/Chat/chat_component.h"
#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "api/Utilities/delegate_slot.h"
#include "roomsdk/network/room_notification.h"

namespace tessmar::room {
struct GetRoomDetailRsp;
}

namespace halvern {
TEQORoomBasicInfo ToBasicInfo(const tessmar::room::GetRoomDetailRsp& detail);
}

class TEQORoomChannel final : public TEQORoomChannelProtocol,
                              public tessmar::room::RoomNotificationListener,
                              public std::enable_shared_from_this<TEQORoomChannel> {
 public:
  /// Telemetry speaks of `identity` from the moment when the room is entered; it names the room and the user.
  explicit TEQORoomChannel(TEQOMonitorHubConfigModel identity) : identity_(std::move(identity)) {}

  void setDelegate(std::weak_ptr<TEQORoomChannelDelegate> delegate) override {
    host_.Set(std::move(delegate));
  }
  std::shared_ptr<TEQORoomChannelDelegate> delegate() const override { return host_.Get(); }

  void enterRoomWithUserNick(const std::string& nick,
                             const std::map<std::string, std::string>& extension) override;
  void leaveRoom() override;
  void getRoomDetail(std::function<void(const std::optional<TEQORoomBasicInfo>& room)> callback) override;
  void updateRoomTitle(const std::string& title, OnSuccess onSuccess, OnFailure onFailure) override;
  void updateRoomNotice(const std::string& notice, OnSuccess onSuccess, OnFailure onFailure) override;
  void getRoomUserListWithPageNum(std::int32_t pageNum, std::int32_t pageSize,
                                  std::function<void(const TEQORoomChannelUserListResponse& users)> onSuccess,
                                  OnFailure onFailure) override;
  void kickRoomUserWithUserID(const std::string& userID, OnSuccess onSuccess, OnFailure onFailure) override;
  void kickRoomUserWithUserID(const std::string& userID, std::int32_t kickedSeconds, OnSuccess onSuccess,
                              OnFailure onFailure) override;

  std::shared_ptr<TEQOChatProtocol> chat() override { return Chat(); }
  // The media components, the whiteboard and documents are not part of this version.
  std::shared_ptr<TEQOLivePusherProtocol> livePusher() override { return nullptr; }
  std::shared_ptr<TEQOLivePlayerProtocol> livePlayer() override { return nullptr; }
  std::shared_ptr<TEQOVodPlayerProtocol> vodPlayer() override { return nullptr; }
  std::shared_ptr<TEQORTCProtocol> rtc() override { return nullptr; }
  std::shared_ptr<TEQOWhiteBoardProtocol> whiteboard() override { return nullptr; }
  std::shared_ptr<TEQODocumentProtocol> document() override { return nullptr; }

  void OnRoomMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnChatMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnLiveMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnRtcMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnClassSceneMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnDocMessage(const tessmar::room::RoomNotificationModel&) override {}
  void OnWbMessage(const tessmar::room::RoomNotificationModel&) override {}

 private:
  std::shared_ptr<TEQOChat> Chat();
  bool IsHere(int visit) const;
  void Entered(int visit);
  void FailedToEnter(int visit, const std::string& message);
  void Bind(int visit, const tessmar::room::GetRoomDetailRsp& detail);
  void Send(int visit, TEQORoomChannelEvent event, platform::Dict info = {});
  void Fail(int visit, TEQORoomChannelErrorCode code, const std::string& message);
  void Left();
  void Pass(std::int64_t log_level, std::int64_t type, const tessmar::room::RoomNotificationModel& message,
            const std::string& data);

  const TEQOMonitorHubConfigModel identity_;
  const std::string &roomID_ = identity_.roomID, &userID_ = identity_.userID;
  halvern::DelegateSlot<TEQORoomChannelDelegate> host_;
  mutable std::mutex mutex_;
  int visit_ = 0;  // leaving ends one: answers to it that come later are dropped
  bool listening_ = false, entered_ = false;
  // Kept up to date for the components to come.
  std::string ownerID_, liveID_, rtcID_, whiteboardID_;
  std::shared_ptr<TEQOChat> chat_;
};
