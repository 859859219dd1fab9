// What a file that goes up and one that comes down have in common.
#pragma once
#include <fcntl.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/common_transaction.h"
#include "nolm/ryx/request_context.h"

namespace nolm::ryx {

/// One file on its way. It is touched on the file service loop only, and what arrives after its end changes
/// nothing.
class FileTransaction : public BaseTransaction {
 public:
  /// The pointer to the manager keeps its service too.
  FileTransaction(std::shared_ptr<UserContext> context, std::weak_ptr<CommonTransactionManager> manager)
      : context_(std::move(context)), manager_(std::move(manager)) {}

  virtual void TakeToken(const std::string& token) = 0;
  virtual void Start() = 0;

  // The work of each stage.
  virtual void PreProcess() = 0;
  virtual void Process() = 0;
  virtual void Complete() = 0;

 protected:
  static base::ErrorResult Error(std::string code, std::string develop_message) {
    return ErrorResultHelper::BuildLocalError(std::move(code), "", std::move(develop_message));
  }

  void MoveTo(BaseTransactionStatus next) {
    if (const auto manager = manager_.lock()) manager->TransforToNextState(shared_from_this(), next);
  }
  void Fail(const base::ErrorResult& error) {
    if (const auto manager = manager_.lock())
      manager->TransforToNextStateWithError(shared_from_this(), error);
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
  /// host's holds the file up.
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
    file_ = nullptr;
    callbacks_.Fail(error);
  }

 protected:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };

  /// Opens it as `file_`, which has no buffer of its own. Doesn't wait for whoever is to be at the other end
  /// of a pipe.
  bool Open(const std::string& path, int flags) {
    const int fd = open(path.c_str(), flags | O_NONBLOCK | O_CLOEXEC, 0666);
    if (fd < 0) return false;
    file_.reset(fdopen(fd, (flags & O_ACCMODE) == O_RDONLY ? "rb" : "wb"));
    std::setvbuf(file_.get(), nullptr, _IONBF, 0);
    return true;
  }

  const std::shared_ptr<Task> task_;
  const Callbacks callbacks_;
  std::unique_ptr<std::FILE, Close> file_;
};

}  // namespace nolm::ryx
