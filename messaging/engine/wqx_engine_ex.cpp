/*
 * Holds the one engine of the process and passes the host's calls on to its settings, its module
 * registry and the engine impl. WQXEngineEx is a shell round a shared Engine: its methods copy
 * that pointer first, and report an error or an empty value once Shutdown has taken it away. Start
 * has to succeed before users can be created or released. A new user gets an Engine::Side, which
 * carries his questions to the host, and the module hooks of MakeSteps; the host gets a
 * WQXManagerEx. ReleaseWQXEngine empties the slot before it shuts the engine down.
 */
#include "messaging/engine/wqx_engine_ex.h"

#include <atomic>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "messaging/auth/service_facades.h"
#include "messaging/engine/listener_forms.h"
#include "messaging/engine/module_registry.h"
#include "messaging/engine/wqx_engine_impl.h"
#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_receivers.h"

namespace tessmar::wqx {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

namespace {

// The leading 0 marks an error of this side, as in ConvertToWQXErrorFromNolmError, where the
// server's errors have 1. Code 10 is also what the calls below give when the shell has no engine
// left.
const WQXError kGone = {0, 10, "engine impl is null."};

/// The application's answer to a request for tokens.
class AuthTokenGotCallback final : public WQXAuthTokenGotCallback {
 public:
  using Reply = nolm::base::Outcome<WQXError, WQXAuthToken>;
  explicit AuthTokenGotCallback(Reply reply) : reply_(std::move(reply)) {}
  void OnSuccess(const WQXAuthToken& token) override { reply_.Succeed(token); }
  void OnFailure(std::int32_t code, const std::string& reason) override {
    // The host's text goes into the fourth field, the reason; the developer's message before it
    // stays empty.
    reply_.Fail({0, code, "", reason, "", ""});
  }

 private:
  const Reply reply_;
};

}  // namespace

// ---- All that there is until the release ----

struct WQXEngineEx::Engine : std::enable_shared_from_this<Engine> {
  /// A host's user has his listeners with his services: all that is told here is for the engine.
  class Side final : public UserSide {
   public:
    Side(WQXUserId user, std::weak_ptr<Engine> engine) : user_(std::move(user)), engine_(std::move(engine)) {}

    void GetTokens(WQXAuthTokenExpiredReason reason, AuthTokenGotCallback::Reply reply) override {
      const auto engine = engine_.lock();
      // A dead engine and a host that has set no callback end alike, in error 52, so the request
      // is answered even when nobody can be asked.
      const auto provider = engine ? engine->settings->GetAuthTokenCallback() : nullptr;
      if (provider)
        provider(user_, std::make_shared<AuthTokenGotCallback>(reply), reason);
      else
        reply.Fail({0, 52, "token expired get_token is null"});
    }
    std::map<std::string, std::string> GetRegHeaders() override {
      const auto engine = engine_.lock();
      return engine ? engine->modules.GetRegHeaders(user_) : std::map<std::string, std::string>();
    }
    std::shared_ptr<const SyncReceivers> GetReceivers() override { return receivers; }
    void OnDBError(const WQXError& error) override {
      const auto engine = engine_.lock();
      if (const auto listener = engine ? engine->listener() : nullptr) listener->OnDBError(user_, error);
    }
    void OnConnectionStatusChanged(WQXConnectionStatus) override {}
    void OnGetAuthCodeFailed(std::int32_t, const std::string&) override {}
    void OnLocalLogin() override {}
    void OnKickout(const std::string&) override {}
    void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
    void OnMainServerCookieRefresh(const std::string&) override {}

    // Every WQXManagerEx of this user takes this same object, so handles made at different times
    // share one set of receivers.
    const std::shared_ptr<SyncReceivers> receivers = std::make_shared<SyncReceivers>();

   private:
    const WQXUserId user_;
    // Weak, so that a user's side doesn't keep the engine alive. The methods above lock it for one
    // call and must cope with null.
    const std::weak_ptr<Engine> engine_;
  };

  /// A user as the host and the modules hold him.
  class WQXManagerEx final : public WQXManager, public WQXServiceProvider, private Facade<WQXManagerImpl> {
   public:
    // The cast is unchecked. It holds because CreateWQXManager gives MakeUser an Engine::Side; a
    // user made with another kind of side would be undefined behaviour here. The user must not be
    // null either, as his threads are read at once.
    explicit WQXManagerEx(const std::shared_ptr<WQXManagerImpl>& user)
        : Facade(user, user->threads(), {0, 16, "manager impl is null."}),
          receivers_(std::static_pointer_cast<Side>(user->side())->receivers) {}

    WQXUserId GetUserId() override {
      return Ask(WQXUserId(), [](WQXManagerImpl& user) { return user.id(); });
    }
    // Each call builds a new facade over the same underlying service, so two results can't be
    // compared by pointer. The sync and usage getters below also return null when the user lacks
    // that service.
    std::shared_ptr<WQXAuthService> GetAuthService() override {
      return Find<WQXAuthService>([this](const auto& all) {
        return std::make_shared<WQXAuthServiceEx>(all.auth, threads_, all.usage);
      });
    }
    std::shared_ptr<WQXSyncService> GetSyncService() override {
      return Find<WQXSyncService>([this](const auto& all) {
        return all.sync ? std::make_shared<WQXSyncServiceEx>(all.sync, threads_, receivers_) : nullptr;
      });
    }
    std::shared_ptr<WQXRpcService> GetRpcService() override {
      return Find<WQXRpcService>(
          [this](const auto& all) { return std::make_shared<WQXRpcServiceEx>(all.rpc, threads_); });
    }
    std::shared_ptr<WQXUtService> GetUtService() override {
      return Find<WQXUtService>(
          [](const auto& all) { return all.usage ? std::make_shared<WQXUtServiceEx>(all.usage) : nullptr; });
    }

   private:
    // Runs make on the user's services and returns null while he has none, so callers have to
    // check what the four getters give them.
    template <class Service, class Make>
    std::shared_ptr<Service> Find(Make make) {
      return Ask(std::shared_ptr<Service>(), [&make](WQXManagerImpl& user) -> std::shared_ptr<Service> {
        const auto all = user.services();
        return all ? make(*all) : nullptr;
      });
    }

    const std::shared_ptr<SyncReceivers> receivers_;
  };

  // Returns a copy, so the listener is called without the mutex: it may call SetListener from its
  // own callback, and it stays alive until that callback ends.
  std::shared_ptr<WQXEngineListener> listener() {
    std::lock_guard lock(mutex);
    return host;
  }

  /// The steps of a user who has modules.
  WQXEngineImpl::Steps MakeSteps(const WQXUserId& id) {
    // The hooks own the engine through self, so those that run after Shutdown has emptied the
    // shell still find the registry.
    const auto notify = [self = shared_from_this()](const char* event, auto hook) {
      self->modules.Notify(event, hook);
    };
    WQXEngineImpl::Steps steps;
    // Capturing by value copies the id, although it came in as a reference. The steps run after
    // MakeSteps has returned.
    steps.before = [=] {
      notify("manager before create", [&](auto& module) { module.OnBeforeManagerCreate(id); });
    };
    // The modules' auth listeners are added before InitForUser, so they are in place when a module
    // begins its work for the user. The user's services must exist by now, as they are used
    // unchecked. The registry receives done and with it the duty to report the end.
    steps.init_modules = [self = shared_from_this(), id](const std::shared_ptr<WQXManagerImpl>& user,
                                                         std::function<void()> done) {
      for (const auto& listener : self->modules.GetAuthListeners(id))
        user->services()->auth->AddListener(listener);
      self->modules.InitForUser(id, std::make_shared<WQXManagerEx>(user), std::move(done));
    };
    steps.then = [=](const WQXError& error) {
      notify("manager created", [&](auto& module) { module.OnManagerCreateFinished(id, error); });
    };
    steps.release = [=] { notify("release manager", [&](auto& module) { module.OnReleaseManager(id); }); };
    return steps;
  }

  const std::shared_ptr<WQXSettingServiceEx> settings = std::make_shared<WQXSettingServiceEx>();
  const std::shared_ptr<WQXEngineImpl> impl = std::make_shared<WQXEngineImpl>();
  ModuleRegistry modules{"[wqx]"};

  std::mutex mutex;  // guards the rest
  std::shared_ptr<WQXEngineListener> host;
  // True from the moment one Start passes the checks until its outcome is known; meanwhile other
  // calls only queue up in starts.
  bool starting = false;
  std::vector<Done> starts;  // wait for the one that is under way
};

// ---- Life ----

namespace {

// The first engine gets 1, the next 2, and so on, also when threads create engines at the same
// time. One that CreateWQXEngine throws away uses up a number too.
std::uint64_t NextGeneration() {
  static std::atomic<std::uint64_t> last = 0;
  return ++last;
}

}  // namespace

// Reads engine_ to set threads_, so the class must declare engine_ first: members are initialised
// in the order of their declaration.
WQXEngineEx::WQXEngineEx()
    : generation_(NextGeneration()),
      engine_(std::make_shared<Engine>()),
      threads_(engine_->impl->threads()) {}

// The caller's copy keeps the engine alive to the end of his call, even if Shutdown empties the
// shell in between.
std::shared_ptr<WQXEngineEx::Engine> WQXEngineEx::engine() const {
  std::lock_guard lock(mutex_);
  return engine_;
}

void WQXEngineEx::Start(const std::shared_ptr<WQXEngineStartListener>& listener) {
  Start(TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::Start(SuccessFunction on_success, FailureFunction on_failure) {
  // Made before the checks, so that a refusal takes the same way to the caller as a result. It
  // needs only threads_, which Shutdown leaves in place.
  const Done done = WQXThreadService::Deliver(threads_, std::move(on_success), std::move(on_failure), kGone);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (const WQXError error = engine->settings->CheckSettings(); error.code != 0) {
    done.Fail(error);
    return;
  }
  std::unique_lock lock(engine->mutex);
  // A start under way takes this one along: if B calls while A is starting, B is queued and
  // returns, and A reports to both.
  if (std::exchange(engine->starting, true)) return engine->starts.push_back(done);
  // The hooks below are foreign code and may come back into the engine, for instance to
  // SetListener, which takes this mutex.
  lock.unlock();

  Log(kWarning, "[wqx]engine start");
  // On an engine that already runs, the hooks and the settings are skipped, and the caller gets
  // just the result of StartNow.
  const bool anew = !engine->impl->IsStarted();
  if (anew) {
    const std::string app_id = engine->settings->GetAppID();
    // The order matters: the modules hear of the start first, then their sync protocols join the
    // settings, and only then does Get hand these to the impl. Protocols added after that wouldn't
    // be in what it received.
    engine->modules.Notify("engine before start", [&](auto& module) { module.OnBeforeEngineStart(app_id); });
    engine->modules.Close();
    engine->settings->AddSyncProtocolSetting(engine->modules.GetSyncProtocols());
    engine->impl->Use(engine->settings->Get());
  }
  const WQXError error = engine->impl->StartNow();
  if (anew && error.code == 0)
    engine->modules.Notify("engine started", [](auto& module) { module.OnEngineStarted(); });

  lock.lock();
  // The flag and the queue change under one lock. A call that comes before this is in the list,
  // and one that comes after it begins a start of its own, so none is left waiting.
  engine->starting = false;
  auto starts = std::exchange(engine->starts, {});
  lock.unlock();
  // The call that did the work is answered first, then the others in the order in which they came,
  // all with the same result.
  starts.insert(starts.begin(), done);
  for (const Done& start : starts) error.code == 0 ? start.Succeed() : start.Fail(error);
}

// Works once: the exchange gives the engine to one caller, and later calls return at once. From
// here on new calls see no engine, while those that already hold a copy finish with it.
void WQXEngineEx::Shutdown() {
  std::unique_lock lock(mutex_);
  const auto engine = std::exchange(engine_, nullptr);
  lock.unlock();
  if (!engine) return;
  Log(kInfo, "[wqx]~WQXEngineEx called");
  const auto ended = std::make_shared<std::promise<void>>();
  auto end = ended->get_future();
  // Holds the engine and the promise by shared pointer, so both are still there if this function
  // returns before the impl has ended.
  const auto release = [engine, ended] {
    engine->modules.Notify("engine released", [](auto& module) { module.OnEngineReleased(); });
    engine->modules.Clear();
    Log(kInfo, "[wqx]~WQXEngineEx release_engine_impl");
    ended->set_value();
  };
  // Success and failure both lead to release, so the modules are told and cleared however the impl
  // ends.
  engine->impl->End({release, [release](const WQXError&) { release(); }, kGone});
  if (nolm::base::on_sdk_thread) return;  // which it would wait for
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
  const auto engine = this->engine();
  if (!engine) return;
  std::unique_lock lock(engine->mutex);
  // The old listener moves into a local, so its destructor runs after the unlock and may itself
  // call the engine.
  const auto before = std::exchange(engine->host, listener);
  lock.unlock();  // it dies behind it
}

void WQXEngineEx::SetForeground(bool foreground) {
  const auto engine = this->engine();
  // Before the start a change is dropped, not remembered; the host has to tell it again
  // afterwards.
  if (!engine || !engine->impl->IsStarted()) return;
  // The modules hear of it on the BIZ thread, while the impl is told directly below, so a module
  // can't count on being first.
  threads_->RunDelayTask(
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

std::shared_ptr<WQXManager> WQXEngineEx::GetWQXManager(const WQXUserId& user) {
  const auto engine = this->engine();
  const auto found = engine ? engine->impl->FindUser(user) : nullptr;
  // A new handle for each call, over the same user; null for one the engine doesn't know.
  return found ? std::make_shared<Engine::WQXManagerEx>(found) : nullptr;
}

void WQXEngineEx::CreateWQXManager(const WQXUserId& user, const BizParams& params,
                                   const std::shared_ptr<WQXManagerCreateListener>& listener) {
  CreateWQXManager(user, params, TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::CreateWQXManager(const WQXUserId& user, const BizParams& params, OnManager on_success,
                                   FailureFunction on_failure) {
  using Clock = std::chrono::steady_clock;
  const auto done = WQXThreadService::Deliver<std::shared_ptr<WQXManager>>(threads_, std::move(on_success),
                                                                           std::move(on_failure), kGone);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (!engine->impl->IsStarted()) return Refuse("[wqx]", done, 12, "engine not start.");
  Log(kWarning, "[wqx]begin create immanager, uid=", user.uid);
  // Decides whether the duration is reported below: yes for calls from the callback thread or from
  // a thread that isn't the engine's, no for those from its other threads.
  const bool noted = threads_->CurrentlyOn(WQXThreadService::CB) || !threads_->CurrentlyOnOwnerThreads();
  // Only the presence of the key counts. A value of "false" switches this on as well.
  const bool only_need_rpc = params.contains("only_need_rpc");
  // Empty steps mean that modules hear nothing of such a user, neither when he is made nor when he
  // is released.
  auto steps = only_need_rpc ? WQXEngineImpl::Steps() : engine->MakeSteps(user);
  steps.only_need_rpc = only_need_rpc;
  engine->impl->MakeUser(user, std::make_shared<Engine::Side>(user, engine), std::move(steps),
                         {[done, noted, begin = Clock::now()](const std::shared_ptr<WQXManagerImpl>& made) {
                            done.Succeed(std::make_shared<Engine::WQXManagerEx>(made));
                            const auto all = noted ? made->services() : nullptr;
                            // Whole milliseconds, with the rest cut off: 1.9 ms is reported as 1.
                            // The clock is steady, so setting the device's time doesn't distort
                            // it.
                            const auto time = (Clock::now() - begin) / std::chrono::milliseconds(1);
                            if (all && all->usage)
                              all->usage->CommitStat("quorva_engine", "quorva_createmgr_time", {},
                                                     {{"ms", static_cast<double>(time)}});
                          },
                          [done](const WQXError& error) { done.Fail(error); }, kGone});
}

void WQXEngineEx::ReleaseWQXManager(const WQXUserId& user,
                                    const std::shared_ptr<WQXReleaseManagerListener>& listener) {
  ReleaseWQXManager(user, TellSuccess(listener), TellFailure(listener));
}

void WQXEngineEx::ReleaseWQXManager(const WQXUserId& user, SuccessFunction on_success,
                                    FailureFunction on_failure) {
  const Done done = WQXThreadService::Deliver(threads_, std::move(on_success), std::move(on_failure), kGone);
  const auto engine = this->engine();
  if (!engine) return Refuse("[wqx]", done, 10, "engine is null.");
  if (!engine->impl->IsStarted()) return Refuse("[wqx]", done, 12, "engine not start.");
  Log(kWarning, "[wqx]release immanager, uid=", user.uid);
  // TakeUser gets done as well, because without a user in return nothing more is done here, and
  // the answer is left to it.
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
  static Slot& slot = *new Slot;  // threads may still ask while the process ends
  return slot;
}

}  // namespace

// The pointer keeps the shell, not the engine inside: after a Shutdown elsewhere its calls report
// a missing engine.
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
  // Copies the path and the user, since the thread is detached and outlives the caller's
  // references. The answer comes from that thread, not through the engine's.
  const auto reset = [=] {
    if (data_path.empty()) return Refuse("[wqx]", done, 150, "data_path is empty");
    if (!nolm::base::IsEntryName(user.uid) || !nolm::base::IsEntryName(user.domain))
      return Refuse("[wqx]", done, 150, "user_id is invalid");
    // Without an engine no user can be running, so the data may be reset before CreateWQXEngine or
    // after the release.
    const auto engine = HoldWQXEngine();
    if (engine && engine->GetWQXManager(user)) return Refuse("[wqx]", done, 151, "the user is running");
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

// Returns the engine there is, or makes one; after ReleaseWQXEngine the slot is empty and a new
// one is made. The host gets a bare pointer and owns nothing: the slot holds the shell, and later
// the list of released ones does.
tessmar::wqx::WQXEngine* CreateWQXEngine(const char* version) {
  // The null test has to come first, as a string_view can't be built from null. The version must
  // match exactly.
  if (!version || std::string_view(version) != tessmar::wqx::kWQXVersion) {
    Log(zunaloop::kError, "[wqx]wqx version not support:", nolm::base::Printable(version ? version : ""));
    return nullptr;
  }
  auto made = std::make_shared<WQXEngineEx>();  // outside the lock, as its end is if it is one too many
  std::unique_lock lock(TheSlot().mutex);
  const bool first = !TheSlot().engine;
  if (first) TheSlot().engine = made;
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
  // The shell goes from the slot to the list under one lock, so a bare pointer from
  // CreateWQXEngine stays valid throughout.
  const auto engine = std::exchange(TheSlot().engine, nullptr);
  if (engine) TheSlot().released.push_back(engine);
  lock.unlock();
  if (!engine) return;
  // Outside the lock, because module hooks run in there and may ask for GetWQXEngine, which takes
  // the same mutex. They get null by then.
  engine->Shutdown();
  Log(zunaloop::kInfo, "[wqx]engine deleted");
}

// The deleter does nothing, so info stays the caller's to free. False means that there is no
// engine or that the registry refused the module.
bool RegisterWQXModule(tessmar::wqx::WQXModuleInfo* info) {
  const auto engine = tessmar::wqx::HoldWQXEngine();
  if (!engine) {
    Log(zunaloop::kError, "[wqx]enigne is null, failed to register module");
    return false;
  }
  // The engine keeps the module's handler, not the description.
  return engine->RegisterModule({info, [](tessmar::wqx::WQXModuleInfo*) {}}).code == 0;
}
