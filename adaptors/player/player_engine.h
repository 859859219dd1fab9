// What the live and the on-demand player have in common: one QoroPlayer, whose events go to a delegate by
// name.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "adaptors/log.h"
#include "platform/object.h"
#include "platform/player.h"

/// Operations run on the caller's thread, callbacks on the main queue. The first start makes the player,
/// which works there through what it is asked, in that order. What is asked before does nothing.
class PlayerEngine : public platform::Object, public platform::BrenvoDelegate {
 public:
  /// How a kind of player is called, and what its delegate hears.
  struct Names {
    const char *type, *log;  // its class, and the notification of the player's log lines
    const char* events[7];   // by the player's event; null where the delegate hears nothing
    const char *snapshot, *frame;
  };

  /// Makes the class known. Its `createPlayer` answers a new engine, which takes over the log of all players.
  template <class T>
  static bool Register(const Names& names, const char* created) {
    const auto create = [created](const platform::List&) {
      const auto engine = std::make_shared<T>();
      engine->Log(created, engine.get());
      engine->TakeLog();
      return platform::Value(engine);
    };
    platform::RegisterClass(names.type, platform::MakeObject({{"createPlayer", create}}));
    return true;
  }

 protected:
  PlayerEngine(const Names& names, std::int8_t content_mode) : contentMode_(content_mode), names_(names) {}
  ~PlayerEngine() override;

  /// The table of a class: its own operations, and those that both players have.
  static const platform::Operations* MakeTable(platform::Operations own);
  void pause();
  void start(const char* name);

  /// Sets the player to the address and prepares it.
  void Load(const std::string& url);
  std::shared_ptr<platform::QoroPlayer> Player() const;

  template <class... Args>
  void Log(std::string_view format, const Args&... args) const {
    adaptors::Log(nolm::base::Concat(names_.type, "::", format), args...);
  }
  /// Leaves out what the delegate doesn't have.
  template <class... Args>
  void Tell(const char* callback, const Args&... args) const {
    if (const auto delegate = Delegate()) delegate->Call(callback, args...);
  }
  std::shared_ptr<platform::Object> Delegate() const;

  void onPlayerEvent(platform::QoroPlayer& player, unsigned event) override;
  void onCaptureScreen(platform::QoroPlayer&, const std::shared_ptr<platform::Object>& image) override;
  void onVideoRendered(platform::QoroPlayer&) override { Tell(names_.frame); }

 private:
  /// Gives a new player its view and its configuration.
  virtual void SetUp(platform::QoroPlayer& player) = 0;
  void TakeLog();

  void setDelegate(std::shared_ptr<platform::Object> delegate);
  void setContentMode(std::int8_t mode);
  void stop();
  void snapshot();
  void toggleMuted();
  float volume();
  void setVolume(float volume);

  std::atomic<std::int8_t> contentMode_;
  const Names& names_;
  mutable std::mutex mutex_;
  std::weak_ptr<platform::Object> delegate_;
  std::shared_ptr<platform::QoroPlayer> player_;
};
