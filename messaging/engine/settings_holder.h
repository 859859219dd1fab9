// Where settings are kept, whatever the interface through which they are filled.
#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "messaging/engine/settings.h"
#include "messaging/engine/wqx_setting_service.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {

/// The function form of a callback object, empty when there is none.
template <class Function, class Callback>
Function ToFunction(const std::shared_ptr<Callback>& callback) {
  if (!callback) return nullptr;
  return [callback](const auto&... question) { return callback->OnCallback(question...); };
}

/// The part that every form of the settings has. From any thread. `changed`, if any, is called after every
/// change, outside the lock.
template <class Interface>
class SettingsHolder : public Interface {
 public:
  /// `tag` begins the lines in the log.
  SettingsHolder(std::string tag, Settings initial, std::function<void()> changed = nullptr)
      : tag_(std::move(tag)), changed_(std::move(changed)), values_(std::move(initial)) {}

  Settings Get() const {
    std::lock_guard lock(mutex_);
    return values_;
  }

  void SetMediaHost(const std::vector<WQXMediaHost>& hosts) override { Set(&S::media_hosts, hosts); }
  void SetAppID(const std::string& app_id) override { Set(&S::app_id, app_id); }
  void SetAppKey(const std::string& app_key) override { SetSecret(&S::app_key, "appkey", app_key); }
  void SetDataPath(const std::string& path) override { Set(&S::data_path, path); }
  void SetAppName(const std::string& name) override { Set(&S::app_name, name); }
  void SetAppVersion(const std::string& version) override { Set(&S::app_version, version); }
  void SetAppLocale(const std::string& locale) override { Set(&S::app_locale, locale); }
  void SetOSName(const std::string& name) override { Set(&S::os_name, name); }
  void SetOSVersion(const std::string& version) override { Set(&S::os_version, version); }
  void SetDeviceName(const std::string& name) override { Set(&S::device_name, name); }
  void SetDeviceType(const std::string& type) override { Set(&S::device_type, type); }
  void SetDeviceLocale(const std::string& locale) override { Set(&S::device_locale, locale); }
  void SetDeviceId(const std::string& device_id) override { SetSecret(&S::device_id, "deviceid", device_id); }
  void SetTimeZone(const std::string& zone) override { Set(&S::time_zone, zone); }
  void SetLonglinkServerAddress(const std::string& address) override { Set(&S::servers, {address}); }
  void SetFileUploadServerAddress(const std::string& address) override {
    Set(&S::file_upload_server_address, address);
  }
  void AddSyncProtocolSetting(const std::vector<WQXSyncProtocolInfo>& protocols) override {
    Change([&](Settings& values) {
      values.sync_protocols.insert(values.sync_protocols.end(), protocols.begin(), protocols.end());
    });
  }
  void SetCustomUserAgent(const std::string& user_agent) override { Set(&S::custom_user_agent, user_agent); }
  void SetEnableIpv6(bool enable) override { Set(&S::enable_ipv6, enable); }
  void SetDisableSslVerify(bool disable) override { Set(&S::disable_ssl_verify, disable); }
  void SetEnvType(WQXEnvType type) override { Set(&S::env_type, type); }

 protected:
  using S = Settings;

  template <class Value>
  Value Get(Value S::*field) const {
    std::lock_guard lock(mutex_);
    return values_.*field;
  }
  template <class Value>
  void Set(Value S::*field, std::type_identity_t<Value> value) {
    Change([&](Settings& values) { std::swap(values.*field, value); });
  }

 private:
  template <class Call>
  void Change(Call change) {
    std::unique_lock lock(mutex_);
    change(values_);
    lock.unlock();
    if (changed_) changed_();
  }
  void SetSecret(std::string S::*field, std::string_view name, const std::string& value) {
    Set(field, value);
    if (value.empty())
      zunaloop::Log(zunaloop::kWarning, tag_, "set ", name, " empty");
    else
      zunaloop::Log(zunaloop::kInfo, tag_, "set ", name, ":", nolm::base::Digest(value));
  }

  const std::string tag_;
  const std::function<void()> changed_;
  mutable std::mutex mutex_;
  Settings values_;
};

}  // namespace tessmar::wqx
