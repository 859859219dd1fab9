// Entering and leaving rooms, their details and users, and the instances of their plugins.
#pragma once
#include "roomsdk/network/module.h"
#include "roomsdk/network/plugin.h"
#include "roomsdk/network/room_notification.h"

namespace tessmar::room {

// clang-format off
struct EnterRoomReq { std::string roomId, nick, role; StringMap extension; };
struct EnterRoomRsp {};
struct LeaveRoomReq { std::string roomId; };
struct LeaveRoomRsp {};
struct GetRoomDetailReq { std::string roomId; };
struct PluginInstance { std::string pluginId, instanceId; std::int64_t createTime = 0; StringMap extension; };
struct GetRoomDetailRsp {
  std::string roomId, title, notice, ownerId;
  int uv = 0, onlineCount = 0;
  std::vector<PluginInstance> pluginInstanceModelList;
  int pv = 0;
  StringMap extension;
  StringList adminIdList;
};
struct UpdateRoomTitleReq { std::string roomId, title; };
struct UpdateRoomTitleRsp {};
struct UpdateRoomNoticeReq { std::string roomId, notice; };
struct UpdateRoomNoticeRsp {};
struct KickRoomUserReq { std::string roomId, kickUser; int blockTime = 0; };
struct KickRoomUserRsp { int interval = 0; };
struct GetRoomUserListReq { std::string roomId; int pageNum = 0, pageSize = 0; };
struct RoomUserModel { std::string userId, nick, role; StringMap extension; std::string openId; };
struct GetRoomUserListRsp { int total = 0; std::vector<RoomUserModel> userList; bool hasMore = false; };
struct GetRoomListReq { std::string domain; int pageNum = 0, pageSize = 0; };
struct RoomBasicInfo { std::string roomId, title, ownerId, domain; };
struct GetRoomListRsp { std::vector<RoomBasicInfo> roomInfoList; int total = 0; bool hasMore = false; };
// clang-format on

using EnterRoomCb = Callback<EnterRoomRsp>;
using LeaveRoomCb = Callback<LeaveRoomRsp>;
using GetRoomDetailCb = Callback<GetRoomDetailRsp>;
using UpdateRoomTitleCb = Callback<UpdateRoomTitleRsp>;
using UpdateRoomNoticeCb = Callback<UpdateRoomNoticeRsp>;
using KickRoomUserCb = Callback<KickRoomUserRsp>;
using GetRoomUserListCb = Callback<GetRoomUserListRsp>;
using GetRoomListCb = Callback<GetRoomListRsp>;
using CreateInstanceCb = Callback<CreateInstanceRsp>;
using DestroyInstanceCb = Callback<DestroyInstanceRsp>;

class RoomRpcInterface : public RpcInterface {
 public:
  static constexpr auto module_name = "room";
  using RpcInterface::RpcInterface;

  Call<EnterRoomReq, EnterRoomRsp> EnterRoom{this, "RoomInteract/enterRoom"};
  Call<LeaveRoomReq, LeaveRoomRsp> LeaveRoom{this, "RoomInteract/leaveRoom"};
  Call<GetRoomDetailReq, GetRoomDetailRsp> GetRoomDetail{this, "RoomInteract/getRoomDetail"};
  Call<UpdateRoomTitleReq, UpdateRoomTitleRsp> UpdateRoomTitle{this, "RoomInteract/updateRoomTitle"};
  Call<UpdateRoomNoticeReq, UpdateRoomNoticeRsp> UpdateRoomNotice{this, "RoomInteract/updateRoomNotice"};
  Call<KickRoomUserReq, KickRoomUserRsp> KickRoomUser{this, "RoomInteract/kickRoomUser"};
  Call<GetRoomUserListReq, GetRoomUserListRsp> GetRoomUserList{this, "RoomOnline/getRoomUserList"};
  Call<GetRoomListReq, GetRoomListRsp> GetRoomList{this, "RoomOnline/getRoomList"};
  Call<CreateInstanceReq, CreateInstanceRsp> CreateInstance{this, "RoomPlugin/createInstance"};
  Call<DestroyInstanceReq, DestroyInstanceRsp> DestroyInstance{this, "RoomPlugin/destroyInstance"};
};

class RoomPushReceiver;

/// The room module's other side: instances of plugins, and the pushes of all modules.
class RoomExtInterface : public RpcInterface, public ExtInterface {
 public:
  explicit RoomExtInterface(const WQXUserId& user);

  /// Who hears the room's pushes; none for nobody. A listener takes the place of the one before, which gets
  /// it back when this one is removed, if it is still in use by then. One that is only added waits behind all
  /// others. Adding and removing one return whether the room has another. From any thread, from inside a
  /// callback too; a message that is on its way still arrives.
  void SetListener(const std::string& room_id, std::shared_ptr<RoomNotificationListener> listener);
  bool AddListener(const std::string& room_id, const std::shared_ptr<RoomNotificationListener>& listener);
  bool RemoveListener(const std::string& room_id, const RoomNotificationListener* mine);

  Call<CreateLiveReq, CreateLiveRsp> CreateLive{this, "RoomPlugin/createInstance"};
  Call<DestroyLiveReq, DestroyLiveRsp> DestroyLive{this, "RoomPlugin/destroyInstance"};
  Call<CreateRtcReq, CreateRtcRsp> CreateRtc{this, "RoomPlugin/createInstance"};
  Call<DestroyRtcReq, DestroyRtcRsp> DestroyRtc{this, "RoomPlugin/destroyInstance"};
  Call<CreateChatReq, CreateChatRsp> CreateChat{this, "RoomPlugin/createInstance"};
  Call<DestroyChatReq, DestroyChatRsp> DestroyChat{this, "RoomPlugin/destroyInstance"};
  Call<CreateWhiteboardReq, CreateWhiteboardRsp> CreateWhiteboard{this, "RoomPlugin/createInstance"};
  Call<DestroyWhiteboardReq, DestroyWhiteboardRsp> DestroyWhiteboard{this, "RoomPlugin/destroyInstance"};

  // The engine's hooks
  static std::vector<WQXSyncProtocolInfo> SyncProtocols() {
    return {{"para", 10001, "room", 1}, {"synca", 70, "room", 0}, {"syncb", 70, "room", 0}};
  }
  void Initialize() override;
  void Uninitialize() override;

 private:
  std::shared_ptr<wqx::WQXSyncService> FindSyncService() const;

  const std::string uid_;
  const std::shared_ptr<RoomPushReceiver> receiver_;  // the sync service holds it too
};

using RoomModule = Module<RoomRpcInterface, RoomExtInterface>;

}  // namespace tessmar::room
