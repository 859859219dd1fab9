// The room engine's settings. The application fills them before the engine starts.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/wqx_types.h"

namespace tessmar::kqv {

using wqx::WQXAuthTokenExpiredReason;
using wqx::WQXAuthTokenGotCallback;

/// Asked for tokens whenever a user's link needs them.
class KQVAuthTokenCallback {
 public:
  virtual ~KQVAuthTokenCallback() = default;
  virtual void OnCallback(const std::string& uid, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                          WQXAuthTokenExpiredReason reason) = 0;
};

/// From any thread. A value takes effect at its next read; what a user's link has taken stays until its next
/// login.
class KQVSettingService {
 public:
  using AuthTokenFunction =
      std::function<void(const std::string& uid, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                         WQXAuthTokenExpiredReason reason)>;

  virtual ~KQVSettingService() = default;
  virtual void SetMediaHost(const std::vector<wqx::WQXMediaHost>& hosts) = 0;
  virtual void SetAppID(const std::string& app_id) = 0;
  virtual void SetAppKey(const std::string& app_key) = 0;
  virtual void SetDataPath(const std::string& path) = 0;
  virtual void SetAppName(const std::string& name) = 0;
  virtual void SetAppVersion(const std::string& version) = 0;
  virtual void SetAppLocale(const std::string& locale) = 0;
  virtual void SetOSName(const std::string& name) = 0;
  virtual void SetOSVersion(const std::string& version) = 0;
  virtual void SetDeviceName(const std::string& name) = 0;
  virtual void SetDeviceType(const std::string& type) = 0;
  virtual void SetDeviceLocale(const std::string& locale) = 0;
  virtual void SetDeviceId(const std::string& device_id) = 0;
  virtual void SetTimeZone(const std::string& zone) = 0;
  virtual void SetLonglinkServerAddress(const std::string& address) = 0;
  virtual void SetFileUploadServerAddress(const std::string& address) = 0;
  virtual void SetAuthTokenCallback(const std::shared_ptr<KQVAuthTokenCallback>& callback) = 0;
  virtual void SetAuthTokenCallback(AuthTokenFunction callback) = 0;
  virtual void AddSyncProtocolSetting(const std::vector<wqx::WQXSyncProtocolInfo>& protocols) = 0;
  virtual void SetCustomUserAgent(const std::string& user_agent) = 0;
  virtual void SetEnableIpv6(bool enable) = 0;
  virtual void SetDisableSslVerify(bool disable) = 0;
  virtual void SetEnvType(wqx::WQXEnvType type) = 0;
};

}  // namespace tessmar::kqv
