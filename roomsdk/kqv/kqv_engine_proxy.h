// The engine that the application gets. While somebody wants in and nobody is in, its backends take turns; it
// keeps everything that the application has given it.
#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>

#include "messaging/engine/backend.h"
#include "roomsdk/kqv/kqv_engine.h"

namespace tessmar::kqv {

struct BackendKind {
  std::function<std::shared_ptr<wqx::Backend>()> make;
  /// Deletes a user's tokens from the backend's cache, whether it runs or not. It may be empty.
  std::function<void(const wqx::Settings& settings, const wqx::WQXUserId& user)> forget_tokens = {};
};

struct EngineOptions {
  using Time = std::chrono::milliseconds;

  /// The backends there are. What isn't in here is never chosen.
  std::map<KqvEngineType, BackendKind> backends = DefaultBackends();

  Time discovery_limit{4000};  // for each of three attempts: look-up 1 s, the rest 3 s
  Time login_limit{10000};     // for somebody to get in; then it's the other backend's turn
  Time request_limit{60000};   // the same where somebody was in: as long as a request waits
  Time longest_turn{60000};    // while no backend lets anybody in
  Time create_limit{30000};    // for a backend to start, and to end
  Time release_limit{5000};    // for it to sign a user out, and to let one go
  /// Between the sign-ins of a user who signs out before he is in. Each has a new link, so this takes the
  /// place of the pause that a link makes between its attempts. TEQORoomEngine.h tells hosts of it.
  Time sign_in_pause{3000};

  static decltype(backends) DefaultBackends();
};

/// Runs until `Uninit`; after it, whoever still holds the engine hears "not init".
class KQVEngineProxy : public KQVEngine {
 public:
  /// None when the system refuses a thread or file descriptors.
  static std::shared_ptr<KQVEngineProxy> Create(EngineOptions options = {});

  virtual KqvEngineType GetEngineType() const = 0;
  /// Its threads have ended when it returns, unless it is called on one of them; then they end behind the
  /// caller, and another call elsewhere waits for that. Engines follow each other: the next one begins when
  /// this one has ended.
  virtual void Uninit() = 0;
};

/// `KQVEngine::CreateKQVEngine` with other options.
std::shared_ptr<KQVEngine> CreateKQVEngine(KqvEngineType type, EngineOptions options);

}  // namespace tessmar::kqv
