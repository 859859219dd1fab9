// Long jobs that do the work of their stages themselves.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "nolm/ryx/common_transaction.h"
#include "nolm/ryx/request_context.h"

namespace nolm::ryx {

/// One job of a service. It is touched on the file service loop only, and what arrives after its end changes
/// nothing.
class ServiceJob : public BaseTransaction {
 public:
  /// The pointer to the manager keeps its service too.
  ServiceJob(std::shared_ptr<UserContext> context, std::weak_ptr<CommonTransactionManager> manager)
      : context_(std::move(context)), manager_(std::move(manager)) {}

  // The work of each stage.
  virtual void Start() = 0;
  virtual void PreProcess() = 0;
  virtual void Process() = 0;
  virtual void Complete() = 0;

 protected:
  static base::ErrorResult Error(std::string code, std::string develop_message) {
    return ErrorResultHelper::BuildLocalError(std::move(code), "", std::move(develop_message));
  }

  void MoveTo(BaseTransactionStatus next) {
    if (const auto manager = manager_.lock()) manager->TransferToNextState(shared_from_this(), next);
  }
  void Fail(const base::ErrorResult& error) {
    if (const auto manager = manager_.lock())
      manager->TransferToNextStateWithError(shared_from_this(), error);
  }

  /// Runs a step on the file service loop, unless the job has ended by then.
  template <class Step>
  void Post(Step step) {
    context_->file_service_loop->QueueTask([self = shared_from_this(), this, step = std::move(step)] {
      const auto manager = manager_.lock();
      if (manager && status() != BaseTransactionStatus::END) step();
    });
  }

  /// What is special about a request of the job's.
  struct Wishes {
    std::int64_t timeout;  // milliseconds
    SiteType site = SiteType::MainSite;
    int zip_level = 6;
    std::map<std::string, std::string> headers = {};
    bool takes_parts = false;  // of an answer that comes in several
  };
  template <class Answer>
  using OnAnswer = std::function<void(const Answer& answer, const std::shared_ptr<Response>& response)>;
  using OnError =
      std::function<void(const base::ErrorResult& error, const std::shared_ptr<Request>& request)>;

  /// Sends a request of the job's, also again after a broken connection. What comes of it is a step of the
  /// job: `take` gets the answer, which is a sign of life, or `fail` why there is none. Without `fail` that
  /// ends the job. An answer without fields needs no body.
  template <class Answer>
  void Ask(const std::shared_ptr<Request>& request, const Wishes& wishes, const OnAnswer<Answer>& take,
           const OnError& fail = nullptr) {
    // The response comes along until its step is done: so long the server waits with further ones.
    const auto on_answer = [self = shared_from_this(), this, take](const Answer& answer, const auto&,
                                                                   const auto& response) {
      Post([this, take, answer = answer, response] {  // by its own name it would be const, and never move
        UpdateLastRecvTime();
        connection_id_ = response->connection_id;
        take(answer, response);
      });
    };
    // So does a request that has failed: after a time-out the server may still be sending, until the job
    // withdraws it.
    const auto on_error = [self = shared_from_this(), this, fail](const base::ErrorResult& error,
                                                                  const auto& request, const auto&) {
      Post([this, fail, error, request] { fail ? fail(error, request) : Fail(error); });
    };
    const auto context = std::make_shared<RawRequestHandler<Answer>>(
        on_answer, wishes.takes_parts ? on_answer : typename RawRequestHandler<Answer>::OnAnswer(), on_error);
    context->site_id = wishes.site;
    context->timeout = wishes.timeout;
    context->expect_connect_id = connection_id_;
    context->zip_level = wishes.zip_level;
    context->headers = wishes.headers;
    context->enable_retry = true;
    context->inner_callback = true;  // no callback of the host's holds the job up
    context->keep_job_alive = [this, self = shared_from_this()] { Post([this] { UpdateLastRecvTime(); }); };
    context->ignore_unpack_failure = std::is_empty_v<Answer>;
    std::erase_if(under_way_, [](const auto& sent) { return sent.expired(); });
    under_way_.push_back(request);
    context_->SendRequest(request, context);
  }

  /// Takes back what the job has asked and nobody has answered.
  void Withdraw() {
    for (const auto& sent : std::exchange(under_way_, {}))
      if (const auto request = sent.lock()) context_->Withdraw(request);
  }

  const std::shared_ptr<UserContext> context_;
  const base::Logger& logger_ = context_->logger;

 private:
  const std::weak_ptr<CommonTransactionManager> manager_;
  std::vector<std::weak_ptr<Request>> under_way_;
  /// All requests of a job go on the connection that has answered last. When that has gone, each looks for
  /// another until there is an answer.
  std::int32_t connection_id_ = 0;
};

/// The side of a service whose jobs are such.
class ServiceJobDelegate : public CommonTransactionManagerDelegate {
 public:
  void OnStart(const Job& job) override { Of(job).Start(); }
  void OnPreProcess(const Job& job) override { Of(job).PreProcess(); }
  void OnProcess(const Job& job) override { Of(job).Process(); }
  void OnComplete(const Job& job) override { Of(job).Complete(); }

 private:
  static ServiceJob& Of(const Job& job) { return static_cast<ServiceJob&>(*job); }
};

}  // namespace nolm::ryx
