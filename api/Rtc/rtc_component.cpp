/*
 * Takes one user in and out of a conference by driving an engine, called by operation names, and
 * telling a service over RPC what came of it. A join runs from joinChannel through GetToken and
 * EnterConference to the engine, whose answer comes back through the operations table to
 * JoinEnded, which reports it. The number in join_ marks the latest join or leave, so that late
 * answers to older ones are dropped, and stay_ holds the conference wanted and the one the service
 * counts the user in. Engine callbacks also feed peers_, the monitoring sample and the delegate's
 * events.
 */
#include "api/Rtc/rtc_component.h"

#include "api/Rtc/rtc_report.h"
#include "nolm/base/text.h"
#include "roomsdk/network/room.h"

using namespace halvern::rtc;
using namespace tessmar::rtc;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Later;
using halvern::Run;
using halvern::WithoutQueries;
using nolm::base::TextF;
using tessmar::room::RoomExtInterface;

namespace {

/// What the heartbeat tells of the user in a conference.
TEQOMonitorHubRTCModel& Sample() { return *TEQOMonitorHubManager::sharedInstance()->rtcModel(); }

// Turns {"a", "b"} into "[a,b]". The opening bracket comes with the first user, so the list must
// not be empty; addPeers and removePeers turn empty lists away before they get here.
std::string Joined(const std::vector<std::string>& users) {
  std::string text;
  for (const auto& user : users) text += (text.empty() ? "[" : ",") + user;
  return text + "]";
}

// Part of what is exchanged with the service: sent with invitations and join reports, and compared
// with the status in its user lists. They can't be renumbered on this side alone.
constexpr int kStatusInvited = 2, kStatusJoined = 3, kStatusRefused = 4;

}  // namespace

// Leave() has no place here: its report takes shared_from_this(), which throws std::bad_weak_ptr
// once the last owner is gone. Leaving with a report is the work of StopAll, while the object is
// still owned.
TEQORTC::~TEQORTC() {
  DropEngine();
  if (!*retired_) Sample().status = 0;  // else the user may be in another conference by now
  TEQOLogDebug("TEQORTC(%p) dealloc", this);
}

void TEQORTC::StopAll() {
  StopRelay({});
  relays_.Hurry();
  recordings_.Hurry();  // the host may just have stopped one
  // Both come before Leave: a join still waiting for its conference or token finds another number
  // in join_ and stops, and ReportLeft sees that nobody wants to be in. Leave(true) then takes a
  // failed report as final, with no retry and nothing kept for a later one.
  joins_ = false;
  ++join_;
  Leave(true);
  Sample().status = 0;
}

// The task owns the engine and doesn't hold this component, so the engine lives until the main
// queue has run destroyEngine, even if the component has gone by then.
void TEQORTC::Discard(std::shared_ptr<platform::Object> engine) {
  platform::MainQueue().Post([engine = std::move(engine)] { engine->Call("destroyEngine"); });
}

// Stored first, so that the next EnterConference reads the new values. Dimensions, and audio-only
// mode if it is on, are also passed on at once; videoStreamTypeLowPublished waits for the next
// join.
void TEQORTC::setConfig(const TEQORTCConfig& config) {
  config_ = config;
  Command("setVideoDimensions:", config.videoStreamTypeHighDimensions);
  if (config.audioOnlyModeEnabled) Command("setAudioOnlyMode:", true);
}

// ---- Joining and leaving ----

void TEQORTC::joinChannel() {
  TEQOLogDebug("TEQORTC::joinChannel");
  if (IsOver("joinChannel")) return;
  joins_ = true;
  // The number of this wish travels with every later step. If this join gets 5 and leaveChannel
  // then makes it 6, the token that arrives for 5 is dropped. A second joinChannel outdates the
  // first in the same way.
  const Wish join = ++join_;
  // Creating a conference is left to the owner. Anyone else can enter just one that the room
  // already knows of, and otherwise gets both an event and an error.
  if (room_->IsOwner())
    return WithInstance(
        room_->conferenceID, &RoomExtInterface::CreateRtc,
        {.roomId = room_->id, .anchorId = room_->user, .anchorNickname = {}, .title = {}, .extension = {}},
        [](const tessmar::room::CreateRtcRsp& created) {
          ReportOf(created.conferenceId, kCreated);
          return created.conferenceId;
        },
        TEQORTCErrorFailedToCreate,
        [this, join](const std::string& conference) { GetToken(join, conference); });
  const std::string conference = room_->conferenceID();
  if (!conference.empty()) return GetToken(join, conference);
  Event(TEQORTCEventNotCreated, {{"type", "TEQORTCStatus"}, {"data", "RTC未创建"}});
  Error(TEQORTCErrorNotCreated, "Failed to join channel when no RTC here");
}

void TEQORTC::GetToken(Wish join, const std::string& conference) {
  if (join != join_) return;  // the user has left meanwhile
  // Given to UnlessGone twice, since a join has failed whether the conference is gone or the call
  // went wrong. ReportLeave differs: there a conference that is gone counts as left.
  const auto fails = Fails(TEQORTCErrorFailedToGetToken);
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::GetToken, {conference},
                        Then([this, join, conference](const GetTokenRsp& token) {
                          ReportOf(conference, kGotToken);
                          EnterConference(join, conference, token);
                        }),
                        // If it's gone, the next join doesn't ask for it again.
                        UnlessGone(room_->conferenceID, conference, fails, fails));
}

void TEQORTC::EnterConference(Wish join, const std::string& conference, const GetTokenRsp& token) {
  // Checked again, as the user may have left while the service was making the token.
  if (join != join_) return;
  const auto entry = halvern::Create("TEQORTCEngineConfig", "createConfig");
  if (!entry) return;
  // Read once, so that the whole entry comes from one configuration even if setConfig runs
  // meanwhile.
  const TEQORTCConfig config = config_();
  entry->Call("setToken:", token.token);
  entry->Call("setAppId:", token.appId);
  entry->Call("setGslb:", token.gslb);
  entry->Call("setNonce:", token.nonce);
  entry->Call("setTimestamp:", token.timestamp);
  entry->Call("setUserID:", room_->user);
  entry->Call("setUserNick:", room_->nick());
  entry->Call("setConferenceID:", conference);
  entry->Call("setAudioOnlyModeEnabled:", config.audioOnlyModeEnabled);
  entry->Call("setVideoDimensions:", config.videoStreamTypeHighDimensions);
  entry->Call("setDualStreamPublished:", config.videoStreamTypeLowPublished);
  // Just the engine leaves the old conference here. stay_.joined still names it, and JoinEnded
  // tells the service of the change once the new one has been entered.
  const std::string last = stay_().wanted;
  if (!last.empty() && last != conference) LeaveEngine(last);  // else it may refuse to join
  // Set before the join, so that the user enters with the microphone and camera as he last wanted
  // them.
  KeepLocal("muteLocalMicphone:", localMicphoneOpened_);
  KeepLocal("muteLocalCamera:", localCameraOpened_);
  Report(localCameraOpened_ ? kPreviewStarted : kPreviewStopped);

  Stay before, joining;
  // Changes the wanted conference alone and starts afresh if another thread has changed stay_ in
  // between. Going from A to B, wanted/joined runs A/A, B/A, then B/B in JoinEnded, which finds A
  // in the middle state and reports that it was left. This must precede the engine's join, because
  // JoinEnded ignores an answer while nothing is wanted.
  do {
    joining = before = stay_();
    joining.wanted = conference;
  } while (stay_.Replace(before, joining) != joining);
  Command("joinChannelWithConfig:", entry);
  // A leave that came before the loop above found nothing of this join in stay_, and the engine
  // hadn't entered yet, so it has to be made up for here. If joins_ is true again, a newer join is
  // under way and goes on by itself.
  if (join == join_ || joins_) return;
  Leave();  // the user has done so between these lines
  // KeepLocal may have turned the camera on for a user who has already left.
  Command("muteLocalCamera:", true);
}

// The engine doesn't say which conference it means, so that is taken from stay_.wanted.
void TEQORTC::JoinEnded(bool succeeded, const std::string& error) {
  const Stay before = stay_();
  const std::string& conference = before.wanted;
  if (conference.empty()) return;  // the user has left meanwhile
  const Stay now{conference, conference, true};
  // True if stay_ already showed this conference as entered. If the engine then refuses a second
  // join to it, succeeded is false but the service is still told "joined", with an empty error; a
  // refused first join is told as refused, with the engine's error.
  const bool was_joined = before == now;
  if (succeeded) {
    // If stay_ has changed since it was read above, the user has left or wants another conference,
    // and this success no longer counts.
    if (stay_.Replace(before, now) != now) return;
    if (!before.joined.empty() && before.joined != conference)
      ReportLeave(before.joined, "", "leaveChannel", {}, {});
    Event(TEQORTCEventJoined, {{"conferenceID", conference}});
    const platform::Dict size = config_().videoStreamTypeHighDimensions;
    auto& sample = Sample();
    sample.cameraImageWidth = static_cast<std::int32_t>(size["width"].ToInt());
    sample.cameraImageHeight = static_cast<std::int32_t>(size["height"].ToInt());
    sample.isHost = room_->IsOwner();
    sample.contentID = conference;
    sample.status = 1;
  }
  ReportOf(conference, kJoined, {{"error_code", error.empty() ? "0" : error}, {"error_msg", ""}});
  // An engine that is there already refuses. The service may not know of it, if an earlier report has failed.
  const bool joined = succeeded || was_joined;
  ReportJoinStatus(conference, joined, was_joined ? "" : error, localCameraOpened_, localMicphoneOpened_);
  // If the user has left between these lines, the service has heard of that first.
  if (joined && stay_() != now)
    CallModule<RtcModule>(room_->user, &RtcRpcInterface::ReportLeaveStatus, {conference, ""},
                          IgnoreAnswer({}), {});
}

// Serves both the engine's answer to a join and the user's answer to a call. A refusal goes out
// with kStatusRefused and its reason in error.
void TEQORTC::ReportJoinStatus(const std::string& conference, bool joined, const std::string& error,
                               bool camera, bool micphone) {
  CallModule<RtcModule>(
      room_->user, &RtcRpcInterface::ReportJoinStatus,
      {conference, room_->user, "", joined ? kStatusJoined : kStatusRefused, error, camera, micphone},
      IgnoreAnswer({}), Fails(TEQORTCErrorFailedToReportJoin));
}

void TEQORTC::LeaveEngine(const std::string& conference) {
  // Set before the call, because LeaveEnded isn't told which conference was left and looks it up
  // here.
  left_ = conference;
  if (const auto engine = engine_()) engine->Call("leaveChannel");
}

void TEQORTC::Leave(bool for_good) {
  // Taking and clearing the state in one step lets just one of two simultaneous leaves see the
  // joined conference and report it. Wanted may be empty while joined is not, after an earlier
  // report has failed; that conference is then reported again.
  const Stay stay = stay_.Exchange({});
  LeaveEngine(stay.wanted.empty() ? room_->conferenceID() : stay.wanted);
  if (!stay.joined.empty()) ReportLeft(stay.joined, for_good);
}

// Tells the service and sends TEQORTCEventLeft when that is settled. If the report fails, it
// either counts as left, is repeated, or is kept in stay_ for the next leave.
void TEQORTC::ReportLeft(const std::string& conference, bool for_good) {
  const auto left = [this] { Event(TEQORTCEventLeft); };
  ReportLeave(conference, "", "leaveChannel", left,
              [=, this, wish = join_.load(), ends = ends_.load()](const std::string& message) {
                // He has, whatever the service says, and may be on stage again on another visit.
                if (for_good || ends != ends_) return left();
                // wish was read when this report began. A higher join_ with joins_ false means
                // another leave, which found stay_ already empty and so reported nothing. This
                // repeats the report on its behalf with the newer number, so it goes round again
                // just when yet another leave has come.
                if (wish != join_ && !joins_)
                  return ReportLeft(conference, false);  // he has asked again meanwhile
                // Takes effect while stay_ is still empty; a new join that has put its conference
                // there is not overwritten.
                stay_.Replace({}, {"", conference});     // the next time reports it again
                Error(TEQORTCErrorFailedToReportLeave, message);
              });
}

// The service refuses it for a conference that has ended, which no message tells: then the user is out of it,
// too, and there is nothing to report.
void TEQORTC::ReportLeave(const std::string& conference, const std::string& error, const char* caller,
                          halvern::OnSuccess left, halvern::OnFailure failed) {
  // left and failed may hold a bare this, as those of ReportLeft do. The copy of self in each
  // callback keeps the component alive until the service has answered.
  const auto fail = [=, self = shared_from_this()](const std::string& message) {
    TEQOLogError("TEQORTC::%@:TEQORTCFailedToReportLeaveChannelStatus", caller);
    Run(failed, message);
  };
  CallModule<RtcModule>(
      room_->user, &RtcRpcInterface::ReportLeaveStatus, {conference, error},
      [left, self = shared_from_this()](const ReportLeaveStatusRsp&) { Run(left); },
      UnlessGone(
          room_->conferenceID, conference, [left](auto&) { Run(left); }, fail));
}

void TEQORTC::leaveChannel(bool destroyRTC) {
  TEQOLogDebug("TEQORTC::leaveChannel(%d)", destroyRTC);
  // Both are set before Leave, since ReportLeft remembers join_ as the number of this leave.
  // Raised afterwards, it would look like a second request to leave and a failed report would be
  // repeated.
  joins_ = false;
  ++join_;  // ends a join that is under way
  // Before the report, which may find out that it has ended.
  const std::string known = room_->conferenceID();
  Leave();
  if (!destroyRTC || !room_->IsOwner()) return;
  const auto destroyed = [this](const std::string& conference) {
    if (ended_.Exchange(conference) == conference) return;  // the host has called twice
    ReportOf(conference, kDestroyed);
    Event(TEQORTCEventDestroyed);
  };
  EndInstance(room_->conferenceID, &RoomExtInterface::DestroyRtc, TEQORTCErrorFailedToDestroy, destroyed,
              known);
}

// The engine's side of leaving; TEQORTCEventLeft comes from ReportLeft instead, when the service
// has been told. A failure is passed to the service with the engine's error, unless no conference
// was known when leaving.
void TEQORTC::LeaveEnded(bool succeeded, const std::string& error) {
  const std::string conference = left_();
  if (succeeded) {
    const std::lock_guard lock(peers_mutex_);
    peers_.clear();
    Sample().status = 0;
  }
  ReportOf(conference, kLeft, {{"error_code", error.empty() ? "0" : error}, {"error_msg", ""}});
  if (!succeeded && !conference.empty())
    ReportLeave(conference, error, "reportLeaveChannelSucceeded", {}, Fails(TEQORTCErrorFailedToReportLeave));
}

// ---- Who is in the conference ----

void TEQORTC::addPeers(const std::vector<std::string>& userIDs) {
  if (userIDs.empty()) return TEQOLogError("addRTCPeers error with invalid user id.");
  // The conference is kept in the request and reused in the answer, so that the report names the
  // one the users were invited to, even if the room has another by then.
  AddMembersReq request{.confId = room_->conferenceID(), .addedCalleeList = {}};
  for (const auto& user : userIDs) {
    ConfUserModel& invited = request.addedCalleeList.emplace_back();
    // The caller gives ids alone, so the id serves as the nickname, too.
    invited.userId = invited.nickname = user;
    invited.status = kStatusInvited;
  }
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::AddMembers, request,
                        Then([conference = request.confId, userIDs](const AddMembersRsp&) {
                          ReportOf(conference, kInvited, {{"user_list", Joined(userIDs)}});
                        }),
                        Fails(TEQORTCErrorFailedToAddPeers));
}

void TEQORTC::removePeers(const std::vector<std::string>& userIDs) {
  if (userIDs.empty()) return TEQOLogError("removeRTCPeers error with invalid user id.");
  // Read once, so that the request and the later report name the same conference.
  const std::string conference = room_->conferenceID();
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::KickMembers, {conference, userIDs},
                        Then([conference, userIDs](const KickMembersRsp&) {
                          ReportOf(conference, kRemoved, {{"user_list", Joined(userIDs)}});
                        }),
                        Fails(TEQORTCErrorFailedToRemovePeers));
}

// Approval takes two calls: once the service has accepted it, the applicant is invited through
// addPeers, which reports its own failure under another error code. A rejection ends with the
// first call.
void TEQORTC::approveJoiningApplication(bool approve, const std::string& fromPeer) {
  TEQOLogDebug("TEQORTC::approveJoiningApplication(%d, %@)", approve, fromPeer);
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::ApproveLinkMic,
                        {room_->conferenceID(), fromPeer, approve},
                        Then([this, approve, fromPeer](const ApproveLinkMicRsp&) {
                          if (approve) addPeers({fromPeer});
                        }),
                        Fails(TEQORTCErrorFailedToApprove));
}

void TEQORTC::applyForJoining(bool apply) {
  TEQOLogDebug("TEQORTC::applyForJoining(%d)", apply);
  const std::string conference = room_->conferenceID();
  if (conference.empty()) return Error(TEQORTCErrorFailedToApply, "invalid rtc id.");
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::ApplyLinkMic, {conference, apply}, IgnoreAnswer({}),
                        Fails(TEQORTCErrorFailedToApply));
}

// Tells the service of the answer but doesn't enter the conference; that takes joinChannel.
// Declining is sent as kStatusRefused with "reject_invite".
void TEQORTC::acceptCall(bool accept) {
  TEQOLogDebug("TEQORTC::acceptCall(%d)", accept);
  const std::string conference = room_->conferenceID();
  ReportOf(conference, kAnswered, {{"apply", accept ? "true" : "false"}});
  ReportJoinStatus(conference, accept, accept ? "" : "reject_invite");
}

void TEQORTC::queryCurrentPeerListWithType(
    std::int64_t type, std::int32_t pageNum, std::int32_t pageSize,
    std::function<void(const TEQORoomChannelUserListResponse&)> onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::queryCurrentPeerList(%d)", type);
  // Runs at once and may therefore refer to the parameters. The two callbacks inside it copy what
  // they need, because the service may answer after this method has returned.
  const auto query = [&](auto call, const char* name) {
    const auto answered = [onSuccess, type](const auto& rsp) {
      TEQORoomChannelUserListResponse users{rsp.totalCount, {}, rsp.hasMore};
      for (const ConfUserModel& user : rsp.userList)
        if (type == TEQORTCPeerListTypeApplied || user.status == kStatusJoined)  // not those just invited
          users.userList.push_back({user.userId,
                                    user.nickname,
                                    {},
                                    {{"userNick", user.nickname},
                                     {"cameraOpen", std::to_string(user.cameraStatus)},
                                     {"micOpen", std::to_string(user.micphoneStatus)}}});
      // Counts the users left on this page, as the service's total may include some who were just
      // invited. With a total of 12 and a page of 5 users, 3 of them joined, the caller gets 3,
      // while hasMore stays as the service told it.
      if (type == TEQORTCPeerListTypeJoined) users.totalCount = static_cast<int>(users.userList.size());
      Run(onSuccess, users);
    };
    CallModule<RtcModule>(room_->user, call, {room_->conferenceID(), pageNum, pageSize}, answered,
                          [name, onFailure](const std::string& message) {
                            Run(onFailure, TextF("%@ failed when %@", name, message));
                          });
  };
  // Type has to be one of these two; another value makes no call and runs neither callback.
  if (type == TEQORTCPeerListTypeJoined) query(&RtcRpcInterface::ListConfUser, "listConfUser");
  if (type == TEQORTCPeerListTypeApplied)
    query(&RtcRpcInterface::ListApplyLinkMicUser, "listApplyLinkMicUser");
}

// ---- Sound and pictures ----

/// The wish counts at once, for a join that begins at the same time; it is taken back when the engine fails.
std::int32_t TEQORTC::OpenLocal(const char* mute_operation, std::atomic<bool>& opened, bool open) {
  const bool before = opened.exchange(open);
  // The flag says "opened" while the engine takes "mute", hence the negation.
  // muteLocalMicphone(true) stores false and sends true; a result other than 0 puts the earlier
  // flag back.
  const auto result = static_cast<std::int32_t>(Command(mute_operation, !open).ToInt());
  if (result != 0) opened = before;
  return result;
}

/// Sets the engine as the user wants it, who may change it meanwhile.
void TEQORTC::KeepLocal(const char* mute_operation, const std::atomic<bool>& opened) {
  bool open;
  do {
    // Read before the command and compared after it. If the user mutes while the engine is being
    // told to unmute, the flag no longer equals open and a second round mutes it.
    open = opened;
    Command(mute_operation, !open);
  } while (open != opened);
}

// Settles a mute in one of three ways: an engine error goes to onFailure, success outside a
// conference goes to onSuccess without asking the service, and otherwise the service's answer
// decides. std::type_identity_t keeps request out of template deduction, so that callers can pass
// a braced list and Req comes from call alone.
template <class Req, class Rsp>
void TEQORTC::TellOfMute(const char* what, std::int32_t engine_result, bool joined,
                         network_module_helper::Call<Req, Rsp> RtcRpcInterface::*call,
                         const std::type_identity_t<Req>& request, OnSuccess onSuccess, OnFailure onFailure) {
  if (engine_result != 0)
    return Later(std::move(onFailure),
                 TextF("Failed to mute %@ with internal error(%d).", what, engine_result));
  if (!joined) return Later(std::move(onSuccess));
  CallModule<RtcModule>(room_->user, call, request, IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORTC::muteLocalMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) {
  const auto result = OpenLocal("muteLocalMicphone:", localMicphoneOpened_, !mute);
  // Read after the flag has been set, while JoinEnded updates stay_ first and reads the flag
  // afterwards. So when a join ends at the same moment, at least one of the two sees the other's
  // change and the service learns the right state.
  const std::string conference = stay_().joined;
  TellOfMute("local micphone", result, !conference.empty(), &RtcRpcInterface::ReportRtcMute,
             {conference, !mute}, std::move(onSuccess), std::move(onFailure));
}

// Goes the same way as the microphone, including the order of flag and stay_. The service is sent
// "opened", not "muted", hence !mute.
void TEQORTC::muteLocalCamera(bool mute, OnSuccess onSuccess, OnFailure onFailure) {
  const auto result = OpenLocal("muteLocalCamera:", localCameraOpened_, !mute);
  const std::string conference = stay_().joined;
  TellOfMute("local camera", result, !conference.empty(), &RtcRpcInterface::OperateCamera,
             {conference, !mute}, std::move(onSuccess), std::move(onFailure));
  Report(mute ? kPreviewStopped : kPreviewStarted);
}

void TEQORTC::muteRemoteMicphone(bool mute, const std::string& remotePeer, OnSuccess onSuccess,
                                 OnFailure onFailure) {
  // Left to the owner. For anyone else, or without a peer, nothing is done and neither callback
  // runs.
  if (remotePeer.empty() || !room_->IsOwner()) return;
  // No local flag is kept for others' sound, so there is nothing to take back on failure. joined
  // is passed as true: the service is asked even if the owner isn't in the conference himself.
  const auto result = Command("muteRemoteAudioPlaying:remotePeer:", mute, remotePeer).ToInt();
  TellOfMute("remote micphone", static_cast<std::int32_t>(result), true, &RtcRpcInterface::RtcMuteUser,
             {room_->conferenceID(), remotePeer, !mute}, std::move(onSuccess), std::move(onFailure));
}

void TEQORTC::muteAllRemoteMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) {
  if (!room_->IsOwner()) return;
  const auto result = Command("muteAllRemoteAudioPlaying:", mute).ToInt();
  TellOfMute("all remote micphone", static_cast<std::int32_t>(result), true, &RtcRpcInterface::RtcMuteAll,
             {room_->conferenceID(), !mute}, std::move(onSuccess), std::move(onFailure));
}

void TEQORTC::subscribeRemoteVideoStream(bool subscribe, std::int64_t type, const std::string& fromUser) {
  Command("subscribeRemoteVideoStream:type:fromUser:", subscribe, type, fromUser);
  Report(subscribe ? kStreamShown : kStreamHidden, {{"tartget_uid", fromUser}});
}

std::int32_t TEQORTC::startScreenShare(const std::string& group) {
  const auto result = static_cast<std::int32_t>(Command("startScreenShare:", group).ToInt());
  // The service hears of a share just when the engine has started it, whereas stopScreenShare
  // tells it of the end whatever the engine returns.
  if (result == 0) ShareScreen(true);
  return result;
}

std::int32_t TEQORTC::stopScreenShare() {
  const auto result = static_cast<std::int32_t>(Command("stopScreenShare").ToInt());
  ShareScreen(false);
  return result;
}

// A failure is logged and not passed on; the callers return the engine's result alone.
void TEQORTC::ShareScreen(bool open) {
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::ShareScreen, {room_->conferenceID(), open},
                        IgnoreAnswer({}), [open](const std::string& message) {
                          TEQOLogError("TEQORTC::rtcRpcInterface shareScreenWithBlock:%@ failure(%@)",
                                       open ? "YES" : "NO", message);
                        });
}

// ---- What the engine calls ----

const platform::Operations& TEQORTC::operations() const {
  // Built on first use, shared by all instances and never freed, so it can't be destroyed at exit
  // while an engine still calls. The colons in each name match the parameters of its method:
  // "reportJoinChannelSucceeded:errorCode:" has two, as JoinEnded takes two.
  static const auto& table = *new platform::Operations{
      Hears("reportJoinChannelSucceeded:errorCode:", &TEQORTC::JoinEnded),
      Hears("reportLeaveChannelSucceeded:errorCode:", &TEQORTC::LeaveEnded),
      Hears("onRTCEngineError:message:", &TEQORTC::Fail),
      Hears("onLocalPreviewStarted", &TEQORTC::PreviewStarted),
      Hears("onRTCEngineNetworkConnectionLost", &TEQORTC::ConnectionLost),
      Hears("onRTCEngineNetworkReconnectStart", &TEQORTC::ReconnectStarted),
      Hears("onRTCEngineNetworkReconnectSuccess", &TEQORTC::ReconnectSucceeded),
      Hears("onRTCEngineNetworkConnectFailed", &TEQORTC::ConnectFailed),
      Hears("onRemotePeerCameraViewAvailable:view:", &TEQORTC::ViewAvailable<TEQORTCViewTypeCamera>),
      Hears("onRemotePeerCameraViewUnavailable:", &TEQORTC::ViewUnavailable<TEQORTCViewTypeCamera>),
      Hears("onRemotePeerScreenShareViewAvailable:view:",
            &TEQORTC::ViewAvailable<TEQORTCViewTypeScreenShare>),
      Hears("onRemotePeerScreenShareViewUnavailable:", &TEQORTC::ViewUnavailable<TEQORTCViewTypeScreenShare>),
      Hears("onFirstRemoteCameraVideoFrameDrawn:", &TEQORTC::FirstFrame<TEQORTCViewTypeCamera>),
      Hears("onFirstRemoteScreenShareVideoFrameDrawn:", &TEQORTC::FirstFrame<TEQORTCViewTypeScreenShare>),
      Hears("onRTCEngineActiveSpeaker:", &TEQORTC::Speaks),
      Hears("onRTCEngineAudioVolumeCallback:totalVolume:", &TEQORTC::Volumes),
      Hears("onRTCEngineNetworkQualityChanged:upNetworkQuality:downNetworkQuality:", &TEQORTC::Quality),
      Hears("onRTCEngineLocalVideoStatistics:", &TEQORTC::VideoStatistics),
      Hears("onRTCEngineLocalAudioStatistics:", &TEQORTC::AudioStatistics),
      Hears("onRTCEngineRemoteUserOnlineNotify:userInfo:", &TEQORTC::PeerOnline),
      Hears("onRTCEngineRemoteUserOfflineNotify:reason:", &TEQORTC::PeerOffline),
      Hears("onRTCEngineUserVideoMuted:videoMuted:", &TEQORTC::PeerVideoMuted),
      Hears("onRTCEngineUserAudioMuted:audioMuted:", &TEQORTC::PeerAudioMuted),
  };
  return table;
}

void TEQORTC::Fail(std::int32_t code, const std::string& message) {
  // Logs and reports must use shown; the message as it came goes to the delegate alone, through
  // Error below.
  const std::string shown = WithoutQueries(message);
  TEQOLogError("TEQORTC::onRTCEngineError(0x%x, %@)", code, shown);
  Report(kFailed, {{"error_code", std::to_string(code)}, {"error_msg", OrNull(shown)}});
  // Both ends of the range count: 0x1010552 gives TEQORTCErrorConferenceFailed, 0x1010555 gives
  // TEQORTCErrorEngineFailed. The text ends in the code as hex without a prefix, such as
  // "text(1010552)".
  const bool of_conference = (code >= 0x1010550 && code <= 0x1010554) || code == 0x1030404;
  Error(of_conference ? TEQORTCErrorConferenceFailed : TEQORTCErrorEngineFailed,
        TextF("%@(%x)", message, code));
}

void TEQORTC::PreviewStarted() {
  Event(TEQORTCEventLocalPreviewStarted);
  Report(kPreviewStarted);
}

// Changes the sample but not stay_: the user still counts as joined while the connection is down,
// so a leave in that time is reported as usual. ReconnectSucceeded sets the status back to 1.
void TEQORTC::ConnectionLost() {
  Event(TEQORTCEventConnectionLost);
  Sample().status = 0;
}
void TEQORTC::ReconnectStarted() {
  Event(TEQORTCEventReconnectStarted);
  Report(kReconnects);
}
void TEQORTC::ReconnectSucceeded() {
  Event(TEQORTCEventReconnectSucceeded);
  Report(kReconnected);
  Sample().status = 1;
}
void TEQORTC::ConnectFailed() {
  Event(TEQORTCEventConnectFailed);
  Report(kDisconnected);
  Sample().status = 0;
}

// Makes an entry for a user not seen before, so a view or mute that is heard of ahead of
// PeerOnline isn't lost.
void TEQORTC::Note(const std::string& user, const char* key, const platform::Value& value) {
  const std::lock_guard lock(peers_mutex_);
  peers_[user].Set(key, value);
}

namespace {

using View = TEQORTCDelegate::View;
// The delegate has two overloads of this name. The declared pointer types pick one each, which
// Tell couldn't do from the bare name.
constexpr void (TEQORTCDelegate::*kViewChanged)(bool, const std::string&, const View&, std::int64_t) =
    &TEQORTCDelegate::onTEQORTCRemotePeerViewAvailable;
constexpr void (TEQORTCDelegate::*kViewCame)(const std::string&, const View&, std::int64_t) =
    &TEQORTCDelegate::onTEQORTCRemotePeerViewAvailable;

// These keys have to equal those in PeerOnline, where the notes replace the values the engine
// gave.
constexpr const char* NoteOf(TEQORTCViewType type) {
  return type == TEQORTCViewTypeCamera ? "cameraOpened" : "screenSharing";
}

}  // namespace

// Noted first, so that a PeerOnline that follows already has it. The delegate is told in both
// forms, with and without the flag.
template <TEQORTCViewType kType>
void TEQORTC::ViewAvailable(const std::string& user, const View& view) {
  Note(user, NoteOf(kType), true);
  Tell(kViewChanged, true, user, view, kType);
  Tell(kViewCame, user, view, kType);
}
// Told through the overload with the flag alone, since the other can't say that a view has gone;
// the view passed is empty.
template <TEQORTCViewType kType>
void TEQORTC::ViewUnavailable(const std::string& user) {
  Note(user, NoteOf(kType), false);
  Tell(kViewChanged, false, user, View(), kType);
}
template <TEQORTCViewType kType>
void TEQORTC::FirstFrame(const std::string& user) {
  Tell(&TEQORTCDelegate::onTEQORTCRemotePeerVideoFirstFrameDrawn, user, kType);
  Report(kFirstFrame,
         {{"target_uid", user}, {"source_type", kType == TEQORTCViewTypeCamera ? "camera" : "screen"}});
}

void TEQORTC::Speaks(const std::string& user) { Tell(&TEQORTCDelegate::onTEQORTCActiveSpeaker, user); }
void TEQORTC::Volumes(const platform::List& volumes, std::int32_t total) {
  Tell(&TEQORTCDelegate::onTEQORTCAudioVolumeCallback, volumes, total);
}
void TEQORTC::Quality(const std::string& user, std::int32_t up, std::int32_t down) {
  Tell(&TEQORTCDelegate::onTEQORTCNetworkQualityChanged, user, up, down);
  Report(kQualityChanged,
         {{"target_uid", user}, {"up_quality", std::to_string(up)}, {"down_quality", std::to_string(down)}});
}

namespace {

// Text is kept as it is and any other value is written as a whole number, so 30 becomes "30".
TEQOMonitorHubRTCModel::Statistics ToStatistics(const platform::Dict& told) {
  TEQOMonitorHubRTCModel::Statistics statistics;
  for (const auto& [key, value] : told)
    statistics[key] = value.Is<std::string>() ? value.ToText() : std::to_string(value.ToInt());
  return statistics;
}

}  // namespace

void TEQORTC::VideoStatistics(const platform::Dict& statistics) {
  // Numbered like TEQORTCViewType. Camera and screen have a field each, so neither overwrites the
  // other, and other tracks are ignored.
  const auto track = statistics["track"].ToInt();
  if (track == TEQORTCViewTypeCamera) Sample().cameraVideoStreamStatistics = ToStatistics(statistics);
  if (track == TEQORTCViewTypeScreenShare) Sample().screenVideoStreamStatistics = ToStatistics(statistics);
}
void TEQORTC::AudioStatistics(const platform::Dict& statistics) {
  if (statistics["track"].ToInt() == 1) Sample().audioStreamStatistics = ToStatistics(statistics);
}

void TEQORTC::PeerOnline(const std::string& user, const platform::Dict& info) {
  platform::Dict told{{"userID", user},
                      {"userNick", info["displayName"]},
                      {"cameraOpened", info["hasCameraMaster"]},
                      {"micphoneOpened", info["hasAudio"]},
                      {"screenSharing", info["hasScreenSharing"]}};
  std::unique_lock lock(peers_mutex_);
  // What has been noted wins over the engine's info: with hasAudio true but a noted micphoneOpened
  // of 0, the event says 0.
  for (const auto& [key, value] : peers_[user]) told.Set(key, value);
  // Released before the event, so that host code doesn't run under the lock; a callback leading to
  // Note would otherwise block on it.
  lock.unlock();
  Event(TEQORTCEventRemotePeerOnline, told);
}

void TEQORTC::PeerOffline(const std::string& user, const platform::Value& reason) {
  // Who comes back does so with another microphone. The views of the one who went go on the main queue, too.
  platform::MainQueue().Post(Then([this, user] {
    const std::lock_guard lock(peers_mutex_);
    peers_.erase(user);
  }));
  Event(TEQORTCEventRemotePeerOffline, {{"userID", user}, {"reason", reason}});
}

// Keeps no note, unlike PeerAudioMuted: cameraOpened follows the coming and going of the camera
// view.
void TEQORTC::PeerVideoMuted(const std::string& user, bool muted) {
  Event(TEQORTCEventRemotePeerVideoMuted, {{"userID", user}, {"muted", muted}});
}
void TEQORTC::PeerAudioMuted(const std::string& user, bool muted) {
  Note(user, "micphoneOpened", muted ? 0 : 1);
  Event(TEQORTCEventRemotePeerAudioMuted, {{"userID", user}, {"muted", muted}});
}
