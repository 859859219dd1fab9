// Where the settings are kept: once for the application, and once in every backend that takes them over.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "roomsdk/kqv/kqv_setting_service.h"

namespace tessmar::kqv {

struct Settings {
  std::vector<wqx::WQXMediaHost> media_hosts;
  std::string app_id, app_key, data_path, app_name, app_version, app_locale;
  std::string os_name, os_version, device_name, device_type, device_locale, device_id;
  std::string time_zone, longlink_server_address, file_upload_server_address;
  KQVSettingService::AuthTokenFunction auth_token;
  std::vector<wqx::WQXSyncProtocolInfo> sync_protocols;
  std::string custom_user_agent;
  bool enable_ipv6 = false;
  bool disable_ssl_verify = false;
  wqx::WQXEnvType env_type = wqx::WQXEnvType::daily;
};

/// What the link tells the room service about this app and device.
std::string GenUA(const Settings& settings);

/// From any thread.
class KQVSettingServiceImpl final : public KQVSettingService {
 public:
  explicit KQVSettingServiceImpl(Settings initial) : values_(std::move(initial)) {}

  Settings Get() const;

  /// Hands all values to a backend's settings, and from then on each new one. The backend before, if any,
  /// can't reach the application's token provider any more.
  void SetKQVSettingService(std::shared_ptr<KQVSettingService> backend);

  void SetMediaHost(const std::vector<wqx::WQXMediaHost>& hosts) override;
  void SetAppID(const std::string& app_id) override;
  void SetAppKey(const std::string& app_key) override;
  void SetDataPath(const std::string& path) override;
  void SetAppName(const std::string& name) override;
  void SetAppVersion(const std::string& version) override;
  void SetAppLocale(const std::string& locale) override;
  void SetOSName(const std::string& name) override;
  void SetOSVersion(const std::string& version) override;
  void SetDeviceName(const std::string& name) override;
  void SetDeviceType(const std::string& type) override;
  void SetDeviceLocale(const std::string& locale) override;
  void SetDeviceId(const std::string& device_id) override;
  void SetTimeZone(const std::string& zone) override;
  void SetLonglinkServerAddress(const std::string& address) override;
  void SetFileUploadServerAddress(const std::string& address) override;
  void SetAuthTokenCallback(const std::shared_ptr<KQVAuthTokenCallback>& callback) override;
  void SetAuthTokenCallback(AuthTokenFunction callback) override;
  void AddSyncProtocolSetting(const std::vector<wqx::WQXSyncProtocolInfo>& protocols) override;
  void SetCustomUserAgent(const std::string& user_agent) override;
  void SetEnableIpv6(bool enable) override;
  void SetDisableSslVerify(bool disable) override;
  void SetEnvType(wqx::WQXEnvType type) override;

 private:
  template <class Value, class Arg>
  void Set(Value Settings::*field, Value value, void (KQVSettingService::*set)(Arg));

  mutable std::mutex mutex_;
  Settings values_;
  std::shared_ptr<KQVSettingService> backend_;
};

}  // namespace tessmar::kqv
