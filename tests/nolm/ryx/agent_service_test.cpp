// Long jobs, and how the services that run them live with a user agent.
#include "nolm/ryx/agent_service.h"

#include <gtest/gtest.h>

#include "nolm/ryx/common_transaction.h"
#include "nolm/ryx/push_listener.h"
#include "tests/nolm/ryx/fake_server.h"
#include "tests/nolm/ryx/heard.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

ErrorResult Error(const std::string& code) { return ErrorResultHelper::BuildLocalError(code, "", ""); }

/// Uploads by waiting for a token, then until something tells it to end.
struct Uploader final : FileServiceInterface, CommonTransactionManagerDelegate {
  // A job that carries the caller's callbacks. An error that ends it comes through OnFinished,
  // while success is reported by the service in OnComplete.
  struct Upload : BaseTransaction {
    explicit Upload(const UploadCallbacks& callbacks) : callbacks(callbacks) {}
    std::string GetTransTypeDescript() const override { return "upload"; }
    void OnFinished(const ErrorResult& error) override { callbacks.Fail(error); }
    const UploadCallbacks callbacks;
  };

  explicit Uploader(const std::shared_ptr<UserContext>& context) : context(context), jobs(context, *this) {}

  void SetUserAgent(const std::shared_ptr<UserAgent>& agent) override {
    struct Listener : PushListenerBase {
      void OnRecvRequest(const std::shared_ptr<Request>& request) override { SendResponse(request, 202); }
    };
    agent->Subscribe("/s/result", std::make_shared<Listener>());
  }
  void FlushTransaction(bool ask_again) override {
    // Only a flush with ask_again allows another request for a token; without it an earlier
    // request still counts. Either way the waiting jobs are looked at again.
    asked &= !ask_again;
    jobs.RunLoop();
  }
  void Clean(const ErrorResult& error) override { jobs.Clean(error); }
  bool CheckUploadTaskValid(const std::shared_ptr<FileUploadTask>& task, ErrorResult* error) override {
    if (task->biz_type.empty()) *error = Error("no biz type");
    return !task->biz_type.empty();
  }
  bool CheckDownloadTaskValid(const std::shared_ptr<FileDownloadTask>&, ErrorResult*) override {
    return false;
  }
  void Upload(const std::shared_ptr<FileUploadTask>& task, const UploadCallbacks& callbacks) override {
    // While a job with this id is still known, the newcomer is told to be ignored and the first
    // job goes on undisturbed.
    if (jobs.GetTransaction(task->task_id)) return callbacks.Ignore();
    // The keyword is needed because the method of the same name hides the type.
    const auto job = std::make_shared<struct Upload>(callbacks);
    job->trans_id = task->task_id;
    // Makes the job known to the manager; RunLoop then starts it if OnCheckIfReady agrees, and
    // otherwise leaves it waiting.
    jobs.TransferToNextState(job, BaseTransactionStatus::PENDING);
    jobs.RunLoop();
  }
  void Download(const std::shared_ptr<FileDownloadTask>&, const DownloadCallbacks&) override {}
  void CancelTask(const std::string& id) override {
    jobs.TransferToNextStateWithError(jobs.GetTransaction(id), Error("cancelled"));
  }

  bool OnCheckIfReady(const Job&, ErrorResult* error) override {
    if (!context->Token().empty()) return true;
    *error = Error("no token");
    // The manager asks for each job and on each run, but exchange lets just the first refusal
    // through to RequireToken.
    if (!std::exchange(asked, true)) context->RequireToken(*error);
    return false;
  }
  void OnStart(const Job& job) override { static_cast<struct Upload&>(*job).callbacks.Start(); }
  void OnPreProcess(const Job& job) override {
    // Any other id stays in this stage, which gives a test time to cancel the job, log out or let
    // it expire.
    if (job->trans_id == "quick") jobs.TransferToNextState(job, BaseTransactionStatus::PROCESSING);
  }
  void OnProcess(const Job& job) override {
    // Has to come before the move, which runs OnComplete before it returns.
    static_cast<struct Upload&>(*job).callbacks.Report({1, 2, ""});
    jobs.TransferToNextState(job, BaseTransactionStatus::COMPLETE);
  }
  void OnComplete(const Job& job) override {
    jobs.TransferToNextState(job, BaseTransactionStatus::END);
    static_cast<struct Upload&>(*job).callbacks.Succeed({"media", "", false, ""});
    // The job has already ended, so this error must not reach the caller as a second outcome.
    jobs.TransferToNextStateWithError(job, Error("too late"));
  }
  ErrorResult OnExpired(const Job&, std::int64_t) override { return Error("expired"); }

  const std::shared_ptr<UserContext> context;
  CommonTransactionManager jobs;
  bool asked = false;
};

struct AgentServiceTest : testing::Test {
  AgentServiceTest() {
    // The agent is a member and exists before this body runs, so the factory is there only for
    // what the agent does from now on.
    Setting::Update([](Setting& setting) {
      setting.file_connection_type = ConnectionPlugType::fennick_file_plugin;
      setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = [](const auto& context) {
        return std::make_shared<Uploader>(context);
      };
    });
    agent->set_delegate(owner);
  }

  HeardPtr Upload(const std::string& id, const std::string& biz_type = "im") {
    // Shared by all the callbacks, so it stays valid however late one of them comes.
    const auto heard = std::make_shared<Heard>();
    const auto task = std::make_shared<FileUploadTask>();
    task->task_id = id;
    task->biz_type = biz_type;
    agent->SendRequest(
        task, [=] { heard->Add("start"); },
        [=](const FileProgress& progress) { heard->Add(std::to_string(progress.current_size)); },
        [=](const FileUploadResult& result) { heard->Add(result.media_id); },
        [=](const ErrorResult& error) { heard->Add(error.code); });
    return heard;
  }

  FakeServer server;  // outlives the agent
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  std::shared_ptr<UserAgent> agent = CreateUserAgent("mark");
};

TEST_F(AgentServiceTest, EveryJobHasOneOutcome) {
  // Without Start the agent refuses the job itself, and no "start" is heard.
  EXPECT_TRUE(Hears(Upload("early"), "-2; "));
  agent->Start(true);
  EXPECT_TRUE(Hears(Upload("quick"), "start; 1; media; "));
  // Both the id and the type are empty, and the service's complaint about the type is the one that
  // is heard. With a type, the empty id is refused in the next line.
  EXPECT_TRUE(Hears(Upload("", ""), "no biz type; "));
  EXPECT_TRUE(Hears(Upload(""), "invalid operate params; "));

  const auto cancelled = Upload("a"), second = Upload("a");
  agent->CancelFileTask("a");
  // The second call finds the job gone, and "cancelled" is still heard just once.
  agent->CancelFileTask("a");
  EXPECT_TRUE(Hears(cancelled, "start; cancelled; "));
  EXPECT_EQ(second->text(), "") << "the same task once more is ignored";

  const auto logged_out = Upload("b");
  agent->Logout(nullptr);
  EXPECT_TRUE(Hears(logged_out, "start; user_logout_error; "));

  const auto pending = Upload("c");
  agent = nullptr;
  // Read without waiting: the job must have its outcome by the time the agent is gone.
  EXPECT_EQ(pending->text(), "start; -13; ");
}

TEST_F(AgentServiceTest, JobsWaitForATokenThatIsAskedForOnce) {
  owner->token = "";
  agent->SetEnableAutoConnect(false);
  agent->Start(false);
  const auto first = Upload("quick"), cancelled = Upload("b");
  agent->CancelFileTask("b");
  // This job was still waiting for a token, so it ends without a "start".
  EXPECT_TRUE(Hears(cancelled, "cancelled; "));
  // Two jobs were refused for lack of a token, but the owner hears one request.
  EXPECT_EQ(owner->heard(), "new token for -1; ");
  EXPECT_EQ(first->text(), "");
  owner->token = "token-2";
  // Makes the agent take the new token, after which the waiting job runs through without being
  // sent again.
  agent->TriggerAuth();
  EXPECT_TRUE(Hears(first, "start; 1; media; "));
}

TEST_F(AgentServiceTest, AServicesPushesArrive) {
  agent->Start(true);
  // The push needs a link, so the test waits for this status before it uses one.
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  server.link()->SendBytes("RYX /s/result\nmid:m 0\n\n");
  // The 202 comes from the listener that Uploader subscribed in SetUserAgent, which shows that the
  // agent handed itself to the service.
  EXPECT_TRUE(Eventually([&] { return server.seen().back() == "202"; }));
}

TEST_F(AgentServiceTest, AJobThatHearsNothingEnds) {
  Setting::Update([](Setting& setting) {
    // Both limits are short, and a job named "a" never leaves its first stage, so the error from
    // OnExpired ends it.
    setting.times.job = 50;
    setting.times.job_silence = 30;
  });
  agent->Start(false);
  EXPECT_TRUE(Hears(Upload("a"), "start; expired; "));
}

TEST(CommonTransaction, MovesOnlyAsItsStageAllows) {
  using enum BaseTransactionStatus;
  struct Service final : CommonTransactionManagerDelegate {
    bool OnCheckIfReady(const Job&, ErrorResult* error) override {
      *error = Error("not ready");
      // The error is filled in either way, but counts only if this is false.
      return ready;
    }
    void OnPending(const Job&) override { heard += "pending "; }
    void OnStart(const Job&) override { heard += "start "; }
    void OnPreProcess(const Job&) override { heard += "pre "; }
    void OnProcess(const Job&) override { heard += "process "; }
    void OnComplete(const Job&) override { heard += "complete "; }
    void OnTerminated(const Job&) override { heard += "end "; }
    ErrorResult OnExpired(const Job&, std::int64_t) override { return {}; }
    bool ready = true;
    std::string heard;
  } service;
  struct Job : BaseTransaction {
    std::string GetTransTypeDescript() const override { return "test"; }
    // Each call leaves at least a space, so an empty string proves that there was none.
    void OnFinished(const ErrorResult& error) override { failures += error.code + " "; }
    std::string failures;
  };
  CommonTransactionManager manager(std::make_shared<UserContext>("mark"), service);
  const auto job = std::make_shared<Job>();
  job->trans_id = BaseTransaction::GenTransactionId();
  EXPECT_EQ(job->trans_id.size(), 9);

  const auto move = [&](std::initializer_list<BaseTransactionStatus> all) {
    // Asks for one stage after the other, whether allowed or not; only the moves that the manager
    // accepts leave a word in heard.
    for (const auto next : all) manager.TransferToNextState(job, next);
    return std::exchange(service.heard, "");
  };
  // The first two moves come before the job is pending, the second PENDING changes nothing, and
  // the last two would skip a stage. That leaves a single "pending ".
  EXPECT_EQ(move({PRE_PROCESS, END, PENDING, PENDING, PROCESSING, COMPLETE}), "pending ");
  EXPECT_EQ(manager.GetTransaction(job->trans_id), job);
  // PRE_PROCESS calls OnStart and then OnPreProcess. PROCESSING may follow itself and is heard
  // twice, while steps back and a second END have no effect.
  EXPECT_EQ(move({PRE_PROCESS, PROCESSING, PROCESSING, PENDING, COMPLETE, PROCESSING, END, END}),
            "start pre process process complete end ");
  // The manager forgets a job that has ended, so the error in the next line finds nothing to fail.
  EXPECT_EQ(manager.GetTransaction(job->trans_id), nullptr);
  manager.TransferToNextStateWithError(job, Error("late"));
  EXPECT_EQ(job->failures, "");

  service.ready = false;
  EXPECT_EQ(move({PENDING}), "pending ") << "it may begin again";
  // A job that isn't ready just stays pending when the manager looks through its jobs.
  manager.RunLoop();
  EXPECT_EQ(job->status(), PENDING);
  // Pushing it on explicitly is different: the refusal ends the job, and the error from
  // OnCheckIfReady becomes its outcome.
  EXPECT_EQ(move({PRE_PROCESS}), "end ");
  EXPECT_EQ(job->failures, "not ready ");
}

}  // namespace
}  // namespace nolm::ryx
