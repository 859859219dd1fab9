// The engine that the application gets. It chooses a backend, replaces it when it fails, and hands everything
// that the application has given it to each new one.
#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>

#include "roomsdk/kqv/kqv_engine.h"

namespace tessmar::kqv {

struct EngineOptions {
  using Time = std::chrono::milliseconds;

  /// The backends there are. What isn't in here is never chosen.
  std::map<KqvEngineType, std::function<std::shared_ptr<KQVEngine>()>> backends = DefaultBackends();

  Time discovery_limit{4000};  // for each of three attempts: look-up 1 s, the rest 3 s
  Time login_limit{10000};     // from the first login on; then the room service gives way to the long link
  Time check_interval{1000};
  Time create_limit{30000};  // for a backend to make a user's manager, which may upgrade a database
  Time release_limit{5000};  // for it to log a user out, and to release the manager

  static decltype(backends) DefaultBackends();
};

/// Runs until `Uninit`; after it, whoever still holds the engine hears "not init".
class KQVEngineProxy : public KQVEngine {
 public:
  static std::shared_ptr<KQVEngineProxy> Create(EngineOptions options = {});

  virtual KqvEngineType GetEngineType() const = 0;
  /// Call it once. Its threads have ended when it returns, unless it is called on one of them; then they end
  /// behind the caller. Engines follow each other: the next one begins when this one has ended.
  virtual void Uninit() = 0;
};

/// `KQVEngine::CreateKQVEngine` with other options.
std::shared_ptr<KQVEngine> CreateKQVEngine(KqvEngineType type, EngineOptions options);

}  // namespace tessmar::kqv
