/*
 * Runs the SDK's engine inside a test, first against a room service on loopback and, after
 * SwitchToLongLink, against a long link whose answers the test chooses. On the second way a
 * request goes from the backend's User through SendOverLongLink to LongLink, which turns it into
 * text and gives World::Receive a closure that delivers the reply. Receive posts that closure to
 * the main queue or keeps it for the test. Logging and deployment are set before an engine is
 * created, settings and modules before it starts, and the calling thread blocks until the manager
 * exists.
 */
#include "tests/roomsdk/network/world.h"

#include <gtest/gtest.h>

#include <future>

#include "messaging/engine/long_link_call.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/deployment.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/user_agent.h"
#include "platform/queue.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"
#include "roomsdk/kqv/room_backend.h"

using namespace tessmar::kqv;
using namespace tessmar::wqx;

namespace {

// Puts a blank between the bytes, so "\x80\x0a" becomes "80 0a", the form that Bytes reads back.
// The bytes are taken as unsigned, because a negative char would give a negative index into the
// digits.
std::string Hex(const std::string& bytes) {
  std::string hex;
  for (const unsigned char byte : bytes) {
    constexpr char digits[] = "0123456789abcdef";
    if (!hex.empty()) hex += ' ';
    (hex += digits[byte >> 4]) += digits[byte & 15];
  }
  return hex;
}

// Ordinary requests are answered here. File transfers get no callback at all, and Subscribe says
// yes without keeping the listener, so no push comes this way.
class LongLink : public nolm::ryx::UserAgent {
 public:
  explicit LongLink(World& world) : world_(world) {}

 private:
  using Error = nolm::base::ErrorResult;
  void SendRequest(const std::shared_ptr<nolm::ryx::Request>& request,
                   const std::shared_ptr<nolm::ryx::RequestContext>& context) override {
    // The text that tests compare is the uri, " retry" if the context allows it, the headers as
    // name=value and then the body in hex. An empty body leaves a blank at the end.
    std::string sent = request->uri + (context->enable_retry ? " retry" : "");
    for (const auto& [name, value] : request->headers()) sent += " " + name + "=" + value;
    // The reply is copied now, so a test that changes it later affects later requests and not this
    // one. The closure shares ownership of request and context and doesn't touch the World, so it
    // can wait in a queue.
    world_.Receive(sent + " " + Hex(request->body), [request, context, reply = world_.reply] {
      const bool failed = reply.starts_with("error ");
      const auto response = std::make_shared<nolm::ryx::Response>(failed ? 400 : 200);
      if (!failed) {
        response->body = reply;
        return context->OnSuccess(request, response);
      }
      // What follows the six characters of "error " is the code: "error E1" gives status 400 and a
      // packed exception with the code "E1".
      nolm::idl::Pack(nolm::idl::ServiceException{reply.substr(6), "expired", "", "", "", ""},
                      &response->body);
      context->OnFailure(request, response);
    });
  }
  void SendResponse(const std::shared_ptr<nolm::ryx::Request>&,
                    const std::shared_ptr<nolm::ryx::Response>&) override {}
  void SendRequest(const std::shared_ptr<nolm::ryx::FileUploadTask>&, std::function<void()>,
                   FileProgressFunction, std::function<void(const nolm::ryx::FileUploadResult&)>,
                   ErrorFunction) override {}
  void SendRequest(const std::shared_ptr<nolm::ryx::FileDownloadTask>&, std::function<void()>,
                   FileProgressFunction, std::function<void(const nolm::ryx::FileDownloadResult&)>,
                   ErrorFunction) override {}
  void CancelFileTask(const std::string&) override {}
  bool Subscribe(const std::string&, const std::shared_ptr<nolm::ryx::PushListenerBase>&) override {
    return true;
  }
  void Start(bool) override {}
  void StartAutoRun() override {}
  void TriggerAuth() override {}
  void DisconnectOnce() override {}
  void SetEnableAutoAuth(bool) override {}
  bool IsEnableAutoAuth() override { return true; }
  void SetEnableAutoConnect(bool) override {}
  bool IsEnableAutoConnect() override { return true; }
  void Logout(std::function<void()>) override {}
  void CheckAuth(std::function<void(bool, const Error&)>) override {}
  void CheckAuthWithExternInfo(const std::shared_ptr<nolm::ryx::SubscribeExternInfo>&) override {}
  void EnterBackground() override {}
  void EnterForeground() override {}
  void DidActiveWakeup() override {}
  void set_delegate(const std::shared_ptr<nolm::ryx::UserAgentDelegate>&) override {}
  std::weak_ptr<nolm::ryx::UserAgentDelegate> delegate() override { return {}; }
  void set_trace_service(const std::shared_ptr<nolm::service::TraceInterface>&) override {}
  void set_setting_service(const std::shared_ptr<nolm::service::SettingInterface>&) override {}
  void SetCommitRelatedEventHandle(std::function<void(const std::string&, const std::string&)>) override {}
  bool AddRoutineFilter(const std::shared_ptr<nolm::ryx::MessageFilter>&) override { return true; }
  void SetCacheHeader(const std::string&, const std::string&) override {}
  std::string GetCacheHeaderValueByName(const std::string&) override { return {}; }
  std::string unique_mark() override { return {}; }
  std::string did() override { return {}; }
  void set_did(const std::string&) override {}
  bool IsRunInCallbackThread() override { return false; }

  // Not owned: the World has to outlive the requests that come through here.
  World& world_;
};

// A messaging backend on which everybody is signed in at once.
class Messaging final : public Backend {
 public:
  // One agent serves all users that this backend makes.
  explicit Messaging(World& world) : agent_(std::make_shared<LongLink>(world)) {}

 private:
  struct User final : BackendUser {
    explicit User(std::shared_ptr<nolm::ryx::UserAgent> agent) : agent(std::move(agent)) {}
    void Login() override {}
    void Logout(Done done) override { done.Succeed(); }
    void End(Done done) override { done.Succeed(); }
    bool IsLocalLogin() override { return true; }
    void Send(std::string_view path, nolm::idl::WriteFunction write, nolm::idl::AnswerFunction on_answer,
              std::function<void(const nolm::base::ErrorResult&)> on_failure) override {
      SendOverLongLink(*agent, path, write, std::move(on_answer), std::move(on_failure));
    }
    const std::shared_ptr<nolm::ryx::UserAgent> agent;
  };

  void Use(const Settings&) override {}
  void Start(Done done) override { done.Succeed(); }
  // The id and the user's side are dropped, so nothing that happens later is reported back through
  // them.
  void MakeUser(const WQXUserId&, std::shared_ptr<UserSide>,
                nolm::base::Outcome<WQXError, std::shared_ptr<BackendUser>> made) override {
    made.Succeed(std::make_shared<User>(agent_));
  }
  void End(Done done) override { done.Succeed(); }

  const std::shared_ptr<nolm::ryx::UserAgent> agent_;
};

}  // namespace

// Steps over three characters at a time, two digits and a separator that isn't looked at: "4e 21"
// is read at 0 and 3. Text that isn't hex makes stoi throw.
std::string Bytes(const std::string& hex) {
  std::string bytes;
  for (std::size_t i = 0; i < hex.size(); i += 3)
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

// The room service is a member and so exists before this body runs, which needs its deployment.
World::World(const std::vector<std::shared_ptr<WQXModuleInfo>>& modules) {
  // The handler shares ownership of the lines instead of pointing to the World, and they have a
  // mutex of their own because any thread may log.
  zunaloop::SetLogSettings({"", zunaloop::kInfo, [log = log_](int severity, const std::string& line) {
                              const std::lock_guard lock(log->mutex);
                              // The severity takes the place of the line's first word, and the
                              // blank behind that word stays. A line without a blank would make
                              // substr throw.
                              log->text += std::to_string(severity) + line.substr(line.find(' '));
                            }});
  nolm::base::SetDeployment(service.deployment());

  EngineOptions options;
  options.backends[KqvEngineType::kRoom].make = [] {
    return std::make_shared<RoomBackend>(
        tanvel_client::TanvelLinkParam{.min_reconnect_interval = std::chrono::milliseconds(10)});
  };
  Start(CreateKQVEngine(KqvEngineType::kRoom, options), modules);
}

// Settings and modules go in before the engine starts. The caller is blocked in get() meanwhile,
// so the callbacks have to come from another thread or from within the calls themselves. That wait
// also keeps the two promises alive, which the callbacks hold by reference.
void World::Start(std::shared_ptr<KQVEngine> next,
                  const std::vector<std::shared_ptr<WQXModuleInfo>>& modules) {
  engine = std::move(next);
  const auto settings = engine->GetSettingService();
  settings->SetAppID("app");
  settings->SetDeviceId("device");
  settings->SetDataPath(data_.path);
  settings->SetAuthTokenCallback(
      [](const std::string&, const std::shared_ptr<WQXAuthTokenGotCallback>& answer, int) {
        answer->OnSuccess({"token", "refresh"});
      });
  for (const auto& module : modules) engine->RegisterModule(module);

  std::promise<void> started, created;
  engine->Start([&] { started.set_value(); }, nullptr);
  started.get_future().get();
  engine->CreateKQVManager(
      "u1", [&](const auto&) { created.set_value(); }, nullptr);
  created.get_future().get();
}

// The engine goes while the service and the log handler are still there, since members are
// destroyed after this body. What it logs on its way out is still collected.
World::~World() {
  KQVEngine::ReleaseKQVEngine();
  zunaloop::SetLogSettings({});
}

// Asks once a millisecond and has no limit: a login that doesn't succeed hangs the test here.
void World::Login() {
  const auto auth = engine->GetKQVManager("u1")->GetAuthService();
  auth->Login();
  while (auth->GetConnectionStatus() != WQXConnectionStatus::CsAuthed)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// The old engine is released before the next one is created. The new backend's factory holds this
// World, whose destructor releases the engine again.
void World::SwitchToLongLink() {
  constexpr auto kMessaging = KqvEngineType::kMessaging;
  KQVEngine::ReleaseKQVEngine();
  Start(
      CreateKQVEngine(kMessaging,
                      {.backends = {{kMessaging, {[this] { return std::make_shared<Messaging>(*this); }}}}}),
      {});
  // Taken from the new engine: services that a test got before the switch belong to the released
  // one.
  const auto auth = engine->GetKQVManager("u1")->GetAuthService();
  auth->Login();
  while (!auth->IsLocalLogin()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(KQVEngine::GetEngineType(), kMessaging);
}

// Empties the whole log and not just the lines it returns, so what a call for one subject skips is
// gone for the next call. An empty subject matches each line.
std::string World::Log(std::string_view about) {
  const std::lock_guard lock(log_->mutex);
  std::string lines;
  for (std::size_t begin = 0, end; begin < log_->text.size(); begin = end) {
    // With "3 a\n3 b\n" the lines end at 4 and 8. Stored lines must end with a newline: without
    // one, npos + 1 is 0 and the loop would begin again.
    end = log_->text.find('\n', begin) + 1;
    const std::string_view line = std::string_view(log_->text).substr(begin, end - begin);
    if (line.find(about) != line.npos) lines += line;
  }
  log_->text.clear();
  return lines;
}

// Notes the request and chooses its way under the lock, but posts outside it. With in_flight set,
// the swap moves an older answer into the parameter, so it is destroyed after the lock is gone.
void World::Receive(const std::string& request, std::function<void()> deliver) {
  {
    const std::lock_guard lock(transport_mutex_);
    sent = request;
    if (in_flight) return answer.swap(deliver);
  }
  platform::MainQueue().Post(std::move(deliver));
}

// Lets go of the waiting closure, and of its request and context, without calling OnSuccess or
// OnFailure. If nothing waits, nothing happens.
void World::Drop() {
  const std::lock_guard lock(transport_mutex_);
  answer = nullptr;
}
