#include "roomsdk/kqv/kqv_engine_proxy.h"

#include <algorithm>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/dispatch.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/io_context.hpp>
#include <climits>
#include <deque>
#include <future>
#include <set>

#include "messaging/auth/auth_cache.h"
#include "messaging/backend/wqx_engine_impl.h"
#include "messaging/engine/user_table.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/clock.h"
#include "nolm/base/crypto.h"
#include "nolm/base/deployment.h"
#include "nolm/base/thread.h"
#include "nolm/base/waiting.h"
#include "nolm/ryx/network_service.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/backend_choice.h"
#include "roomsdk/kqv/endpoint_discovery.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/kqv/kqv_manager_proxy.h"
#include "roomsdk/kqv/room_backend.h"

namespace asio = boost::asio;
using asio::awaitable;
using nolm::base::Event, nolm::base::OneShot, nolm::base::Outcome;
using zunaloop::Log;

namespace tessmar::kqv {
namespace {

using namespace asio::experimental::awaitable_operators;
using Clock = nolm::base::TimerClock;
using wqx::Backend, wqx::BackendUser, wqx::WQXUserId;

wqx::Settings Defaults(wqx::WQXEnvType env_type) {
  const auto deployment = nolm::base::GetDeployment();
  wqx::Settings settings;
  settings.media_hosts = {{1, deployment.media_address}};
  settings.file_upload_server_address = deployment.file_upload_address;
  settings.env_type = env_type;
  return settings;
}

/// One thread runs all that the engine does, and the application's code in outcomes and hooks. Nothing on it
/// waits for a backend but coroutines.
class Proxy final : public KQVEngineProxy, public std::enable_shared_from_this<Proxy> {
 public:
  explicit Proxy(EngineOptions options) : options_(std::move(options)) {}
  /// Engines share the cache store: each begins when the one that was made before it has ended. False when
  /// the system refuses a thread or file descriptors.
  bool Init() {
    if (!nolm::base::CanWait(io_)) return false;
    static std::mutex& mutex = *new std::mutex;
    static auto& last = *new std::shared_future<void>;
    std::lock_guard lock(mutex);
    std::promise<void> end;
    ended_ = end.get_future().share();
    running_ = nolm::base::StartThread(
        &thread_, "kqv.engine", [self = shared_from_this(), before = last, end = std::move(end)]() mutable {
          if (before.valid()) before.wait();
          self->Run();
          end.set_value();
        });
    if (running_) last = ended_;
    return running_;
  }

  // ---- From any thread ----

  void Uninit() override {
    Close();
    end_.Notify();
    std::unique_lock lock(mutex_);
    std::thread thread = std::exchange(thread_, {});
    lock.unlock();
    const bool first = thread.joinable();
    if (first) nolm::base::on_sdk_thread ? thread.detach() : thread.join();
    if (!first && !nolm::base::on_sdk_thread) ended_.wait();
  }

  KqvEngineType GetEngineType() const override { return running_ ? type_.load() : KqvEngineType::kNone; }

  WQXError RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& info) override {
    if (!running_) return kErrorKQVEngineNotInit;
    if (info && modules_->Has(*info)) return {};
    return modules_->Register(info);
  }

  void OnAppDidEnterBackground() override { SetForeground(false); }
  void OnAppWillEnterForeground() override { SetForeground(true); }

  std::shared_ptr<KQVSettingService> GetSettingService() override { return settings_; }
  bool IsStarted() override { return running_ && started_; }

  using KQVEngine::CreateKQVManager;
  using KQVEngine::ReleaseKQVManager;
  using KQVEngine::Start;

  void Start(SuccessFunction on_success, FailureFunction on_failure) override {
    const wqx::Done done(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(done, [this, done] { return StartEngine(done); });
  }
  void CreateKQVManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) override {
    const auto hand_out = [this, on_success = std::move(on_success)](const UserPtr& user) {
      user->manager->TakePlace();
      user->refused_until = {};
      Join(user);  // so that it can sign in and call at once
      if (on_success) on_success(user->manager);
    };
    const Made made(hand_out, std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(made, [this, uid, made] { return CreateManager(uid, made); });
  }
  void ReleaseKQVManager(const std::string& uid, SuccessFunction on_success,
                         FailureFunction on_failure) override {
    const wqx::Done done(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
    Add(done, [this, uid, done] { return ReleaseManager(uid, done); });
  }

  std::shared_ptr<KQVManager> GetKQVManager(const std::string& uid) override {
    const auto user = users_.Find({uid});
    return user ? user->manager : nullptr;
  }
  std::vector<std::string> GetUserIds() override {
    std::vector<std::string> uids;
    for (const auto& [id, user] : users_.Ready())
      if (user->manager->has_place()) uids.push_back(id.uid);
    std::reverse(uids.begin(), uids.end());
    return uids;
  }
  void SetListener(const std::shared_ptr<KQVEngineListener>& listener) override {
    auto next = listener;  // then the one before, which dies without the lock
    std::lock_guard lock(mutex_);
    if (running_) listener_.swap(next);
  }
  std::int64_t GetServerTimeClock() override {
    std::unique_lock lock(mutex_);
    const auto backend = clock_;
    lock.unlock();
    return backend ? backend->GetServerTimeClock() : -1;
  }

 private:
  /// A backend that has started. When nobody holds it any more, it ends, beside everything else.
  struct Running {
    Running(Proxy& engine, std::shared_ptr<Backend> backend, KqvEngineType type)
        : engine(engine), backend(std::move(backend)), type(type) {}
    ~Running() {
      asio::co_spawn(engine.io_, End(std::move(backend), engine.options_.create_limit), LogFailure);
    }

    Proxy& engine;
    std::shared_ptr<Backend> backend;
    const KqvEngineType type;
    const std::shared_ptr<AuthListenerFilter> filter = std::make_shared<AuthListenerFilter>();
    wqx::Settings settings;  // that it has
  };

  /// A user, as the engine carries it from backend to backend.
  struct User {
    std::shared_ptr<KQVManagerProxy> manager;
    Event changed;  // the user wants something, or there is another backend
    Event left;
    bool leaves = false, gone = false;         // the begin and the end of its last way
    bool joins = false;                        // it has asked the backend in use to take it
    std::shared_ptr<Running> on;               // the backend that carries it
    Clock::time_point refused_until;           // when the backend in use is asked for the user again
    Clock::time_point rests_until, next_rest;  // after signing out in vain: now, and the next time
  };

  using Users = wqx::UserTable<User>;
  using UserPtr = Users::UserPtr;
  using Made = Users::Made;
  using Task = std::function<awaitable<void>()>;
  using Answer = OneShot<WQXError>;  // code 0: it went well

  template <class AnyOutcome>
  void Add(const AnyOutcome& outcome, Task task) {
    {
      std::lock_guard lock(mutex_);
      if (running_) {
        tasks_.push_back(std::move(task));
        return work_.Notify();
      }
    }
    platform::MainQueue().Post([outcome] { outcome.Fail(kErrorKQVEngineNotInit); });
  }

  void Close() {
    std::lock_guard lock(mutex_);
    running_ = false;
  }

  void SetForeground(bool foreground) {
    foreground_ = foreground;
    if (foreground) BeginTurnsAnew();
    Add(wqx::Done({}, {}, {}), [this, foreground] { return TellForeground(foreground); });
  }

  /// What was in vain until now may not be so any more.
  void BeginTurnsAnew() {
    turns_begin_anew_ = true;
    choose_.Notify();
  }

  static void LogFailure(std::exception_ptr failure) {
    nolm::base::Guarded("the engine", [&failure] {
      if (failure) std::rethrow_exception(failure);
    });
  }

  // ---- The engine's thread ----

  void Run() {
    auto& network = nolm::ryx::NetworkService::GetInstance();
    const auto key = reinterpret_cast<std::uintptr_t>(this);
    network.RegisterListener(key, [weak = weak_from_this()](bool available) {
      const auto self = available ? weak.lock() : nullptr;
      if (self) self->BeginTurnsAnew();
    });
    asio::co_spawn(io_, Live(), LogFailure);
    io_.run();  // until all backends have ended too
    network.RemoveListener(key);

    if (started_) {
      modules_->Notify("engine released", [](auto& module) { module.OnEngineReleased(); });
      cachedb::LocalStore::Uninit();
    }
    for (const auto& [id, user] : users_.ReleaseAll()) user->manager->Forget();
    // What the application gave may hold this engine.
    modules_->Clear();
    settings_->SetAuthTokenCallback(KQVSettingService::AuthTokenFunction());
    std::shared_ptr<KQVEngineListener> listener;
    std::lock_guard last(mutex_);
    listener.swap(listener_);
  }

  // `||` cancels what still runs when the end is called for. A wait that is cancelled ends as if its time
  // were over, and the coroutine goes on until it awaits again: what follows a wait has to hold in either
  // case.
  awaitable<void> Live() {
    co_await ((Serve() && OrEnd(ChooseBackend()) && OrEnd(Discover())) || end_.Wait());
    FailUnfinished();  // before anything waits: a thread of a backend may be waiting for one of these
    const auto users = users_.Ready();
    for (const auto& [id, user] : users) Release(*user);
    for (const auto& [id, user] : users)
      while (!user->gone) co_await user->left.Wait();
    Use(nullptr);
  }

  // A failure is an end too, of which `||` says nothing. An engine that has ended refuses calls, and keeps
  // nobody waiting.
  awaitable<void> OrEnd(awaitable<void> task) {
    try {
      co_await std::move(task);
    } catch (const std::exception& error) {
      if (running_) Log(zunaloop::kError, "[KQVEngineProxy] ended: ", error.what());
      Close();
      end_.Notify();
    }
  }

  void FailUnfinished() {
    Close();
    std::unique_lock lock(mutex_);
    auto unfinished = std::pair(std::exchange(task_, nullptr), std::exchange(tasks_, {}));
    lock.unlock();
    unfinished = {};  // their outcomes die with them
  }

  awaitable<void> Serve() {
    for (;;) {
      try {
        while (NextTask()) co_await task_();
      } catch (const std::exception& error) {  // nothing can be that bad that later calls go unanswered
        if (running_) Log(zunaloop::kError, "[KQVEngineProxy] ", error.what());
      }
      co_await work_.Wait();
    }
  }

  bool NextTask() {
    std::unique_lock lock(mutex_);
    Task done = std::exchange(task_, nullptr);
    const bool more = !tasks_.empty();
    if (more) {
      task_ = std::move(tasks_.front());
      tasks_.pop_front();
    }
    lock.unlock();  // what the last one held dies after it
    return more;
  }

  awaitable<void> StartEngine(wqx::Done done) {
    const wqx::Settings settings = settings_->Get();
    if (started_) {
      done.Fail(kErrorKQVEngineAlreadyStarted);
    } else if (!cachedb::LocalStore::Init(settings.data_path)) {
      Log(zunaloop::kError, "[KQVEngineProxy] DB INIT FAIL, data_path=", settings.data_path);
      done.Fail(kErrorKQVManagerDBInitFail);
    } else {
      started_ = true;
      key_info_ = KeyInfoFor(settings);
      discover_.Notify();
      modules_->Close();
      modules_->Notify("engine before start",
                       [&settings](auto& module) { module.OnBeforeEngineStart(settings.app_id); });
      modules_->Notify("engine started", [](auto& module) { module.OnEngineStarted(); });
      done.Succeed();

      std::string cached;
      EndpointList list;
      if (cachedb::LocalStore::GetInstance()->Get(cachedb::defined_key::kDBKeyCacheEndpointList, &cached) &&
          EndpointJsonCheckKeyInfo(cached, key_info_) && ParseEndpointFromJson(cached, &list))
        SetEndpoints(std::move(list));
    }
    co_return;
  }

  awaitable<void> TellForeground(bool foreground) {
    if (!started_) co_return;
    if (backend_) backend_->backend->SetForeground(foreground);
    if (foreground)
      modules_->Notify("app will enter foreground", [](auto& module) { module.OnAppWillEnterForeground(); });
    else
      modules_->Notify("app did enter background", [](auto& module) { module.OnAppDidEnterBackground(); });
  }

  // ---- Endpoints ----

  static EndpointKeyInfo KeyInfoFor(const wqx::Settings& settings) {
    const auto deployment = nolm::base::GetDeployment(settings.env_type == wqx::WQXEnvType::online);
    return {settings.env_type, settings.app_id, settings.device_id, settings.app_version,
            nolm::base::Concat(deployment.discovery_host, ":", deployment.discovery_port)};
  }

  // Runs beside everything else, so that a start needs no network when the last answer is still good.
  awaitable<void> Discover() {
    for (;;) {
      co_await discover_.Wait();
      if (!discovers_) co_return SetEndpoints({});
      const auto next = Clock::now() + options_.login_limit;
      EndpointKeyInfo info = key_info_;
      const DiscoveryReply reply = co_await DiscoverEndpoints(std::move(info), options_.discovery_limit);
      EndpointList list;
      std::string entry;
      const bool found = ParseEndpointFromJson(reply.body, &list);
      if (!found)
        Complain(
            nolm::base::Concat("no answer of use from the discovery service, host=", key_info_.discovery_host,
                               ", reason: ", reply.problem.empty() ? "it lists no servers" : reply.problem));
      if (found && EndpointJsonSetKeyInfo(reply.body, key_info_, &entry))
        cachedb::LocalStore::GetInstance()->Set(cachedb::defined_key::kDBKeyCacheEndpointList, entry);
      if (found || !endpoints_) SetEndpoints(std::move(list));
      co_await nolm::base::SleepUntil(next);
    }
  }

  void SetEndpoints(EndpointList list) {
    for (auto* const servers : {&list.meta, &list.others}) SortServers(servers, servers_order_);
    endpoints_ = std::move(list);
    choose_.Notify();
  }

  wqx::Settings SettingsFor(KqvEngineType type) const {
    const auto deployment = nolm::base::GetDeployment(key_info_.env_type == wqx::WQXEnvType::online);
    const bool room = type == KqvEngineType::kRoom;
    wqx::Settings settings = settings_->Get();
    if (discovers_) settings.servers = room ? endpoints_->meta : endpoints_->others;
    std::erase(settings.servers, "");
    // Discovery names no scheme, which to the long link means a server without TLS.
    if (discovers_ && !room)
      for (std::string& server : settings.servers) server.insert(0, "tls://");
    if (settings.servers.empty())
      settings.servers = {room ? nolm::base::Concat(deployment.link_host, ":", deployment.link_port)
                               : deployment.longlink_address};
    return settings;
  }

  // ---- The backend ----

  awaitable<void> ChooseBackend() {
    while (!endpoints_) co_await choose_.Wait();
    const bool room = !endpoints_->meta.empty() || !HasServer(KqvEngineType::kMessaging);
    type_ = room ? KqvEngineType::kRoom : KqvEngineType::kMessaging;
    if (!options_.backends.contains(type_)) type_ = TypeAfter(type_);
    for (std::size_t tries = 1; !co_await StartBackend(type_); ++tries) {
      type_ = TypeAfter(type_);
      if (tries % options_.backends.size() == 0) co_await nolm::base::Sleep(options_.login_limit);
    }
    for (;;) {
      UpdateSettings();
      const Turns::Next next = Look();
      if (next.discover) discover_.Notify();
      if (!next.change) {
        co_await choose_.Wait(next.wait);
        continue;
      }
      const KqvEngineType other = TypeAfter(type_);
      bool changed = false;
      if (other != type_ && HasServer(other)) changed = co_await StartBackend(other);
      turns_.End(changed, Clock::now());
    }
  }

  /// The same when there is one backend only.
  KqvEngineType TypeAfter(KqvEngineType type) const {
    const auto next = options_.backends.upper_bound(type);
    return (next == options_.backends.end() ? options_.backends.begin() : next)->first;
  }

  /// Whether discovery or the deployment names one. The names that a deployment has by itself reach nobody.
  bool HasServer(KqvEngineType type) const {
    const std::string host = SplitAddress(SettingsFor(type).servers.front()).first;
    return !host.empty() && !host.ends_with(".halvern.invalid");
  }

  Turns::Next Look() {
    if (turns_begin_anew_.exchange(false)) turns_.BeginAnew(Clock::now());
    if (backend_->filter->TakeAuthedSeen()) {  // who got in may have been thrown back since
      turns_.Look(SignIn::kIn, Clock::now());
      complaints_.clear();
    }
    SignIn furthest = SignIn::kUnwanted;
    for (const auto& [id, user] : users_.Ready()) {
      const bool moves = user->on && user->on != backend_;
      furthest =
          std::max(furthest, std::min(user->manager->sign_in(), moves ? SignIn::kHeldUp : SignIn::kIn));
    }
    const bool out = furthest == SignIn::kHeldUp || furthest == SignIn::kTries;
    if (!out || HasServer(type_)) return turns_.Look(furthest, Clock::now());
    // A road that leads nowhere has no turn: it gives way to one that has a server, or waits for the first.
    turns_.Look(SignIn::kHeldUp, Clock::now());
    const bool gives_way = HasServer(TypeAfter(type_)) && Clock::now() >= next_start_;
    return {.change = gives_way, .discover = true, .wait = options_.login_limit};
  }

  // Whether it is in use now. It starts before the one in use is let go: one that can't start cuts nobody
  // off, and who gets in meanwhile stays.
  awaitable<bool> StartBackend(KqvEngineType type) {
    const bool room = type == KqvEngineType::kRoom;
    if (backend_ && !room) Log(zunaloop::kInfo, "[KQVEngineProxy] backend fallback to wqx");
    const auto next = std::make_shared<Running>(*this, options_.backends.at(type).make(), type);
    next->settings = SettingsFor(type);
    next->backend->Use(next->settings);
    Log(zunaloop::kInfo,
        "[KQVEngineProxy] env=", key_info_.env_type == wqx::WQXEnvType::online ? "online" : "pre_release",
        ", backend=", room ? "corvanta" : "wqx");
    Answer answer;
    next->backend->Start(Into(answer));
    const std::optional<WQXError> error = co_await answer.Wait(options_.create_limit);
    if (!error || error->code != 0) {
      Complain(error ? Describe("a backend doesn't start", *error) : "a backend doesn't answer its start");
      next_start_ = Clock::now() + options_.login_limit;
      co_return false;
    }
    if (backend_ && !backend_->filter->DisableListenerIfNotAuthed()) co_return false;
    Use(next);
    co_return true;
  }

  // Whoever runs the application finds in its log why nobody gets in, once for each cause.
  void Complain(const std::string& cause) {
    if (!running_) return;
    Log(complaints_.insert(cause).second ? zunaloop::kError : zunaloop::kInfo, "[KQVEngineProxy] ", cause);
  }
  static std::string Describe(const char* what, const WQXError& error) {
    return nolm::base::Concat(what, ", code=", error.code, ", reason: ", error.reason,
                              error.developerMessage);
  }

  void Use(std::shared_ptr<Running> next) {
    if (next && !foreground_) next->backend->SetForeground(false);
    if (next) type_ = next->type;
    backend_.swap(next);
    {
      std::lock_guard lock(mutex_);
      clock_ = backend_ ? backend_->backend : nullptr;
    }
    AskAgain();
  }

  void UpdateSettings() {
    if (!backend_) return;
    wqx::Settings settings = SettingsFor(backend_->type);
    if (settings == backend_->settings) return;
    backend_->settings = std::move(settings);
    backend_->backend->Use(backend_->settings);
  }

  static awaitable<void> End(std::shared_ptr<Backend> backend, Event::Duration limit) {
    Answer answer;
    backend->End(Into(answer));
    const auto ended = co_await answer.Wait(limit);
    if (ended) co_return;
    Log(zunaloop::kError, "[KQVEngineProxy] a backend doesn't end");
    // Its destructor may wait for the same as its end.
    const auto last = std::make_shared<std::shared_ptr<Backend>>(std::move(backend));
    wqx::WQXThreadService::RunAside([last] { last->reset(); });
  }

  static wqx::Done Into(const Answer& answer) {
    return {[answer] { answer.Resume({}); }, [answer](const WQXError& error) { answer.Resume(error); },
            kErrorKQVManagerNormalFail};
  }

  // ---- Users ----

  awaitable<void> CreateManager(std::string uid, Made made) {
    if (!started_) {
      made.Fail(kErrorKQVEngineNotStart);
      co_return;
    }
    const WQXUserId user_id{uid, key_info_.app_id};
    const auto user = users_.Create({uid}, made, [&] { return MakeUser(user_id); });
    if (user) {
      modules_->Notify("manager before create", [&](auto& module) { module.OnBeforeManagerCreate(user_id); });
      modules_->Notify("manager created", [&](auto& module) { module.OnManagerCreateFinished(user_id, {}); });
      modules_->InitForUser(user_id, nullptr, [] {});
      for (const auto& listener : modules_->GetAuthListeners(user_id)) user->manager->AddListener(listener);
      asio::co_spawn(io_, Carry(user), LogFailure);
      users_.Finish({uid}, user, {}, made);
    }
    AskAgain();
  }

  UserPtr MakeUser(const WQXUserId& id) {
    const auto user = std::make_shared<User>();
    const SharedByUsers shared{settings_, modules_,
                               [weak = weak_from_this()](const auto& uid, const auto& error) {
                                 if (const auto self = weak.lock()) self->TellDBError(uid, error);
                               }};
    user->manager =
        std::make_shared<KQVManagerProxy>(id, shared, [changed = user->changed] { changed.Notify(); });
    return user;
  }

  void TellDBError(const std::string& uid, const WQXError& error) {
    std::unique_lock lock(mutex_);
    const auto listener = listener_;
    lock.unlock();
    if (listener) nolm::base::Guarded("the engine's listener", [&] { listener->OnDBError(uid, error); });
  }

  awaitable<void> ReleaseManager(std::string uid, wqx::Done done) {
    const auto user = users_.Find({uid});
    if (!user) {
      done.Fail(kErrorKQVManagerNotExist);
      co_return;
    }
    Release(*user);
    while (running_ && !user->gone) co_await user->left.Wait();
    if (!running_) co_return;  // the engine's end does the rest
    const WQXUserId user_id{uid, key_info_.app_id};
    modules_->Notify("release manager", [&](auto& module) { module.OnReleaseManager(user_id); });
    users_.Release({uid}, done);
    user->manager->Forget();
    AskAgain();
    done.Succeed();
  }

  static void Release(User& user) {
    user.leaves = true;
    user.changed.Notify();
  }

  // Some backend may take now whom it has refused.
  void AskAgain() {
    for (const auto& [id, user] : users_.Ready()) {
      user->refused_until = {};
      user->changed.Notify();
    }
  }

  // A user's way from backend to backend. Each has its own, so that nobody waits for what holds up another.
  awaitable<void> Carry(UserPtr user) {
    const std::shared_ptr<void> end(nullptr, [&user](void*) {
      user->gone = true;
      user->left.Notify();
    });
    // Whoever comes back under the same name must not meet the one whom the backend is still making.
    while (!user->leaves || user->on || user->joins) {
      const bool last = user->leaves && !user->on;
      const auto refused = std::max(user->refused_until, user->rests_until) - Clock::now();
      const Event::Duration limit = last                       ? options_.release_limit
                                    : refused > refused.zero() ? refused
                                                               : Event::Duration::max();
      const bool changed = co_await user->changed.Wait(limit);
      if (last && !changed) co_return;
      const auto ended = user->manager->TakeEnded();
      // Each sign-in has a new link, which knows no pauses yet. Who signs out because he doesn't get in, and
      // in again, has to wait here, but for the first time.
      if (ended.in_vain)
        user->rests_until =
            std::exchange(user->next_rest, std::max(user->next_rest, Clock::now()) + options_.sign_in_pause);
      const bool signs_out = !ended.logouts.empty();
      if (signs_out || ended.kicked_out) ForgetTokens(*user);  // first: the application may be about to end
      std::optional<WQXError> error;
      if (user->on && (signs_out || ended.leaves || user->leaves || user->on != backend_))
        error = co_await Leave(*user, signs_out);
      for (const auto& logout : ended.logouts) error && error->code ? logout.Fail(*error) : logout.Succeed();
      Join(user);
      choose_.Notify();  // it may be the first who signs in, or the last who did
    }
  }

  // What came of the sign-out, if it was asked for.
  awaitable<std::optional<WQXError>> Leave(User& user, bool sign_out) {
    const auto carrier = user.manager->Unbind(user.on != backend_);
    std::optional<WQXError> error;
    if (sign_out) {
      Answer signed_out;
      carrier->Logout(Into(signed_out));
      error = co_await signed_out.Wait(options_.release_limit);
    }
    Answer ended;
    carrier->End(Into(ended));
    co_await ended.Wait(options_.release_limit);
    user.on = nullptr;
    co_return error;
  }

  // Does nothing when there is nothing to be done.
  void Join(const UserPtr& user) {
    if (!backend_ || user->on || user->joins || user->leaves || !user->manager->wants_backend() ||
        Clock::now() < std::max(user->refused_until, user->rests_until))
      return;
    UpdateSettings();  // the modules may just have added to them
    user->joins = true;
    const auto made = [this, weak = weak_from_this(), user, on = std::weak_ptr(backend_)](
                          const std::shared_ptr<BackendUser>& carrier, const WQXError& error) {
      const auto self = weak.lock();
      // At once, if the backend answers inside the call. What comes after the engine's end dies in its queue.
      if (self) asio::dispatch(io_, [=, this] { Joined(*user, on.lock(), carrier, error); });
    };
    backend_->backend->MakeUser(
        {user->manager->GetUserId(), key_info_.app_id}, user->manager->Open(backend_->filter),
        {[made](const auto& carrier) { made(carrier, {}); },
         [made](const WQXError& error) { made(nullptr, error); }, kErrorKQVManagerNormalFail});
  }

  void Joined(User& user, std::shared_ptr<Running> on, const std::shared_ptr<BackendUser>& carrier,
              const WQXError& error) {
    user.joins = false;
    if (!carrier && on == backend_) {
      user.refused_until = Clock::now() + options_.login_limit;
      Complain(Describe("the backend refuses a user", error));
    }
    if (carrier && on && !user.gone) {
      if (user.leaves) user.manager->Unbind();  // it doesn't sign in any more
      user.on = std::move(on);
      user.manager->Bind(carrier);
    } else if (carrier) {
      carrier->End({nullptr, nullptr, {}});
    }
    user.changed.Notify();  // there may be another backend by now
  }

  void ForgetTokens(const User& user) {
    for (const auto& [type, kind] : options_.backends)
      if (kind.forget_tokens)
        kind.forget_tokens(settings_->Get(), {user.manager->GetUserId(), key_info_.app_id});
  }

  const EngineOptions options_;
  const bool discovers_ = options_.backends.contains(KqvEngineType::kRoom);  // else the host names the server
  Event work_, choose_, discover_, end_;
  const std::shared_ptr<KQVSettingServiceImpl> settings_ = std::make_shared<KQVSettingServiceImpl>(
      Defaults(discovers_ ? wqx::WQXEnvType::pre_release : wqx::WQXEnvType::online),
      [choose = choose_] { choose.Notify(); });
  const std::shared_ptr<wqx::ModuleRegistry> modules_ = std::make_shared<wqx::ModuleRegistry>("[kqv]");
  std::atomic<bool> running_ = false, started_ = false, foreground_ = true, turns_begin_anew_ = false;
  std::atomic<KqvEngineType> type_ = discovers_ ? KqvEngineType::kNone : KqvEngineType::kMessaging;
  std::shared_future<void> ended_;
  asio::io_context io_{1};
  Users users_{"[kqv]", [](const User& user) { return user.manager->has_place(); }};

  std::mutex mutex_;  // guards these
  std::thread thread_;
  std::deque<Task> tasks_;
  std::shared_ptr<KQVEngineListener> listener_;
  std::shared_ptr<Backend> clock_;  // the one in use, for other threads

  // The engine's thread alone has these:
  Task task_;  // the one that runs
  EndpointKeyInfo key_info_;
  const std::size_t servers_order_ = nolm::base::RandomInt(0, INT_MAX);
  std::optional<EndpointList> endpoints_;  // once they are known, or known to be none
  std::shared_ptr<Running> backend_;       // the one in use
  Turns turns_{options_};
  Clock::time_point next_start_;      // after one that failed; the end of a turn needn't wait for it
  std::set<std::string> complaints_;  // since somebody got in last
};

}  // namespace

decltype(EngineOptions::backends) EngineOptions::DefaultBackends() {
  return {{KqvEngineType::kRoom, {[] { return std::make_shared<RoomBackend>(); }, RoomBackend::ForgetTokens}},
          {KqvEngineType::kMessaging,
           {[] { return std::make_shared<wqx::WQXEngineImpl>(); },
            [](const wqx::Settings& settings, const WQXUserId& user) {
              wqx::AuthCacheAccessor(settings.data_path).RemoveAuthToken(user);
            }}}};
}

std::shared_ptr<KQVEngineProxy> KQVEngineProxy::Create(EngineOptions options) {
  // All who have lost the service together would ask discovery, and take the other road, in the same instant.
  const std::int64_t patience = nolm::base::RandomInt(1000, 1101);
  for (auto* const limit : {&options.login_limit, &options.request_limit, &options.longest_turn})
    *limit = *limit * patience / 1000;
  const auto engine = std::make_shared<Proxy>(std::move(options));
  return engine->Init() ? engine : nullptr;
}

}  // namespace tessmar::kqv
