// The engine as an application uses it, against a room service on loopback.
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "messaging/loop/log_message.h"
#include "nolm/base/deployment.h"
#include "nolm/base/file.h"
#include "nolm/ryx/network_service.h"
#include "platform/queue.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/kqv/room_backend.h"
#include "tests/service/room_service.h"
#include "tests/support/journal.h"
#include "tests/support/last_moments.h"
#include "tests/support/open_calls.h"
#include "tests/support/temp_folder.h"
#include "tests/support/threads.h"

namespace tessmar::kqv {
namespace {

using namespace std::chrono_literals;
using wqx::WQXConnectionStatus;
using wqx::WQXUserId;

// Reason and developer message follow each other without a separator, and the expected lines
// depend on it, such as "u10 14 manager count must <= 10.".
std::string Describe(const WQXError& error) {
  return nolm::base::Concat(error.code, " ", error.reason, error.developerMessage);
}

// A module that writes down which hooks it hears.
class TestModule final : public wqx::WQXModuleInfo,
                         public wqx::WQXModuleEventHandler,
                         public std::enable_shared_from_this<TestModule> {
 public:
  TestModule(std::string name, Journal& journal) : name_(std::move(name)), journal_(journal) {}
  // Runs when a user is initialised and reports success at once. A test can put in one that
  // doesn't answer, to see whether the engine gets by without it.
  std::function<void(const SuccessFunction&)> init = [](const SuccessFunction& done) { done(); };

  std::string GetModuleName() override { return name_; }
  // Needs the module to be owned by a shared_ptr, so tests create it with std::make_shared.
  std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() override { return shared_from_this(); }

  void OnBeforeEngineStart(const std::string& app) override { Hear("before start " + app); }
  void OnEngineStarted() override { Hear("started"); }
  void OnBeforeManagerCreate(const WQXUserId& user) override {
    Hear("create " + user.uid + "@" + user.domain);
  }
  // Stays silent, so that an initialisation is written down by the overload below alone and can be
  // counted.
  void OnInitModuleForUser(const WQXUserId&, const std::shared_ptr<wqx::WQXModuleEventHandlerCallback>&,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {}
  void OnInitModuleForUser(const WQXUserId& user, SuccessFunction on_success, FailureFunction,
                           const std::shared_ptr<wqx::WQXServiceProvider>&) override {
    // Written before init runs, so the line is there even if init doesn't answer.
    Hear("init " + user.uid);
    init(on_success);
  }
  // The error isn't written down, so "created" stands for success and failure alike.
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
  // The name in front tells the modules apart where several share a journal, as in "a started" and
  // "b started".
  void Hear(const std::string& what) { journal_.Add(name_ + " " + what); }
  const std::string name_;
  Journal& journal_;
};

// Turns the events of a login into journal lines that tests wait for. The callbacks with empty
// bodies play no part in the tests.
class AuthJournal final : public wqx::WQXAuthListener {
 public:
  explicit AuthJournal(Journal& journal) : journal_(journal) {}
  // Asks back in every event, as applications do.
  std::function<void()> in_every_event = [] {};

  void OnConnectionStatusChanged(WQXConnectionStatus status) override {
    // Runs before the line is added, and for status changes alone. A hook that throws leaves its
    // status out of the journal, and one that blocks holds up the line.
    in_every_event();
    // The status is used as an index, so the names have to stand in the order of the enum's
    // values: CsAuthed gives "authed".
    constexpr const char* names[] = {"unconnected", "connecting", "connected", "authing", "authed"};
    journal_.Add(names[static_cast<int>(status)]);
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
    // One line for each item, so a package with two items gives two lines.
    for (const auto& item : items) journal_.Add("push " + item.data);
  }

 private:
  Journal& journal_;
};

// The second backend, as far as the engine sees it. Everybody gets in at once.
struct FakeBackend final : wqx::Backend, std::enable_shared_from_this<FakeBackend> {
  // The user owns its backend and the engine's side of the connection, so neither goes away while
  // the engine holds the user.
  struct User final : wqx::BackendUser {
    User(std::shared_ptr<FakeBackend> backend, std::shared_ptr<wqx::UserSide> side)
        : backend(std::move(backend)), side(std::move(side)) {}
    void Login() override {
      // Written before lets_in is looked at, so tests can count attempts that lead nowhere.
      backend->journal.Add("fake: login");
      if (!backend->lets_in) return;
      // The status comes before the login event, which fixes the order "authed", "login" in the
      // expected lines.
      side->OnConnectionStatusChanged(WQXConnectionStatus::CsAuthed);
      side->OnLocalLogin();
    }
    void Logout(wqx::Done done) override { backend->Answer("fake: logout", done); }
    void End(wqx::Done done) override { backend->Answer("fake: user ends", done); }
    bool IsLocalLogin() override { return true; }
    void Send(std::string_view path, nolm::idl::WriteFunction, nolm::idl::AnswerFunction,
              std::function<void(const nolm::base::ErrorResult&)>) override {
      // Only notes the path. Neither callback is called, so a request sent here gets no answer and
      // no error.
      backend->journal.Add(nolm::base::Concat("fake: ", path));
    }
    const std::shared_ptr<FakeBackend> backend;
    const std::shared_ptr<wqx::UserSide> side;
  };

  explicit FakeBackend(Journal& journal) : journal(journal) {}
  // Writes down the step, then reports success or, with answers off, keeps the Done. Keeping it
  // leaves the question open, where dropping the last copy might settle it.
  void Answer(const std::string& what, const wqx::Done& done) {
    journal.Add(what);
    // push_back returns void, so the result of Succeed is cast to void as well: both sides of ?:
    // have to agree.
    answers ? void(done.Succeed()) : unanswered.push_back(done);
  }
  // Remembers the app and the first server for the line that Start writes. It takes a list with at
  // least one server and has to come before Start.
  void Use(const wqx::Settings& settings) override { server = settings.app_id + " " + settings.servers[0]; }
  void Start(wqx::Done done) override {
    journal.Add("fake: start " + server);
    // With starts off, the engine sees a backend that was made but fails to start.
    starts ? done.Succeed() : done.Fail({.code = 1});
  }
  // Makes a user in one of three ways: it refuses while refusals lasts, answers at once, or with
  // makes off leaves the answer in make for the test to run later.
  void MakeUser(const wqx::WQXUserId&, std::shared_ptr<wqx::UserSide> side,
                nolm::base::Outcome<WQXError, std::shared_ptr<wqx::BackendUser>> made) override {
    // Each refusal uses up one: with refusals = 3 the first three calls fail with code 15 and the
    // fourth goes on.
    if (refusals-- > 0) return void(made.Fail({.code = 15, .developerMessage = "the disk is full"}));
    make = [made, user = std::make_shared<User>(shared_from_this(), std::move(side))] { made.Succeed(user); };
    // The exchange empties make before the function runs. That also breaks a cycle, since the
    // backend holds make, make holds the user, and the user holds the backend.
    if (makes) return std::exchange(make, nullptr)();
    // Tells the test that make is now filled and may be run.
    journal.Add("fake: user");
  }
  // An odd value of its own, by which a test sees that the engine asks this backend for the time.
  std::int64_t GetServerTimeClock() override { return 7; }
  void End(wqx::Done done) override { Answer("fake: ends", done); }

  Journal& journal;
  // Set by a test before the backend gets to the step in question. As they stand, each step
  // succeeds at once.
  bool starts = true, answers = true, makes = true, lets_in = true;
  int refusals = 0;
  std::function<void()> make;
  std::vector<wqx::Done> unanswered;
  std::string server;
};

// Body of both request and answer: Ask sends {"x":"?"}, and {"x":"1"} in return becomes the line
// "answer 1".
struct Echo {
  std::string x;
};

// Each test runs against its own service, data folder and journal, while the engine is one per
// process. Tests that need a second engine release the first and usually clear the journal, as
// WaitFor would otherwise find old lines.
class Engine : public testing::Test {
 protected:
  Engine() {
    auto deployment = service_.deployment();
    deployment.longlink_address = "tls://127.0.0.1:1";  // a road that nobody has built would have no turn
    nolm::base::SetDeployment(deployment);
  }
  ~Engine() override {
    // Comes before the members are destroyed, because the callbacks and log handlers of the tests
    // write to journal_ and read token_. Log settings are reset after the engine has ended, so its
    // last lines still find their handler.
    KQVEngine::ReleaseKQVEngine();
    zunaloop::SetLogSettings({});
  }

  // An engine with its settings, not started yet.
  std::shared_ptr<KQVEngine> Create(EngineOptions options = {}) {
    // Starting is left to the caller, so a test can still register modules or replace settings.
    auto engine = CreateKQVEngine(KqvEngineType::kRoom, std::move(options));
    const auto settings = engine->GetSettingService();
    settings->SetAppID("app");
    settings->SetAppVersion("1.2");
    settings->SetDeviceId("device");
    settings->SetDataPath(data_.path);
    settings->SetEnvType(wqx::WQXEnvType::online);
    settings->SetAuthTokenCallback(
        [this](const std::string& uid, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& answer, int) {
          journal_.Add("token for " + uid);
          // With an empty token_ the question is noted but stays unanswered, so a login can then
          // succeed only with tokens from the cache.
          if (!token_.empty()) answer->OnSuccess({token_, "refresh"});
        });
    return engine;
  }

  SuccessFunction Tell(const std::string& text) {
    return [this, text] { journal_.Add(text); };
  }
  FailureFunction TellFailure(const std::string& text) {
    // The text comes first, then code and message, for example "start -100004 [KQVEngine] ENGINE
    // ALREADY STARTED".
    return [this, text](const WQXError& error) { journal_.Add(text + " " + Describe(error)); };
  }

  // Creates the user, waits for the callback and then fetches the manager by its id, so it also
  // checks that the engine lists it. The cast gives the interface with Send, which Ask needs.
  std::shared_ptr<KQVManagerEx> Manager(KQVEngine& engine, const std::string& uid) {
    engine.CreateKQVManager(
        uid, [this, uid](const auto&) { journal_.Add(uid + " made"); }, TellFailure(uid));
    EXPECT_TRUE(journal_.WaitFor(uid + " made"));
    return std::dynamic_pointer_cast<KQVManagerEx>(engine.GetKQVManager(uid));
  }

  // Its outcome comes into the journal: the answer's text, or the error.
  void Ask(KQVManagerEx& manager, std::string_view path) {
    // A failure is written as status, code, reason and local: a refusal by the service reads "401
    // 1234 no 0", while an answer that can't be decoded ends in 1 because the error arose here.
    manager.Send(
        path, [](nolm::idl::Encoder& out) { Write(out, Echo{"?"}); },
        nolm::idl::Answer<Echo>([this](const Echo& echo) { journal_.Add("answer " + echo.x); }),
        [this](const nolm::base::ErrorResult& error) {
          journal_.Add(
              nolm::base::Concat(error.status, " ", error.code, " ", error.reason, " ", error.local));
        });
  }

  // Returns a started engine. A caller may drop the pointer at once, as in LoggedIn(*Started(),
  // "ann"): KQVEngine holds the engine until ReleaseKQVEngine.
  std::shared_ptr<KQVEngine> Started(EngineOptions options = {}) {
    auto engine = Create(std::move(options));
    engine->Start(Tell("start"), TellFailure("start"));
    EXPECT_TRUE(journal_.WaitFor("start"));
    return engine;
  }
  std::shared_ptr<KQVManagerEx> LoggedIn(KQVEngine& engine, const std::string& uid) {
    const auto manager = Manager(engine, uid);
    // Added before Login, so that none of its events is missed.
    manager->GetAuthService()->AddListener(std::make_shared<AuthJournal>(journal_));
    manager->GetAuthService()->Login();
    EXPECT_TRUE(journal_.WaitFor("login"));
    return manager;
  }

  room_service::RoomService service_;
  const TempFolder data_;
  std::string token_ = "access";
  Journal journal_;
};

template <class Condition>
bool Until(Condition condition) {
  // Looks up to 2000 times with 10 ms between, so it gives up after some 20 seconds.
  for (int i = 0; i < 2000; ++i, std::this_thread::sleep_for(10ms))
    if (condition())
      return true;  // it needn't stay so: ending threads make the system's list of them flicker
  return false;
}

TEST_F(Engine, StartsOnceAndTellsItsModulesInTheirOrder) {
  const auto engine = Create();
  // Registered as b, then a, yet the lines below have a before b: the modules are told in the
  // order of their names.
  for (const char* name : {"b", "a"}) {
    const auto module = std::make_shared<TestModule>(name, journal_);
    EXPECT_EQ(engine->RegisterModule(module).code, 0);
    EXPECT_EQ(engine->RegisterModule(module).code, 0);  // stays one
  }
  // Another module under a name already taken is refused with code 3, whereas the same module
  // twice was accepted and counted once.
  EXPECT_EQ(engine->RegisterModule(std::make_shared<TestModule>("a", journal_)).code, 3);
  engine->CreateKQVManager("ann", nullptr, TellFailure("ann"));
  // A folder that doesn't exist makes the start fail before a module hears of it. The engine then
  // has to accept a second start with a good path.
  engine->GetSettingService()->SetDataPath(data_.path + "/missing");
  engine->Start(nullptr, TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start -200001 [KQVEngine] DB INIT FAIL"));
  EXPECT_FALSE(engine->IsStarted());
  engine->GetSettingService()->SetDataPath(data_.path);
  engine->Start(Tell("start"), nullptr);
  // The third start is refused, and the running engine stays as it is.
  engine->Start(nullptr, TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start -100004 [KQVEngine] ENGINE ALREADY STARTED"));
  EXPECT_TRUE(engine->IsStarted());
  engine->OnAppDidEnterBackground();
  ASSERT_TRUE(journal_.WaitFor("a background"));
  KQVEngine::ReleaseKQVEngine();
  // Compared without a further wait: by the time ReleaseKQVEngine returns, both modules have heard
  // of the release. The whole list is compared, so a hook heard twice or out of turn would show.
  EXPECT_EQ(journal_.Lines(),
            std::vector<std::string>({"ann -100005 [KQVEngine] ENGINE NOT STARTED",
                                      "start -200001 [KQVEngine] DB INIT FAIL", "a before start app",
                                      "b before start app", "a started", "b started", "start",
                                      "start -100004 [KQVEngine] ENGINE ALREADY STARTED", "a background",
                                      "b background", "a released", "b released"}));
}

TEST_F(Engine, CarriesAUserFromLoginToRelease) {
  const auto engine = Create();
  engine->RegisterModule(std::make_shared<TestModule>("m", journal_));
  engine->Start(Tell("start"), TellFailure("start"));
  ASSERT_TRUE(journal_.WaitFor("start"));
  EXPECT_FALSE(engine->GetKQVManager("ann"));
  const auto manager = Manager(*engine, "ann");
  // Creating a user who exists succeeds and gives the same manager, and the module isn't asked to
  // initialise him again.
  EXPECT_EQ(Manager(*engine, "ann"), manager);
  EXPECT_EQ(journal_.Count("m init ann"), 1u);

  // Added before the login. The handler has to be there when the first push arrives.
  manager->GetSyncService()->AddSyncDataHandler(1, std::make_shared<DataHandler>(journal_));
  const auto auth = manager->GetAuthService();
  auth->Logout(nullptr, TellFailure("logout"));
  EXPECT_TRUE(journal_.WaitFor("logout -100001 [KQVEngine] NOT LOGIN"));
  const auto listener = std::make_shared<AuthJournal>(journal_);
  // Calls the service from inside its own callback, which would hang if the engine held a lock
  // that IsLocalLogin needs.
  listener->in_every_event = [auth] { auth->IsLocalLogin(); };
  auth->AddListener(listener);
  auth->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kRoom);
  EXPECT_TRUE(auth->IsLocalLogin());
  EXPECT_EQ(engine->GetUserIds(), std::vector<std::string>{"ann"});

  service_.Push("ann", "hello");
  EXPECT_TRUE(journal_.WaitFor("push hello"));
  service_.SetAnswer("/r/A/b", {.body = R"({"x":"1"})"}, 1);
  Ask(*manager, "A/b");
  EXPECT_TRUE(journal_.WaitFor("answer 1"));
  EXPECT_EQ(service_.Received("/r/A/b").back().body, R"({"x":"?"})");
  // A body that isn't JSON has to end in the error callback, not in the answer.
  service_.SetAnswer("/r/A/b", {.body = "nonsense"}, 1);
  Ask(*manager, "A/b");
  EXPECT_TRUE(journal_.WaitFor("-1001 ClientError.JsonDecodeError Json Decode Error 1"));
  service_.SetAnswer("/r/A/b", {.status = 401, .code = "1234", .message = "no"});
  Ask(*manager, "A/b");
  EXPECT_TRUE(journal_.WaitFor("401 1234 no 0"));
  service_.Disturb("/r/A/b", room_service::Reply::kLose);
  Ask(*manager, "A/b");
  // Three requests were answered before, so the fourth is the lost one. Waiting until it has
  // reached the service makes sure that it is still open when the user is released.
  service_.WaitFor("/r/A/b", 4);

  engine->ReleaseKQVManager("bob", nullptr, TellFailure("bob"));
  EXPECT_TRUE(journal_.WaitFor("bob -100007 [KQVEngine] KQVManager NOT CREATE"));
  // Taken after the last expected line, so that the lines of the release can be counted exactly.
  const std::size_t before = journal_.Lines().size();
  engine->ReleaseKQVManager("ann", Tell("gone"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("gone"));
  const auto texts = journal_.Lines();
  // The order matters too: open requests fail first, then the module is told, and the caller hears
  // last, when nothing of the user is left to come.
  ASSERT_EQ(texts.size(), before + 3) << "the lost request, the module, the caller";
  EXPECT_EQ(texts[before], "-3 100013 Request Abort (Logout) 0");
  EXPECT_EQ(texts[before + 1], "m release ann");
  EXPECT_FALSE(engine->GetKQVManager("ann"));
}

// Applications enter a room without waiting until the user is in: the link keeps the call until then.
TEST_F(Engine, TakesCallsAsSoonAsAUserSignsIn) {
  const auto engine = Started();
  // Waits until the engine has chosen its backend, so that the test is about the user's sign-in
  // and not about the choice.
  ASSERT_TRUE(Until([] { return KQVEngine::GetEngineType() == KqvEngineType::kRoom; }));
  service_.SetAnswer("/r/A/b", {.body = R"({"x":"1"})"});
  // Runs inside the creation callback and sends straight after Login, with no event in between.
  const auto sign_in = [&](const std::shared_ptr<KQVManager>& manager) {
    manager->GetAuthService()->Login();
    Ask(*std::dynamic_pointer_cast<KQVManagerEx>(manager), "A/b");
  };
  engine->CreateKQVManager("ann", sign_in, nullptr);
  ASSERT_TRUE(journal_.WaitFor("answer 1"));
  engine->GetKQVManager("ann")->GetAuthService()->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  // The manager still exists after the logout. The callback runs again for it, and the request has
  // to go out with the second sign-in.
  engine->CreateKQVManager("ann", sign_in, nullptr);
  EXPECT_TRUE(journal_.WaitFor("answer 1", 2));
}

TEST_F(Engine, KeepsTokensUntilTheUserLeaves) {
  // Gives an empty text both for a missing entry and for a closed store, so it can be polled while
  // engines come and go.
  const auto tokens = [] {
    std::string text;
    const auto store = cachedb::LocalStore::GetInstance();
    return store && store->Get("cache.auth_token_info_ann", &text) ? text : "";
  };
  LoggedIn(*Started(), "ann");
  // The tokens may be stored a little after the login event, hence the polling.
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  KQVEngine::ReleaseKQVEngine();
  journal_.Clear();

  // From here the application gives no token, so the next login proves that the cached one is
  // used.
  token_.clear();
  EngineOptions options;
  // No way to make this backend, only a function that forgets a user. Tokens kept elsewhere have
  // to go too, even if that backend never had a turn.
  options.backends[KqvEngineType::kMessaging] = {nullptr, [this](const auto&, const WQXUserId& user) {
                                                   journal_.Add("the other cache forgets " + user.uid);
                                                 }};
  const auto engine = Started(options);
  const auto manager = LoggedIn(*engine, "ann");  // with the cached one
  manager->GetAuthService()->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  // Checked without waiting: the tokens have to be gone before the caller hears that the logout is
  // done.
  EXPECT_EQ(tokens(), "");

  // The cache is empty now, so this login needs a token from the application again.
  token_ = "new";
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("login", 2));
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  journal_.Clear();
  service_.KickOut("ann", "bye");
  ASSERT_TRUE(journal_.WaitFor("kickout bye"));
  // As with the logout, the tokens are gone by the time the application hears of the kickout.
  EXPECT_EQ(tokens(), "");
  EXPECT_TRUE(journal_.WaitFor("the other cache forgets ann"));

  // Logout and Login with no wait between them and without callbacks, straight after a kickout.
  // The login has to win and store its tokens anew.
  manager->GetAuthService()->Logout(nullptr, nullptr);
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  ASSERT_TRUE(Until([&] { return !tokens().empty(); }));
  KQVEngine::ReleaseKQVEngine();
  journal_.Clear();
  service_.Present(room_service::Certificate::kSilence);
  const auto offline = Create();
  // The service is silent and the stored endpoint list was made for version 1.2, so this engine
  // finds no server and the user can't get in.
  offline->GetSettingService()->SetAppVersion("no endpoints are known for this one");
  offline->Start(Tell("start"), nullptr);
  const auto auth = Manager(*offline, "ann")->GetAuthService();
  // Releasing the engine is no logout: the tokens were kept, and the Logout below has something to
  // delete.
  EXPECT_NE(tokens(), "");
  auth->Login();
  auth->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  EXPECT_EQ(tokens(), "");
}

TEST_F(Engine, UsesACachedEndpointListOnlyForWhatItWasMadeFor) {
  // Reads the stored entry as it is, so it may be called only while an engine keeps the store
  // open.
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
  // The number 5 of the answer is stored as a text.
  EXPECT_NE(entry.find("\"ttl\": \"5\""), entry.npos) << entry;
  // A failed answer is used only after further tries: exactly three questions are asked before the
  // list is taken.
  EXPECT_EQ(service_.Received("/cluster/getEndpoint").size(), 3u);
  KQVEngine::ReleaseKQVEngine();

  // Discovery gets no answer any more, so the next engine can only know the room server from the
  // cache.
  service_.Present(room_service::Certificate::kSilence);
  Started();
  EXPECT_TRUE(Until([] { return KQVEngine::GetEngineType() == KqvEngineType::kRoom; }));
  KQVEngine::ReleaseKQVEngine();

  // Starts an engine that mustn't use the stored list, and checks that it has no backend. The
  // journal is cleared so that each call waits for its own start.
  const auto knows_no_endpoints = [this](const std::string& version) {
    const auto engine = Create();
    engine->GetSettingService()->SetAppVersion(version);
    engine->Start(Tell("start of another"), nullptr);
    EXPECT_TRUE(journal_.WaitFor("start of another"));
    // Gives an engine that wrongly takes the list time to do so, as the type would be kNone at
    // first in any case.
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kNone);
    KQVEngine::ReleaseKQVEngine();
    journal_.Clear();
  };
  // The list was stored for version 1.2. Below, the version fits again and the discovery host
  // differs, so each condition is tested alone.
  knows_no_endpoints("1.3");
  auto deployment = nolm::base::GetDeployment();
  deployment.discovery_host = "localhost";  // another one, for all the engine knows
  nolm::base::SetDeployment(deployment);
  knows_no_endpoints("1.2");
}

TEST_F(Engine, TriesEveryEndpointAndAsksForOthersWhenNoneLetsAnybodyIn) {
  EngineOptions options;
  options.backends.erase(KqvEngineType::kMessaging);
  options.login_limit = 300ms;
  options.backends[KqvEngineType::kRoom].make = [] {
    // Short pauses between attempts, so that each endpoint is tried well within login_limit.
    return std::make_shared<RoomBackend>(tanvel_client::TanvelLinkParam{.min_reconnect_interval = 10ms});
  };
  // Builds a discovery answer with the endpoints in the order given, separated by commas.
  const auto answer = [](const std::vector<std::string>& endpoints) {
    std::string list;
    for (const auto& endpoint : endpoints)
      list += (list.empty() ? "" : ",") + (R"({"type":"meta","endpoint":")" + endpoint) + "\"}";
    return room_service::Answer{R"({"success":true,"result":[)" + list + "]}"};
  };
  const std::string good = nolm::base::Concat(service_.host(), ":", service_.port());
  service_.SetDiscoveryAnswer(answer({"127.0.0.1:1", "127.0.0.1:2"}));
  const auto engine = Started(options);
  const auto manager = Manager(*engine, "ann");
  manager->GetAuthService()->AddListener(std::make_shared<AuthJournal>(journal_));
  manager->GetAuthService()->Login();
  // There are two endpoints, so a third attempt means that both have failed and the engine has
  // gone on trying.
  ASSERT_TRUE(journal_.WaitFor("connecting", 3));
  // The good server stands last, so the engine has to ask discovery again and then get past the
  // two bad ones.
  service_.SetDiscoveryAnswer(answer({"127.0.0.1:1", "127.0.0.1:2", good}));
  EXPECT_TRUE(journal_.WaitFor("login"));
}

TEST_F(Engine, AsksNoMoreWhenNobodyWantsToGetIn) {
  EngineOptions options;
  options.backends.erase(KqvEngineType::kMessaging);
  options.login_limit = 50ms;
  // Nobody gets in, so with a limit of 50 ms the engine soon asks for other endpoints, and goes on
  // asking while the user wants in.
  service_.RefuseRegistrations(401, 1000);
  const auto auth = Manager(*Started(options), "ann")->GetAuthService();
  auth->Login();
  ASSERT_GE(service_.WaitFor("/cluster/getEndpoint", 3).size(), 3u);
  auth->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  // Counted after the logout is done. The wait of 500 ms is ten times login_limit, time enough for
  // more questions to show.
  const auto asked = service_.Received("/cluster/getEndpoint").size();
  std::this_thread::sleep_for(500ms);
  EXPECT_LE(service_.Received("/cluster/getEndpoint").size(), asked + 1) << "one may have been on its way";
}

TEST_F(Engine, FallsBackWithEverythingThatItWasGiven) {
  EngineOptions options;
  options.login_limit = 300ms;
  // The entry holds two functions: one makes the backend, the other forgets a user's tokens.
  options.backends[KqvEngineType::kMessaging] = {
      [this] { return std::make_shared<FakeBackend>(journal_); },
      [this](const auto&, const WQXUserId& user) { journal_.Add("fake: forgets " + user.uid); }};
  service_.RefuseRegistrations(401, 1000);
  // Notes the moment at which the engine decides to change. That line has to come before the
  // fake's start, since the comparison below allows nothing else after it.
  zunaloop::SetLogSettings({.prefix = {}, .handler = [this](int, const std::string& line) {
                              if (line.ends_with(" [KQVEngineProxy] backend fallback to wqx\n"))
                                journal_.Add("fake is next");
                            }});
  service_.SetDiscoveryAnswer({R"({"success":true,"result":[{"type":"meta","endpoint":")" + service_.host() +
                               ":" + std::to_string(service_.port()) +
                               R"("},{"type":"x","endpoint":"other.invalid:7000"}]})"});
  const auto engine = Create(options);
  engine->RegisterModule(std::make_shared<TestModule>("m", journal_));
  engine->Start(Tell("start"), nullptr);
  const auto manager = Manager(*engine, "ann");
  const auto auth = manager->GetAuthService();
  const auto listener = std::make_shared<AuthJournal>(journal_);
  listener->in_every_event = [auth] { auth->IsLocalLogin(); };
  auth->AddListener(listener);
  auth->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kMessaging);
  EXPECT_EQ(engine->GetServerTimeClock(), 7);
  // The manager and the module's work for the user outlast the change of backend: nothing is
  // initialised a second time.
  EXPECT_EQ(journal_.Count("m init ann"), 1u);
  Ask(*manager, "A/b");
  // No wait is needed, since the request reaches the backend before Ask returns. The application
  // goes on with the manager it had.
  EXPECT_EQ(journal_.Lines().back(), "fake: A/b");

  // Nothing of the old backend comes after the start of the new one.
  const std::string start = "fake: start app tls://other.invalid:7000";
  const auto texts = journal_.Lines();
  // If the start line were missing, find would give the end and the empty list would differ.
  EXPECT_EQ(std::vector<std::string>(std::find(texts.begin(), texts.end(), start), texts.end()),
            std::vector<std::string>({start, "fake: login", "authed", "login", "fake: A/b"}));

  journal_.Clear();
  auth->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  auth->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  engine->ReleaseKQVManager("ann", Tell("gone"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("gone"));
  KQVEngine::ReleaseKQVEngine();
  // The tokens are forgotten before the backend logs the user out and ends him, and the caller
  // hears last. The second login has a new user, so "fake: user ends" comes twice. At the end the
  // backend goes before the module hears of the release.
  EXPECT_EQ(journal_.Lines(),
            std::vector<std::string>({"fake: forgets ann", "fake: logout", "fake: user ends", "out",
                                      "fake: login", "authed", "login", "fake: user ends", "m release ann",
                                      "gone", "fake: ends", "m released"}));
}

TEST_F(Engine, StaysWhereItIsWhenTheOtherBackendCannotStart) {
  EngineOptions options;
  options.login_limit = 100ms;
  options.backends[KqvEngineType::kRoom].make = [] {
    return std::make_shared<RoomBackend>(tanvel_client::TanvelLinkParam{.min_reconnect_interval = 10ms});
  };
  options.backends[KqvEngineType::kMessaging].make = [this] {
    const auto backend = std::make_shared<FakeBackend>(journal_);
    // Each new backend fails to start, so the engine has to go back to the first one each time.
    backend->starts = false;
    return backend;
  };
  service_.RefuseRegistrations(401, 100000);
  const auto engine = Create(options);
  engine->Start(Tell("start"), nullptr);
  const auto auth = Manager(*engine, "ann")->GetAuthService();
  auth->AddListener(std::make_shared<AuthJournal>(journal_));
  auth->Login();
  // A backend that failed to start is ended all the same, and the second line shows that it got
  // another turn.
  ASSERT_TRUE(journal_.WaitFor("fake: ends", 2)) << "it is tried again";
  // Lifts the refusal. The login must now succeed with the first backend, without the application
  // asking again.
  service_.RefuseRegistrations(401, 0);
  EXPECT_TRUE(journal_.WaitFor("login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kRoom);
}

// Discovery alone names servers here, as in most applications.
TEST_F(Engine, GivesNoTurnToARoadThatNobodyHasBuilt) {
  // Built from nothing, so unlike in the fixture it has no longlink_address: the other backend has
  // a server only if discovery names one.
  nolm::base::Deployment deployment;
  deployment.discovery_host = service_.host();
  deployment.discovery_port = service_.port();
  deployment.roots = {service_.ca()};
  nolm::base::SetDeployment(deployment);
  service_.RefuseRegistrations(401, 100000);
  const std::string room =
      nolm::base::Concat(R"({"type":"meta","endpoint":")", service_.host(), ":", service_.port(), "\"}");
  const std::string other = R"({"type":"x","endpoint":"other.invalid:7000"})";
  const auto list = [](const std::string& servers) {
    return room_service::Answer{R"({"success":true,"result":[)" + servers + "]}"};
  };
  EngineOptions options;
  options.login_limit = 50ms;
  options.backends[KqvEngineType::kMessaging].make = [this] {
    return std::make_shared<FakeBackend>(journal_);
  };
  // What discovery says at first and later. In the first case it fails and then names only the
  // other server; in the second it names the room server and then both.
  const struct {
    room_service::Answer before, then;
  } cases[] = {{{"", 503}, list(other)}, {list(room), list(room + "," + other)}};
  for (const auto& [before, then] : cases) {
    service_.SetDiscoveryAnswer(before);
    const auto asked = service_.Received("/cluster/getEndpoint").size();
    Manager(*Started(options), "ann")->GetAuthService()->Login();
    // Ten more questions are ten occasions on which the engine might have changed wrongly.
    ASSERT_GE(service_.WaitFor("/cluster/getEndpoint", asked + 10).size(), asked + 10);
    EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kRoom);
    EXPECT_EQ(journal_.Count("fake: login"), 0u);
    service_.SetDiscoveryAnswer(then);
    EXPECT_TRUE(journal_.WaitFor("fake: login"));
    KQVEngine::ReleaseKQVEngine();
    journal_.Clear();
    // The stored list would give the next case a server for the other backend from the start. This
    // has to wait until the engine is released, as it keeps its store in this folder.
    nolm::base::RemoveTree(data_.path);  // with the servers that it names
    // The engine doesn't start without its folder, as StartsOnceAndTellsItsModulesInTheirOrder
    // shows.
    std::filesystem::create_directory(data_.path);
  }
}

// Each sign-in has a new link, which knows nothing of the pauses of the one before.
TEST_F(Engine, KeepsAPauseForAUserWhoSignsOutInVain) {
  constexpr auto kPause = 100ms;
  EngineOptions options;
  options.sign_in_pause = kPause;
  // A single backend that lets nobody in, so the time below can't come from a change of backend.
  options.backends = {{KqvEngineType::kRoom, {[this] {
                         const auto backend = std::make_shared<FakeBackend>(journal_);
                         backend->lets_in = false;
                         return backend;
                       }}}};
  const auto auth = Manager(*Started(options), "ann")->GetAuthService();
  const auto begin = std::chrono::steady_clock::now();
  for (int login = 1; login <= 5; ++login) {
    auth->Login();
    // The count rises with the round because the journal keeps its lines until Clear.
    ASSERT_TRUE(journal_.WaitFor("fake: login", login));
    auth->Logout(nullptr, nullptr);
  }
  // Five logins have four gaps between them, which together have to last at least 3 * 100 = 300
  // ms.
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 3 * kPause) << "the first time there is none";
}

// When nobody has got in for long, a backend keeps its turn for long too, unless there is news.
TEST_F(Engine, TriesBothBackendsQuicklyInAnotherNetwork) {
  const auto make = [this] {
    const auto backend = std::make_shared<FakeBackend>(journal_);
    backend->lets_in = false;
    return backend;
  };
  EngineOptions options;
  // So short that both backends fail turn after turn, and the turns have time to grow long.
  options.login_limit = 1ms;
  options.backends = {{KqvEngineType::kRoom, {make}}, {KqvEngineType::kMessaging, {make}}};
  const auto engine = Started(options);
  Manager(*engine, "ann")->GetAuthService()->Login();
  // Two kinds of news: the application comes to the foreground, or the system reports another
  // network. Either has to shorten the turns again.
  const std::function<void()> news[] = {[&] { engine->OnAppWillEnterForeground(); },
                                        [] { nolm::ryx::NotifyNetworkChange(true); }};
  for (const auto& tell : news) {
    // Twenty logins in vain bring the engine to its long turns, also in the second round, after
    // the first news had made them short.
    ASSERT_TRUE(journal_.WaitFor("fake: login", 20));
    journal_.Clear();
    tell();
    EXPECT_TRUE(journal_.WaitFor("fake: login", 8)) << "eight more old turns take half a minute";
  }
}

// What an application does in a callback may need the engine, while the engine may be waiting for the
// callback.
TEST_F(Engine, NeverWaitsForAListenerThatWaitsForIt) {
  EngineOptions options;
  options.login_limit = 100ms;
  options.backends[KqvEngineType::kMessaging].make = [this] {
    return std::make_shared<FakeBackend>(journal_);
  };
  service_.RefuseRegistrations(401, 1000);
  // In the first round the backend changes while the listener is busy, in the second the whole
  // engine is released.
  for (const bool released : {false, true}) {
    const auto engine = Started(options);
    const auto auth = Manager(*engine, "ann")->GetAuthService();
    const auto listener = std::make_shared<AuthJournal>(journal_);
    // Only the first event blocks; exchange lets the later ones pass. The flag sits behind a
    // shared_ptr because std::function has to be copyable and an atomic isn't.
    listener->in_every_event = [&, waits = std::make_shared<std::atomic<bool>>(true)] {
      if (!waits->exchange(false)) return;
      journal_.Add("waits");
      // Twice login_limit, so the change of backend falls into this sleep.
      std::this_thread::sleep_for(200ms);  // now the backend changes, or the engine ends
      std::promise<void> made;
      // Calls the engine from the callback and waits for the outcome, good or bad. There may be
      // only one, as a second set_value would throw.
      engine->CreateKQVManager(
          "bob", [&](const auto&) { made.set_value(); }, [&](const WQXError&) { made.set_value(); });
      made.get_future().get();
      journal_.Add("waited");
    };
    auth->AddListener(listener);
    auth->Login();
    // When released, the test goes on while the listener still sleeps, so ReleaseKQVEngine below
    // meets it halfway.
    ASSERT_TRUE(journal_.WaitFor(released ? "waits" : "fake: login"));
    KQVEngine::ReleaseKQVEngine();
    // The callback has finished by the time the release returns. It refers to engine and other
    // locals, which go at the end of the round.
    EXPECT_EQ(journal_.Count("waited"), 1u);
    journal_.Clear();
  }
}

TEST_F(Engine, OutlivesWhatTheApplicationThrows) {
  const auto engine = Create();
  engine->GetSettingService()->SetAuthTokenCallback(
      [this](const std::string&, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& answer, int) {
        journal_.Add("token");
        // The answer is given before the exception, so it has to count in spite of it.
        answer->OnSuccess({"access", "refresh"});
        throw std::runtime_error("a token");
      });
  engine->Start(
      [this] {
        journal_.Add("start");
        throw std::runtime_error("a start");
      },
      nullptr);
  ASSERT_TRUE(journal_.WaitFor("start"));
  const auto manager = Manager(*engine, "ann");
  const auto thrower = std::make_shared<AuthJournal>(journal_);
  // Throws at each status change. This listener is added first, so the one after it and the login
  // event depend on the engine catching the exception.
  thrower->in_every_event = [] { throw std::runtime_error("a status"); };
  manager->GetAuthService()->AddListener(thrower);
  manager->GetAuthService()->AddListener(std::make_shared<AuthJournal>(journal_));
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("login"));
  service_.SetAnswer("/r/A/b", {});
  manager->Send(
      "A/b", [](nolm::idl::Encoder& out) { Write(out, Echo()); },
      [this](nolm::idl::Decoder&) -> bool {
        // Noted before the exception, so that the test knows the callback has run.
        journal_.Add("answer");
        throw std::runtime_error("an answer");
      },
      [](const auto&) {});
  ASSERT_TRUE(journal_.WaitFor("answer"));
  manager->GetSyncService()->AddSyncDataHandler(1, std::make_shared<DataHandler>(journal_));
  // The push needs the connection, so its arrival shows that the exception in the answer didn't
  // end it.
  service_.Push("ann", "hello");
  EXPECT_TRUE(journal_.WaitFor("push hello"));
}

TEST_F(Engine, LetsAUserInAgainWhoWasKickedOut) {
  const auto auth = LoggedIn(*Started(), "ann")->GetAuthService();
  service_.KickOut("ann", "bye");
  ASSERT_TRUE(journal_.WaitFor("kickout bye"));
  auth->Login();
  EXPECT_TRUE(journal_.WaitFor("login", 2));
}

// Nobody signs such a user in but the application: no other backend, and no other server.
TEST_F(Engine, LeavesAUserAloneWhoWasKickedOut) {
  EngineOptions options;
  options.request_limit = 50ms;
  options.backends[KqvEngineType::kMessaging].make = [this] {
    return std::make_shared<FakeBackend>(journal_);
  };
  const auto engine = Started(options);
  const auto ann = LoggedIn(*engine, "ann")->GetAuthService();
  service_.KickOut("ann", "bye");
  ASSERT_TRUE(journal_.WaitFor("kickout bye"));
  // The kickout is over, so a further question could only mean that the engine is trying to sign
  // the user in again.
  const auto questions = service_.Received("/cluster/getEndpoint").size();
  // Six times request_limit, so a new attempt would have had time to show.
  std::this_thread::sleep_for(300ms);
  EXPECT_EQ(service_.Received("/cluster/getEndpoint").size(), questions);
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kRoom);

  // Only new sign-ins are refused, so bob drives the engine to the other backend while ann is
  // still signed out there.
  service_.RefuseRegistrations(401, 1000);
  const auto bob = Manager(*engine, "bob")->GetAuthService();
  bob->Login();
  ASSERT_TRUE(journal_.WaitFor("fake: login"));
  bob->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  // The one login is bob's. Had the engine taken ann along, there would be two.
  EXPECT_EQ(journal_.Count("fake: login"), 1u);
  // Once she asks herself, she gets in through the backend that is in use by now.
  ann->Login();
  EXPECT_TRUE(journal_.WaitFor("fake: login", 2));
}

TEST_F(Engine, AsksAgainForAUserWhomTheBackendRefuses) {
  // Takes the last word of each error line: "the disk is full\n" gives "full\n", the message of
  // the fake's refusal.
  zunaloop::SetLogSettings({.prefix = {}, .handler = [this](int level, const std::string& line) {
                              if (level == zunaloop::kError) journal_.Add(line.substr(line.rfind(' ') + 1));
                            }});
  // Gives a function that makes backends, each with its own count of refusals.
  const auto make = [this](int refusals) {
    return [this, refusals] {
      const auto backend = std::make_shared<FakeBackend>(journal_);
      backend->refusals = refusals;
      return backend;
    };
  };
  EngineOptions options;
  options.login_limit = 50ms;
  // Three refusals, then the fourth call makes the user. The engine has to ask again by itself,
  // and write its error once instead of three times.
  options.backends = {{KqvEngineType::kRoom, {make(3)}}};
  Manager(*Started(options), "ann")->GetAuthService()->Login();
  EXPECT_TRUE(journal_.WaitFor("fake: login"));
  EXPECT_EQ(journal_.Count("full\n"), 1u) << "one line for one cause";
  KQVEngine::ReleaseKQVEngine();
  journal_.Clear();

  // The first backend goes on refusing for the whole test, so the engine has to give the other one
  // a turn though no login was even tried.
  options.backends = {{KqvEngineType::kRoom, {make(INT_MAX)}}, {KqvEngineType::kMessaging, {make(0)}}};
  Manager(*Started(options), "ann")->GetAuthService()->Login();
  EXPECT_TRUE(journal_.WaitFor("fake: login"));
  EXPECT_EQ(KQVEngine::GetEngineType(), KqvEngineType::kMessaging);
}

TEST_F(Engine, LetsAUserInWhoSignedOutWhileTheBackendMadeHim) {
  const auto backend = std::make_shared<FakeBackend>(journal_);
  // MakeUser now leaves its answer in make, so the calls below happen while the engine has no user
  // of the backend yet.
  backend->makes = false;
  EngineOptions options;
  options.backends = {{KqvEngineType::kRoom, {[backend] { return backend; }}}};
  const auto auth = Manager(*Started(options), "ann")->GetAuthService();
  ASSERT_TRUE(journal_.WaitFor("fake: user"));
  auth->AddListener(std::make_shared<AuthJournal>(journal_));
  auth->Login();
  // Has to be confirmed although there is nobody to log out in the backend.
  auth->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  auth->Login();
  backend->makes = true;
  // The user arrives after login, logout and login. The last wish counts, so he is signed in.
  std::exchange(backend->make, nullptr)();
  EXPECT_TRUE(journal_.WaitFor("login"));
}

TEST_F(Engine, ReleasesAUserBehindTheBackendThatMakesHim) {
  const auto backend = std::make_shared<FakeBackend>(journal_);
  backend->makes = false;
  EngineOptions options;
  options.backends = {{KqvEngineType::kRoom, {[backend] { return backend; }}}};
  const auto engine = Started(options);
  Manager(*engine, "ann");
  ASSERT_TRUE(journal_.WaitFor("fake: user"));
  engine->ReleaseKQVManager("ann", Tell("gone"), nullptr);
  // A short while in which a release that didn't wait for the backend would report "gone".
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(journal_.Count("gone"), 0u);
  std::exchange(backend->make, nullptr)();
  ASSERT_TRUE(journal_.WaitFor("gone"));
  // The user made too late for his manager still has to be ended, and just once, before the
  // release is confirmed.
  EXPECT_EQ(journal_.Count("fake: user ends"), 1u);
}

TEST_F(Engine, EndsThoughABackendDoesNotAnswer) {
  std::promise<void> end;
  // Replaces the deleter and holds the backend's end until the test allows it. Were
  // ReleaseKQVEngine to wait for it, 20 seconds would pass and the check would fail.
  const auto destroy = [&](FakeBackend* backend) {  // its destructor waits too
    EXPECT_EQ(end.get_future().wait_for(20s), std::future_status::ready);
    delete backend;
    journal_.Add("fake: gone");
  };
  EngineOptions options;
  options.release_limit = options.create_limit = 100ms;
  options.backends = {{KqvEngineType::kRoom, {[&] {
                         const std::shared_ptr<FakeBackend> backend(new FakeBackend(journal_), destroy);
                         // Logout and both kinds of End are kept unanswered, so the release can go
                         // on only by its time limits.
                         backend->answers = false;
                         return backend;
                       }}}};
  const auto engine = Started(options);
  const auto manager = Manager(*engine, "ann");
  manager->GetAuthService()->Login();
  ASSERT_TRUE(journal_.WaitFor("fake: login"));
  KQVEngine::ReleaseKQVEngine();
  // Comes after ReleaseKQVEngine has returned, which proves that it didn't wait for the
  // destructor.
  end.set_value();
  EXPECT_TRUE(journal_.WaitFor("fake: gone"));

  // The test still holds the released engine and one of its managers. Their calls have to be
  // harmless: they report an error, false or null.
  engine->Start(nullptr, TellFailure("late"));
  EXPECT_TRUE(journal_.WaitFor("late -100002 [KQVEngine] NOT INIT"));
  EXPECT_FALSE(engine->IsStarted());
  EXPECT_FALSE(engine->GetKQVManager("ann"));
  EXPECT_EQ(KQVEngine::GetKQVEngine(), nullptr);
  EXPECT_EQ(KQVEngine::CreateKQVEngine(KqvEngineType::kNone), nullptr);
  manager->GetAuthService()->Logout(nullptr, TellFailure("out"));
  EXPECT_TRUE(journal_.WaitFor("out -100003 [KQVEngine] SHUTTING DOWN"));
}

TEST_F(Engine, RefusesCallsOnceItHasFailedAndIsReleasedAsEver) {
  EngineOptions options;
  options.backends = {{KqvEngineType::kRoom,
                       {[]() -> std::shared_ptr<wqx::Backend> { throw std::runtime_error("a backend"); }}}};
  Started(options);
  // Two pointers: the one that KQVEngine keeps and the one just returned here. A thread still
  // holding the engine would make it three.
  EXPECT_TRUE(Until([] { return KQVEngine::GetKQVEngine().use_count() == 2; }))
      << "nor does its thread hold it";
  KQVEngine::GetKQVEngine()->CreateKQVManager("ann", nullptr, TellFailure("ann"));
  EXPECT_TRUE(journal_.WaitFor("ann -100002 [KQVEngine] NOT INIT"));
  KQVEngine::ReleaseKQVEngine();
  // After the release, the same process can start a new engine and sign a user in.
  LoggedIn(*Started(), "ann");
}

// Module, listener and token callback each own the engine, which owns them in turn. Unless the
// release drops them, these cycles keep everything alive.
TEST_F(Engine, LetsGoOfWhatItWasGiven) {
  struct Listener final : KQVEngineListener {
    void OnDBError(const std::string&, const WQXError&) override {}
    std::shared_ptr<KQVEngine> engine;
  };
  const auto backend = std::make_shared<FakeBackend>(journal_);
  backend->makes = false;
  EngineOptions options;
  options.release_limit = 100ms;
  options.backends = {{KqvEngineType::kRoom, {[backend] { return backend; }}}};
  const auto engine = Create(options);
  const auto module = std::make_shared<TestModule>("m", journal_);
  // Holds the engine and never reports success, yet the creation of the user below has to come to
  // its end.
  module->init = [engine](const SuccessFunction&) {};
  engine->RegisterModule(module);
  const auto listener = std::make_shared<Listener>();
  listener->engine = engine;
  engine->SetListener(listener);
  engine->GetSettingService()->SetAuthTokenCallback(
      [engine](const std::string&, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>&, int) {});
  engine->Start(Tell("start"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("start"));
  Manager(*engine, "ann");
  ASSERT_TRUE(journal_.WaitFor("fake: user"));
  KQVEngine::ReleaseKQVEngine();
  // Runs an answer for which no engine waits any more. It has to do no harm, and it empties make,
  // which held the user and with him the backend.
  std::exchange(backend->make, nullptr)();  // too late
  EXPECT_EQ(module.use_count(), 1);
  EXPECT_EQ(listener.use_count(), 1);
  // The third pointer is this test's own. The copy in the token callback has to be gone together
  // with the settings.
  EXPECT_EQ(engine.use_count(), 3) << "here, in the module and in the listener";
}

TEST_F(Engine, TakesTheEleventhUserWhenAnotherHasSignedOut) {
  const auto engine = Started();
  // Creates u0 to u9, which is the limit of ten. They count although none of them has signed in.
  for (int i = 0; i < 10; ++i) Manager(*engine, "u" + std::to_string(i));
  const auto first = LoggedIn(*engine, "u0");
  first->GetSyncService()->AddSyncDataHandler(1, std::make_shared<DataHandler>(journal_));
  engine->CreateKQVManager("u10", nullptr, TellFailure("u10"));
  ASSERT_TRUE(journal_.WaitFor("u10 14 manager count must <= 10."));
  // Signing out gives up the place among the ten, though the test still holds the manager.
  first->GetAuthService()->Logout(Tell("out"), nullptr);
  ASSERT_TRUE(journal_.WaitFor("out"));
  // Otherwise LoggedIn would find the "login" line of u0 and not wait for u10.
  journal_.Clear();
  LoggedIn(*engine, "u10");
  // u10 has taken the place, so now the former user is the eleventh and is refused.
  engine->CreateKQVManager("u0", nullptr, TellFailure("u0"));
  ASSERT_TRUE(journal_.WaitFor("u0 14 manager count must <= 10."));

  // Who comes back finds everything as it was.
  engine->ReleaseKQVManager("u3", nullptr, nullptr);
  // With u3 gone there is room again, and u0 gets the very manager he had, with the sync handler
  // added at the start of the test.
  EXPECT_EQ(Manager(*engine, "u0"), first);
  first->GetAuthService()->Login();
  service_.Push("u0", "hello");
  EXPECT_TRUE(journal_.WaitFor("push hello"));
}

// Passes the last word of each error line to a function, with the line break: a log line ending in
// "a 1" gives "1\n".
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
                             // Makes the handler slow, so that lines would overlap or overtake
                             // each other if they weren't handed over one by one.
                             std::this_thread::sleep_for(1ms);
                             journal_.Add(line);
                             // An exception in the handler mustn't cost the line after it: "3\n"
                             // is still expected.
                             if (line == "2\n") throw std::runtime_error("full");
                           }));
  for (const char* text : {"1", "2", "3"}) log(text);
  // The three lines from before are expected in the journal, while "4", logged without a handler,
  // isn't.
  KQVEngine::SetLogHandler(KQVLogLevel::warning, nullptr);
  log("4");
  KQVEngine::SetLogHandler(KQVLogLevel::warning, std::make_shared<LogJournal>([&](const std::string& line) {
                             // The handler removes itself while it is running. This would hang if
                             // the removal waited for the running call to end.
                             KQVEngine::SetLogHandler(KQVLogLevel::warning, nullptr);
                             journal_.Add(line);
                           }));
  log("5");
  ASSERT_TRUE(journal_.WaitFor("5\n"));
  EXPECT_EQ(journal_.Lines(), std::vector<std::string>({"1\n", "2\n", "3\n", "5\n"}));
}

TEST_F(Engine, MayRunUntilTheProcessEnds) {
  // In this style the child process starts the test anew instead of going on from a fork, which
  // matters because this process already has several threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_during_login = [this] {
    const auto engine = Started();
    Manager(*engine, "ann")->GetAuthService()->Login();
    // std::exit doesn't destroy locals or the fixture, so data_ gets no chance to clean up after
    // itself. Its path is handed over here instead.
    last_folder = data_.path;
    // Exits while a login is under way and the engine is unreleased. The code is 0 only if no
    // check has failed so far.
    std::exit(HasFailure());
  };
  EXPECT_EXIT(exit_during_login(), testing::ExitedWithCode(0), "");
}

// Every way in and out at once, also while users change to another backend. Each round ends in another place:
// in a callback of the engine, of a login or of a request, or outside. Every call has one outcome.
TEST_F(Engine, EndsAnywhereAtAnyTime) {
  platform::MainQueue().Post([] {});  // its thread stays
  // Each round has to come back to this number, or a thread of the engine has been left behind.
  const auto before = CountThreads();
  for (int round = 0; round < 100; ++round) {
    // Places 0, 1 and 2 release the engine in the callback of the start, of a creation or of a
    // request; 3 and 4 release it from this thread. A hundred rounds give each place twenty.
    const int place = round % 5;
    const bool outside = place > 2;
    EngineOptions options;
    // Among the rounds that end outside, every third number changes its backend too, for example 3
    // and 9.
    if (outside && round % 3 == 0) {
      options.login_limit = 1ms;
      options.backends[KqvEngineType::kMessaging].make = [this] {
        return std::make_shared<FakeBackend>(journal_);
      };
    }
    // Only for "end", so that the wait below can't be met by a line from an earlier round.
    Journal journal;
    const auto engine = Create(options);
    // Each call() opens one and gives the function that closes it. None may be open after the
    // round.
    OpenCalls call;
    // Releases the engine from inside a callback, so the release mustn't wait for that same
    // callback. With three users it may be called more than once in a round.
    const auto end_in = [&](int here) {
      if (here != place) return;
      KQVEngine::ReleaseKQVEngine();
      journal.Add("end");
    };
    const auto use = [&](const std::shared_ptr<KQVManager>& manager) {
      const auto auth = manager->GetAuthService();
      const auto listener = std::make_shared<AuthJournal>(journal_);
      listener->in_every_event = [&, ex = std::dynamic_pointer_cast<KQVManagerEx>(manager)] {
        // Nobody may be there to carry it.
        const nolm::base::Outcome<int> outcome(
            nullptr,
            [&end_in, request = call()](int) {
              // Closed before the release, so that the call counts as settled wherever the round
              // ends.
              request();
              end_in(2);
            },
            0);
        // Answer and error lead to the same outcome. If both functions are dropped uncalled, the
        // outcome still has to close the call.
        ex->Send(
            "A/b", [](nolm::idl::Encoder& out) { Write(out, Echo()); },
            [outcome](nolm::idl::Decoder&) { return outcome.Fail(0); },
            [outcome](const nolm::base::ErrorResult&) { outcome.Fail(0); });
      };
      auth->AddListener(listener);
      auth->Login();
      // Only in rounds that end outside and divide by four, such as 4 and 8, does the user sign
      // out right after signing in.
      if (!outside || round % 4 != 0) return;
      const auto logout = call();
      // Both callbacks close the same call, whichever of them comes.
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
    // Three threads create their users at once, possibly while the start is still under way or the
    // engine is ending. A refusal counts as an outcome too.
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
        // In odd rounds that end outside, each user is released as well. The pause grows from 1 ms
        // in round 3 to 33 ms in round 99, so the release meets the user at different stages.
        if (!outside || round % 2 == 0) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(round / 3));
        const auto release = call();
        engine->ReleaseKQVManager(uid, release, release);
      });
    }
    for (auto& user : users) user.join();
    if (outside) {
      // From 1 ms in round 3 to 49 ms in round 99, so that the engine ends at another moment each
      // time.
      std::this_thread::sleep_for(std::chrono::milliseconds(round / 2));
      KQVEngine::ReleaseKQVEngine();
    } else {
      // Written after the release inside the callback has returned, so a release that hangs there
      // shows here.
      ASSERT_TRUE(journal.WaitFor("end"));
    }
    // The callbacks refer to call, journal and other locals of the round, so the threads have to
    // be gone before these are destroyed. Only then is the count of open calls final.
    ASSERT_TRUE(WaitForThreads(before)) << CountThreads() << " threads in round " << round;
    EXPECT_EQ(call.Count(), 0) << "calls without an outcome in round " << round;
  }
}

}  // namespace
}  // namespace tessmar::kqv
