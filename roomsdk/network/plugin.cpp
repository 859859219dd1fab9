#include "roomsdk/network/plugin.h"

#include "nolm/base/text.h"
#include "roomsdk/network/room_notification.h"

namespace tessmar::room {
namespace {

using nolm::base::ToInt;
using nolm::idl::Decoder;
using nolm::idl::Encoder;

struct CreateInstance {
  std::string roomId, pluginId;
  nolm::idl::ModelValue<StringMap> extension;
};

}  // namespace

void Write(Encoder& out, const CreateLiveReq& req) {
  const StringMap extension = {{"anchorId", req.anchorId},
                               {"title", req.title},
                               {"introduction", req.introduction},
                               {"preStartDate", std::to_string(req.preStartDate)},
                               {"preEndDate", std::to_string(req.preEndDate)},
                               {"coverUrl", req.coverUrl},
                               {"userDefineField", req.userDefineField}};
  Write(out, CreateInstance{req.roomId, PluginType::LIVE, extension});
}

void Write(Encoder& out, const CreateRtcReq& req) {
  const StringMap extension = {{"anchorId", req.anchorId},
                               {"anchorNick", req.anchorNickname},
                               {"title", req.title},
                               {"preStartTime", std::to_string(req.preStartTime)},
                               {"preEndTime", std::to_string(req.preEndTime)}};
  Write(out, CreateInstance{req.roomId, PluginType::RTC, extension});
}

void Write(Encoder& out, const CreateChatReq& req) {
  Write(out, CreateInstance{req.roomId, PluginType::CHAT, StringMap()});
}
void Write(Encoder& out, const CreateWhiteboardReq& req) {
  // Unlike a chat's, its extension stays unset.
  Write(out, CreateInstance{req.roomId, PluginType::WITHEBOARD, {}});
}

void Write(Encoder& out, const DestroyLiveReq& req) {
  Write(out, DestroyInstanceReq{req.roomId, PluginType::LIVE, req.liveId});
}
void Write(Encoder& out, const DestroyRtcReq& req) {
  Write(out, DestroyInstanceReq{req.roomId, PluginType::RTC, req.conferenceId});
}
void Write(Encoder& out, const DestroyChatReq& req) {
  Write(out, DestroyInstanceReq{req.roomId, PluginType::CHAT, req.chatId});
}
void Write(Encoder& out, const DestroyWhiteboardReq& req) {
  Write(out, DestroyInstanceReq{req.roomId, PluginType::WITHEBOARD, req.whiteboardId});
}

bool Read(Decoder& in, CreateLiveRsp& rsp) {
  CreateInstanceRsp created;
  if (!Read(in, created)) return false;
  auto& extension = created.extension;
  rsp = {.anchorId = extension["anchorId"],
         .liveId = created.instanceId,
         .title = extension["title"],
         .playUrl = extension["playUrl"],
         .createDate = ToInt<std::int64_t>(extension["createDate"]),
         .endDate = ToInt<std::int64_t>(extension["endDate"]),
         .preStartDate = ToInt<std::int64_t>(extension["preStartDate"]),
         .preEndDate = ToInt<std::int64_t>(extension["preEndDate"]),
         .duration = ToInt<std::int64_t>(extension["duration"]),
         .pushUrl = extension["pushUrl"],
         .liveUrl = extension["liveUrl"],
         .status = ToInt(extension["status"]),
         .introduction = extension["introduction"]};
  return true;
}

bool Read(Decoder& in, CreateRtcRsp& rsp) {
  CreateInstanceRsp created;
  if (!Read(in, created)) return false;
  auto& extension = created.extension;
  rsp = {created.instanceId, extension["extension"], extension["source"], extension["sourceId"]};
  return true;
}

bool Read(Decoder& in, DestroyRtcRsp&) {
  DestroyInstanceRsp destroyed;
  return Read(in, destroyed);
}

}  // namespace tessmar::room
