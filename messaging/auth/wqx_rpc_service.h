// A user's plain requests and push subscriptions on the messaging backend.
#pragma once
#include <cstdint>
#include <map>
#include <memory>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// The wishes of one request.
struct WQXRpcRequestHeader {
  std::int32_t dataType = 0;  // of the body: 1 JSON, else MessagePack
  bool enableRetry = false;   // it may go out again after a broken connection
  std::int64_t timeoutMs = 40000;
  bool noNeedAuth = false;                      // it may go out before the user is signed in
  std::map<std::string, std::string> kvParams;  // further headers
};

class WQXRpcRequestListener {
 public:
  virtual ~WQXRpcRequestListener() = default;
  virtual void OnSuccess(const std::map<std::string, std::string>& header, const std::string& body) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

/// The answer to a push, from any thread. Without one the service hears of a time-out after 10 seconds.
class WQXPushAckStatus {
 public:
  virtual ~WQXPushAckStatus() = default;
  virtual void AckSuccess() = 0;
  virtual void AckInvalid() = 0;
  virtual void AckException() = 0;
  virtual void AckStatus(std::int32_t status) = 0;
};

class WQXPushListener {
 public:
  virtual ~WQXPushListener() = default;
  virtual void OnPush(const std::string& body, const std::shared_ptr<WQXPushAckStatus>& ack) = 0;
};

class WQXRpcService {
 public:
  virtual ~WQXRpcService() = default;
  virtual void Request(const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
                       const std::shared_ptr<WQXRpcRequestListener>& listener) = 0;
  virtual void Request(
      const std::string& uri, const std::string& body, const WQXRpcRequestHeader& header,
      std::function<void(const std::map<std::string, std::string>& header, const std::string& body)>
          on_success,
      FailureFunction on_failure) = 0;
  /// The pushes to this uri go to this listener, and no longer to an earlier one.
  virtual void Subscribe(const std::string& uri, const std::shared_ptr<WQXPushListener>& listener) = 0;
};

}  // namespace tessmar::wqx
