/*
 * Takes jobs through a fixed chain of stages and tells the delegate of the changes.
 * TransferToNextState makes each move, if kStages allows it. A queued job stays in `jobs_` until
 * END, while RunLoop starts the waiting ones that the delegate finds ready. Errors come through
 * TransferToNextStateWithError, which ends the job before it reports the failure. A timer on the
 * file service loop ends jobs that have been silent for too long.
 */
#include "nolm/ryx/common_transaction.h"

#include <algorithm>
#include <initializer_list>
#include <utility>
#include <vector>

#include "nolm/ryx/date_time.h"
#include "nolm/ryx/message.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum BaseTransactionStatus;

// `next` holds the stages that may follow. PROCESSING may follow itself, so OnProcess can run many
// times for one job, and END leads back to PENDING, so a finished job can be run again.
struct Stage {
  const char* name;
  std::initializer_list<BaseTransactionStatus> next;
};

// By status.
constexpr Stage kStages[] = {
    {"INIT", {PENDING}},
    {"PENDING", {PRE_PROCESS, END}},
    {"PRE_PROCESS", {PROCESSING, END}},
    {"PROCESSING", {PROCESSING, COMPLETE, END}},
    {"COMPLETE", {END}},
    {"END", {PENDING}},
};

}  // namespace

// ---- The job ----

std::string BaseTransaction::GenTransactionId() {
  Mid mid;
  mid.GenerateMid();
  return "T" + mid.id;
}

const char* BaseTransaction::GetStatusDescript(BaseTransactionStatus status) {
  return status >= INIT && status <= END ? kStages[static_cast<int>(status)].name : "UNKNOWN_STATUS";
}

void BaseTransaction::UpdateLastRecvTime() { last_recv_ = DateTime::Now(); }
std::int64_t BaseTransaction::HasLossTime() const { return (DateTime::Now() - last_recv_) / 1'000'000; }

std::int64_t BaseTransaction::Cost(std::int64_t begin, std::int64_t end) const {
  // With `begin` 2,000,000, no `end` and a final end of 9,000,000 the cost is 7. A stage that
  // never began costs 0.
  if (end <= 0) end = final_end_;  // the next stage never began
  return begin > 0 && end > 0 ? (end - begin) / 1'000'000 : 0;
}

// ---- The manager ----

std::int64_t CommonTransactionManagerDelegate::MaxSilence() const {
  return Setting::Get()->times.job_silence;
}

CommonTransactionManager::~CommonTransactionManager() {
  // The timers' handlers use the manager, so none may be left behind. The jobs themselves are told
  // nothing here.
  for (const auto& [id, job] : jobs_) StopTimer(job);
}

void CommonTransactionManager::TransferToNextState(const Job& job, BaseTransactionStatus next) {
  if (!job) return logger_.Error("trans_manager transfor to next status failed, invalid transaction");
  if (job->trans_id.empty()) {
    const ErrorResult error(-1, "invalid operate params",
                            "trans_manager transfor to next status exception, trans_id=");
    logger_.Error(error.ToString());
    // Straight to Fail: TransferToNextStateWithError would come back here with END for a job
    // beyond INIT, and so on without end.
    return Fail(job, error);
  }
  const auto& allowed = kStages[static_cast<int>(job->status_)].next;
  if (std::ranges::find(allowed, next) == allowed.end())
    return logger_.Error("trans_manager transfor to next status exception, trans_id=", job->trans_id,
                         ", from cur_status=", BaseTransaction::GetStatusDescript(job->status_),
                         ", to next_status=", BaseTransaction::GetStatusDescript(next));
  // The status changes before the delegate is called, so that it sees the new stage and may itself
  // move the job on from within the call.
  job->previous_status_ = std::exchange(job->status_, next);
  logger_.Info("base_transaction status change, trans_id=", job->trans_id, ", tranfor from ",
               BaseTransaction::GetStatusDescript(job->previous_status_), " to ",
               BaseTransaction::GetStatusDescript(next));

  const std::int64_t now = DateTime::Now();
  switch (next) {
    case INIT:
      return;
    case PENDING:
      // A job that comes back from END must lose the error and times of its last run, and be able
      // to report a failure again.
      job->error = {};
      job->failed_ = false;
      job->pre_process_begin_ = job->processing_begin_ = job->completed_begin_ = job->final_end_ = 0;
      job->pending_begin_ = job->last_recv_ = now;
      if (jobs_.emplace(job->trans_id, job).second) delegate_.OnPending(job);
      // OnPending may have ended the job already. END has then stopped its timer, and a new one
      // would be left running.
      if (job->status_ != END) StartTimer(job, Setting::Get()->times.job);
      return;
    case PRE_PROCESS: {
      job->pre_process_begin_ = job->last_recv_ = now;  // however long it has waited
      ErrorResult error;
      if (!delegate_.OnCheckIfReady(job, &error)) {
        logger_.Error("file trans_manager check trans ready failed, trans_id=", job->trans_id,
                      ", error_result=", error.ToString(), ", will transfor to END");
        return TransferToNextStateWithError(job, error);
      }
      delegate_.OnStart(job);
      // OnStart may have ended the job or moved it on, and then there is nothing left to prepare.
      if (job->status_ == PRE_PROCESS) delegate_.OnPreProcess(job);
      return;
    }
    case PROCESSING:
      // Only the first entry counts as the beginning. Later rounds come from PROCESSING and must
      // not shorten the measured time.
      if (job->previous_status_ == PRE_PROCESS) job->processing_begin_ = now;
      return delegate_.OnProcess(job);
    case COMPLETE:
      job->completed_begin_ = now;
      return delegate_.OnComplete(job);
    case END:
      // Removal comes first, so that OnTerminated can queue the job again under the same id. The
      // caller must hold its own pointer to the job, not a reference to the one in `jobs_`, which
      // is erased here.
      Remove(job);
      job->final_end_ = now;
      logger_.Info("[fs] statistics, trans_id=", job->trans_id, ", task_type=", job->GetTransTypeDescript(),
                   ", pending_cost=", job->PendingCostTime(), ", preprocess_cost=", job->PreProcessCostTime(),
                   ", process_cost=", job->ProcessingCostTime(), ", complete_cost=", job->CompletedCostTime(),
                   ", total_cost=", job->TotalCostTime());
      // Must precede OnTerminated, since a restart from there would clear the times and the error.
      CommitStat(*job);
      return delegate_.OnTerminated(job);
  }
}

void CommonTransactionManager::CommitStat(const BaseTransaction& job) const {
  auto dimensions = job.StatDimensions();
  dimensions.insert({{"is_fore", RunTimeCenter::GetInstance().is_foreground() ? "1" : "0"},
                     {"role", job.GetTransTypeDescript()},
                     {"trans_id", job.trans_id},
                     {"error_msg", job.error.ToString()},
                     {"error_code", job.error.code}});
  context_->CommitStat("file_trans", std::move(dimensions),
                       {{"rt_pend", job.PendingCostTime()},
                        {"rt_pre", job.PreProcessCostTime()},
                        {"rt_proc", job.ProcessingCostTime()},
                        {"rt_ci", job.CompletedCostTime()},
                        {"rt_total", job.TotalCostTime()}});
}

void CommonTransactionManager::TransferToNextStateWithError(const Job& job, const ErrorResult& error) {
  if (!job) return logger_.Error("trans_manager transfor to next status failed, invalid transaction");
  if (job->status_ == END) return;
  // Set before the move to END, whose statistics include it.
  job->error = error;
  // INIT has no way to END, so a job that was never queued goes to Fail alone.
  if (job->status_ != INIT) TransferToNextState(job, END);
  Fail(job, error);
}

// A job that never got into the queue stays in its first stage, and still fails once only.
void CommonTransactionManager::Fail(const Job& job, const ErrorResult& error) {
  // Tests and marks in one step, so a second error, even one raised from within OnFinished, isn't
  // reported again.
  if (std::exchange(job->failed_, true)) return;
  job->error = error;
  logger_.Info("trans_manager trigger failure callback, trans_id=", job->trans_id,
               ", error.info=", error.ToShortString());
  job->OnFinished(error);
}

CommonTransactionManager::Job CommonTransactionManager::GetTransaction(const std::string& id) const {
  const auto found = jobs_.find(id);
  return found == jobs_.end() ? nullptr : found->second;
}

void CommonTransactionManager::Remove(const Job& job) {
  StopTimer(job);
  if (GetTransaction(job->trans_id) != job) return;  // another one has the id
  logger_.Info("trans_manager remove trans_id=", job->trans_id);
  jobs_.erase(job->trans_id);
}

void CommonTransactionManager::RunLoop() {
  logger_.Debug("common_trans.manager do run loop");
  // Collected first, because a transfer can end a job and erase it from `jobs_` during the loop.
  std::vector<Job> pending;
  for (const auto& [id, job] : jobs_)
    if (job->status_ == PENDING) pending.push_back(job);
  for (const Job& job : pending) {
    ErrorResult error;
    // Looks at the status again, as starting an earlier job may have changed this one.
    if (job->status_ == PENDING && delegate_.OnCheckIfReady(job, &error))
      TransferToNextState(job, PRE_PROCESS);
  }
}

void CommonTransactionManager::Clean(const ErrorResult& error) {
  logger_.Info("common_trans.manager do clean");
  // Goes through a copy, which keeps the jobs alive and the loop intact while END erases them from
  // `jobs_`.
  for (const auto& [id, job] : std::map(jobs_)) TransferToNextStateWithError(job, error);
}

// ---- The end of a job that hears nothing ----

void CommonTransactionManager::StartTimer(const Job& job, std::int64_t interval) {
  StopTimer(job);
  // Silence that has already passed counts: an interval of 60 after a silence of 20 leaves a wait
  // of 40.
  const std::int64_t wait = interval - job->HasLossTime();
  // Held weakly, so that the timer alone doesn't keep a job alive.
  job->timer_id_ = context_->file_service_loop->AddTimer(wait, [this, wait, weak = std::weak_ptr(job)] {
    const Job job = weak.lock();
    if (!job) return;
    job->timer_id_ = EventLoop::kInvalidTimerId;
    // Neither a job that is waiting nor one whose loop runs late is to blame for the silence, so
    // its count starts anew.
    if (delegate_.IsWaiting(job) || context_->file_service_loop->IsLate()) job->UpdateLastRecvTime();
    const std::int64_t loss = job->HasLossTime(), silence = delegate_.MaxSilence();
    // Something was heard meanwhile. With a wait of 300, a loss of 20 and a permitted silence of
    // 60, the next timer runs for 60 - 20 = 40.
    if (loss < wait && loss < silence) return StartTimer(job, silence);
    const ErrorResult error = delegate_.OnExpired(job, wait);
    logger_.Error("fs transaction timeout, trans_id=", job->trans_id,
                  ", status=", BaseTransaction::GetStatusDescript(job->status_),
                  ", error=", error.ToString());
    TransferToNextStateWithError(job, error);
  });
}

void CommonTransactionManager::StopTimer(const Job& job) {
  context_->file_service_loop->RemoveTimer(std::exchange(job->timer_id_, EventLoop::kInvalidTimerId));
}

}  // namespace nolm::ryx
