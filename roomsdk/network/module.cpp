#include "roomsdk/network/module.h"

#include "messaging/loop/log_message.h"
#include "roomsdk/kqv/kqv_engine.h"

namespace network_module_helper {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

std::shared_ptr<ModuleInstance> ModuleInfo::GetInstance(const std::string& uid) {
  const std::lock_guard lock(mutex_);
  const auto found = instances_.find(uid);
  return found == instances_.end() ? nullptr : found->second;
}

void ModuleInfo::OnBeforeManagerCreate(const WQXUserId& user) {
  Log(kInfo, log_prefix_, ", OnBeforeManagerCreate, ", user.uid, '@', user.domain);
  {
    const std::lock_guard lock(mutex_);
    auto& instance = instances_[user.uid];
    if (!instance) instance = std::make_shared<ModuleInstance>(create_(user));
  }
  if (protocols_.empty()) return;
  const auto engine = tessmar::kqv::KQVEngine::GetKQVEngine();
  if (!engine) return Log(kError, log_prefix_, "GetKQVEngine return NULL");
  const auto settings = engine->GetSettingService();
  if (!settings) return Log(kError, log_prefix_, "GetSettingService return NULL");
  settings->AddSyncProtocolSetting(protocols_);
}

void ModuleInfo::OnInitModuleForUser(
    const WQXUserId& user, const std::shared_ptr<tessmar::wqx::WQXModuleEventHandlerCallback>& callback,
    const std::shared_ptr<tessmar::wqx::WQXServiceProvider>& services) {
  const auto on_success = [callback] {
    if (callback) callback->OnSuccess();
  };
  OnInitModuleForUser(user, on_success, nullptr, services);
}

void ModuleInfo::OnInitModuleForUser(const WQXUserId& user, std::function<void()> on_success,
                                     std::function<void(const WQXError&)>,
                                     const std::shared_ptr<tessmar::wqx::WQXServiceProvider>&) {
  Log(kInfo, log_prefix_, ", OnInitModuleForUser, ", user.uid, '@', user.domain);
  if (const auto instance = GetInstance(user.uid)) instance->ext->Initialize();
  if (on_success) on_success();
}

void ModuleInfo::OnReleaseManager(const WQXUserId& user) {
  Log(kInfo, log_prefix_, ", OnReleaseManager, ", user.uid, '@', user.domain);
  const auto instance = GetInstance(user.uid);  // dies at the end, without the lock, unless somebody holds it
  if (!instance) return;
  instance->ext->Uninitialize();
  const std::lock_guard lock(mutex_);
  instances_.erase(user.uid);
}

void ModuleInfo::OnBeforeEngineStart(const std::string& app_id) {
  Log(kInfo, log_prefix_, ", OnBeforeEngineStart, appid=", app_id);
}
void ModuleInfo::OnEngineStarted() { Log(kInfo, log_prefix_, ", OnEngineStarted"); }
void ModuleInfo::OnManagerCreateFinished(const WQXUserId& user, const WQXError&) {
  Log(kInfo, log_prefix_, ", OnManagerCreateFinished, ", user.uid, '@', user.domain);
}
void ModuleInfo::OnAppDidEnterBackground() { Log(kInfo, log_prefix_, ", OnAppDidEnterBackground"); }
void ModuleInfo::OnAppWillEnterForeground() { Log(kInfo, log_prefix_, ", OnAppWillEnterForeground"); }
void ModuleInfo::OnEngineReleased() {
  Log(kInfo, log_prefix_, ", OnEngineReleased");
  std::map<std::string, std::shared_ptr<ModuleInstance>> ended;  // their managers have gone with the engine
  const std::lock_guard lock(mutex_);
  ended.swap(instances_);
}

}  // namespace network_module_helper
