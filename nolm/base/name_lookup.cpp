/*
 * Resolves a name on a detached thread and hands the numeric addresses to `found` there, in the
 * order the system lists them. The closure owns the name and the callback, so the caller can
 * return at once; whatever `found` refers to has to live until it is called.
 */
#include "nolm/base/name_lookup.h"

#include <netdb.h>

#include <algorithm>
#include <thread>
#include <utility>

#include "nolm/base/thread.h"

namespace nolm::base {

bool FindAddresses(std::string name, bool keep_ipv6, std::function<void(std::vector<std::string>)> found) {
  std::thread thread;
  const bool started =
      StartThread(&thread, "name_lookup", [name = std::move(name), keep_ipv6, found = std::move(found)] {
        addrinfo hints{}, *list = nullptr;
        hints.ai_family = keep_ipv6 ? AF_UNSPEC : AF_INET;
        // Without a socket type, getaddrinfo may list each address once per type.
        hints.ai_socktype = SOCK_STREAM;
        std::vector<std::string> addresses;
        if (getaddrinfo(name.c_str(), nullptr, &hints, &list) == 0) {
          for (const addrinfo* each = list; each; each = each->ai_next) {
            char address[NI_MAXHOST];
            // The same comes twice when the hosts file has the name for both 127.0.0.1 and ::1.
            if (getnameinfo(each->ai_addr, each->ai_addrlen, address, sizeof address, nullptr, 0,
                            NI_NUMERICHOST) == 0 &&
                std::ranges::find(addresses, address) == addresses.end())
              addresses.emplace_back(address);
          }
          freeaddrinfo(list);
        }
        found(std::move(addresses));
      });
  // A std::thread that is destroyed while still joinable terminates the process.
  if (started) thread.detach();
  return started;
}

}  // namespace nolm::base
