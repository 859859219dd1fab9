/*
 * Puts an interface that knows users by uid alone over the full engine. Wrap keeps one
 * WQXEnginePub for each engine, and one more for having none, and the C functions at the end hand
 * out its plain address. Calls that name a user go through UserId, which adds the application's id
 * from the settings as the domain. The listener forms turn into function forms, so each operation
 * has one path to the engine. Managers and listeners are wrapped on their way through, to drop the
 * domain again.
 */
#include "messaging/pub/wqx_pub_engine.h"

#include <map>
#include <mutex>
#include <utility>

#include "messaging/backend/wqx_engine_ex.h"
#include "messaging/engine/listener_forms.h"

namespace tessmar::wqx {
namespace {

// Never destroyed, so a refusal that still runs while the process exits can read it.
const WQXError& kNoEngine = *new WQXError{0, 10, "engine is null"};

class WQXManagerPub final : public WQXPubManager {
 public:
  // The manager must not be null, because the getters call it unchecked. Holding the wrapper keeps
  // the manager alive.
  explicit WQXManagerPub(std::shared_ptr<WQXManager> manager) : manager_(std::move(manager)) {}
  std::string GetUserId() const override { return manager_->GetUserId().uid; }
  std::shared_ptr<WQXAuthService> GetAuthService() const override { return manager_->GetAuthService(); }
  std::shared_ptr<WQXSyncService> GetSyncService() const override { return manager_->GetSyncService(); }
  std::shared_ptr<WQXRpcService> GetRpcService() const override { return manager_->GetRpcService(); }
  std::shared_ptr<WQXUtService> GetUtService() const override { return manager_->GetUtService(); }
  std::shared_ptr<WQXFileService> GetFileService() const override { return manager_->GetFileService(); }
  std::shared_ptr<WQXSpeechService> GetSpeechService() const override { return manager_->GetSpeechService(); }

 private:
  const std::shared_ptr<WQXManager> manager_;
};

class MyEngineListener final : public WQXEngineListener {
 public:
  explicit MyEngineListener(std::shared_ptr<WQXPubEngineListener> listener)
      : listener_(std::move(listener)) {}
  void OnDBUpgradeStart(const WQXUserId&) override {}
  void OnDBUpgradeProgress(const WQXUserId&, double) override {}
  void OnDBError(const WQXUserId& user, const WQXError& error) override {
    // The host may have set a null listener; the engine then still has this object, which drops
    // the event.
    if (listener_) listener_->OnDBError(user.uid, error);
  }

 private:
  const std::shared_ptr<WQXPubEngineListener> listener_;
};

/// Without an engine it answers so.
class WQXEnginePub final : public WQXPubEngine {
 public:
  // Runs once for each engine, when Wrap first sees it. Later calls of GetWQXPubEngine therefore
  // don't overwrite what the host has set since.
  explicit WQXEnginePub(std::shared_ptr<WQXEngineEx> engine) : engine_(std::move(engine)) {
    const auto settings = engine_ ? engine_->GetSettingServiceEx() : nullptr;
    if (!settings) return;
    settings->SetLongLinkConnectionType(WQXConnectionType::pellum);
    settings->SetFileUploadConnectionType(WQXConnectionType::fennick);
    settings->SetEnvType(WQXEnvType::online);
  }

  WQXError RegisterModule(const std::shared_ptr<WQXModuleInfo>& module) override {
    return engine_ ? engine_->RegisterModule(module) : kNoEngine;
  }
  void OnAppDidEnterBackground() override {
    if (engine_) engine_->OnAppDidEnterBackground();
  }
  void OnAppWillEnterForeground() override {
    if (engine_) engine_->OnAppWillEnterForeground();
  }
  std::shared_ptr<WQXPubSettingService> GetSettingService() const override {
    return engine_ ? engine_->GetSettingServiceEx() : nullptr;
  }
  bool IsStarted() override { return engine_ && engine_->IsStarted(); }
  void Start(const std::shared_ptr<WQXEngineStartListener>& listener) override {
    Start(TellSuccess(listener), TellFailure(listener));
  }
  void Start(SuccessFunction on_success, FailureFunction on_failure) override {
    if (!engine_) return Refuse(std::move(on_failure));
    engine_->Start(std::move(on_success), std::move(on_failure));
  }
  void SetListener(const std::shared_ptr<WQXPubEngineListener>& listener) override {
    if (engine_) engine_->SetListener(std::make_shared<MyEngineListener>(listener));
  }
  std::vector<std::string> GetUserIds() override {
    std::vector<std::string> uids;
    // The domain is left out, so users who differ in it alone would show up as equal uids.
    if (engine_)
      for (auto& user : engine_->GetUserIds()) uids.push_back(std::move(user.uid));
    return uids;
  }
  void CreateWQXManager(const std::string& uid,
                        const std::shared_ptr<WQXPubManagerCreateListener>& listener) override {
    CreateWQXManager(uid, TellSuccess(listener), TellFailure(listener));
  }
  void CreateWQXManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) override {
    if (!engine_) return Refuse(std::move(on_failure));
    // The engine gets a function in any case, so whether the host gave one is checked inside it.
    engine_->CreateWQXManager(
        UserId(uid), {},
        [on_success = std::move(on_success)](const std::shared_ptr<WQXManager>& manager) {
          if (on_success) on_success(std::make_shared<WQXManagerPub>(manager));
        },
        std::move(on_failure));
  }
  std::shared_ptr<WQXPubManager> GetWQXManager(const std::string& uid) override {
    // Makes a new wrapper at each call. Two results for the same uid share the manager but differ
    // in address, so don't compare the pointers.
    const auto manager = engine_ ? engine_->GetWQXManager(UserId(uid)) : nullptr;
    return manager ? std::make_shared<WQXManagerPub>(manager) : nullptr;
  }
  void ReleaseWQXManager(const std::string& uid,
                         const std::shared_ptr<WQXReleaseManagerListener>& listener) override {
    ReleaseWQXManager(uid, TellSuccess(listener), TellFailure(listener));
  }
  void ReleaseWQXManager(const std::string& uid, SuccessFunction on_success,
                         FailureFunction on_failure) override {
    if (!engine_) return Refuse(std::move(on_failure));
    engine_->ReleaseWQXManager(UserId(uid), std::move(on_success), std::move(on_failure));
  }
  std::int64_t GetServerTimeClock() override { return engine_ ? engine_->GetServerTimeClock() : 0; }

 private:
  // The host's function goes to RunAside instead of being called from within the host's own call.
  // Without a function there is nobody to tell.
  static void Refuse(FailureFunction on_failure) {
    if (on_failure)
      WQXThreadService::RunAside([on_failure = std::move(on_failure)] { on_failure(kNoEngine); });
  }
  // Callers check engine_ first; it is used unchecked here. The id is read anew each time: uid
  // "42" under the id "a" is another user than "42" under "b", so a change of the id between
  // creating and getting a manager leads to a different user.
  WQXUserId UserId(const std::string& uid) const {
    const auto settings = engine_->GetSettingServiceEx();
    return {uid, settings ? settings->GetAppID() : ""};
  }

  const std::shared_ptr<WQXEngineEx> engine_;
};

// One for each engine that there was: callers may still hold its address. It holds the engine, so that no
// later one gets that address.
WQXPubEngine* Wrap(const std::shared_ptr<WQXEngineEx>& engine) {
  // Neither the mutex nor the map is destroyed, so the addresses stay valid during exit as well.
  static std::mutex& mutex = *new std::mutex;
  static auto& wrappers = *new std::map<std::shared_ptr<WQXEngineEx>, std::unique_ptr<WQXEnginePub>>;
  std::lock_guard lock(mutex);
  // A null engine is a key like any other and gets one lasting wrapper. Lookup and creation share
  // the lock, so two threads can't make two wrappers. The constructor runs under it too, and
  // nothing it calls may come back to Wrap.
  auto& wrapper = wrappers[engine];
  if (!wrapper) wrapper = std::make_unique<WQXEnginePub>(engine);
  return wrapper.get();
}

}  // namespace
}  // namespace tessmar::wqx

void SetWQXLogHandler(int level, void (*handler)(int level, const char* text)) {
  SetLogHandler(level, handler);
}

tessmar::wqx::WQXPubEngine* CreateWQXPubEngine(const char* version) {
  // Null tells the host that creation failed, whereas GetWQXPubEngine would give it the wrapper
  // without an engine.
  return CreateWQXEngine(version) ? GetWQXPubEngine() : nullptr;
}

tessmar::wqx::WQXPubEngine* GetWQXPubEngine() { return tessmar::wqx::Wrap(tessmar::wqx::HoldWQXEngine()); }

// The wrapper stays in the map, so an address from before still leads to the old engine and not to
// a later one.
void ReleaseWQXPubEngine() { ReleaseWQXEngine(); }

bool RegisterWQXPubModule(tessmar::wqx::WQXModuleInfo* info) { return RegisterWQXModule(info); }
