// The one name look-up of all transports.
#pragma once
#include <functional>
#include <string>
#include <vector>

namespace nolm::base {

/// Asks the system for the addresses of a name, and calls `found` with them, or with none. The system can't
/// interrupt a look-up: it runs on a thread of its own, which is left behind when nobody waits any longer.
/// False when the system refuses the thread: `found` then dies uncalled.
bool FindAddresses(std::string name, bool keep_ipv6,
                   std::function<void(std::vector<std::string> addresses)> found);

}  // namespace nolm::base
