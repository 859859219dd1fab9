/*
 * Passes each scene method on as a single request to the live or class module and brings the
 * answer back to the host's callbacks. CallModule gets the scene's userID, the interface method,
 * the request's values in braces and two callbacks. Where the host wants data, Converted puts a
 * response-to-dictionary step before its success callback; where it only wants to know that the
 * call worked, IgnoreAnswer wraps that callback. Failure callbacks are handed over unchanged. The
 * methods change nothing in the scene, so their order matters only to the service.
 */
#include "api/RoomScene/room_scene.h"

#include "api/Utilities/module_call.h"
#include "roomsdk/network/sceneclass.h"
#include "roomsdk/network/scenelive.h"

using namespace tessmar::sceneclass;
using namespace tessmar::scenelive;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Run;
using platform::Dict;

namespace {

/// For a call whose answer the host gets as a dictionary.
template <class Function, class Convert>
auto Converted(Function on_success, Convert convert) {
  // The conversion is an argument of Run, so it is finished before Run starts. The host's callback
  // is moved into the closure and the response is taken by reference, so the converter has to copy
  // out what the host shall keep. The generic parameter lets one helper serve every response type.
  return [on_success = std::move(on_success), convert](const auto& rsp) { Run(on_success, convert(rsp)); };
}

// A template because creating a class and asking for its details answer with different types whose
// fields have the same names. A field used here must exist in both, or one of the two
// instantiations no longer compiles. Status and times go on as they came, without being
// interpreted.
Dict ClassInfo(const auto& rsp) {
  return {{"class_id", rsp.classId},
          {"title", rsp.title},
          {"creator_user_id", rsp.createUserId},
          {"creator_nick_name", rsp.createNickname},
          {"status", rsp.status},
          {"start_time", rsp.startTime},
          {"end_time", rsp.endTime},
          {"room_id", rsp.roomId},
          {"live_id", rsp.liveId},
          {"conference_id", rsp.confId},
          {"whiteboard_id", rsp.whiteboardId},
          {"whiteboard_record_id", rsp.whiteboardRecordId}};
}

}  // namespace

// ---- Live streams ----

void TEQORoomSceneLive::createLiveWithTitle(const std::string& title, const std::string& notice,
                                            const std::string& coverUrl, const std::string& anchorNick,
                                            const std::map<std::string, std::string>& extension,
                                            OnInfo onSuccess, OnFailure onFailure) {
  // The request's values are matched by position, not by name, and their order differs from the
  // parameters': userID comes fourth, and extension stands before anchorNick. Title, notice and
  // cover are all strings, so swapping two of them would still compile and send them in the wrong
  // fields.
  CallModule<SceneliveModule>(userID, &SceneliveRpcInterface::CreateLive,
                              {title, notice, coverUrl, userID, extension, anchorNick},
                              Converted(std::move(onSuccess),
                                        [](const SceneCreateLiveRsp& rsp) {
                                          // Dict is named here because a lambda without a declared
                                          // return type can't deduce one from bare braces.
                                          return Dict{{"room_id", rsp.roomId},
                                                      {"live_id", rsp.liveId},
                                                      {"push_url", rsp.pushUrl},
                                                      {"notice", rsp.notice},
                                                      {"extension", halvern::ToDict(rsp.extension)}};
                                        }),
                              std::move(onFailure));
}

void TEQORoomSceneLive::stopLiveWithLiveID(const std::string& liveID, OnSuccess onSuccess,
                                           OnFailure onFailure) {
  // The user goes along twice: as the one for whom the module is called, and inside the request
  // beside the live's id.
  CallModule<SceneliveModule>(userID, &SceneliveRpcInterface::StopLive, {liveID, userID},
                              IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORoomSceneLive::getLiveDetailWithLiveID(const std::string& liveID, OnInfo onSuccess,
                                                OnFailure onFailure) {
  CallModule<SceneliveModule>(userID, &SceneliveRpcInterface::GetLiveDetail, {liveID},
                              Converted(std::move(onSuccess),
                                        [](const SceneGetLiveDetailRsp& rsp) {
                                          // Keys are spelled with underscores here, while the
                                          // entries of getLiveListWithStatus use "liveId" and the
                                          // like. A host can't read both dictionaries with the
                                          // same keys.
                                          return Dict{{"room_id", rsp.roomId},
                                                      {"anchor_id", rsp.anchorId},
                                                      {"anchor_nick", rsp.anchorNick},
                                                      {"live_id", rsp.liveId},
                                                      {"push_url", rsp.pushUrl},
                                                      {"live_url", rsp.liveUrl},
                                                      {"playback_url", rsp.playbackUrl},
                                                      {"status", rsp.status},
                                                      {"uv", rsp.uv},
                                                      {"online_count", rsp.onlineCount},
                                                      {"title", rsp.title},
                                                      {"notice", rsp.notice},
                                                      {"cover_url", rsp.coverUrl},
                                                      {"extension", halvern::ToDict(rsp.extension)}};
                                        }),
                              std::move(onFailure));
}

void TEQORoomSceneLive::getLiveListWithStatus(std::int32_t status, std::int32_t pageNum,
                                              std::int32_t pageSize, OnInfo onSuccess, OnFailure onFailure) {
  CallModule<SceneliveModule>(
      userID, &SceneliveRpcInterface::GetLiveList, {status, pageNum, pageSize},
      Converted(std::move(onSuccess),
                [](const SceneGetLiveListRsp& rsp) {
                  // Entries keep the order of the response. If it has none, the loop adds nothing
                  // and "live_list" is still there, as an empty list.
                  platform::List lives;
                  for (const SceneLiveInfoModel& live : rsp.liveList)
                    lives.push_back(Dict{{"appId", live.appId},
                                         {"liveId", live.liveId},
                                         {"status", live.status},
                                         {"roomId", live.roomId},
                                         {"chatId", live.chatId},
                                         {"title", live.title},
                                         {"notice", live.notice},
                                         {"coverUrl", live.coverUrl},
                                         {"anchorId", live.anchorId},
                                         {"uv", live.uv},
                                         {"extension", halvern::ToDict(live.extension)},
                                         {"anchorNick", live.anchorNick}});
                  // The totals are the service's own numbers and aren't derived from the entries:
                  // with a totalCount of 12 and two lives in the response, "total_live" is 12
                  // while "live_list" has two entries.
                  return Dict{{"total_live", rsp.totalCount},
                              {"has_more", rsp.hasMore},
                              {"total_page", rsp.pageTotal},
                              {"live_list", std::move(lives)}};
                }),
      std::move(onFailure));
}

void TEQORoomSceneLive::updateLiveBusinessInfo(const TEQORoomSceneLiveBusinessInfo& info, OnSuccess onSuccess,
                                               OnFailure onFailure) {
  // The two empty strings hold the fifth and sixth places of the request, for which the host's
  // struct has no members. Without them liveCustomData would move from the seventh place to the
  // fifth.
  CallModule<SceneliveModule>(
      userID, &SceneliveRpcInterface::UpdateLive,
      {info.liveID, info.liveTitle, info.liveNotice, info.liveCoverURL, "", "", info.liveCustomData},
      IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

// ---- Classes ----

void TEQORoomSceneClass::createClassWithTitle(const std::string& title, const std::string& nickName,
                                              OnInfo onSuccess, OnFailure onFailure) {
  // Unlike createLiveWithTitle, the request itself doesn't name the user; he is known only from
  // CallModule's first argument. ClassInfo needs its response type spelled out, since a template's
  // name alone can't be passed as a value.
  CallModule<SceneclassModule>(userID, &SceneclassRpcInterface::CreateClass, {title, nickName},
                               Converted(std::move(onSuccess), ClassInfo<CreateClassRsp>),
                               std::move(onFailure));
}

void TEQORoomSceneClass::getClassDetailWithClassID(const std::string& classID, OnInfo onSuccess,
                                                   OnFailure onFailure) {
  CallModule<SceneclassModule>(userID, &SceneclassRpcInterface::GetClassDetail, {classID},
                               Converted(std::move(onSuccess), ClassInfo<GetClassDetailRsp>),
                               std::move(onFailure));
}

void TEQORoomSceneClass::startClassWithClassID(const std::string& classID, OnSuccess onSuccess,
                                               OnFailure onFailure) {
  // Success brings no class data, so a host that wants the new status asks
  // getClassDetailWithClassID afterwards.
  CallModule<SceneclassModule>(userID, &SceneclassRpcInterface::StartClass, {classID},
                               IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORoomSceneClass::stopClassWithClassID(const std::string& classID, OnSuccess onSuccess,
                                              OnFailure onFailure) {
  CallModule<SceneclassModule>(userID, &SceneclassRpcInterface::StopClass, {classID},
                               IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}
