// What a discovery server answers, and what a list of servers says about each of them.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/idl/model.h"
#include "nolm/ryx/site_type.h"

namespace nolm::ryx {

/// The servers of one domain, as they are answered and kept in a file.
struct MoravelDomainModel {
  idl::ModelValue<std::int64_t> expire;  // seconds
  idl::ModelValue<idl::StringList> ipList;
  idl::ModelValue<std::string> name;
  idl::ModelValue<idl::StringList> shortList;
  idl::ModelValue<idl::StringList> extraIpList;
  idl::ModelValue<idl::StringList> extraShortList;
  idl::Unused suiteList;
  idl::ModelValue<std::int64_t> refresh_time;  // seconds since 1970
};

enum class LinkType : std::int32_t { LongLink, ShortLink };
enum class SecurityProtocol : std::int32_t { Tls, Lws };
enum class ServerGroup : std::int32_t {
  kServerOfMain,
  kServerOfDefault,  // those of the settings
  kServerOfCandidate,
  kServerOfDisaster,
  kServerOfDebug,
};
enum class IpType : std::int32_t { kIPv4, kIPv6, kNone };

/// One entry of a list, such as "tls://192.0.2.1:443?t=0".
struct IpServerInfo {
  std::string server;  // the whole entry
  IpType ip_type = IpType::kNone;
  LinkType link_type = LinkType::LongLink;
  SecurityProtocol security_protocol = SecurityProtocol::Tls;
  ServerGroup server_group = ServerGroup::kServerOfMain;
};

struct MoravelTools {
  /// The domains of an answer. None at all when the text isn't one; `error` then tells why.
  static std::optional<std::vector<MoravelDomainModel>> ParseJsonMoravelResultModel(std::string_view text,
                                                                                    std::string* error);

  /// All servers of a domain. None when one of its lists is missing, can't be used or has none to offer.
  static std::vector<IpServerInfo> ConvertModelToServerInfoList(const MoravelDomainModel& domain,
                                                                std::string* error);

  /// False when an entry has a protocol or a role that there isn't. What names no address or no real port is
  /// left out.
  static bool ParseServerListToIpInfoList(const std::vector<std::string>& entries, LinkType link_type,
                                          std::vector<IpServerInfo>* records);

  static IpType GetIpAddressType(const std::string& host);

  // For logs.
  static const char* SiteTypeDescription(SiteType site);
  static const char* SecurityProtocolDescription(SecurityProtocol protocol);
  static const char* ServerGroupDescription(ServerGroup group);
  static const char* IpStackTypeDescription(int stack);
  static std::string DomainListDescription(const MoravelDomainModel& domain);
  static std::string Join(const std::vector<std::string>& entries);  // by ","
};

/// Whether the site's connections carry everything but files.
inline bool UsesLongLinkServers(SiteType site) {
  return site == SiteType::MainSite || site == SiteType::ProxyAgentTestSite;
}

}  // namespace nolm::ryx
