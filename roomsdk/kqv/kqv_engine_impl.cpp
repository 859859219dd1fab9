/*
 * Runs the room engine: it keeps modules by name and a manager for each user, and passes the
 * application's events on to the modules. Creating and releasing go through one business thread:
 * Create enters the manager and has the modules initialise for the user, then Finish, posted back
 * to that thread, marks it initialised. mutex_ covers the maps and is let go before hooks,
 * outcomes or managers are called, since these may call back in. Managers can be created only
 * after Start.
 */
#include "roomsdk/kqv/kqv_engine_impl.h"

#include <unistd.h>

#include "messaging/loop/log_message.h"
#include "nolm/base/deployment.h"
#include "roomsdk/kqv/kqv_errors.h"

namespace tessmar::kqv {

using wqx::WQXModuleEventHandler;
using wqx::WQXUserId;
using zunaloop::Log;

namespace {

constexpr std::size_t kMostManagers = 10;

Settings Defaults() {
  const auto deployment = nolm::base::GetDeployment();
  return {.media_hosts = {{1, deployment.media_address}},
          .app_locale = "zh_CN",
          .device_locale = "zh_CN",
          .time_zone = "Asia/Shanghai",
          .longlink_server_address = deployment.longlink_address,
          .file_upload_server_address = deployment.file_upload_address};
}

WQXError Refusal(std::int32_t code, const char* message) {
  Log(zunaloop::kError, "[kqv] code=", code, ",reason=", message);
  return {.code = code, .developerMessage = message};
}

}  // namespace

KQVEngineImpl::KQVEngineImpl(const tanvel_client::TanvelLinkParam& link_times)
    : link_times_(link_times), settings_(std::make_shared<KQVSettingServiceImpl>(Defaults())) {
  Log(zunaloop::kInfo, "[kqv]engine impl created.");
}

KQVEngineImpl::~KQVEngineImpl() {
  Log(zunaloop::kInfo, "[kqv]engine impl destroyed.");
  // A Create that begins after this fails with kErrorKQVEngineNotStart before it can add a
  // manager.
  started_ = false;
  Notify("engine released", [](auto& module) { module.OnEngineReleased(); });
  std::unique_lock lock(mutex_);
  // With the map emptied, a Finish still due for one of these finds no entry and fails with code
  // 16.
  const auto managers = std::exchange(managers_, {});
  lock.unlock();
  for (const auto& [uid, entry] : managers) entry.manager->UninitServices();
  // Can't be left to the members' destruction: threads_ is declared before mutex_ and the maps, so
  // those would be gone first.
  threads_->Stop();  // what was posted still needs this engine
}

// ---- Modules ----

WQXError KQVEngineImpl::RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& module) {
  if (!module) {
    Log(zunaloop::kError, "[kqv]Invalid service info");
    return {.code = 3, .developerMessage = "Invalid service info"};
  }
  const std::string name = module->GetModuleName();
  auto handler = module->GetModuleEventHandler();
  std::unique_lock lock(mutex_);
  // The first handler of a name stays. A null one is accepted here, and is logged and passed over
  // when modules are called.
  const bool added = modules_.try_emplace(name, std::move(handler)).second;
  lock.unlock();
  if (added) {
    Log(zunaloop::kInfo, "[kqv]service registered ", name);
    return {};
  }
  Log(zunaloop::kError, "[kqv]Duplicated service registered: ", name);
  return {.code = 3, .developerMessage = "Duplicated service registered"};
}

// Calls the hook on the caller's thread, in the order of the names. It walks a copy of the map: a
// module registered by a hook misses this event, and the copied pointers keep the handlers alive.
void KQVEngineImpl::Notify(const char* event, const std::function<void(WQXModuleEventHandler&)>& hook) {
  Log(zunaloop::kInfo, "[kqv]notify services ", event);
  std::unique_lock lock(mutex_);
  const Modules modules = modules_;
  lock.unlock();  // hooks may call back
  for (const auto& [name, handler] : modules) {
    if (handler)
      hook(*handler);
    else
      Log(zunaloop::kError, "[kqv]service is null for ", name);
  }
}

void KQVEngineImpl::InitExternalModulesForUser(const WQXUserId& user, std::function<void()> done,
                                               const std::shared_ptr<wqx::WQXServiceProvider>& services) {
  Log(zunaloop::kInfo, "[kqv]init modules for user");
  std::unique_lock lock(mutex_);
  const Modules modules = modules_;
  lock.unlock();
  // Every answer that is still due holds this; the last one to let go of it calls `done`.
  struct Due {
    ~Due() { done(); }
    const std::function<void()> done;
    // For the log only. A success prints the number before its own answer: of three modules with
    // one null, two successes log 3 and 2, and the count stays at 1. `done` still runs, since it
    // hangs on the references to Due.
    std::atomic<std::size_t> answers;
  };
  // This local reference holds `done` back until the loop has asked every module, even if some
  // answer inside the call. With no modules, `done` runs as this function returns.
  const std::shared_ptr<Due> due(new Due{std::move(done), modules.size()});
  Log(zunaloop::kInfo, "[kqv]module count ", modules.size());
  for (const auto& [name, handler] : modules) {
    if (!handler) {
      Log(zunaloop::kError, "[kqv]service is null for ", name);
      continue;
    }
    const nolm::base::Outcome<WQXError> answer(
        [due, name = name] { Log(zunaloop::kInfo, "[kqv]init ", name, " succeed ", due->answers--); },
        [due, name = name](const WQXError& error) {
          --due->answers;
          Log(zunaloop::kInfo, "[kqv]init ", name, " code: ", error.code,
              " developer_msg: ", error.developerMessage);
        },
        {.developerMessage = "no answer"});
    Log(zunaloop::kInfo, "[kqv]call init service for ", name);
    handler->OnInitModuleForUser(
        user, [answer] { answer.Succeed(); }, [answer](const WQXError& error) { answer.Fail(error); },
        services);
    Log(zunaloop::kInfo, "[kqv]call init service end for ", name);
  }
}

void KQVEngineImpl::OnAppDidEnterBackground() {
  Notify("enter background", [](auto& module) { module.OnAppDidEnterBackground(); });
}

void KQVEngineImpl::OnAppWillEnterForeground() {
  Notify("enter foreground", [](auto& module) { module.OnAppWillEnterForeground(); });
}

void KQVEngineImpl::Start(SuccessFunction on_success, FailureFunction) {
  // Of several calls at once only the first tells the modules. The others succeed too, possibly
  // while its hooks still run.
  if (started_.exchange(true)) {
    Log(zunaloop::kWarning, "[kqv]engine already start.");
  } else {
    const std::string app_id = settings_->Get().app_id;
    Notify("engine before start", [&app_id](auto& module) { module.OnBeforeEngineStart(app_id); });
    Log(zunaloop::kInfo, "[kqv]corvanta init start. thread_id: ", gettid());
    Log(zunaloop::kInfo, "[kqv]engine started, did:", nolm::base::Digest(settings_->Get().device_id));
    Notify("engine started", [](auto& module) { module.OnEngineStarted(); });
  }
  if (on_success) on_success();
}

// ---- Managers ----

void KQVEngineImpl::CreateKQVManager(const std::string& uid, OnManager on_success,
                                     FailureFunction on_failure) {
  const ManagerOutcome outcome(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
  // UserId is evaluated here, on the calling thread: the request keeps the app_id of this moment,
  // even if the setting changes before the task runs.
  threads_->RunTask(KQVThreadService::kBusiness,
                    [this, user = UserId(uid), outcome] { Create(user, outcome); });
}

void KQVEngineImpl::Create(const WQXUserId& user, const ManagerOutcome& outcome) {
  if (!started_) return void(outcome.Fail(kErrorKQVEngineNotStart));
  if (user.uid.empty()) return void(outcome.Fail(Refusal(14, "uid is empty.")));
  Log(zunaloop::kInfo, "[kqv]begin create manager, uid=", user.uid, " domain=", user.domain);

  std::unique_lock lock(mutex_);
  const std::size_t count = managers_.size();
  const auto found = managers_.find(user.uid);
  const Manager known = found == managers_.end() ? Manager() : found->second;
  lock.unlock();  // only this thread adds and removes managers
  if (known.manager) {
    Log(zunaloop::kWarning, "[kqv]manager already exist, uid=", user.uid);
    // While the modules are still answering for the first create, a second one for the same uid
    // gets code 14; after Finish it gets the existing manager.
    if (known.initialised)
      outcome.Succeed(known.manager);
    else
      outcome.Fail(Refusal(14, "another create is doing."));
    return;
  }
  // Checked after the lookup, so a user who has a manager still gets it at ten. Those being
  // initialised count too.
  if (count >= kMostManagers) return void(outcome.Fail(Refusal(14, "manager count must <= 10.")));

  Notify("manager before create", [&user](auto& module) { module.OnBeforeManagerCreate(user); });
  const auto manager = std::make_shared<KQVManagerImpl>(user, settings_, threads_, link_times_);
  lock.lock();
  // Entered before the modules are asked, with `initialised` false: a second create then sees it,
  // and a release can already take it out.
  managers_[user.uid] = {manager};
  lock.unlock();
  Log(zunaloop::kInfo, "[kqv]manager count=", count + 1, "uid=", user.uid);
  manager->InitServices();
  const std::weak_ptr<KQVThreadService> threads = threads_;  // a module may answer after the engine's end
  // Runs on whichever thread lets go of the last answer, so it touches nothing of the engine
  // itself and only posts Finish.
  const auto finish = [this, threads, manager, user, outcome] {
    if (const auto alive = threads.lock())
      alive->RunTask(KQVThreadService::kBusiness, [=, this] { Finish(manager, user, outcome); });
  };
  InitExternalModulesForUser(user, finish, manager);
}

void KQVEngineImpl::Finish(const std::shared_ptr<KQVManagerImpl>& manager, const WQXUserId& user,
                           const ManagerOutcome& outcome) {
  std::unique_lock lock(mutex_);
  const auto found = managers_.find(user.uid);
  // The uid alone isn't enough: after create, release and create again, a late answer for the
  // first manager finds the second one's entry. Without comparing pointers it would mark that one
  // initialised before its own modules have answered.
  if (found == managers_.end() || found->second.manager != manager) {  // released in the meantime
    lock.unlock();
    return void(outcome.Fail(Refusal(16, "manager not exist.")));
  }
  found->second.initialised = true;
  lock.unlock();
  Log(zunaloop::kInfo, "[kqv]manager create success, uid=", user.uid);
  outcome.Succeed(manager);
  Notify("manager created", [&user](auto& module) { module.OnManagerCreateFinished(user, {}); });
}

void KQVEngineImpl::ReleaseKQVManager(const std::string& uid, SuccessFunction on_success,
                                      FailureFunction on_failure) {
  const nolm::base::Outcome<WQXError> outcome(std::move(on_success), std::move(on_failure),
                                              kErrorKQVEngineShuttingDown);
  threads_->RunTask(KQVThreadService::kBusiness, [this, user = UserId(uid), outcome] {
    std::unique_lock lock(mutex_);
    // The extracted node keeps the manager alive for the steps below. One that is still being
    // initialised can be released as well; its create then fails in Finish.
    const auto entry = managers_.extract(user.uid);
    lock.unlock();
    if (!entry) {
      Log(zunaloop::kWarning, "[kqv]manager not exist.", user.uid);
      return void(outcome.Fail({.code = 16, .developerMessage = "manager not exist."}));
    }
    Notify("release manager", [&user](auto& module) { module.OnReleaseManager(user); });
    entry.mapped().manager->UninitServices();
    Log(zunaloop::kInfo, "[kqv]manager release called. uid=", user.uid);
    outcome.Succeed();
  });
}

std::shared_ptr<KQVManager> KQVEngineImpl::GetKQVManager(const std::string& uid) {
  std::lock_guard lock(mutex_);
  const auto found = managers_.find(uid);
  return found == managers_.end() ? nullptr : found->second.manager;
}

// Leaves out managers that are still being initialised, so it can list fewer than count towards
// kMostManagers.
std::vector<std::string> KQVEngineImpl::GetUserIds() {
  std::lock_guard lock(mutex_);
  std::vector<std::string> uids;
  for (const auto& [uid, entry] : managers_)
    if (entry.initialised) uids.push_back(uid);
  return uids;
}

}  // namespace tessmar::kqv
