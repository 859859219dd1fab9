#include "messaging/backend/wqx_manager_ex.h"

#include "messaging/backend/wqx_file_service_ex.h"
#include "messaging/engine/wqx_db_exception_monitor.h"

namespace tessmar::wqx {

// ---- What the host gives ----

std::shared_ptr<WQXEngineListener> HostParts::listener() const {
  std::lock_guard lock(mutex_);
  return listener_;
}

void HostParts::SetListener(std::shared_ptr<WQXEngineListener> listener) {
  std::lock_guard lock(mutex_);
  listener_.swap(listener);  // the one before dies after the lock is gone
}

void HostSide::GetTokens(WQXAuthTokenExpiredReason reason, AuthTokenGotCallback::Reply reply) {
  const auto host = this->host.lock();
  if (const auto provider = host ? host->settings->GetAuthTokenCallback() : nullptr)
    provider(user_, std::make_shared<AuthTokenGotCallback>(std::move(reply)), reason);
  else
    reply.Fail({0, 52, "token expired get_token is null"});
}

std::map<std::string, std::string> HostSide::GetRegHeaders() {
  const auto host = this->host.lock();
  return host ? host->modules.GetRegHeaders(user_) : std::map<std::string, std::string>();
}

void HostSide::OnDBError(const WQXError& error) {
  const auto host = this->host.lock();
  if (const auto listener = host ? host->listener() : nullptr) listener->OnDBError(user_, error);
}

// ---- Services ----

template <class Service, class Make>
std::shared_ptr<Service> WQXManagerEx::Find(Make make) const {
  return Ask(std::shared_ptr<Service>(), [&make](const WQXManagerImpl& user) -> std::shared_ptr<Service> {
    const auto all = user.services();
    return all ? make(*all) : nullptr;
  });
}

std::shared_ptr<WQXAuthServiceEx> WQXManagerEx::GetAuthServiceEx() const {
  return Find<WQXAuthServiceEx>(
      [this](const auto& all) { return std::make_shared<WQXAuthServiceEx>(all.auth, threads_, all.usage); });
}

std::shared_ptr<WQXSyncServiceEx> WQXManagerEx::GetSyncServiceEx() const {
  return Find<WQXSyncServiceEx>([this](const auto& all) {
    return all.sync ? std::make_shared<WQXSyncServiceEx>(all.sync, threads_, side_->receivers) : nullptr;
  });
}

std::shared_ptr<WQXRpcServiceEx> WQXManagerEx::GetRpcServiceEx() const {
  return Find<WQXRpcServiceEx>(
      [this](const auto& all) { return std::make_shared<WQXRpcServiceEx>(all.rpc, threads_); });
}

std::shared_ptr<WQXUtServiceEx> WQXManagerEx::GetUtServiceEx() const {
  return Find<WQXUtServiceEx>(
      [](const auto& all) { return all.usage ? std::make_shared<WQXUtServiceEx>(all.usage) : nullptr; });
}

std::shared_ptr<WQXFileService> WQXManagerEx::GetFileService() {
  return Find<WQXFileService>([this](const auto& all) { return MakeFileService(all.link, threads_); });
}

std::shared_ptr<WQXSpeechService> WQXManagerEx::GetSpeechService() {
  return Find<WQXSpeechService>([this](const auto& all) { return MakeSpeechService(all.link, threads_); });
}

std::shared_ptr<XOJRYXServiceImpl> WQXManagerEx::GetRYXService() const {
  return Find<XOJRYXServiceImpl>([](const auto& all) { return all.link; });
}

// ---- Settings, threads and the folder ----

std::shared_ptr<WQXSettingServiceEx> WQXManagerEx::GetSettingServiceEx() const {
  return Ask(std::shared_ptr<WQXSettingServiceEx>(), [this](const auto&) {
    const auto host = side_->host.lock();
    return host ? host->settings : nullptr;
  });
}

std::shared_ptr<WQXThreadService> WQXManagerEx::GetThreadService() const {
  return Ask(std::shared_ptr<WQXThreadService>(), &WQXManagerImpl::threads);
}

std::string WQXManagerEx::GetGlobalDataPath() const {
  return Ask(std::string(), [](const WQXManagerImpl& user) { return user.folder()->data_path(); });
}

std::string WQXManagerEx::GetUserDataPath() const {
  return Ask(std::string(), [](const WQXManagerImpl& user) { return user.folder()->name(); });
}

WQXEngine::BizParams WQXManagerEx::GetBizParams() const {
  return Ask(WQXEngine::BizParams(), [this](const auto&) { return side_->params; });
}

std::weak_ptr<WQXEngineListener> WQXManagerEx::GetListener() const {
  return Ask(std::weak_ptr<WQXEngineListener>(), [this](const auto&) {
    const auto host = side_->host.lock();
    return std::weak_ptr(host ? host->listener() : nullptr);
  });
}

bool WQXManagerEx::CurrentlyOnThread(WQXThreadService::Type type) const {
  return Ask(false, [type](const WQXManagerImpl& user) { return user.threads()->CurrentlyOn(type); });
}

bool WQXManagerEx::CurrentlyOnOwnerThreads() const {
  return Ask(false, [](const WQXManagerImpl& user) { return user.threads()->CurrentlyOnOwnerThreads(); });
}

void WQXManagerEx::MarkDBMailformed() const {
  Do([](const WQXManagerImpl& user) {
    const auto all = user.services();
    WQXDBExceptionMonitor::MarkDBMailformed(user.folder(), all ? all->usage : nullptr, *user.threads());
  });
}

bool WQXManagerEx::ValidateUserPath() const {
  return Ask(false, [](const WQXManagerImpl& user) { return user.folder()->Validate(); });
}

}  // namespace tessmar::wqx
