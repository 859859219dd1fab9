#include "roomsdk/kqv/kqv_engine_proxy.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/io_context.hpp>
#include <deque>
#include <random>

#include "messaging/loop/log_message.h"
#include "nolm/base/deployment.h"
#include "nolm/base/outcome.h"
#include "nolm/base/waiting.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/endpoint_discovery.h"
#include "roomsdk/kqv/kqv_engine_impl.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/kqv/kqv_manager_proxy.h"
#include "roomsdk/kqv/kqv_thread_service.h"

namespace asio = boost::asio;
using asio::awaitable;
using nolm::base::Event, nolm::base::OneShot, nolm::base::Outcome;
using zunaloop::Log;

namespace tessmar::kqv {
namespace {

using wqx::WQXModuleEventHandler;
using wqx::WQXUserId;

// What a backend gets to see of a module. The engine itself calls the hooks, once whatever the backends do;
// only what a backend asks for its connection goes through.
class WQXModuleInfoProxy final : public wqx::WQXModuleInfo,
                                 public WQXModuleEventHandler,
                                 public std::enable_shared_from_this<WQXModuleInfoProxy> {
 public:
  WQXModuleInfoProxy(std::shared_ptr<wqx::WQXModuleInfo> info, std::shared_ptr<WQXModuleEventHandler> handler)
      : info_(std::move(info)), handler_(std::move(handler)) {}

  std::string GetModuleName() override { return info_->GetModuleName(); }
  std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() override { return shared_from_this(); }

  void OnBeforeEngineStart(const std::string&) override {}
  void OnEngineStarted() override {}
  void OnBeforeManagerCreate(const WQXUserId&) override {}
  void OnInitModuleForUser(const WQXUserId&,
                           const std::shared_ptr<wqx::WQXModuleEventHandlerCallback>& callback,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {
    if (callback) callback->OnSuccess();
  }
  void OnInitModuleForUser(const WQXUserId&, SuccessFunction on_success, FailureFunction,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {
    if (on_success) on_success();
  }
  void OnManagerCreateFinished(const WQXUserId&, const WQXError&) override {}
  void OnReleaseManager(const WQXUserId&) override {}
  void OnAppDidEnterBackground() override {}
  void OnAppWillEnterForeground() override {}
  void OnEngineReleased() override {}
  std::shared_ptr<wqx::WQXAuthHandler> OnGetAuthHandler(const WQXUserId& user) override {
    return handler_ ? handler_->OnGetAuthHandler(user) : nullptr;
  }
  // Modules announce what they want synchronised through the settings.
  std::vector<wqx::WQXSyncProtocolInfo> OnGetSyncProtocolInfo() override { return {}; }

 private:
  const std::shared_ptr<wqx::WQXModuleInfo> info_;
  const std::shared_ptr<WQXModuleEventHandler> handler_;
};

struct Module {
  std::shared_ptr<wqx::WQXModuleInfo> info;
  std::shared_ptr<WQXModuleEventHandler> handler;
  std::shared_ptr<wqx::WQXModuleInfo> for_backends;
};

struct User {
  std::shared_ptr<KQVManagerProxy> manager;
  std::shared_ptr<KQVEngine> backend;  // that the manager is bound to
  bool refused = false;                // by the backend in use; worth another try when somebody leaves
  bool overdue = false;                // an earlier try is still under way there
};

/// One thread, the main one, runs all that the engine does, one thing after the other. Application code runs
/// on the callback thread, and the main one waits for it.
class Proxy final : public KQVEngineProxy, public std::enable_shared_from_this<Proxy> {
 public:
  explicit Proxy(EngineOptions options) : options_(std::move(options)) {}
  void Init() {
    main_ = std::thread([self = shared_from_this()] { self->Run(); });
  }

  // ---- From any thread ----

  void Uninit() override {
    {
      std::lock_guard lock(mutex_);
      running_ = false;
    }
    end_.Notify();
    if (nolm::base::on_sdk_thread)
      main_.detach();
    else
      main_.join();
  }

  KqvEngineType GetEngineType() const override { return running_ ? type_.load() : KqvEngineType::kNone; }

  WQXError RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& info) override {
    if (!info) return {.code = 3, .developerMessage = "Invalid service info"};
    const auto handler = info->GetModuleEventHandler();
    std::lock_guard lock(mutex_);
    if (!running_) return kErrorKQVEngineNotInit;
    for (const Module& module : registered_)
      if (module.info == info) return {};
    registered_.push_back({info, handler, std::make_shared<WQXModuleInfoProxy>(info, handler)});
    return {};
  }

  void OnAppDidEnterBackground() override {
    AskBackend([](KQVEngine& backend) { backend.OnAppDidEnterBackground(); });
    TellModules([](auto& module) { module.OnAppDidEnterBackground(); });
  }
  void OnAppWillEnterForeground() override {
    AskBackend([](KQVEngine& backend) { backend.OnAppWillEnterForeground(); });
    TellModules([](auto& module) { module.OnAppWillEnterForeground(); });
  }

  std::shared_ptr<KQVSettingService> GetSettingService() override { return settings_; }
  bool IsStarted() override { return running_ && started_; }

  using KQVEngine::CreateKQVManager;
  using KQVEngine::ReleaseKQVManager;
  using KQVEngine::Start;

  void Start(SuccessFunction on_success, FailureFunction on_failure) override {
    const VoidOutcome outcome(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(outcome, [this, outcome] { return StartEngine(outcome); });
  }
  void CreateKQVManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) override {
    const ManagerOutcome outcome(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(outcome, [this, uid, outcome] { return CreateManager(uid, outcome); });
  }
  void ReleaseKQVManager(const std::string& uid, SuccessFunction on_success,
                         FailureFunction on_failure) override {
    const VoidOutcome outcome(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(outcome, [this, uid, outcome] { return ReleaseManager(uid, outcome); });
  }

  std::shared_ptr<KQVManager> GetKQVManager(const std::string& uid) override {
    std::lock_guard lock(mutex_);
    const auto found = users_.find(uid);
    return found == users_.end() ? nullptr : found->second.manager;
  }
  void SetListener(const std::shared_ptr<KQVEngineListener>& listener) override {
    auto next = listener;  // then the one before, which dies without the lock
    std::lock_guard lock(mutex_);
    if (running_) listener_.swap(next);
  }
  std::vector<std::string> GetUserIds() override {
    std::vector<std::string> uids;
    AskBackend([&uids](KQVEngine& backend) { uids = backend.GetUserIds(); });
    return uids;
  }
  std::int64_t GetServerTimeClock() override {
    std::int64_t time = -1;
    AskBackend([&time](KQVEngine& backend) { time = backend.GetServerTimeClock(); });
    return time;
  }

 private:
  using VoidOutcome = Outcome<WQXError>;
  using ManagerOutcome = Outcome<WQXError, std::shared_ptr<KQVManager>>;
  using Task = std::function<awaitable<void>()>;
  using Hook = std::function<void(WQXModuleEventHandler& module)>;
  using Ended = awaitable<std::optional<bool>>;

  template <class AnyOutcome>
  void Add(const AnyOutcome& outcome, Task task) {
    {
      std::lock_guard lock(mutex_);
      if (running_) {
        tasks_.push_back(std::move(task));
        return work_.Notify();
      }
    }
    outcome.Fail(kErrorKQVEngineNotInit);
  }

  // Inside the lock, so that the last reference to a backend never goes on the caller's thread: that may be
  // one of the backend's own. What is asked here calls nobody back but the log.
  template <class Ask>
  void AskBackend(Ask ask) {
    std::lock_guard lock(backend_mutex_);
    if (backend_) ask(*backend_);
  }

  void TellModules(const Hook& hook) {
    std::lock_guard lock(mutex_);
    for (const Module& module : modules_)
      if (module.handler) callbacks_->Post([hook, handler = module.handler] { hook(*handler); });
  }

  // ---- The main thread ----

  void Run() {
    // Engines share the cache store: the next one begins when this one has closed it.
    static std::mutex& turn = *new std::mutex;
    const std::lock_guard lock(turn);
    nolm::base::on_sdk_thread = true;

    asio::co_spawn(io_, Live(), LogFailure);
    io_.run();
    std::deque<Task> unfinished;
    {
      std::lock_guard lock(mutex_);
      running_ = false;
      unfinished.swap(tasks_);
    }
    unfinished.push_front(std::exchange(task_, nullptr));
    // They fail there.
    callbacks_->Post([unfinished = std::move(unfinished)]() mutable { unfinished.clear(); });

    io_.restart();
    for (auto& [uid, user] : users_) asio::co_spawn(io_, Retire(user), LogFailure);
    io_.run();
    settings_->SetKQVSettingService(nullptr);
    SetBackend(nullptr);
    TellModules([](auto& module) { module.OnEngineReleased(); });
    callbacks_->End();
    if (started_) cachedb::LocalStore::Uninit();
    for (const auto& [uid, user] : users_) user.manager->Forget();
    // What the application gave may hold this engine.
    settings_->SetAuthTokenCallback(KQVSettingService::AuthTokenFunction());
    std::map<std::string, User> users;
    std::vector<Module> registered, modules;
    std::shared_ptr<KQVEngineListener> listener;
    std::lock_guard last(mutex_);
    users.swap(users_);
    registered.swap(registered_);
    modules.swap(modules_);
    listener.swap(listener_);
  }

  static void LogFailure(std::exception_ptr failure) {
    try {
      if (failure) std::rethrow_exception(failure);
    } catch (const std::exception& error) {
      Log(zunaloop::kError, "[KQVEngineProxy] ended: ", error.what());
    }
  }

  // `||` cancels what still runs when the end is called for.
  awaitable<void> Live() {
    using namespace asio::experimental::awaitable_operators;
    co_await ((Serve() && Discover()) || end_.Wait());
  }

  // A wait that is cancelled ends as if its time were over, and the coroutine goes on until it awaits again:
  // what follows a wait has to hold in either case.
  awaitable<void> Serve() {
    for (;;) {
      bool soon = true;
      try {
        while (NextTask()) co_await task_();
        soon = co_await Tend();
      } catch (const std::exception& error) {  // nothing can be that bad that later calls go unanswered
        if (running_) Log(zunaloop::kError, "[KQVEngineProxy] ", error.what());
      }
      co_await work_.Wait(soon ? Event::Duration(options_.check_interval) : Event::Duration::max());
    }
  }

  bool NextTask() {
    std::lock_guard lock(mutex_);
    task_ = nullptr;
    if (tasks_.empty()) return false;
    task_ = std::move(tasks_.front());
    tasks_.pop_front();
    return true;
  }

  // Runs application code and waits for its end. A plain function, like the two below: it may make a closure
  // within a `co_await`.
  Ended Callback(std::function<void()> call) {
    OneShot<bool> done;
    callbacks_->Post([call = std::move(call), done] {
      call();
      done.Resume(true);
    });
    return done.Wait(Event::Duration::max());
  }
  template <class AnyOutcome, class... Result>
  Ended Succeed(const AnyOutcome& outcome, const Result&... result) {
    return Callback([outcome, result...] { outcome.Succeed(result...); });
  }
  template <class AnyOutcome>
  Ended Fail(const AnyOutcome& outcome, const EngineError& error) {
    return Callback([outcome, error] { outcome.Fail(error); });
  }

  awaitable<void> StartEngine(VoidOutcome outcome) {
    if (started_) {
      co_await Fail(outcome, kErrorKQVEngineAlreadyStarted);
      co_return;
    }
    const Settings settings = settings_->Get();
    if (!cachedb::LocalStore::Init(settings.data_path)) {
      co_await Fail(outcome, kErrorKQVManagerDBInitFail);
      co_return;
    }
    started_ = true;
    key_info_ = {settings.env_type, settings.app_id, settings.device_id, settings.app_version};
    {
      std::lock_guard lock(mutex_);
      modules_ = registered_;
    }
    discover_.Notify();
    TellModules([app_id = settings.app_id](auto& module) { module.OnBeforeEngineStart(app_id); });
    TellModules([](auto& module) { module.OnEngineStarted(); });
    co_await Succeed(outcome);

    std::string cached;
    EndpointList list;
    if (cachedb::LocalStore::GetInstance()->Get(cachedb::defined_key::kDBKeyCacheEndpointList, &cached) &&
        EndpointJsonCheckKeyInfo(cached, key_info_) && ParseEndpointFromJson(cached, &list))
      endpoints_ = list;
  }

  // Runs beside everything else, so that a start needs no network when the last answer is still good.
  awaitable<void> Discover() {
    for (;;) {
      co_await discover_.Wait();
      EndpointKeyInfo info = key_info_;
      const std::string reply = co_await DiscoverEndpoints(std::move(info), options_.discovery_limit);
      EndpointList list;
      std::string entry;
      if (ParseEndpointFromJson(reply, &list) && EndpointJsonSetKeyInfo(reply, key_info_, &entry))
        cachedb::LocalStore::GetInstance()->Set(cachedb::defined_key::kDBKeyCacheEndpointList, entry);
      if (!endpoints_)
        endpoints_ = list;
      else if (!list.meta.empty() && list.meta != endpoints_->meta)
        newer_endpoints_ = list;
      work_.Notify();
      co_await nolm::base::Sleep(options_.login_limit);
    }
  }

  // ---- Users ----

  awaitable<void> CreateManager(std::string uid, ManagerOutcome outcome) {
    if (!started_) {
      co_await Fail(outcome, kErrorKQVEngineNotStart);
      co_return;
    }
    if (uid.empty()) {  // no backend would ever take it
      co_await Fail(outcome, kErrorKQVManagerNormalFail);
      co_return;
    }
    auto manager = GetKQVManager(uid);
    if (!manager) {
      const auto made = std::make_shared<KQVManagerProxy>(uid, callbacks_);
      manager = made;
      {
        std::lock_guard lock(mutex_);
        users_[uid].manager = made;
      }
      const WQXUserId user{uid, key_info_.app_id};
      TellModules([user](auto& module) { module.OnBeforeManagerCreate(user); });
      TellModules([user](auto& module) { module.OnManagerCreateFinished(user, {}); });
      TellModules([user](auto& module) {
        module.OnInitModuleForUser(
            user, [] {}, [](const WQXError&) {}, nullptr);
      });
    }
    co_await Succeed(outcome, manager);
  }

  awaitable<void> ReleaseManager(std::string uid, VoidOutcome outcome) {
    const auto found = users_.find(uid);
    if (found == users_.end()) {
      co_await Fail(outcome, kErrorKQVManagerNotExist);
      co_return;
    }
    co_await Retire(found->second);
    found->second.manager->Forget();
    const WQXUserId user{uid, key_info_.app_id};
    TellModules([user](auto& module) { module.OnReleaseManager(user); });
    co_await Callback([] {});  // the modules may still ask for the manager
    {
      std::unique_lock lock(mutex_);
      const auto released = users_.extract(found);
      lock.unlock();
    }
    for (auto& [other, user] : users_) user.refused = false;
    co_await Succeed(outcome);
  }

  // Takes a user's manager off its backend.
  awaitable<void> Retire(User& user) {
    const auto backend = std::exchange(user.backend, nullptr);
    if (!backend) co_return;
    if (const auto auth = user.manager->Unbind()) {
      OneShot<bool> ended;
      auth->Logout([ended] { ended.Resume(true); }, [ended](const WQXError&) { ended.Resume(false); });
      co_await ended.Wait(options_.release_limit);
    }
    OneShot<bool> released;
    backend->ReleaseKQVManager(
        user.manager->GetUserId(), [released] { released.Resume(true); },
        [released](const WQXError&) { released.Resume(false); });
    co_await released.Wait(options_.release_limit);
  }

  // False: try again.
  awaitable<bool> Bind(User& user) {
    co_await Retire(user);
    OneShot<std::shared_ptr<KQVManager>> made;
    backend_->CreateKQVManager(
        user.manager->GetUserId(), [made](const auto& manager) { made.Resume(manager); },
        [made](const WQXError&) { made.Resume(nullptr); });
    const auto manager = co_await made.Wait(options_.create_limit);
    if (!manager || !*manager) {
      user.overdue |= !manager;
      user.refused = !user.overdue;
      co_return user.refused;
    }
    user.manager->Bind(*manager, type_ == KqvEngineType::kRoom, filter_);
    user.backend = backend_;
    co_return true;
  }

  // ---- The backend ----

  bool Has(KqvEngineType type) const { return options_.backends.contains(type); }

  // Sees to it that there is a backend and that every user's manager is bound to it. True: look again soon.
  awaitable<bool> Tend() {
    if (!endpoints_) co_return false;  // not started, or discovery still asks
    const bool may_fall_back = type_ == KqvEngineType::kRoom && Has(KqvEngineType::kMessaging);
    if (type_ == KqvEngineType::kNone) {
      const bool room =
          Has(KqvEngineType::kRoom) && (!endpoints_->meta.empty() || !Has(KqvEngineType::kMessaging));
      co_await UseBackend(room ? KqvEngineType::kRoom : KqvEngineType::kMessaging);
    } else if (may_fall_back && (!backend_ || filter_->DisableListenerIfNotAuthed(options_.login_limit))) {
      Log(zunaloop::kInfo, "[KQVEngineProxy] backend fallback to wqx");
      co_await UseBackend(KqvEngineType::kMessaging);
    } else if (!backend_ && type_ == KqvEngineType::kRoom) {
      co_await UseBackend(KqvEngineType::kRoom);
    } else if (type_ == KqvEngineType::kRoom && newer_endpoints_ &&
               filter_->DisableListenerIfNotAuthed(options_.login_limit)) {
      Log(zunaloop::kInfo, "[KQVEngineProxy] nobody could log in, trying newer endpoints");
      endpoints_ = std::exchange(newer_endpoints_, std::nullopt);
      co_await UseBackend(KqvEngineType::kRoom);
    }
    if (!backend_) co_return type_ == KqvEngineType::kRoom;  // without the long link there is nothing left
    bool soon = type_ == KqvEngineType::kRoom && !users_.empty() && filter_->Undecided();
    // Nothing to fall back to: the cached addresses may be old, or the device was offline at the start.
    if (soon && !may_fall_back && filter_->Overdue(options_.login_limit)) discover_.Notify();
    for (auto& [uid, user] : users_) {
      if (user.backend == backend_ || user.refused) continue;
      const bool settled = co_await Bind(user);
      soon |= !settled;
    }
    co_return soon;
  }

  awaitable<void> UseBackend(KqvEngineType type) {
    const bool room = type == KqvEngineType::kRoom;
    const bool online = key_info_.env_type == wqx::WQXEnvType::online;
    type_ = type;
    filter_ = std::make_shared<AuthListenerFilter>();
    for (auto& [uid, user] : users_) user.refused = user.overdue = false;
    settings_->SetKQVSettingService(nullptr);  // the address is none for the backend before
    settings_->SetLonglinkServerAddress(PickEndpoint(room));
    const auto backend = options_.backends.at(type)();
    settings_->SetKQVSettingService(backend->GetSettingService());
    std::vector<Module> modules;
    std::shared_ptr<KQVEngineListener> listener;
    {
      std::lock_guard lock(mutex_);
      modules = modules_;
      listener = listener_;
    }
    backend->SetListener(listener);
    for (const Module& module : modules) backend->RegisterModule(module.for_backends);
    Log(zunaloop::kInfo, "[KQVEngineProxy] env=", online ? "online" : "pre_release",
        ", backend=", room ? "corvanta" : "wqx");
    OneShot<bool> started;
    backend->Start([started] { started.Resume(true); },
                   [started](const WQXError&) { started.Resume(false); });
    const std::optional<bool> answer = co_await started.Wait(options_.create_limit);
    SetBackend(answer.value_or(false) ? backend : nullptr);
  }

  void SetBackend(std::shared_ptr<KQVEngine> backend) {
    std::lock_guard lock(backend_mutex_);
    backend_.swap(backend);  // the one before goes without the lock
  }

  std::string PickEndpoint(bool room) const {
    const auto& list = room ? endpoints_->meta : endpoints_->others;
    std::random_device random;
    std::string endpoint;
    if (!list.empty()) endpoint = list[random() % list.size()];
    if (!endpoint.empty()) return endpoint;
    const nolm::base::Deployment deployment = nolm::base::GetDeployment();
    if (room) return nolm::base::Concat(deployment.link_host, ":", deployment.link_port);
    const bool online = key_info_.env_type == wqx::WQXEnvType::online;
    return online ? deployment.longlink_address : deployment.prerelease_longlink_address;
  }

  const EngineOptions options_;
  const std::shared_ptr<KQVSettingServiceImpl> settings_ =
      std::make_shared<KQVSettingServiceImpl>(Settings{.env_type = wqx::WQXEnvType::pre_release});
  std::atomic<bool> running_ = true, started_ = false;
  std::atomic<KqvEngineType> type_ = KqvEngineType::kNone;
  const std::shared_ptr<nolm::base::TaskLoop> callbacks_ =
      std::make_shared<nolm::base::TaskLoop>("kqv.callback");
  std::thread main_;
  Event work_, discover_, end_;

  std::mutex mutex_;  // guards these, and what other threads may see of `users_`
  std::deque<Task> tasks_;
  std::vector<Module> registered_, modules_;  // all, and those that were there at the start
  std::shared_ptr<KQVEngineListener> listener_;

  std::recursive_mutex backend_mutex_;  // guards the pointer, which only the main thread changes
  std::shared_ptr<KQVEngine> backend_;

  // The main thread's:
  std::map<std::string, User> users_;  // changed inside `mutex_`
  Task task_;                          // the one that runs
  EndpointKeyInfo key_info_;
  std::optional<EndpointList> endpoints_;  // once they are known, or known to be none
  std::optional<EndpointList> newer_endpoints_;
  std::shared_ptr<AuthListenerFilter> filter_;
  asio::io_context io_{1};
};

}  // namespace

decltype(EngineOptions::backends) EngineOptions::DefaultBackends() {
  return {{KqvEngineType::kRoom, [] { return std::make_shared<KQVEngineImpl>(); }}};
}

std::shared_ptr<KQVEngineProxy> KQVEngineProxy::Create(EngineOptions options) {
  const auto engine = std::make_shared<Proxy>(std::move(options));
  engine->Init();
  return engine;
}

}  // namespace tessmar::kqv
