#include "api/RoomChannel/room_channel.h"

#include <set>
#include <span>

#include "api/Utilities/TEQOLog.h"
#include "api/Utilities/module_call.h"
#include "platform/json.h"
#include "roomsdk/network/room.h"

using namespace tessmar::room;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Run;

TEQORoomBasicInfo halvern::ToBasicInfo(const GetRoomDetailRsp& detail) {
  TEQORoomBasicInfo room{.roomID = detail.roomId,
                         .title = detail.title,
                         .notice = detail.notice,
                         .ownerID = detail.ownerId,
                         .uv = detail.uv,
                         .onlineCount = detail.onlineCount,
                         .pluginInstanceInfo = {},
                         .pv = detail.pv,
                         .extension = detail.extension,
                         .administers = detail.adminIdList};
  for (const PluginInstance& plugin : detail.pluginInstanceModelList)
    room.pluginInstanceInfo.instanceList.push_back(
        {plugin.pluginId, plugin.instanceId, plugin.createTime, plugin.extension});
  return room;
}

// ---- What the host hears ----

// Nothing of a visit that is over by then.
void TEQORoomChannel::Send(const RoomPtr& room, TEQORoomChannelEvent event, platform::Dict info) {
  host_.TellIf([room] { return !room->left; }, &TEQORoomChannelDelegate::onTEQORoomChannelEvent, event,
               std::move(info));
}
void TEQORoomChannel::Fail(const RoomPtr& room, TEQORoomChannelErrorCode code, const std::string& message) {
  host_.TellIf([room] { return !room->left; }, &TEQORoomChannelDelegate::onTEQORoomChannelError, code,
               message);
}
void TEQORoomChannel::Left() {
  host_.Tell(&TEQORoomChannelDelegate::onTEQORoomChannelEvent, TEQORoomChannelEventLeft, {});
}

// ---- Entering and leaving ----

/// Of a user's two channels one may leave while the other enters. The service has to hear of that in the
/// order in which it happens here. Nobody calls the host with this lock. It is taken behind the module, whose
/// end may be that of channels and their engines.
static std::mutex& Door() {
  static std::mutex& door = *new std::mutex;
  return door;
}
/// With that lock: the users, each with a room, of whom a channel has left without a word to the service, as
/// another one was there or on its way. The last one has to tell it, also when it doesn't get in.
static auto& Unsaid() {
  static auto& unsaid = *new std::set<std::pair<std::string, std::string>>;
  return unsaid;
}

void TEQORoomChannel::enterRoomWithUserNick(const std::string& nick,
                                            const std::map<std::string, std::string>& extension) {
  std::unique_lock lock(mutex_);
  const auto room = room_;
  const bool entered = entered_;
  lock.unlock();
  room->nick = nick;
  TEQOMonitorHubManager::sharedInstance()->startMonitoring(identity_);
  TEQOLogDebug("TEQORoomChannel(%p)::enterRoomWithUserNick(%@, %d),extension(%@)", this, nick, entered,
               platform::ToJson(halvern::ToDict(extension)));

  const auto self = shared_from_this();
  // No push may be lost while the answer is on its way. But a channel that is in the room already keeps them
  // until this one is in it too.
  const auto ext = RoomModule::GetModule(userID_)->GetExtInterface();
  const std::lock_guard door(Door());
  if (room->left) return;  // the host has left meanwhile
  ++room->entries;
  if (ext) ext->AddListener(roomID_, self);
  CallModule<RoomModule>(
      userID_, &RoomRpcInterface::EnterRoom, {roomID_, nick, "", extension},
      [self, room](const EnterRoomRsp&) { self->Entered(room); },
      [self, room](const std::string& message) { self->FailedToEnter(room, message); });
}

void TEQORoomChannel::FailedToEnter(const RoomPtr& room, const std::string& message) {
  const auto ext = RoomModule::GetModule(userID_)->GetExtInterface();
  std::unique_lock door(Door());
  if (room->left) return;
  if (--room->entries == 0) {  // else another call has succeeded, or may still do so
    std::unique_lock lock(mutex_);
    unheard_.clear();
    lock.unlock();
    if (ext) StopListening(*ext);
  }
  door.unlock();
  TEQOLogError("TEQORoomChannel::error FailedToEnterRoom");
  Fail(room, TEQORoomChannelErrorFailedToEnterRoom, message);
}

void TEQORoomChannel::StopListening(RoomExtInterface& ext) {
  if (!ext.RemoveListener(roomID_, this) && Unsaid().erase({userID_, roomID_}))
    CallModule<RoomModule>(userID_, &RoomRpcInterface::LeaveRoom, {roomID_}, nullptr, nullptr);
}

void TEQORoomChannel::Entered(const RoomPtr& room) {
  {
    const std::lock_guard lock(mutex_);
    if (room->left) return;
    entered_ = true;
    if (const auto& document = std::get<std::shared_ptr<TEQODocument>>(components_)) document->Return();
  }
  const auto self = shared_from_this();
  if (const auto ext = RoomModule::GetModule(userID_)->GetExtInterface()) {
    ext->SetListener(roomID_, self);
    const std::lock_guard door(Door());
    if (!PushedRoom()) StopListening(*ext);  // the host has left meanwhile
  }
  CallModule<RoomModule>(
      userID_, &RoomRpcInterface::GetRoomDetail, {roomID_},
      [self, room](const GetRoomDetailRsp& detail) { self->Bind(room, detail); },
      [self, room](const std::string& message) {
        if (room->left) return;
        TEQOLogError("TEQORoomChannel::error FailedToGetRoomDetail");
        self->Fail(room, TEQORoomChannelErrorFailedToGetRoomDetail, message);
      });
}

void TEQORoomChannel::Bind(const RoomPtr& room, const GetRoomDetailRsp& detail) {
  if (room->left) return;
  TEQOLogInfo("TEQORoomChannel::getRoomDetailWithBlock succeeded with owner(%@)", detail.ownerId);
  for (const PluginInstance& plugin : detail.pluginInstanceModelList) {
    if (plugin.pluginId == PluginType::LIVE) room->liveID = plugin.instanceId;
    if (plugin.pluginId == PluginType::RTC) room->conferenceID = plugin.instanceId;
    if (plugin.pluginId == PluginType::WITHEBOARD) room->whiteboardID = plugin.instanceId;
    if (plugin.pluginId == PluginType::CHAT) room->chatID = plugin.instanceId;
  }
  room->owner = detail.ownerId;  // last: an owner makes what the room seems not to have

  Send(room, TEQORoomChannelEventEntered);
  Send(room, TEQORoomChannelEventRoomInfoUpdated,
       {{"type", "updateRoomInfo"},
        {"title", detail.title},
        {"notice", detail.notice},
        {"onlineCount", detail.onlineCount},
        {"uv", detail.uv},
        {"pv", detail.pv},
        {"extension", halvern::ToDict(detail.extension)}});
}

std::shared_ptr<TEQOLivePusherProtocol> TEQORoomChannel::livePusher() {
  std::unique_lock lock(mutex_);
  const bool owner = room_->IsOwner();
  lock.unlock();
  return owner ? Get<TEQOLivePusher>() : Find<TEQOLivePusher>();
}

void TEQORoomChannel::leaveRoom() {
  TEQOLogInfo("TEQORoomChannel::Leaving room");
  std::unique_lock lock(mutex_);
  room_->left = true;
  room_ = std::make_shared<Room>(identity_);
  entered_ = false;
  unheard_.clear();
  const auto components = std::exchange(components_, {});
  // Transfers go on, and their owner stays.
  std::get<std::shared_ptr<TEQODocument>>(components_) = std::get<std::shared_ptr<TEQODocument>>(components);
  lock.unlock();
  std::apply([](const auto&... component) { (..., (component ? component->Retire() : void())); }, components);

  // The service knows users, not channels: the user stays while another one is in the room or on its way, or
  // this one again, on another thread.
  const auto ext = RoomModule::GetModule(userID_)->GetExtInterface();
  const std::lock_guard door(Door());
  if (PushedRoom() || (ext && ext->RemoveListener(roomID_, this))) {
    Unsaid().insert({userID_, roomID_});
    return Left();
  }
  Unsaid().erase({userID_, roomID_});
  // Telemetry speaks of the room that was entered last, which may be the next one by now.
  const auto telemetry = TEQOMonitorHubManager::sharedInstance();
  const auto monitored = telemetry->configModel();
  if (monitored.roomID == roomID_ && monitored.userID == userID_) telemetry->stopMonitoring();
  const auto self = shared_from_this();
  const auto answer = std::make_shared<std::promise<void>>();
  answer_ = answer->get_future();
  CallModule<RoomModule>(
      userID_, &RoomRpcInterface::LeaveRoom, {roomID_},
      [self, answer](const LeaveRoomRsp&) {
        self->Left();
        answer->set_value();
      },
      [self, answer](const std::string& message) {
        TEQOLogError("TEQORoomChannel::error FailedToLeaveRoom");
        self->host_.Tell(&TEQORoomChannelDelegate::onTEQORoomChannelError,
                         TEQORoomChannelErrorFailedToLeaveRoom, message);
        answer->set_value();
      });
}

void TEQORoomChannel::Hear() {
  std::unique_lock lock(mutex_);
  hears_ = true;
  // Nothing newer comes between, as the user isn't in yet. When the engine is released meanwhile, the rest is
  // for the next time: a slow host holds up no end.
  while (hears_ && !unheard_.empty()) {
    const platform::Dict info = std::move(unheard_.front());
    unheard_.pop_front();
    lock.unlock();
    TellMessage(info);
    lock.lock();
  }
  lock.unlock();
  const auto ext = RoomModule::GetModule(userID_)->GetExtInterface();
  const std::lock_guard door(Door());
  const auto room = PushedRoom();
  if (!ext || !room) return;
  room->changed = true;  // another device of the user's may have heard of it
  ext->AddListener(roomID_, shared_from_this());
  if (const auto document = Find<TEQODocument>()) document->Return();
}

// ---- The room ----

void TEQORoomChannel::getRoomDetail(std::function<void(const std::optional<TEQORoomBasicInfo>&)> callback) {
  CallModule<RoomModule>(
      userID_, &RoomRpcInterface::GetRoomDetail, {roomID_},
      [callback](const GetRoomDetailRsp& detail) { Run(callback, halvern::ToBasicInfo(detail)); },
      [callback](const std::string&) { Run(callback, std::nullopt); });
}

void TEQORoomChannel::updateRoomTitle(const std::string& title, OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogInfo("TEQORoomChannel::updateRoomTitle(%@) by %@", title, userID_);
  CallModule<RoomModule>(userID_, &RoomRpcInterface::UpdateRoomTitle, {roomID_, title},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORoomChannel::updateRoomNotice(const std::string& notice, OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogInfo("TEQORoomChannel::updateRoomNotice(%@) by %@", notice, userID_);
  CallModule<RoomModule>(userID_, &RoomRpcInterface::UpdateRoomNotice, {roomID_, notice},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORoomChannel::getRoomUserListWithPageNum(
    std::int32_t pageNum, std::int32_t pageSize,
    std::function<void(const TEQORoomChannelUserListResponse&)> onSuccess, OnFailure onFailure) {
  TEQOLogInfo("TEQORoomChannel::getRoomUserList(%d, %d) by %@", pageNum, pageSize, userID_);
  CallModule<RoomModule>(
      userID_, &RoomRpcInterface::GetRoomUserList, {roomID_, pageNum, pageSize},
      [onSuccess = std::move(onSuccess)](const GetRoomUserListRsp& rsp) {
        TEQORoomChannelUserListResponse users{rsp.total, {}, rsp.hasMore};
        for (const RoomUserModel& user : rsp.userList)
          users.userList.push_back({user.openId, user.nick, user.role, user.extension});
        Run(onSuccess, users);
      },
      std::move(onFailure));
}

void TEQORoomChannel::kickRoomUserWithUserID(const std::string& userID, OnSuccess onSuccess,
                                             OnFailure onFailure) {
  kickRoomUserWithUserID(userID, 300, std::move(onSuccess), std::move(onFailure));
}

void TEQORoomChannel::kickRoomUserWithUserID(const std::string& userID, std::int32_t kickedSeconds,
                                             OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogInfo("TEQORoomChannel::kickRoomUser(%@, %d) by %@", userID, kickedSeconds, userID_);
  CallModule<RoomModule>(userID_, &RoomRpcInterface::KickRoomUser, {roomID_, userID, kickedSeconds},
                         IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

// ---- Pushes: the service's numbers become the host's, and what isn't in a table is dropped ----

namespace {

struct Code {
  std::int32_t pushed;
  std::int64_t type;
};
constexpr Code kRoom[] = {
    {20000, TEQORoomMessageUserEntered},  {20001, TEQORoomMessageUserLeft},
    {20002, TEQORoomMessageTitleUpdated}, {20003, TEQORoomMessageNoticeUpdated},
    {20004, TEQORoomMessageUserKicked},   {20005, TEQORoomMessagePluginInstanceChanged}};
constexpr Code kChat[] = {{10000, TEQORoomMessageCommentReceived},
                          {10001, TEQORoomMessageLikeReceived},
                          {10002, TEQORoomMessageUserMuted},
                          {10003, TEQORoomMessageAllMuted},
                          {30000, TEQORoomMessageCustomReceived}};
constexpr Code kLive[] = {{1001, 0x2000}, {1002, 0x2001}, {1003, 0x2002}, {1005, 0x2003}, {1006, 0x2004}};
constexpr Code kRtc[] = {{1, 0x3000}, {2, 0x3001}, {3, 0x3002}, {4, 0x3003},  {5, 0x3004},  {6, 0x3005},
                         {7, 0x3006}, {8, 0x3007}, {9, 0x3008}, {10, 0x3009}, {11, 0x300A}, {12, 0x300B}};
constexpr Code kClass[] = {{1, 0x4000}, {2, 0x4001}};

constexpr std::int64_t kUnknown = -1;
std::int64_t TypeIn(std::span<const Code> codes, std::int32_t pushed) {
  for (const Code& code : codes)
    if (code.pushed == pushed) return code.type;
  return kUnknown;
}

platform::Value Parse(const std::string& json) {
  return platform::ParseJson(json).value_or(platform::Value());
}

}  // namespace

void TEQORoomChannel::Pass(std::int64_t log_level, std::int64_t type, const RoomNotificationModel& message,
                           const std::string& data) {
  // What people write to each other is nobody else's business, and data may hold addresses with their keys.
  TEQOLog(log_level, "TEQORoomChannel::message(%@) type(%d) data(%d bytes)", message.messageId, message.type,
          message.data.size());
  if (type == kUnknown) return;
  platform::Dict info{{"type", type}, {"message_id", message.messageId}, {"data", data}};
  std::unique_lock lock(mutex_);
  if (!room_->entries) return;
  if (!hears_) return unheard_.push_back(std::move(info));
  lock.unlock();
  TellMessage(info);
}

void TEQORoomChannel::TellMessage(const platform::Dict& info) const {
  if (const auto host = delegate())
    halvern::CallHost([&] { host->onTEQORoomChannelEvent(TEQORoomChannelEventMessageReceived, info); });
}

// Lives and conferences have messages that name the new one. A whiteboard has none, so its component looks
// for it in the room's detail once the room has changed.
void TEQORoomChannel::OnRoomMessage(const RoomNotificationModel& message) {
  const std::int64_t type = TypeIn(kRoom, message.type);
  const auto room = type == TEQORoomMessagePluginInstanceChanged ? PushedRoom() : nullptr;
  if (room) room->changed = true;
  Pass(TEQOLoggerManager::kInfo, type, message, message.data);
}

void TEQORoomChannel::OnChatMessage(const RoomNotificationModel& message) {
  Pass(TEQOLoggerManager::kInfo, TypeIn(kChat, message.type), message, message.data);
}

// The new live is there before its event, and the player of whoever watches goes along.
void TEQORoomChannel::OnLiveMessage(const RoomNotificationModel& message) {
  const std::int64_t type = TypeIn(kLive, message.type);
  if (const auto room = PushedRoom()) {
    if (type == TEQORoomMessageLiveCreated) room->liveID = Parse(message.data).ToDict()["liveId"].ToText();
    const auto player = Find<TEQOLivePlayer>();
    if (player && type == TEQORoomMessageLiveStarted) player->notifyLivePushStart(true);
    if (player && type == TEQORoomMessageLiveStopped) player->notifyLivePushStart(false);
  }
  Pass(TEQOLoggerManager::kInfo, type, message, "");
}

void TEQORoomChannel::OnRtcMessage(const RoomNotificationModel& message) {
  const std::int64_t type = TypeIn(kRtc, message.type);
  if (type == TEQORoomMessageConferenceChanged) {
    const platform::Value data = Parse(message.data);
    const auto* conference = data.ToDict()["confInfoModel"].If<platform::Dict>();
    const auto room = PushedRoom();
    if (conference && room) room->conferenceID = (*conference)["confId"].ToText();
  }
  Pass(TEQOLoggerManager::kDebug, type, message, message.data);
}

void TEQORoomChannel::OnClassSceneMessage(const RoomNotificationModel& message) {
  Pass(TEQOLoggerManager::kDebug, TypeIn(kClass, message.type), message, message.data);
}

// These are for the room's documents, not for the host.
void TEQORoomChannel::OnDocMessage(const RoomNotificationModel& message) {
  constexpr std::int32_t kConverted = 2002;
  const auto document = message.type == kConverted ? Find<TEQODocument>() : nullptr;
  if (document) document->notifyCompletionOfDocumentFormatConversion(message.data);
  Pass(TEQOLoggerManager::kDebug, kUnknown, message, "");
}
