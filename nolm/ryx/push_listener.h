// Takes the requests that the server pushes for one uri, and answers them.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "nolm/base/logger.h"
#include "nolm/idl/model.h"
#include "nolm/ryx/message.h"

namespace nolm::ryx {

class UserAgent;
class UserContext;

/// Answers one push, from any thread, when its receiver is done with it. The server hears 408 after 10
/// seconds without an answer.
class AckStatus {
 public:
  AckStatus(std::shared_ptr<Request> request, std::weak_ptr<UserContext> context)
      : request_(std::move(request)), context_(std::move(context)) {}
  void SendAckWithStatus(std::int32_t code) const;

 private:
  const std::shared_ptr<Request> request_;
  const std::weak_ptr<UserContext> context_;
};

/// Called on the callback loop of the agent that it is subscribed with.
class PushListenerBase {
 public:
  virtual ~PushListenerBase() = default;
  virtual void OnRecvRequest(const std::shared_ptr<Request>& request) = 0;

  void SendResponse(const std::shared_ptr<Request>& request, std::int32_t code);
  void SendResponse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response);

  /// Subscribing does it. The agent is held weakly, and answers go past it: whoever drops its last reference
  /// waits for all outcomes, and an answer that held one would take that wait away.
  void SetUserAgent(const std::shared_ptr<UserAgent>& agent, const std::shared_ptr<UserContext>& context);
  std::shared_ptr<UserAgent> GetUserAgent() const;

 protected:
  /// For an answer that comes later.
  AckStatus AckLater(const std::shared_ptr<Request>& request) const { return {request, Context()}; }
  void RefuseBody(const std::shared_ptr<Request>& request);  // answers 400

 private:
  std::shared_ptr<UserContext> Context() const;

  mutable std::mutex mutex_;
  std::weak_ptr<UserAgent> agent_;
  std::weak_ptr<UserContext> context_;
};

/// Reads the push's model from its MessagePack form; answers 400 to a body that doesn't hold one.
template <class T>
class PushListener : public PushListenerBase {
 public:
  void OnRecvRequest(const std::shared_ptr<Request>& request) override {
    T model{};
    if (idl::Unpack(request->input(), &model))
      Dispatch(request, model, std::make_shared<AckStatus>(AckLater(request)));
    else
      RefuseBody(request);
  }

  virtual void Dispatch(const std::shared_ptr<Request>& /*request*/, const T& model,
                        const std::shared_ptr<AckStatus>& ack) {
    Dispatch(model, ack);
  }
  virtual void Dispatch(const T& model, const std::shared_ptr<AckStatus>& ack) = 0;
};

}  // namespace nolm::ryx
