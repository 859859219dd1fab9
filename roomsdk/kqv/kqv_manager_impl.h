// A user on the room service: the owner of the user's link.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "messaging/engine/wqx_module.h"
#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/kqv/kqv_services.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"
#include "roomsdk/kqv/kqv_thread_service.h"
#include "roomsdk/transport/tanvel_link.h"

namespace tessmar::kqv {

/// Host and port of the room service. The port is 443 unless the text names another.
std::pair<std::string, std::uint16_t> SplitAddress(std::string_view address);

/// For a user who leaves while there is no `KQVManagerImpl` that would do it.
void DeleteCachedTokens(const std::string& uid);

/// From any thread. What it does for the user's login, and every event, runs on the business thread. It has
/// to be in a shared_ptr.
class KQVManagerImpl final : public KQVManagerEx,
                             public KQVAuthServiceBase,
                             public wqx::WQXServiceProvider,
                             public std::enable_shared_from_this<KQVManagerImpl> {
 public:
  KQVManagerImpl(wqx::WQXUserId user, std::shared_ptr<KQVSettingServiceImpl> settings,
                 std::shared_ptr<KQVThreadService> threads, const tanvel_client::TanvelLinkParam& times);
  ~KQVManagerImpl() override;

  void InitServices();
  /// Ends the link. When it returns, every request has had its outcome.
  void UninitServices();

  std::string GetUserId() override { return user_.uid; }
  std::shared_ptr<wqx::WQXAuthService> GetAuthService() override { return shared_from_this(); }
  std::shared_ptr<wqx::WQXSyncService> GetSyncService() override { return sync_; }
  std::shared_ptr<wqx::WQXRpcService> GetRpcService() override {
    return std::make_shared<KQVRpcServiceImpl>();
  }
  std::shared_ptr<wqx::WQXUtService> GetUtService() override { return nullptr; }
  void AsyncRequest(const std::shared_ptr<KQVRequest>& request,
                    const std::shared_ptr<KQVRequestContext>& context) override;

  bool IsNetworkAvailable() override { return status_ != wqx::WQXConnectionStatus::CsUnconnected; }
  std::int32_t GetNetType() override { return 1; }
  wqx::WQXConnectionStatus GetConnectionStatus() override { return status_; }
  bool IsLocalLogin() override { return status_ == wqx::WQXConnectionStatus::CsAuthed; }
  void Login() override;
  /// The user's tokens are forgotten.
  void Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) override;
  void Kickout(std::int32_t device, const std::string& message, wqx::SuccessFunction on_success,
               wqx::FailureFunction on_failure) override;

 private:
  // The requests on their way, by the link's ids.
  struct Calls {
    std::shared_ptr<KQVRequestContext> Take(std::uint64_t id, std::shared_ptr<KQVRequest>* request);
    std::mutex mutex;
    std::map<std::uint64_t, std::pair<std::shared_ptr<KQVRequest>, std::shared_ptr<KQVRequestContext>>>
        pending;
  };

  void OnBusinessThread(std::function<void(KQVManagerImpl& self)> task);
  void LoginLink();
  void ForgetTokens();
  void GetToken(tanvel_client::TanvelLink::TokenSuccess on_success,
                tanvel_client::TanvelLink::TokenFailure on_failure);
  void OnLinkState(tanvel_client::TanvelLinkState state);
  void OnKickout(const std::string& message);

  const wqx::WQXUserId user_;
  const std::shared_ptr<KQVSettingServiceImpl> settings_;
  const std::shared_ptr<KQVThreadService> threads_;
  const std::shared_ptr<KQVSyncServiceImpl> sync_ = std::make_shared<KQVSyncServiceImpl>();
  const std::shared_ptr<Calls> calls_ = std::make_shared<Calls>();
  std::atomic<wqx::WQXConnectionStatus> status_ = wqx::WQXConnectionStatus::CsUnconnected;

  // Business thread only:
  bool login_requested_ = false;
  bool local_login_due_ = false;  // the listeners haven't heard of this login's success yet
  bool keeps_tokens_ = false;     // from a login to its logout or kickout
  bool read_cached_tokens_ = false;

  tanvel_client::TanvelLink link_;
};

}  // namespace tessmar::kqv
