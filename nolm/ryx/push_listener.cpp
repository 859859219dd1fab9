#include "nolm/ryx/push_listener.h"

#include "nolm/ryx/local_error.h"
#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

void AckStatus::SendAckWithStatus(std::int32_t code) const {
  if (const auto context = context_.lock()) context->SendResponse(request_, std::make_shared<Response>(code));
}

void PushListenerBase::SendResponse(const std::shared_ptr<Request>& request, std::int32_t code) {
  SendResponse(request, std::make_shared<Response>(code));
}

void PushListenerBase::SendResponse(const std::shared_ptr<Request>& request,
                                    const std::shared_ptr<Response>& response) {
  if (const auto context = Context())
    context->SendResponse(request, response);
  else
    base::LoggerFactory::GetLogger("PushListener").Error("push listener send response without useagent .");
}

void PushListenerBase::SetUserAgent(const std::shared_ptr<UserAgent>& agent,
                                    const std::shared_ptr<UserContext>& context) {
  std::lock_guard lock(mutex_);
  agent_ = agent;
  context_ = context;
}

std::shared_ptr<UserContext> PushListenerBase::Context() const {
  std::lock_guard lock(mutex_);
  return context_.lock();
}

std::shared_ptr<UserAgent> PushListenerBase::GetUserAgent() const {
  std::lock_guard lock(mutex_);
  return agent_.lock();
}

void PushListenerBase::RefuseBody(const std::shared_ptr<Request>& request) {
  const auto context = Context();
  base::LoggerFactory::GetLogger("PushListener")
      .set_unique_mark(context ? context->unique_mark : "")
      .Warn("unpackb failed for push topic=", request->uri,
            ", peek bytes=", base::HexDump(std::string_view(request->body).substr(0, 4)),
            ", body length=", request->body.size());
  const auto response = std::make_shared<Response>(400);
  response->local_error = ErrorResultHelper::BuildLocalError("-10", "", "unpack error");
  SendResponse(request, response);
}

}  // namespace nolm::ryx
