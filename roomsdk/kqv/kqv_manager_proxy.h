// The user's manager that the application and the modules hold. It stays the same while backends come and go.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <utility>

#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/kqv/kqv_services.h"
#include "roomsdk/kqv/kqv_thread_service.h"

namespace tessmar::kqv {

/// Stands between a backend's auth events and the application, for all users of that backend. Closed, nothing
/// passes any more.
class AuthListenerFilter {
 public:
  using Clock = std::chrono::steady_clock;

  void OnLogin();
  /// Whether an event may pass.
  bool Admit(bool authed = false);
  /// Whether the first authentication is still to come.
  bool Undecided();
  /// Whether the first login is that long ago and no user has been authenticated yet.
  bool Overdue(Clock::duration limit);
  /// Closes it and answers true when it is overdue.
  bool DisableListenerIfNotAuthed(Clock::duration limit);

 private:
  std::mutex mutex_;
  std::optional<Clock::time_point> first_login_;
  bool authed_ = false, disabled_ = false;
};

/// From any thread. What it is given, it keeps: `Bind` hands all of it to the new backend. Getters, requests
/// and auth listeners never wait for a backend.
class KQVManagerProxy final : public KQVManagerEx,
                              public KQVAuthServiceBase,
                              public wqx::WQXSyncService,
                              public std::enable_shared_from_this<KQVManagerProxy> {
 public:
  KQVManagerProxy(std::string uid, std::shared_ptr<nolm::base::TaskLoop> callbacks)
      : uid_(std::move(uid)), callbacks_(std::move(callbacks)) {}

  // For the engine, on one thread:
  void Bind(const std::shared_ptr<KQVManager>& manager, bool carries_requests,
            std::shared_ptr<AuthListenerFilter> filter);
  /// Takes everything back. Answers the old backend's auth service when the user has to be logged out there.
  std::shared_ptr<wqx::WQXAuthService> Unbind();
  /// Drops what it has kept: a listener that holds its manager would keep both alive.
  void Forget();

  std::string GetUserId() override { return uid_; }
  std::shared_ptr<wqx::WQXAuthService> GetAuthService() override { return shared_from_this(); }
  std::shared_ptr<wqx::WQXSyncService> GetSyncService() override { return shared_from_this(); }
  std::shared_ptr<wqx::WQXRpcService> GetRpcService() override {
    return std::make_shared<KQVRpcServiceImpl>();
  }
  std::shared_ptr<wqx::WQXUtService> GetUtService() override { return std::make_shared<KQVUtServiceImpl>(); }
  void AsyncRequest(const std::shared_ptr<KQVRequest>& request,
                    const std::shared_ptr<KQVRequestContext>& context) override;

  bool IsNetworkAvailable() override;
  std::int32_t GetNetType() override;
  wqx::WQXConnectionStatus GetConnectionStatus() override;
  bool IsLocalLogin() override;
  void Login() override;
  void Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) override;
  void Kickout(std::int32_t device, const std::string& message, wqx::SuccessFunction on_success,
               wqx::FailureFunction on_failure) override;

  bool AddSyncTopicEventListener(
      const std::string& topic, const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>& listener) override;
  bool RemoveSyncTopicEventListener(
      const std::string& topic, const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>& listener) override;
  bool AddSyncBizEventListener(std::int32_t biz_type,
                               const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>& listener) override;
  bool RemoveSyncBizEventListener(std::int32_t biz_type,
                                  const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>& listener) override;
  bool AddSyncDataHandler(std::int32_t biz_type,
                          const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>& handler) override;
  bool RemoveSyncDataHandler(std::int32_t biz_type,
                             const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>& handler) override;

 private:
  class WQXAuthListenerProxy;
  struct Binding {
    std::shared_ptr<KQVManagerEx> requests;  // none on a backend that carries no such requests
    std::shared_ptr<wqx::WQXAuthService> auth;
    std::shared_ptr<wqx::WQXSyncService> sync;
    std::shared_ptr<AuthListenerFilter> filter;
  };

  /// What is registered with a sync service by one pair of its operations.
  template <class Key, class Listener>
  struct SyncRecord {
    using Operation = bool (wqx::WQXSyncService::*)(Key, const std::shared_ptr<Listener>&);
    Operation add, remove;
    std::set<std::pair<std::decay_t<Key>, std::shared_ptr<Listener>>> entries{};
  };
  template <class Key, class Listener>
  bool Add(SyncRecord<Key, Listener>& record, std::type_identity_t<Key> key,
           const std::shared_ptr<Listener>& listener);
  template <class Key, class Listener>
  bool Remove(SyncRecord<Key, Listener>& record, std::type_identity_t<Key> key,
              const std::shared_ptr<Listener>& listener);
  template <class Call>
  void ForEachSyncRecord(Call call);

  std::shared_ptr<const Binding> Bound();
  std::shared_ptr<const Binding> SetBinding(std::shared_ptr<const Binding> binding);

  const std::string uid_;
  const std::shared_ptr<nolm::base::TaskLoop> callbacks_;  // the engine's; it may have ended

  // Held while a backend is told something, so that it hears all of it in order and a listener is removed
  // from all places or from none. Backends may ask listeners for their names, and that code may call back
  // here.
  std::recursive_mutex telling_;
  std::atomic<bool> login_requested_ = false;  // changed inside
  SyncRecord<const std::string&, wqx::WQXSyncPlusTopicEventListener> topic_listeners_{
      &WQXSyncService::AddSyncTopicEventListener, &WQXSyncService::RemoveSyncTopicEventListener};
  SyncRecord<std::int32_t, wqx::WQXSyncPlusBizEventListener> biz_listeners_{
      &WQXSyncService::AddSyncBizEventListener, &WQXSyncService::RemoveSyncBizEventListener};
  SyncRecord<std::int32_t, wqx::WQXSyncPlusPackageDataHandler> data_handlers_{
      &WQXSyncService::AddSyncDataHandler, &WQXSyncService::RemoveSyncDataHandler};

  std::mutex mutex_;  // guards the pointer; nothing is called inside it
  std::shared_ptr<const Binding> binding_;
};

}  // namespace tessmar::kqv
