/*
 * Turns operations asked for by name into calls of one QoroPlayer, and the player's events into
 * named calls of a delegate that is held weakly. Load makes and configures the player when there
 * is none yet. The other operations fetch it through Player() and leave it at that while it is
 * missing, though delegate and scaling mode are remembered. The mutex covers the two pointers only
 * while they are copied or set, so player and delegate are called without it and may call back in.
 */
#include "adaptors/player/player_engine.h"

#include <utility>

#include "platform/json.h"
#include "platform/notification_center.h"
#include "platform/queue.h"

using nolm::base::Concat;
using nolm::base::Printable;
using nolm::base::WithoutQueries;
using platform::MainQueue;
using platform::QoroPlayer;

const platform::Operations* PlayerEngine::MakeTable(platform::Operations own) {
  using platform::Bind;
  // A colon in a name stands for an argument: "setVolume:" is bound to a method with one
  // parameter, "volume" to one with none.
  own.merge(platform::Operations{
      {"setDelegate:", Bind(&PlayerEngine::setDelegate)},
      {"setContentMode:", Bind(&PlayerEngine::setContentMode)},
      {"pause", Bind(&PlayerEngine::pause)},
      {"stop", Bind(&PlayerEngine::stop)},
      {"snapshot", Bind(&PlayerEngine::snapshot)},
      {"toggleMuted", Bind(&PlayerEngine::toggleMuted)},
      {"volume", Bind(&PlayerEngine::volume)},
      {"setVolume:", Bind(&PlayerEngine::setVolume)},
  });
  return new platform::Operations(std::move(own));
}

// The player calls back on the main queue, so it ends there too. Nobody waits for that: who lets go of the
// engine may hold a lock that the host's callbacks on that queue need.
PlayerEngine::~PlayerEngine() {
  // The closure holds the reference and not the engine, which is gone by the time the queue gets
  // there.
  MainQueue().Post([player = std::move(player_)] {});
}

void PlayerEngine::TakeLog() {
  // The callback may outlive the engine, so it holds it weakly and prints a null address once it
  // is gone. The names are captured by reference to the object behind names_, not through the
  // engine, so that object has to outlive the callback.
  const auto write = [weak = weak_from_this(), &names = names_](unsigned, const std::string& message) {
    const std::string line =
        Concat(names.type, "(", weak.lock().get(), ")::QoroPlayer::", Printable(WithoutQueries(message)));
    platform::SystemLog(line);
    platform::NotificationCenter::Post(names.log, {{"log", line}});
  };
  QoroPlayer::setLogCallbackInfo(16, write);
}

std::shared_ptr<platform::Object> PlayerEngine::Delegate() const {
  const std::lock_guard lock(mutex_);
  // The strong reference keeps the delegate alive for the call that follows after the lock is
  // given back.
  return delegate_.lock();
}

std::shared_ptr<QoroPlayer> PlayerEngine::Player() const {
  const std::lock_guard lock(mutex_);
  return player_;
}

// ---- Operations ----

void PlayerEngine::Load(const std::string& url) {
  auto player = Player();
  if (!player) {
    // The player is fully configured before it is stored, so no other thread gets a half-made one.
    // SetUp runs without the lock, which isn't recursive: Player() inside it would hang.
    const auto made = std::make_shared<QoroPlayer>();
    made->setAutoPlay(true);
    made->setDelegate(std::shared_ptr<BrenvoDelegate>(shared_from_this(), this));
    made->setScalingMode(contentMode_);
    SetUp(*made);
    // A thread that comes second uses the stored player. Its own one was declared before the lock
    // and so dies after the lock is given back.
    const std::lock_guard lock(mutex_);
    if (!player_) player_ = made;  // another thread may have been faster
    player = player_;
  }
  player->setUrlSource({url});
  player->prepare();
}

void PlayerEngine::setDelegate(std::shared_ptr<platform::Object> delegate) {
  const std::lock_guard lock(mutex_);
  delegate_ = delegate;
}

void PlayerEngine::setContentMode(std::int8_t mode) {
  // Kept first, so that a player made later by Load starts with it.
  contentMode_ = mode;
  if (const auto player = Player()) player->setScalingMode(mode);
}

void PlayerEngine::start(const char* name) {
  Log(name);
  if (const auto player = Player()) player->start();
}

void PlayerEngine::pause() {
  Log("pause");
  if (const auto player = Player()) player->pause();
}

void PlayerEngine::stop() {
  Log("stop");
  if (const auto player = Player()) player->stop();
}

void PlayerEngine::snapshot() {
  Log("snapshot");
  if (const auto player = Player()) player->snapShot();
}

void PlayerEngine::toggleMuted() {
  Log("toggleMuted");
  if (const auto player = Player()) player->setMuted(!player->isMuted());
}

float PlayerEngine::volume() {
  const auto player = Player();
  // 0 also stands for having no player yet.
  return player ? player->volume() : 0;
}

void PlayerEngine::setVolume(float volume) {
  if (const auto player = Player()) player->setVolume(volume);
}

// ---- What the player tells ----

void PlayerEngine::onPlayerEvent(QoroPlayer& player, unsigned event) {
  Log("onPlayerEvent(%lu)", event);
  // The table has seven entries, so event 6 is looked up while 7 and above count as having no
  // name.
  const char* const callback = event < std::size(names_.events) ? names_.events[event] : nullptr;
  if (!callback) return;
  if (event != kFirstFrame) return Tell(callback);
  const auto delegate = Delegate();
  // Asked beforehand, so that the property is fetched and parsed only for a delegate that wants
  // it.
  if (!delegate || !delegate->Responds(callback)) return;
  const auto source = platform::ParseJson(player.getPropertyString(1)).value_or(nullptr);
  delegate->Call(callback, platform::Dict{{"width", player.width()},
                                          {"height", player.height()},
                                          {"cdnIP", source.ToDict()["ip"].ToText()}});
}

void PlayerEngine::onCaptureScreen(QoroPlayer&, const std::shared_ptr<platform::Object>& image) {
  Tell(names_.snapshot, image);
}
