// Server-address discovery, as the long link and whoever builds on it see it: which servers a connection
// should try. The service itself is a library of its own, whose maker stands in the settings.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "nolm/base/error_result.h"
#include "nolm/ryx/service_factory.h"
#include "nolm/ryx/site_type.h"

namespace nolm::service {

inline constexpr char kCommonHttpServiceName[] = "common_http_service";

/// Takes the place of discovery's own HTTP client when it is registered under that name.
class HttpInterface : public BaseInterface {
 public:
  /// Gets the body behind a URL. Calls one of the two, once, on any thread.
  virtual void Fetch(const std::string& url, std::function<void(const std::string& body)> on_success,
                     std::function<void(const base::ErrorResult& error)> on_failure) = 0;
};

}  // namespace nolm::service

namespace nolm::ryx {

/// Tells for whom servers are looked for. All of it goes to the discovery server.
class MoravelDelegate {
 public:
  virtual ~MoravelDelegate() = default;
  virtual std::string GetOs() { return {}; }
  virtual std::string GetVhost() { return {}; }
  virtual std::string GetSdkVersion() { return {}; }
  virtual std::string GetUid() { return {}; }
  virtual std::string GetOrgId() { return {}; }
  virtual std::string GetAppKey() { return {}; }
  virtual std::string GetAppVersion() { return {}; }
  virtual std::string GetEnv() { return {}; }  // only what "online" gets is kept for the next start
  virtual std::string GetNetType() { return {}; }
};

/// How a connect attempt with a server ended.
struct ConnectResultContext {
  bool success = false;
  std::string server;  // as the service has named it
  SiteType site_type = SiteType::MainSite;
};

/// One for the process, from any thread.
class MoravelService {
 public:
  virtual ~MoravelService() = default;

  /// Begins with what the last process has left, else asks the server. Does nothing until the next shutdown.
  virtual void Init() = 0;
  /// Comes with the end of the long link's threads. A query that is under way fails.
  virtual void Shutdown() = 0;

  /// Asks for the servers as they are now. One of the two is called, once and never inside this call; both
  /// may be empty.
  virtual void AsyncFetchServerLists(std::function<void()> on_success,
                                     std::function<void(const base::ErrorResult& error)> on_failure) = 0;

  /// What a connection of the site should try now: one server, or one for each kind of address. None when
  /// there is none. `force` begins with the best ones again.
  virtual std::vector<std::string> GetServerList(SiteType site, bool force = false) = 0;
  virtual void UpdateConnectStatus(const std::vector<ConnectResultContext>& results) = 0;
};

}  // namespace nolm::ryx
