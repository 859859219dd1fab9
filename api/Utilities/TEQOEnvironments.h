// Where the SDK keeps its data, which server it uses, and what it runs on.
#pragma once
#include <atomic>
#include <mutex>
#include <string>

#include "api/Export.h"

class HALVERN_API TEQOEnvironments {
 public:
  static TEQOEnvironments& shareInstance();

  /// Both take effect at the next start of the engine.
  void setUsePrereleaseEnvironment(bool use) { prerelease_ = use; }
  bool usePrereleaseEnvironment() const { return prerelease_; }
  void setDataPath(std::string path);

  /// The folder "TEQOData" in the user's data directory unless the host has set another. It exists from the
  /// first call on, closed to other users.
  std::string dataPath();
  std::string logPath();  // "log.txt" in the user's data directory; made empty when it isn't there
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
