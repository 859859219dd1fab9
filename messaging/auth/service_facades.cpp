#include "messaging/auth/service_facades.h"

#include <chrono>
#include <utility>

#include "messaging/engine/listener_forms.h"

namespace tessmar::wqx {

using Clock = std::chrono::steady_clock;
using zunaloop::kInfo;
using zunaloop::Log;

WQXAuthServiceEx::WQXAuthServiceEx(const std::shared_ptr<WQXAuthServiceImpl>& impl,
                                   std::shared_ptr<WQXThreadService> threads,
                                   std::shared_ptr<WQXUtService> usage)
    : Facade(impl, std::move(threads), {0, 17, "auth impl is null."}), usage_(std::move(usage)) {}

void WQXAuthServiceEx::Login() {
  // Usage tracking is about what applications do, not about sign-ins that the engine begins by itself.
  const bool noted = usage_ && !threads_->CalledFromInside();
  const WQXUtDimensions dimensions = {{"autolgin", IsLocalLogin() ? "1" : "0"}};
  const auto usage = noted ? usage_ : nullptr;
  Begin(
      [usage, dimensions, begin = Clock::now()] {
        Log(kInfo, "[wqx]login success cb");
        if (!usage) return;
        const auto time = (Clock::now() - begin) / std::chrono::milliseconds(1);
        usage->CommitSuccess("quorva_auth", "quorva_login", dimensions);
        usage->CommitStat("quorva_auth", "quorva_login_time", {}, {{"ms", static_cast<double>(time)}});
      },
      [usage, dimensions](const WQXError& error) {
        Log(kInfo, "[wqx]login failure cb");
        if (usage)
          usage->CommitFail("quorva_auth", "quorva_login", error.code, error.developerMessage, dimensions);
      },
      [](WQXAuthServiceImpl& impl, const Done& done) { impl.StartLogin(done); });
}

void WQXAuthServiceEx::Logout(const std::shared_ptr<WQXLogoutListener>& listener) {
  Logout(TellSuccess(listener), TellFailure(listener));
}
void WQXAuthServiceEx::Logout(SuccessFunction on_success, FailureFunction on_failure) {
  Begin(std::move(on_success), std::move(on_failure),
        [](WQXAuthServiceImpl& impl, const Done& done) { impl.Logout(done); });
}

void WQXAuthServiceEx::Kickout(std::int32_t device, const std::string& message,
                               const std::shared_ptr<WQXKickoutListener>& listener) {
  Kickout(device, message, TellSuccess(listener), TellFailure(listener));
}
void WQXAuthServiceEx::Kickout(std::int32_t, const std::string&, SuccessFunction on_success,
                               FailureFunction on_failure) {
  Begin(std::move(on_success), std::move(on_failure),
        [](WQXAuthServiceImpl& impl, const Done& done) { impl.Kickout(done); });
}

void WQXRpcServiceEx::Request(const std::string& uri, const std::string& body,
                              const WQXRpcRequestHeader& header,
                              const std::shared_ptr<WQXRpcRequestListener>& listener) {
  Request(uri, body, header, TellSuccess(listener), TellFailure(listener));
}
void WQXRpcServiceEx::Request(
    const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
    std::function<void(const std::map<std::string, std::string>&, const std::string&)> on_success,
    FailureFunction on_failure) {
  Begin<std::map<std::string, std::string>, std::string>(
      std::move(on_success), std::move(on_failure),
      [&](WQXRpcServiceImpl& impl, const WQXRpcServiceImpl::Answer& answer) {
        impl.Request(uri, body, header, answer);
      });
}

}  // namespace tessmar::wqx
