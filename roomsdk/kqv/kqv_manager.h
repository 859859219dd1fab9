// A signed-in user, as the engine hands it out.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "messaging/engine/wqx_ut_service.h"
#include "messaging/sync/wqx_sync_service.h"
#include "nolm/base/error_result.h"
#include "nolm/idl/model.h"

namespace tessmar::kqv {

/// Holding one keeps it safe to call, not signed in.
class KQVManager {
 public:
  virtual ~KQVManager() = default;
  virtual std::string GetUserId() = 0;
  virtual std::shared_ptr<wqx::WQXAuthService> GetAuthService() = 0;
  virtual std::shared_ptr<wqx::WQXSyncService> GetSyncService() = 0;
  virtual std::shared_ptr<wqx::WQXRpcService> GetRpcService() = 0;
  virtual std::shared_ptr<wqx::WQXUtService> GetUtService() = 0;
};

class KQVManagerEx : public KQVManager {
 public:
  /// Sends a module's call over the backend that the user is on, as `wqx::BackendUser::Send` does. While the
  /// user is on none, both functions are dropped.
  virtual void Send(std::string_view path, nolm::idl::WriteFunction write,
                    nolm::idl::AnswerFunction on_answer,
                    std::function<void(const nolm::base::ErrorResult& error)> on_failure) = 0;
};

}  // namespace tessmar::kqv
