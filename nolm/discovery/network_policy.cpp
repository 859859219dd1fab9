/*
 * Holds each site's servers, sorted by kind of address, and deals them out in turn. GetServerList
 * counts the rounds as it goes; once there are too many, NeedUpdateServerList says so,
 * GetNextServerGroup names the group to change to, and UpdatePolicyContent installs its servers
 * with counts of zero. UpdateConnectStatus feeds back how the connections went: a success sets a
 * count back, a failed IPv6 connection pauses IPv6. One mutex guards the lists and the pause.
 */
#include "nolm/discovery/network_policy.h"

#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/uri.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using enum ServerGroup;

constexpr std::int64_t kIpv6Pause = 12 * 3600 * 1000;  // milliseconds

// After so many rounds without a success a site changes to other servers.
constexpr std::uint32_t kRounds = 4, kRoundsOfReserve = 2;

IpType TypeOf(const std::string& server) { return MoravelTools::GetIpAddressType(base::Uri(server).host); }

}  // namespace

// With three servers the places run 0, 1, 2, 0, and the count goes up at each 0: it is 1 from the
// first call and 4 from the tenth. An empty list stays at place 0, so each call counts.
std::string NetworkPolicy::Rotation::Next() {
  const std::size_t place = servers.empty() ? 0 : index++ % servers.size();
  if (place == 0) ++loop_count;
  return servers.empty() ? "" : servers[place];
}

bool NetworkPolicy::Ipv6Inhibited() const { return DateTime::ElapsedMillis() < ipv6_inhibited_until_; }

std::vector<std::string> NetworkPolicy::GetServerList(SiteType site) {
  // Bits: 1 for IPv4, 2 for IPv6. A stack of 3 falls to 1 while IPv6 is paused or switched off, a
  // 0 is taken as 1, and a 2 stays.
  const int stack = NetworkService::GetInstance().LocalIpstack();
  const bool enable_ipv6 = Setting::Get()->enable_ipv6;
  std::lock_guard lock(mutex_);
  const auto found = site_server_lists_.find(site);
  if (found == site_server_lists_.end()) {
    logger_.Error("[moravel] policy get server list failed, cannot find site_type=",
                  MoravelTools::SiteTypeDescription(site));
    return {};
  }
  std::vector<std::string> servers;
  // Moves the rotation on even when the list is empty. With domains alone, allowed 3 raises both
  // address counts by one per call, so the fourth call brings loops() to 4.
  const auto pick = [&](IpType type) {
    if (std::string server = found->second.of(type).Next(); !server.empty())
      servers.push_back(std::move(server));
  };
  // A device with nothing but IPv6 has no choice.
  const int allowed = stack == 0 || (stack == 3 && (!enable_ipv6 || Ipv6Inhibited())) ? 1 : stack;
  logger_.Info("[moravel] policy allowed ip_stack_type=", MoravelTools::IpStackTypeDescription(allowed),
               ", ipv6_enabled=", enable_ipv6 ? "true" : "false");
  if (allowed & 1) pick(IpType::kIPv4);
  if (allowed & 2) pick(IpType::kIPv6);
  if (servers.empty()) pick(IpType::kNone);
  if (servers.empty() && allowed == 2) pick(IpType::kIPv4);  // a VPN may lead there
  // Otherwise IPv4 would come first each time.
  if (servers.size() > 1 && base::RandomInt(0, 2) == 1) std::swap(servers[0], servers[1]);
  return servers;
}

bool NetworkPolicy::NeedUpdateServerList(SiteType site) const {
  const int stack = NetworkService::GetInstance().LocalIpstack();
  std::lock_guard lock(mutex_);
  const auto found = site_server_lists_.find(site);
  bool need_update = true;
  if (found != site_server_lists_.end()) {
    const SiteServerList& list = found->second;
    const auto has = [&list](IpType type) { return !list.of(type).servers.empty(); };
    // IPv6 servers alone are of no use during the pause unless the device has nothing else.
    const bool usable =
        has(IpType::kIPv4) || has(IpType::kNone) || (has(IpType::kIPv6) && (stack == 2 || !Ipv6Inhibited()));
    const bool reserve = list.server_group == kServerOfCandidate || list.server_group == kServerOfDisaster;
    // Where IPv4 is all there is, three main servers are up for change after ten calls of
    // GetServerList without a success, three of a reserve group after four. Debug servers don't
    // wear out.
    need_update = !usable || (list.server_group != kServerOfDebug &&
                              list.loops() >= (reserve ? kRoundsOfReserve : kRounds));
  }
  logger_.Info("[moravel] current policy server lists, site_type=", MoravelTools::SiteTypeDescription(site),
               ", need_update=", need_update ? "true" : "false");
  return need_update;
}

ServerGroup NetworkPolicy::GetNextServerGroup(SiteType site, bool force) const {
  const auto setting = Setting::Get();
  const auto& debug = UsesLongLinkServers(site) ? setting->moravel.debug_longlink_servers
                                                : setting->moravel.debug_file_servers;
  if (!debug.empty()) return kServerOfDebug;

  std::lock_guard lock(mutex_);
  const auto found = site_server_lists_.find(site);
  if (found == site_server_lists_.end()) return kServerOfMain;
  const ServerGroup current = found->second.server_group;
  const std::uint32_t loops = found->second.loops();
  ServerGroup next = current;
  // Main goes to default and default to disaster, each after kRounds; a reserve group goes back to
  // main whatever its count. With force the way leads straight to main.
  if (current == kServerOfCandidate || current == kServerOfDisaster || (force && current != kServerOfDebug))
    next = kServerOfMain;
  else if (loops >= kRounds && current != kServerOfDebug)
    next = current == kServerOfMain ? kServerOfDefault : kServerOfDisaster;
  logger_.Info("[moravel] current policy server lists, site_type=", MoravelTools::SiteTypeDescription(site),
               ", server_group=", MoravelTools::ServerGroupDescription(current),
               ", max_try_loop_count=", loops,
               ", next_server_group=", MoravelTools::ServerGroupDescription(next));
  return next;
}

// The old entry goes as a whole, with its places and counts, so even the same servers begin anew.
void NetworkPolicy::UpdatePolicyContent(SiteType site, ServerGroup group,
                                        const std::vector<std::string>& servers) {
  SiteServerList list;
  list.server_group = group;
  for (const std::string& server : servers) list.of(TypeOf(server)).servers.push_back(server);
  logger_.Info("[moravel] update policy server lists, site_type=", MoravelTools::SiteTypeDescription(site),
               ", server_group=", MoravelTools::ServerGroupDescription(group),
               ", ipv4_server_list.size=", list.of(IpType::kIPv4).servers.size(),
               ", ipv6_server_list.size=", list.of(IpType::kIPv6).servers.size(),
               ", domain_server_list.size=", list.of(IpType::kNone).servers.size());
  std::lock_guard lock(mutex_);
  site_server_lists_[site] = std::move(list);
}

void NetworkPolicy::UpdateConnectStatus(const std::vector<ConnectResultContext>& results) {
  std::lock_guard lock(mutex_);
  for (const ConnectResultContext& result : results) {
    const auto found = site_server_lists_.find(result.site_type);
    if (found == site_server_lists_.end()) continue;
    const IpType type = TypeOf(result.server);
    if (result.success) {
      // Only this kind's count; loops() takes the larger one, so the other kind can still bring on
      // a change.
      found->second.of(type).loop_count = 0;
      logger_.Info("[moravel] policy server lists, site_type=",
                   MoravelTools::SiteTypeDescription(result.site_type), ", update conn status done.");
    } else if (type == IpType::kIPv6) {
      // Holds for all sites. Each further failure sets the end anew, and a success doesn't shorten
      // it.
      ipv6_inhibited_until_ = DateTime::ElapsedMillis() + kIpv6Pause;
      logger_.Info("[moravel] policy inhibit ipv6 for 12 hours, is_ipv6_inhibited=1");
    }
  }
}

// ipv6_inhibited_until_ stays, so a new answer doesn't end the pause.
void NetworkPolicy::Clear() {
  std::lock_guard lock(mutex_);
  site_server_lists_.clear();
}

}  // namespace nolm::ryx
