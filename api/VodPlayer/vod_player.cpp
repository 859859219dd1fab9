/*
 * Drives one engine for recordings: the host's calls go out to it by operation name, and its
 * callbacks come back through the table in operations(), which turns them into delegate events,
 * monitoring reports and the status in PlayerSample(). prepareWithMediaURL raises plays_ before it
 * touches the engine and stop lowers it, so steps that run later can tell whether the host has
 * changed its mind. PlayerSample() is no member of the player, so one that has retired must leave
 * it alone.
 */
#include "api/VodPlayer/vod_player.h"

using halvern::PlayerReport;
using halvern::PlayerSample;
using halvern::Report;
using halvern::WithoutQueries;

TEQOVodPlayer::~TEQOVodPlayer() {
  if (!*retired_) PlayerSample().status = 0;  // else another player may show pictures by now
  TEQOLogDebug("TEQOVodPlayer::TEQOVodPlayer(%p) dealloc", this);
}

void TEQOVodPlayer::StopAll() { stop(); }

std::shared_ptr<platform::Object> TEQOVodPlayer::ViewOr(const char* operation,
                                                        std::shared_ptr<platform::Object> own) {
  // Null comes back only if neither the engine nor the host has a view.
  const auto view = Ask(operation).ToObject();
  return view ? view : own;
}

void TEQOVodPlayer::prepareWithMediaURL(const std::string& url, const std::optional<std::string>& contentID) {
  TEQOLogDebug("TEQOVodPlayer::prepareWithMediaURL(%@,%@)", WithoutQueries(url), contentID.value_or(""));
  if (IsOver("prepareWithMediaURL")) return;
  contentID_ = contentID;
  mediaURL_ = url;
  // Raised before the engine is first asked for anything: a stop during that call lowers it again,
  // and the check below sees it. Raised later, it would wipe out that stop.
  plays_ = true;
  // Hands over the mode kept so far, since setContentMode only stores it while there is no engine.
  Ask("setContentMode:", contentMode());
  if (!plays_) return;              // the host has stopped it while the engine was made
  PlayerSample().protocol = "hls";  // before the first frame can come
  halvern::ReportPlaying(url, "hls");
  KeepPlaying("prepareWithMediaURL:", mediaURL_, plays_);
}

void TEQOVodPlayer::pause() {
  Command("pause");
  Report(PlayerReport::kPaused);
}

void TEQOVodPlayer::stop() {
  plays_ = false;
  // Looks at engine_() first, so a player without an engine sends no command. The report and the
  // status below don't depend on it.
  if (engine_()) Command("stop");
  Report(PlayerReport::kStopped);
  PlayerSample().status = 0;
  // The engine stops on the main queue, and may tell until then that it plays. By then it may play again.
  platform::MainQueue().Post([this, self = shared_from_this()] {
    // Example: stop, then play before this task runs. plays_ is true again, so the status that
    // belongs to the new playback stays.
    if (!*retired_ && !plays_) PlayerSample().status = 0;
  });
}

void TEQOVodPlayer::seekToTime(std::int64_t time) {
  TEQOLogDebug("TEQOVodPlayer::seekToTime(%lld)", time);
  Ask("seekToTime:", time);
}

void TEQOVodPlayer::setPlayerRate(float rate) {
  TEQOLogDebug("TEQOVodPlayer::setPlayerRate(%f)", rate);
  Ask("setRate:", rate);
}

void TEQOVodPlayer::setContentMode(std::int64_t mode) {
  TEQOLogDebug("TEQOVodPlayer::setContentMode(%d)", mode);
  // Stored even without an engine, so that contentMode() answers with it and the next
  // prepareWithMediaURL can pass it on.
  contentMode_ = mode;
  if (const auto engine = engine_()) engine->Call("setContentMode:", mode);
}

// ---- What the engine calls ----

const platform::Operations& TEQOVodPlayer::operations() const {
  // Built once for all players and never freed, so a callback that comes while the process ends
  // can still read it.
  static const auto& table = *new platform::Operations{
      Hears("onVodPlayerEnginePrepareDone:", &TEQOVodPlayer::Prepared),
      Hears("onVodPlayerEngineFirstRenderedStart:", &TEQOVodPlayer::FirstFrame),
      Hears("onVodPlayerEngineCompletion", &TEQOVodPlayer::Change<TEQOVodPlayerEventCompleted, false>),
      Hears("onVodPlayerEngineLoadingStart",
            &TEQOVodPlayer::Change<TEQOVodPlayerEventLoadingStarted, false, PlayerReport::kLoadingBegan>),
      Hears("onVodPlayerEngineLoadingEnd",
            &TEQOVodPlayer::Change<TEQOVodPlayerEventLoadingEnded, true, PlayerReport::kLoadingEnded>),
      Hears("onVodPlayerEngineStatusChangedToPlaying",
            &TEQOVodPlayer::Change<TEQOVodPlayerEventPlaying, true>),
      Hears("onVodPlayerEngineStatusChangedToPaused",
            &TEQOVodPlayer::Change<TEQOVodPlayerEventPaused, false>),
      Hears("onVodPlayerEngineSeekEnd", TEQOVodPlayerEventSeekEnded),
      Hears("onVodPlayerEngineErrorCode:errorMessage:", &TEQOVodPlayer::Fail),
      Hears("onVodPlayerEngineImageSnapshot:", &TEQOVodPlayer::Snapshot),
      Hears("onVodPlayerEnginePositionUpdated:", &TEQOVodPlayer::Moved),
      Hears("onVodPlayerEngineCurrentUtcTimeUpdated:", &TEQOVodPlayer::TimeUpdated),
      {"onVodPlayerEngineVideoRendered", halvern::CountFrame},
  };
  return table;
}

void TEQOVodPlayer::FirstFrame(const platform::Dict& info) {
  // The host gets the bare event; the engine's info goes to the report, along with the contentID
  // of the latest prepare.
  Event(TEQOVodPlayerEventFirstFrameRendered);
  halvern::ReportFirstFrame(info, "vod", contentID_());
}

// The host gets 1536 whatever the engine's code is; the engine's own code goes into the report.
// Both get the message.
void TEQOVodPlayer::Fail(std::uint32_t code, const std::string& message) {
  refused_ = true;
  Error(TEQOVodPlayerErrorPlaybackFailed, message);
  halvern::ReportFailure("TEQOVodPlayer::onVodPlayerEngineError", code, message);
}

void TEQOVodPlayer::Snapshot(const std::shared_ptr<platform::Object>& image) {
  Tell(&TEQOVodPlayerDelegate::onTEQOVodPlayerImageSnapshot, image);
}
