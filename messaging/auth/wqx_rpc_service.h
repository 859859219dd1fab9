// A user's plain requests and push subscriptions on the messaging backend.
#pragma once
#include <map>
#include <memory>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

using WQXRpcRequestHeader = std::map<std::string, std::string>;

class WQXRpcRequestListener {
 public:
  virtual ~WQXRpcRequestListener() = default;
  virtual void OnSuccess(const std::map<std::string, std::string>& header, const std::string& body) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

class WQXPushListener {
 public:
  virtual ~WQXPushListener() = default;
  virtual void OnPush(const std::string& uri, const std::string& body) = 0;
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
  virtual void Subscribe(const std::string& uri, const std::shared_ptr<WQXPushListener>& listener) = 0;
};

}  // namespace tessmar::wqx
