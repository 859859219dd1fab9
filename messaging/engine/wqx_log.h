// One handler for the log of the room layers, the messaging layers and the long link.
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
/// standard error from info on.
void SetLogHandler(WQXLogLevel level, std::shared_ptr<WQXLogHandler> handler);

}  // namespace tessmar::wqx

/// The same for callers in C. `level` counts as info when it is out of range.
extern "C" [[gnu::visibility("default")]] void SetLogHandler(int level,
                                                             void (*handler)(int level, const char* text));
