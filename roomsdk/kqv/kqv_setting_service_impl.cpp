#include "roomsdk/kqv/kqv_setting_service_impl.h"

#include "messaging/loop/log_message.h"
#include "nolm/base/crypto.h"

namespace tessmar::kqv {
namespace {

void LogSecret(const char* name, const std::string& value) {
  if (value.empty())
    zunaloop::Log(zunaloop::kWarning, "[kqv]set ", name, " empty");
  else
    zunaloop::Log(zunaloop::kInfo, "[kqv]set ", name, ":", nolm::base::Digest(value));
}

}  // namespace

void KQVSettingServiceImpl::SetAppKey(const std::string& app_key) {
  Set(&S::app_key, app_key);
  LogSecret("appkey", app_key);
}
void KQVSettingServiceImpl::SetDeviceId(const std::string& device_id) {
  Set(&S::device_id, device_id);
  LogSecret("deviceid", device_id);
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
  std::lock_guard lock(mutex_);
  auth_token_.swap(callback);  // the one before belongs to the application: it dies without the lock
}

void KQVSettingServiceImpl::AddSyncProtocolSetting(const std::vector<wqx::WQXSyncProtocolInfo>& protocols) {
  std::unique_lock lock(mutex_);
  values_.sync_protocols.insert(values_.sync_protocols.end(), protocols.begin(), protocols.end());
  lock.unlock();
  changed_();
}

}  // namespace tessmar::kqv
