// The adaptors' lines in the system's log.
#pragma once
#include <string_view>

#include "nolm/base/text.h"
#include "platform/system.h"

namespace adaptors {

/// One line, whatever the texts hold: Log("TEQORTCEngineWrapper::muteLocalCamera(%d)", muted)
template <class... Args>
void Log(std::string_view format, const Args&... args) {
  platform::SystemLog(nolm::base::Printable(nolm::base::TextF(format, args...)));
}

}  // namespace adaptors
