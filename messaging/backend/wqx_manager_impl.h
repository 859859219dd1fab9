// A user of the messaging engine, with the services that he has.
#pragma once
#include <functional>
#include <memory>
#include <mutex>

#include "messaging/auth/ryx_service.h"
#include "messaging/auth/wqx_auth_service_impl.h"
#include "messaging/auth/wqx_rpc_service_impl.h"
#include "messaging/engine/backend.h"
#include "messaging/engine/user_data_path.h"
#include "messaging/engine/wqx_thread_service.h"
#include "messaging/engine/wqx_ut_service_impl.h"
#include "messaging/sync/sync_service.h"

namespace tessmar::wqx {

/// What becomes of a call whose engine has ended.
inline const WQXError& kNoEngine = *new WQXError{0, 10, "engine impl is null."};

/// From any thread.
class WQXManagerImpl final : public BackendUser, public std::enable_shared_from_this<WQXManagerImpl> {
 public:
  /// They come and go together.
  struct Services {
    std::shared_ptr<WQXUtServiceImpl> usage;   // not for a user who only needs requests
    std::shared_ptr<WQXSyncServiceImpl> sync;  // nor this
    std::shared_ptr<XOJRYXServiceImpl> link;
    std::shared_ptr<WQXRpcServiceImpl> rpc;
    std::shared_ptr<WQXAuthServiceImpl> auth;
  };
  /// The engine's step between a user's services and their start. It calls `done` once, on any thread.
  using InitModules =
      std::function<void(const std::shared_ptr<WQXManagerImpl>& user, std::function<void()> done)>;

  WQXManagerImpl(WQXUserId id, std::shared_ptr<UserSide> side, std::shared_ptr<WQXThreadService> threads,
                 const Settings& settings, bool only_need_rpc = false);

  /// On the business thread. `finish` gets the error, or code 0, once and there too.
  void InitServices(const SyncThreads& sync_threads, const InitModules& init_modules,
                    std::function<void(const WQXError& error)> finish);

  const WQXUserId& id() const { return id_; }
  const std::shared_ptr<UserSide>& side() const { return side_; }
  const std::shared_ptr<WQXThreadService>& threads() const { return threads_; }
  const std::shared_ptr<UserFolder>& folder() const { return folder_; }
  /// Nothing before they are made and after the end.
  std::shared_ptr<const Services> services() const;
  void SetForeground(bool foreground) const;

  /// Set before the user is made known: takes him out of the engine. On the business thread.
  std::function<void()> leave;

  void Login() override;
  void Logout(Done done) override;
  void End(Done done) override;
  bool IsLocalLogin() override;
  void Send(std::string_view path, nolm::idl::WriteFunction write, nolm::idl::AnswerFunction on_answer,
            std::function<void(const nolm::base::ErrorResult& error)> on_failure) override;

 private:
  std::shared_ptr<WQXSyncServiceImpl> MakeSync(const Services& services, const SyncThreads& threads) const;
  void AwaitFiles();
  void OpenFiles();
  WQXError OpenSync() const;
  void Finish(const WQXError& error);
  void Close(const Done& done);

  const WQXUserId id_;
  const std::shared_ptr<UserSide> side_;
  const std::shared_ptr<WQXThreadService> threads_;
  const Settings settings_;
  const bool only_need_rpc_;
  const std::shared_ptr<UserFolder> folder_;
  mutable std::mutex mutex_;
  std::shared_ptr<const Services> services_;

  // On the business thread
  std::shared_ptr<void> files_;  // until they are closed
  bool ended_ = false;
  std::function<void(const WQXError& error)> finish_;  // until the user is made or ends
};

}  // namespace tessmar::wqx
