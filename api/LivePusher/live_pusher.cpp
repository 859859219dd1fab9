/*
 * Takes the stream of a room's owner from preview to published live, between the host's engine and
 * the live service. A start gets the room's live, asks the service for its address and sets the
 * engine going. Only when the engine tells that it streams is the live published, or reported as
 * resumed if it was published before. Answers come late, so `wish_` and `stops_` are compared with
 * the values taken earlier, and an answer to a start that was stopped or replaced is dropped. What
 * the engine calls arrives through the table in `operations`.
 */
#include "api/LivePusher/live_pusher.h"

#include <chrono>

#include "roomsdk/network/live.h"
#include "roomsdk/network/room.h"

using namespace tessmar::live;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using tessmar::room::RoomExtInterface;

TEQOLivePusherOptions TEQOLivePusherOptions::defaultOptions() {
  // Dividing one duration by another gives a plain count, here of whole milliseconds: a live made
  // at 1700000000000 is planned to end at 1700003600000, one hour on.
  const std::int64_t now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
  return {.businessOptions = {.liveTitle = "DefaultLiveTitle",
                              .liveCoverUrl = {},
                              .liveIntroduction = "DefaultLiveIntroduction",
                              .liveStartTime = now,
                              .liveEndTime = now + 3600000,
                              .extension = {}},
          .mediaStreamingOptions = {.onlyVideo = false,
                                    .videoFrameRate = 20,
                                    .videoBitrate = 1500,
                                    .maxVideoKeyFrameInterval = 4,
                                    .cameraDefaultType = 1,
                                    .onlyAudio = false,
                                    .mevraLivePushConfig = {}}};
}

TEQOLivePusher::~TEQOLivePusher() {
  // The monitor hub was given this same object, so it has to read 0 from here on, or heartbeats
  // could go on telling of a stream whose pusher is gone.
  sample_->status = 0;
  TEQOLogDebug("TEQOLivePusher(%p) dealloc", this);
}

template <class... Args>
void TEQOLivePusher::Command(const char* operation, Args... arguments) {
  TEQOLogDebug("TEQOLivePusher::%@.", operation);
  // `Engine()` is used without a null test. Stopping and `setContentMode` take `engine_()`
  // instead, which can be null, and pass over a missing engine.
  Engine()->Call(operation, arguments...);
}

// ---- The preview ----

void TEQOLivePusher::startLocalPreviewWithOptions(const TEQOLivePusherOptions& options) {
  TEQOLogDebug("TEQOLivePusher::startLocalPreviewWithOptions.");
  // Kept before the test, so `options()` gives them back even when no preview follows. A later
  // start takes its title, times and cover from them.
  options_ = options;
  if (IsOver("startLocalPreviewWithOptions")) return;
  const auto engine_options = halvern::Create("TEQOLivePusherEngineOptions", "defaultOptions");
  if (!engine_options) return;
  const TEQOLivePusherMediaStreamingOptions& media = options.mediaStreamingOptions;
  engine_options->Call("setOnlyVideo:", media.onlyVideo);
  engine_options->Call("setVideoFrameRate:", media.videoFrameRate);
  engine_options->Call("setVideoBitrate:", media.videoBitrate);
  engine_options->Call("setMaxVideoKeyFrameInterval:", media.maxVideoKeyFrameInterval);
  // Narrowed to a signed byte, so types have to stay within -128 to 127: 1 arrives as 1, but so
  // would 257.
  engine_options->Call("setCameraDefaultType:", static_cast<std::int8_t>(media.cameraDefaultType));
  engine_options->Call("setOnlyAudio:", media.onlyAudio);
  engine_options->Call("setMevraLivePushConfig:", media.mevraLivePushConfig);
  // This begins the preview, so the setters above have to come first.
  Engine()->Call("setupLivePusherEngineWithOptions:", engine_options);
}

std::shared_ptr<platform::Object> TEQOLivePusher::pusherView() {
  // The engine's own preview wins; a view from `setPusherView` is given only when the engine
  // answers none.
  const auto preview = Engine()->Call("preview").ToObject();
  return preview ? preview : pusherView_();
}

std::shared_ptr<platform::Object> TEQOLivePusher::faceBeautyConfigViewController() {
  return Engine()->Call("faceBeautyConfigViewController").ToObject();
}

void TEQOLivePusher::setContentMode(std::int64_t mode) {
  TEQOLogDebug("TEQOLivePusher::setContentMode(%d).", mode);
  contentMode_ = mode;
  // Without an engine the mode is only remembered, and `Push` hands it over once it has started
  // the stream.
  if (const auto engine = engine_()) engine->Call("setContentMode:", mode);
}

// ---- The stream ----

void TEQOLivePusher::startLiveStreaming() {
  TEQOLogDebug("TEQOLivePusher::startLiveStreaming.");
  if (IsOver("startLiveStreaming")) return;
  // Each start and stop takes a new number. After start 1, stop 2 and start 3, a late answer to
  // the first start still carries 1, and `Push` drops it.
  const std::uint64_t wish = ++wish_;
  // Has to be true before the engine can report, since `StreamingStarted` ignores what it hears
  // while this is false.
  streams_ = true;
  const TEQOLivePusherLiveBusinessOptions about = options_().businessOptions;
  WithInstance(
      room_->liveID, &RoomExtInterface::CreateLive,
      {.roomId = room_->id,
       .anchorId = room_->user,
       .title = about.liveTitle.value_or(""),
       .preStartDate = about.liveStartTime,
       .preEndDate = about.liveEndTime,
       .introduction = about.liveIntroduction.value_or(""),
       .coverUrl = about.liveCoverUrl.value_or(""),
       .userDefineField = about.extension.value_or("")},
      [](const tessmar::room::CreateLiveRsp& created) {
        TEQOLogDebug("TEQOLivePusher::createLiveWithBlock succeeded.");
        return created.liveId;
      },
      TEQOLivePusherErrorFailedToCreateLive, [this, wish](const std::string& live) { Push(wish, live); });
}

void TEQOLivePusher::Push(std::uint64_t wish, const std::string& live) {
  if (wish != wish_) return;
  // Stored only after the test, or a late answer to an older start would replace the live that is
  // now to be streamed.
  liveID_ = live;
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::GetLiveDetail, {live},
                         Then([this, wish](const GetLiveDetailRsp& rsp) {
                           if (wish != wish_) return;
                           // With status 1 the live counts as published, and `StreamingStarted`
                           // then sends event 3 without asking the service again.
                           livePublished_ = rsp.live.status == 1;
                           // If publishing was refused while `stops_` was 2, `unseen_` is 2. A new
                           // start without a stop between finds them equal and stops the engine
                           // first, so that it reports its start again and publishing gets another
                           // try. After a stop `stops_` is 3, and the engine was told to stop
                           // already. The exchange clears the mark, so it counts once.
                           const auto engine = Engine();
                           // One that streams already has nothing to tell, and nobody would publish it.
                           if (unseen_.exchange(~0ull) == stops_) engine->Call("stopLiveStreaming");
                           engine->Call("setMediaURL:", rsp.live.pushUrl);
                           engine->Call("startLiveStreaming");
                           engine->Call("setContentMode:", contentMode());
                           // The host may have stopped it between these lines.
                           if (wish != wish_) engine->Call("stopLiveStreaming");
                         }),
                         Fails(TEQOLivePusherErrorFailedToGetLive));
}

// The service publishes a live once its stream is there, so that no viewer finds nothing.
void TEQOLivePusher::StreamingStarted() {
  const std::uint64_t stops = stops_;  // first, since a stop changes it last
  if (!streams_) return;               // the host has stopped it meanwhile
  // Heartbeats read this object through the hub, and can report `live_push` only while its status
  // is 1.
  sample_->status = 1;
  TEQOMonitorHubManager::sharedInstance()->setLivePusherModel(sample_);
  const std::string live = liveID_();
  if (livePublished_) return Event(TEQOLivePusherEventStreamingResumed, {{"liveID", live}});
  // Event 1 waits for this answer. On a refusal the engine streams on, and `unseen_` makes the
  // next start stop it first.
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::PublishLive, {live},
                         Then([this, stops, live](const PublishLiveRsp&) {
                           TEQOLogDebug("TEQOLivePusher::publishLiveWithBlock succeeded.");
                           if (stops != stops_) return;  // the host has stopped it meanwhile
                           Event(TEQOLivePusherEventStreamingStarted, {{"liveID", live}});
                         }),
                         Fails(TEQOLivePusherErrorFailedToPublishLive, [this, stops] { unseen_ = stops; }));
}

void TEQOLivePusher::stopLiveStreaming(bool destroyLive) {
  TEQOLogDebug("TEQOLivePusher::stopLiveStreaming(%d).", destroyLive);
  ++wish_;
  // This goes before `stops_`, and `StreamingStarted` reads them the other way round. If it sees
  // the new count, it also sees false here and leaves; if it took the old count, the answer to
  // publishing finds a difference and sends no event.
  streams_ = false;
  ++stops_;
  if (const auto engine = engine_()) engine->Call("stopLiveStreaming");
  sample_->status = 0;
  if (!destroyLive) return;
  EndInstance(room_->liveID, &RoomExtInterface::DestroyLive, TEQOLivePusherErrorFailedToDestroyLive,
              [this](auto&) {
                TEQOLogDebug("TEQOLivePusher::destroyLiveWithBlock succeeded.");
                Event(TEQOLivePusherEventLiveDestroyed);
              });
}

// Ends the stream but keeps the live, so that a later start can go on with it.
void TEQOLivePusher::StopAll() { stopLiveStreaming(false); }

void TEQOLivePusher::updateLiveBusinessOptions(
    const std::optional<TEQOLivePusherLiveBusinessOptions>& options, OnSuccess onSuccess,
    OnFailure onFailure) {
  TEQOLogDebug("TEQOLivePusher::updateLiveBusinessOptions.");
  if (!options) return halvern::Later(std::move(onFailure), std::string("Invalid input option."));
  TEQOLivePusherLiveBusinessOptions about;
  // Only texts that are named replace the old ones, and an empty text counts as named. With title
  // A and introduction B kept, an update that names just title C leaves C and B. The planned times
  // are not taken over.
  options_.Change([&](TEQOLivePusherOptions& all) {
    for (const auto field :
         {&TEQOLivePusherLiveBusinessOptions::liveTitle, &TEQOLivePusherLiveBusinessOptions::liveCoverUrl,
          &TEQOLivePusherLiveBusinessOptions::extension,
          &TEQOLivePusherLiveBusinessOptions::liveIntroduction})
      if ((*options).*field) all.businessOptions.*field = (*options).*field;
    texts_ = about = all.businessOptions;
  });

  const std::string id = room_->liveID();
  // The service takes all four texts at once. Those that nobody has named here are as it has them, and the
  // host may update others while it is asked. Options that he sets meanwhile are for what comes next.
  const auto update = [=, this, self = shared_from_this()](const Live& live) {
    // Read when the request is made, not when the host asked. If one update names a title and
    // another names a cover while the first still waits for the detail, the first sends both and
    // does not put the old cover back. `self` keeps the pusher alive until then.
    const TEQOLivePusherLiveBusinessOptions named = texts_();
    CallModule<LiveModule>(room_->user, &LiveRpcInterface::UpdateLive,
                           {.uuid = id,
                            .title = named.liveTitle.value_or(live.title),
                            .introduction = named.liveIntroduction.value_or(live.introduction),
                            .coverUrl = named.liveCoverUrl.value_or(live.coverUrl),
                            .userDefineField = named.extension.value_or(live.userDefineField)},
                           IgnoreAnswer(onSuccess), onFailure);
  };
  // With four texts known there is nothing to fill in from the service, so its detail is not asked
  // for.
  if (about.liveTitle && about.liveIntroduction && about.liveCoverUrl && about.extension) return update({});
  CallModule<LiveModule>(
      room_->user, &LiveRpcInterface::GetLiveDetail, {id},
      [update](const GetLiveDetailRsp& rsp) { update(rsp.live); }, onFailure);
}

// ---- What the engine calls ----

const platform::Operations& TEQOLivePusher::operations() const {
  // Never destroyed, so an engine that calls during exit still finds it. The names are matched as
  // the engine sends them, so `Puhser` and `Recoveried` have to keep their spelling.
  static const auto& table = *new platform::Operations{
      Hears("onLivePusherPreviewStarted", TEQOLivePusherEventPreviewStarted),
      Hears("onLivePuhserStreamingStarted", &TEQOLivePusher::StreamingStarted),
      Hears("onLivePuhserStreamingRestarted", TEQOLivePusherEventStreamingRestarted),
      Hears("onLivePusherStreamingConnectFailed", TEQOLivePusherEventConnectFailed),
      Hears("onLivePusherStreamingNetworkPoor", TEQOLivePusherEventNetworkPoor),
      Hears("onLivePusherStreamingNetworkRecoveried", TEQOLivePusherEventNetworkRecovered),
      Hears("onLivePusherStreamingNetworkConnectionLost", TEQOLivePusherEventConnectionLost),
      Hears("onLivePusherStreamingReconnectStart", TEQOLivePusherEventReconnectStarted),
      Hears("onLivePusherStreamingReconnectSuccess:", &TEQOLivePusher::ReconnectEnded),
      Hears("onLivePusherErrorWithCode:message:", &TEQOLivePusher::Fail),
  };
  return table;
}

void TEQOLivePusher::ReconnectEnded(bool succeeded) {
  Event(succeeded ? TEQOLivePusherEventReconnectSucceeded : TEQOLivePusherEventReconnectFailed);
}

void TEQOLivePusher::Fail(std::int32_t code, const std::string& message) {
  // The message may hold the stream's address, whose query lets others publish, so the log gets it
  // without queries while the host gets it whole.
  TEQOLogError("TEQOLivePusher::onLivePusherErrorWithCode(%ld, %@).", code, halvern::WithoutQueries(message));
  Error(code, message);
}
