// The half of an object that callers hold. It doesn't keep the object alive.
#pragma once
#include <functional>
#include <memory>
#include <utility>

#include "messaging/engine/wqx_thread_service.h"
#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

/// From any thread. Once the object is gone, calls return the empty value that they name, and those that
/// have an outcome fail.
template <class Impl>
class Facade {
 protected:
  /// `gone` is the failure's code and text, and the text in the log.
  Facade(const std::shared_ptr<Impl>& impl, std::shared_ptr<WQXThreadService> threads, WQXError gone)
      : impl_(impl), threads_(std::move(threads)), gone_(std::move(gone)) {}

  template <class Result, class Call, class... Args>
  Result Ask(Result fallback, Call call, Args&&... args) const {
    if (const auto impl = impl_.lock()) return std::invoke(call, *impl, std::forward<Args>(args)...);
    zunaloop::Log(zunaloop::kWarning, "[wqx]", gone_.developerMessage);
    return fallback;
  }
  template <class Member, class... Args>
  void Do(Member member, const Args&... args) const {
    Ask(false, [&](Impl& impl) {
      std::invoke(member, impl, args...);
      return true;
    });
  }

  /// Calls `call(impl, outcome)`; the outcome is reported behind the call: on the callback thread, or on the
  /// business thread to callers who are on one of the engine's others.
  template <class... Result, class Call>
  void Begin(typename nolm::base::Outcome<WQXError, Result...>::OnSuccess on_success,
             FailureFunction on_failure, Call call) const {
    const auto thread = threads_->CalledFromInside() ? WQXThreadService::BIZ : WQXThreadService::CB;
    const auto outcome = WQXThreadService::Deliver<Result...>(threads_, thread, std::move(on_success),
                                                              std::move(on_failure), gone_);
    if (const auto impl = impl_.lock()) return call(*impl, outcome);
    zunaloop::Log(zunaloop::kError, "[wqx] code=", gone_.code, ",reason=", gone_.developerMessage);
    outcome.Fail(gone_);
  }

  const std::weak_ptr<Impl> impl_;
  const std::shared_ptr<WQXThreadService> threads_;
  const WQXError gone_;
};

}  // namespace tessmar::wqx
