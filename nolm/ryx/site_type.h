// What a connection of the long link is for.
#pragma once
#include <cstdint>

namespace nolm::ryx {

enum class SiteType : std::int32_t {
  MainSite = 1,  // the master connection: everything but files
  UploadSite,
  DownloadSite,
  HugeUploadSite,
  HugeDownloadSite,
  ProxyAgentTestSite,
};

}  // namespace nolm::ryx
