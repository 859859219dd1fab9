// The messaging engine, for a host that runs it by itself: users who sign in over the long link. There is at
// most one in a process, which has one long link: while this engine runs, the rooms of `api/` have no second
// road, and while they are on that road, it doesn't start.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "messaging/engine/wqx_file_service.h"
#include "messaging/engine/wqx_log.h"
#include "messaging/engine/wqx_module.h"
#include "messaging/engine/wqx_setting_service.h"
#include "messaging/engine/wqx_types.h"
#include "messaging/engine/wqx_ut_service.h"
#include "messaging/sync/wqx_sync_service.h"

namespace tessmar::wqx {
class WQXEngine;
}

// What they hand out may be called for ever, and does nothing after the release. `version` has to be the one
// that this header names.
extern "C" {
[[gnu::visibility("default")]] tessmar::wqx::WQXEngine* CreateWQXEngine(const char* version);
[[gnu::visibility("default")]] tessmar::wqx::WQXEngine* GetWQXEngine();
[[gnu::visibility("default")]] void ReleaseWQXEngine();
[[gnu::visibility("default")]] bool RegisterWQXModule(tessmar::wqx::WQXModuleInfo* info);
}

namespace tessmar::wqx {

inline constexpr const char* kWQXVersion = "8604429";

/// A user. Holding one keeps it safe to call, not signed in; after the release its services are none.
class WQXManager {
 public:
  virtual ~WQXManager() = default;
  virtual WQXUserId GetUserId() = 0;
  virtual std::shared_ptr<WQXAuthService> GetAuthService() = 0;
  virtual std::shared_ptr<WQXSyncService> GetSyncService() = 0;
  virtual std::shared_ptr<WQXRpcService> GetRpcService() = 0;
  virtual std::shared_ptr<WQXUtService> GetUtService() = 0;
  virtual std::shared_ptr<WQXFileService> GetFileService() = 0;
  virtual std::shared_ptr<WQXSpeechService> GetSpeechService() = 0;
};

class WQXEngineStartListener {
 public:
  virtual ~WQXEngineStartListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class WQXManagerCreateListener {
 public:
  virtual ~WQXManagerCreateListener() = default;
  virtual void OnSuccess(const std::shared_ptr<WQXManager>& manager) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class WQXReleaseManagerListener {
 public:
  virtual ~WQXReleaseManagerListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class WQXResetUserDataListener {
 public:
  virtual ~WQXResetUserDataListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class WQXEngineListener {
 public:
  virtual ~WQXEngineListener() = default;
  virtual void OnDBUpgradeStart(const WQXUserId& user) = 0;
  virtual void OnDBUpgradeProgress(const WQXUserId& user, double progress) = 0;
  virtual void OnDBError(const WQXUserId& user, const WQXError& error) = 0;
};

/// From any thread. Every call with callbacks has one outcome, behind the call and on the engine's callback
/// thread. After the release an engine that is still held answers everything with "engine is null.".
///
/// Each application id needs a data path of its own: "u" of the application "app_2" and the third folder of
/// "u" of "app" would be the same.
class WQXEngine {
 public:
  using BizParams = std::map<std::string, std::string>;
  using OnManager = std::function<void(const std::shared_ptr<WQXManager>& manager)>;

  virtual ~WQXEngine() = default;
  virtual WQXError RegisterModule(const std::shared_ptr<WQXModuleInfo>& module) = 0;  // before the start
  virtual void OnAppDidEnterBackground() = 0;
  virtual void OnAppWillEnterForeground() = 0;
  virtual std::shared_ptr<WQXSettingService> GetSettingService() const = 0;
  virtual bool IsStarted() = 0;
  /// The engine has started when the call returns, unless it fails or another start is still under way.
  virtual void Start(const std::shared_ptr<WQXEngineStartListener>& listener) = 0;
  virtual void Start(SuccessFunction on_success, FailureFunction on_failure) = 0;
  virtual void SetListener(const std::shared_ptr<WQXEngineListener>& listener) = 0;
  virtual std::vector<WQXUserId> GetUserIds() = 0;
  /// At most ten at a time. With the parameter "only_need_rpc" the user has sign-in, requests, files and
  /// speech, no more.
  virtual void CreateWQXManager(const WQXUserId& user, const BizParams& params,
                                const std::shared_ptr<WQXManagerCreateListener>& listener) = 0;
  virtual void CreateWQXManager(const WQXUserId& user, const BizParams& params, OnManager on_success,
                                FailureFunction on_failure) = 0;
  virtual std::shared_ptr<WQXManager> GetWQXManager(const WQXUserId& user) = 0;
  virtual void ReleaseWQXManager(const WQXUserId& user,
                                 const std::shared_ptr<WQXReleaseManagerListener>& listener) = 0;
  virtual void ReleaseWQXManager(const WQXUserId& user, SuccessFunction on_success,
                                 FailureFunction on_failure) = 0;
  virtual std::int64_t GetServerTimeClock() = 0;  // milliseconds

  // The same for C++.
  static std::shared_ptr<WQXEngine> CreateWQXEngine() { return Unowned(::CreateWQXEngine(kWQXVersion)); }
  static std::shared_ptr<WQXEngine> GetWQXEngine() { return Unowned(::GetWQXEngine()); }
  static void ReleaseWQXEngine() { ::ReleaseWQXEngine(); }
  [[gnu::visibility("default")]] static void SetLogHandler(WQXLogLevel level,
                                                           const std::shared_ptr<WQXLogHandler>& handler);
  /// Removes the folders of a user whom no engine has: first release him, and wait for that. His tokens go
  /// with a logout. One of the functions is called on a thread of its own.
  [[gnu::visibility("default")]] static void ResetUserData(const std::string& data_path,
                                                           const WQXUserId& user, SuccessFunction on_success,
                                                           FailureFunction on_failure);
  static void ResetUserData(const std::string& data_path, const WQXUserId& user,
                            const std::shared_ptr<WQXResetUserDataListener>& listener) {
    ResetUserData(
        data_path, user, [listener] { listener ? listener->OnSuccess() : void(); },
        [listener](const WQXError& error) { listener ? listener->OnFailure(error) : void(); });
  }

 private:
  static std::shared_ptr<WQXEngine> Unowned(WQXEngine* engine) {
    return engine ? std::shared_ptr<WQXEngine>(engine, [](WQXEngine*) {}) : nullptr;
  }
};

}  // namespace tessmar::wqx
