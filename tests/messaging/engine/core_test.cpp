// What every engine has of the core: its modules and its users.
#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <thread>

#include "messaging/engine/module_registry.h"
#include "messaging/engine/user_table.h"
#include "messaging/engine/wqx_ut_service_impl.h"

namespace tessmar::wqx {
namespace {

using Texts = std::vector<std::string>;

struct Module final : WQXModuleInfo,
                      WQXModuleEventHandler,
                      WQXAuthHandler,
                      std::enable_shared_from_this<Module> {
  explicit Module(std::string name) : name(std::move(name)) {}

  std::string GetModuleName() override { return name; }
  std::shared_ptr<WQXModuleEventHandler> GetModuleEventHandler() override {
    return empty ? nullptr : shared_from_this();
  }
  void OnBeforeEngineStart(const std::string&) override {}
  void OnEngineStarted() override { started(); }
  void OnBeforeManagerCreate(const WQXUserId&) override {}
  void OnInitModuleForUser(const WQXUserId&, const std::shared_ptr<WQXModuleEventHandlerCallback>&,
                           const std::shared_ptr<WQXServiceProvider>&) override {}
  void OnInitModuleForUser(const WQXUserId&, SuccessFunction on_success, FailureFunction on_failure,
                           const std::shared_ptr<WQXServiceProvider>&) override {
    init(on_success, on_failure);
  }
  void OnManagerCreateFinished(const WQXUserId&, const WQXError&) override {}
  void OnReleaseManager(const WQXUserId&) override {}
  void OnAppDidEnterBackground() override {}
  void OnAppWillEnterForeground() override {}
  void OnEngineReleased() override {}
  std::shared_ptr<WQXAuthHandler> OnGetAuthHandler(const WQXUserId&) override {
    return headers.empty() ? nullptr : shared_from_this();
  }
  std::vector<WQXSyncProtocolInfo> OnGetSyncProtocolInfo() override { return {{.topic = name}}; }
  std::map<std::string, std::string> OnGetRegHeader() override { return headers; }
  std::shared_ptr<WQXAuthListener> OnGetAuthListener() override { return nullptr; }

  const std::string name;
  bool empty = false;
  std::map<std::string, std::string> headers;
  std::function<void()> started = [] {};
  std::function<void(SuccessFunction, FailureFunction)> init = [](auto on_success, auto) { on_success(); };
};

TEST(TraceListener, WantsTheFirstRecordOfAPointAndWhatSomebodyHears) {
  const auto usage = std::make_shared<WQXUtServiceImpl>(Settings(), std::make_shared<WQXThreadService>());
  TraceListener statistics(usage);
  for (const char* const point : {"one", "two"}) {
    EXPECT_TRUE(statistics.Wants(point));
    EXPECT_FALSE(statistics.Wants(point));
  }
  usage->AddListener(nullptr);
  EXPECT_TRUE(statistics.Wants("one"));
}

TEST(ModuleRegistry, CallsItsModulesByTheirNames) {
  ModuleRegistry registry("[test]");
  Texts heard;
  for (const char* name : {"room", "chat", "none", "doc"}) {
    const auto module = std::make_shared<Module>(name);
    module->started = [&heard, &registry, name] {
      heard.push_back(name);
      if (name == std::string("chat")) throw std::runtime_error("the others hear of it all the same");
      EXPECT_EQ(registry.Register(std::make_shared<Module>("late")).code, name == std::string("doc") ? 0 : 3);
    };
    module->empty = name == std::string("none");
    module->headers = {{"last", name}, {name, "1"}};
    EXPECT_EQ(registry.Register(module).code, 0);
    EXPECT_TRUE(registry.Has(*module));
  }
  const auto other = std::make_shared<Module>("room");
  EXPECT_FALSE(registry.Has(*other));
  EXPECT_EQ(registry.Register(other).developerMessage, "Duplicated service registered");
  EXPECT_EQ(registry.Register(nullptr).developerMessage, "Invalid service info");

  registry.Notify("engine started", [](auto& module) { module.OnEngineStarted(); });
  EXPECT_EQ(heard, Texts({"chat", "doc", "room"}));
  const std::map<std::string, std::string> headers = {
      {"last", "room"}, {"chat", "1"}, {"doc", "1"}, {"room", "1"}};
  EXPECT_EQ(registry.GetRegHeaders({"ann"}), headers);
  EXPECT_EQ(registry.GetSyncProtocols().size(), 4u) << "with the late one";
  registry.Close();
  EXPECT_EQ(registry.Register(std::make_shared<Module>("later")).code, 3);
}

TEST(ModuleRegistry, WaitsForEveryModuleOnceAndForEachUserApart) {
  ModuleRegistry registry("[test]");
  int done = 0;
  registry.InitForUser({"nobody has to answer"}, nullptr, [&done] { ++done; });
  EXPECT_EQ(done, 1);

  std::vector<SuccessFunction> later;
  const auto slow = std::make_shared<Module>("slow");
  slow->init = [&later](auto on_success, auto) { later.push_back(on_success); };
  const auto eager = std::make_shared<Module>("eager");
  eager->init = [](auto on_success, auto on_failure) {
    on_failure({.code = 7});
    on_success();
  };
  const auto forgetful = std::make_shared<Module>("forgetful");
  forgetful->init = [](auto, auto) {};
  const auto empty = std::make_shared<Module>("empty");
  empty->empty = true;
  for (const auto& module : {slow, eager, forgetful, empty}) registry.Register(module);

  done = 0;
  registry.InitForUser({"ann"}, nullptr, [&done] { done += 1; });
  registry.InitForUser({"bob"}, nullptr, [&done] { done += 10; });
  EXPECT_EQ(done, 0);
  std::exchange(later[1], nullptr)();
  EXPECT_EQ(done, 10);
  std::exchange(later[0], nullptr)();
  EXPECT_EQ(done, 11);
}

struct User {
  bool signed_out = false;
};

class UserTableTest : public testing::Test {
 protected:
  // What becomes of a creation: "ready" or the error's text.
  std::string Create(const std::string& uid, bool finish = true) {
    const UserTable<User>::Made made(
        [this, uid](const auto& user) { result_ = user == table_.Find({uid}) ? "ready" : "another one"; },
        [this](const WQXError& error) { result_ = error.developerMessage; }, {.developerMessage = "dropped"});
    const auto user = table_.Create({uid}, made, [] { return std::make_shared<User>(); });
    if (user && !finish) return waiting_.push_back(made), "begun";
    EXPECT_EQ(user && table_.Finish({uid}, user, {}, made), user != nullptr);
    return result_;
  }

  UserTable<User> table_{"[test]", [](const User& user) { return !user.signed_out; }};
  std::string result_;
  std::vector<UserTable<User>::Made> waiting_;
};

TEST_F(UserTableTest, TakesTenUsers) {
  EXPECT_EQ(Create(""), "uid is empty.");
  for (const char* uid : {"a", "b", "c", "d", "e", "f", "g", "h", "i"}) EXPECT_EQ(Create(uid), "ready");
  EXPECT_EQ(Create("j", false), "begun");
  EXPECT_EQ(Create("j"), "another create is doing.");
  EXPECT_EQ(Create("k"), "manager count must <= 10.");
  EXPECT_EQ(Create("a"), "ready");
  table_.Find({"a"})->signed_out = true;
  EXPECT_EQ(Create("k"), "ready");
  EXPECT_EQ(Create("a"), "manager count must <= 10.") << "its place has gone to another";

  const auto ready = table_.Ready();
  EXPECT_EQ(ready.size(), 10u);
  EXPECT_EQ(ready.front().first.uid, "k");

  // Released while its creation is under way
  std::string released;
  const UserTable<User>::Done done(nullptr, [&](const WQXError& error) { released = error.developerMessage; },
                                   {});
  const auto user = table_.Release({"j"}, done);
  ASSERT_TRUE(user);
  EXPECT_FALSE(table_.Finish({"j"}, user, {}, waiting_.front()));
  EXPECT_EQ(result_, "manager not exist.");
  EXPECT_FALSE(table_.Release({"j"}, done));
  EXPECT_EQ(released, "manager not exist.");
  EXPECT_EQ(table_.ReleaseAll().size(), 10u);
  EXPECT_FALSE(table_.Find({"a"}));
}

TEST_F(UserTableTest, GivesOneOfManyCreationsTheUser) {
  std::atomic<int> created = 0, refused = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      const UserTable<User>::Made made(nullptr, [&](const WQXError&) { ++refused; }, {});
      if (const auto user = table_.Create({"ann"}, made, [] { return std::make_shared<User>(); })) {
        ++created;
        made.Succeed(user);
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(created, 1);
  EXPECT_EQ(refused, 7);
}

}  // namespace
}  // namespace tessmar::wqx
