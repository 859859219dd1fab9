#include "messaging/backend/wqx_file_service_ex.h"

#include <utility>

#include "messaging/backend/wqx_manager_impl.h"
#include "messaging/engine/wqx_helpers.h"
#include "nolm/base/text.h"
#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/common_transaction.h"

namespace tessmar::wqx {
namespace {

using nolm::base::ErrorResult;
using nolm::ryx::ErrorResultHelper;
using nolm::ryx::UserAgent;

/// A code that is a name becomes the reason, since the public one is a number.
WQXError ToPublic(const ErrorResult& error) {
  WQXError result = WQXErrorHelper::ConvertToWQXErrorFromNolmError(&error);
  std::int32_t number;
  if (!error.code.empty() && !nolm::base::ParseInt(error.code, &number)) result.reason = error.code;
  return result;
}

std::string NameTask(std::string* id) {
  if (id->empty()) *id = nolm::ryx::BaseTransaction::GenTransactionId();
  return *id;
}

/// The way from a caller to the user's agent, and back.
class Door {
 public:
  Door(const std::shared_ptr<XOJRYXServiceImpl>& link, std::shared_ptr<WQXThreadService> threads)
      : link_(link), threads_(std::move(threads)) {}

  /// Nothing after the user's release.
  std::shared_ptr<UserAgent> agent() const {
    const auto link = link_.lock();
    return link ? link->GetUserAgent() : nullptr;
  }

  /// Calls `begin(agent, on_start, on_progress, on_success, on_failure)` with functions for the agent.
  template <class Progress, class Result, class Begin>
  void Start(SuccessFunction on_start, std::function<void(const Progress&)> on_progress,
             std::function<void(const Result&)> on_success, FailureFunction on_failure, Begin begin) const {
    const auto done = WQXThreadService::Deliver<Result>(threads_, WQXThreadService::CB, std::move(on_success),
                                                        std::move(on_failure), kNoEngine);
    const auto agent = this->agent();
    if (!agent) return Refuse("[wqx]", done, 16, "manager impl is null.");
    // An agent calls none of the functions of a task whose id is under way: it drops them.
    const nolm::base::Outcome<ErrorResult, Result> outcome(
        [done](const Result& result) { done.Succeed(result); },
        [done](const ErrorResult& error) { done.Fail(ToPublic(error)); },
        ErrorResultHelper::BuildLocalError("-2", "", "the long link doesn't take the task"));
    begin(
        *agent, Later(std::move(on_start)), Later(std::move(on_progress)),
        [outcome](const Result& result) { outcome.Succeed(result); },
        [outcome](const ErrorResult& error) { outcome.Fail(error); });
  }

 private:
  /// It is never copied, so that it keeps what it notes from one call to the next.
  template <class... Value>
  std::function<void(Value...)> Later(std::function<void(Value...)> call) const {
    if (!call) return nullptr;
    return
        [threads = threads_, call = std::make_shared<decltype(call)>(std::move(call))](const auto&... value) {
          threads->RunDelayTask(
              WQXThreadService::CB, [call, value...] { (*call)(value...); }, 0);
        };
  }

  const std::weak_ptr<XOJRYXServiceImpl> link_;
  const std::shared_ptr<WQXThreadService> threads_;
};

class FileServiceEx final : public WQXFileService {
 public:
  explicit FileServiceEx(Door door) : door_(std::move(door)) {}

  std::string Upload(nolm::ryx::FileUploadTask task, SuccessFunction on_start, OnProgress on_progress,
                     std::function<void(const nolm::ryx::FileUploadResult&)> on_success,
                     FailureFunction on_failure) override {
    return Send(std::move(task), std::move(on_start), std::move(on_progress), std::move(on_success),
                std::move(on_failure));
  }
  std::string Download(nolm::ryx::FileDownloadTask task, SuccessFunction on_start, OnProgress on_progress,
                       std::function<void(const nolm::ryx::FileDownloadResult&)> on_success,
                       FailureFunction on_failure) override {
    return Send(std::move(task), std::move(on_start), std::move(on_progress), std::move(on_success),
                std::move(on_failure));
  }
  void CancelTask(const std::string& task_id) override {
    if (const auto agent = door_.agent()) agent->CancelFileTask(task_id);
  }

 private:
  template <class Task, class... Functions>
  std::string Send(Task task, Functions... functions) const {
    const std::string id = NameTask(&task.task_id);
    door_.Start(std::move(functions)...,
                [task = std::make_shared<Task>(std::move(task))](UserAgent& agent, const auto&... told) {
                  agent.SendRequest(task, told...);
                });
    return id;
  }

  const Door door_;
};

class SpeechServiceEx final : public WQXSpeechService {
 public:
  explicit SpeechServiceEx(Door door) : door_(std::move(door)) {}

  std::string CreateStream(nolm::service::RealtimeTranslateTask task, SuccessFunction on_start,
                           std::function<void(const nolm::service::AsrProgress&)> on_progress,
                           SuccessFunction on_success, FailureFunction on_failure) override {
    const std::string id = NameTask(&task.id);
    const auto succeed = [on_success = std::move(on_success)](const nolm::service::AsrResult&) {
      if (on_success) on_success();
    };
    door_.Start(std::move(on_start), std::move(on_progress),
                std::function<void(const nolm::service::AsrResult&)>(succeed), std::move(on_failure),
                [&task](UserAgent& agent, const auto&... told) {
                  if (const auto speech = agent.speech_service())
                    speech->CreateStream(
                        std::make_shared<nolm::service::RealtimeTranslateTask>(std::move(task)), told...);
                });
    return id;
  }
  void SendStreamData(const std::string& task_id, const char* data, std::int64_t size, bool is_end) override {
    if (const auto speech = service()) speech->SendStreamData(task_id, data, size, is_end);
  }
  void CancelStream(const std::string& task_id) override {
    if (const auto speech = service()) speech->CancelStream(task_id);
  }

 private:
  std::shared_ptr<nolm::service::AsrInterface> service() const {
    const auto agent = door_.agent();
    return agent ? agent->speech_service() : nullptr;
  }

  const Door door_;
};

}  // namespace

std::shared_ptr<WQXFileService> MakeFileService(const std::shared_ptr<XOJRYXServiceImpl>& link,
                                                std::shared_ptr<WQXThreadService> threads) {
  return std::make_shared<FileServiceEx>(Door(link, std::move(threads)));
}

std::shared_ptr<WQXSpeechService> MakeSpeechService(const std::shared_ptr<XOJRYXServiceImpl>& link,
                                                    std::shared_ptr<WQXThreadService> threads) {
  return std::make_shared<SpeechServiceEx>(Door(link, std::move(threads)));
}

}  // namespace tessmar::wqx
