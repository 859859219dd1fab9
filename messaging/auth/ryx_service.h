// A user's long link, and the signature on everything that it sends.
#pragma once
#include <memory>
#include <mutex>
#include <string>

#include "messaging/engine/wqx_types.h"
#include "nolm/ryx/message_filter.h"
#include "nolm/ryx/user_agent.h"

namespace tessmar::wqx {

/// Signs a request with the secret of the environment, over the device, the beginning of the body, the
/// server's time and a nonce of its own. Without a secret it sends no signature.
class WQXRYXSign final : public nolm::ryx::MessageFilter {
 public:
  WQXRYXSign(std::string name, std::string device_id, std::string secret);
  void ProcessRequest(const std::shared_ptr<nolm::ryx::Request>& request,
                      const std::shared_ptr<nolm::ryx::RequestContext>& context) override;

 private:
  const std::string device_id_, secret_, nonce_;
};

/// From any thread.
class XOJRYXServiceImpl final {
 public:
  XOJRYXServiceImpl(const WQXUserId& user, const std::string& device_id, WQXEnvType env);

  /// Empty after the end.
  std::shared_ptr<nolm::ryx::UserAgent> GetUserAgent() const;
  void SetUserAgent(std::shared_ptr<nolm::ryx::UserAgent> agent);
  /// Ends the link's registration, and hands over the agent. Whoever drops its last reference waits until all
  /// that it carried has had its outcome.
  std::shared_ptr<nolm::ryx::UserAgent> Shutdown();

 private:
  const std::string uid_;
  mutable std::mutex mutex_;
  std::shared_ptr<nolm::ryx::UserAgent> agent_;
};

}  // namespace tessmar::wqx
