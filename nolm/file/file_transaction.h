// What a file that goes up and one that comes down have in common.
#pragma once
#include <fcntl.h>

#include <cstdio>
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
