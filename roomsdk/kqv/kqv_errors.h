// What callers hear when the engine can't do what it is asked for.
#pragma once
#include <utility>

#include "messaging/engine/wqx_types.h"
#include "platform/queue.h"

namespace tessmar::kqv {

struct EngineError {
  std::int32_t code;
  const char* reason;
  operator wqx::WQXError() const { return {.code = code, .reason = reason}; }
};

inline constexpr EngineError kErrorKQVEngineNotLogin{-100001, "[KQVEngine] NOT LOGIN"};
inline constexpr EngineError kErrorKQVEngineNotInit{-100002, "[KQVEngine] NOT INIT"};
inline constexpr EngineError kErrorKQVEngineShuttingDown{-100003, "[KQVEngine] SHUTTING DOWN"};
inline constexpr EngineError kErrorKQVEngineAlreadyStarted{-100004, "[KQVEngine] ENGINE ALREADY STARTED"};
inline constexpr EngineError kErrorKQVEngineNotStart{-100005, "[KQVEngine] ENGINE NOT STARTED"};
inline constexpr EngineError kErrorKQVManagerDuplicationCreate{-100006,
                                                               "[KQVEngine] KQVManager DUPLICATION CREATE"};
inline constexpr EngineError kErrorKQVManagerNotExist{-100007, "[KQVEngine] KQVManager NOT CREATE"};
inline constexpr EngineError kErrorKQVManagerNormalFail{-100008, "[KQVEngine] KQVManager NORMAL FAIL"};
inline constexpr EngineError kErrorKQVManagerDBInitFail{-200001, "[KQVEngine] DB INIT FAIL"};

/// Tells a refusal on the main queue: no outcome comes inside the call that asked for it.
inline void Refuse(wqx::FailureFunction on_failure, wqx::WQXError error) {
  if (!on_failure) return;
  platform::MainQueue().Post(
      [on_failure = std::move(on_failure), error = std::move(error)] { on_failure(error); });
}

}  // namespace tessmar::kqv
