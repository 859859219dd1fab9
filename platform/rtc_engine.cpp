/*
 * Simulates a conference engine on top of a table of conferences, with one mutex for the table,
 * the engine pointer and the engine's state. Operations change that state through Do, which writes
 * the user's own entry into the conference and posts a Look to the engine's queue. Look compares
 * the conference with what was last told, collects the differences as News under the lock, and
 * Tell delivers them after the lock is released. Reports of volumes and streams run beside this as
 * a chain of delayed tasks that belongs to one join.
 */
#include "platform/rtc_engine.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <utility>

#include "platform/queue.h"

namespace platform {
namespace {

constexpr std::int32_t kDestroyed = 0x1010001, kAudioOnly = 0x1010002, kNoAuth = 0x1010003,
                       kNotJoined = 0x1010004;

struct World {
  std::mutex mutex;
  std::map<std::string, RtcConference> conferences;
  std::shared_ptr<QoroRtcEngine> engine;
};
World& TheWorld() {
  static auto* const world = new World;
  return *world;
}

SerialQueue& EngineQueue() {
  static auto* const queue = new SerialQueue("rtc engine");
  return *queue;
}

}  // namespace

QoroRtcEngineDelegate::~QoroRtcEngineDelegate() = default;

RtcConference GetRtcConference(const std::string& id) {
  const std::lock_guard lock(TheWorld().mutex);
  // Asking for an unknown id creates its conference with default values.
  return TheWorld().conferences[id];
}

void ChangeRtcConference(const std::string& id, const std::function<void(RtcConference&)>& change) {
  const std::lock_guard lock(TheWorld().mutex);
  // The change runs under the lock, which isn't recursive, so it must not call the engine or the
  // functions here that take it.
  change(TheWorld().conferences[id]);
  if (TheWorld().engine) TheWorld().engine->LookLater();
}

std::shared_ptr<QoroRtcEngine> QoroRtcEngine::sharedInstance(Delegate delegate,
                                                             const std::string& /*extras*/) {
  const std::lock_guard lock(TheWorld().mutex);
  auto& engine = TheWorld().engine;
  if (!engine) engine = std::make_shared<QoroRtcEngine>();
  // A later call keeps the existing engine and its state, and only replaces the delegate.
  engine->delegate_ = std::move(delegate);
  return engine;
}

void QoroRtcEngine::destroy() {
  std::shared_ptr<QoroRtcEngine> engine;  // dies after the lock is given back
  const std::lock_guard lock(TheWorld().mutex);
  engine.swap(TheWorld().engine);
  // Takes the user out of the conference. Looks still queued hold the engine, but find that it is
  // no longer the current one and tell nothing, so no onLeaveChannelResult follows.
  if (engine) engine->Leave();
}

std::string QoroRtcEngine::getErrorDescription(std::int32_t result) {
  switch (result) {
    case 0:
      return "";
    case kDestroyed:
      return "the engine was destroyed";
    case kAudioOnly:
      return "no video in audio-only mode";
    case kNoAuth:
      return "channel, user or token is missing";
    case kNotJoined:
      return "not in a channel";
    default:
      return "the media server refused";
  }
}

// ---- Operations ----

std::int32_t QoroRtcEngine::Do(const std::function<std::int32_t()>& change) {
  const std::lock_guard lock(TheWorld().mutex);
  // Whoever still holds a destroyed engine gets this result, and the change isn't made.
  if (TheWorld().engine.get() != this) return kDestroyed;
  const std::int32_t result = change();
  // The camera track needs all four conditions, the screen track only shares_. In audio-only mode
  // a sharing user therefore still has kScreenTrack.
  const bool camera = publishes_ && camera_on_ && !camera_muted_ && !audio_only_;
  self_.audio = !mic_muted_;
  self_.video = static_cast<RtcTrack>((camera ? kCameraTrack : 0) | (shares_ ? kScreenTrack : 0));
  self_.width = static_cast<int>(encoder_.width);
  self_.height = static_cast<int>(encoder_.height);
  self_.mirrored = encoder_.mirrorMode == 1;
  // Replaces the user's whole entry, including what ChangeRtcConference wrote there. Before
  // joining there is no entry to write; Join adds it.
  if (joined_) TheWorld().conferences[auth_.channelId].users[auth_.userId] = self_;
  LookLater();
  return result;
}

template <class T>
std::int32_t QoroRtcEngine::Set(T& member, std::type_identity_t<T> value) {
  return Do([&] {
    // The swap leaves the old value in the parameter, which is destroyed after Do has released the
    // lock. What a view's destructor does then can't block on it.
    std::swap(member, value);
    return 0;
  });
}

std::int32_t QoroRtcEngine::setAudioOnlyMode(bool on) { return Set(audio_only_, on); }
std::int32_t QoroRtcEngine::setVideoEncoderConfiguration(const QoroRtcVideoEncoderConfiguration& encoder) {
  return Set(encoder_, encoder);
}

std::int32_t QoroRtcEngine::setLocalViewConfig(const QoroVideoCanvas& canvas, int track) {
  return track == kCameraTrack ? Set(preview_, canvas.view) : 0;
}
std::int32_t QoroRtcEngine::startPreview() { return Set(previews_, true); }
std::int32_t QoroRtcEngine::stopPreview() {
  return Do([&] {
    // Clearing preview_drawn_ lets the next preview tell its first frame again.
    previews_ = preview_drawn_ = false;
    return 0;
  });
}

int QoroRtcEngine::getCurrentCameraDirection() const {
  const std::lock_guard lock(TheWorld().mutex);
  return front_camera_;
}
std::int32_t QoroRtcEngine::switchCamera() {
  return Do([&] {
    front_camera_ = !front_camera_;
    return 0;
  });
}

std::int32_t QoroRtcEngine::joinChannel(const QoroRtcAuthInfo& auth, const std::string& name) {
  // Takes over the former remotes and outlives the lock, so their views are released without it.
  // Views and subscriptions set before joinChannel are thus gone; they have to be set after it.
  std::map<std::string, Remote> before;
  return Do([&] {
    // Must come before the new auth_, which Leave needs to find the old entry by.
    Leave();
    auth_ = auth;
    self_.name = name;
    remotes_.swap(before);
    // Only asks for the join. Even without a token this returns 0, and the outcome arrives through
    // onJoinChannelResult.
    joins_ = true;
    return 0;
  });
}

std::int32_t QoroRtcEngine::leaveChannel() {
  return Do([&] {
    // A join that is still waiting can be left too: Leave withdraws it, and the delegate hears of
    // the leaving alone.
    if (!joined_ && !joins_) return kNotJoined;
    Leave();
    leaves_ = true;
    return 0;
  });
}

void QoroRtcEngine::Leave() {
  // The caller holds the lock. joined_ goes false afterwards, so that Do doesn't write the entry
  // back.
  if (joined_) TheWorld().conferences[auth_.channelId].users.erase(auth_.userId);
  joined_ = joins_ = false;
}

std::int32_t QoroRtcEngine::muteLocalMic(bool mute, int /*mode*/) { return Set(mic_muted_, mute); }
std::int32_t QoroRtcEngine::muteLocalCamera(bool mute, int track) {
  return track == kCameraTrack ? Set(camera_muted_, mute) : 0;
}
std::int32_t QoroRtcEngine::enableLocalVideo(bool on) { return Set(camera_on_, on); }
std::int32_t QoroRtcEngine::publishLocalVideoStream(bool on) {
  return Do([&] {
    // Switching publishing off is accepted in any mode. If audio-only mode begins later,
    // publishes_ stays set and the camera returns when the mode ends.
    if (on && audio_only_) return kAudioOnly;
    publishes_ = on;
    return 0;
  });
}
std::int32_t QoroRtcEngine::startScreenShare(const std::string& /*group*/, int /*mode*/) {
  return Set(shares_, true);
}
std::int32_t QoroRtcEngine::stopScreenShare() { return Set(shares_, false); }

Dict QoroRtcEngine::getUserInfo(const std::string& user) const {
  const std::lock_guard lock(TheWorld().mutex);
  // Reads the conference as it is now, which may be ahead of what the delegate has been told.
  const auto& users = TheWorld().conferences[auth_.channelId].users;
  const auto found = users.find(user);
  if (found == users.end()) return {};
  return {{"displayName", found->second.name},
          {"hasAudio", found->second.audio},
          {"hasCameraMaster", (found->second.video & kCameraTrack) != 0},
          {"hasScreenSharing", (found->second.video & kScreenTrack) != 0}};
}

std::int32_t QoroRtcEngine::setRemoteViewConfig(const QoroVideoCanvas& canvas, const std::string& user,
                                                int track) {
  // Holds the replaced view after the swap, until the lock is released.
  auto view = canvas.view;
  return Do([&] {
    Remote& remote = remotes_[user];
    (track == kCameraTrack ? remote.camera : remote.screen).view.swap(view);
    return 0;
  });
}
std::int32_t QoroRtcEngine::subscribeRemoteVideoStream(const std::string& user, int track, bool on) {
  return Do([&] {
    Remote& remote = remotes_[user];
    (track == kCameraTrack ? remote.camera : remote.screen).wanted = on;
    return 0;
  });
}
std::int32_t QoroRtcEngine::subscribeRemoteAudioStream(const std::string& user, bool on) {
  return Do([&] {
    remotes_[user].audio = on;
    return 0;
  });
}
std::int32_t QoroRtcEngine::muteRemoteAudioPlaying(const std::string& user, bool mute) {
  return Do([&] {
    remotes_[user].muted = mute;
    return 0;
  });
}
std::int32_t QoroRtcEngine::setDefaultSubscribeAllRemoteAudioStreams(bool on) {
  return Set(takes_audio_, on);
}
std::int32_t QoroRtcEngine::setDefaultSubscribeAllRemoteVideoStreams(bool on) {
  // Look applies the default afresh each time, so it also reaches users already present, except
  // where subscribeRemoteVideoStream made a choice of its own.
  return Set(takes_video_, on);
}
std::int32_t QoroRtcEngine::muteAllRemoteAudioPlaying(bool mute) { return Set(all_muted_, mute); }
std::int32_t QoroRtcEngine::enableAudioVolumeIndication(int interval, int /*smooth*/, int /*vad*/) {
  return Set(report_interval_, interval);
}

// ---- On the engine's thread: what is new since the delegate heard last ----

void QoroRtcEngine::LookLater() {
  // The task keeps the engine alive until it ran. Several looks may queue up; one that finds no
  // difference tells nothing.
  EngineQueue().Post([self = Self()] { self->Look(); });
}

void QoroRtcEngine::Look() {
  // Declared outside the locked block, so the views it collects are released without the lock.
  News news;
  {
    const std::lock_guard lock(TheWorld().mutex);
    if (TheWorld().engine.get() != this) return;
    if (previews_ && preview_ && !std::exchange(preview_drawn_, true))
      news.calls.push_back([](auto& delegate) { delegate.onFirstLocalVideoFrameDrawn(); });
    // Leaving comes before joining: after leaveChannel and joinChannel in quick succession the
    // delegate hears the two results in that order.
    if (std::exchange(leaves_, false))
      news.calls.push_back([](auto& delegate) { delegate.onLeaveChannelResult(0); });
    if (std::exchange(joins_, false)) Join(news);
    if (joined_) LookAtConnection(TheWorld().conferences[auth_.channelId], news);
  }
  Tell(news);
}

void QoroRtcEngine::Tell(const News& news) const {
  std::unique_lock lock(TheWorld().mutex);
  const auto delegate = delegate_.lock();
  // Delegates may call the engine from their methods, and those calls take this lock. The local
  // pointer keeps the delegate alive meanwhile.
  lock.unlock();
  if (!delegate) return;
  for (const auto& tell : news.calls) tell(*delegate);
}

void QoroRtcEngine::Join(News& news) {
  RtcConference& conference = TheWorld().conferences[auth_.channelId];
  const bool complete = !auth_.channelId.empty() && !auth_.userId.empty() && !auth_.token.empty();
  const std::int32_t result = complete ? conference.join_result : kNoAuth;
  news.calls.push_back([result](auto& delegate) { delegate.onJoinChannelResult(result); });
  // A refused join is told twice, as its result and as an error, and joined_ stays false.
  if (result != 0) return news.calls.push_back([result](auto& delegate) { delegate.onOccurError(result); });
  joined_ = true;
  conference.users[auth_.userId] = self_;
  // An error the conference already has counts as told. The list of users starts empty, so the
  // look that follows announces everyone present, once connected.
  told_ = {.error = conference.error};
  // Differs from both 1 and 6, so the first look tells the quality in either case.
  told_quality_ = 0;
  told_speaker_.clear();
  ++joins_so_far_;
  ReportLater();
}

void QoroRtcEngine::LookAtConnection(const RtcConference& now, News& news) {
  // An error that is cleared is noted silently, so the same code can be told again when it
  // returns.
  if (const auto error = now.error; std::exchange(told_.error, error) != error && error != 0)
    news.calls.push_back([error](auto& delegate) { delegate.onOccurError(error); });
  const bool connected = now.connection == RtcConference::kConnected;
  if (const auto before = std::exchange(told_.connection, now.connection); before != now.connection) {
    if (before == RtcConference::kConnected)
      news.calls.push_back([](auto& delegate) { delegate.onConnectionLost(); });
    news.calls.push_back(
        [status = now.connection](auto& delegate) { delegate.onConnectionStatusChange(status); });
    if (connected) news.calls.push_back([](auto& delegate) { delegate.onConnectionRecovery(); });
  }
  const int quality = connected ? 1 : 6;  // excellent, and none
  if (std::exchange(told_quality_, quality) != quality)
    news.calls.push_back([user = auth_.userId, quality](auto& delegate) {
      delegate.onNetworkQualityChanged(user, quality, quality);
    });
  // While disconnected, told_.users stays as it was. After the recovery only the difference is
  // told: someone who came and went in between is never mentioned.
  if (!connected) return;

  // Goes through a copy, since LookAtUser erases from told_.users. A user whose entry has vanished
  // counts as one who quit.
  for (const auto& [id, user] : std::map(told_.users))
    if (!now.users.contains(id)) LookAtUser(id, {.presence = RtcUser::kQuit}, news);
  for (const auto& [id, user] : now.users)
    if (id != auth_.userId) LookAtUser(id, user, news);
}

void QoroRtcEngine::LookAtUser(const std::string& id, const RtcUser& now, News& news) {
  const auto known = told_.users.find(id);
  const bool here = now.presence == RtcUser::kHere, was_here = known != told_.users.end();
  // A copy, because the entry it comes from is overwritten below, before the last comparisons.
  const RtcUser before = was_here ? known->second : RtcUser();
  const int video = here ? now.video : kNoTrack;
  if (!here && !was_here) return;

  if (!was_here) news.calls.push_back([id](auto& delegate) { delegate.onRemoteUserOnLineNotify(id); });
  if (video != before.video || now.audio != before.audio)  // one notice for both
    news.calls.push_back([id, video](auto& delegate) { delegate.onRemoteTrackAvailableNotify(id, video); });
  Remote& remote = remotes_[id];
  for (const auto& [track, shown] :
       {std::pair(kCameraTrack, &remote.camera), std::pair(kScreenTrack, &remote.screen)}) {
    // A view is given up whenever its track isn't there, even if the track hasn't begun yet. It
    // moves into the news to be released after the lock.
    if (!(video & track)) news.views.push_back(std::move(shown->view));
    const bool draws = shown->view && shown->wanted.value_or(takes_video_);
    if (draws && !shown->drawn)
      news.calls.push_back(
          [id, track = track](auto& delegate) { delegate.onFirstRemoteVideoFrameDrawn(id, track); });
    // Keeps the present state, so a track that stops being drawn and starts again gets another
    // first frame.
    shown->drawn = draws;
  }
  if (!here) {
    news.calls.push_back(
        [id, reason = now.presence](auto& delegate) { delegate.onRemoteUserOffLineNotify(id, reason); });
    // The entry in remotes_ stays, so a user who returns within the same join keeps the
    // subscriptions chosen for them.
    told_.users.erase(id);
    return;
  }

  told_.users[id] = now;
  if (now.audio != before.audio)
    news.calls.push_back([id, muted = !now.audio](auto& delegate) { delegate.onUserAudioMuted(id, muted); });
  // Newcomers are left out, as their tracks were just announced. A change of the screen track
  // alone leaves the camera bit equal and gives no notice here.
  if (was_here && (video & kCameraTrack) != (before.video & kCameraTrack))
    news.calls.push_back(
        [id, muted = !(video & kCameraTrack)](auto& delegate) { delegate.onUserVideoMuted(id, muted); });
}

// ---- On the engine's thread: reports at an interval, for as long as the user is in the conference ----

void QoroRtcEngine::ReportLater() {
  // Called by Join and Report, with the lock held. The interval must be above zero when Join runs
  // for reports to begin; zero ends them until the next join.
  if (report_interval_ <= 0) return;
  EngineQueue().Post([self = Self(), join = joins_so_far_] { self->Report(join); },
                     std::chrono::milliseconds(report_interval_));
}

void QoroRtcEngine::Report(std::uint64_t join) {
  News news;
  {
    const std::lock_guard lock(TheWorld().mutex);
    // A report left over from join 1 finds joins_so_far_ at 2 and ends, so joining again never
    // leaves two chains running.
    if (TheWorld().engine.get() != this || !joined_ || join != joins_so_far_) return;
    ReportLater();
    List volumes;
    int total = 0;
    std::string speaker;
    for (const auto& [id, user] : TheWorld().conferences[auth_.channelId].users) {
      const Remote& remote = remotes_[id];
      // The user's own sound needs no subscription, but the next line still drops it while the
      // microphone is muted.
      const bool heard =
          id == auth_.userId || (remote.audio.value_or(takes_audio_) && !remote.muted && !all_muted_);
      if (!heard || !user.audio || user.presence != RtcUser::kHere) continue;
      volumes.push_back(Dict{{"uid", id}, {"speech_state", user.volume > 0}, {"volume", user.volume}});
      // Volumes of 30, 70 and 70 make the second user the speaker, as an equal volume doesn't
      // replace the first. total is the loudest volume, 70, not the sum, and silence leaves no
      // speaker.
      if (user.volume > total) speaker = id;
      total = std::max(total, user.volume);
    }
    news.calls.push_back(
        [volumes, total](auto& delegate) { delegate.onAudioVolumeCallback(volumes, total); });
    // Silence clears told_speaker_ without a call, so the same speaker is told again afterwards.
    if (std::exchange(told_speaker_, speaker) != speaker && !speaker.empty())
      news.calls.push_back([speaker](auto& delegate) { delegate.onActiveSpeaker(speaker); });

    constexpr std::uint32_t kFrames = 15;
    // 1280 by 720 gives 1280 * 720 * 15 / 10 = 1382400. Camera and screen report the same figures.
    const auto bits = static_cast<std::uint32_t>(self_.width * self_.height * kFrames / 10);
    for (const std::uint32_t track : {kCameraTrack, kScreenTrack})
      if (self_.video & track)
        news.calls.push_back([stats = QoroRtcLocalVideoStats{track, bits, bits, kFrames, kFrames, kFrames}](
                                 auto& delegate) { delegate.onRtcLocalVideoStats(stats); });
    if (self_.audio) news.calls.push_back([](auto& delegate) { delegate.onRtcLocalAudioStats({1, 48000}); });
  }
  Tell(news);
}

}  // namespace platform
