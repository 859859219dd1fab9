// A user of a host's engine, as the host, the modules and the engine's own parts hold him.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "messaging/auth/service_facades.h"
#include "messaging/backend/wqx_manager_impl.h"
#include "messaging/engine/facade.h"
#include "messaging/engine/module_registry.h"
#include "messaging/engine/wqx_engine.h"
#include "messaging/engine/wqx_setting_service_ex.h"

namespace tessmar::wqx {

/// What a host gives its engine, for all users.
struct HostParts {
  std::shared_ptr<WQXEngineListener> listener() const;
  void SetListener(std::shared_ptr<WQXEngineListener> listener);

  const std::shared_ptr<WQXSettingServiceEx> settings = std::make_shared<WQXSettingServiceEx>();
  ModuleRegistry modules{"[wqx]"};

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<WQXEngineListener> listener_;
};

/// The engine's side of such a user. His listeners come with his services: all that is told here is for the
/// engine.
class HostSide final : public UserSide {
 public:
  HostSide(WQXUserId user, WQXEngine::BizParams params, std::weak_ptr<HostParts> host)
      : params(std::move(params)), host(std::move(host)), user_(std::move(user)) {}

  void GetTokens(WQXAuthTokenExpiredReason reason, AuthTokenGotCallback::Reply reply) override;
  std::map<std::string, std::string> GetRegHeaders() override;
  std::shared_ptr<const SyncReceivers> GetReceivers() override { return receivers; }
  void OnDBError(const WQXError& error) override;
  void OnConnectionStatusChanged(WQXConnectionStatus) override {}
  void OnGetAuthCodeFailed(std::int32_t, const std::string&) override {}
  void OnLocalLogin() override {}
  void OnKickout(const std::string&) override {}
  void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
  void OnMainServerCookieRefresh(const std::string&) override {}

  const WQXEngine::BizParams params;
  const std::weak_ptr<HostParts> host;
  const std::shared_ptr<SyncReceivers> receivers = std::make_shared<SyncReceivers>();

 private:
  const WQXUserId user_;
};

/// From any thread. It doesn't keep the user: once he is gone, everything is empty, none or false.
class WQXManagerEx final : public WQXManager, public WQXServiceProvider, private Facade<WQXManagerImpl> {
 public:
  explicit WQXManagerEx(const std::shared_ptr<WQXManagerImpl>& user)
      : Facade(user, user->threads(), {0, 16, "manager impl is null."}),
        side_(std::static_pointer_cast<HostSide>(user->side())) {}

  WQXUserId GetUserId() override { return Ask(WQXUserId(), &WQXManagerImpl::id); }
  std::shared_ptr<WQXAuthService> GetAuthService() override { return GetAuthServiceEx(); }
  std::shared_ptr<WQXSyncService> GetSyncService() override { return GetSyncServiceEx(); }
  std::shared_ptr<WQXRpcService> GetRpcService() override { return GetRpcServiceEx(); }
  std::shared_ptr<WQXUtService> GetUtService() override { return GetUtServiceEx(); }
  std::shared_ptr<WQXFileService> GetFileService() override;
  std::shared_ptr<WQXSpeechService> GetSpeechService() override;

  // For the engine's own parts
  std::shared_ptr<WQXAuthServiceEx> GetAuthServiceEx() const;
  std::shared_ptr<WQXSyncServiceEx> GetSyncServiceEx() const;
  std::shared_ptr<WQXRpcServiceEx> GetRpcServiceEx() const;
  std::shared_ptr<WQXUtServiceEx> GetUtServiceEx() const;
  std::shared_ptr<XOJRYXServiceImpl> GetRYXService() const;
  std::shared_ptr<WQXSettingServiceEx> GetSettingServiceEx() const;
  std::shared_ptr<WQXThreadService> GetThreadService() const;
  std::string GetGlobalDataPath() const;
  std::string GetUserDataPath() const;  // the name of his folder below it
  WQXEngine::BizParams GetBizParams() const;
  std::weak_ptr<WQXEngineListener> GetListener() const;
  bool CurrentlyOnThread(WQXThreadService::Type type) const;
  bool CurrentlyOnOwnerThreads() const;
  /// His database is broken: the next `ValidateUserPath` finds another folder. It is written down on the
  /// thread for long work, once.
  void MarkDBMailformed() const;
  bool ValidateUserPath() const;

 private:
  template <class Service, class Make>
  std::shared_ptr<Service> Find(Make make) const;

  const std::shared_ptr<HostSide> side_;
};

}  // namespace tessmar::wqx
