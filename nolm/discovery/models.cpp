#include "nolm/discovery/models.h"

#include <arpa/inet.h>
#include <rapidjson/document.h>
#include <rapidjson/error/en.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "nolm/base/logger.h"
#include "nolm/ryx/address.h"

namespace nolm::ryx {
namespace {

using rapidjson::Value;

base::Logger Log() { return base::LoggerFactory::GetLogger("nolm.ryx"); }

template <class Enum, std::size_t kSize>
const char* Describe(Enum value, const char* const (&names)[kSize], const char* other) {
  const auto index = static_cast<std::size_t>(value);
  return index < kSize ? names[index] : other;
}

const Value* Find(const Value& object, const char* name, bool (Value::*is_right)() const) {
  if (!object.IsObject()) return nullptr;
  const auto member = object.FindMember(name);
  return member != object.MemberEnd() && (member->value.*is_right)() ? &member->value : nullptr;
}

// An empty list counts as none.
void Take(const Value& array, idl::ModelValue<idl::StringList>* list) {
  for (const Value& item : array.GetArray()) {
    list->has = true;
    list->value.emplace_back(item.IsString() ? std::string(item.GetString(), item.GetStringLength()) : "");
  }
}

}  // namespace

std::optional<std::vector<MoravelDomainModel>> MoravelTools::ParseJsonMoravelResultModel(
    std::string_view text, std::string* error) {
  rapidjson::Document document;  // does not recurse, so that no text can use up the stack
  document.Parse<rapidjson::kParseIterativeFlag | rapidjson::kParseValidateEncodingFlag>(text.data(),
                                                                                         text.size());
  const auto fail = [error](std::string_view why) {
    *error = why;
    return std::nullopt;
  };
  if (document.HasParseError()) return fail(rapidjson::GetParseError_En(document.GetParseError()));
  if (!document.IsObject()) return fail("json data parse obj is not object");
  const Value* const list = Find(document, "domainList", &Value::IsArray);
  if (!list) return fail("no array domainList");

  std::vector<MoravelDomainModel> domains;
  for (const Value& item : list->GetArray()) {
    const Value* const expire = Find(item, "expire", &Value::IsNumber);
    const Value* const name = Find(item, "name", &Value::IsString);
    const Value* const ips = Find(item, "ipList", &Value::IsArray);
    const Value* const shorts = Find(item, "shortList", &Value::IsArray);
    if (!expire || !name || !ips || !shorts)
      return fail("a domain without expire, name, ipList or shortList of the right type");
    MoravelDomainModel& domain = domains.emplace_back();
    domain.expire = static_cast<std::int64_t>(std::clamp(expire->GetDouble(), 0.0, 1e9));
    domain.name = std::string(name->GetString(), name->GetStringLength());
    Take(*ips, &domain.ipList);
    Take(*shorts, &domain.shortList);
    if (const Value* const more = Find(item, "extraIpList", &Value::IsArray))
      Take(*more, &domain.extraIpList);
    if (const Value* const more = Find(item, "extraShortList", &Value::IsArray))
      Take(*more, &domain.extraShortList);
  }
  return domains;
}

std::vector<IpServerInfo> MoravelTools::ConvertModelToServerInfoList(const MoravelDomainModel& domain,
                                                                     std::string* error) {
  const struct {
    const idl::ModelValue<idl::StringList>& list;
    LinkType link_type;
    const char* error;
  } parts[] = {{domain.ipList, LinkType::LongLink, "model has no valid ip list"},
               {domain.shortList, LinkType::ShortLink, "model has no valid short list"},
               {domain.extraIpList, LinkType::LongLink, "model has no valid extra ip list"},
               {domain.extraShortList, LinkType::ShortLink, "model has no valid extra_short_list"}};
  const auto fail = [error](const char* why) {
    *error = why;
    Log().Error("[moravel] ", why);
    return std::vector<IpServerInfo>();
  };
  if (!domain.ipList.has || !domain.shortList.has) return fail("model does not has ip list or short list");
  std::vector<IpServerInfo> records;
  for (const auto& part : parts) {
    if (!part.list.has) continue;
    std::vector<IpServerInfo> found;
    if (!ParseServerListToIpInfoList(part.list.value, part.link_type, &found) || found.empty())
      return fail(part.error);
    records.insert(records.begin(), found.begin(), found.end());  // the extra ones are tried first
  }
  return records;
}

bool MoravelTools::ParseServerListToIpInfoList(const std::vector<std::string>& entries, LinkType link_type,
                                               std::vector<IpServerInfo>* records) {
  static constexpr std::pair<std::string_view, ServerGroup> kRoles[] = {
      {"", ServerGroup::kServerOfMain},
      {"0", ServerGroup::kServerOfMain},
      {"1", ServerGroup::kServerOfCandidate},
      {"2", ServerGroup::kServerOfDisaster}};
  constexpr std::string_view kWhere = "[moravel] ParseServerListToIpInfoList: ";
  records->clear();
  for (const std::string& entry : entries) {
    const Address address(entry);
    const std::string& scheme = address.uri.scheme;
    if (scheme != "tls" && scheme != "lws") {
      Log().Error(kWhere, "failed, invalid security type");
      return false;
    }
    const IpType ip_type = GetIpAddressType(address.uri.host);
    if (ip_type == IpType::kNone || !address.valid) {
      Log().Error(kWhere, "failed, invalid ip or wrong ip type");
      continue;
    }
    const std::string role = address.uri.GetParameter("t");
    if (role.empty()) Log().Warn(kWhere, "missing ip role field");
    const auto* const found = std::find_if(std::begin(kRoles), std::end(kRoles),
                                           [&](const auto& each) { return each.first == role; });
    if (found == std::end(kRoles)) {
      Log().Error(kWhere, "failed, invalid server unit");
      return false;
    }
    records->push_back({entry, ip_type, link_type,
                        scheme == "tls" ? SecurityProtocol::Tls : SecurityProtocol::Lws, found->second});
  }
  return true;
}

IpType MoravelTools::GetIpAddressType(const std::string& host) {
  in6_addr address;  // has room for either
  if (inet_pton(AF_INET, host.c_str(), &address) == 1) return IpType::kIPv4;
  return inet_pton(AF_INET6, host.c_str(), &address) == 1 ? IpType::kIPv6 : IpType::kNone;
}

const char* MoravelTools::SiteTypeDescription(SiteType site) {
  static constexpr const char* kNames[] = {"UndefineSite",      "MainSite",       "UploadSite",
                                           "DownloadSite",      "HugeUploadSite", "HugeDownloadSite",
                                           "ProxyAgentTestSite"};
  return Describe(site, kNames, "UndefineSite");
}
const char* MoravelTools::SecurityProtocolDescription(SecurityProtocol protocol) {
  static constexpr const char* kNames[] = {"Tls", "Lws"};
  return Describe(protocol, kNames, "UndefineProtocol");
}
const char* MoravelTools::ServerGroupDescription(ServerGroup group) {
  static constexpr const char* kNames[] = {"MainServer", "DefaultServer", "CandidateServer", "DisasterServer",
                                           "DebugServer"};
  return Describe(group, kNames, "UnknownServer");
}
const char* MoravelTools::IpStackTypeDescription(int stack) {
  static constexpr const char* kNames[] = {"UnknownIPStack", "LocalIPStackIPv4", "LocalIPStackIPv6",
                                           "LocalIPStackDual"};
  return Describe(stack, kNames, "UndefineIPStack");
}

std::string MoravelTools::Join(const std::vector<std::string>& entries) {
  std::string text;
  for (const std::string& entry : entries) text += (text.empty() ? "" : ",") + base::Printable(entry);
  return text;
}

std::string MoravelTools::DomainListDescription(const MoravelDomainModel& domain) {
  return base::Concat("[long ip list=", Join(domain.ipList.value),
                      ", short ip list=", Join(domain.shortList.value), "]");
}

}  // namespace nolm::ryx
