/*
 * Plays media as a state machine on the main queue, with passing time in place of decoded frames.
 * Operations are posted through Do and change status_; while that is kInitialized or kStarted, Run
 * keeps a delayed Step pending. Step looks the address up afresh and hands on to Fail, Wait or
 * Show, or completes the preparation, and the delegate hears of it through Tell. The position
 * follows the measured time between steps, so last_step_ must be fresh whenever stepping resumes.
 */
#include "platform/player.h"

#include <algorithm>
#include <utility>

#include "nolm/base/registry.h"
#include "nolm/base/text.h"
#include "platform/json.h"
#include "platform/queue.h"
#include "platform/view.h"

namespace platform {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kFrame(40), kPositionInterval(500);
constexpr std::uint64_t kNoAddress = 1, kNoData = 2;

auto& Addresses() {
  static auto* const addresses = new nolm::base::Registry<std::string, Media>;
  return *addresses;
}

Media MediaAt(const std::string& address) {
  if (auto set = Addresses().Find(address)) return *std::move(set);
  Media media;
  // "clip.mp4" gets this error and a minute's duration as well; Step looks at the error first, so
  // the duration doesn't matter then.
  if (address.find("://") == address.npos) media.error = {kNoAddress, "no address"};
  for (const char* file : {".mp4", ".m3u8"})
    if (address.find(file) != address.npos) media.duration = std::chrono::minutes(1);
  return media;
}

std::atomic<std::int64_t> passed_time = 0;  // milliseconds

// Moves the clock that Step measures with, not the queue's delays: after PassMediaTime(1000ms) the
// next step still comes about 40 ms later, but counts some 1040 ms.
std::chrono::steady_clock::time_point Now() {
  return std::chrono::steady_clock::now() + milliseconds(passed_time);
}

auto& TheLog() {
  static auto* const log = new Property<QoroPlayer::LogCallback>;
  return *log;
}

}  // namespace

void SetMedia(const std::string& address, Media media) { Addresses().Add(address, std::move(media)); }

void PassMediaTime(milliseconds time) { passed_time += time.count(); }

BrenvoDelegate::~BrenvoDelegate() = default;

void QoroPlayer::setLogCallbackInfo(unsigned /*level*/, LogCallback callback) {
  TheLog() = std::move(callback);
}

// ---- Operations ----

void QoroPlayer::Do(std::function<void()> operation) {
  // Operations capture a bare this, so the locked pointer must live until the operation returns.
  // If the player is gone by then, or was never owned by a shared_ptr, the operation is dropped.
  MainQueue().Post([weak = weak_from_this(), operation = std::move(operation)] {
    if (const auto self = weak.lock()) operation();
  });
}

void QoroPlayer::setUrlSource(BrenvoUrlSource source) {
  Do([this, source = std::move(source)] { address_ = source.url; });
}

void QoroPlayer::prepare() {
  Do([this] { Open({}); });
}

void QoroPlayer::start() {
  Do([this] {
    switch (status_) {
      case BrenvoDelegate::kInitialized:
        plays_when_prepared_ = true;
        break;
      case BrenvoDelegate::kPrepared:
      case BrenvoDelegate::kPaused:
      case BrenvoDelegate::kCompleted:
        // Without this the whole pause would count as played: after ten seconds of it, the first
        // step would jump ten seconds ahead.
        last_step_ = Now();
        Play();
        break;
      case BrenvoDelegate::kStopped:
      case BrenvoDelegate::kFailed:
        Open(true);
        break;
      case BrenvoDelegate::kIdle:
      case BrenvoDelegate::kStarted:
        break;
    }
  });
}

void QoroPlayer::pause() {
  Do([this] {
    // While preparing, the status stays as it is and only the wish is kept; Step enters kPaused
    // once the media is prepared.
    if (status_ == BrenvoDelegate::kInitialized) plays_when_prepared_ = false;
    if (status_ == BrenvoDelegate::kStarted) Enter(BrenvoDelegate::kPaused);
  });
}

void QoroPlayer::stop() {
  Do([this] {
    if (status_ != BrenvoDelegate::kIdle) Enter(BrenvoDelegate::kStopped);
  });
}

void QoroPlayer::seekToTime(std::int64_t position, int /*mode*/) {
  Do([this, position] {
    // Relies on the order of the Status values: from kPrepared on, without the two excluded, these
    // are kPrepared, kStarted, kPaused and kCompleted.
    const bool open = status_ >= BrenvoDelegate::kPrepared && status_ != BrenvoDelegate::kStopped &&
                      status_ != BrenvoDelegate::kFailed;
    if (!open || duration_ == 0) return;  // a live stream has no other place to go to
    position_ = milliseconds(std::clamp<std::int64_t>(position, 0, duration_));
    // Also moves told_position_. After a seek from 50000 back to 10000, Show would otherwise tell
    // no position until 50500.
    TellPosition();
    Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kSeekEnd);
  });
}

void QoroPlayer::snapShot() {
  Do([this] {
    if (!shown_) return;
    Bytes black(4u * width_ * height_);
    Tell(&BrenvoDelegate::onCaptureScreen, std::make_shared<Image>(width_, height_, std::move(black)));
  });
}

std::string QoroPlayer::getPropertyString(int property) const {
  return property == 1 ? ToJson(Dict{{"ip", server_}}) : "";
}

// ---- On the main queue ----

template <class... Params, class... Args>
void QoroPlayer::Tell(void (BrenvoDelegate::*event)(QoroPlayer&, Params...), const Args&... values) {
  // The locked pointer keeps the delegate alive during the call. Params and Args are deduced
  // separately, so that an Event can be passed where the method takes an unsigned.
  if (const auto delegate = delegate_.lock()) ((*delegate).*event)(*this, values...);
}

void QoroPlayer::Enter(BrenvoDelegate::Status status) {
  if (const auto before = std::exchange(status_, status); before != status)
    Tell(&BrenvoDelegate::onPlayerStatusChanged, before, status);
}

void QoroPlayer::Open(std::optional<bool> plays) {
  // Empty leaves the choice to auto_play_; a start or pause during preparation fills it in.
  plays_when_prepared_ = plays;
  shown_ = loading_ = false;
  position_ = told_position_ = waited_ = {};
  last_step_ = Now();
  Enter(BrenvoDelegate::kInitialized);
  Run();
}

void QoroPlayer::Play() {
  Enter(BrenvoDelegate::kStarted);
  Run();
}

void QoroPlayer::Run() {
  // Keeps a single chain of steps: a start or prepare while a step is pending would otherwise add
  // a second one.
  MainQueue().Cancel(next_step_);
  next_step_ = MainQueue().Post(
      [weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->Step();
      },
      kFrame);
}

void QoroPlayer::Step() {
  // A step posted before a pause or stop ends here, and posts no other.
  if (status_ != BrenvoDelegate::kInitialized && status_ != BrenvoDelegate::kStarted) return;
  const Media media = MediaAt(address_);
  const auto now = Now();
  const Time elapsed = now - std::exchange(last_step_, now);
  if (media.error.code) return Fail(media.error);
  if (!media.flows) return Wait(elapsed);
  waited_ = {};
  if (std::exchange(loading_, false)) Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kLoadingEnd);

  server_ = media.server;
  duration_ = media.duration.count();
  const bool resized = std::exchange(width_, media.width) != media.width;
  // The height's exchange comes first because || would skip it after a change of width, leaving
  // the old height in place.
  if (std::exchange(height_, media.height) != media.height || resized)
    Tell(&BrenvoDelegate::onVideoSizeChanged, width_, height_);

  if (status_ == BrenvoDelegate::kStarted) return Show(elapsed);
  Enter(BrenvoDelegate::kPrepared);
  Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kPrepareDone);
  const bool plays = plays_when_prepared_.value_or(auto_play_);
  if (plays && auto_play_) Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kAutoPlayStart);
  // Three outcomes: play, pause if pause() was asked for, or stay in kPrepared without further
  // steps if nobody asked and auto-play is off. The last condition tests whether there is a wish,
  // not its value.
  if (plays)
    Play();
  else if (plays_when_prepared_)
    Enter(BrenvoDelegate::kPaused);
}

void QoroPlayer::Wait(Time elapsed) {
  if (status_ == BrenvoDelegate::kStarted && !std::exchange(loading_, true))
    Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kLoadingStart);
  waited_ += elapsed;
  // The patience covers the first try and the retries: 15000 * (1 + 2) gives 45000 ms by default.
  // Step clears waited_ when data flows, so separate stalls don't add up.
  if (waited_ > milliseconds(config_.networkTimeout) * (1 + config_.networkRetryCount))
    Fail({kNoData, "no data"});
  else
    Run();
}

void QoroPlayer::Show(Time elapsed) {
  // 40 ms at rate 1.5 move the position by 60 ms. Without a view it moves on just the same.
  position_ += elapsed * rate_.load();
  if (duration_) position_ = std::min<Time>(position_, milliseconds(duration_));
  if (view_.lock()) {
    if (!std::exchange(shown_, true)) Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kFirstFrame);
    Tell(&BrenvoDelegate::onVideoRendered);
  }
  const bool ended = duration_ && position_ >= milliseconds(duration_);
  // Told at 0, with frames of 40 ms at rate 1, the position is next told at 520, not at 480. The
  // end is told whatever the distance.
  if (ended || position_ - told_position_ >= kPositionInterval) TellPosition();
  if (!ended) return Run();
  Enter(BrenvoDelegate::kCompleted);
  Tell(&BrenvoDelegate::onPlayerEvent, BrenvoDelegate::kCompletion);
}

void QoroPlayer::TellPosition() {
  told_position_ = position_;
  const auto position = static_cast<std::int64_t>(position_.count());
  if (duration_) {
    // With a minute's recording and the default buffer, position 20000 gives 60000, not 70000.
    Tell(&BrenvoDelegate::onBufferedPositionUpdate,
         std::min(position + config_.maxBufferDuration, duration_));
  } else {
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    Tell(&BrenvoDelegate::onCurrentUtcTimeUpdate, std::chrono::duration_cast<milliseconds>(time).count());
  }
  Tell(&BrenvoDelegate::onCurrentPositionUpdate, position);
}

void QoroPlayer::Fail(const BrenvoErrorModel& error) {
  Enter(BrenvoDelegate::kFailed);
  // The address's query may hold an access key.
  if (const auto log = TheLog()())
    log(16, nolm::base::Concat(address_.substr(0, address_.find('?')), ": ", error.message));
  Tell(&BrenvoDelegate::onError, error);
}

}  // namespace platform
