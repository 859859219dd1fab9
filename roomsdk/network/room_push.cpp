#include "roomsdk/network/room_push.h"

#include <rapidjson/document.h>

#include <algorithm>
#include <deque>

#include "messaging/loop/log_message.h"

namespace tessmar::room {
namespace {

using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

constexpr std::string_view kTag = "[RoomExtInterfaceImpl]";

// Any other plugin's messages go to `OnRoomMessage`, the whiteboard's too.
constexpr std::pair<std::string_view, void (RoomNotificationListener::*)(const RoomNotificationModel&)>
    kCallbacks[] = {{PluginType::LIVE, &RoomNotificationListener::OnLiveMessage},
                    {PluginType::CHAT, &RoomNotificationListener::OnChatMessage},
                    {PluginType::RTC, &RoomNotificationListener::OnRtcMessage},
                    {PluginType::CLASS, &RoomNotificationListener::OnClassSceneMessage},
                    {PluginType::DOC, &RoomNotificationListener::OnDocMessage}};

// False when it isn't JSON. It doesn't recurse: a peer decides how deep a text nests.
bool Parse(const std::string& text, rapidjson::Document& json) {
  return !json.Parse<rapidjson::kParseIterativeFlag>(text.data(), text.size()).HasParseError();
}

// A member that is missing or of another type counts as empty, or 0.
const rapidjson::Value& Member(const rapidjson::Value& object, const char* name) {
  static const rapidjson::Value none;
  if (!object.IsObject()) return none;
  const auto found = object.FindMember(name);
  return found == object.MemberEnd() ? none : found->value;
}
std::string Text(const rapidjson::Value& object, const char* name) {
  const auto& value = Member(object, name);
  return value.IsString() ? value.GetString() : "";  // for the service, a zero character ends a text
}
int Number(const rapidjson::Value& object, const char* name) {
  const auto& value = Member(object, name);
  return value.IsInt() ? value.GetInt() : 0;
}

/// Whether a user has had this message. What the room link repeats it sorts out itself, so there only the
/// long link's count. Only the room link has negative object types. It is kept for the process, since the
/// engine may have been released in between. A message without an id is always new.
bool HasCome(const std::string& user, const RoomNotificationModel& message, std::int32_t object_type) {
  constexpr std::size_t kMost = 1000;  // more than links have open when they break
  static std::mutex& mutex = *new std::mutex;
  static auto& users = *new std::unordered_map<std::string, std::deque<std::pair<std::string, bool>>>;
  const bool over_room_link = object_type < 0;
  if (message.messageId.empty()) return false;
  std::string key = nolm::base::Concat(message.roomId, ' ', message.messageId);
  const std::lock_guard lock(mutex);
  auto& latest = users[user];
  for (const auto& [known, road] : latest)
    if (!(over_room_link && road) && known == key) return true;
  if (latest.size() == kMost) latest.pop_front();
  latest.emplace_back(std::move(key), over_room_link);
  return false;
}

}  // namespace

RoomPushReceiver::RoomPushReceiver(const wqx::WQXUserId& user)
    : tag_(nolm::base::Concat(kTag, '[', user.uid, '@', user.domain, ']')) {}

void RoomPushReceiver::SetListener(const std::string& room_id, Listener listener) {
  // The one before ends up in `listener` and dies after the lock is gone: its end may come back here.
  const std::lock_guard lock(mutex_);
  auto& [current, others] = rooms_[room_id];
  others.emplace_back(current.get(), current);
  current.swap(listener);
  std::erase_if(others,
                [&](const auto& other) { return other.first == current.get() || other.second.expired(); });
  if (!current) rooms_.erase(room_id);
}

bool RoomPushReceiver::AddListener(const std::string& room_id, const Listener& listener) {
  const std::lock_guard lock(mutex_);
  auto& [current, others] = rooms_[room_id];
  if (!current) current = listener;
  if (current == listener) return false;
  const auto known = [&](const auto& other) { return other.first == listener.get(); };
  if (std::ranges::none_of(others, known)) others.emplace(others.begin(), listener.get(), listener);
  return true;
}

bool RoomPushReceiver::RemoveListener(const std::string& room_id, const RoomNotificationListener* mine) {
  Listener removed;  // dies without the lock
  const std::lock_guard lock(mutex_);
  const auto room = rooms_.find(room_id);
  if (room == rooms_.end()) return false;
  auto& [current, others] = room->second;
  std::erase_if(others, [mine](const auto& other) { return other.first == mine; });
  if (current.get() == mine) current.swap(removed);
  for (; !current && !others.empty(); others.pop_back()) current = others.back().second.lock();
  if (current) return true;
  rooms_.erase(room);
  return false;
}

void RoomPushReceiver::OnReceived(const std::vector<wqx::WQXSyncData>& items, const wqx::WQXSyncDataExtend&,
                                  const std::shared_ptr<wqx::WQXSyncPlusAck>& ack) {
  if (items.empty()) Log(kWarning, tag_, ", OnReceived size is 0");
  for (const auto& item : items) {
    rapidjson::Document messages;
    if (!Parse(item.data, messages) || !messages.IsArray()) continue;
    for (const auto& message : messages.GetArray()) {
      rapidjson::Document body;
      if (!Parse(Text(message, "body"), body)) continue;
      Dispatch({Text(body, "roomId"), Text(message, "messageId"), Number(body, "type"), Text(body, "data")},
               Text(body, "pluginId"), item.objectType);
    }
  }
  ack->OnSuccess();
}

void RoomPushReceiver::Dispatch(const RoomNotificationModel& message, std::string_view plugin,
                                std::int32_t object_type) {
  Listener listener;
  {
    const std::lock_guard lock(mutex_);
    const auto room = rooms_.find(message.roomId);
    if (room == rooms_.end()) return;
    listener = room->second.listener;
  }
  if (HasCome(tag_, message, object_type)) return;
  Log(kInfo, "OnReceiveSyncData. msg_type: ", message.type, ". message_id: ", message.messageId);
  auto callback = &RoomNotificationListener::OnRoomMessage;
  for (const auto& [id, own] : kCallbacks)
    if (plugin == id) callback = own;
  (listener.get()->*callback)(message);
}

std::string RoomPushReceiver::OnGetTag() { return std::string(kTag); }

void RoomPushReceiver::OnTooLong2(const wqx::WQXSyncDataExtend&,
                                  const std::shared_ptr<wqx::WQXSyncPlusAck>& ack) {
  Log(kInfo, tag_, ", OnTooLong2");
  ack->OnSuccess();
}
bool RoomPushReceiver::OnDispatchRetryFailed(const std::vector<wqx::WQXSyncData>& items) {
  Log(kInfo, tag_, ", OnDispatchRetryFailed, size:", items.size());
  return true;
}
void RoomPushReceiver::OnStartSyncServer() { Log(kInfo, kTag, ", OnStartSyncServer"); }
void RoomPushReceiver::OnEndSyncServer(bool) { Log(kInfo, tag_, ", OnEndSyncServer"); }

}  // namespace tessmar::room
