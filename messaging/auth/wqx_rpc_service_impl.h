// A user's requests and push subscriptions on the long link.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "messaging/auth/ryx_service.h"
#include "messaging/auth/wqx_rpc_service.h"
#include "nolm/base/outcome.h"

namespace tessmar::wqx {

/// From any thread.
class WQXRpcServiceImpl {
 public:
  using Answer = nolm::base::Outcome<WQXError, std::map<std::string, std::string>, std::string>;

  explicit WQXRpcServiceImpl(std::shared_ptr<XOJRYXServiceImpl> link) : link_(std::move(link)) {}

  /// The outcome comes on the long link's callback thread.
  void Request(const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
               const Answer& answer) const;
  void Subscribe(const std::string& uri, const std::shared_ptr<WQXPushListener>& listener) const;

 private:
  const std::shared_ptr<XOJRYXServiceImpl> link_;
};

}  // namespace tessmar::wqx
