// A user's sign-in and requests, as applications and modules hold them.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "messaging/auth/wqx_auth_service_impl.h"
#include "messaging/auth/wqx_rpc_service_impl.h"
#include "messaging/engine/facade.h"
#include "messaging/engine/wqx_ut_service.h"

namespace tessmar::wqx {

class WQXAuthServiceEx final : public WQXAuthService, private Facade<WQXAuthServiceImpl> {
 public:
  /// Without usage tracking nothing is noted of sign-ins.
  WQXAuthServiceEx(const std::shared_ptr<WQXAuthServiceImpl>& impl, std::shared_ptr<WQXThreadService> threads,
                   std::shared_ptr<WQXUtService> usage);

  bool IsNetworkAvailable() override { return Ask(false, &WQXAuthServiceImpl::IsNetworkAvailable); }
  std::int32_t GetNetType() override { return Ask(100, &WQXAuthServiceImpl::GetNetType); }
  WQXConnectionStatus GetConnectionStatus() override {
    return Ask(WQXConnectionStatus::CsUnconnected, &WQXAuthServiceImpl::GetConnectionStatus);
  }
  bool IsLocalLogin() override { return Ask(false, &WQXAuthServiceImpl::IsLocalLogin); }
  bool IsLoginEnabled() override { return Ask(false, &WQXAuthServiceImpl::IsLoginEnabled); }
  void Login() override;
  void Logout(const std::shared_ptr<WQXLogoutListener>& listener) override;
  void Logout(SuccessFunction on_success, FailureFunction on_failure) override;
  void Kickout(std::int32_t device, const std::string& message,
               const std::shared_ptr<WQXKickoutListener>& listener) override;
  void Kickout(std::int32_t device, const std::string& message, SuccessFunction on_success,
               FailureFunction on_failure) override;
  bool AddListener(const std::shared_ptr<WQXAuthListener>& listener) override {
    return Ask(false, &WQXAuthServiceImpl::AddListener, listener);
  }
  bool RemoveListener(const std::shared_ptr<WQXAuthListener>& listener) override {
    return Ask(false, &WQXAuthServiceImpl::RemoveListener, listener);
  }
  void RemoveAllListeners() override { Do(&WQXAuthServiceImpl::RemoveAllListeners); }

 private:
  const std::shared_ptr<WQXUtService> usage_;
};

class WQXRpcServiceEx final : public WQXRpcService, private Facade<WQXRpcServiceImpl> {
 public:
  WQXRpcServiceEx(const std::shared_ptr<WQXRpcServiceImpl>& impl, std::shared_ptr<WQXThreadService> threads)
      : Facade(impl, std::move(threads), {0, 20, "rpc impl is null."}) {}

  void Request(const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
               const std::shared_ptr<WQXRpcRequestListener>& listener) override;
  void Request(const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
               std::function<void(const std::map<std::string, std::string>&, const std::string&)> on_success,
               FailureFunction on_failure) override;
  void Subscribe(const std::string& uri, const std::shared_ptr<WQXPushListener>& listener) override {
    Do(&WQXRpcServiceImpl::Subscribe, uri, listener);
  }
};

}  // namespace tessmar::wqx
