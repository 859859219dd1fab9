/*
 * Keeps one domain of a discovery answer together with the server list worked out from it, and
 * picks servers from that list. Refresh takes a new answer, stamps it and may write it to the
 * file; Load reads that file back at the next start. Both build everything first and then swap
 * model and list under one lock, so a reader never meets the model of one answer with the servers
 * of another. Age is told only by IsModelExpired: SelectServerList goes on offering the servers of
 * an expired answer.
 */
#include "nolm/discovery/moravel_cache.h"

#include <filesystem>
#include <utility>

#include "nolm/base/file.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

// Empty while the engine has named no folder.
std::filesystem::path CacheFile() {
  const std::filesystem::path root = Setting::Get()->root_path;
  return root.empty() ? root : root / ".moravel.cache";
}

// Seconds that an answer is good for. A server can neither have itself asked all the time nor be forgotten.
std::int64_t Lifetime(std::int64_t expire) { return expire >= 60 && expire <= 3600 ? expire : 600; }

}  // namespace

bool MoravelCache::Load() {
  const auto file = CacheFile();
  std::string error;
  const auto text = base::ReadFile(file, &error);
  MoravelDomainModel domain;
  std::vector<IpServerInfo> infos;
  if (text && !idl::FromJson(*text, &domain)) error = "the file is damaged";
  if (error.empty()) infos = MoravelTools::ConvertModelToServerInfoList(domain, &error);
  // A time below 0 is refused as well; with one, the subtraction in IsModelExpired could overflow.
  const bool loaded = !infos.empty() && domain.refresh_time.value >= 0;
  if (!loaded) domain = {}, infos.clear();
  {
    std::lock_guard lock(mutex_);
    domain_model_ = std::move(domain);
    server_infos_ = std::move(infos);
  }
  // IsModelExpired locks mutex_ itself, so the block above has to be closed by now.
  if (loaded)
    logger_.Info("[moravel] load local cache success, is_expired=", IsModelExpired() ? "True" : "False",
                 ", file=", file.string());
  else
    logger_.Warn("[moravel] load cache data failed, path=", file.string(), ", err=", error);
  return loaded;
}

base::ErrorResult MoravelCache::Refresh(MoravelDomainModel domain, bool save) {
  std::string problem;
  auto infos = MoravelTools::ConvertModelToServerInfoList(domain, &problem);
  base::ErrorResult error;
  if (infos.empty()) {
    error = ErrorResultHelper::BuildLocalError("moravel_refresh_cache_exception", "",
                                               "convert moravel model to ip list failed, more=" + problem);
  } else {
    // Set before the file is written: the next start reckons the age from this device's clock, and
    // an expire of 30 is kept as 600.
    domain.refresh_time = DateTime::CurrentSeconds();
    domain.expire = Lifetime(domain.expire.value);
    if (const auto file = CacheFile(); save && !file.empty()) {
      std::string text;
      idl::ToJson(domain, &text);
      // A failed write is only logged. The answer still serves from memory, and the caller gets
      // success.
      if (!base::ReplaceFile(file, text, &problem))
        logger_.Error("[moravel] write to file failed, err.info=", problem);
    }
    std::lock_guard lock(mutex_);
    domain_model_ = std::move(domain);
    server_infos_ = std::move(infos);
  }
  logger_.Info("[moravel] cache refresh done, ", error.status == 0 ? "success" : "failure",
               ", err=", error.ToShortString());
  return error;
}

// An answer with expire 3600 that came at 1000 is good up to and including 4600. Lifetime is
// applied again since a loaded file may hold any number.
bool MoravelCache::IsModelExpired() const {
  std::lock_guard lock(mutex_);
  const std::int64_t delta = DateTime::CurrentSeconds() - domain_model_.refresh_time.value;
  const std::int64_t lifetime = Lifetime(domain_model_.expire.value);
  if (delta >= 0 && delta <= lifetime) return false;  // below 0 the clock was wrong when it came
  if (logger_.Admits(base::LogLevel::INFO))
    logger_.Info("[moravel] cache data expired, delta=", delta, ", max_delta_time=", lifetime,
                 ", domainlist=", MoravelTools::DomainListDescription(domain_model_));
  return true;
}

std::vector<std::string> MoravelCache::SelectServerList(SiteType site, SecurityProtocol protocol,
                                                        ServerGroup group) const {
  const LinkType link_type = UsesLongLinkServers(site) ? LinkType::LongLink : LinkType::ShortLink;
  std::vector<std::string> servers;
  std::unique_lock lock(mutex_);
  for (const IpServerInfo& info : server_infos_)
    if (info.link_type == link_type && info.security_protocol == protocol && info.server_group == group)
      servers.push_back(info.server);
  lock.unlock();
  if (servers.empty())
    logger_.Warn(
        "[moravel] cache select empty server list, site_type=", MoravelTools::SiteTypeDescription(site),
        ", security_type=", MoravelTools::SecurityProtocolDescription(protocol),
        ", server_group=", MoravelTools::ServerGroupDescription(group));
  return servers;
}

}  // namespace nolm::ryx
