// The conference as the room's live stream.
#include "api/Rtc/rtc_component.h"
#include "api/Rtc/rtc_report.h"
#include "roomsdk/network/room.h"

using namespace halvern::rtc;
using namespace tessmar::rtc;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::WithoutQueries;
using tessmar::live::LiveModule;
using tessmar::live::LiveRpcInterface;
using tessmar::room::RoomExtInterface;

void TEQORTC::startBypassLiveStreaming(std::int64_t resolutionType) {
  TEQOLogDebug("TEQORTC::startBypassLiveStreaming(%d)", resolutionType);
  if (IsOver("startBypassLiveStreaming")) return;
  if (!room_->IsOwner() || room_->conferenceID().empty())
    return TEQOLogWarning("TEQORTC::startBypassLiveStreaming does nothing: %@",
                          room_->IsOwner() ? "there is no conference" : "only the room's owner may do so");
  const Wish relay = relay_;
  const auto resolution = static_cast<std::int32_t>(resolutionType);
  WithInstance(room_->liveID, &RoomExtInterface::CreateLive,
               {.roomId = room_->id,
                .anchorId = room_->user,
                .title = {},
                .introduction = {},
                .coverUrl = {},
                .userDefineField = {}},
               &tessmar::room::CreateLiveRsp::liveId, TEQORTCErrorFailedToCreateLive,
               [this, relay, resolution](const std::string& live) { GetLive(relay, live, resolution); });
}

void TEQORTC::GetLive(Wish relay, const std::string& live, std::int32_t resolution) {
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::GetLiveDetail, {live},
                         Then([this, relay, live, resolution](const tessmar::live::GetLiveDetailRsp& rsp) {
                           Relay(relay, live, rsp.live, resolution);
                         }),
                         Fails(TEQORTCErrorFailedToGetLive));
}

void TEQORTC::Relay(Wish relay, const std::string& live, const tessmar::live::Live& detail,
                    std::int32_t resolution) {
  if (relay != relay_) return;  // the host has stopped it meanwhile
  const std::string conference = room_->conferenceID();
  const auto started = [this, live, conference, url = detail.pushUrl, published = detail.status == 1] {
    if (published) return Event(TEQORTCEventBypassLiveStarted);
    CallModule<LiveModule>(room_->user, &LiveRpcInterface::PublishLive, {live},
                           Then([this, conference, url](const tessmar::live::PublishLiveRsp&) {
                             Event(TEQORTCEventBypassLiveStarted);
                             ReportOf(conference, kRelayed, {{"push_url", OrNull(WithoutQueries(url))}});
                           }),
                           Fails(TEQORTCErrorFailedToPublishLive));
  };
  CallModule<RtcModule>(
      room_->user, &RtcRpcInterface::PushLiveStream, {conference, detail.pushUrl, resolution},
      [this, self = shared_from_this(), relay, conference, started](const PushLiveStreamRsp&) {
        relayed_ = conference;
        relay == relay_ ? started() : StopRelay();
      },
      Fails(TEQORTCErrorFailedToStartBypassLive));
}

void TEQORTC::stopBypassLiveStreaming(bool destroyLive) {
  TEQOLogDebug("TEQORTC::stopBypassLiveStreaming(%d)", destroyLive);
  if (!room_->IsOwner()) return;
  ++relay_;  // ends a start that is under way
  StopRelay();
  if (destroyLive)
    EndInstance(room_->liveID, &RoomExtInterface::DestroyLive, TEQORTCErrorFailedToDestroyLive,
                [this](auto&) { Event(TEQORTCEventBypassLiveDestroyed); });
}

void TEQORTC::StopRelay() {
  const std::string conference = relayed_.Exchange({});
  if (conference.empty()) return;
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::StopLiveStream, {conference},
                        Then([this](const StopLiveStreamRsp&) { Event(TEQORTCEventBypassLiveStopped); }),
                        [this, self = shared_from_this(), conference](const std::string& message) {
                          if (conference != room_->conferenceID())  // it has ended, and the relay with it
                            return Event(TEQORTCEventBypassLiveStopped);
                          relayed_.Replace("", conference);  // the next stop tries again
                          Error(TEQORTCErrorFailedToStopBypassLive, message);
                        });
}

void TEQORTC::setBypassLiveLayout(std::int64_t layout, const std::vector<std::string>& userIDs,
                                  OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::setBypassLiveLayout(%d)", layout);
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::SetLayout,
                        {room_->conferenceID(), userIDs, static_cast<std::int32_t>(layout)},
                        IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORTC::setCustomBypassLiveLayout(const std::vector<TEQORTCBypassLiveLayoutPeerVideoModel>& peers,
                                        OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::setCustomBypassLiveLayout(%d)", peers.size());
  SetCustomLayoutReq request{.confId = room_->conferenceID(), .paneList = {}};
  for (const auto& [x, y, width, height, zOrder, userId] : peers)
    request.paneList.push_back({x, y, width, height, zOrder, userId});
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::SetCustomLayout, request,
                        IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}
