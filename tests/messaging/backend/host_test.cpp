// The messaging engine as a host runs it by itself.
#include <gtest/gtest.h>

#include <future>

#include "messaging/backend/run_on_thread.h"
#include "messaging/backend/wqx_engine_ex.h"
#include "messaging/backend/wqx_engine_impl.h"
#include "messaging/engine/wqx_engine.h"
#include "tests/messaging/backend/long_link_world.h"
#include "tests/support/last_moments.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Concat;
using Lines = std::vector<std::string>;

// The buffer holds 16 bytes because Linux limits a thread name to 15 characters and the closing
// null, so no name is too long for it. The expectations compare the result with names such as
// "xoj.cb".
std::string ThreadName() {
  char name[16];
  pthread_getname_np(pthread_self(), name, sizeof(name));
  return name;
}

/// Notes its hooks in a journal that all share.
struct Module final : WQXModuleInfo, WQXModuleEventHandler, std::enable_shared_from_this<Module> {
  Module(std::string name, Journal& journal) : name(std::move(name)), journal(journal) {}

  std::string GetModuleName() override { return name; }
  // One object is both the module's description and its event handler. shared_from_this() needs a
  // shared_ptr that already owns the module, so a module has to be built with make_shared and not
  // on the stack.
  std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() override { return shared_from_this(); }
  void OnBeforeEngineStart(const std::string& app_id) override { Note("before start " + app_id); }
  void OnEngineStarted() override { Note("started"); }
  // The protocols are filled in here, so OnGetSyncProtocolInfo() returns an empty list until the
  // first user is about to be made. The results of the two engine calls don't matter: what counts
  // is that they come back, which they couldn't if the engine held a plain lock around this hook.
  void OnBeforeManagerCreate(const WQXUserId& user) override {
    protocols = {{"synca", 70, "room", 0}};  // it doesn't know them any earlier
    Note("before " + user.uid);
    WQXEngine::GetWQXEngine()->GetWQXManager(user);  // hooks may use the engine
    WQXEngine::CreateWQXEngine();
  }
  // Of the two overloads this one stays empty. The one below takes plain functions and writes the
  // "init" line that the tests look for.
  void OnInitModuleForUser(const WQXUserId&, const std::shared_ptr<WQXModuleEventHandlerCallback>&,
                           const std::shared_ptr<WQXServiceProvider>&) override {}
  // Answers at once for any user but "stuck", whose making stays open until a test calls the
  // stored answer. The ending " with all" shows that both the request and the sync service were
  // there by the time of this hook.
  void OnInitModuleForUser(const WQXUserId& user, SuccessFunction on_success, FailureFunction,
                           const std::shared_ptr<WQXServiceProvider>& services) override {
    Note(Concat("init ", user.uid,
                services->GetRpcService() && services->GetSyncService() ? " with all" : ""));
    // The journal line is written before the answer is stored, so a test that has just seen "init
    // stuck" can't yet count on answer being set.
    if (user.uid == "stuck")
      answer = on_success;
    else
      on_success();
  }
  // Code 0 means that the user was made. Otherwise the code and text follow the name, as in "made
  // stuck 10 engine impl is null.".
  void OnManagerCreateFinished(const WQXUserId& user, const WQXError& error) override {
    Note(error.code == 0 ? "made " + user.uid
                         : Concat("made ", user.uid, " ", error.code, " ", error.developerMessage));
  }
  void OnReleaseManager(const WQXUserId& user) override { Note("release " + user.uid); }
  void OnAppDidEnterBackground() override { Note("background"); }
  void OnAppWillEnterForeground() override { Note("foreground"); }
  void OnEngineReleased() override { Note("released"); }
  std::shared_ptr<WQXAuthHandler> OnGetAuthHandler(const WQXUserId&) override { return nullptr; }
  std::vector<WQXSyncProtocolInfo> OnGetSyncProtocolInfo() override { return protocols; }

  void Note(const std::string& what) { journal.Add(name + " " + what); }

  const std::string name;
  // A reference, so the journal must outlive the module and whatever hooks the engine still calls
  // on it.
  Journal& journal;
  std::vector<WQXSyncProtocolInfo> protocols;
  SuccessFunction answer;
};

/// Notes what is pushed to it.
struct Handler final : WQXSyncPlusPackageDataHandler {
  explicit Handler(Journal& journal) : journal(journal) {}
  std::vector<std::int32_t> OnSupportTypes() override { return {70000}; }
  std::string OnGetTag() override { return "handler"; }
  void OnReceived(const std::vector<WQXSyncData>& items, const WQXSyncDataExtend&,
                  const std::shared_ptr<WQXSyncPlusAck>& ack) override {
    for (const auto& item : items) journal.Add("pushed " + item.data);
    // One acknowledgement covers the whole batch, and it is given after all its items are in the
    // journal.
    ack->OnSuccess();
  }
  Journal& journal;
};

// Gives each test a world with a service and a data folder, and a journal through which callbacks
// on other threads report back. Create() leaves the engine unstarted, so that a test can register
// modules in between: after Start() they are turned away with code 3.
struct HostedEngine : testing::Test, LongLinkWorld {
  // The body runs before the members and bases are destroyed, so callbacks that the release sets
  // off still find the journal and the service. For an engine that the test has released already
  // this is a second release, which has to be harmless.
  ~HostedEngine() override { WQXEngine::ReleaseWQXEngine(); }

  // The token callback answers on the spot with a fixed pair and leaves a "token?" line, by which
  // a test can tell whether a login got as far as asking. Tests that need another answer replace
  // the callback afterwards.
  std::shared_ptr<WQXEngine> Create() {
    const auto engine = WQXEngine::CreateWQXEngine();
    const auto settings = engine->GetSettingService();
    Fill(*settings);
    settings->SetAuthTokenCallback([this](const WQXUserId& user, const auto& reply, auto reason) {
      journal.Add(Concat("token? ", user.uid, " ", reason));
      reply->OnSuccess({"access", "refresh"});
    });
    return engine;
  }
  // IsStarted() is checked before the wait, so the engine has to count as started as soon as
  // Start() returns and not just when the callback comes. A failure is noted under the same word,
  // "start", so the wait ends with it too.
  void Start(WQXEngine& engine) {
    engine.Start([this] { journal.Add("start"); }, Failed("start"));
    EXPECT_TRUE(engine.IsStarted());
    journal.With("start", 1);
  }
  // Turns the asynchronous making into a blocking call that returns null for a refusal. The
  // lambdas may refer to locals because the function doesn't return before one of them has run.
  // Two outcomes for one call would set the promise twice, which throws. It must not be called on
  // the callback thread, since it would wait there for a callback on that same thread.
  std::shared_ptr<WQXManager> MakeUser(WQXEngine& engine, const WQXUserId& user,
                                       const WQXEngine::BizParams& params = {}) {
    std::promise<std::shared_ptr<WQXManager>> made;
    engine.CreateWQXManager(
        user, params, [&](const auto& manager) { made.set_value(manager); },
        [&](const WQXError& error) {
          // The failure is noted before the promise is set, so its line is in the journal by the
          // time MakeUser() returns and tests may read it without waiting.
          Failed("make")(error);
          made.set_value(nullptr);
        });
    return made.get_future().get();
  }
  // Builds a callback that writes the word, the code and the developer's message, as in "make 12
  // engine not start.". The word is copied into it because the callback runs after the caller's
  // string is gone.
  FailureFunction Failed(const std::string& what) {
    return [this, what](const WQXError& error) {
      journal.Add(Concat(what, " ", error.code, " ", error.developerMessage));
    };
  }

  Journal journal;
};

TEST_F(HostedEngine, ExistsOnceForCallersWhoKnowItsVersion) {
  EXPECT_EQ(::CreateWQXEngine(nullptr), nullptr);
  // The trailing space is enough for a refusal, so the version has to match in full. A refused
  // call leaves no engine behind either, as the next check shows.
  EXPECT_EQ(::CreateWQXEngine("8604429 "), nullptr);
  EXPECT_EQ(::GetWQXEngine(), nullptr);
  EXPECT_FALSE(::RegisterWQXModule(nullptr));
  const auto engine = ::CreateWQXEngine("8604429");
  EXPECT_EQ(::CreateWQXEngine("8604429"), engine);
  // This engine gets no settings, as Create() isn't used, so the start fails with 13. The engine
  // then still counts as not started, which gives the 12 below.
  engine->Start([] {}, Failed("start"));
  EXPECT_EQ(journal.With("start", 1), Lines{"start 13 appKey is empty"});
  engine->CreateWQXManager({"u", "d"}, {}, nullptr, Failed("make"));
  EXPECT_EQ(journal.With("make", 1), Lines{"make 12 engine not start."});
}

TEST_F(HostedEngine, ModulesGoThroughTheLifeOfTheEngineAndItsUsers) {
  const auto engine = Create();
  for (const char* name : {"room", "chat"})
    EXPECT_EQ(engine->RegisterModule(std::make_shared<Module>(name, journal)).code, 0);
  Start(*engine);
  EXPECT_EQ(engine->RegisterModule(std::make_shared<Module>("late", journal)).code, 3);

  // A module that doesn't answer for one user holds up nobody else.
  engine->CreateWQXManager({"stuck", "d"}, {}, nullptr, Failed("make"));
  const auto manager = MakeUser(*engine, {"u", "d"});
  ASSERT_TRUE(manager);
  // The first making of "stuck" is still open, so a second one is refused at once instead of
  // queuing behind it. The first isn't disturbed and gets its own outcome when the engine is
  // released.
  EXPECT_EQ(MakeUser(*engine, {"stuck", "d"}), nullptr);
  EXPECT_EQ(journal.With("make"), Lines{"make 14 another create is doing."});
  // "stuck" is missing from the list because his making hasn't finished.
  EXPECT_EQ(engine->GetUserIds(), std::vector<WQXUserId>({{"u", "d"}}));
  // Both modules name the protocol 70 for the same user, yet the settings hold it once.
  EXPECT_EQ(engine->GetSettingService()->GetSyncProtocolSetting().size(), 1u) << "which all want";
  engine->OnAppDidEnterBackground();
  // Waits for the line of each of the two modules, so that "chat background" is sure to stand
  // before "chat release u" in the order checked at the end.
  journal.With("background", 2);
  ASSERT_TRUE(MakeUser(*engine, {"u", "d"}));  // the same again, without hooks
  engine->ReleaseWQXManager(
      {"u", "d"}, [this] { journal.Add("left"); }, Failed("release"));
  // The user is gone for callers as soon as the release call returns, before its callback has been
  // waited for.
  EXPECT_EQ(engine->GetWQXManager({"u", "d"}), nullptr);
  journal.With("left", 1);
  engine->ReleaseWQXManager({"u", "d"}, nullptr, Failed("release"));
  // The code is part of what is looked for because the modules write lines with the word "release"
  // as well.
  EXPECT_EQ(journal.With("release 16", 1), Lines{"release 16 manager not exist."});
  WQXEngine::ReleaseWQXEngine();
  // Hooks of one module, in order. The release ends the open making of "stuck": the module first
  // hears of his release and then that making him failed with 10, while the application's own
  // callback gets 16.
  EXPECT_EQ(
      journal.With("chat"),
      (Lines{"chat before start d", "chat started", "chat before stuck", "chat init stuck with all",
             "chat before u", "chat init u with all", "chat made u", "chat background", "chat release u",
             "chat release stuck", "chat made stuck 10 engine impl is null.", "chat released"}));
  EXPECT_EQ(journal.With("make").back(), "make 16 manager not exist.");  // who was stuck until then
}

// Modules call the engine from their hooks, most of which run on the business thread.
TEST_F(HostedEngine, ReportsOnTheCallbackThreadWhereverItIsCalled) {
  const auto engine = Create();
  Start(*engine);
  // Takes any arguments, so that one lambda serves as a success callback without arguments, as one
  // with a manager and as a failure callback.
  const auto note = [this](const auto&...) { journal.Add("result on " + ThreadName()); };
  WQXRunOnThread(
      "[test]",
      [&] {
        // The engine is running already, and starting it again still reports success. With the
        // user who is made and the unknown one who can't be released, that gives the three results
        // awaited below.
        engine->Start(note, nullptr);
        engine->CreateWQXManager({"u", "d"}, {}, note, nullptr);
        engine->ReleaseWQXManager({"nobody", "d"}, nullptr, note);
      },
      WQXThreadService::BIZ);
  EXPECT_EQ(journal.With("result", 3), Lines(3, "result on xoj.cb"));
}

TEST_F(HostedEngine, AUserWhoIsFoundWhileHeIsMadeCanSendAtOnce) {
  const auto engine = Create();
  Start(*engine);
  constexpr std::size_t kUsers = 10;
  // Ten users at a time is the limit, and none is released here.
  for (std::size_t n = 0; n < kUsers; ++n) {
    const WQXUserId user{Concat("u", n), "d"};
    engine->CreateWQXManager(
        user, {}, [](const auto& manager) { manager->GetAuthService()->Login(); }, Failed("make"));
    // Polls instead of waiting for the success callback, so the upload may be handed in while the
    // user is still being made and before the callback has called Login(). It must be kept until
    // it can be sent, not refused.
    std::shared_ptr<WQXFileService> files;
    while (!files)
      if (const auto manager = engine->GetWQXManager(user)) files = manager->GetFileService();
    files->Upload(
        {.content = "x", .biz_type = "im"}, nullptr, nullptr, [this](const auto&) { journal.Add("sent"); },
        Failed("not sent"));
  }
  EXPECT_EQ(journal.With("sent", kUsers), Lines(kUsers, "sent"));
}

TEST_F(HostedEngine, PushedDataReachesWhoRegisteredForIt) {
  const auto engine = Create();
  engine->RegisterModule(std::make_shared<Module>("room", journal));  // who wants "synca"
  Start(*engine);
  // The engine runs already, so this applies to users made later. The user below gets 70 from the
  // module and 72 from here; nobody has named 71, so a handler for it is refused.
  engine->GetSettingService()->AddSyncProtocolSetting(
      {{"syncb", 72, "late", 0}});  // for who comes from now on
  const auto manager = MakeUser(*engine, {"u", "d"});
  const auto sync = manager->GetSyncService();
  const auto handler = std::make_shared<Handler>(journal);
  EXPECT_TRUE(sync->AddSyncDataHandler(72, handler));
  EXPECT_FALSE(sync->AddSyncDataHandler(71, handler)) << "nobody serves it";
  EXPECT_FALSE(sync->AddSyncTopicEventListener("nothing", nullptr));
  EXPECT_TRUE(sync->AddSyncDataHandler(70, handler));
  // Published before the user signs in, so the service has to keep the item and deliver it after
  // the login.
  service.Publish("u", "one");
  manager->GetAuthService()->Login();
  EXPECT_EQ(journal.With("pushed", 1), Lines{"pushed one"});
  EXPECT_TRUE(sync->RemoveSyncDataHandler(70, handler));
  WQXEngine::ReleaseWQXEngine();
  // The test still holds the sync service after the engine is gone. Such a leftover object answers
  // false.
  EXPECT_FALSE(sync->AddSyncDataHandler(70, handler));
}

// A user may be had as soon as his making has begun.
TEST_F(HostedEngine, WhoSignsInWhileHeIsBeingMadeMissesNothing) {
  const auto engine = Create();
  const auto module = std::make_shared<Module>("room", journal);
  engine->RegisterModule(module);
  Start(*engine);
  service.Publish("stuck", "one");
  engine->CreateWQXManager({"stuck", "d"}, {}, nullptr, Failed("make"));
  journal.With("init stuck", 1);
  const auto manager = engine->GetWQXManager({"stuck", "d"});
  EXPECT_TRUE(manager->GetSyncService()->AddSyncDataHandler(70, std::make_shared<Handler>(journal)));
  manager->GetAuthService()->Login();
  // Sends an empty task through the business thread after the login and reports back on the
  // callback thread. Without this step the check for "token?" could pass just because the login
  // hadn't had its turn yet.
  WQXRunOnThreadWithCB(
      "[test]", HoldWQXEngine()->GetWQXManagerEx({"stuck", "d"}), [] {}, WQXThreadService::BIZ,
      [this] { journal.Add("behind the login"); }, WQXThreadService::CB);
  journal.With("behind the login", 1);
  EXPECT_TRUE(journal.With("token?").empty()) << "it waits for his store";
  // Answers for the module from the test's own thread, after the hook has long returned. The
  // making can then finish and the waiting login goes on, which brings the item published at the
  // start.
  module->answer();
  EXPECT_EQ(journal.With("pushed", 1), Lines{"pushed one"});
}

TEST_F(HostedEngine, ModulesHearOfEveryUserAndServeThoseWhoNeedMoreThanRequests) {
  const auto engine = Create();
  engine->RegisterModule(std::make_shared<Module>("chat", journal));
  Start(*engine);
  EXPECT_TRUE(MakeUser(*engine, {"u", "d"}, {{"only_need_rpc", ""}}));
  EXPECT_EQ(MakeUser(*engine, {"../u", "d"}), nullptr);
  WQXEngine::ReleaseWQXEngine();
  // "u" asked for requests alone, so the module gets no "init" for him but hears the rest. For
  // "../u" the folder fails before any "init"; he is reported with "before" and a failed "made",
  // and gets no "release".
  EXPECT_EQ(journal.With("chat"),
            (Lines{"chat before start d", "chat started", "chat before u", "chat made u", "chat before ../u",
                   "chat made ../u 14 init directorys failed", "chat release u", "chat released"}));
}

struct EngineListener : WQXEngineListener {
  void OnDBUpgradeStart(const WQXUserId&) override {}
  void OnDBUpgradeProgress(const WQXUserId&, double) override {}
  void OnDBError(const WQXUserId&, const WQXError&) override {}
};

TEST_F(HostedEngine, ItsPartsReachAllThatAUserHas) {
  const auto engine = Create();
  const auto listener = std::make_shared<EngineListener>();
  engine->SetListener(listener);
  Start(*engine);
  ASSERT_TRUE(MakeUser(*engine, {"u", "d"}, {{"key", "value"}}));
  const auto user = HoldWQXEngine()->GetWQXManagerEx({"u", "d"});
  EXPECT_EQ(user->GetBizParams(), WQXEngine::BizParams({{"key", "value"}}));
  EXPECT_EQ(user->GetSettingServiceEx()->GetAppID(), "d");
  // The user keeps a weak reference, so it is the local variable that keeps the listener alive.
  EXPECT_EQ(user->GetListener().lock(), listener);
  EXPECT_TRUE(user->GetRYXService()->GetUserAgent());
  EXPECT_EQ(user->GetGlobalDataPath(), data.path);
  EXPECT_EQ(user->GetUserDataPath(), "u@d");

  using Threads = WQXThreadService;
  // Builds a task that writes 1 if it runs on the given thread. The inner lambda copies the word,
  // the type and the shared pointer to the user, as it runs after note() has returned.
  const auto note = [&](const std::string& what, Threads::Type type) {
    return [=, this] { journal.Add(Concat(what, " ", user->CurrentlyOnThread(type))); };
  };
  user->MarkDBMailformed();
  WQXRunOnThreadWithCB("[test]", user, note("task", Threads::IO), Threads::IO, note("back", Threads::CB),
                       Threads::CB);
  EXPECT_EQ(journal.With("back", 1), Lines{"back 1"});
  // After the database has been marked as broken, this call moves the user to a fresh folder:
  // "u@d" becomes "u@d_1".
  EXPECT_TRUE(user->ValidateUserPath());
  EXPECT_EQ(user->GetUserDataPath(), "u@d_1");
  WQXRunDelayOnThread("[test]", user, note("task", Threads::TIMER), Threads::TIMER, 1);
  // One line is from the task on the IO thread and one from the delayed task on the timer thread.
  EXPECT_EQ(journal.With("task", 2), (Lines{"task 1", "task 1"}));
  WQXRunOnThread("[test]", note("own", Threads::BIZ), Threads::BIZ);
  journal.With("own", 1);

  WQXEngine::ReleaseWQXEngine();
  // Once the engine is released, tasks are dropped, whether bound to a user or not. The user
  // object that the test still holds answers with null and an empty path.
  WQXRunOnThread("[test]", user, note("late", Threads::BIZ), Threads::BIZ);
  WQXRunOnThread("[test]", note("late", Threads::BIZ), Threads::BIZ);
  EXPECT_TRUE(journal.With("late").empty());
  EXPECT_EQ(user->GetThreadService(), nullptr);
  EXPECT_EQ(user->GetUserDataPath(), "");
}

TEST_F(HostedEngine, TheEleventhUserIsRefused) {
  const auto engine = Create();
  Start(*engine);
  EXPECT_EQ(MakeUser(*engine, {"", "d"}), nullptr);
  EXPECT_EQ(MakeUser(*engine, {"../u", "d"}), nullptr);
  // "user-0" to "user-9" are ten users, so "user-10" is one too many. The two who were refused
  // above don't use up a place.
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(MakeUser(*engine, {Concat("user-", i), "d"}));
  EXPECT_EQ(MakeUser(*engine, {"user-10", "d"}), nullptr);
  EXPECT_EQ(journal.With("make"), (Lines{"make 14 uid is empty.", "make 14 init directorys failed.",
                                         "make 14 manager count must <= 10."}));
}

TEST_F(HostedEngine, RequestsHaveTheHeadersThatWereAskedFor) {
  const auto engine = Create();
  Start(*engine);
  const auto manager = MakeUser(*engine, {"u", "d"}, {{"only_need_rpc", ""}});
  EXPECT_FALSE(manager->GetSyncService() || manager->GetUtService());
  manager->GetAuthService()->Login();
  const auto rpc = manager->GetRpcService();
  service.SetAnswer("/r/Echo/echo", {"answer"});
  // The caller's own "dt" loses to the one set for the data type: "j" arrives, not "x". The
  // parameter with an empty name doesn't keep the request from going out, and "K" arrives in the
  // case it was given.
  const WQXRpcRequestHeader header = {.dataType = 1, .kvParams = {{"dt", "x"}, {"", "y"}, {"K", "v"}}};
  rpc->Request(
      "/r/Echo/echo", "body", header,
      [this](const auto&, const std::string& body) {
        journal.Add(Concat("answer ", body, " on ", ThreadName()));
      },
      Failed("answer"));
  EXPECT_EQ(journal.With("answer", 1), Lines{"answer answer on xoj.cb"});
  const auto request = service.Received("/r/Echo/echo")[0];
  EXPECT_EQ(request.body, "body");
  EXPECT_EQ(request.metadata.at("dt"), "j");
  EXPECT_EQ(request.metadata.at("K"), "v");

  struct Listener : WQXPushListener {
    void OnPush(const std::string& body, const std::shared_ptr<WQXPushAckStatus>& ack) override {
      journal.Add("push " + body);
      ack->AckInvalid();
    }
    explicit Listener(Journal& journal) : journal(journal) {}
    Journal& journal;
  };
  // The test keeps no pointer to this listener, so the subscription has to hold it for the push to
  // arrive.
  rpc->Subscribe("/push/mine", std::make_shared<Listener>(journal));
  service.Push("u", "/push/mine", "hello");
  EXPECT_EQ(journal.With("push", 1), Lines{"push hello"});
  // The listener's AckInvalid() reaches the service as a 400 for this push.
  EXPECT_EQ(service.WaitFor("/push/mine 400").size(), 1u);

  // Fetched before the release on purpose: services that are still held must go on answering,
  // while the manager itself gives out null afterwards.
  const auto auth = manager->GetAuthService();
  engine->ReleaseWQXManager(
      {"u", "d"}, [this] { journal.Add("left"); }, Failed("release"));
  journal.With("left", 1);
  rpc->Request("/r/Echo/echo", "", {}, nullptr, Failed("late"));
  EXPECT_EQ(journal.With("late", 1), Lines{"late 20 rpc impl is null."});
  EXPECT_EQ(auth->GetNetType(), 100);
  EXPECT_EQ(manager->GetAuthService(), nullptr);
}

TEST_F(HostedEngine, WhoSignsOutAndLeavesInOneBreathHasSignedOut) {
  const auto engine = Create();
  Start(*engine);
  // The first round releases the user right after the logout, the second the whole engine. Neither
  // waits for the logout, which must still reach the service and report success. Both counts run
  // on over the rounds, so one logout is expected after the first and two after the second.
  for (const std::size_t logouts : {1, 2}) {
    const auto auth = MakeUser(*engine, {"u", "d"})->GetAuthService();
    auth->Login();
    while (auth->GetConnectionStatus() != WQXConnectionStatus::CsAuthed) std::this_thread::yield();
    auth->Logout([this] { journal.Add("out"); }, Failed("out"));
    logouts == 1 ? engine->ReleaseWQXManager({"u", "d"}, nullptr, nullptr) : WQXEngine::ReleaseWQXEngine();
    EXPECT_EQ(journal.With("out", logouts), Lines(logouts, "out"));
    EXPECT_EQ(service.WaitFor("/r/ServerLogin/logout", logouts).size(), logouts);
  }
}

// Signs in one user and notes what his file and speech jobs report, with the thread. He is made
// for requests alone, yet has both of these services.
struct HostedJobs : HostedEngine {
  HostedJobs() {
    engine = Create();
    Start(*engine);
    manager = MakeUser(*engine, {"u", "d"}, {{"only_need_rpc", ""}});
    files = manager->GetFileService();
    speech = manager->GetSpeechService();
    manager->GetAuthService()->Login();
  }

  /// Each notes what it hears behind a name.
  SuccessFunction Began(const std::string& name) {
    return [=, this] { journal.Add(Concat(name, " begins on ", ThreadName())); };
  }
  WQXFileService::OnProgress Progress(const std::string& name) {
    // The count lives in the lambda, hence mutable. A line reads like "up 1: 65536/100000 on
    // xoj.cb", so a missing or repeated progress call shows.
    return [=, this, calls = 0](const nolm::ryx::FileProgress& progress) mutable {
      journal.Add(Concat(name, " ", ++calls, ": ", progress.current_size, "/", progress.total_size, " on ",
                         ThreadName()));
    };
  }
  // Notes the reason and not the developer's message. Where the reason is empty, two spaces
  // remain, as in "fails 100002  on xoj.cb", and the expectations contain them.
  FailureFunction Fails(const std::string& name) {
    return [=, this](const WQXError& error) {
      journal.Add(Concat(name, " fails ", error.code, " ", error.reason, " on ", ThreadName()));
    };
  }
  // Returns the id of the task. With an empty one the service picks an id itself, which
  // FilesAndSpeechArrive checks.
  std::string Upload(const std::string& name, const std::string& id = "") {
    nolm::ryx::FileUploadTask task;
    task.biz_type = "im";
    // More than one step of 65536 bytes, so progress is reported twice: at 65536 and, after the
    // remaining 34464, at 100000.
    task.content = std::string(100'000, 'x');
    task.task_id = id;
    return files->Upload(
        task, Began(name), Progress(name),
        [=, this](const auto& result) {
          journal.Add(Concat(name, " is ", result.media_id, " on ", ThreadName()));
        },
        Fails(name));
  }
  std::string Speak(const std::string& name, const std::string& id = "") {
    nolm::service::RealtimeTranslateTask task;
    task.id = id;
    return speech->CreateStream(
        task, Began(name),
        [=, this](const auto& sentence) {
          journal.Add(Concat(name, " says ", sentence.text, " on ", ThreadName()));
        },
        [=, this] { journal.Add(Concat(name, " ends on ", ThreadName())); }, Fails(name));
  }

  std::shared_ptr<WQXEngine> engine;
  std::shared_ptr<WQXManager> manager;
  std::shared_ptr<WQXFileService> files;
  std::shared_ptr<WQXSpeechService> speech;
};

TEST_F(HostedJobs, FilesAndSpeechArrive) {
  EXPECT_FALSE(Upload("up").empty());
  EXPECT_EQ(journal.With("up ", 4), (Lines{"up begins on xoj.cb", "up 1: 65536/100000 on xoj.cb",
                                           "up 2: 100000/100000 on xoj.cb", "up is media-1 on xoj.cb"}));

  nolm::ryx::FileDownloadTask task;
  task.biz_type = "im";
  task.media_id = "media-1";
  task.task_id = "mine";
  task.result.target_file_ = data.path + "/file";
  EXPECT_EQ(files->Download(
                task, Began("down"), Progress("down"),
                [this](const auto& result) {
                  const auto bytes = nolm::base::ReadFile(result.target_file_);
                  journal.Add(bytes == std::string(100'000, 'x') ? "down is the same" : "down is another");
                },
                Fails("down")),
            "mine");
  EXPECT_EQ(journal.With("down ", 3),
            (Lines{"down begins on xoj.cb", "down 1: 100000/100000 on xoj.cb", "down is the same"}));

  const std::string id = Speak("speech");
  // Sent without waiting for "begins", so the stream has to keep the data until it is open. The 5
  // is the length of "hello".
  speech->SendStreamData(id, "hello", 5, true);
  EXPECT_EQ(journal.With("speech ", 3),
            (Lines{"speech begins on xoj.cb", "speech says hello on xoj.cb", "speech ends on xoj.cb"}));
}

TEST_F(HostedJobs, HaveOneOutcomeEach) {
  // Three lost replies keep the first upload busy, so that its id is still taken when the second
  // one comes and there is something left to cancel.
  service.Disturb("/r/FileUpload/pre", room_service::Reply::kLose, 3);
  Upload("first", "a");
  Upload("second", "a");
  // The second task fails without a "begins" line, and the first one with the same id runs on.
  EXPECT_EQ(journal.With("second", 1), Lines{"second fails 100002  on xoj.cb"});
  service.WaitFor("/r/FileUpload/pre");
  files->CancelTask("a");
  EXPECT_EQ(journal.With("first", 2),
            (Lines{"first begins on xoj.cb", "first fails 100010 file_task_cancel_error on xoj.cb"}));
  Speak("one", "s");
  Speak("two", "s");
  EXPECT_EQ(journal.With("two", 1), Lines{"two fails 100002  on xoj.cb"});
  speech->CancelStream("s");
  // A cancelled speech stream reports the same code and reason as a cancelled file.
  journal.With("one fails 100010 file_task_cancel_error", 1);
  files->Upload({}, nullptr, nullptr, nullptr, Fails("nothing"));
  EXPECT_EQ(journal.With("nothing", 1), Lines{"nothing fails 100002  on xoj.cb"});

  Upload("upload");
  Speak("speech");
  // The two older ones are "first" and "one"; jobs that were refused never began. So four lines
  // mean that both new jobs are running.
  journal.With("begins", 4);
  service.WaitFor("/r/FileUpload/pre", 2);  // else its connection may still want a token
  // The whole journal is compared below, so it must hold just what the release brings: a failure
  // for either job, and "left" after them.
  journal.Clear();
  engine->ReleaseWQXManager(
      {"u", "d"}, [this] { journal.Add("left"); }, nullptr);
  journal.With("left", 1);
  journal.With("speech f", 1);
  EXPECT_EQ(journal.Lines(),
            (Lines{"upload fails 100013  on xoj.cb", "speech fails 100013  on xoj.cb", "left"}));
  Upload("late");
  Speak("late");
  // These calls have no callback. For jobs and services that are gone they simply have to return.
  files->CancelTask("a");
  speech->SendStreamData("s", "x", 1, true);
  speech->CancelStream("s");
  EXPECT_EQ(journal.With("late", 2), Lines(2, "late fails 16  on xoj.cb"));
  EXPECT_FALSE(manager->GetFileService() || manager->GetSpeechService());
}

struct UsageListener : WQXUtListener {
  explicit UsageListener(Journal& journal) : journal(journal) {}
  void OnSuccessReport(const std::string&, const std::string& point, const WQXUtDimensions&) override {
    journal.Add("success " + point);
  }
  void OnFailReport(const std::string&, const std::string& point, std::int32_t code, const std::string& text,
                    const WQXUtDimensions& all) override {
    // at() throws for a missing key, so a failure report has to carry both dimensions, spelled as
    // they are here.
    journal.Add(Concat("fail ", point, " ", code, " ", text, " ", all.at("autolgin"), " ", all.at("device")));
  }
  void OnCountReport(const std::string&, const std::string&, double, const WQXUtDimensions&) override {}
  void OnStatRegister(const std::string&, const std::string& point,
                      const std::vector<std::string>& dimensions,
                      const std::vector<std::string>& measures) override {
    journal.Add(Concat("register ", point, " ", dimensions.size(), " ", measures.size()));
  }
  void OnStatReport(const std::string&, const std::string& point, const WQXUtDimensions& all,
                    const WQXUtMeasures&) override {
    journal.Add("stat " + point);
    // The session gets a line of its own, so that a test can look for "session-" apart from the
    // point that reported it.
    if (const auto session = all.find("session_id"); session != all.end()) journal.Add(session->second);
  }
  Journal& journal;
};

TEST_F(HostedEngine, UsageIsTracked) {
  const auto engine = Create();
  std::vector<std::shared_ptr<WQXAuthTokenGotCallback>> asked;
  engine->GetSettingService()->SetAuthTokenCallback(WQXSettingService::AuthTokenFunction(
      [&](const WQXUserId&, const auto& reply, auto) { asked.push_back(reply); }));
  Start(*engine);
  const auto manager = MakeUser(*engine, {"u", "d"});
  // A journal of its own, so that words such as "fail" and "success" find usage reports and
  // nothing from the fixture's callbacks.
  Journal usage;
  const auto listener = std::make_shared<UsageListener>(usage);
  manager->GetUtService()->AddListener(listener);
  const auto auth = manager->GetAuthService();
  auth->Login();
  auth->Login();  // while the application has not answered
  // The second login is refused with 54 because the first still waits for its token. The line
  // therefore also shows that asked[0] is there to be answered.
  EXPECT_EQ(usage.With("fail", 1), Lines{"fail quorva_login 54 get token too frequently 0 testtest"});
  asked[0]->OnSuccess({"access", "refresh"});
  usage.With("success quorva_login", 1);
  usage.With("stat quorva_login_time", 1);
  service.DropConnections();
  usage.With("stat quorva_ryx_status", 1);
  EXPECT_TRUE(usage.With("session-").empty());
  EXPECT_EQ(usage.With("register quorva_login_time"), Lines{"register quorva_login_time 0 1"});
  EXPECT_TRUE(manager->GetUtService()->RemoveListener(listener));

  // An empty function takes the callback away, so that logins from now on have nobody to ask and
  // fail with 52.
  engine->GetSettingService()->SetAuthTokenCallback(WQXSettingService::AuthTokenFunction());
  const auto other = MakeUser(*engine, {"other", "d"});
  other->GetUtService()->AddListener(listener);
  for (std::size_t i = 1; i < 3; ++i) {  // nobody is asked, so it never is too early
    other->GetAuthService()->Login();
    // The first user's failure is at index 0, so the two logins here are at 1 and 2, and the wait
    // is for one line more than the index.
    EXPECT_EQ(usage.With("fail", i + 1)[i],
              "fail quorva_login 52 token expired get_token is null 0 testtest");
  }
  WQXEngine::ReleaseWQXEngine();  // who has been told of a record may still be using the journal
}

TEST_F(HostedEngine, UserDataGoesUnlessTheUserIsThere) {
  const auto engine = Create();
  Start(*engine);
  ASSERT_TRUE(MakeUser(*engine, {"u", "d"}));
  std::filesystem::create_directories(data.path + "/outside/x@d");
  // Blocks until the reset reports, and returns 0 for success or else the error code.
  const auto reset = [&](const std::string& path, const WQXUserId& user) {
    std::promise<int> code;
    WQXEngine::ResetUserData(
        path, user, [&] { code.set_value(0); }, [&](const WQXError& error) { code.set_value(error.code); });
    return code.get_future().get();
  };
  EXPECT_EQ(reset("", {"u", "d"}), 150);
  // Path and name together would lead to the folder "outside/x@d" created above. It is refused
  // with 150, and the last check finds that folder still there.
  EXPECT_EQ(reset(data.path + "/u@d", {"../outside/x", "d"}), 150);
  EXPECT_EQ(reset(data.path, {"u", "d"}), 151);
  engine->ReleaseWQXManager(
      {"u", "d"}, [this] { journal.Add("left"); }, nullptr);
  journal.With("left", 1);
  EXPECT_EQ(reset(data.path, {"u", "d"}), 0);
  // The data went with the call before, so there is nothing left to reset, which is an error of
  // its own.
  EXPECT_EQ(reset(data.path, {"u", "d"}), 152);
  EXPECT_TRUE(std::filesystem::exists(data.path + "/outside/x@d"));
}

TEST_F(HostedEngine, TheLongLinkBelongsToOneEngine) {
  Start(*Create());
  // Built directly, past CreateWQXEngine(), which would return the engine that already exists.
  const auto other = std::make_shared<WQXEngineImpl>();
  other->Use(MakeSettings());
  other->Start(Note(journal, "other"));
  EXPECT_EQ(journal.With("other", 1), Lines{"other 10 the long link belongs to another engine"});
  WQXEngine::ReleaseWQXEngine();
  other->Start(Note(journal, "again"));
  EXPECT_EQ(journal.With("again", 1), Lines{"again"});
  std::promise<void> go;
  // Blocks the business thread of this engine until go is set, so that its End() can't finish
  // while the next engine starts.
  other->threads()->RunTask(WQXThreadService::BIZ, [&go] { go.get_future().wait(); });
  other->End(Note(journal, "ended"));
  // Start() waits for a "start" line, and the one from the first engine would satisfy it at once.
  journal.Clear();
  Start(*Create());  // which doesn't wait for the end of that one
  go.set_value();
  journal.With("ended", 1);
}

TEST_F(HostedEngine, MayBeReleasedAnywhereAndAtAnyTime) {
  constexpr int kRounds = 50;
  // Every counted call has to bring exactly one outcome, success or failure, whenever the engine
  // is released. A lost callback leaves outcomes behind calls, a doubled one puts it ahead.
  std::atomic<int> calls = 0, outcomes = 0;
  const SuccessFunction success = [&] { ++outcomes; };
  const FailureFunction failure = [&](const WQXError&) { ++outcomes; };
  for (int round = 0; round < kRounds; ++round) {
    const auto begin = std::chrono::steady_clock::now();
    const auto engine = Create();
    calls += 1;
    engine->Start(success, failure);
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
      threads.emplace_back([&, i] {
        const WQXUserId user{Concat("user-", i), "d"};
        // Counted before the calls are made, as their outcomes may come on another thread at once.
        // The two are the making and the release, which may overtake it.
        calls += 2;
        engine->CreateWQXManager(
            user, {},
            [&, user, round](const std::shared_ptr<WQXManager>& manager) {
              ++outcomes;
              // The engine or the user may be gone by now, in which case the services are null and
              // no call is counted.
              if (const auto auth = manager->GetAuthService()) auth->Login();
              if (const auto files = manager->GetFileService()) {
                ++calls;
                files->Upload(
                    {.content = "x", .biz_type = "im"}, nullptr, nullptr, [&](const auto&) { ++outcomes; },
                    failure);
              }
              if (const auto speech = manager->GetSpeechService()) {
                ++calls;
                speech->CreateStream({}, nullptr, nullptr, success, failure);
              }
              if (const auto rpc = manager->GetRpcService()) {
                ++calls;
                rpc->Request(
                    "/r/Echo/echo", "", {}, [&](const auto&, const auto&) { ++outcomes; }, failure);
              }
              // Rounds 0, 3, 6 and so on release the engine from inside this callback; in the
              // others the main thread does it after joining. That makes 17 rounds of the first
              // kind and 33 of the second.
              if (round % 3) return;
              const auto release = std::chrono::steady_clock::now();
              WQXEngine::ReleaseWQXEngine();
              EXPECT_LT(std::chrono::steady_clock::now() - release, std::chrono::seconds(2))
                  << "it waited for the thread that it was called on";
            },
            failure);
        engine->ReleaseWQXManager(user, success, failure);
      });
    for (auto& thread : threads) thread.join();
    if (round % 3) WQXEngine::ReleaseWQXEngine();
    while (outcomes < calls && std::chrono::steady_clock::now() - begin < std::chrono::seconds(20))
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ASSERT_EQ(outcomes, calls) << round;
    WQXEngine::ReleaseWQXEngine();
    // A start on a released engine has to report too. Its outcome may arrive during the next
    // round, which is why the counters run on over all rounds.
    ++calls;
    engine->Start(success, failure);
  }
  while (outcomes < calls) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(outcomes, calls);
}

TEST_F(HostedEngine, MayRunUntilTheProcessEnds) {
  // In this style the child process runs the test binary anew instead of going on from a fork,
  // which would be without the parent's other threads. The new process also reads the environment
  // variable set below.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // ThreadSanitizer takes a thread for leaked while somebody is just joining it.
  setenv("TSAN_OPTIONS", "report_thread_leaks=0", 1);
  const auto exit_while_users_come_and_go = [this] {
    const auto engine = Create();
    Start(*engine);
    // Refers to itself: once the user is made he is released, and once he is released come runs
    // again. So the engine is busy at whatever moment the process ends.
    const SuccessFunction come = [&] {
      engine->CreateWQXManager(
          {"u", "d"}, {},
          [&](const auto&) {
            engine->ReleaseWQXManager({"u", "d"}, come, nullptr);
          },
          nullptr);
    };
    come();
    last_folder = data.path;
    // std::exit() doesn't unwind the stack, so the fixture's destructor doesn't run and the
    // engine, the lambda and the journal stay valid for threads still using them. The status is 0
    // only if no expectation failed in the child.
    std::exit(HasFailure());
  };
  EXPECT_EXIT(exit_while_users_come_and_go(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace tessmar::wqx
