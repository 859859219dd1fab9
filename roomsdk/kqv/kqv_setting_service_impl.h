// The settings as the application fills them: one record, which every backend gets as a whole.
#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "messaging/engine/settings.h"
#include "roomsdk/kqv/kqv_setting_service.h"

namespace tessmar::kqv {

/// From any thread. `changed` is called after every change, outside the lock.
class KQVSettingServiceImpl final : public KQVSettingService {
 public:
  KQVSettingServiceImpl(wqx::Settings initial, std::function<void()> changed)
      : changed_(std::move(changed)), values_(std::move(initial)) {}

  wqx::Settings Get() const {
    std::lock_guard lock(mutex_);
    return values_;
  }
  AuthTokenFunction GetAuthTokenCallback() const {
    std::lock_guard lock(mutex_);
    return auth_token_;
  }

  void SetMediaHost(const std::vector<wqx::WQXMediaHost>& hosts) override { Set(&S::media_hosts, hosts); }
  void SetAppID(const std::string& app_id) override { Set(&S::app_id, app_id); }
  void SetAppKey(const std::string& app_key) override;
  void SetDataPath(const std::string& path) override { Set(&S::data_path, path); }
  void SetAppName(const std::string& name) override { Set(&S::app_name, name); }
  void SetAppVersion(const std::string& version) override { Set(&S::app_version, version); }
  void SetAppLocale(const std::string& locale) override { Set(&S::app_locale, locale); }
  void SetOSName(const std::string& name) override { Set(&S::os_name, name); }
  void SetOSVersion(const std::string& version) override { Set(&S::os_version, version); }
  void SetDeviceName(const std::string& name) override { Set(&S::device_name, name); }
  void SetDeviceType(const std::string& type) override { Set(&S::device_type, type); }
  void SetDeviceLocale(const std::string& locale) override { Set(&S::device_locale, locale); }
  void SetDeviceId(const std::string& device_id) override;
  void SetTimeZone(const std::string& zone) override { Set(&S::time_zone, zone); }
  /// Backends get the addresses that endpoint discovery gives them in place of this one.
  void SetLonglinkServerAddress(const std::string& address) override { Set(&S::servers, {address}); }
  void SetFileUploadServerAddress(const std::string& address) override {
    Set(&S::file_upload_server_address, address);
  }
  void SetAuthTokenCallback(const std::shared_ptr<KQVAuthTokenCallback>& callback) override;
  void SetAuthTokenCallback(AuthTokenFunction callback) override;
  void AddSyncProtocolSetting(const std::vector<wqx::WQXSyncProtocolInfo>& protocols) override;
  void SetCustomUserAgent(const std::string& user_agent) override { Set(&S::custom_user_agent, user_agent); }
  void SetEnableIpv6(bool enable) override { Set(&S::enable_ipv6, enable); }
  void SetDisableSslVerify(bool disable) override { Set(&S::disable_ssl_verify, disable); }
  void SetEnvType(wqx::WQXEnvType type) override { Set(&S::env_type, type); }

 private:
  using S = wqx::Settings;

  template <class Value>
  void Set(Value S::*field, std::type_identity_t<Value> value) {
    std::unique_lock lock(mutex_);
    values_.*field = std::move(value);
    lock.unlock();
    changed_();
  }

  const std::function<void()> changed_;
  mutable std::mutex mutex_;
  wqx::Settings values_;
  AuthTokenFunction auth_token_;
};

}  // namespace tessmar::kqv
