// Long jobs that do the work of their stages themselves.
#pragma once
#include <cstdint>
#include <memory>
#include <utility>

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

  /// For a request of the job's. Its outcome comes straight from the session, so that no callback of the
  /// host's holds the job up.
  static void Prepare(RequestContext& context, SiteType site, std::int64_t timeout) {
    context.site_id = site;
    context.timeout = timeout;
    context.enable_retry = true;
    context.inner_callback = true;
  }

  const std::shared_ptr<UserContext> context_;
  const base::Logger& logger_ = context_->logger;

 private:
  const std::weak_ptr<CommonTransactionManager> manager_;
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
