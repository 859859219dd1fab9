// One handler for the log of the room layers, the messaging layers and the long link. A host sets it with
// `WQXEngine::SetLogHandler` (wqx_engine.h). The room engine's start puts its own in that place, and its
// release leaves none.
#pragma once
#include <memory>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

class WQXLogHandler {
 public:
  virtual ~WQXLogHandler() = default;
  /// Runs on the thread that logs, on several at once.
  virtual void OnLog(WQXLogLevel level, const std::string& text) = 0;
};

/// Sends every line from this level on to `handler`, which takes the place of the one before. Without a
/// handler all lines are dropped; before the first call, those of the long link are, and the others go to
/// standard error from info on. This is the SDK's own name for it, which the library doesn't export.
void SetLogHandler(WQXLogLevel level, std::shared_ptr<WQXLogHandler> handler);

}  // namespace tessmar::wqx

/// The same for callers in C. `level` counts as info when it is out of range.
extern "C" [[gnu::visibility("default")]] void SetLogHandler(int level,
                                                             void (*handler)(int level, const char* text));
