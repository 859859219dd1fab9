/*
 * Carries out the calls of the rooms, chats, lives, conferences, whiteboards, documents and scenes
 * on maps in memory. Rooms::Call finds a handler by url; the handler, made by On, reads the
 * request, looks up what it is about, checks the owner where needed, runs a typed function and
 * writes its answer in the form of the request. Those functions change the maps of Rooms and tell
 * the users through Push and PushTo, which hand finished texts to `send`. Nothing here takes a
 * lock, so the caller has to keep other threads out during a call.
 */
#include "tests/service/rooms.h"

#include <algorithm>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"
#include "roomsdk/network/cloudconfig.h"

namespace room_service {

using namespace tessmar::room;
using namespace tessmar::chat;
using namespace tessmar::live;
namespace rtc = tessmar::rtc;
namespace wb = tessmar::wb;
namespace doc = tessmar::doc;
namespace scenelive = tessmar::scenelive;
namespace sceneclass = tessmar::sceneclass;
using nolm::base::Concat;
using nolm::idl::StringMap;

// The form of a push: a list of messages whose bodies are JSON texts of their own.
struct PushBody {
  // `data` is a JSON text too, so a notice is wrapped twice before it goes out: in this body, and
  // then in the list of messages. Its quotes are escaped once more at each step.
  std::string roomId, pluginId;
  int type = 0, priority = 0;
  std::string data;
};
struct PushMessage {
  std::string messageId, body;
};

// The data of pushes for which the modules have no record
struct LikeNotice {
  // `count` is what this one call added and `likeCount` the topic's sum after it: 3 likes and then
  // 2 give a second notice with 2 and 5.
  std::string topicId, userId;
  int count = 0, likeCount = 0;
};
struct MuteAllNotice {
  std::string topicId;
  bool muteAll = false;
};
struct ConferenceNotice {
  rtc::ConfInfoModel confInfoModel;
};
struct ConversionNotice {
  std::string status, targetDocId;
};

namespace {

// Each type that comes here needs a Write for the encoder, also the notices above.
std::string Json(const auto& value) {
  std::string text;
  nolm::idl::WriteJson(&text, [&value](nolm::idl::Encoder& out) { Write(out, value); });
  return text;
}

std::int64_t Now() {
  // Milliseconds since 1970 by the wall clock, for the times that clients see. Blocks and mutes
  // are measured with Clock instead.
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

/// Fills the fields that both records have.
void CopyFields(const auto& from, auto* to) { nolm::idl::FromJsonString(Json(from), to); }

bool Runs(const Limits& limits, const std::string& user) {
  // A limit is the moment at which a block or mute ends. Who has no entry is free, and so is one
  // whose moment has come; entries that are over stay in the map. A limit of 0 seconds is
  // therefore over as soon as it is set, which CancelMuteUser makes use of.
  const auto limit = limits.find(user);
  return limit != limits.end() && limit->second > Clock::now();
}

// Pages count from 1, and have 20 entries unless the caller says otherwise.
template <class T>
std::vector<T> Page(const std::vector<T>& all, int number, int size, bool* more) {
  // With 45 entries and no size, page 2 is 20 to 39 with more to come, and page 3 is 40 to 44 with
  // nothing after it.
  const std::size_t length = size > 0 ? size : 20;
  // Numbers below 1 count as the first page. Both ends are held to the size of the list, so a page
  // past the end is empty and the iterators below stay in range.
  const std::size_t begin = std::min(all.size(), (std::max(number, 1) - 1) * length);
  const std::size_t end = std::min(all.size(), begin + length);
  *more = end < all.size();
  return {all.begin() + begin, all.begin() + end};
}

Answer Refuse(int status, const std::string& message) {
  // The code is the status with two zeros as text, so 403 gives "40300".
  return {"{}", status, Concat(status, "00"), message};
}

// ---- The calls. What a call is about is looked up before it. ----

template <class Req, class Rsp>
struct Ask {
  // One call's parts, all of them references to what On's handler or its caller holds. A function
  // gets its Ask by value and still writes to the one answer, but must not keep it beyond the
  // call.
  Rooms& self;
  const std::string& user;
  const Req& req;
  Rsp& rsp;
  Answer& answer;

  void Refuse(int status, const std::string& message) const {
    // Only marks the answer: the function has to return by itself, and what it has changed so far
    // stays changed. That is why the checks stand before the changes.
    answer = room_service::Refuse(status, message);
  }
  // All kinds share one counter, so a new room with a chat and a live may have chat-1 and live-2,
  // and no number is given out twice.
  std::string NewId(std::string_view kind) const { return Concat(kind, "-", ++self.last_id); }
};

/// For calls that change nothing here.
struct Nothing {};
// On has looked up the target and checked the owner by the time this runs, so a call that is
// accepted here can still fail with 404 or 403.
template <class Target, class Req>
void Accept(Target&, Ask<Req, Nothing>) {}

/// There is no log service here; telemetry's records stay where they are.
void GetQloxConfig(Rooms&,
                   Ask<tessmar::cloudconfig::GetQloxConfigReq, tessmar::cloudconfig::GetQloxConfigRsp> ask) {
  ask.rsp.heartbeatInterval = 5;
}

/// Whoever is in the room learns of a conference, and of what changes in it, from this alone.
void TellOf(const Conference& conference, Rooms& rooms) {
  // The push carries the whole state and not the difference, so it has to come after the change
  // that it tells of.
  rooms.Push(conference.info.roomId, "rtc", 5, Json(ConferenceNotice{conference.info}));
}

void AddInstance(auto& ask, Room& room, const std::string& plugin, const StringMap& extension) {
  // The instance in the room's list and the record in the plugin's own map share this id; later
  // calls find the record by it. A plugin that isn't named below gets an entry in the list and no
  // record.
  const std::string id = ask.NewId(plugin);
  room.detail.pluginInstanceModelList.push_back({plugin, id, Now(), extension});
  if (plugin == "chat") ask.self.topics[id].room = room.detail.roomId;
  if (plugin == "wb") ask.self.whiteboards[id].room = room.detail.roomId;
  if (plugin == "rtc") {
    Conference& conference = ask.self.conferences[id];
    conference.info.anchorId = ask.user;
    // The order decides what the extension may set: it can replace the anchor from the line
    // before, but not the ids, the room and the address, which are written after it. The live
    // below is filled in the same way.
    CopyFields(extension, &conference.info);
    conference.info.confId = id;
    conference.info.roomId = room.detail.roomId;
    conference.info.playbackUrl = "http://127.0.0.1/recordings/" + id + ".m3u8";
    // While MakeRoom is at work nobody is in the room yet, so this reaches nobody. It matters for
    // a conference that is added later by CreateInstance.
    TellOf(conference, ask.self);
  }
  if (plugin != "live") return;
  const std::string address = "://127.0.0.1/live/" + id;
  auto& live = ask.self.lives[id];
  live.anchorId = ask.user;
  CopyFields(extension, &live);
  live.uuid = id;
  live.roomId = room.detail.roomId;
  live.createDate = Now();
  live.pushUrl = "rtmp" + address;
  live.liveUrl = live.playUrl = "http" + address + ".flv";
  live.vumbInfo.vumbUrl = "vumb" + address;
}

void MakeRoom(auto& ask, const std::string& id, const std::vector<std::string>& plugins) {
  Room& room = ask.self.rooms[id];
  room.detail.roomId = id;
  // An owner from the options goes before everybody; otherwise it is the user whose call makes the
  // room. The calls that are marked kOwner compare with this field.
  room.detail.ownerId = ask.self.options.owner.empty() ? ask.user : ask.self.options.owner;
  // The instances get their ids in the order of the list, which the numbers in them show.
  for (const auto& plugin : plugins) AddInstance(ask, room, plugin, {});
}

void EnterRoom(Rooms& self, Ask<EnterRoomReq, EnterRoomRsp> ask) {
  const auto& [id, nick, role, extension] = ask.req;
  if (id.empty()) return ask.Refuse(400, "A room needs an id");
  // Entering is what brings a room into being, so this function takes all rooms as its target.
  // With a single room as the target, On would answer 404 before it got here.
  if (!self.rooms.contains(id)) MakeRoom(ask, id, self.options.plugins);
  Room& room = self.rooms[id];
  if (Runs(room.blocked, ask.user)) return ask.Refuse(403, "Removed from this room");
  // Whoever is already in the room gets a new entry with the new nick and role in place of the old
  // one. Nobody is told of it, as for the others he never left.
  const bool returns = std::erase_if(room.users, [&](const auto& user) { return user.userId == ask.user; });
  room.users.push_back({ask.user, nick, role, extension, ask.user});
  room.visitors.insert(ask.user);
  // `pv` counts each entry, also a repeated one. `visitors` remembers who has ever been here and
  // isn't touched by leaving, while `users` holds those who are here now.
  ++room.detail.pv;
  if (!returns) ask.self.Push(id, "room", 20000, Json(room.users.back()), ask.user);
}

void LeaveRoom(Room& room, Ask<LeaveRoomReq, LeaveRoomRsp> ask) {
  const auto user = std::find_if(room.users.begin(), room.users.end(),
                                 [&](const auto& user) { return user.userId == ask.user; });
  // Leaving a room that one isn't in succeeds and tells nobody.
  if (user == room.users.end()) return;
  // The text has to be made before the erasing, which ends the entry's life. The push comes after
  // it, so the one who leaves isn't among the receivers.
  const std::string notice = Json(*user);
  room.users.erase(user);
  ask.self.Push(ask.req.roomId, "room", 20001, notice);
}

void GetRoomDetail(Room& room, Ask<GetRoomDetailReq, GetRoomDetailRsp> ask) {
  ask.rsp = room.detail;
  // Both numbers are counted for each answer and written over what the stored detail says, so
  // entering and leaving need not keep them up to date there.
  ask.rsp.uv = static_cast<int>(room.visitors.size());
  ask.rsp.onlineCount = static_cast<int>(room.users.size());
}

void UpdateRoomTitle(Room& room, Ask<UpdateRoomTitleReq, UpdateRoomTitleRsp> ask) {
  room.detail.title = ask.req.title;
  // The request itself is the notice: it names the room and has the new title. The room's notice
  // below is passed on in the same way.
  ask.self.Push(ask.req.roomId, "room", 20002, Json(ask.req));
}

void UpdateRoomNotice(Room& room, Ask<UpdateRoomNoticeReq, UpdateRoomNoticeRsp> ask) {
  room.detail.notice = ask.req.notice;
  ask.self.Push(ask.req.roomId, "room", 20003, Json(ask.req));
}

void KickRoomUser(Room& room, Ask<KickRoomUserReq, KickRoomUserRsp> ask) {
  ask.self.Push(ask.req.roomId, "room", 20004, Json(ask.req));  // the one who goes hears it too
  std::erase_if(room.users, [&](const auto& user) { return user.userId == ask.req.kickUser; });
  // The block counts in seconds from now, and EnterRoom asks for it. It also holds for a user who
  // wasn't in the room; with 0 seconds he may come back at once.
  room.blocked[ask.req.kickUser] = Clock::now() + std::chrono::seconds(ask.req.blockTime);
}

void GetRoomUserList(Room& room, Ask<GetRoomUserListReq, GetRoomUserListRsp> ask) {
  // The total is that of the whole list, not of the page.
  ask.rsp.total = static_cast<int>(room.users.size());
  ask.rsp.userList = Page(room.users, ask.req.pageNum, ask.req.pageSize, &ask.rsp.hasMore);
}

void GetRoomList(Rooms&, Ask<GetRoomListReq, GetRoomListRsp> ask) {
  std::vector<RoomBasicInfo> all;
  for (const auto& [id, room] : ask.self.rooms)
    all.push_back({id, room.detail.title, room.detail.ownerId, ask.req.domain});
  ask.rsp.total = static_cast<int>(all.size());
  ask.rsp.roomInfoList = Page(all, ask.req.pageNum, ask.req.pageSize, &ask.rsp.hasMore);
}

void CreateInstance(Room& room, Ask<CreateInstanceReq, CreateInstanceRsp> ask) {
  AddInstance(ask, room, ask.req.pluginId, ask.req.extension);
  // AddInstance has just put it at the end. The reference holds only as long as the list isn't
  // changed, and nothing below does so.
  const PluginInstance& instance = room.detail.pluginInstanceModelList.back();
  ask.rsp = {instance.instanceId, instance.extension};
  ask.self.Push(ask.req.roomId, "room", 20005, Json(instance));
  if (ask.req.pluginId != "live") return;
  const auto& live = ask.self.lives[instance.instanceId];
  // For a live the answer's extension also has its addresses, so that the caller can start without
  // asking for the details. The date becomes text, since the extension maps strings to strings.
  ask.rsp.extension["anchorId"] = live.anchorId;
  ask.rsp.extension["createDate"] = Concat(live.createDate);
  ask.rsp.extension["pushUrl"] = live.pushUrl;
  ask.rsp.extension["liveUrl"] = ask.rsp.extension["playUrl"] = live.liveUrl;
  ask.self.Push(ask.req.roomId, "live", 1002, Json(StringMap{{"liveId", live.uuid}}));
}

void EndLive(Live& live, Rooms& rooms) {
  live.status = 2;
  // A date here marks the live as ended for GetLiveStatistics, which otherwise counts up to the
  // present.
  live.endDate = Now();
  rooms.Push(live.roomId, "live", 1006, Json(StringMap{{"liveId", live.uuid}}));
}

void DestroyInstance(Room& room, Ask<DestroyInstanceReq, DestroyInstanceRsp> ask) {
  // erase_if gives the number of entries it removed. With 0 the id isn't one of this room's
  // instances, and the maps below stay as they are.
  if (!std::erase_if(room.detail.pluginInstanceModelList,
                     [&](const auto& instance) { return instance.instanceId == ask.req.instanceId; }))
    return ask.Refuse(404, "No such instance");
  // The number is the same as for a new instance; the data differ, being the request here and the
  // instance there.
  ask.self.Push(ask.req.roomId, "room", 20005, Json(ask.req));
  // A conference is gone with its instance and later calls on it get 404. A live stays in its map
  // as ended, so its statistics can still be asked for.
  ask.self.conferences.erase(ask.req.instanceId);
  if (const auto live = ask.self.lives.find(ask.req.instanceId); live != ask.self.lives.end())
    EndLive(live->second, ask.self);
}

std::string NickOf(const std::string& id, const Room& room) {
  // Nicks are known only for those who are in the room now. For anybody else the id takes their
  // place, so the name isn't empty.
  for (const auto& user : room.users)
    if (user.userId == id) return user.nick;
  return id;
}

void SendComment(Topic& topic, Ask<SendCommentReq, SendCommentRsp> ask) {
  const Room& room = ask.self.rooms[topic.room];
  // The owner may go on writing while all are muted, but a mute of his own holds for him too. A
  // refused comment is neither stored nor given an id.
  if (Runs(topic.muted, ask.user) || (topic.mute_all && ask.user != room.detail.ownerId))
    return ask.Refuse(403, "Muted");
  ask.rsp.comment = {ask.req.topicId,        ask.NewId("comment"), 0,     ask.user,
                     NickOf(ask.user, room), ask.req.content,      Now(), ask.req.extension};
  topic.comments.push_back(ask.rsp.comment);
  // To the sender too, whose API doesn't hand it the comment otherwise.
  ask.self.Push(topic.room, "chat", 10000, Json(ask.rsp.comment));
}

void SendLike(Topic& topic, Ask<SendLikeReq, SendLikeRsp> ask) {
  // Adds first and then answers with the sum: 5 likes and a count of 3 give 8 in the topic, in the
  // answer and in the push.
  ask.rsp.likeCount = topic.likes += ask.req.count;
  ask.self.Push(topic.room, "chat", 10001,
                Json(LikeNotice{ask.req.topicId, ask.user, ask.req.count, topic.likes}));
}

// Sort type 1 has the newest first.
void ListComment(Topic& topic, Ask<ListCommentReq, ListCommentRsp> ask) {
  // A copy, so that turning it round leaves the topic's own order, oldest first, as it is.
  auto comments = topic.comments;
  if (ask.req.sortType == 1) std::reverse(comments.begin(), comments.end());
  ask.rsp.total = static_cast<int>(comments.size());
  ask.rsp.commentModelList = Page(comments, ask.req.pageNum, ask.req.pageSize, &ask.rsp.hasMore);
}

template <bool kMute, class Req, class Rsp>
void SetMuteAll(Topic& topic, Ask<Req, Rsp> ask) {
  // Both calls share this body and differ in kMute alone, which the table of handlers fixes. The
  // flag is separate from the mutes of single users, so lifting it leaves those in force.
  topic.mute_all = kMute;
  ask.self.Push(topic.room, "chat", 10003, Json(MuteAllNotice{ask.req.topicId, kMute}));
}

void Mute(Rooms& self, Topic& topic, const MuteUserReq& req) {
  // Muting again replaces the earlier limit, whether that makes it longer or shorter.
  topic.muted[req.muteUser] = Clock::now() + std::chrono::seconds(req.muteTime);
  self.Push(topic.room, "chat", 10002, Json(req));
}
void MuteUser(Topic& topic, Ask<MuteUserReq, MuteUserRsp> ask) { Mute(ask.self, topic, ask.req); }
void CancelMuteUser(Topic& topic, Ask<CancelMuteUserReq, CancelMuteUserRsp> ask) {
  // Lifting a mute is muting for 0 seconds: Runs takes that as over, and the room gets the same
  // kind of push with a time of 0.
  Mute(ask.self, topic, {ask.req.topicId, ask.req.cancelMuteUser, 0});
}

void ListBanCommentUsers(Topic& topic, Ask<ListBanCommentUsersReq, ListBanCommentUsersRsp> ask) {
  // Mutes that are over are still in the map, so each is checked before it is listed.
  for (const auto& [user, limit] : topic.muted)
    if (Runs(topic.muted, user)) ask.rsp.muteUserModelList.push_back({user});
}

// Custom and system messages, to everybody or to some
template <class Req, class Rsp>
void SendMessage(Topic& topic, Ask<Req, Rsp> ask) {
  ask.rsp.messageId = ask.NewId("custom");
  const std::string data = Json(StringMap{{"topicId", ask.req.topicId},
                                          {"messageId", ask.rsp.messageId},
                                          {"senderId", ask.user},
                                          {"body", ask.req.body}});
  // Decided by the type of the request when compiling: one with a list of receivers goes to these
  // alone, whether or not they are in the room, and one without goes to everybody in it, the
  // sender included.
  if constexpr (requires { ask.req.receiverList; })
    ask.self.PushTo(ask.req.receiverList, topic.room, "chat", 30000, data);
  else
    ask.self.Push(topic.room, "chat", 30000, data);
}

void GetTopicInfo(Topic& topic, Ask<GetTopicInfoReq, GetTopicInfoRsp> ask) {
  // The third value is about the user who asks, and the last about the whole topic. A client needs
  // both to know whether he may write.
  ask.rsp = {topic.likes, static_cast<int>(topic.comments.size()), Runs(topic.muted, ask.user),
             500,         ask.self.options.comment_interval,       topic.mute_all};
}

void PublishLive(Live& live, Ask<PublishLiveReq, PublishLiveRsp> ask) {
  live.status = 1;
  // Publishing hands out the addresses that AddInstance made; the live keeps them, so a second
  // call gives the same ones.
  ask.rsp = {ask.req.uuid, live.pushUrl, live.liveUrl, 1};
  ask.self.Push(live.roomId, "live", 1005, Json(StringMap{{"liveId", ask.req.uuid}}));
}

void GetLiveDetail(Live& live, Ask<GetLiveDetailReq, GetLiveDetailRsp> ask) { ask.rsp.live = live; }

void UpdateLive(Live& live, Ask<UpdateLiveReq, UpdateLiveRsp> ask) {
  // All four fields are replaced by what the request holds; nothing is merged with the earlier
  // values.
  live.title = ask.req.title;
  live.introduction = ask.req.introduction;
  live.coverUrl = ask.req.coverUrl;
  live.userDefineField = ask.req.userDefineField;
  ask.rsp.uuid = ask.req.uuid;
}

// Nobody's watch time is counted.
template <class Req, class Rsp>
void Time(Live&, Ask<Req, Rsp> ask) {
  ask.rsp.success = true;
  // Some of these requests name a running measurement and get its id back. Those without such a
  // field compile to the line above alone.
  if constexpr (requires { ask.req.transId; }) ask.rsp.transId = ask.req.transId;
}

void GetLiveStatistics(Live& live, Ask<GetLiveStatisticsReq, GetLiveStatisticsRsp> ask) {
  // In milliseconds, and from the making of the live, not from its publishing: made at 1000 and
  // ended at 61000 gives 60000. Without an end the time up to now counts.
  ask.rsp = {(live.endDate ? live.endDate : Now()) - live.createDate, live.coverUrl, live.title, 0};
}

void GetLiveUserStatistics(Live&, Ask<GetLiveUserStatisticsReq, GetLiveUserStatisticsRsp> ask) {
  ask.rsp.uuid = ask.req.uuid;
}

// ---- Conferences: whoever is invited (status 2) or has joined (3) is a member ----

void Remove(std::vector<rtc::ConfUserModel>& users, const std::string& id) {
  // An id that isn't in the list changes nothing. The callers that add a user remove him first,
  // which keeps one entry for each.
  std::erase_if(users, [&](const auto& user) { return user.userId == id; });
}

rtc::ConfUserModel UserOf(const Conference& conference, Rooms& rooms, const std::string& id) {
  rtc::ConfUserModel user;
  user.userId = id;
  // The nick is the one he has in the room at this moment, or his id if he isn't there. The status
  // is left to the caller.
  user.nickname = NickOf(id, rooms.rooms[conference.info.roomId]);
  return user;
}

void GetToken(Conference&, Ask<rtc::GetTokenReq, rtc::GetTokenRsp> ask) {
  // The time goes out in seconds, while Now counts in milliseconds. Each call makes a new token
  // and nonce.
  ask.rsp = {"", ask.NewId("token"), "http://127.0.0.1/gslb", "app", Now() / 1000, ask.NewId("nonce")};
}

void GetConfDetail(Conference& conference, Ask<rtc::GetConfDetailReq, rtc::GetConfDetailRsp> ask) {
  ask.rsp.confInfo = conference.info;
}

template <auto kUsers, class Req, class Rsp>
void ListUsers(Conference& conference, Ask<Req, Rsp> ask) {
  // The table picks the list through kUsers, so members and applicants share the paging. The
  // reference avoids a copy of the whole list; only the page is copied.
  const auto& users = kUsers(conference);
  ask.rsp.totalCount = static_cast<int>(users.size());
  ask.rsp.userList = Page(users, ask.req.pageIndex, ask.req.pageSize, &ask.rsp.hasMore);
}
// Returning a reference is what lets ListUsers read the conference's own list.
constexpr auto kMembers = [](const Conference& conference) -> auto& { return conference.info.userList; };
constexpr auto kApplicants = [](const Conference& conference) -> auto& { return conference.applicants; };

void ReportJoinStatus(Conference& conference, Ask<rtc::ReportJoinStatusReq, rtc::ReportJoinStatusRsp> ask) {
  // Whatever entry he had goes first, like the one that AddMembers made with status 2. With
  // joinStatus 3 he comes back at the end as joined; any other status only takes him out.
  Remove(conference.info.userList, ask.user);
  if (ask.req.joinStatus == 3) {
    auto& user = conference.info.userList.emplace_back(UserOf(conference, ask.self, ask.user));
    user.status = 3;
    user.cameraStatus = ask.req.cameraStatus;
    user.micphoneStatus = ask.req.micphoneStatus;
  }
  // Copied after the change, so that the caller finds himself in the answer.
  ask.rsp.confInfo = conference.info;
  TellOf(conference, ask.self);
}

void ReportLeaveStatus(Conference& conference,
                       Ask<rtc::ReportLeaveStatusReq, rtc::ReportLeaveStatusRsp> ask) {
  Remove(conference.info.userList, ask.user);
  TellOf(conference, ask.self);
}

void AddMembers(Conference& conference, Ask<rtc::AddMembersReq, rtc::AddMembersRsp> ask) {
  // Entries are taken over as the request has them, with their status. Who is invited a second
  // time moves to the end of the list and still counts once.
  for (const auto& user : ask.req.addedCalleeList) {
    Remove(conference.info.userList, user.userId);
    conference.info.userList.push_back(user);
  }
  TellOf(conference, ask.self);
}

void KickMembers(Conference& conference, Ask<rtc::KickMembersReq, rtc::KickMembersRsp> ask) {
  // Users who aren't members are passed over. One push at the end covers all of them.
  for (const auto& user : ask.req.kickedUserList) Remove(conference.info.userList, user);
  TellOf(conference, ask.self);
}

void ApplyLinkMic(Conference& conference, Ask<rtc::ApplyLinkMicReq, rtc::ApplyLinkMicRsp> ask) {
  // Applying again moves the user to the end instead of listing him twice; with `apply` false this
  // line alone withdraws him.
  Remove(conference.applicants, ask.user);
  if (ask.req.apply) conference.applicants.push_back(UserOf(conference, ask.self, ask.user));
  // The applicants aren't part of the info that goes out, so the push tells that something
  // happened, and the list has to be asked for.
  TellOf(conference, ask.self);
}

void ApproveLinkMic(Conference& conference, Ask<rtc::ApproveLinkMicReq, rtc::ApproveLinkMicRsp> ask) {
  // The applicant leaves the list whatever the answer is. Being approved doesn't make him a member
  // yet: for that the owner calls addMembers.
  Remove(conference.applicants, ask.req.calleeUid);
}

// ---- Whiteboards ----

void OpenWhiteboard(Whiteboard&, Ask<wb::OpenWhiteboardReq, wb::OpenWhiteboardRsp> ask) {
  ask.rsp.documentAccessInfo.accessToken = ask.NewId("token");
  ask.rsp.documentAccessInfo.collabHost = "127.0.0.1";
}

void GetPageInfo(Whiteboard&, Ask<wb::GetWhiteboardPageInfoReq, wb::GetWhiteboardPageInfoRsp> ask) {
  // There is always one page, with an address made from the id in the request.
  ask.rsp.pageList.emplace_back().url = "http://127.0.0.1/pages/" + ask.req.whiteboardId + ".png?key=k";
}

void StartRecording(Whiteboard&, Ask<wb::StartWhiteboardRecordingReq, wb::StartWhiteboardRecordingRsp> ask) {
  ask.rsp.recordId = ask.NewId("record");
}

// ---- Documents ----

Document& MakeDocument(auto& ask, const std::string& name, const std::string& type) {
  const std::string id = ask.NewId("doc");
  // Stored under its new id and returned as a reference to the entry in the map, so that callers
  // can read the id from it.
  return ask.self.documents[id] = {ask.req.roomId,
                                   {id, type, name, {"http://127.0.0.1/documents/" + id + "?key=k"}, 0, ""}};
}

// The answer to an upload and to a download: where the document lies, and the credentials for it.
void Locate(const Document& document, auto* rsp) {
  rsp->docId = document.detail.docId;
  rsp->strovaBucket = "documents";
  // The object's name is made of the room and the id, so a document doc-5 of room r lies at
  // "r/doc-5".
  rsp->strovaObject = document.room + "/" + document.detail.docId;
  rsp->credentials = {"key id", "key secret", "security token"};
}

// The type is what the name says if the caller doesn't.
void CreateDoc(Room&, Ask<doc::CreateDocReq, doc::CreateDocRsp> ask) {
  const auto& [name, type, room, permission] = ask.req;
  const auto dot = name.rfind('.');
  // What follows the last dot: "a.pdf" gives "pdf" and "a.tar.gz" gives "gz". A name without a dot
  // leaves the type empty.
  const std::string suffix = dot == name.npos ? "" : name.substr(dot + 1);
  Locate(MakeDocument(ask, name, type.empty() ? suffix : type), &ask.rsp);
}

void DownloadDoc(Document& document, Ask<doc::DownloadDocReq, doc::DownloadDocRsp> ask) {
  Locate(document, &ask.rsp);
  ask.rsp.docType = document.detail.docType;
}

void GetDoc(Document& document, Ask<doc::GetDocReq, doc::GetDocRsp> ask) { ask.rsp = document.detail; }

// It takes no time, so the notice comes even before the answer.
void ConvertDoc(Document&, Ask<doc::CreateDocConversionTaskReq, doc::CreateDocConversionTaskRsp> ask) {
  // The result is a document of its own with a new id; the source has to exist, which On has
  // checked, and stays as it was.
  ask.rsp.targetDocId = MakeDocument(ask, ask.req.targetName, ask.req.targetType).detail.docId;
  ask.self.Push(ask.req.roomId, "doc", 2002,
                Json(ConversionNotice{"CONVERSION_TASK_STATUS_SUCCESS", ask.rsp.targetDocId}));
}

// ---- Scenes: rooms that are there before anybody enters them ----

std::string InstanceOf(const Room& room, std::string_view plugin) {
  // The first instance of the plugin counts if a room has several; an empty id says that there is
  // none.
  for (const auto& instance : room.detail.pluginInstanceModelList)
    if (instance.pluginId == plugin) return instance.instanceId;
  return {};
}

// What a scene shares with its room, its live and the requests that change it.
void Refresh(LiveScene& scene, Rooms& rooms) {
  // Values go both ways. Title, notice, extension and cover go from the scene to its room and
  // live; status, end and the numbers of users come back. So a change is made in the scene before
  // this is called, and a scene is read after it.
  Room& room = rooms.rooms[scene.roomId];
  room.detail.title = scene.title;
  room.detail.notice = scene.notice;
  room.detail.extension = scene.extension;
  Live& live = rooms.lives[scene.liveId];
  live.title = scene.title;
  live.coverUrl = scene.coverUrl;
  scene.status = live.status;
  scene.endTime = live.endDate;
  scene.uv = static_cast<int>(room.visitors.size());
  scene.onlineCount = static_cast<int>(room.users.size());
}

void CreateSceneLive(Rooms& self, Ask<scenelive::SceneCreateLiveReq, scenelive::SceneCreateLiveRsp> ask) {
  const std::string id = ask.NewId("room");
  // Makes the chat and the live along with the room, so all ids exist before the scene is filled.
  // The caller owns the room but isn't in it until he enters.
  MakeRoom(ask, id, {"chat", "live"});
  const Room& room = self.rooms[id];
  const Live& live = self.lives[InstanceOf(room, "live")];
  // Scenes are kept under the id of their live, so one id leads to both records.
  LiveScene& scene = self.live_scenes[live.uuid];
  // First the live's values, then the request's, which win where both have a field, and then the
  // ids, which neither may change.
  CopyFields(live, &scene);
  CopyFields(ask.req, &scene);
  scene.liveId = live.uuid;
  scene.roomId = id;
  scene.chatId = InstanceOf(room, "chat");
  scene.createTime = live.createDate;
  Refresh(scene, self);
  CopyFields(scene, &ask.rsp);
}

void GetSceneLive(LiveScene& scene, Ask<scenelive::SceneGetLiveDetailReq, LiveScene> ask) {
  Refresh(scene, ask.self);
  ask.rsp = scene;
}

void ListSceneLives(Rooms& self, Ask<scenelive::SceneGetLiveListReq, scenelive::SceneGetLiveListRsp> ask) {
  std::vector<scenelive::SceneLiveInfoModel> all;
  for (auto& [id, scene] : self.live_scenes) {
    // The live may have been published or ended since the scene was last read, so the status is
    // brought up to date before it is compared.
    Refresh(scene, self);
    if (scene.status == ask.req.status) CopyFields(scene, &all.emplace_back());
  }
  // The same default as in Page, which is needed here for the number of pages. That is rounded up:
  // 41 scenes with 20 to a page make (41 + 19) / 20 = 3, and none make 0.
  const int size = ask.req.pageSize > 0 ? ask.req.pageSize : 20;
  ask.rsp.totalCount = static_cast<int>(all.size());
  ask.rsp.pageTotal = (ask.rsp.totalCount + size - 1) / size;
  ask.rsp.liveList = Page(all, ask.req.pageNumber, size, &ask.rsp.hasMore);
}

void UpdateSceneLive(LiveScene& scene, Ask<scenelive::SceneUpdateLiveReq, Nothing> ask) {
  scene.title = ask.req.title;
  scene.notice = ask.req.notice;
  scene.coverUrl = ask.req.coverUrl;
  scene.extension = ask.req.extension;
  // Without this the room and the live would keep the old title and the rest until somebody reads
  // the scene.
  Refresh(scene, ask.self);
}

void StopSceneLive(LiveScene& scene, Ask<scenelive::SceneStopLiveReq, Nothing> ask) {
  // Only the live is marked as ended. The scene takes over status and end from it in the next
  // Refresh.
  EndLive(ask.self.lives[scene.liveId], ask.self);
}

void CreateClass(Rooms& self, Ask<sceneclass::CreateClassReq, sceneclass::CreateClassRsp> ask) {
  const std::string room_id = ask.NewId("room"), id = ask.NewId("class");
  MakeRoom(ask, room_id, {"chat", "live", "rtc", "wb"});
  Room& room = self.rooms[room_id];
  room.detail.title = ask.req.title;
  ClassScene& scene = self.class_scenes[id];
  // The request comes first, so that the ids, the creator and the room below can't be set by it.
  CopyFields(ask.req, &scene);
  scene.classId = id;
  scene.createUserId = ask.user;
  scene.roomId = room_id;
  scene.liveId = InstanceOf(room, "live");
  scene.confId = InstanceOf(room, "rtc");
  scene.whiteboardId = InstanceOf(room, "wb");
  scene.chatId = InstanceOf(room, "chat");
  CopyFields(scene, &ask.rsp);
}

// Nothing has to be refreshed, as a class keeps its own status and times.
void GetClass(ClassScene& scene, Ask<sceneclass::GetClassDetailReq, ClassScene> ask) { ask.rsp = scene; }

void StartClass(ClassScene& scene, Ask<sceneclass::StartClassReq, Nothing>) {
  // Only the class changes: its live and conference go on as they were, and nobody gets a push.
  scene.status = 1;
  scene.startTime = Now();
}
void StopClass(ClassScene& scene, Ask<sceneclass::StopClassReq, Nothing>) {
  scene.status = 2;
  scene.endTime = Now();
}

// ---- By url ----

using Handler = std::function<Answer(Rooms& self, const std::string& user, std::string_view body, Form form)>;

template <class T>
T* At(std::map<std::string, T>& all, const std::string& id) {
  // Looks without making an entry, as [] would; an unknown id gives null, which On turns into 404.
  // The pointer holds until the entry is erased.
  const auto found = all.find(id);
  return found == all.end() ? nullptr : &found->second;
}

// What a call is about, and the room it belongs to
template <class Target, class Req>
std::pair<Target*, std::string> Find(Rooms& self, const Req& req) {
  // Chosen when compiling, so a request needs only the field by which its own kind of target is
  // found. The room is there for On's check of the owner.
  if constexpr (std::is_same_v<Target, Rooms>) {
    // All rooms together have no owner, so a call with this target can't be marked kOwner.
    return {&self, ""};
  } else if constexpr (std::is_same_v<Target, Room>) {
    return {At(self.rooms, req.roomId), req.roomId};
  } else if constexpr (std::is_same_v<Target, Topic>) {
    Topic* const topic = At(self.topics, req.topicId);
    return {topic, topic ? topic->room : ""};
  } else if constexpr (std::is_same_v<Target, Conference>) {
    Conference* const conference = At(self.conferences, req.confId);
    return {conference, conference ? conference->info.roomId : ""};
  } else if constexpr (std::is_same_v<Target, Whiteboard>) {
    std::string id;
    // Requests about recordings call the whiteboard's id docKey, the others whiteboardId;
    // whichever field there is gets used.
    if constexpr (requires { req.docKey; })
      id = req.docKey;
    else
      id = req.whiteboardId;
    Whiteboard* const whiteboard = At(self.whiteboards, id);
    return {whiteboard, whiteboard ? whiteboard->room : ""};
  } else if constexpr (std::is_same_v<Target, Document>) {
    std::string id;
    // A conversion names the document that it starts from; the other requests have docId.
    if constexpr (requires { req.sourceDocId; })
      id = req.sourceDocId;
    else
      id = req.docId;
    return {At(self.documents, id), req.roomId};
  } else if constexpr (std::is_same_v<Target, LiveScene>) {
    LiveScene* const scene = At(self.live_scenes, req.liveId);
    return {scene, scene ? scene->roomId : ""};
  } else if constexpr (std::is_same_v<Target, ClassScene>) {
    ClassScene* const scene = At(self.class_scenes, req.classId);
    return {scene, scene ? scene->roomId : ""};
  } else {
    // Any target that isn't listed above ends here and is taken for a live, so a new kind needs a
    // branch of its own.
    Live* const live = At(self.lives, req.uuid);
    return {live, live ? live->roomId : ""};
  }
}

enum Who { kAnybody, kOwner };

// Makes one type of handler out of functions with different targets, requests and answers. The
// types are read off the function's signature, so the table needs to name just the function;
// templates have to be given theirs there.
template <class Target, class Req, class Rsp>
Handler On(void (*call)(Target&, Ask<Req, Rsp>), Who who = kAnybody) {
  return [call, who](Rooms& self, const std::string& user, std::string_view body, Form form) {
    Req req;
    // The checks run from the general to the special: an unreadable request is 400, an unknown
    // target 404, a user who isn't the owner 403. The room is looked up only once the target is
    // known to exist.
    if (!(form == Form::kJson ? nolm::idl::FromJsonString(body, &req) : nolm::idl::Unpack(body, &req)))
      return Refuse(400, "The request does not read");
    const auto [target, room] = Find<Target>(self, req);
    if (!target) return Refuse(404, "There is no such thing");
    if (who == kOwner && self.rooms[room].detail.ownerId != user)
      return Refuse(403, "Only for the owner of the room");
    Rsp rsp;
    Answer answer;
    // The Ask refers to the locals above, which live until the answer is written.
    call(*target, {self, user, req, rsp, answer});
    // After a refusal the response is dropped, however far it was filled, and the body stays "{}".
    if (answer.status != 200) return answer;
    // An Answer starts with "{}" as its body, which has to go before the real one is written.
    answer.body.clear();
    form == Form::kJson ? nolm::idl::ToJsonString(rsp, &answer.body) : nolm::idl::Pack(rsp, &answer.body);
    return answer;
  };
}

const std::map<std::string_view, Handler>& Handlers() {
  // Built at the first call and kept from then on. The keys are views of literals, which last as
  // long as the program. A url has to match in full, with its "/r/".
  static const std::map<std::string_view, Handler> handlers = {
      {"/r/RoomInteract/enterRoom", On(EnterRoom)},
      {"/r/RoomInteract/leaveRoom", On(LeaveRoom)},
      {"/r/RoomInteract/getRoomDetail", On(GetRoomDetail)},
      {"/r/RoomInteract/updateRoomTitle", On(UpdateRoomTitle, kOwner)},
      {"/r/RoomInteract/updateRoomNotice", On(UpdateRoomNotice, kOwner)},
      {"/r/RoomInteract/kickRoomUser", On(KickRoomUser, kOwner)},
      {"/r/RoomOnline/getRoomUserList", On(GetRoomUserList)},
      {"/r/RoomOnline/getRoomList", On(GetRoomList)},
      {"/r/RoomPlugin/createInstance", On(CreateInstance)},
      {"/r/RoomPlugin/destroyInstance", On(DestroyInstance)},
      {"/r/CommentCommon/sendComment", On(SendComment)},
      {"/r/CommentCommon/sendLike", On(SendLike)},
      {"/r/CommentCommon/listComment", On(ListComment)},
      {"/r/CommentControl/muteAll", On(SetMuteAll<true, MuteAllReq, MuteAllRsp>, kOwner)},
      {"/r/CommentControl/cancelMuteAll", On(SetMuteAll<false, CancelMuteAllReq, CancelMuteAllRsp>, kOwner)},
      {"/r/CommentControl/muteUser", On(MuteUser, kOwner)},
      {"/r/CommentControl/cancelMuteUser", On(CancelMuteUser, kOwner)},
      {"/r/CommentControl/listBanCommentUsers", On(ListBanCommentUsers)},
      {"/r/CommonMessageRyx/sendCustomMessage", On(SendMessage<SendCustomMessageReq, SendCustomMessageRsp>)},
      {"/r/CommonMessageRyx/sendSystemMessage", On(SendMessage<SendSystemMessageReq, SendSystemMessageRsp>)},
      {"/r/CommonMessageRyx/sendCustomMessageToUsers",
       On(SendMessage<SendCustomMessageToUsersReq, SendCustomMessageToUsersRsp>)},
      {"/r/CommonMessageRyx/sendSystemMessageToUsers",
       On(SendMessage<SendSystemMessageToUsersReq, SendSystemMessageToUsersRsp>)},
      {"/r/TopicCommon/getTopicInfo", On(GetTopicInfo)},
      {"/r/LiveRyx/publishLive", On(PublishLive)},
      {"/r/LiveRyx/getLiveDetail", On(GetLiveDetail)},
      {"/r/LiveRyx/updateLive", On(UpdateLive)},
      {"/r/LiveRyx/startLiveTiming", On(Time<StartLiveTimingReq, StartLiveTimingRsp>)},
      {"/r/LiveRyx/endLiveTiming", On(Time<EndLiveTimingReq, EndLiveTimingRsp>)},
      {"/r/LiveRyx/startPlaybackTiming", On(Time<StartPlaybackTimingReq, StartPlaybackTimingRsp>)},
      {"/r/LiveRyx/continuePlaybackTiming", On(Time<ContinuePlaybackTimingReq, ContinuePlaybackTimingRsp>)},
      {"/r/LiveRyx/endPlaybackTiming", On(Time<EndPlaybackTimingReq, EndPlaybackTimingRsp>)},
      {"/r/LiveRyx/getLiveStatistics", On(GetLiveStatistics)},
      {"/r/LiveRyx/getLiveUserStatistics", On(GetLiveUserStatistics)},
      {"/r/RtcRyx/getToken", On(GetToken)},
      {"/r/RtcRyx/getConfDetail", On(GetConfDetail)},
      {"/r/RtcRyx/listConfUser", On(ListUsers<kMembers, rtc::ListConfUserReq, rtc::ListConfUserRsp>)},
      {"/r/RtcRyx/listApplyLinkMicUser",
       On(ListUsers<kApplicants, rtc::ListApplyLinkMicUserReq, rtc::ListApplyLinkMicUserRsp>)},
      {"/r/RtcRyx/reportJoinStatus", On(ReportJoinStatus)},
      {"/r/RtcRyx/reportLeaveStatus", On(ReportLeaveStatus)},
      {"/r/RtcRyx/addMembers", On(AddMembers, kOwner)},
      {"/r/RtcRyx/kickMembers", On(KickMembers, kOwner)},
      {"/r/RtcRyx/applyLinkMic", On(ApplyLinkMic)},
      {"/r/RtcRyx/approveLinkMic", On(ApproveLinkMic, kOwner)},
      {"/r/RtcRyx/reportRtcMute", On(Accept<Conference, rtc::ReportRtcMuteReq>)},
      {"/r/RtcRyx/operateCamera", On(Accept<Conference, rtc::OperateCameraReq>)},
      {"/r/RtcRyx/shareScreen", On(Accept<Conference, rtc::ShareScreenReq>)},
      {"/r/RtcRyx/rtcMuteUser", On(Accept<Conference, rtc::RtcMuteUserReq>, kOwner)},
      {"/r/RtcRyx/rtcMuteAll", On(Accept<Conference, rtc::RtcMuteAllReq>, kOwner)},
      {"/r/RtcRyx/pushLiveStream", On(Accept<Conference, rtc::PushLiveStreamReq>, kOwner)},
      {"/r/RtcRyx/stopLiveStream", On(Accept<Conference, rtc::StopLiveStreamReq>, kOwner)},
      {"/r/RtcRyx/setLayout", On(Accept<Conference, rtc::SetLayoutReq>, kOwner)},
      {"/r/RtcRyx/setCustomLayout", On(Accept<Conference, rtc::SetCustomLayoutReq>, kOwner)},
      {"/r/RtcRyx/startRecord", On(Accept<Conference, rtc::StartRecordReq>, kOwner)},
      {"/r/RtcRyx/stopRecord", On(Accept<Conference, rtc::StopRecordReq>, kOwner)},
      {"/r/WhiteboardRyx/openWhiteboard", On(OpenWhiteboard)},
      {"/r/WhiteboardRyx/getWhiteboardPageInfo", On(GetPageInfo)},
      {"/r/WhiteboardRyx/reportWhiteboardPageOperate",
       On(Accept<Whiteboard, wb::ReportWhiteboardPageOperateReq>)},
      {"/r/WhiteboardRecording/startWhiteboardRecording", On(StartRecording, kOwner)},
      {"/r/WhiteboardRecording/pauseWhiteboardRecording",
       On(Accept<Whiteboard, wb::PauseWhiteboardRecordingReq>, kOwner)},
      {"/r/WhiteboardRecording/resumeWhiteboardRecording",
       On(Accept<Whiteboard, wb::ResumeWhiteboardRecordingReq>, kOwner)},
      {"/r/WhiteboardRecording/stopWhiteboardRecording",
       On(Accept<Whiteboard, wb::StopWhiteboardRecordingReq>, kOwner)},
      {"/r/DocRyx/createDoc", On(CreateDoc)},
      {"/r/DocRyx/downloadDoc", On(DownloadDoc)},
      {"/r/DocRyx/getDoc", On(GetDoc)},
      {"/r/DocRyx/createDocConversionTask", On(ConvertDoc)},
      {"/r/LiveControl/createLive", On(CreateSceneLive)},
      {"/r/LiveControl/getLiveDetail", On(GetSceneLive)},
      {"/r/LiveControl/getLiveList", On(ListSceneLives)},
      {"/r/LiveControl/updateLive", On(UpdateSceneLive, kOwner)},
      {"/r/LiveControl/stopLive", On(StopSceneLive, kOwner)},
      {"/r/ClassScene/createClass", On(CreateClass)},
      {"/r/ClassScene/getClassDetail", On(GetClass)},
      {"/r/ClassScene/startClass", On(StartClass, kOwner)},
      {"/r/ClassScene/stopClass", On(StopClass, kOwner)},
      {"/r/CloudConfig/getQloxConfig", On(GetQloxConfig)},
  };
  return handlers;
}

}  // namespace

Answer Rooms::Call(const std::string& user, std::string_view url, std::string_view body, Form form) {
  const auto handler = Handlers().find(url);
  // The user is taken as given: whoever calls this has to know who he is.
  return handler == Handlers().end() ? Refuse(404, "No such call") : handler->second(*this, user, body, form);
}

void Rooms::Push(const std::string& room, std::string_view plugin, int type, const std::string& data,
                 const std::string& except) {
  std::vector<std::string> receivers;
  // A room that doesn't exist has no receivers, so the push ends without an error. The ids are
  // gathered first, and `send` runs only after the walk through the users.
  if (const auto found = rooms.find(room); found != rooms.end())
    for (const auto& user : found->second.users)
      if (user.userId != except) receivers.push_back(user.userId);
  PushTo(receivers, room, plugin, type, data);
}

void Rooms::PushTo(const std::vector<std::string>& users, const std::string& room, std::string_view plugin,
                   int type, const std::string& data) {
  // Clients know by the id what they have had, also from a service that ran before this one.
  std::vector<PushMessage> messages(1);
  // One id is made for the push and shared by all its receivers. The body becomes a string in a
  // list with a single message.
  messages[0] = {nolm::base::GenerateGUID(), Json(PushBody{room, std::string(plugin), type, 0, data})};
  const std::string text = Json(messages);
  // Called once for each entry, so an id that is listed twice gets the text twice. Whether a user
  // is in the room isn't asked here.
  for (const auto& user : users) send(user, text);
}

}  // namespace room_service
