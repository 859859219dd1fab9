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

// First step of a chain: the live's ID leads to GetLive, that to Relay, and that to Publish. Each
// step starts from the answer to the one before, so a failure ends the chain there with its own
// error code.
void TEQORTC::startBypassLiveStreaming(std::int64_t resolutionType) {
  TEQOLogDebug("TEQORTC::startBypassLiveStreaming(%d)", resolutionType);
  if (IsOver("startBypassLiveStreaming")) return;
  if (!room_->IsOwner() || room_->conferenceID().empty())
    return TEQOLogWarning("TEQORTC::startBypassLiveStreaming does nothing: %@",
                          room_->IsOwner() ? "there is no conference" : "only the room's owner may do so");
  // The number is read here and not raised; StopRelay raises it. If relay_ is 4 now, the chain
  // carries 4 along. A stop makes it 5, and Relay and Publish then see that 4 is out of date and
  // go no further.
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

// Fetches the live for its pushUrl and status, which the next steps need. The wish isn't compared
// here, since Relay does so when its turn comes.
void TEQORTC::GetLive(Wish relay, const std::string& live, std::int32_t resolution) {
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::GetLiveDetail, {live},
                         Then([this, relay, live, resolution](const tessmar::live::GetLiveDetailRsp& rsp) {
                           Relay(relay, live, rsp.live, resolution);
                         }),
                         Fails(TEQORTCErrorFailedToGetLive));
}

void TEQORTC::Relay(Wish relay, const std::string& live, const tessmar::live::Live& detail,
                    std::int32_t resolution) {
  relays_.Queue([=, this, self = shared_from_this()](const auto& over) {
    if (relay != relay_) return over();  // the host has stopped it meanwhile
    // Read when the turn comes and not at the start, so the relay is for the conference that the
    // room has by then.
    const std::string conference = room_->conferenceID();
    relayed_ = conference;  // first, and for good: the service may do it even if this fails
    airs_ = true;
    CallModule<RtcModule>(
        room_->user, &RtcRpcInterface::PushLiveStream, {conference, detail.pushUrl, resolution},
        [=, this](const PushLiveStreamRsp&) {
          // Ends the turn before publishing, so a stop that waits in relays_ needn't wait for
          // PublishLive as well. That is why Publish has to compare the wish once more when its
          // answer comes.
          over();
          if (relay == relay_) Publish(relay, live, detail);
        },
        Fails(TEQORTCErrorFailedToStartBypassLive, over));
  });
}

void TEQORTC::Publish(Wish relay, const std::string& live, const tessmar::live::Live& detail) {
  // With this status PublishLive is skipped: the host hears of the start at once, and kRelayed
  // isn't reported.
  if (detail.status == 1) return Event(TEQORTCEventBypassLiveStarted);
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::PublishLive, {live},
                         Then([this, relay, url = detail.pushUrl](const tessmar::live::PublishLiveRsp&) {
                           if (relay != relay_) return;
                           Event(TEQORTCEventBypassLiveStarted);
                           ReportOf(relayed_(), kRelayed, {{"push_url", OrNull(WithoutQueries(url))}});
                         }),
                         Fails(TEQORTCErrorFailedToPublishLive));
}

void TEQORTC::stopBypassLiveStreaming(bool destroyLive) {
  TEQOLogDebug("TEQORTC::stopBypassLiveStreaming(%d)", destroyLive);
  if (!room_->IsOwner()) return;
  // The relay's stop and the live's end are asked for separately: EndInstance is called without
  // waiting for the answer to the stop, and each has its own error code.
  StopRelay(Fails(TEQORTCErrorFailedToStopBypassLive));
  if (destroyLive)
    EndInstance(room_->liveID, &RoomExtInterface::DestroyLive, TEQORTCErrorFailedToDestroyLive,
                [this](auto&) { Event(TEQORTCEventBypassLiveDestroyed); });
}

// Serves the host's stop, which passes `fails`, and the user's going, which passes an empty one.
// The wish is raised before queueing, so a start that still waits for its turn gives up when it
// gets there.
void TEQORTC::StopRelay(halvern::OnFailure fails) {
  const Wish stop = ++relay_;  // ends a start that is under way
  relays_.Queue([=, this, self = shared_from_this()](const auto& over) {
    const std::string conference = relayed_();
    // Only a user who goes touches airs_ here, as a host's stop ends the condition at `!fails`.
    // When he is seen off twice, the first call finds true and sends the request, the second finds
    // false and just ends its turn. A failed request sets airs_ again, so that a later one can
    // retry.
    if (conference.empty() || (!fails && !airs_.exchange(false))) return over();
    const auto stopped = [this, over] {
      // Exchange hands back the old value while it empties relayed_. Of two stops for one relay,
      // the first gets the ID and sends the event; the second gets an empty text and stays silent.
      const bool last = relayed_.Exchange({}).empty();  // another stop, which couldn't wait, has told of it
      over();
      if (!last) Event(TEQORTCEventBypassLiveStopped);
    };
    const auto failed = [=, this](const std::string& message) {
      if (conference != room_->conferenceID()) return stopped();  // it has ended, and the relay with it
      airs_ = true;
      over();
      if (stop == relay_) halvern::Run(fails, message);  // else the next stop, which tries again, counts
    };
    CallModule<RtcModule>(room_->user, &RtcRpcInterface::StopLiveStream, {conference}, IgnoreAnswer(stopped),
                          failed);
  });
}

void TEQORTC::setBypassLiveLayout(std::int64_t layout, const std::vector<std::string>& userIDs,
                                  OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::setBypassLiveLayout(%d)", layout);
  // Goes out at once and not through relays_, for the conference that the room has now.
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::SetLayout,
                        {room_->conferenceID(), userIDs, static_cast<std::int32_t>(layout)},
                        IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}

void TEQORTC::setCustomBypassLiveLayout(const std::vector<TEQORTCBypassLiveLayoutPeerVideoModel>& peers,
                                        OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::setCustomBypassLiveLayout(%d)", peers.size());
  SetCustomLayoutReq request{.confId = room_->conferenceID(), .paneList = {}};
  // Both the binding and the braces go by position. If the fields of either type change their
  // order, values of the same type would be swapped without an error from the compiler, such as x
  // and y.
  for (const auto& [x, y, width, height, zOrder, userId] : peers)
    request.paneList.push_back({x, y, width, height, zOrder, userId});
  CallModule<RtcModule>(room_->user, &RtcRpcInterface::SetCustomLayout, request,
                        IgnoreAnswer(std::move(onSuccess)), std::move(onFailure));
}
