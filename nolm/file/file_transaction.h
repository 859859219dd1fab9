// What a file that goes up and one that comes down have in common.
#pragma once
#include <memory>
#include <string>
#include <utility>

#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/service_job.h"

namespace nolm::ryx {

class FileTransaction : public ServiceJob {
 public:
  using ServiceJob::ServiceJob;
  virtual void TakeToken(const std::string& token) = 0;
};

/// One that works for a task, which is its caller's again with the outcome.
template <class TaskRecord, class Result>
class FileTransactionFor : public FileTransaction {
 public:
  using Task = TaskRecord;
  using Callbacks = JobCallbacks<FileProgress, Result>;

  FileTransactionFor(std::shared_ptr<UserContext> context, std::weak_ptr<CommonTransactionManager> manager,
                     std::shared_ptr<Task> task, const Callbacks& callbacks)
      : FileTransaction(std::move(context), std::move(manager)),
        task_(std::move(task)),
        callbacks_(callbacks) {}

  void TakeToken(const std::string& token) override { task_->auth_token = token; }
  void Start() override { callbacks_.Start(); }
  void OnFinished(const base::ErrorResult& error) override {
    if (error.local) Withdraw();  // else the server has ended it
    callbacks_.Fail(error);
  }

 protected:
  const std::shared_ptr<Task> task_;
  const Callbacks callbacks_;
};

}  // namespace nolm::ryx
