// Every call that has callbacks ends in one of them, once.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include "nolm/base/guarded.h"

namespace nolm::base {

/// The outcome of one call, shared by all closures that work on it: copy it into them. The first `Succeed` or
/// `Fail` reports, on its own thread; later ones do nothing. When the last copy is dropped before that, the
/// call fails with the error that was given for this case, there. Either function may be empty; what it
/// throws is logged.
///   Outcome<WQXError, std::string> outcome(on_success, on_failure, kShutDown);
///   queue.Post([outcome] { outcome.Succeed("text"); });   // a queue that drops the task fails the call
template <class Error, class... Result>
class Outcome {
 public:
  using OnSuccess = std::function<void(const Result&... result)>;
  using OnFailure = std::function<void(const Error& error)>;

  Outcome(OnSuccess on_success, OnFailure on_failure, Error when_dropped)
      : call_(std::make_shared<Call>(std::move(on_success), std::move(on_failure), std::move(when_dropped))) {
  }

  /// Both return whether this was the outcome.
  bool Succeed(const Result&... result) const {
    return call_->End([&](Call& call) {
      if (call.on_success) call.on_success(result...);
    });
  }
  bool Fail(const Error& error) const {
    return call_->End([&](Call& call) {
      if (call.on_failure) call.on_failure(error);
    });
  }

 private:
  static constexpr std::string_view kWhere = "the outcome of a call";

  struct Call {
    Call(OnSuccess on_success, OnFailure on_failure, Error when_dropped)
        : on_success(std::move(on_success)),
          on_failure(std::move(on_failure)),
          when_dropped(std::move(when_dropped)) {}
    ~Call() {
      if (!ended && on_failure) Guarded(kWhere, [this] { on_failure(when_dropped); });
    }

    template <class Report>
    bool End(Report report) {
      if (ended.exchange(true)) return false;
      Guarded(kWhere, [&] { report(*this); });
      on_success = nullptr;  // what they hold is not needed for as long as somebody keeps a copy
      on_failure = nullptr;
      return true;
    }

    OnSuccess on_success;
    OnFailure on_failure;
    Error when_dropped;
    std::atomic<bool> ended = false;
  };

  std::shared_ptr<Call> call_;
};

}  // namespace nolm::base
