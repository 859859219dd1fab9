// How a module plugs into an engine.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "messaging/engine/wqx_types.h"
#include "messaging/sync/wqx_sync_service.h"

namespace tessmar::wqx {

/// A user's services, as a module gets them when it is initialised for that user.
class WQXServiceProvider {
 public:
  virtual ~WQXServiceProvider() = default;
  virtual std::shared_ptr<WQXRpcService> GetRpcService() = 0;
  virtual std::shared_ptr<WQXSyncService> GetSyncService() = 0;
};

class WQXModuleEventHandlerCallback {
 public:
  virtual ~WQXModuleEventHandlerCallback() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

/// What a module adds to the registration of a user's connection.
class WQXAuthHandler {
 public:
  virtual ~WQXAuthHandler() = default;
  virtual std::map<std::string, std::string> OnGetRegHeader() = 0;
  virtual std::shared_ptr<WQXAuthListener> OnGetAuthListener() = 0;
};

/// An engine's hooks. The engine calls them one after the other and never inside a lock.
class WQXModuleEventHandler {
 public:
  virtual ~WQXModuleEventHandler() = default;
  virtual void OnBeforeEngineStart(const std::string& app_id) = 0;
  virtual void OnEngineStarted() = 0;
  virtual void OnBeforeManagerCreate(const WQXUserId& user) = 0;
  virtual void OnInitModuleForUser(const WQXUserId& user,
                                   const std::shared_ptr<WQXModuleEventHandlerCallback>& callback,
                                   const std::shared_ptr<WQXServiceProvider>& services) = 0;
  /// Calls one of the two functions once, on any thread, at once or later. The user's sign-ins wait for that,
  /// so a module must not wait for one before it answers.
  virtual void OnInitModuleForUser(const WQXUserId& user, SuccessFunction on_success,
                                   FailureFunction on_failure,
                                   const std::shared_ptr<WQXServiceProvider>& services) = 0;
  virtual void OnManagerCreateFinished(const WQXUserId& user, const WQXError& error) = 0;
  virtual void OnReleaseManager(const WQXUserId& user) = 0;
  virtual void OnAppDidEnterBackground() = 0;
  virtual void OnAppWillEnterForeground() = 0;
  virtual void OnEngineReleased() = 0;
  virtual std::shared_ptr<WQXAuthHandler> OnGetAuthHandler(const WQXUserId& user) = 0;
  virtual std::vector<WQXSyncProtocolInfo> OnGetSyncProtocolInfo() = 0;
};

class WQXModuleInfo {
 public:
  virtual ~WQXModuleInfo() = default;
  virtual std::string GetModuleName() = 0;
  virtual std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() = 0;
};

}  // namespace tessmar::wqx
