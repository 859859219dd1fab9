// Conferences: joining, members, co-hosting, layouts, the relayed live stream and recording.
#pragma once
#include "roomsdk/network/module.h"

namespace tessmar::rtc {
using namespace network_module_helper;

// clang-format off
struct GetTokenReq { std::string confId; };
// These records are aggregates, so the order of their members matters to whoever fills them by
// position: RtcMuteUserReq{"c1", "u2", true} sets confId, userId and open in turn. A member put in
// between shifts the values after it, and two neighbouring strings that change places still
// compile. Numbers and flags start as 0 and false, so a caller that leaves one out reports that
// value.
struct ReportJoinStatusReq {
  std::string confId, sourceId, nickname;
  int joinStatus = 0;
  std::string errorCode;
  int cameraStatus = 0, micphoneStatus = 0;
};
struct ReportLeaveStatusReq { std::string confId, errorCode; };
struct PushLiveStreamReq { std::string confId, rtmpUrl; int resolutionType = 0; };
struct StopLiveStreamReq { std::string confId; };
struct SetLayoutReq { std::string confId; StringList userIds; int model = 0; };
// SetLayoutReq names users and a model number; here each pane brings its own place, size and user
// instead. `Call` hands the values on without a look at ranges or overlaps, and a pane left at its
// defaults has no width or height.
struct Pane { float x = 0, y = 0, width = 0, height = 0; int zOrder = 0; std::string userId; };
struct SetCustomLayoutReq { std::string confId; std::vector<Pane> paneList; };
// Goes both ways: AddMembersReq sends it, while answers and pushes bring it, directly or inside a
// ConfInfoModel. A change here reaches all of them. A 0 may be a real value or just the default,
// since nothing marks a member as unset.
struct ConfUserModel {
  std::string userId, nickname, extension;
  int status = 0;
  std::string errorCode;
  int cameraStatus = 0, micphoneStatus = 0, source = 0;
  std::string sourceId, deviceId;
  std::int64_t enterTime = 0, leaveTime = 0;
  std::string tenantId;
  std::int64_t duration = 0;
  bool passiveMute = false;
};
struct AddMembersReq { std::string confId; std::vector<ConfUserModel> addedCalleeList; };
struct KickMembersReq { std::string confId; StringList kickedUserList; };
struct GetConfDetailReq { std::string confId; };
struct ApplyLinkMicReq { std::string confId; bool apply = false; };
struct ApproveLinkMicReq { std::string confId, calleeUid; bool approve = false; };
// The caller has to fill in both page numbers: left alone they stay 0, and `Call` puts in no usual
// size.
struct ListConfUserReq { std::string confId; int pageIndex = 0, pageSize = 0; };
struct ListApplyLinkMicUserReq { std::string confId; int pageIndex = 0, pageSize = 0; };
struct StartRecordReq { std::string confId; int resolutionType = 0; };
struct StopRecordReq { std::string confId; };
struct ReportRtcMuteReq { std::string confId; bool open = false; };
struct RtcMuteAllReq { std::string confId; bool open = false; };
struct OperateCameraReq { std::string confId; bool open = false; };
struct ShareScreenReq { std::string confId; bool open = false; };
struct RtcMuteUserReq { std::string confId, userId; bool open = false; };
struct CheckAllowJoinReq { std::string confId; };
struct GetTokenRsp {
  std::string mediaConfig, token, gslb, appId;
  std::int64_t timestamp = 0;
  std::string nonce;
};
struct ConfInfoModel {
  std::string tenantId, appId, roomId, confId;
  std::vector<ConfUserModel> userList;
  std::string title;
  int status = 0;
  std::int64_t preStartTime = 0, preEndTime = 0, startTime = 0, endTime = 0, duration = 0;
  int source = 0;
  std::string sourceId, extension, anchorId, anchorNickname, playbackUrl;
  bool muteAll = false;
};
struct ReportJoinStatusRsp {
  ConfInfoModel confInfo;
  // The period is in milliseconds. This interface has no timer and sends nothing by itself, so any
  // heartbeat is up to the caller.
  std::int64_t version = 0, heartBeatPeriodMillis = 0;
  // Pairs the member `confInfo` with its other name, `confInfoModel`. The first text has to match
  // the member's name, so whoever renames the member must change it here and in GetConfDetailRsp
  // too.
  static constexpr Rename renames[] = {{"confInfo", "confInfoModel"}};
};
struct ReportLeaveStatusRsp { std::int64_t version = 0; };
struct AddMembersRsp { std::int64_t version = 0; };
struct KickMembersRsp { std::int64_t version = 0; };
struct GetConfDetailRsp {
  ConfInfoModel confInfo;
  std::int64_t version = 0;
  static constexpr Rename renames[] = {{"confInfo", "confInfoModel"}};
};
struct ListConfUserRsp { std::vector<ConfUserModel> userList; bool hasMore = false; int totalCount = 0; };
struct ListApplyLinkMicUserRsp {
  std::vector<ConfUserModel> userList;
  bool hasMore = false;
  int totalCount = 0;
};
// A refusal is an answer like any other: it reaches the success callback with `allow` false, not
// the failure one as a WQXError. Callers have to look at `allow` before they go on; it starts as
// false, so a record that was never filled in refuses.
struct CheckAllowJoinRsp { bool allow = false; std::string code, reason; };
// For the calls with such empty records the outcome itself is the whole answer. Each still has a
// record of its own, which makes its Callback a type of its own: one class can derive from several
// and tell their OnSuccess overloads apart. OnFailure has the same signature in all of them, so a
// single override would serve them together.
struct PushLiveStreamRsp {};
struct StopLiveStreamRsp {};
struct SetLayoutRsp {};
struct SetCustomLayoutRsp {};
struct ApplyLinkMicRsp {};
struct ApproveLinkMicRsp {};
struct StartRecordRsp {};
struct StopRecordRsp {};
struct ReportRtcMuteRsp {};
struct RtcMuteAllRsp {};
struct OperateCameraRsp {};
struct ShareScreenRsp {};
struct RtcMuteUserRsp {};

// What the room's pushes of this plugin hold. These records declare their shapes for whoever reads the pushes'
// JSON text: no code here does.
struct UserStatusChangeMessage {
  // This is a member of the message's own text. The `type` in RoomNotificationModel is another
  // one, read from the body around that text, and is 0 if it is missing there or no integer.
  int type = 0;
  std::int64_t version = 0;
  std::string confId;
  std::vector<ConfUserModel> userList;
};
// Here `confInfo` has no second name, unlike in the answers that declare `renames`.
struct ConfStatusChangeMessage { int type = 0; std::int64_t version = 0; int status = 0; ConfInfoModel confInfo; };
struct InviteMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string callee;
  ConfUserModel caller;
  ConfInfoModel confInfo;
};
struct CommandMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string confId;
  int commandType = 0;
  std::string commandContent;
  ConfUserModel commandUser;
};
struct StopRingingMessage { int type = 0; std::int64_t version = 0; std::string confId; };
// The mute messages differ in the name of their flag: `open`, `positiveMute`, `passiveMute` or
// `muteAll`. They can't stand in for each other, even where the other members are the same.
struct MuteMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string confId;
  StringList userList;
  bool open = false;
};
struct CameraMessage { int type = 0; std::int64_t version = 0; std::string confId, userId; bool open = false; };
struct ShareScreenMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string confId, userId;
  bool open = false;
};
struct PositiveMuteMicMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string confId;
  StringList userList;
  bool positiveMute = false;
};
struct PassiveMuteMicMessage {
  int type = 0;
  std::int64_t version = 0;
  std::string confId;
  StringList userList;
  bool passiveMute = false;
};
struct MuteAllMicMessage { int type = 0; std::int64_t version = 0; std::string confId; bool muteAll = false; };
// clang-format on

using GetTokenCb = Callback<GetTokenRsp>;
using ReportJoinStatusCb = Callback<ReportJoinStatusRsp>;
using ReportLeaveStatusCb = Callback<ReportLeaveStatusRsp>;
using PushLiveStreamCb = Callback<PushLiveStreamRsp>;
using StopLiveStreamCb = Callback<StopLiveStreamRsp>;
using SetLayoutCb = Callback<SetLayoutRsp>;
using SetCustomLayoutCb = Callback<SetCustomLayoutRsp>;
using AddMembersCb = Callback<AddMembersRsp>;
using KickMembersCb = Callback<KickMembersRsp>;
using GetConfDetailCb = Callback<GetConfDetailRsp>;
using ApplyLinkMicCb = Callback<ApplyLinkMicRsp>;
using ApproveLinkMicCb = Callback<ApproveLinkMicRsp>;
using ListConfUserCb = Callback<ListConfUserRsp>;
using ListApplyLinkMicUserCb = Callback<ListApplyLinkMicUserRsp>;
using StartRecordCb = Callback<StartRecordRsp>;
using StopRecordCb = Callback<StopRecordRsp>;
using ReportRtcMuteCb = Callback<ReportRtcMuteRsp>;
using RtcMuteAllCb = Callback<RtcMuteAllRsp>;
using OperateCameraCb = Callback<OperateCameraRsp>;
using ShareScreenCb = Callback<ShareScreenRsp>;
using RtcMuteUserCb = Callback<RtcMuteUserRsp>;
using CheckAllowJoinCb = Callback<CheckAllowJoinRsp>;

// Each operation is a member object that is called like a method and passes its path to
// RpcInterface::Send. An instance must be owned by a shared_ptr: Send keeps only a weak pointer to
// it, and without an owner that is empty, so even a good answer would end as a failed call.
class RtcRpcInterface : public RpcInterface {
 public:
  // The same text as PluginType::RTC, under which the pushes arrive, but no code ties the two
  // together: a change to one leaves the other as it was.
  static constexpr auto module_name = "rtc";
  using RpcInterface::RpcInterface;

  // Each `Call` holds a plain pointer to this interface, so a copy of one must not outlive it. The
  // path is kept as a view, which a literal outlasts. With no name given, the log makes one from
  // the path: "RtcRyx/getToken" becomes GetToken, for which the operation has to begin with a
  // small letter. If nobody carries the call, the failure has domain 0 and code 100010, because
  // "ServiceShutdown" doesn't begin with a number.
  Call<GetTokenReq, GetTokenRsp> GetToken{this, "RtcRyx/getToken"};
  Call<ReportJoinStatusReq, ReportJoinStatusRsp> ReportJoinStatus{this, "RtcRyx/reportJoinStatus"};
  Call<ReportLeaveStatusReq, ReportLeaveStatusRsp> ReportLeaveStatus{this, "RtcRyx/reportLeaveStatus"};
  Call<PushLiveStreamReq, PushLiveStreamRsp> PushLiveStream{this, "RtcRyx/pushLiveStream"};
  Call<StopLiveStreamReq, StopLiveStreamRsp> StopLiveStream{this, "RtcRyx/stopLiveStream"};
  Call<SetLayoutReq, SetLayoutRsp> SetLayout{this, "RtcRyx/setLayout"};
  Call<SetCustomLayoutReq, SetCustomLayoutRsp> SetCustomLayout{this, "RtcRyx/setCustomLayout"};
  Call<AddMembersReq, AddMembersRsp> AddMembers{this, "RtcRyx/addMembers"};
  Call<KickMembersReq, KickMembersRsp> KickMembers{this, "RtcRyx/kickMembers"};
  Call<GetConfDetailReq, GetConfDetailRsp> GetConfDetail{this, "RtcRyx/getConfDetail"};
  Call<ApplyLinkMicReq, ApplyLinkMicRsp> ApplyLinkMic{this, "RtcRyx/applyLinkMic"};
  Call<ApproveLinkMicReq, ApproveLinkMicRsp> ApproveLinkMic{this, "RtcRyx/approveLinkMic"};
  Call<ListConfUserReq, ListConfUserRsp> ListConfUser{this, "RtcRyx/listConfUser"};
  Call<ListApplyLinkMicUserReq, ListApplyLinkMicUserRsp> ListApplyLinkMicUser{this,
                                                                              "RtcRyx/listApplyLinkMicUser"};
  Call<StartRecordReq, StartRecordRsp> StartRecord{this, "RtcRyx/startRecord"};
  Call<StopRecordReq, StopRecordRsp> StopRecord{this, "RtcRyx/stopRecord"};
  Call<ReportRtcMuteReq, ReportRtcMuteRsp> ReportRtcMute{this, "RtcRyx/reportRtcMute"};
  Call<RtcMuteAllReq, RtcMuteAllRsp> RtcMuteAll{this, "RtcRyx/rtcMuteAll"};
  Call<OperateCameraReq, OperateCameraRsp> OperateCamera{this, "RtcRyx/operateCamera"};
  Call<ShareScreenReq, ShareScreenRsp> ShareScreen{this, "RtcRyx/shareScreen"};
  Call<RtcMuteUserReq, RtcMuteUserRsp> RtcMuteUser{this, "RtcRyx/rtcMuteUser"};
  Call<CheckAllowJoinReq, CheckAllowJoinRsp> CheckAllowJoin{this, "RtcRyx/checkAllowJoin"};
};

using RtcModule = Module<RtcRpcInterface>;

}  // namespace tessmar::rtc
