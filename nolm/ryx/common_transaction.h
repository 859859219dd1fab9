// Long jobs that pass through fixed stages: files that go up and down, speech that becomes text.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

enum class BaseTransactionStatus : std::int32_t { INIT, PENDING, PRE_PROCESS, PROCESSING, COMPLETE, END };

/// One job. Its service makes it, and touches it only on the file service loop.
class BaseTransaction : public std::enable_shared_from_this<BaseTransaction> {
 public:
  BaseTransaction() = default;
  BaseTransaction(const BaseTransaction&) = delete;
  virtual ~BaseTransaction() = default;

  virtual bool CheckIfReadyProcess(base::ErrorResult* /*error*/) { return true; }
  virtual std::string GetTransTypeDescript() const = 0;           // the kind of job, for logs and statistics
  virtual void OnFinished(const base::ErrorResult& /*error*/) {}  // the job has failed

  /// What the record of such a job has beside that of others.
  virtual service::TraceInterface::Dimensions StatDimensions() const { return {}; }

  static std::string GenTransactionId();
  static const char* GetStatusDescript(BaseTransactionStatus status);
  BaseTransactionStatus status() const { return status_; }

  void UpdateLastRecvTime();         // something has come for the job: it is alive
  std::int64_t HasLossTime() const;  // milliseconds since then

  // Milliseconds that a stage took, 0 when it never began.
  std::int64_t PendingCostTime() const { return Cost(pending_begin_, pre_process_begin_); }
  std::int64_t PreProcessCostTime() const { return Cost(pre_process_begin_, processing_begin_); }
  std::int64_t ProcessingCostTime() const { return Cost(processing_begin_, completed_begin_); }
  std::int64_t CompletedCostTime() const { return Cost(completed_begin_, final_end_); }
  std::int64_t TotalCostTime() const { return Cost(pending_begin_, final_end_); }

  std::string trans_id;     // set before the job begins
  base::ErrorResult error;  // why it has failed

 private:
  friend class CommonTransactionManager;

  std::int64_t Cost(std::int64_t begin, std::int64_t end) const;

  BaseTransactionStatus status_ = BaseTransactionStatus::INIT, previous_status_ = status_;
  bool failed_ = false;
  std::int64_t timer_id_ = EventLoop::kInvalidTimerId;
  // Steady nanoseconds, 0 until they are set.
  std::int64_t pending_begin_ = 0, pre_process_begin_ = 0, processing_begin_ = 0, completed_begin_ = 0,
               final_end_ = 0, last_recv_ = 0;
};

/// What a service does at each stage of its jobs. It may move a job on from inside.
class CommonTransactionManagerDelegate {
 public:
  using Job = std::shared_ptr<BaseTransaction>;

  /// Whether the job may leave the queue now, else why not.
  virtual bool OnCheckIfReady(const Job& job, base::ErrorResult* error) = 0;

  virtual void OnPending(const Job& /*job*/) {}  // it is new
  virtual void OnStart(const Job& job) = 0;      // it leaves the queue
  virtual void OnPreProcess(const Job& job) = 0;
  virtual void OnProcess(const Job& job) = 0;  // again with every step
  virtual void OnComplete(const Job& job) = 0;
  virtual void OnTerminated(const Job& /*job*/) {}

  /// For other jobs, or for an answer that has a limit of its own: the job isn't late.
  virtual bool IsWaiting(const Job& /*job*/) { return false; }
  virtual std::int64_t MaxSilence() const;  // milliseconds, of a job that goes on
  /// The error of a job that has heard nothing for these milliseconds, and ends.
  virtual base::ErrorResult OnExpired(const Job& job, std::int64_t milliseconds) = 0;

 protected:
  ~CommonTransactionManagerDelegate() = default;
};

/// Moves the jobs of one service through their stages, on the file service loop. It belongs to the service,
/// which ends on that loop, or after it.
class CommonTransactionManager {
 public:
  using Job = std::shared_ptr<BaseTransaction>;

  CommonTransactionManager(std::shared_ptr<UserContext> context, CommonTransactionManagerDelegate& delegate)
      : context_(std::move(context)), delegate_(delegate) {}
  CommonTransactionManager(const CommonTransactionManager&) = delete;
  ~CommonTransactionManager();  // drops its jobs without a word

  /// A job begins as PENDING, and may begin again after its END. A move that its stage doesn't allow is
  /// refused with a line in the log.
  void TransferToNextState(const Job& job, BaseTransactionStatus next);

  /// Ends the job as failed. Does nothing when it has ended already.
  void TransferToNextStateWithError(const Job& job, const base::ErrorResult& error);

  Job GetTransaction(const std::string& id) const;  // between PENDING and END, else null
  void RunLoop();                                   // starts those in the queue that are ready
  void Clean(const base::ErrorResult& error);       // ends them all

 private:
  void Remove(const Job& job);
  void Fail(const Job& job, const base::ErrorResult& error);
  void StartTimer(const Job& job, std::int64_t interval);
  void StopTimer(const Job& job);
  void CommitStat(const BaseTransaction& job) const;

  const std::shared_ptr<UserContext> context_;
  CommonTransactionManagerDelegate& delegate_;
  const base::Logger& logger_ = context_->logger;
  std::map<std::string, Job> jobs_;
};

}  // namespace nolm::ryx
