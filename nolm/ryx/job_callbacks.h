// Who waits for a long job.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include "nolm/base/outcome.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

/// The four functions of a job's caller; any may be empty. They are called on the agent's callback loop, in
/// the order in which the job reports, and never inside a call of the job's. The first `Succeed` or `Fail` is
/// the outcome. A job that is dropped without one has failed.
template <class Progress, class Result>
class JobCallbacks {
 public:
  using Error = base::ErrorResult;

  JobCallbacks(std::shared_ptr<UserContext> context, std::function<void()> on_start,
               std::function<void(const Progress&)> on_progress,
               std::function<void(const Result&)> on_success, std::function<void(const Error&)> on_failure)
      : context_(std::move(context)),
        on_start_(std::move(on_start)),
        on_progress_(std::move(on_progress)),
        outcome_(Later(std::move(on_success)), Later(std::move(on_failure)),
                 ErrorResultHelper::BuildLocalError(ErrorCode::kCleaned)) {}

  void Start() const {
    if (on_start_) context_->CallBack(on_start_);
  }
  void Report(const Progress& progress) const { Later(on_progress_)(progress); }

  /// Both return whether this was the outcome.
  bool Succeed(const Result& result) const { return outcome_.Succeed(result); }
  bool Fail(const Error& error) const { return outcome_.Fail(error); }

  /// The caller hears nothing any more: the same task is under way already, for an earlier call.
  void Ignore() const { *ignored_ = true; }

 private:
  template <class Value>
  std::function<void(const Value&)> Later(std::function<void(const Value&)> call) const {
    return [context = context_, ignored = ignored_, call = std::move(call)](const Value& value) {
      if (call && !*ignored) context->CallBack([call, value] { call(value); });
    };
  }

  std::shared_ptr<UserContext> context_;
  std::shared_ptr<std::atomic<bool>> ignored_ = std::make_shared<std::atomic<bool>>(false);
  std::function<void()> on_start_;
  std::function<void(const Progress&)> on_progress_;
  base::Outcome<Error, Result> outcome_;
};

}  // namespace nolm::ryx
