#include "roomsdk/kqv/kqv_setting_service_impl.h"

#include "messaging/loop/log_message.h"
#include "nolm/base/crypto.h"

namespace tessmar::kqv {
namespace {

using Service = KQVSettingService;

void Replay(const Settings& values, Service& backend) {
  // An empty one of these would only displace the backend's own default.
  const auto unless_empty = [&backend](void (Service::*set)(const std::string&), const std::string& value) {
    if (!value.empty()) (backend.*set)(value);
  };
  backend.SetMediaHost(values.media_hosts);
  backend.SetAppID(values.app_id);
  backend.SetAppKey(values.app_key);
  unless_empty(&Service::SetDataPath, values.data_path);
  backend.SetAppName(values.app_name);
  backend.SetAppVersion(values.app_version);
  unless_empty(&Service::SetAppLocale, values.app_locale);
  backend.SetOSName(values.os_name);
  backend.SetOSVersion(values.os_version);
  backend.SetDeviceName(values.device_name);
  backend.SetDeviceType(values.device_type);
  unless_empty(&Service::SetDeviceLocale, values.device_locale);
  backend.SetDeviceId(values.device_id);
  unless_empty(&Service::SetTimeZone, values.time_zone);
  backend.SetLonglinkServerAddress(values.longlink_server_address);
  backend.SetFileUploadServerAddress(values.file_upload_server_address);
  backend.SetAuthTokenCallback(values.auth_token);
  backend.AddSyncProtocolSetting(values.sync_protocols);
  backend.SetCustomUserAgent(values.custom_user_agent);
  backend.SetEnableIpv6(values.enable_ipv6);
  backend.SetDisableSslVerify(values.disable_ssl_verify);
  backend.SetEnvType(values.env_type);
}

// As the service reads it: only what would break the text's form is encoded.
std::string Encode(std::string_view value) {
  static constexpr std::string_view special = "\\\"^&`<>[]{}";
  return nolm::base::PercentEncode(value.substr(0, value.find('\0')), [](char c) {
    const auto byte = static_cast<unsigned char>(c);
    return byte <= ' ' || byte >= 0x80 || special.find(c) != special.npos;
  });
}

}  // namespace

std::string GenUA(const Settings& s) {
  return nolm::base::Concat("D/1.0 ", Encode(s.os_name), "/", Encode(s.os_version), ";",
                            Encode(s.device_name), ";", Encode(s.device_type), ";", Encode(s.device_locale),
                            " App/", Encode(s.app_name), " AppVer/", Encode(s.app_version),
                            " SDKVer/1.0 lang/", Encode(s.app_locale));
}

Settings KQVSettingServiceImpl::Get() const {
  std::lock_guard lock(mutex_);
  return values_;
}

void KQVSettingServiceImpl::SetKQVSettingService(std::shared_ptr<KQVSettingService> backend) {
  std::lock_guard lock(mutex_);  // a value reaches the new backend once: with the others or after them
  if (backend_) backend_->SetAuthTokenCallback(AuthTokenFunction());
  backend_ = std::move(backend);
  if (backend_) Replay(values_, *backend_);
}

template <class Value, class Arg>
void KQVSettingServiceImpl::Set(Value Settings::*field, Value value, void (KQVSettingService::*set)(Arg)) {
  std::lock_guard lock(mutex_);
  if (backend_) (*backend_.*set)(value);
  std::swap(values_.*field, value);  // the old one may belong to the application: it dies without the lock
}

void KQVSettingServiceImpl::SetMediaHost(const std::vector<wqx::WQXMediaHost>& hosts) {
  Set(&Settings::media_hosts, hosts, &Service::SetMediaHost);
}
void KQVSettingServiceImpl::SetAppID(const std::string& app_id) {
  Set(&Settings::app_id, app_id, &Service::SetAppID);
}
void KQVSettingServiceImpl::SetAppKey(const std::string& app_key) {
  Set(&Settings::app_key, app_key, &Service::SetAppKey);
  if (app_key.empty())
    zunaloop::Log(zunaloop::kWarning, "[kqv]set appkey empty");
  else
    zunaloop::Log(zunaloop::kInfo, "[kqv]set appkey:", nolm::base::Digest(app_key));
}
void KQVSettingServiceImpl::SetDataPath(const std::string& path) {
  Set(&Settings::data_path, path, &Service::SetDataPath);
}
void KQVSettingServiceImpl::SetAppName(const std::string& name) {
  Set(&Settings::app_name, name, &Service::SetAppName);
}
void KQVSettingServiceImpl::SetAppVersion(const std::string& version) {
  Set(&Settings::app_version, version, &Service::SetAppVersion);
}
void KQVSettingServiceImpl::SetAppLocale(const std::string& locale) {
  Set(&Settings::app_locale, locale, &Service::SetAppLocale);
}
void KQVSettingServiceImpl::SetOSName(const std::string& name) {
  Set(&Settings::os_name, name, &Service::SetOSName);
}
void KQVSettingServiceImpl::SetOSVersion(const std::string& version) {
  Set(&Settings::os_version, version, &Service::SetOSVersion);
}
void KQVSettingServiceImpl::SetDeviceName(const std::string& name) {
  Set(&Settings::device_name, name, &Service::SetDeviceName);
}
void KQVSettingServiceImpl::SetDeviceType(const std::string& type) {
  Set(&Settings::device_type, type, &Service::SetDeviceType);
}
void KQVSettingServiceImpl::SetDeviceLocale(const std::string& locale) {
  Set(&Settings::device_locale, locale, &Service::SetDeviceLocale);
}
void KQVSettingServiceImpl::SetDeviceId(const std::string& device_id) {
  Set(&Settings::device_id, device_id, &Service::SetDeviceId);
  if (device_id.empty())
    zunaloop::Log(zunaloop::kWarning, "[kqv]set deviceid empty");
  else
    zunaloop::Log(zunaloop::kInfo, "[kqv]set deviceid:", nolm::base::Digest(device_id));
}
void KQVSettingServiceImpl::SetTimeZone(const std::string& zone) {
  Set(&Settings::time_zone, zone, &Service::SetTimeZone);
}
void KQVSettingServiceImpl::SetLonglinkServerAddress(const std::string& address) {
  Set(&Settings::longlink_server_address, address, &Service::SetLonglinkServerAddress);
}
void KQVSettingServiceImpl::SetFileUploadServerAddress(const std::string& address) {
  Set(&Settings::file_upload_server_address, address, &Service::SetFileUploadServerAddress);
}
void KQVSettingServiceImpl::SetAuthTokenCallback(const std::shared_ptr<KQVAuthTokenCallback>& callback) {
  AuthTokenFunction function;
  if (callback) {
    function = [callback](const std::string& uid, const std::shared_ptr<WQXAuthTokenGotCallback>& answer,
                          WQXAuthTokenExpiredReason reason) { callback->OnCallback(uid, answer, reason); };
  }
  SetAuthTokenCallback(std::move(function));
}
void KQVSettingServiceImpl::SetAuthTokenCallback(AuthTokenFunction callback) {
  Set<AuthTokenFunction, AuthTokenFunction>(&Settings::auth_token, std::move(callback),
                                            &Service::SetAuthTokenCallback);
}
void KQVSettingServiceImpl::AddSyncProtocolSetting(const std::vector<wqx::WQXSyncProtocolInfo>& protocols) {
  std::lock_guard lock(mutex_);
  values_.sync_protocols.insert(values_.sync_protocols.end(), protocols.begin(), protocols.end());
  if (backend_) backend_->AddSyncProtocolSetting(protocols);
}
void KQVSettingServiceImpl::SetCustomUserAgent(const std::string& user_agent) {
  Set(&Settings::custom_user_agent, user_agent, &Service::SetCustomUserAgent);
}
void KQVSettingServiceImpl::SetEnableIpv6(bool enable) {
  Set(&Settings::enable_ipv6, enable, &Service::SetEnableIpv6);
}
void KQVSettingServiceImpl::SetDisableSslVerify(bool disable) {
  Set(&Settings::disable_ssl_verify, disable, &Service::SetDisableSslVerify);
}
void KQVSettingServiceImpl::SetEnvType(wqx::WQXEnvType type) {
  Set(&Settings::env_type, type, &Service::SetEnvType);
}

}  // namespace tessmar::kqv
