// The messaging engine's settings as a host fills them.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "messaging/engine/settings_holder.h"

namespace tessmar::wqx {

/// Code 13 names the first setting that is missing or wrong; code 0 means that all is there.
WQXError CheckSettings(const Settings& settings, bool has_token_provider);

/// For both kinds of hosts.
class WQXSettings : public WQXSettingService, public WQXPubSettingService {};

// Keeps what hosts set in two stores: the base holds Settings, and Extras holds the rest behind a
// mutex of its own. The token callbacks of both kinds of hosts end up as one function that takes a
// WQXUserId, so readers meet a single form, and the last one set wins.
class WQXSettingServiceEx final : public SettingsHolder<WQXSettings> {
 public:
  using AuthTokenFunction = WQXSettingService::AuthTokenFunction;

  // Defaults() runs before the base and the members exist, so it has to be static.
  WQXSettingServiceEx() : SettingsHolder("[wqx]", Defaults()) {}

  // The two stores are read one after the other, so a setter on another thread can fall in
  // between.
  WQXError CheckSettings() const {
    return wqx::CheckSettings(SettingsHolder::Get(), GetExtras().auth_token != nullptr);
  }

  // An empty callback takes back the one before.
  void SetAuthTokenCallback(const std::shared_ptr<WQXAuthTokenCallback>& callback) override {
    SetAuthTokenCallback(ToFunction<AuthTokenFunction>(callback));
  }
  void SetAuthTokenCallback(AuthTokenFunction callback) override {
    SetExtra(&Extras::auth_token, std::move(callback));
  }
  void SetAuthTokenCallback(const std::shared_ptr<WQXPubAuthTokenCallback>& callback) override {
    SetAuthTokenCallback(ToFunction<WQXPubSettingService::AuthTokenFunction>(callback));
  }
  void SetAuthTokenCallback(WQXPubSettingService::AuthTokenFunction callback) override {
    AuthTokenFunction function;
    // An empty function has to stay empty. Wrapped in the lambda it would count as set,
    // CheckSettings() would accept it, and the first request for tokens would throw
    // std::bad_function_call.
    if (callback)
      function = [callback = std::move(callback)](const WQXUserId& user, const auto&... rest) {
        // The domain is dropped: {"7", "a"} and {"7", "b"} both reach the provider as "7".
        callback(user.uid, rest...);
      };
    SetAuthTokenCallback(std::move(function));
  }
  void SetSamplingRateCallback(const std::shared_ptr<WQXSettingSamplingRateCallback>& callback) override {
    SetExtra(&Extras::sampling, ToFunction<SamplingFunction>(callback));
  }
  void SetFirstLoginConvSize(std::int32_t size) override { SetExtra(&Extras::first_login_conv_size, size); }
  void SetMultiConvSupport(bool support) override { SetExtra(&Extras::multi_conv_support, support); }
  void SetLongLinkConnectionType(WQXConnectionType type) override { Set(&S::longlink_connection_type, type); }
  void SetFileUploadConnectionType(WQXConnectionType type) override { Set(&S::file_connection_type, type); }
  void SetTlsVerifyHost(const std::string& host) override { Set(&S::tls_verify_host, host); }

  std::vector<WQXMediaHost> GetMediaHost() override { return Get(&S::media_hosts); }
  std::string GetAppID() override { return Get(&S::app_id); }
  std::string GetAppKey() override { return Get(&S::app_key); }
  std::string GetDataPath() override { return Get(&S::data_path); }
  std::string GetAppName() override { return Get(&S::app_name); }
  std::string GetAppVersion() override { return Get(&S::app_version); }
  std::string GetAppLocale() override { return Get(&S::app_locale); }
  std::string GetOSName() override { return Get(&S::os_name); }
  std::string GetOSVersion() override { return Get(&S::os_version); }
  std::string GetDeviceName() override { return Get(&S::device_name); }
  std::string GetDeviceLocale() override { return Get(&S::device_locale); }
  std::string GetDeviceType() override { return Get(&S::device_type); }
  std::string GetDeviceId() override { return Get(&S::device_id); }
  std::string GetTimeZone() override { return Get(&S::time_zone); }
  // Defaults() puts in the first address, and index 0 relies on the list never becoming empty.
  std::string GetLonglinkServerAddress() override { return Get(&S::servers)[0]; }  // there always is one
  std::string GetFileUploadServerAddress() override { return Get(&S::file_upload_server_address); }
  bool GetEnableIpv6() override { return Get(&S::enable_ipv6); }
  bool GetDisableSslVerify() override { return Get(&S::disable_ssl_verify); }
  // The caller gets a copy and runs it without extras_mutex_, so the provider may use these
  // setters. A copy taken before a change still calls the old provider.
  AuthTokenFunction GetAuthTokenCallback() override { return GetExtras().auth_token; }
  SamplingFunction GetSamplingRateCallback() override { return GetExtras().sampling; }
  std::int32_t GetFirstLoginConvSize() override { return GetExtras().first_login_conv_size; }
  bool GetMultiConvSupport() override { return GetExtras().multi_conv_support; }
  std::vector<WQXSyncProtocolInfo> GetSyncProtocolSetting() override { return Get(&S::sync_protocols); }
  std::string GenUA() override;

  using SettingsHolder::Get;

 private:
  /// What no backend reads.
  struct Extras {
    // Empty until a host sets it, and CheckSettings() refuses the settings for as long.
    AuthTokenFunction auth_token;
    SamplingFunction sampling;
    std::int32_t first_login_conv_size = 500;
    bool multi_conv_support = false;
  };

  static Settings Defaults();

  Extras GetExtras() const {
    std::lock_guard lock(extras_mutex_);
    return extras_;
  }
  // Value is deduced from the field alone. std::type_identity_t keeps the argument out of the
  // deduction, so it converts to the field's type instead of clashing with it.
  template <class Value>
  void SetExtra(Value Extras::*field, std::type_identity_t<Value> value) {
    std::lock_guard lock(extras_mutex_);
    // The parameter outlives the lock, so when the old callback's captures are destroyed, their
    // destructors may call back into these settings without a deadlock on extras_mutex_.
    std::swap(extras_.*field, value);  // the one before dies behind the call
  }

  mutable std::mutex extras_mutex_;
  Extras extras_;
};

}  // namespace tessmar::wqx
