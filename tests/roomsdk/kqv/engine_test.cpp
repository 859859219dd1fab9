// The engine as an application uses it, against a room service on loopback.
#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <thread>

#include "messaging/loop/log_message.h"
#include "nolm/base/deployment.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/endpoint_list.h"
#include "roomsdk/kqv/kqv_engine_impl.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"
#include "tests/service/room_service.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;
using wqx::WQXAuthToken;
using wqx::WQXConnectionStatus;
using wqx::WQXUserId;

// Texts in the order in which they came, from any thread.
class Journal {
 public:
  void Add(const std::string& text) {
    std::lock_guard lock(mutex_);
    texts_.push_back(text);
    more_.notify_all();
  }
  std::vector<std::string> Texts() const {
    std::lock_guard lock(mutex_);
    return texts_;
  }
  void Clear() {
    std::lock_guard lock(mutex_);
    texts_.clear();
  }
  std::size_t Count(const std::string& text) const {
    const auto texts = Texts();
    return std::count(texts.begin(), texts.end(), text);
  }
  bool WaitFor(const std::string& text, std::size_t count = 1) {
    std::unique_lock lock(mutex_);
    return more_.wait_for(
        lock, 20s, [&] { return std::count(texts_.begin(), texts_.end(), text) >= std::ptrdiff_t(count); });
  }

 private:
  mutable std::mutex mutex_;
  std::condition_variable more_;
  std::vector<std::string> texts_;
};

std::string Describe(const WQXError& error) {
  return nolm::base::Concat(error.code, " ", error.reason, error.developerMessage);
}

// A module that writes down which hooks it hears.
class TestModule final : public wqx::WQXModuleInfo,
                         public wqx::WQXModuleEventHandler,
                         public std::enable_shared_from_this<TestModule> {
 public:
  TestModule(std::string name, Journal& journal) : name_(std::move(name)), journal_(journal) {}
  std::function<void(const SuccessFunction&)> init = [](const SuccessFunction& done) { done(); };

  std::string GetModuleName() override { return name_; }
  std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() override { return shared_from_this(); }

  void OnBeforeEngineStart(const std::string& app) override { Hear("before start " + app); }
  void OnEngineStarted() override { Hear("started"); }
  void OnBeforeManagerCreate(const WQXUserId& user) override {
    Hear("create " + user.uid + "@" + user.domain);
  }
  void OnInitModuleForUser(const WQXUserId&, const std::shared_ptr<wqx::WQXModuleEventHandlerCallback>&,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {}
  void OnInitModuleForUser(const WQXUserId& user, SuccessFunction on_success, FailureFunction,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {
    Hear("init " + user.uid);
    init(on_success);
  }
  void OnManagerCreateFinished(const WQXUserId& user, const WQXError&) override {
    Hear("created " + user.uid);
  }
  void OnReleaseManager(const WQXUserId& user) override { Hear("release " + user.uid); }
  void OnAppDidEnterBackground() override { Hear("background"); }
  void OnAppWillEnterForeground() override { Hear("foreground"); }
  void OnEngineReleased() override { Hear("released"); }
  std::shared_ptr<wqx::WQXAuthHandler> OnGetAuthHandler(const WQXUserId&) override { return nullptr; }
  std::vector<wqx::WQXSyncProtocolInfo> OnGetSyncProtocolInfo() override { return {}; }

 private:
  void Hear(const std::string& what) { journal_.Add(name_ + " " + what); }
  const std::string name_;
  Journal& journal_;
};

class AuthJournal final : public wqx::WQXAuthListener {
 public:
  explicit AuthJournal(Journal& journal) : journal_(journal) {}
  // Asks back in every event, as applications do.
  std::function<void()> in_every_event = [] {};

  void OnConnectionStatusChanged(WQXConnectionStatus status) override {
    in_every_event();
    journal_.Add(nolm::base::Concat("status ", status));
  }
  void OnGetAuthCodeFailed(std::int32_t, const std::string&) override {}
  void OnLocalLogin() override { journal_.Add("login"); }
  void OnKickout(const std::string& reason) override { journal_.Add("kickout " + reason); }
  void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
  void OnMainServerCookieRefresh(const std::string&) override {}

 private:
  Journal& journal_;
};

class DataHandler final : public wqx::WQXSyncPlusPackageDataHandler {
 public:
  explicit DataHandler(Journal& journal) : journal_(journal) {}
  std::vector<std::int32_t> OnSupportTypes() override { return {}; }
  std::string OnGetTag() override { return "test"; }
  void OnReceived(const std::vector<wqx::WQXSyncData>& items, const wqx::WQXSyncDataExtend&,
                  const std::shared_ptr<wqx::WQXSyncPlusAck>&) override {
    for (const auto& item : items) journal_.Add("push " + item.data);
  }

 private:
  Journal& journal_;
};

// The second backend, as far as the engine sees it.
class FakeBackend final : public KQVEngine, public std::enable_shared_from_this<FakeBackend> {
 public:
  explicit FakeBackend(Journal& journal) : journal_(journal) {}
  bool answers = true;

  using KQVEngine::CreateKQVManager;
  using KQVEngine::ReleaseKQVManager;
  using KQVEngine::Start;
  WQXError RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& module) override {
    journal_.Add("fake: module " + module->GetModuleName());
    return {};
  }
  void OnAppDidEnterBackground() override {}
  void OnAppWillEnterForeground() override {}
  std::shared_ptr<KQVSettingService> GetSettingService() override { return settings_; }
  bool IsStarted() override { return true; }
  void Start(SuccessFunction on_success, FailureFunction) override {
    const Settings settings = settings_->Get();
    journal_.Add("fake: start " + settings.app_id + " " + settings.longlink_server_address);
    on_success();
    on_success();
  }
  void SetListener(const std::shared_ptr<KQVEngineListener>&) override {}
  std::vector<std::string> GetUserIds() override { return {}; }
  void CreateKQVManager(const std::string& uid, OnManager on_success, FailureFunction) override {
    on_success(std::make_shared<Manager>(uid, journal_));
    on_success(nullptr);
  }
  std::shared_ptr<KQVManager> GetKQVManager(const std::string&) override { return nullptr; }
  void ReleaseKQVManager(const std::string& uid, SuccessFunction on_success, FailureFunction) override {
    journal_.Add("fake: release " + uid);
    if (answers) return on_success();
    unanswered_ = std::move(on_success);
  }
  std::int64_t GetServerTimeClock() override { return 7; }

 private:
  class Manager final : public KQVManager,
                        public wqx::WQXAuthService,
                        public wqx::WQXSyncService,
                        public std::enable_shared_from_this<Manager> {
   public:
    Manager(std::string uid, Journal& journal) : uid_(std::move(uid)), journal_(journal) {}
    std::string GetUserId() override { return uid_; }
    std::shared_ptr<wqx::WQXAuthService> GetAuthService() override { return shared_from_this(); }
    std::shared_ptr<wqx::WQXSyncService> GetSyncService() override { return shared_from_this(); }
    std::shared_ptr<wqx::WQXRpcService> GetRpcService() override { return nullptr; }
    std::shared_ptr<wqx::WQXUtService> GetUtService() override { return nullptr; }

    bool IsNetworkAvailable() override { return true; }
    std::int32_t GetNetType() override { return 2; }
    WQXConnectionStatus GetConnectionStatus() override { return WQXConnectionStatus::CsAuthed; }
    bool IsLocalLogin() override { return true; }
    void Login() override { Hear("login"); }
    void Logout(const std::shared_ptr<wqx::WQXLogoutListener>&) override {}
    void Logout(SuccessFunction on_success, FailureFunction) override {
      Hear("logout");
      on_success();
    }
    void Kickout(std::int32_t, const std::string&, const std::shared_ptr<wqx::WQXKickoutListener>&) override {
    }
    void Kickout(std::int32_t, const std::string&, SuccessFunction on_success, FailureFunction) override {
      on_success();
    }
    bool AddListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) override {
      Hear("listener");
      listener->OnKickout("from the fake");
      return true;
    }
    bool RemoveListener(const std::shared_ptr<wqx::WQXAuthListener>&) override { return true; }
    void RemoveAllListeners() override { Hear("no listeners"); }

    bool AddSyncTopicEventListener(const std::string& topic,
                                   const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>&) override {
      return Hear("topic " + topic);
    }
    bool RemoveSyncTopicEventListener(const std::string& topic,
                                      const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>&) override {
      return Hear("no topic " + topic);
    }
    bool AddSyncBizEventListener(std::int32_t,
                                 const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>&) override {
      return true;
    }
    bool RemoveSyncBizEventListener(std::int32_t,
                                    const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>&) override {
      return true;
    }
    bool AddSyncDataHandler(std::int32_t type,
                            const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>&) override {
      return Hear("handler " + std::to_string(type));
    }
    bool RemoveSyncDataHandler(std::int32_t type,
                               const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>&) override {
      return Hear("no handler " + std::to_string(type));
    }

   private:
    bool Hear(const std::string& what) {
      journal_.Add("fake: " + what);
      return true;
    }
    const std::string uid_;
    Journal& journal_;
  };

  Journal& journal_;
  const std::shared_ptr<KQVSettingServiceImpl> settings_ =
      std::make_shared<KQVSettingServiceImpl>(Settings());
  SuccessFunction unanswered_;
};

class TopicListener final : public wqx::WQXSyncPlusTopicEventListener {
 public:
  void OnStartSyncServer() override {}
  void OnEndSyncServer(bool) override {}
};

struct Call final : KQVRequestContext {
  explicit Call(std::function<void(const std::string&)> tell) : tell(std::move(tell)) {}
  void OnSuccess(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>& response) override {
    tell(response->body);
  }
  void OnFailure(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>& response) override {
    const KQVErrorResult& error = response->error;
    tell(nolm::base::Concat(error.status, " ", error.code, " ", error.reason, " ", error.local));
  }
  void OnShutdownFailure() override { tell("shutdown"); }
  const std::function<void(const std::string&)> tell;
};

class Engine : public testing::Test {
 protected:
  Engine() {
    nolm::base::Deployment deployment;
    deployment.discovery_host = deployment.link_host = service_.host();
    deployment.discovery_port = deployment.link_port = service_.port();
    deployment.roots = {service_.ca()};
    nolm::base::SetDeployment(deployment);
    std::string folder = (std::filesystem::temp_directory_path() / "kqv.XXXXXX").string();
    data_path_ = mkdtemp(folder.data());
  }
  ~Engine() override {
    KQVEngine::ReleaseKQVEngine();
    std::filesystem::remove_all(data_path_);
  }

  // An engine with its settings, not started yet.
  std::shared_ptr<KQVEngine> Create(EngineOptions options = {}) {
    auto engine = CreateKQVEngine(KqvEngineType::kRoom, std::move(options));
    const auto settings = engine->GetSettingService();
    settings->SetAppID("app");
    settings->SetAppVersion("1.2");
    settings->SetDeviceId("device");
    settings->SetDataPath(data_path_);
    settings->SetEnvType(wqx::WQXEnvType::online);
    settings->SetAuthTokenCallback(
        [this](const std::string& uid, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& answer, int) {
          journal_.Add("token for " + uid);
          if (!token_.empty()) answer->OnSuccess({token_, "refresh"});
        });
    return engine;
  }

  SuccessFunction Tell(const std::string& text) {
    return [this, text] { journal_.Add(text); };
  }
  FailureFunction TellFailure(const std::string& text) {
    return [this, text](const WQXError& error) { journal_.Add(text + " " + Describe(error)); };
  }

  std::shared_ptr<KQVManagerEx> Manager(KQVEngine& engine, const std::string& uid) {
    engine.CreateKQVManager(
        uid, [this, uid](const auto&) { journal_.Add(uid + " made"); }, TellFailure(uid));
    EXPECT_TRUE(journal_.WaitFor(uid + " made"));
    return std::dynamic_pointer_cast<KQVManagerEx>(engine.GetKQVManager(uid));
  }

  // Its outcome comes into the journal: the answer's body, or the error.
  void Ask(KQVManagerEx& manager, const std::string& url) {
    manager.AsyncRequest(std::make_shared<KQVRequest>(url),
                         std::make_shared<Call>([this](const std::string& text) { journal_.Add(text); }));
  }

  std::shared_ptr<KQVEngine> Started(EngineOptions options = {}) {
    auto engine = Create(std::move(options));
    engine->Start(Tell("start"), TellFailure("start"));
    EXPECT_TRUE(journal_.WaitFor("start"));
    return engine;
  }
  std::shared_ptr<KQVManagerEx> LoggedIn(KQVEngine& engine, const std::string& uid) {
    const auto manager = Manager(engine, uid);
    manager->GetAuthService()->AddListener(std::make_shared<AuthJournal>(journal_));
    manager->GetAuthService()->Login();
    EXPECT_TRUE(journal_.WaitFor("login"));
    return manager;
  }

  room_service::RoomService service_;
  std::string data_path_;
  std::string token_ = "access";
  SuccessFunction later_;
  Journal journal_;
};

template <class Condition>
bool Until(Condition condition) {
  for (int i = 0; i < 2000; ++i, std::this_thread::sleep_for(10ms))
    if (condition())
      return true;  // it needn't stay so: ending threads make the system's list of them flicker
  return false;
}

TEST_F(Engine, StartsOnceAndTellsItsModulesInTheirOrder) {
  const auto engine = Create();
  for (const char* name : {"b", "a"}) {
    const auto module = std::make_shared<TestModule>(name, journal_);
    EXPECT_EQ(engine->RegisterModule(module).code, 0);
    EXPECT_EQ(engine->RegisterModule(module).code, 0);  // stays one
  }
  engine->CreateKQVManager("ann", nullptr, TellFailure("ann"));
  engine->GetSettingService()->SetDataPath(data_path_ + "/missing");
  engine->Start(nullptr, TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start -200001 [KQVEngine] DB INIT FAIL"));
  EXPECT_FALSE(engine->IsStarted());
  engine->GetSettingService()->SetDataPath(data_path_);
  engine->Start(Tell("start"), nullptr);
  engine->Start(nullptr, TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start -100004 [KQVEngine] ENGINE ALREADY STARTED"));
  EXPECT_TRUE(engine->IsStarted());
  engine->OnAppDidEnterBackground();
  ASSERT_TRUE(journal_.WaitFor("a background"));
  KQVEngine::ReleaseKQVEngine();
  EXPECT_EQ(journal_.Texts(),
            std::vector<std::string>({"ann -100005 [KQVEngine] ENGINE NOT STARTED",
                                      "start -200001 [KQVEngine] DB INIT FAIL", "b before start app",
                                      "a before start app", "b started", "a started", "start",
                                      "start -100004 [KQVEngine] ENGINE ALREADY STARTED", "b background",
                                      "a background", "b released", "a released"}));
}

TEST_F(Engine, CarriesAUserFromLoginToRelease) {
  const auto engine = Create();
  engine->RegisterModule(std::make_shared<TestModule>("m", journal_));
  engine->Start(Tell("start"), TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start"));
  EXPECT_FALSE(engine->GetKQVManager("ann"));
  const auto manager = Manager(*engine, "ann");
  EXPECT_EQ(Manager(*engine, "ann"), manager);
  EXPECT_EQ(journal_.Count("m init ann"), 1u);

  manager->GetSyncService()->AddSyncDataHandler(1, std::make_shared<DataHandler>(journal_));
  const auto auth = manager->GetAuthService();
  auth->Logout(nullptr, TellFailure("logout"));
  EXPECT_EQ(journal_.Count("logout -100001 [KQVEngine] NOT LOGIN"), 1u);
  const auto listener = std::make_shared<AuthJournal>(journal_);
  listener->in_every_event = [auth] { auth->IsLocalLogin(); };
  auth->AddListener(listener);
  auth->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kRoom);
  EXPECT_TRUE(auth->IsLocalLogin());
  EXPECT_EQ(engine->GetUserIds(), std::vector<std::string>{"ann"});

  service_.Push("ann", "hello");
  EXPECT_TRUE(journal_.WaitFor("push hello"));
  service_.SetAnswer("/r/A/b", {.body = "{\"x\":1}"}, 1);
  Ask(*manager, "/r/A/b");
  EXPECT_TRUE(journal_.WaitFor("{\"x\":1}"));
  service_.SetAnswer("/r/A/b", {.status = 401, .code = "1234", .message = "no"});
  Ask(*manager, "/r/A/b");
  EXPECT_TRUE(journal_.WaitFor("401 1234 no 0"));
  service_.Disturb("/r/A/b", room_service::Reply::kLose);
  Ask(*manager, "/r/A/b");
  service_.WaitFor("/r/A/b", 3);

  engine->ReleaseKQVManager("bob", nullptr, TellFailure("bob"));
  EXPECT_TRUE(journal_.WaitFor("bob -100007 [KQVEngine] KQVManager NOT CREATE"));
  const std::size_t before = journal_.Texts().size();
  engine->ReleaseKQVManager("ann", Tell("gone"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("gone"));
  const auto texts = journal_.Texts();
  ASSERT_EQ(texts.size(), before + 3) << "the lost request, the module, the caller";
  EXPECT_EQ(texts[before], "-3 100013 Request Abort (Logout) 0");
  EXPECT_EQ(texts[before + 1], "m release ann");
  EXPECT_FALSE(engine->GetKQVManager("ann"));
  Ask(*manager, "/r/A/b");
  EXPECT_EQ(journal_.Texts().back(), "shutdown");
}

TEST_F(Engine, KeepsTokensUntilTheUserLeaves) {
  const auto tokens = [] {
    std::string text;
    const auto store = cachedb::LocalStore::GetInstance();
    return store && store->Get("cache.auth_token_info_ann", &text) ? text : "";
  };
  LoggedIn(*Started(), "ann");
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  KQVEngine::ReleaseKQVEngine();
  journal_.Clear();

  token_.clear();
  const auto engine = Started();
  const auto manager = LoggedIn(*engine, "ann");  // with the cached one
  manager->GetAuthService()->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  EXPECT_EQ(tokens(), "");

  token_ = "new";
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("login", 2));
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  service_.KickOut("ann", "bye");
  ASSERT_TRUE(journal_.WaitFor("kickout bye"));
  EXPECT_EQ(tokens(), "");

  manager->GetAuthService()->Logout(nullptr, nullptr);
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("login", 3));
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  KQVEngine::ReleaseKQVEngine();
  journal_.Clear();
  service_.Present(room_service::Certificate::kSilence);
  const auto offline = Create();
  offline->GetSettingService()->SetAppVersion("no endpoints are known for this one");
  offline->Start(Tell("start"), nullptr);
  const auto auth = Manager(*offline, "ann")->GetAuthService();
  EXPECT_NE(tokens(), "");
  auth->Login();
  auth->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  EXPECT_EQ(tokens(), "");
}

TEST_F(Engine, UsesACachedEndpointListOnlyForWhatItWasMadeFor) {
  const auto cached = [] {
    std::string text;
    cachedb::LocalStore::GetInstance()->Get(cachedb::defined_key::kDBKeyCacheEndpointList, &text);
    return text;
  };
  // Three times a failure, but with a usable list.
  service_.SetDiscoveryAnswer({.body = R"({"success":true,"result":[{"type":"meta","endpoint":"tls://)" +
                                       service_.host() + ":" + std::to_string(service_.port()) +
                                       R"("}],"ttl":5})",
                               .status = 500});
  Started();
  ASSERT_TRUE(Until([] { return KQVEngine::GetEngineType() == KqvEngineType::kRoom; }));
  const std::string entry = cached();
  EXPECT_NE(entry.find("\"ttl\": \"5\""), entry.npos) << entry;
  EXPECT_EQ(service_.Received("/cluster/getEndpoint").size(), 3u);
  KQVEngine::ReleaseKQVEngine();

  service_.Present(room_service::Certificate::kSilence);
  Started();
  EXPECT_TRUE(Until([] { return KQVEngine::GetEngineType() == KqvEngineType::kRoom; }));
  KQVEngine::ReleaseKQVEngine();

  const auto engine = Create();
  engine->GetSettingService()->SetAppVersion("1.3");
  engine->Start(Tell("other start"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("other start"));
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kNone);
}

TEST_F(Engine, LeavesACachedEndpointThatLeadsNowhere) {
  EngineOptions options;
  options.login_limit = 300ms;
  options.check_interval = 20ms;
  const auto answer = [](const std::string& endpoint) {
    return room_service::Answer{R"({"success":true,"result":[{"type":"meta","endpoint":")" + endpoint +
                                R"("}],"ttl":5})"};
  };
  service_.SetDiscoveryAnswer(answer("127.0.0.1:1"));
  const auto engine = Started(options);
  const auto manager = Manager(*engine, "ann");
  manager->GetAuthService()->AddListener(std::make_shared<AuthJournal>(journal_));
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("status 1"));  // connecting
  service_.SetDiscoveryAnswer(answer(nolm::base::Concat(service_.host(), ":", service_.port())));
  EXPECT_TRUE(journal_.WaitFor("login"));
}

TEST_F(Engine, FallsBackWithEverythingThatItWasGiven) {
  EngineOptions options;
  options.login_limit = 300ms;
  options.check_interval = 20ms;
  options.backends[KqvEngineType::kMessaging] = [this] { return std::make_shared<FakeBackend>(journal_); };
  service_.RefuseRegistrations(401, 1000);
  zunaloop::SetLogSettings({.handler = [this](int, const std::string& line) {
    if (line.ends_with(" [KQVEngineProxy] backend fallback to wqx\n")) journal_.Add("fake is next");
  }});
  const auto engine = Create(options);
  engine->RegisterModule(std::make_shared<TestModule>("m", journal_));
  engine->Start(Tell("start"), nullptr);
  const auto manager = Manager(*engine, "ann");
  const auto auth = manager->GetAuthService();
  const auto sync = manager->GetSyncService();
  const auto listener = std::make_shared<AuthJournal>(journal_);
  listener->in_every_event = [auth] { auth->IsLocalLogin(); };
  auth->AddListener(listener);
  const auto removed = std::make_shared<TopicListener>();
  sync->AddSyncTopicEventListener("x", removed);
  sync->AddSyncTopicEventListener("y", removed);
  sync->RemoveSyncTopicEventListener("x", removed);
  sync->AddSyncDataHandler(5, std::make_shared<DataHandler>(journal_));
  auth->Login();
  ASSERT_TRUE(journal_.WaitFor("fake: login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kMessaging);
  EXPECT_EQ(engine->GetServerTimeClock(), 7);
  EXPECT_EQ(journal_.Count("m init ann"), 1u);
  Ask(*manager, "/r/A/b");
  EXPECT_EQ(journal_.Texts().back(), "shutdown");

  auto texts = journal_.Texts();
  std::erase_if(texts, [](const std::string& text) {
    return !text.starts_with("fake") && text != "kickout from the fake";
  });
  const std::string address = nolm::base::GetDeployment().longlink_address;
  EXPECT_EQ(texts, std::vector<std::string>({"fake is next", "fake: module m", "fake: start app " + address,
                                             "fake: listener", "kickout from the fake", "fake: topic y",
                                             "fake: handler 5", "fake: login"}));
  // Nothing of the old backend comes after its end.
  texts = journal_.Texts();
  const auto start = std::find(texts.begin(), texts.end(), "fake: start app " + address);
  EXPECT_TRUE(std::none_of(start, texts.end(), [](const auto& text) { return text.starts_with("status"); }));

  journal_.Clear();
  engine->ReleaseKQVManager("ann", Tell("gone"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("gone"));
  EXPECT_EQ(journal_.Texts(),
            std::vector<std::string>({"fake: no listeners", "fake: no topic y", "fake: no handler 5",
                                      "fake: logout", "fake: release ann", "m release ann", "gone"}));
}

TEST_F(Engine, EndsThoughABackendDoesNotAnswer) {
  EngineOptions options;
  options.release_limit = 100ms;
  options.backends = {{KqvEngineType::kRoom, [this] {
                         const auto backend = std::make_shared<FakeBackend>(journal_);
                         backend->answers = false;
                         return backend;
                       }}};
  const auto engine = Started(options);
  const auto manager = Manager(*engine, "ann");
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("fake: login"));
  KQVEngine::ReleaseKQVEngine();

  engine->Start(nullptr, TellFailure("late"));
  EXPECT_EQ(journal_.Texts().back(), "late -100002 [KQVEngine] NOT INIT");
  EXPECT_FALSE(engine->IsStarted());
  EXPECT_FALSE(engine->GetKQVManager("ann"));
  EXPECT_EQ(KQVEngine::GetKQVEngine(), nullptr);
  EXPECT_EQ(KQVEngine::CreateKQVEngine(KqvEngineType::kMessaging), nullptr);
  manager->GetAuthService()->Logout(nullptr, TellFailure("out"));
  EXPECT_EQ(journal_.Texts().back(), "out -100003 [KQVEngine] SHUTTING DOWN");
}

TEST_F(Engine, LetsGoOfWhatItWasGiven) {
  struct Listener final : KQVEngineListener {
    void OnDBError(const std::string&, const WQXError&) override {}
    std::shared_ptr<KQVEngine> engine;
  };
  const auto engine = Create();
  const auto module = std::make_shared<TestModule>("m", journal_);
  module->init = [engine](const SuccessFunction&) {};
  engine->RegisterModule(module);
  const auto listener = std::make_shared<Listener>();
  listener->engine = engine;
  engine->SetListener(listener);
  engine->GetSettingService()->SetAuthTokenCallback(
      [engine](const std::string&, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>&, int) {});
  engine->Start(Tell("start"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("start"));
  KQVEngine::ReleaseKQVEngine();
  EXPECT_EQ(module.use_count(), 1);
  EXPECT_EQ(listener.use_count(), 1);
  EXPECT_EQ(engine.use_count(), 3) << "here, in the module and in the listener";
}

TEST_F(Engine, BindsTheEleventhUserWhenAnotherLeaves) {
  const auto engine = Started();
  for (int i = 0; i < 11; ++i) Manager(*engine, "u" + std::to_string(i));
  ASSERT_TRUE(Until([&] { return engine->GetUserIds().size() == 10; }));
  const auto last = std::dynamic_pointer_cast<KQVManagerEx>(engine->GetKQVManager("u10"));
  engine->ReleaseKQVManager("u3", nullptr, nullptr);
  LoggedIn(*engine, "u10");
}

class LogJournal final : public KQVLogHandler {
 public:
  explicit LogJournal(std::function<void(const std::string&)> take) : take_(std::move(take)) {}
  void OnLog(KQVLogLevel level, const std::string& line) override {
    if (level == KQVLogLevel::error) take_(line.substr(line.rfind(' ') + 1));
  }

 private:
  const std::function<void(const std::string&)> take_;
};

TEST_F(Engine, HandsLinesToTheLogHandlerOneByOne) {
  const auto log = [](const char* text) { zunaloop::Log(zunaloop::kError, "a ", text); };
  KQVEngine::SetLogHandler(KQVLogLevel::warning, std::make_shared<LogJournal>([&](const std::string& line) {
                             std::this_thread::sleep_for(1ms);
                             journal_.Add(line);
                             if (line == "2\n") throw std::runtime_error("full");
                           }));
  for (const char* text : {"1", "2", "3"}) log(text);
  KQVEngine::SetLogHandler(KQVLogLevel::warning, nullptr);
  log("4");
  KQVEngine::SetLogHandler(KQVLogLevel::warning, std::make_shared<LogJournal>([&](const std::string& line) {
                             KQVEngine::SetLogHandler(KQVLogLevel::warning, nullptr);
                             journal_.Add(line);
                           }));
  log("5");
  ASSERT_TRUE(journal_.WaitFor("5\n"));
  EXPECT_EQ(journal_.Texts(), std::vector<std::string>({"1\n", "2\n", "3\n", "5\n"}));
}

// Without the engine that hides it, the room-service engine tells the modules itself.
TEST_F(Engine, OfTheRoomServiceWaitsForEveryModuleOnce) {
  struct Module final : wqx::WQXModuleInfo {
    Module(std::string name, std::shared_ptr<wqx::WQXModuleEventHandler> handler)
        : name(std::move(name)), handler(std::move(handler)) {}
    std::string GetModuleName() override { return name; }
    std::shared_ptr<wqx::WQXModuleEventHandler> GetModuleEventHandler() override { return handler; }
    std::string name;
    std::shared_ptr<wqx::WQXModuleEventHandler> handler;
  };
  KQVEngineImpl engine;
  const auto slow = std::make_shared<TestModule>("slow", journal_);
  slow->init = [this](const SuccessFunction& on_success) { later_ = on_success; };
  const auto eager = std::make_shared<TestModule>("eager", journal_);
  eager->init = [](const SuccessFunction& on_success) {
    on_success();
    on_success();
  };
  const auto forgetful = std::make_shared<TestModule>("forgetful", journal_);
  forgetful->init = [](const SuccessFunction&) {};
  for (const auto& module : {slow, eager, forgetful}) EXPECT_EQ(engine.RegisterModule(module).code, 0);
  EXPECT_EQ(engine.RegisterModule(std::make_shared<Module>("none", nullptr)).code, 0);
  EXPECT_EQ(engine.RegisterModule(eager).code, 3);

  engine.CreateKQVManager("ann", nullptr, TellFailure("early"));
  ASSERT_TRUE(journal_.WaitFor("early -100005 [KQVEngine] ENGINE NOT STARTED"));
  engine.Start(nullptr, nullptr);
  engine.CreateKQVManager("", nullptr, TellFailure("nobody"));
  engine.CreateKQVManager(
      "ann", [this](const auto&) { journal_.Add("made"); }, nullptr);
  engine.CreateKQVManager("ann", nullptr, TellFailure("again"));
  ASSERT_TRUE(journal_.WaitFor("again 14 another create is doing."));
  EXPECT_EQ(journal_.Count("nobody 14 uid is empty."), 1u);
  EXPECT_EQ(journal_.Count("made"), 0u);
  later_();
  ASSERT_TRUE(journal_.WaitFor("slow created ann"));
  EXPECT_EQ(journal_.Count("made"), 1u);
  EXPECT_EQ(engine.GetUserIds(), std::vector<std::string>{"ann"});
  engine.OnAppDidEnterBackground();
  EXPECT_EQ(journal_.Texts().back(), "slow background");
  engine.ReleaseKQVManager("bob", nullptr, TellFailure("bob"));
  ASSERT_TRUE(journal_.WaitFor("bob 16 manager not exist."));
}

// Applications end without a word to the engine. Here its login goes on while all that the process destroys
// at its end is gone: this handler is the first one, so it runs last.
std::chrono::milliseconds last_moments{0};
[[gnu::constructor(101)]] void AddLastHandler() {
  std::atexit([] { std::this_thread::sleep_for(last_moments); });
}

TEST_F(Engine, MayRunUntilTheProcessEnds) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_during_login = [this] {
    const auto engine = Started();
    Manager(*engine, "ann")->GetAuthService()->Login();
    std::filesystem::remove_all(data_path_);
    last_moments = 300ms;
    std::exit(HasFailure());
  };
  EXPECT_EXIT(exit_during_login(), testing::ExitedWithCode(0), "");
}

// Every way in and out at once, also while users change to another backend. Each round ends in another place:
// in a callback of the engine, of a login or of a request, or outside. Every call has one outcome.
TEST_F(Engine, EndsAnywhereAtAnyTime) {
  const auto threads = [] {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
  };
  const auto before = threads();
  for (int round = 0; round < 100; ++round) {
    const int place = round % 5;
    const bool outside = place > 2;
    EngineOptions options;
    if (outside && round % 3 == 0) {
      options.login_limit = options.check_interval = 1ms;
      options.backends[KqvEngineType::kMessaging] = [this] {
        return std::make_shared<FakeBackend>(journal_);
      };
    }
    Journal journal;
    const auto engine = Create(options);
    std::atomic<int> open = 0;
    const auto call = [&open] {
      ++open;
      return [&open, ended = std::make_shared<std::atomic<bool>>(false)](auto&&...) {
        EXPECT_FALSE(ended->exchange(true)) << "a second outcome";
        --open;
      };
    };
    const auto end_in = [&](int here) {
      if (here != place) return;
      KQVEngine::ReleaseKQVEngine();
      journal.Add("end");
    };
    const auto use = [&](const std::shared_ptr<KQVManager>& manager) {
      const auto auth = manager->GetAuthService();
      const auto listener = std::make_shared<AuthJournal>(journal_);
      listener->in_every_event = [&, ex = std::dynamic_pointer_cast<KQVManagerEx>(manager)] {
        const auto tell = [&end_in, request = call()](const std::string&) {
          request();
          end_in(2);
        };
        ex->AsyncRequest(std::make_shared<KQVRequest>("/r/A/b"), std::make_shared<Call>(tell));
      };
      auth->AddListener(listener);
      auth->Login();
      if (!outside || round % 4 != 0) return;
      const auto logout = call();
      auth->Logout(logout, logout);
    };

    const auto start = call();
    engine->Start(
        [&end_in, start] {
          start();
          end_in(0);
        },
        start);
    std::vector<std::thread> users;
    for (const std::string uid : {"ann", "bob", "cid"}) {
      users.emplace_back([&, uid] {
        const auto create = call();
        engine->CreateKQVManager(
            uid,
            [&, create](const std::shared_ptr<KQVManager>& manager) {
              create();
              use(manager);
              end_in(1);
            },
            create);
        if (!outside || round % 2 == 0) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(round / 3));
        const auto release = call();
        engine->ReleaseKQVManager(uid, release, release);
      });
    }
    for (auto& user : users) user.join();
    if (outside) {
      std::this_thread::sleep_for(std::chrono::milliseconds(round / 2));
      KQVEngine::ReleaseKQVEngine();
    } else {
      ASSERT_TRUE(journal.WaitFor("end"));
    }
    ASSERT_TRUE(Until([&] { return threads() == before; })) << threads() << " threads in round " << round;
    EXPECT_EQ(open, 0) << "calls without an outcome in round " << round;
  }
}

}  // namespace
}  // namespace tessmar::kqv
