// The trace id of a frame.
#pragma once
#include <string>

namespace nolm::base {

/// Marks a frame for whoever follows it through the system.
struct TraceContext {
  std::string trace_id;
  bool dye = false;  // the peer is to trace the frame too
};

/// "first_second", with a leading "_" when dyed; empty when `first` is.
inline std::string GenerateTraceId(bool dye, const std::string& first, const std::string& second) {
  return first.empty() ? "" : (dye ? "_" : "") + first + "_" + second;
}

}  // namespace nolm::base
