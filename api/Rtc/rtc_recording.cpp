// Recordings of the conference, which the service makes.
#include "api/Rtc/rtc_component.h"
#include "api/Rtc/rtc_report.h"

using namespace halvern::rtc;
using namespace tessmar::rtc;
using halvern::After;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Later;
using halvern::Run;

// startRecording and resumeRecording both end here. The request waits for its turn in recordings_,
// yet it is for the conference that the room had at the call, as the ID is captured then. A
// refusal, the answer and a failure each have to run `over`, which ends the turn.
void TEQORTC::Record(std::int64_t resolution, OnSuccess recording, OnFailure onFailure) {
  recordings_.Queue(
      [=, this, self = shared_from_this(), conference = room_->conferenceID()](const auto& over) {
        const auto refuse = [&](std::string why) {
          Later(onFailure, std::move(why));
          over();
        };
        // While nothing is recorded, recorded_ is empty. Without the first test a room that has no
        // conference would match it and hear that its recording has been started.
        if (!conference.empty() && recorded_() == conference) return refuse("Recording has been started.");
        if (!room_->IsOwner()) return refuse("Only the room owner can start recording.");
        // Clears recorded_ before the turn ends, or the next start for the same conference would
        // be refused as started already.
        const auto failed = [this, over] {
          recorded_ = "";
          over();
        };
        recorded_ = conference;  // first: behind a stop that can't wait, the answer comes too late for that
        CallModule<RtcModule>(room_->user, &RtcRpcInterface::StartRecord,
                              {conference, static_cast<std::int32_t>(resolution)},
                              IgnoreAnswer(After(over, recording)), After(failed, onFailure));
      });
}

void TEQORTC::startRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::startRecording(%d)", resolutionType);
  // Keeps the ID from the time of the call, as the room may have another conference when the
  // answer comes.
  const auto started = [conference = room_->conferenceID(), onSuccess = std::move(onSuccess)] {
    ReportOf(conference, kRecordingStarted);
    Run(onSuccess);
  };
  Record(resolutionType, started, std::move(onFailure));
}

// Sends the same request as a start, so it is refused while recorded_ still names this conference;
// pauseRecording has to clear that first. Unlike a start, it leaves telemetry out.
void TEQORTC::resumeRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::resumeRecording(%d)", resolutionType);
  Record(resolutionType, std::move(onSuccess), std::move(onFailure));
}

// To the service a pause is a stop.
void TEQORTC::pauseRecording(OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::pauseRecording");
  recordings_.Queue(
      [=, this, self = shared_from_this(), conference = room_->conferenceID()](const auto& over) {
        recorded_ = "";  // also if this fails, as the service may have stopped: the next start asks it
        CallModule<RtcModule>(room_->user, &RtcRpcInterface::StopRecord, {conference},
                              IgnoreAnswer(After(over, onSuccess)), After(over, onFailure));
      });
}

// Goes through pauseRecording with a wrapped onSuccess, so telemetry hears of the stop only after
// the service has confirmed it. A failed stop reaches onFailure and isn't reported.
void TEQORTC::stopRecording(OnSuccess onSuccess, OnFailure onFailure) {
  const auto stopped = [conference = room_->conferenceID(), onSuccess = std::move(onSuccess)] {
    ReportOf(conference, kRecordingStopped);
    Run(onSuccess);
  };
  pauseRecording(stopped, std::move(onFailure));
}

void TEQORTC::getRecordedVideoUrlWithConferenceID(const std::string& conferenceID,
                                                  std::function<void(const std::string&)> onSuccess,
                                                  OnFailure onFailure) {
  TEQOLogDebug("TEQORTC::getRecordedVideoUrlWithConferenceID(%@)", conferenceID);
  if (conferenceID.empty())
    return Later(std::move(onFailure), std::string("Failed to get url with empty conference id."));
  CallModule<RtcModule>(
      room_->user, &RtcRpcInterface::GetConfDetail, {conferenceID},
      [onSuccess](const GetConfDetailRsp& rsp) { Run(onSuccess, rsp.confInfo.playbackUrl); },
      std::move(onFailure));
}
