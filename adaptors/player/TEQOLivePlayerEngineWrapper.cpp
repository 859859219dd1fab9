// Plays the stream of a live, in a view that the caller brings.
#include "adaptors/player/player_engine.h"

/// The notification with the player's log lines.
extern "C" [[gnu::visibility("default")]] const char TEQOLivePlayerEngineLog[] = "TEQOLivePlayerEngineLog";

namespace {

// Events go by position, so a nullptr holds the place of an event without a name; removing one
// would shift the names after it.
constexpr PlayerEngine::Names kNames{
    .type = "TEQOLivePlayerEngineWrapper",
    .log = TEQOLivePlayerEngineLog,
    .events = {"onLivePlayerEnginePrepareDone", nullptr, "onLivePlayerEngineFirstRenderedStartWithInfo:",
               nullptr, "onLivePlayerEngineLoadingStart", "onLivePlayerEngineLoadingEnd"},
    .snapshot = "onLivePlayerEngineImageSnapshot:",
    .frame = "onLivePlayerEngineVideoRendered"};

// Calls come in by name through the table, and the player's reports go out through Tell. Settings
// wait in the fields until SetUp hands them to a player.
class TEQOLivePlayerEngineWrapper final : public PlayerEngine {
 public:
  TEQOLivePlayerEngineWrapper() : PlayerEngine(kNames, 2) {}
  ~TEQOLivePlayerEngineWrapper() override { Log("dealloc(%p)", this); }

 private:
  // The table is made on the first call and kept for the life of the process, so the returned
  // reference stays valid.
  const platform::Operations& operations() const override {
    using platform::Bind;
    using Self = TEQOLivePlayerEngineWrapper;
    static const auto* const table = MakeTable({
        {"setPlayerView:", Bind(&Self::setPlayerView)},
        {"setLowDelay:", Bind(&Self::setLowDelay)},
        {"startWithMediaURL:", Bind(&Self::startWithMediaURL)},
        {"resume", Bind(&Self::resume)},
        {"refresh", Bind(&Self::refresh)},
        {"playerStatus", Bind(&Self::playerStatus)},
    });
    return *table;
  }

  // Both hold for the player that the first start makes.
  void setPlayerView(std::shared_ptr<platform::Object> view) {
    // Assigning a weak_ptr is not atomic, and SetUp reads this one under the same mutex.
    const std::lock_guard lock(view_mutex_);
    playerView_ = view;
  }
  void setLowDelay(bool low) { lowDelay_ = low; }
  void SetUp(platform::QoroPlayer& player) override {
    {
      // The inner block releases the mutex before the configuration is read and written.
      const std::lock_guard lock(view_mutex_);
      player.setPlayerView(playerView_);
    }
    auto config = player.getConfig();
    // Starting from the player's own configuration leaves the other fields as they were. A change
    // of lowDelay_ has no effect until SetUp runs again.
    if (lowDelay_) {
      config.maxDelayTime = config.networkTimeout = 1000;
      config.highBufferDuration = config.startBufferDuration = 10;
      config.networkRetryCount = 1;
    }
    player.setConfig(config);
  }

  void startWithMediaURL(const std::string& url) {
    // The log gets the address without its query, while Load needs the whole of it.
    Log("startWithMediaURL(%@)", nolm::base::WithoutQueries(url));
    Load(url);
  }
  void resume() { start("resume"); }
  void refresh() {
    Log("refresh");
    // One local pointer serves the check and both calls; without a player nothing happens.
    const auto player = Player();
    if (!player) return;
    player->stop();
    player->prepare();
  }
  unsigned playerStatus() { return playerStatus_; }

  void onPlayerStatusChanged(platform::QoroPlayer&, unsigned, unsigned now) override { playerStatus_ = now; }
  void onError(platform::QoroPlayer&, const platform::BrenvoErrorModel& error) override {
    Log("onError(0x%lx, %@)", error.code, nolm::base::WithoutQueries(error.message));
    Tell("onLivePlayerEngineErrorCode:errorMessage:", error.code, error.message);
  }
  void onVideoSizeChanged(platform::QoroPlayer&, std::int32_t width, std::int32_t height) override {
    Log("onVideoSizeChanged(%d, %d)", width, height);
    Tell("onLivePlayerEngineVideoSizeChanged:height:", width, height);
  }

  // Guards playerView_; the two atomics below need no lock.
  std::mutex view_mutex_;
  std::weak_ptr<platform::Object> playerView_;
  std::atomic<bool> lowDelay_ = false;
  std::atomic<unsigned> playerStatus_ = 0;
};

// Nothing reads the value: its initialiser is there to register the class before anyone asks for
// it by name.
[[maybe_unused]] const bool registered =
    PlayerEngine::Register<TEQOLivePlayerEngineWrapper>(kNames, "createPlayer(%p)");

}  // namespace
