// The user's manager that the application and the modules hold. It stays the same while backends come and go.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "messaging/engine/backend.h"
#include "messaging/engine/module_registry.h"
#include "messaging/sync/sync_receivers.h"
#include "nolm/base/registry.h"
#include "roomsdk/kqv/backend_choice.h"
#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"

namespace tessmar::kqv {

/// Stands between a backend's auth events and the application, for all users of that backend. Disabled,
/// nothing passes any more.
class AuthListenerFilter {
 public:
  /// Whether an event may pass.
  bool Admit(bool authed = false);
  /// Whether anybody has been authenticated since the last time that this was asked.
  bool TakeAuthedSeen();
  /// Disables it and returns true, unless somebody has been authenticated since then.
  bool DisableListenerIfNotAuthed();

 private:
  std::mutex mutex_;
  bool authed_seen_ = false, disabled_ = false;
};

/// What all users of an engine share. The functions may be called from any thread.
struct SharedByUsers {
  std::shared_ptr<KQVSettingServiceImpl> settings;
  std::shared_ptr<wqx::ModuleRegistry> modules;
  std::function<void(const std::string& uid, const wqx::WQXError& error)> on_db_error;
};

/// From any thread. The engine brings the user to a backend and away from it; what the application wants of
/// that, it finds here.
class KQVManagerProxy final : public KQVManagerEx,
                              public wqx::WQXAuthService,
                              public std::enable_shared_from_this<KQVManagerProxy> {
 public:
  /// `wanted` is called when the application wants something new, and when the user has got further on his
  /// way in or been thrown back.
  KQVManagerProxy(wqx::WQXUserId user, SharedByUsers shared, std::function<void()> wanted)
      : user_(std::move(user)), shared_(std::move(shared)), wanted_(std::move(wanted)) {}

  // ---- For the engine, on its thread ----

  /// Whether the user takes one of the places on a backend: from a creation to the next sign-out.
  bool has_place() const { return has_place_; }
  void TakePlace() { has_place_ = true; }
  /// Whether a backend is to have the user: who was kicked out first has to sign in again.
  bool wants_backend();
  SignIn sign_in();

  struct Ended {
    std::vector<wqx::Done> logouts;  // their outcomes are due
    bool kicked_out = false;
    bool leaves = false;   // a backend's user is good for one sign-in: the next one needs another
    bool in_vain = false;  // he wasn't in, or not any more
  };
  /// What has ended the user's sign-ins since the last time.
  Ended TakeEnded();

  /// This user's side for a new backend.
  std::shared_ptr<wqx::UserSide> Open(std::shared_ptr<AuthListenerFilter> filter);
  /// The user is on it now, and signs in if the application wants that.
  void Bind(const std::shared_ptr<wqx::BackendUser>& carrier);
  /// Closes the side, and returns what has to leave its backend. `moves`: the user goes on over another one;
  /// calls that this one still has then fail like those of a lost connection.
  std::shared_ptr<wqx::BackendUser> Unbind(bool moves = false);
  /// The last thing: drops all that it was given, since a listener may hold its manager.
  void Forget();

  // ---- For the application and the modules ----

  std::string GetUserId() override { return user_.uid; }
  std::shared_ptr<wqx::WQXAuthService> GetAuthService() override { return shared_from_this(); }
  std::shared_ptr<wqx::WQXSyncService> GetSyncService() override { return receivers_; }
  std::shared_ptr<wqx::WQXRpcService> GetRpcService() override;
  std::shared_ptr<wqx::WQXUtService> GetUtService() override;
  void Send(std::string_view path, nolm::idl::WriteFunction write, nolm::idl::AnswerFunction on_answer,
            std::function<void(const nolm::base::ErrorResult& error)> on_failure) override;

  bool IsNetworkAvailable() override;
  std::int32_t GetNetType() override;
  wqx::WQXConnectionStatus GetConnectionStatus() override;
  bool IsLocalLogin() override;
  void Login() override;
  void Logout(const std::shared_ptr<wqx::WQXLogoutListener>& listener) override;
  void Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) override;
  void Kickout(std::int32_t device, const std::string& message,
               const std::shared_ptr<wqx::WQXKickoutListener>& listener) override;
  void Kickout(std::int32_t device, const std::string& message, wqx::SuccessFunction on_success,
               wqx::FailureFunction on_failure) override;
  bool AddListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) override;
  bool RemoveListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) override;
  void RemoveAllListeners() override { listeners_.Clear(); }

 private:
  class Side;
  /// What the user signs in with, on whichever backend. Each sign-in has its own: late answers to an earlier
  /// one change nothing.
  struct KnownTokens {
    std::mutex mutex;
    wqx::WQXAuthToken last;
    bool good = false;  // the user was given them or has got in with them; else a backend has kept them
  };

  /// None while the user is on no backend, or isn't wanted there any more.
  std::shared_ptr<wqx::BackendUser> SignedIn();
  void OnKickedOut();

  // With the lock
  bool Wanted() const { return login_ && !kicked_out_; }
  void LeaveCarrier();

  const wqx::WQXUserId user_;
  const SharedByUsers shared_;
  const std::function<void()> wanted_;
  const std::shared_ptr<wqx::SyncReceivers> receivers_ = std::make_shared<wqx::SyncReceivers>();
  nolm::base::Registry<wqx::WQXAuthListener*, std::shared_ptr<wqx::WQXAuthListener>> listeners_;
  std::atomic<bool> has_place_ = true;

  std::mutex mutex_;    // guards the rest; nothing is called inside it
  bool login_ = false;  // the application wants it
  bool forgotten_ = false, kicked_out_ = false;
  Ended ended_;
  std::shared_ptr<KnownTokens> known_ = std::make_shared<KnownTokens>();
  std::shared_ptr<Side> side_;
  std::shared_ptr<wqx::BackendUser> carrier_;
  std::shared_ptr<wqx::BackendUser> signed_out_;  // has been the carrier, and is to leave its backend
};

}  // namespace tessmar::kqv
