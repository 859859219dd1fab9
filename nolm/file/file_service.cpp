#include "nolm/file/file_service.h"

#include <filesystem>
#include <map>
#include <set>
#include <utility>

#include "nolm/file/download.h"
#include "nolm/file/upload_queue.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

ErrorResult Error(ErrorCode code, std::string develop_message) {
  return ErrorResultHelper::BuildLocalError(ErrorCodeHelper::Code(code), "", std::move(develop_message));
}

/// Also when it can't be told.
bool Exists(const std::string& path) {
  std::error_code error;
  return std::filesystem::exists(path, error) || error;
}

// Why a task can't be accepted, or null.
const char* Refusal(const FileUploadTask* task) {
  if (!task) return "upload file with invalid upload task";
  if (task->biz_type.empty()) return "upload file without biz type";
  if (!task->file_path.empty() && !Exists(task->file_path)) return "upload file can't access";
  return nullptr;
}
const char* Refusal(const FileDownloadTask* task) {
  if (!task) return "download file with invalid upload task";
  if (task->biz_type.empty()) return "download file without biz type";
  if (task->media_id.empty() && task->download_url.empty())
    return "download file without media_id and download_url";
  if (task->result.target_file_.empty()) return "download file without set output path";
  return nullptr;
}

template <class Task>
bool IsValid(const std::shared_ptr<Task>& task, ErrorResult* error) {
  const char* const refusal = Refusal(task.get());
  if (refusal && error) *error = Error(ErrorCode::kInvalidOperation, refusal);
  return !refusal;
}

class FileServiceImpl final : public FileServiceInterface,
                              public ServiceJobDelegate,
                              public std::enable_shared_from_this<FileServiceImpl> {
 public:
  explicit FileServiceImpl(std::shared_ptr<UserContext> context) : context_(std::move(context)) {}

  void SetUserAgent(const std::shared_ptr<UserAgent>&) override {}  // the context knows it

  // ---- What the agent asks for ----

  bool CheckUploadTaskValid(const std::shared_ptr<FileUploadTask>& task, ErrorResult* error) override {
    return IsValid(task, error);
  }
  bool CheckDownloadTaskValid(const std::shared_ptr<FileDownloadTask>& task, ErrorResult* error) override {
    return IsValid(task, error);
  }
  void Upload(const std::shared_ptr<FileUploadTask>& task, const UploadCallbacks& callbacks) override {
    Begin<ryx::Upload>(task, callbacks);
  }
  void Download(const std::shared_ptr<FileDownloadTask>& task, const DownloadCallbacks& callbacks) override {
    const std::filesystem::path target = task ? task->result.target_file_ : "";
    if (folders_.insert(target.parent_path()).second) TargetFile::RemoveLeftovers(target.parent_path());
    Begin<ryx::Download>(task, callbacks);
  }

  void CancelTask(const std::string& task_id) override {
    if (const auto job = jobs_.GetTransaction(task_id))
      return jobs_.TransferToNextStateWithError(
          job, ErrorResultHelper::BuildLocalError("file_task_cancel_error", "",
                                                  "file service cancel task success"));
    logger_.Error("file service cancel failed, trans_id=", task_id, ", no exist");
  }

  void FlushTransaction(bool ask_again) override {
    if (ask_again) token_requested_ = false;
    jobs_.RunLoop();
  }
  void Clean(const ErrorResult& error) override { jobs_.Clean(error); }

  // ---- What the jobs ask for ----

  void OnPending(const Job& job) override {
    if (auto* const queue = QueueOf(job)) queue->Add(std::static_pointer_cast<ryx::Upload>(job));
  }
  void OnProcess(const Job& job) override {
    ServiceJobDelegate::OnProcess(job);
    if (auto* const queue = QueueOf(job)) queue->SendFragments();
  }
  void OnTerminated(const Job& job) override {
    auto* const queue = QueueOf(job);
    if (!queue) return;
    queue->Remove(static_cast<const ryx::Upload&>(*job));
    // What has waited for it goes on a little later, since all may be ending now.
    context_->file_service_loop->QueueTask([weak = weak_from_this(), queue] {
      const auto self = weak.lock();
      if (!self) return;
      self->jobs_.RunLoop();
      queue->SendFragments();
    });
  }
  bool OnCheckIfReady(const Job& job, ErrorResult* error) override {
    if (job->status() == BaseTransactionStatus::PRE_PROCESS) return true;  // it has just left the queue
    const auto* const queue = QueueOf(job);
    if (queue && !queue->MayRun(static_cast<const ryx::Upload&>(*job))) return false;
    if (const std::string token = context_->Token(); !token.empty()) {
      token_requested_ = false;
      static_cast<FileTransaction&>(*job).TakeToken(token);
      return true;
    }
    *error = Error(ErrorCode::kNoAuthToken, "file service with empty auth_token");
    if (!std::exchange(token_requested_, true))
      context_->CallBack([context = context_, error = *error] { context->RequireToken(error); });
    return false;
  }
  bool IsWaiting(const Job& job) override {  // but not for a token: then nobody's turn comes
    return job->status() == BaseTransactionStatus::PENDING && !token_requested_;
  }
  std::int64_t MaxSilence() const override { return Setting::Get()->times.job; }
  ErrorResult OnExpired(const Job&, std::int64_t) override {
    return Error(ErrorCode::kTimeout, "file task trigger local timeout(4minutes) ");
  }

 private:
  UploadQueue* QueueOf(const Job& job) {  // none for a download
    const auto* const upload = dynamic_cast<const ryx::Upload*>(job.get());
    return upload ? &uploads_[upload->site()] : nullptr;
  }

  template <class Transaction>
  void Begin(const std::shared_ptr<typename Transaction::Task>& task,
             const typename Transaction::Callbacks& callbacks) {
    if (!task || context_->agent.expired()) {
      const auto error = Error(ErrorCode::kInvalidOperation,
                               base::Concat("invliad ", Transaction::kKind, " task or useragent"));
      logger_.Error("start ", Transaction::kKind, " task failed, error=", error.ToString());
      callbacks.Fail(error);
      return;
    }
    if (task->task_id.empty()) task->task_id = BaseTransaction::GenTransactionId();
    if (jobs_.GetTransaction(task->task_id)) {
      logger_.Warn(Transaction::kKind, " task, transaction_id=", task->task_id, " has exist .");
      return callbacks.Ignore();
    }
    const auto job = std::make_shared<Transaction>(
        context_, std::shared_ptr<CommonTransactionManager>(shared_from_this(), &jobs_), task, callbacks);
    job->trans_id = task->task_id;
    jobs_.TransferToNextState(job, BaseTransactionStatus::PENDING);
    jobs_.RunLoop();
  }

  const std::shared_ptr<UserContext> context_;
  const base::Logger& logger_ = context_->logger;
  CommonTransactionManager jobs_{context_, *this};
  std::map<SiteType, UploadQueue> uploads_;  // those in `jobs_`
  std::set<std::filesystem::path> folders_;  // where downloads have gone; each was looked through once
  bool token_requested_ = false;             // since the last time that there was one
};

}  // namespace

std::shared_ptr<FileServiceInterface> MakeFileService(const std::shared_ptr<UserContext>& context) {
  return std::make_shared<FileServiceImpl>(context);
}

}  // namespace nolm::ryx
