// What a user's services have in common, whatever the backend.
#pragma once
#include <memory>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "messaging/engine/wqx_engine.h"
#include "messaging/sync/wqx_sync_service.h"
#include "nolm/base/registry.h"

namespace tessmar::kqv {

// The function forms of a result listener. Without one nobody is told.
template <class Listener>
wqx::SuccessFunction TellSuccess(const std::shared_ptr<Listener>& listener) {
  if (!listener) return nullptr;
  return [listener] { listener->OnSuccess(); };
}
template <class Listener>
wqx::FailureFunction TellFailure(const std::shared_ptr<Listener>& listener) {
  if (!listener) return nullptr;
  return [listener](const wqx::WQXError& error) { listener->OnFailure(error); };
}

/// Keeps the auth listeners. The listener forms of calls are the function forms.
class KQVAuthServiceBase : public wqx::WQXAuthService {
 public:
  bool AddListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) final;
  bool RemoveListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) final;
  void RemoveAllListeners() final { listeners_->Clear(); }

  using wqx::WQXAuthService::Kickout;
  using wqx::WQXAuthService::Logout;
  void Logout(const std::shared_ptr<wqx::WQXLogoutListener>& listener) final {
    Logout(TellSuccess(listener), TellFailure(listener));
  }
  void Kickout(std::int32_t device, const std::string& message,
               const std::shared_ptr<wqx::WQXKickoutListener>& listener) final {
    Kickout(device, message, TellSuccess(listener), TellFailure(listener));
  }

 protected:
  using AuthListeners = nolm::base::Registry<wqx::WQXAuthListener*, std::shared_ptr<wqx::WQXAuthListener>>;
  const std::shared_ptr<AuthListeners> listeners_ = std::make_shared<AuthListeners>();
};

/// The engine's modules send their calls through `KQVManagerEx::AsyncRequest`: here every request fails.
class KQVRpcServiceImpl final : public wqx::WQXRpcService {
 public:
  void Request(const std::string& uri, const std::string& body, const wqx::WQXRpcRequestHeader& header,
               const std::shared_ptr<wqx::WQXRpcRequestListener>& listener) override;
  void Request(const std::string& uri, const std::string& body, const wqx::WQXRpcRequestHeader& header,
               std::function<void(const std::map<std::string, std::string>&, const std::string&)> on_success,
               wqx::FailureFunction on_failure) override;
  void Subscribe(const std::string&, const std::shared_ptr<wqx::WQXPushListener>&) override {}
};

/// Usage is tracked on the messaging backend alone: nothing is registered here.
class KQVUtServiceImpl final : public wqx::WQXUtService {
 public:
  bool AddListener(const std::shared_ptr<wqx::WQXUtListener>&) override { return false; }
  bool RemoveListener(const std::shared_ptr<wqx::WQXUtListener>&) override { return false; }
  void RemoveAllListeners() override {}
};

/// Brings the room service's pushes to the data handlers. It has no topics, so that listeners for them have
/// nothing to hear.
class KQVSyncServiceImpl final : public wqx::WQXSyncService {
 public:
  using Handler = std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>;

  bool AddSyncTopicEventListener(const std::string&,
                                 const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>&) override {
    return true;
  }
  bool RemoveSyncTopicEventListener(const std::string&,
                                    const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>&) override {
    return true;
  }
  bool AddSyncBizEventListener(std::int32_t,
                               const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>&) override {
    return true;
  }
  bool RemoveSyncBizEventListener(std::int32_t,
                                  const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>&) override {
    return true;
  }
  bool AddSyncDataHandler(std::int32_t biz_type, const Handler& handler) override;
  bool RemoveSyncDataHandler(std::int32_t biz_type, const Handler& handler) override;

  /// Hands a push, a linkproto::PushMessageList, to the handler of the lowest type: the one of the room
  /// module stands under all types and sorts the messages out itself.
  void ProcessPushData(const std::string& push) const;

 private:
  nolm::base::Registry<std::int32_t, Handler> handlers_;
};

}  // namespace tessmar::kqv
