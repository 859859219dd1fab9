// The settings as the application fills them: one record, which every backend gets as a whole.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

#include "messaging/engine/settings_holder.h"
#include "roomsdk/kqv/kqv_setting_service.h"

namespace tessmar::kqv {

/// From any thread. `changed` is called after every change, outside the lock. Backends get the addresses that
/// endpoint discovery gives them in place of the one that is set.
class KQVSettingServiceImpl final : public wqx::SettingsHolder<KQVSettingService> {
 public:
  KQVSettingServiceImpl(wqx::Settings initial, std::function<void()> changed)
      : SettingsHolder("[kqv]", std::move(initial), std::move(changed)) {}

  AuthTokenFunction GetAuthTokenCallback() const {
    std::lock_guard lock(mutex_);
    return auth_token_;
  }
  void SetAuthTokenCallback(const std::shared_ptr<KQVAuthTokenCallback>& callback) override {
    SetAuthTokenCallback(wqx::ToFunction<AuthTokenFunction>(callback));
  }
  void SetAuthTokenCallback(AuthTokenFunction callback) override {
    std::lock_guard lock(mutex_);
    auth_token_.swap(callback);  // the one before belongs to the application: it dies without the lock
  }

 private:
  mutable std::mutex mutex_;
  AuthTokenFunction auth_token_;
};

}  // namespace tessmar::kqv
