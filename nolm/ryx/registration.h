// How a connection makes itself known to the server, and who waits for that.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

class RyxConnection;

/// Lives in its connection, on the session loop. Every callback is called once: with the next result, and
/// when the connection goes at the latest.
class Registration {
 public:
  explicit Registration(RyxConnection& connection) : connection_(connection) {}
  ~Registration();

  /// Registers the connection, once it is connected. The callback hears the result, also that of a
  /// registration under way. Without `force` it does nothing unless connections register by themselves or
  /// somebody waits. The extras hold until the next result.
  void Subscribe(AuthCallback callback, bool force, const std::shared_ptr<SubscribeExternInfo>& extras);
  bool IsAwaited() const { return !callbacks_.empty(); }

  /// Tells all who wait.
  void Report(bool success, const base::ErrorResult& error);

  bool IsRequest(const std::shared_ptr<Request>& request) const { return request && request == request_; }

 private:
  void Send(const std::string& token, const std::shared_ptr<SubscribeExternInfo>& extras);
  void OnAnswer(const std::string& token, const std::shared_ptr<Response>& response, std::int64_t cost);
  void SetConnectionSid(const std::string& sid);
  void End(bool success, const base::ErrorResult& error);

  RyxConnection& connection_;
  std::vector<AuthCallback> callbacks_;
  std::shared_ptr<SubscribeExternInfo> extras_;
  std::shared_ptr<Request> request_;  // the one under way
  std::int64_t timer_id_ = EventLoop::kInvalidTimerId;
};

}  // namespace nolm::ryx
