// A signed-in user, as the engine hands it out.
#pragma once
#include <memory>
#include <string>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "messaging/engine/wqx_engine.h"
#include "messaging/sync/wqx_sync_service.h"
#include "roomsdk/kqv/kqv_request.h"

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
  /// From any thread. The context hears exactly one outcome, perhaps before this returns.
  virtual void AsyncRequest(const std::shared_ptr<KQVRequest>& request,
                            const std::shared_ptr<KQVRequestContext>& context) = 0;
};

}  // namespace tessmar::kqv
