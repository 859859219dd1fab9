#include "roomsdk/kqv/kqv_manager_proxy.h"

#include "nolm/base/outcome.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/kqv/kqv_manager_impl.h"

namespace tessmar::kqv {

using wqx::WQXAuthListener;
using wqx::WQXConnectionStatus;

// ---- The filter ----

void AuthListenerFilter::OnLogin() {
  std::lock_guard lock(mutex_);
  if (!first_login_) first_login_ = Clock::now();
}

bool AuthListenerFilter::Admit(bool authed) {
  std::lock_guard lock(mutex_);
  if (disabled_) return false;
  authed_ |= authed;
  return true;
}

bool AuthListenerFilter::Undecided() {
  std::lock_guard lock(mutex_);
  return !authed_;
}

bool AuthListenerFilter::Overdue(Clock::duration limit) {
  std::lock_guard lock(mutex_);
  return !authed_ && first_login_ && Clock::now() - *first_login_ >= limit;
}

bool AuthListenerFilter::DisableListenerIfNotAuthed(Clock::duration limit) {
  std::lock_guard lock(mutex_);
  if (!authed_ && first_login_ && Clock::now() - *first_login_ >= limit) disabled_ = true;
  return disabled_;
}

/// The one listener that a backend sees. It passes the events on to all of the application's.
class KQVManagerProxy::WQXAuthListenerProxy final : public WQXAuthListener {
 public:
  WQXAuthListenerProxy(std::shared_ptr<AuthListenerFilter> filter, std::shared_ptr<AuthListeners> listeners)
      : filter_(std::move(filter)), listeners_(std::move(listeners)) {}

  void OnConnectionStatusChanged(WQXConnectionStatus status) override {
    Pass(filter_->Admit(status == WQXConnectionStatus::CsAuthed), &WQXAuthListener::OnConnectionStatusChanged,
         status);
  }
  void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) override {
    Pass(filter_->Admit(), &WQXAuthListener::OnGetAuthCodeFailed, code, reason);
  }
  void OnLocalLogin() override { Pass(filter_->Admit(), &WQXAuthListener::OnLocalLogin); }
  void OnKickout(const std::string& reason) override {
    Pass(filter_->Admit(), &WQXAuthListener::OnKickout, reason);
  }
  void OnDeviceStatus(std::int32_t type, std::int32_t device, std::int32_t status,
                      std::int64_t time) override {
    Pass(filter_->Admit(), &WQXAuthListener::OnDeviceStatus, type, device, status, time);
  }
  void OnMainServerCookieRefresh(const std::string& cookie) override {
    Pass(filter_->Admit(), &WQXAuthListener::OnMainServerCookieRefresh, cookie);
  }

 private:
  template <class... Params, class... Args>
  void Pass(bool admitted, void (WQXAuthListener::*event)(Params...), const Args&... args) {
    if (admitted) listeners_->ForEach([&](auto*, const auto& listener) { (*listener.*event)(args...); });
  }

  const std::shared_ptr<AuthListenerFilter> filter_;
  const std::shared_ptr<AuthListeners> listeners_;
};

// ---- Binding ----

std::shared_ptr<const KQVManagerProxy::Binding> KQVManagerProxy::Bound() {
  std::lock_guard lock(mutex_);
  return binding_;
}

// Answers the one before.
std::shared_ptr<const KQVManagerProxy::Binding> KQVManagerProxy::SetBinding(
    std::shared_ptr<const Binding> binding) {
  std::lock_guard lock(mutex_);
  return std::exchange(binding_, std::move(binding));
}

template <class Call>
void KQVManagerProxy::ForEachSyncRecord(Call call) {
  const auto walk = [&call](const auto& record) {
    for (const auto& [key, listener] : record.entries) call(record, key, listener);
  };
  walk(topic_listeners_);
  walk(biz_listeners_);
  walk(data_handlers_);
}

void KQVManagerProxy::Bind(const std::shared_ptr<KQVManager>& manager, bool carries_requests,
                           std::shared_ptr<AuthListenerFilter> filter) {
  const auto next = std::make_shared<Binding>();
  if (carries_requests) next->requests = std::dynamic_pointer_cast<KQVManagerEx>(manager);
  next->auth = manager->GetAuthService();
  next->sync = manager->GetSyncService();
  next->filter = std::move(filter);

  std::lock_guard lock(telling_);
  next->auth->AddListener(std::make_shared<WQXAuthListenerProxy>(next->filter, listeners_));
  ForEachSyncRecord([&next](const auto& record, const auto& key, const auto& listener) {
    (*next->sync.*record.add)(key, listener);
  });
  SetBinding(next);
  if (!login_requested_) return;
  next->filter->OnLogin();
  next->auth->Login();
}

std::shared_ptr<wqx::WQXAuthService> KQVManagerProxy::Unbind() {
  std::lock_guard lock(telling_);
  const auto old = SetBinding(nullptr);
  if (!old) return nullptr;
  old->auth->RemoveAllListeners();
  ForEachSyncRecord([&old](const auto& record, const auto& key, const auto& listener) {
    (*old->sync.*record.remove)(key, listener);
  });
  // On the room service the release of a manager ends its link, and a logout would forget the user's tokens.
  return login_requested_ && !old->requests ? old->auth : nullptr;
}

void KQVManagerProxy::Forget() {
  listeners_->Clear();
  std::unique_lock lock(telling_);
  const auto topic_listeners = std::exchange(topic_listeners_.entries, {});
  const auto biz_listeners = std::exchange(biz_listeners_.entries, {});
  const auto data_handlers = std::exchange(data_handlers_.entries, {});
  lock.unlock();
}

void KQVManagerProxy::AsyncRequest(const std::shared_ptr<KQVRequest>& request,
                                   const std::shared_ptr<KQVRequestContext>& context) {
  const auto bound = Bound();
  if (bound && bound->requests)
    bound->requests->AsyncRequest(request, context);
  else if (context)
    context->OnShutdownFailure();
}

// ---- Login ----

bool KQVManagerProxy::IsNetworkAvailable() {
  const auto bound = Bound();
  return bound && bound->auth->IsNetworkAvailable();
}
std::int32_t KQVManagerProxy::GetNetType() {
  const auto bound = Bound();
  return bound ? bound->auth->GetNetType() : 0;
}
// A backend ends a login behind the caller's back: whoever asks after a logout must not hear of the old one.
WQXConnectionStatus KQVManagerProxy::GetConnectionStatus() {
  const auto bound = Bound();
  return bound && login_requested_ ? bound->auth->GetConnectionStatus() : WQXConnectionStatus::CsUnconnected;
}
bool KQVManagerProxy::IsLocalLogin() {
  const auto bound = Bound();
  return bound && login_requested_ && bound->auth->IsLocalLogin();
}

void KQVManagerProxy::Login() {
  std::lock_guard lock(telling_);
  login_requested_ = true;
  const auto bound = Bound();
  if (!bound) return;
  bound->filter->OnLogin();
  bound->auth->Login();
}

void KQVManagerProxy::Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) {
  const nolm::base::Outcome<wqx::WQXError> outcome(std::move(on_success), std::move(on_failure),
                                                   kErrorKQVEngineShuttingDown);
  std::unique_lock lock(telling_);
  const bool was_requested = login_requested_.exchange(false);
  const auto bound = Bound();
  if (was_requested && !(bound && bound->requests)) DeleteCachedTokens(uid_);
  if (was_requested && bound)  // a backend answers on a thread of its own
    return bound->auth->Logout([outcome] { outcome.Succeed(); },
                               [outcome](const wqx::WQXError& error) { outcome.Fail(error); });
  lock.unlock();
  if (was_requested)
    callbacks_->Post([outcome] { outcome.Succeed(); });
  else
    outcome.Fail(kErrorKQVEngineNotLogin);
}

void KQVManagerProxy::Kickout(std::int32_t device, const std::string& message,
                              wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) {
  if (const auto bound = Bound())
    bound->auth->Kickout(device, message, std::move(on_success), std::move(on_failure));
  else if (on_failure)
    on_failure(kErrorKQVManagerNormalFail);
}

// ---- What is registered with the sync service ----

template <class Key, class Listener>
bool KQVManagerProxy::Add(SyncRecord<Key, Listener>& record, std::type_identity_t<Key> key,
                          const std::shared_ptr<Listener>& listener) {
  if (!listener) return false;
  std::lock_guard lock(telling_);
  record.entries.emplace(key, listener);
  if (const auto bound = Bound()) (*bound->sync.*record.add)(key, listener);
  return true;
}

template <class Key, class Listener>
bool KQVManagerProxy::Remove(SyncRecord<Key, Listener>& record, std::type_identity_t<Key> key,
                             const std::shared_ptr<Listener>& listener) {
  std::lock_guard lock(telling_);
  if (record.entries.erase({key, listener}) == 0) return false;
  if (const auto bound = Bound()) (*bound->sync.*record.remove)(key, listener);
  return true;
}

bool KQVManagerProxy::AddSyncTopicEventListener(
    const std::string& topic, const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>& listener) {
  return Add(topic_listeners_, topic, listener);
}
bool KQVManagerProxy::RemoveSyncTopicEventListener(
    const std::string& topic, const std::shared_ptr<wqx::WQXSyncPlusTopicEventListener>& listener) {
  return Remove(topic_listeners_, topic, listener);
}
bool KQVManagerProxy::AddSyncBizEventListener(
    std::int32_t biz_type, const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>& listener) {
  return Add(biz_listeners_, biz_type, listener);
}
bool KQVManagerProxy::RemoveSyncBizEventListener(
    std::int32_t biz_type, const std::shared_ptr<wqx::WQXSyncPlusBizEventListener>& listener) {
  return Remove(biz_listeners_, biz_type, listener);
}
bool KQVManagerProxy::AddSyncDataHandler(std::int32_t biz_type,
                                         const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>& handler) {
  return Add(data_handlers_, biz_type, handler);
}
bool KQVManagerProxy::RemoveSyncDataHandler(
    std::int32_t biz_type, const std::shared_ptr<wqx::WQXSyncPlusPackageDataHandler>& handler) {
  return Remove(data_handlers_, biz_type, handler);
}

}  // namespace tessmar::kqv
