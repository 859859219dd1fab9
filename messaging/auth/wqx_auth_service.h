// A user's authentication, whatever backend carries it.
#pragma once
#include <memory>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

class WQXAuthListener {
 public:
  virtual ~WQXAuthListener() = default;
  virtual void OnConnectionStatusChanged(WQXConnectionStatus status) = 0;
  virtual void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) = 0;
  virtual void OnLocalLogin() = 0;
  virtual void OnKickout(const std::string& reason) = 0;
  virtual void OnDeviceStatus(std::int32_t type, std::int32_t device, std::int32_t status,
                              std::int64_t time) = 0;
  virtual void OnMainServerCookieRefresh(const std::string& cookie) = 0;
};

class WQXLogoutListener {
 public:
  virtual ~WQXLogoutListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class WQXKickoutListener {
 public:
  virtual ~WQXKickoutListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

class WQXAuthService {
 public:
  virtual ~WQXAuthService() = default;
  virtual bool IsNetworkAvailable() = 0;
  virtual std::int32_t GetNetType() = 0;
  virtual WQXConnectionStatus GetConnectionStatus() = 0;
  virtual bool IsLocalLogin() = 0;
  /// Goes on until a logout. Another call only asks for tokens if they are missing.
  virtual void Login() = 0;
  virtual void Logout(const std::shared_ptr<WQXLogoutListener>& listener) = 0;
  virtual void Logout(SuccessFunction on_success, FailureFunction on_failure) = 0;
  virtual void Kickout(std::int32_t device, const std::string& message,
                       const std::shared_ptr<WQXKickoutListener>& listener) = 0;
  virtual void Kickout(std::int32_t device, const std::string& message, SuccessFunction on_success,
                       FailureFunction on_failure) = 0;
  virtual bool AddListener(const std::shared_ptr<WQXAuthListener>& listener) = 0;
  virtual bool RemoveListener(const std::shared_ptr<WQXAuthListener>& listener) = 0;
  virtual void RemoveAllListeners() = 0;
  virtual bool IsLoginEnabled() { return false; }  // whether a sign-in is wanted
};

}  // namespace tessmar::wqx
