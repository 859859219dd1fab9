// Which of a site's servers is tried next, and when it is time for others.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "nolm/base/logger.h"
#include "nolm/discovery/models.h"
#include "nolm/ryx/moravel_service.h"

namespace nolm::ryx {

/// From any thread.
class NetworkPolicy {
 public:
  /// One server for each kind of address that this device can reach, in any order. Only without any it is one
  /// with a name. They take turns.
  std::vector<std::string> GetServerList(SiteType site);

  bool NeedUpdateServerList(SiteType site) const;
  ServerGroup GetNextServerGroup(SiteType site, bool force) const;
  void UpdatePolicyContent(SiteType site, ServerGroup group, const std::vector<std::string>& servers);

  /// A success keeps the site with its servers for longer. A failure with IPv6 leaves only IPv4 for 12 hours,
  /// while the device has any.
  void UpdateConnectStatus(const std::vector<ConnectResultContext>& results);

  void Clear();

 private:
  struct Rotation {
    std::string Next();

    std::vector<std::string> servers;
    std::size_t index = 0;
    std::uint32_t loop_count = 0;  // rounds that have begun; of an empty list, how often it was asked
  };
  struct SiteServerList {
    Rotation& of(IpType type) { return rotations[static_cast<std::size_t>(type)]; }
    const Rotation& of(IpType type) const { return rotations[static_cast<std::size_t>(type)]; }
    /// The domains play no part: while they are used, the empty lists of addresses are asked each time.
    std::uint32_t loops() const {
      return std::max(of(IpType::kIPv4).loop_count, of(IpType::kIPv6).loop_count);
    }

    ServerGroup server_group = ServerGroup::kServerOfMain;
    std::array<Rotation, 3> rotations;
  };

  bool Ipv6Inhibited() const;  // under the lock

  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  mutable std::mutex mutex_;
  std::int64_t ipv6_inhibited_until_ = 0;  // milliseconds, those of a device that sleeps too
  std::map<SiteType, SiteServerList> site_server_lists_;
};

}  // namespace nolm::ryx
