#include "api/LivePlayer/live_player.h"

#include "platform/view.h"
#include "roomsdk/network/live.h"

using namespace tessmar::live;
using halvern::CallModule;
using halvern::PlayerReport;
using halvern::PlayerSample;
using halvern::Report;
using halvern::WithoutQueries;

namespace {

const char* ProtocolOf(std::string_view url) {
  if (url.starts_with("vumb")) return "rts";
  for (const auto& [part, protocol] : {std::pair(".mp4", "mp4"), {".flv", "flv"}, {".m3u8", "hls"}})
    if (url.find(part) != url.npos) return protocol;
  return "none";
}

}  // namespace

TEQOLivePlayer::TEQOLivePlayer(std::shared_ptr<halvern::Room> room)
    : MediaComponent(std::move(room), kName, "TEQOLivePlayerEngineWrapper", "createPlayer") {}

TEQOLivePlayer::~TEQOLivePlayer() {
  if (!*retired_) PlayerSample().status = 0;  // else another player may show pictures by now
  TEQOLogDebug("TEQOLivePlayer::TEQOLivePlayer(%p) dealloc", this);
}

void TEQOLivePlayer::StopAll() { stop(); }

// ---- Which stream plays ----

void TEQOLivePlayer::start() {
  TEQOLogDebug("TEQOLivePlayer::start");
  if (IsOver("start")) return;
  paused_ = false;  // not when the answer comes: the host may have paused it again by then
  if (room_->liveID().empty()) return Event(TEQOLivePlayerEventNoLive);
  Load();
}

void TEQOLivePlayer::notifyLivePushStart(bool started) {
  if (!started) return;
  ++stops_;  // as a stop does, but who has paused the live hears nothing of the new stream either
  Halt(engine_());
  Load();
}

void TEQOLivePlayer::Load() {
  TEQOLogDebug("TEQOLivePlayer::getLivePlayerDetailAndStartPlayerIfPossible");
  plays_ = true;
  std::uint64_t fell_back = kFellBack;  // which concerns only a start that was under way
  settled_.compare_exchange_strong(fell_back, 0);
  if (settled_ == stops_) ++stops_;  // else it loads already, and of two taps the first answer counts
  CallModule<LiveModule>(room_->user, &LiveRpcInterface::GetLiveDetail, {room_->liveID()},
                         Then([this, stops = stops_.load()](const GetLiveDetailRsp& rsp) {
                           if (stops == stops_) Show(stops, rsp.live);
                         }),
                         Fails(TEQOLivePlayerErrorFailedToGetLive));
}

void TEQOLivePlayer::Show(std::uint64_t stops, const Live& live) {
  if (live.status == 0) return Event(TEQOLivePlayerEventNotStarted);
  if (live.status == 2) return Event(TEQOLivePlayerEventEnded);
  if (live.status != 1) return;
  const std::string& low_delay_url = live.vumbInfo.vumbUrl;
  if (!lowDelay_ || low_delay_url.empty()) return Play(stops, live.liveUrl, "flv");
  Engine()->Call("setLowDelay:", true);
  Play(stops, low_delay_url, "rts", live.liveUrl);
}

void TEQOLivePlayer::Play(std::uint64_t stops, const std::string& url, const std::string& protocol,
                          const std::string& backup, bool settles) {
  Engine()->Call("setContentMode:", contentMode());
  if (!Choose(stops, url, backup, settles)) return;
  PlayerSample().protocol = protocol;  // before the first frame can come
  Stream(url, protocol);
}

// An engine takes its time, and the host may have chosen another stream or none meanwhile.
bool TEQOLivePlayer::Choose(std::uint64_t stops, const std::string& url, const std::string& backup,
                            bool settles) {
  bool still = false;
  mediaURL_.Change([&](std::string& now) {
    still = stops == stops_ && stops != settled_;
    if (!still) return;
    const std::uint64_t before = settled_.exchange(settles ? stops : kFellBack);
    still = before != kFellBack || now != url;  // else it plays already
    now = url;
    backupMediaURL_ = backup;
  });
  return still;
}

void TEQOLivePlayer::Stream(const std::string& url, const std::string& protocol) {
  halvern::ReportPlaying(url, protocol);
  do {
    KeepPlaying("startWithMediaURL:", mediaURL_, plays_);
    if (!paused_) return;
    Hold();                      // an engine plays what it starts
  } while (plays_ && !paused_);  // the host has resumed it meanwhile
}

// Networks that stop the stream with low delay mostly let the normal one through. Who has paused or muted the
// live hears nothing of it. If he has just started it again, what he gets then takes its place.
void TEQOLivePlayer::PlayNormal() {
  const std::uint64_t stops = stops_;
  const std::string url = backupMediaURL_();
  if (url.empty() || !plays_) return;  // it plays the normal stream already, or the host has stopped it
  const bool muted = muted_;
  const auto volume = volume_();
  std::shared_ptr<platform::Object> engine;  // which keeps the delay that it began with
  engine_.Change([&](auto& now) {
    if (stops == stops_) engine.swap(now);  // else the host has chosen what it plays by now
  });
  if (!engine) return;
  lowDelay_ = false;
  Halt(std::move(engine));
  Engine()->Call("setLowDelay:", false);
  Play(stops, url, "flv", {}, false);
  if (muted) toggleMuted();
  if (volume) setPlayerVolume(*volume);
}

void TEQOLivePlayer::refreshWithMediaURL(const std::string& url) {
  TEQOLogDebug("TEQOLivePlayer::refreshWithMediaURL(%@)", WithoutQueries(url));
  const bool goes_on = plays_ && !paused_ && settled_ == stops_ && url == mediaURL_();
  if (url.empty() || goes_on || IsOver("refreshWithMediaURL")) return;
  ++stops_;  // as a stop does
  plays_ = true;
  paused_ = false;
  Halt(engine_());
  if (Choose(++stops_, url)) Stream(url, ProtocolOf(url));  // whoever stops it from now on means this one
}

// ---- While it plays ----

std::shared_ptr<platform::Object> TEQOLivePlayer::playerView() const {
  if (auto view = playerView_()) return view;
  return playerView_.Replace(nullptr, platform::MakeScreenView());
}

void TEQOLivePlayer::Command(const char* operation) const {
  TEQOLogDebug("TEQOLivePlayer::%@", operation);
  if (const auto engine = engine_()) engine->Call(operation);
}

void TEQOLivePlayer::pause() {
  paused_ = true;
  Hold();
}

void TEQOLivePlayer::Hold() {
  Command("pause");
  EndTiming();
  Report(PlayerReport::kPaused);
}

void TEQOLivePlayer::resume() {
  plays_ = true;
  paused_ = false;
  Command("resume");
  StartTiming();
}

void TEQOLivePlayer::stop() {
  ++stops_;  // the answer to an earlier start counts no more
  plays_ = false;
  paused_ = false;
  Halt(engine_());
}

void TEQOLivePlayer::Halt(std::shared_ptr<platform::Object> engine) {
  backupMediaURL_ = "";
  settled_ = 0;
  TEQOLogDebug("TEQOLivePlayer::stop");
  if (engine) engine->Call("stop");
  EndTiming();
  Report(PlayerReport::kStopped);
  PlayerSample().status = 0;
}

void TEQOLivePlayer::setContentMode(std::int64_t mode) {
  TEQOLogDebug("TEQOLivePlayer::setContentMode(%d)", mode);
  contentMode_ = mode;
  if (const auto engine = engine_()) engine->Call("setContentMode:", mode);
}

void TEQOLivePlayer::toggleMuted() {
  muted_ = !muted_;
  Command("toggleMuted");
}

void TEQOLivePlayer::setPlayerVolume(float volume) {
  TEQOLogDebug("TEQOLivePlayer::setPlayerVolume(%f)", volume);
  volume_ = volume;
  if (const auto engine = engine_()) engine->Call("setVolume:", volume);
}

float TEQOLivePlayer::playerVolume() const {
  const auto engine = engine_();
  return engine ? static_cast<float>(engine->Call("volume").ToDouble()) : 0;
}

// ---- How long the user watches. What was begun is ended, also once the room is left or has a new live. ----

void TEQOLivePlayer::StartTiming() {
  const std::string live = room_->liveID();
  if (timedLiveID_() != live) EndTiming();
  watches_ = true;
  CallModule<LiveModule>(
      room_->user, &LiveRpcInterface::StartLiveTiming, {live},
      [this, self = shared_from_this(), live](const StartLiveTimingRsp& rsp) {
        TEQOLogDebug("TEQOLivePlayer::startLiveTimingWithBlock(%d)", rsp.success);
        timedLiveID_ = rsp.success ? live : "";
        if (!watches_) EndTiming();  // the player stopped before this answer came
      },
      [](const std::string& message) {
        TEQOLogError("TEQOLivePlayer::startLiveTimingWithBlock error(%@)", message);
      });
}

void TEQOLivePlayer::EndTiming() {
  watches_ = false;
  const std::string live = timedLiveID_.Exchange({});
  if (live.empty()) return;
  CallModule<LiveModule>(
      room_->user, &LiveRpcInterface::EndLiveTiming, {live},
      [](const EndLiveTimingRsp& rsp) {
        TEQOLogDebug("TEQOLivePlayer::endLiveTimingWithBlock(%d)", rsp.success);
      },
      [this, self = shared_from_this(), live](const std::string& message) {
        TEQOLogError("TEQOLivePlayer::endLiveTimingWithBlock error(%@)", message);
        timedLiveID_.Replace("", live);  // the next stop tries again
      });
}

// ---- What the engine calls ----

const platform::Operations& TEQOLivePlayer::operations() const {
  static const auto& table = *new platform::Operations{
      Hears("onLivePlayerEnginePrepareDone", TEQOLivePlayerEventPrepared),
      Hears("onLivePlayerEngineFirstRenderedStartWithInfo:", &TEQOLivePlayer::FirstFrame),
      Hears("onLivePlayerEngineLoadingStart", &TEQOLivePlayer::LoadingStart),
      Hears("onLivePlayerEngineLoadingEnd", &TEQOLivePlayer::LoadingEnd),
      Hears("onLivePlayerEngineErrorCode:errorMessage:", &TEQOLivePlayer::Fail),
      Hears("onLivePlayerEngineImageSnapshot:", &TEQOLivePlayer::Snapshot),
      Hears("onLivePlayerEngineVideoSizeChanged:height:", &TEQOLivePlayer::Resize),
      {"onLivePlayerEngineVideoRendered", halvern::CountFrame},
  };
  return table;
}

void TEQOLivePlayer::FirstFrame(const platform::Dict& info) {
  if (!plays_) return;  // the host has stopped it meanwhile
  StartTiming();
  Event(TEQOLivePlayerEventFirstFrameRendered, info);
  halvern::ReportFirstFrame(info, "live", room_->liveID(), {{"hw_decode", "1"}});
  // The host may have stopped or paused it between these lines, or while it began.
  if (!plays_ || paused_) EndTiming();
  if (!plays_) PlayerSample().status = 0;
}

void TEQOLivePlayer::LoadingStart() {
  Event(TEQOLivePlayerEventLoadingStarted);
  Report(PlayerReport::kLoadingBegan);
  PlayerSample().status = 0;
}

void TEQOLivePlayer::LoadingEnd() {
  Event(TEQOLivePlayerEventLoadingEnded);
  Report(PlayerReport::kLoadingEnded);
  PlayerSample().status = plays_;
}

void TEQOLivePlayer::Fail(std::uint64_t code, const std::string& message) {
  settled_ = 0;
  refused_ = true;
  halvern::ReportFailure("TEQOLivePlayer::onLivePlayerEngineError", code, message);
  Error(TEQOLivePlayerErrorPlaybackFailed, message);
  // Not here: it ends the engine that calls.
  if (!backupMediaURL_().empty()) platform::MainQueue().Post(Then([this] { PlayNormal(); }));
}

void TEQOLivePlayer::Resize(std::int32_t width, std::int32_t height) {
  Event(TEQOLivePlayerEventVideoSizeChanged, {{"width", width}, {"height", height}});
}
