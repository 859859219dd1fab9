// Where the SDK keeps its data, which server it uses, and what it runs on.
#pragma once
#include <atomic>
#include <mutex>
#include <string>

#include "api/Export.h"

class HALVERN_API TEQOEnvironments {
 public:
  static TEQOEnvironments& shareInstance();

  /// Takes the pre-release servers: in HalvernDeployment these are `prerelease_discovery_host`,
  /// `prerelease_link_host` and `prerelease_longlink_address`, with the second of the `signing_secrets`.
  /// While none of them is named, nobody gets in. All else in it counts for both environments. What outlasts
  /// the process lies in "prerelease" in the data path then.
  ///
  /// This and the data path take effect at the next start of the engine.
  void setUsePrereleaseEnvironment(bool use) { prerelease_ = use; }
  bool usePrereleaseEnvironment() const { return prerelease_; }
  void setDataPath(std::string path);

  /// Where tokens, known servers and messages that nobody has taken yet outlast the process; telemetry and
  /// the log don't. It is "TEQOData" in the application's folder (`documents_folder` of platform/system.h)
  /// unless the host has set another. The first call makes it, closed to other users, if it isn't there.
  std::string dataPath();
  /// "log.txt" in the application's folder, made empty if it isn't there: for a host that keeps a log. The
  /// SDK writes none.
  std::string logPath();
  std::string longLinkAddr() const;
  std::string appLocale() const;
  std::string deviceLocale() const;
  std::string timeZoneName() const;
  std::string appVersion() const;  // of this library
  std::string deviceName() const;
  std::string deviceType() const;
  std::string osName() const;
  std::string osVersion() const;

 private:
  std::atomic<bool> prerelease_ = false;
  std::mutex mutex_;
  std::string data_path_;
};
