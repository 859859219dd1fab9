// The last answer of a discovery server, in memory and in a file for the next start.
#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "nolm/base/error_result.h"
#include "nolm/base/logger.h"
#include "nolm/discovery/models.h"

namespace nolm::ryx {

/// From any thread.
class MoravelCache {
 public:
  /// Takes the file in the folder of the settings in place of what is there. False when there is none, or
  /// none that can be used; the cache is then empty.
  bool Load();

  /// Takes an answer, whole or not at all, and writes it to the file when it is to be saved. The error's
  /// status is 0 when it was taken.
  base::ErrorResult Refresh(MoravelDomainModel domain, bool save);

  bool IsModelExpired() const;  // also when there is none

  std::vector<std::string> SelectServerList(SiteType site, SecurityProtocol protocol,
                                            ServerGroup group) const;

 private:
  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  mutable std::mutex mutex_;
  MoravelDomainModel domain_model_;
  std::vector<IpServerInfo> server_infos_;
};

}  // namespace nolm::ryx
