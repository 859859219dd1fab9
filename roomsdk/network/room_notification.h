// Pushes of a room, as its listener gets them.
#pragma once
#include <cstdint>
#include <string>

namespace tessmar::room {

struct PluginType {
  static constexpr const char* LIVE = "live";
  static constexpr const char* CHAT = "chat";
  static constexpr const char* RTC = "rtc";
  static constexpr const char* WITHEBOARD = "wb";
  static constexpr const char* CLASS = "class";
  static constexpr const char* DOC = "doc";
};

struct RoomNotificationModel {
  std::string roomId, messageId;
  std::int32_t type = 0;
  std::string data;  // the plugin's own, usually JSON
};

/// One for each room. Called on the thread that delivers pushes, in their order.
class RoomNotificationListener {
 public:
  virtual ~RoomNotificationListener() = default;
  virtual void OnRoomMessage(const RoomNotificationModel& message) = 0;
  virtual void OnChatMessage(const RoomNotificationModel& message) = 0;
  virtual void OnLiveMessage(const RoomNotificationModel& message) = 0;
  virtual void OnRtcMessage(const RoomNotificationModel& message) = 0;
  virtual void OnClassSceneMessage(const RoomNotificationModel& message) = 0;
  virtual void OnDocMessage(const RoomNotificationModel& message) = 0;
  virtual void OnWbMessage(const RoomNotificationModel& message) = 0;
};

}  // namespace tessmar::room
