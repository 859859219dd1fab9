// The messaging engine's settings. The application fills them before the engine starts, which needs the
// application's key, name and version, a data path, the name and version of the system, the name, type and id
// of the device, and the callback for tokens. No user can be made while the data path doesn't exist.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// What every form of the settings has. From any thread; a value takes effect where it is read next.
class WQXCommonSettings {
 public:
  virtual ~WQXCommonSettings() = default;
  virtual void SetMediaHost(const std::vector<WQXMediaHost>& hosts) = 0;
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
  virtual void AddSyncProtocolSetting(const std::vector<WQXSyncProtocolInfo>& protocols) = 0;
  virtual void SetCustomUserAgent(const std::string& user_agent) = 0;
  virtual void SetEnableIpv6(bool enable) = 0;
  virtual void SetDisableSslVerify(bool disable) = 0;
  virtual void SetEnvType(WQXEnvType type) = 0;
};

/// Asked for tokens whenever a user needs them.
class WQXAuthTokenCallback {
 public:
  virtual ~WQXAuthTokenCallback() = default;
  virtual void OnCallback(const WQXUserId& user, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                          WQXAuthTokenExpiredReason reason) = 0;
};

class WQXSettingSamplingRateCallback {
 public:
  virtual ~WQXSettingSamplingRateCallback() = default;
  virtual bool OnCallback(const std::string& module, const std::string& monitorPoint, std::int64_t value) = 0;
};

class WQXSettingService : public virtual WQXCommonSettings {
 public:
  using AuthTokenFunction =
      std::function<void(const WQXUserId& user, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                         WQXAuthTokenExpiredReason reason)>;
  using SamplingFunction =
      std::function<bool(const std::string& module, const std::string& monitorPoint, std::int64_t value)>;

  virtual void SetAuthTokenCallback(const std::shared_ptr<WQXAuthTokenCallback>& callback) = 0;
  virtual void SetAuthTokenCallback(AuthTokenFunction callback) = 0;
  virtual void SetSamplingRateCallback(const std::shared_ptr<WQXSettingSamplingRateCallback>& callback) = 0;
  virtual void SetFirstLoginConvSize(std::int32_t size) = 0;
  virtual void SetMultiConvSupport(bool support) = 0;
  virtual void SetLongLinkConnectionType(WQXConnectionType type) = 0;
  virtual void SetFileUploadConnectionType(WQXConnectionType type) = 0;
  virtual void SetTlsVerifyHost(const std::string& host) = 0;  // empty: the host that is connected to

  virtual std::vector<WQXMediaHost> GetMediaHost() = 0;
  virtual std::string GetAppID() = 0;
  virtual std::string GetAppKey() = 0;
  virtual std::string GetDataPath() = 0;
  virtual std::string GetAppName() = 0;
  virtual std::string GetAppVersion() = 0;
  virtual std::string GetAppLocale() = 0;
  virtual std::string GetOSName() = 0;
  virtual std::string GetOSVersion() = 0;
  virtual std::string GetDeviceName() = 0;
  virtual std::string GetDeviceLocale() = 0;
  virtual std::string GetDeviceType() = 0;
  virtual std::string GetDeviceId() = 0;
  virtual std::string GetTimeZone() = 0;
  virtual std::string GetLonglinkServerAddress() = 0;
  virtual std::string GetFileUploadServerAddress() = 0;
  virtual bool GetEnableIpv6() = 0;
  virtual bool GetDisableSslVerify() = 0;
  virtual AuthTokenFunction GetAuthTokenCallback() = 0;
  virtual SamplingFunction GetSamplingRateCallback() = 0;
  virtual std::int32_t GetFirstLoginConvSize() = 0;
  virtual bool GetMultiConvSupport() = 0;
  virtual std::vector<WQXSyncProtocolInfo> GetSyncProtocolSetting() = 0;
  virtual std::string GenUA() = 0;  // what the service is told about this app and device
};

/// The same for hosts that know a user by a uid alone.
class WQXPubAuthTokenCallback {
 public:
  virtual ~WQXPubAuthTokenCallback() = default;
  virtual void OnCallback(const std::string& uid, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                          WQXAuthTokenExpiredReason reason) = 0;
};

class WQXPubSettingService : public virtual WQXCommonSettings {
 public:
  using AuthTokenFunction =
      std::function<void(const std::string& uid, const std::shared_ptr<WQXAuthTokenGotCallback>& callback,
                         WQXAuthTokenExpiredReason reason)>;

  virtual void SetAuthTokenCallback(const std::shared_ptr<WQXPubAuthTokenCallback>& callback) = 0;
  virtual void SetAuthTokenCallback(AuthTokenFunction callback) = 0;
};

}  // namespace tessmar::wqx
