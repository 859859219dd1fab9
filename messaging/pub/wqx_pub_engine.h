// The messaging engine for hosts that know a user by a uid alone. The domain is the application's id, as the
// settings have it.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/wqx_engine.h"

namespace tessmar::wqx {
// The C functions below name this class before it is defined, and its inline functions call them
// in turn, so one side has to be declared first.
class WQXPubEngine;
}

// What they hand out may be called for ever. `GetWQXPubEngine` always gives an engine; while there is none,
// it answers so.
extern "C" {
// The attribute keeps the symbol exported when the library is built with hidden visibility. With C
// linkage the names can't be overloaded. The handler has no parameter for context of the host's
// own.
[[gnu::visibility("default")]] void SetWQXLogHandler(int level, void (*handler)(int level, const char* text));
// Null when the engine could not be created.
[[gnu::visibility("default")]] tessmar::wqx::WQXPubEngine* CreateWQXPubEngine(const char* version);
[[gnu::visibility("default")]] tessmar::wqx::WQXPubEngine* GetWQXPubEngine();
// Pointers from the functions above may still be used afterwards, as the wrappers aren't freed
// here.
[[gnu::visibility("default")]] void ReleaseWQXPubEngine();
[[gnu::visibility("default")]] bool RegisterWQXPubModule(tessmar::wqx::WQXModuleInfo* info);
}

namespace tessmar::wqx {

class WQXPubManager {
 public:
  virtual ~WQXPubManager() = default;
  virtual std::string GetUserId() const = 0;
  virtual std::shared_ptr<WQXAuthService> GetAuthService() const = 0;
  virtual std::shared_ptr<WQXSyncService> GetSyncService() const = 0;
  virtual std::shared_ptr<WQXRpcService> GetRpcService() const = 0;
  virtual std::shared_ptr<WQXUtService> GetUtService() const = 0;
  virtual std::shared_ptr<WQXFileService> GetFileService() const = 0;
  virtual std::shared_ptr<WQXSpeechService> GetSpeechService() const = 0;
};

class WQXPubEngineListener {
 public:
  virtual ~WQXPubEngineListener() = default;
  virtual void OnDBError(const std::string& uid, const WQXError& error) = 0;
};
class WQXPubManagerCreateListener {
 public:
  virtual ~WQXPubManagerCreateListener() = default;
  virtual void OnSuccess(const std::shared_ptr<WQXPubManager>& manager) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

/// As `WQXEngine` has it.
class WQXPubEngine {
 public:
  using OnManager = std::function<void(const std::shared_ptr<WQXPubManager>& manager)>;

  // Public for the sake of shared pointers, but an engine from the C functions isn't the host's to
  // delete: the library keeps it.
  virtual ~WQXPubEngine() = default;
  // Without an engine the answer is an error with the text "engine is null".
  virtual WQXError RegisterModule(const std::shared_ptr<WQXModuleInfo>& module) = 0;
  virtual void OnAppDidEnterBackground() = 0;
  virtual void OnAppWillEnterForeground() = 0;
  virtual std::shared_ptr<WQXPubSettingService> GetSettingService() const = 0;
  virtual bool IsStarted() = 0;
  virtual void Start(const std::shared_ptr<WQXEngineStartListener>& listener) = 0;
  // Either function may be empty. Without an engine, on_failure is the one that hears of it.
  virtual void Start(SuccessFunction on_success, FailureFunction on_failure) = 0;
  virtual void SetListener(const std::shared_ptr<WQXPubEngineListener>& listener) = 0;
  // Empty without an engine, so an empty list doesn't prove that nobody is logged in.
  virtual std::vector<std::string> GetUserIds() = 0;
  virtual void CreateWQXManager(const std::string& uid,
                                const std::shared_ptr<WQXPubManagerCreateListener>& listener) = 0;
  virtual void CreateWQXManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) = 0;
  // Null when the engine has no manager for this uid, or when there is no engine.
  virtual std::shared_ptr<WQXPubManager> GetWQXManager(const std::string& uid) = 0;
  virtual void ReleaseWQXManager(const std::string& uid,
                                 const std::shared_ptr<WQXReleaseManagerListener>& listener) = 0;
  virtual void ReleaseWQXManager(const std::string& uid, SuccessFunction on_success,
                                 FailureFunction on_failure) = 0;
  // Gives 0 without an engine, which mustn't be taken for a time.
  virtual std::int64_t GetServerTimeClock() = 0;

  // The entry points for C++.
  static std::shared_ptr<WQXPubEngine> CreateWQXEngine() { return Unowned(CreateWQXPubEngine(kWQXVersion)); }
  static std::shared_ptr<WQXPubEngine> GetWQXEngine() {
    // Unlike the C function, this gives null while there is no engine. The leading colons are
    // needed: without them the name would mean this very method, and it would call itself.
    return ::GetWQXEngine() ? Unowned(GetWQXPubEngine()) : nullptr;
  }
  static void ReleaseWQXEngine() { ReleaseWQXPubEngine(); }
  static void SetLogHandler(WQXLogLevel level, const std::shared_ptr<WQXLogHandler>& handler) {
    WQXEngine::SetLogHandler(level, handler);
  }
  static void ResetUserData(const std::string& data_path, const std::string& uid, const std::string& app_id,
                            SuccessFunction on_success, FailureFunction on_failure) {
    // The uid and the application's id together name the user, as they do in the calls on the
    // engine. The id has to be the one that was in the settings when the manager was created, or
    // other data is meant.
    WQXEngine::ResetUserData(data_path, {uid, app_id}, std::move(on_success), std::move(on_failure));
  }
  static void ResetUserData(const std::string& data_path, const std::string& uid, const std::string& app_id,
                            const std::shared_ptr<WQXResetUserDataListener>& listener) {
    WQXEngine::ResetUserData(data_path, {uid, app_id}, listener);
  }

 private:
  // The deleter does nothing, since the library owns the engine and keeps it. Each call starts a
  // count of its own, so use_count says nothing about other holders, and letting the last copy go
  // doesn't release the engine.
  static std::shared_ptr<WQXPubEngine> Unowned(WQXPubEngine* engine) {
    return engine ? std::shared_ptr<WQXPubEngine>(engine, [](WQXPubEngine*) {}) : nullptr;
  }
};

}  // namespace tessmar::wqx
