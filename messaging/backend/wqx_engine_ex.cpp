#include "messaging/backend/wqx_engine_ex.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "messaging/backend/wqx_engine_impl.h"
#include "messaging/backend/wqx_manager_ex.h"
#include "messaging/engine/listener_forms.h"
#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

// ---- All that there is until the release ----

struct WQXEngineEx::Engine : HostParts, std::enable_shared_from_this<Engine> {
  /// What the modules have to do with a user.
  WQXEngineImpl::Steps MakeSteps(const WQXUserId& id, bool only_need_rpc) {
    const auto notify = [self = shared_from_this()](const char* event, auto hook) {
      self->modules.Notify(event, hook);
    };
    WQXEngineImpl::Steps steps;
    steps.only_need_rpc = only_need_rpc;
    steps.before = [=, self = shared_from_this()] {
      notify("manager before create", [&](auto& module) { module.OnBeforeManagerCreate(id); });
      if (!only_need_rpc) self->AddSyncProtocols();
      self->impl->Use(self->settings->Get());  // with what was changed since the start
    };
    const auto init = [self = shared_from_this(), id](const std::shared_ptr<WQXManagerImpl>& user,
                                                      std::function<void()> done) {
      for (const auto& listener : self->modules.GetAuthListeners(id))
        user->services()->auth->AddListener(listener);
      self->modules.InitForUser(id, std::make_shared<WQXManagerEx>(user), std::move(done));
    };
    if (!only_need_rpc) steps.init_modules = init;
    steps.then = [=](WQXError error) {
      if (error.code == 14) error.developerMessage = "init directorys failed";  // as modules know it
      notify("manager created", [&](auto& module) { module.OnManagerCreateFinished(id, error); });
    };
    steps.release = [=] { notify("release manager", [&](auto& module) { module.OnReleaseManager(id); }); };
    return steps;
  }

  /// A module may know what it wants to hear only once somebody signs in, so they are asked for each user.
  void AddSyncProtocols() {
    for (const auto& protocol : modules.GetSyncProtocols()) {
      const auto known = settings->GetSyncProtocolSetting();
      if (std::ranges::find(known, protocol) == known.end()) settings->AddSyncProtocolSetting({protocol});
    }
  }

  const std::shared_ptr<WQXEngineImpl> impl = std::make_shared<WQXEngineImpl>();

  std::mutex mutex;  // guards the rest
  bool starting = false;
  std::vector<Done> starts;  // wait for the one that is under way
};

// ---- Life ----

WQXEngineEx::WQXEngineEx() : engine_(std::make_shared<Engine>()) {}

std::shared_ptr<WQXEngineEx::Engine> WQXEngineEx::engine() const {
  std::lock_guard lock(mutex_);
  return engine_;
}

std::shared_ptr<WQXThreadService> WQXEngineEx::GetThreadService() const {
  const auto engine = this->engine();
  return engine ? engine->impl->threads() : nullptr;
}

void WQXEngineEx::Start(const std::shared_ptr<WQXEngineStartListener>& listener) {
  Start(TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::Start(SuccessFunction on_success, FailureFunction on_failure) {
  const Done done = WQXThreadService::Deliver(GetThreadService(), WQXThreadService::CB, std::move(on_success),
                                              std::move(on_failure), kNoEngine);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (const WQXError error = engine->settings->CheckSettings(); error.code != 0) {
    done.Fail(error);
    return;
  }
  std::unique_lock lock(engine->mutex);
  if (std::exchange(engine->starting, true)) return engine->starts.push_back(done);
  lock.unlock();

  Log(kWarning, "[wqx]engine start");
  const bool anew = !engine->impl->IsStarted();
  if (anew) {
    const std::string app_id = engine->settings->GetAppID();
    engine->modules.Notify("engine before start", [&](auto& module) { module.OnBeforeEngineStart(app_id); });
    engine->impl->Use(engine->settings->Get());
  }
  const WQXError error = engine->impl->StartNow();
  if (anew && error.code == 0) {
    engine->modules.Close();
    engine->modules.Notify("engine started", [](auto& module) { module.OnEngineStarted(); });
  }

  lock.lock();
  engine->starting = false;
  auto starts = std::exchange(engine->starts, {});
  lock.unlock();
  starts.insert(starts.begin(), done);
  for (const Done& start : starts) error.code == 0 ? start.Succeed() : start.Fail(error);
}

void WQXEngineEx::Shutdown() {
  std::unique_lock lock(mutex_);
  const auto engine = std::exchange(engine_, nullptr);
  lock.unlock();
  if (!engine) return;
  Log(kInfo, "[wqx]~WQXEngineEx called");
  const auto ended = std::make_shared<std::promise<void>>();
  auto end = ended->get_future();
  const auto release = [engine, ended] {
    engine->modules.Notify("engine released", [](auto& module) { module.OnEngineReleased(); });
    engine->modules.Clear();
    Log(kInfo, "[wqx]~WQXEngineEx release_engine_impl");
    ended->set_value();
  };
  engine->impl->End({release, [release](const WQXError&) { release(); }, kNoEngine});
  if (nolm::base::on_sdk_thread) return;  // the end itself waits for this thread
  if (end.wait_for(std::chrono::seconds(3)) != std::future_status::ready)
    Log(kError, "[wqx]~WQXEngineEx wait time more than 500ms");
}

// ---- What needs no user ----

WQXError WQXEngineEx::RegisterModule(const std::shared_ptr<WQXModuleInfo>& module) {
  const auto engine = this->engine();
  return engine ? engine->modules.Register(module) : WQXError{0, 10, "engine is null"};
}

std::shared_ptr<WQXSettingServiceEx> WQXEngineEx::GetSettingServiceEx() const {
  const auto engine = this->engine();
  return engine ? engine->settings : nullptr;
}

bool WQXEngineEx::IsStarted() {
  const auto engine = this->engine();
  return engine && engine->impl->IsStarted();
}

void WQXEngineEx::SetListener(const std::shared_ptr<WQXEngineListener>& listener) {
  if (const auto engine = this->engine()) engine->SetListener(listener);
}

void WQXEngineEx::SetForeground(bool foreground) {
  const auto engine = this->engine();
  if (!engine || !engine->impl->IsStarted()) return;
  engine->impl->threads()->RunDelayTask(
      WQXThreadService::BIZ,
      [engine, foreground] {
        Log(kInfo, foreground ? "[wqx]enter foreground." : "[wqx]enter background.");
        engine->modules.Notify(foreground ? "app will enter foreground" : "app did enter background",
                               [foreground](auto& module) {
                                 foreground ? module.OnAppWillEnterForeground()
                                            : module.OnAppDidEnterBackground();
                               });
      },
      0);
  engine->impl->SetForeground(foreground);
}

std::int64_t WQXEngineEx::GetServerTimeClock() {
  const auto engine = this->engine();
  return engine ? engine->impl->GetServerTimeClock() : -1;
}

// ---- Users ----

std::vector<WQXUserId> WQXEngineEx::GetUserIds() {
  std::vector<WQXUserId> ids;
  if (const auto engine = this->engine())
    for (const auto& [id, user] : engine->impl->GetUsers()) ids.push_back(id);
  return ids;
}

std::shared_ptr<WQXManagerEx> WQXEngineEx::GetWQXManagerEx(const WQXUserId& user) const {
  const auto engine = this->engine();
  const auto found = engine ? engine->impl->FindUser(user) : nullptr;
  return found ? std::make_shared<WQXManagerEx>(found) : nullptr;
}

std::shared_ptr<WQXManager> WQXEngineEx::GetWQXManager(const WQXUserId& user) {
  return GetWQXManagerEx(user);
}

void WQXEngineEx::CreateWQXManager(const WQXUserId& user, const BizParams& params,
                                   const std::shared_ptr<WQXManagerCreateListener>& listener) {
  CreateWQXManager(user, params, TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::CreateWQXManager(const WQXUserId& user, const BizParams& params, OnManager on_success,
                                   FailureFunction on_failure) {
  using Clock = std::chrono::steady_clock;
  const auto done = WQXThreadService::Deliver<std::shared_ptr<WQXManager>>(
      GetThreadService(), WQXThreadService::CB, std::move(on_success), std::move(on_failure), kNoEngine);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (!engine->impl->IsStarted()) return Refuse("[wqx]", done, 12, "engine not start.");
  Log(kWarning, "[wqx]begin create immanager, uid=", user.uid);
  const bool noted = !engine->impl->threads()->CalledFromInside();
  engine->impl->MakeUser(user, std::make_shared<HostSide>(user, params, engine),
                         engine->MakeSteps(user, params.contains("only_need_rpc")),
                         {[done, noted, begin = Clock::now()](const std::shared_ptr<WQXManagerImpl>& made) {
                            done.Succeed(std::make_shared<WQXManagerEx>(made));
                            const auto all = noted ? made->services() : nullptr;
                            const auto time = (Clock::now() - begin) / std::chrono::milliseconds(1);
                            if (all && all->usage)
                              all->usage->CommitStat("quorva_engine", "quorva_createmgr_time", {},
                                                     {{"ms", static_cast<double>(time)}});
                          },
                          [done](const WQXError& error) { done.Fail(error); }, kNoEngine});
}

void WQXEngineEx::ReleaseWQXManager(const WQXUserId& user,
                                    const std::shared_ptr<WQXReleaseManagerListener>& listener) {
  ReleaseWQXManager(user, TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::ReleaseWQXManager(const WQXUserId& user, SuccessFunction on_success,
                                    FailureFunction on_failure) {
  const Done done = WQXThreadService::Deliver(GetThreadService(), WQXThreadService::CB, std::move(on_success),
                                              std::move(on_failure), kNoEngine);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (!engine->impl->IsStarted()) return Refuse("[wqx]", done, 12, "engine not start.");
  Log(kWarning, "[wqx]release immanager, uid=", user.uid);
  if (const auto taken = engine->impl->TakeUser(user, done)) taken->End(done);
}

// ---- The engine of the process ----

namespace {

struct Slot {
  std::mutex mutex;
  std::shared_ptr<WQXEngineEx> engine;
  std::vector<std::shared_ptr<WQXEngineEx>> released;  // empty shells: callers may still hold their addresses
};
Slot& TheSlot() {
  static Slot& slot = *new Slot;
  return slot;
}

}  // namespace

std::shared_ptr<WQXEngineEx> HoldWQXEngine() {
  std::lock_guard lock(TheSlot().mutex);
  return TheSlot().engine;
}

void WQXEngine::SetLogHandler(WQXLogLevel level, const std::shared_ptr<WQXLogHandler>& handler) {
  wqx::SetLogHandler(level, handler);
}

void WQXEngine::ResetUserData(const std::string& data_path, const WQXUserId& user, SuccessFunction on_success,
                              FailureFunction on_failure) {
  const Done done(std::move(on_success), std::move(on_failure), {0, 152, "Failed to reset user data"});
  const auto reset = [=] {
    if (data_path.empty()) return Refuse("[wqx]", done, 150, "data_path is empty");
    if (!nolm::base::IsEntryName(user.uid) || !nolm::base::IsEntryName(user.domain))
      return Refuse("[wqx]", done, 150, "user_id is invalid");
    const auto engine = LongLinkUse::Owner();  // which may be the room engine's
    if (engine && engine->FindUser(user)) return Refuse("[wqx]", done, 151, "the user is running");
    if (!XOJUserDataPathManager::ResetUserData(data_path, user))
      return Refuse("[wqx]", done, 152, "Failed to reset user data");
    done.Succeed();
  };
  Log(kInfo, "[wqx]ResetUserData called");
  std::thread thread;
  if (nolm::base::StartThread(&thread, "reset_user_data", reset)) thread.detach();
}

}  // namespace tessmar::wqx

using tessmar::wqx::TheSlot;
using tessmar::wqx::WQXEngineEx;
using zunaloop::Log;

tessmar::wqx::WQXEngine* CreateWQXEngine(const char* version) {
  if (!version || std::string_view(version) != tessmar::wqx::kWQXVersion) {
    Log(zunaloop::kError, "[wqx]wqx version not support:", version ? version : "");
    return nullptr;
  }
  std::unique_lock lock(TheSlot().mutex);
  const bool first = !TheSlot().engine;
  if (first) TheSlot().engine = std::make_shared<WQXEngineEx>();
  WQXEngineEx* const engine = TheSlot().engine.get();
  lock.unlock();
  if (first)
    Log(zunaloop::kInfo, "[wqx]engine created. zuna version:", tessmar::wqx::WQXUtServiceImpl::kSdkVersion,
        " build id:", tessmar::wqx::WQXUtServiceImpl::kBuildId);
  else
    Log(zunaloop::kWarning, "[wqx]engine already exist.");
  return engine;
}

tessmar::wqx::WQXEngine* GetWQXEngine() { return tessmar::wqx::HoldWQXEngine().get(); }

void ReleaseWQXEngine() {
  std::unique_lock lock(TheSlot().mutex);
  const auto engine = std::exchange(TheSlot().engine, nullptr);
  if (engine) TheSlot().released.push_back(engine);
  lock.unlock();
  if (!engine) return;
  engine->Shutdown();
  Log(zunaloop::kInfo, "[wqx]engine deleted");
}

bool RegisterWQXModule(tessmar::wqx::WQXModuleInfo* info) {
  const auto engine = tessmar::wqx::HoldWQXEngine();
  if (!engine) {
    Log(zunaloop::kError, "[wqx]enigne is null, failed to register module");
    return false;
  }
  // The engine keeps the module's handler, not the description.
  return engine->RegisterModule({info, [](tessmar::wqx::WQXModuleInfo*) {}}).code == 0;
}
