#include "messaging/auth/wqx_rpc_service_impl.h"

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "nolm/ryx/push_listener.h"

namespace tessmar::wqx {
namespace {

using zunaloop::kError;
using zunaloop::kWarning;
using zunaloop::Log;

class ZunaRequestHandler final : public nolm::ryx::RequestContext {
 public:
  explicit ZunaRequestHandler(WQXRpcServiceImpl::Answer answer) : answer_(std::move(answer)) {}

  void OnSuccess(const std::shared_ptr<nolm::ryx::Request>&,
                 const std::shared_ptr<nolm::ryx::Response>& response) override {
    std::map<std::string, std::string> headers;
    for (const auto& [name, value] : response->headers()) headers[name] = value;  // the last of a name
    answer_.Succeed(headers, response->body);
  }

  void OnFailure(const std::shared_ptr<nolm::ryx::Request>& request,
                 const std::shared_ptr<nolm::ryx::Response>& response) override {
    const auto error = nolm::ryx::RebuildIdlFailureError(response);
    Log(kError, "[wqx]", request->uri, " failed,status=", error.status, ",code=", error.code,
        ",reason=", error.reason, ",dev_msg=", error.developMessage);
    answer_.Fail(WQXErrorHelper::ConvertToWQXErrorFromNolmError(&error));
  }

 private:
  const WQXRpcServiceImpl::Answer answer_;
};

class ZunaPushAckStatus final : public WQXPushAckStatus {
 public:
  explicit ZunaPushAckStatus(nolm::ryx::AckStatus ack) : ack_(std::move(ack)) {}

  void AckSuccess() override { AckStatus(200); }
  void AckInvalid() override { AckStatus(400); }
  void AckException() override { AckStatus(500); }
  void AckStatus(std::int32_t status) override { ack_.SendAckWithStatus(status); }

 private:
  const nolm::ryx::AckStatus ack_;
};

class ZunaPushListener final : public nolm::ryx::PushListenerBase {
 public:
  explicit ZunaPushListener(std::shared_ptr<WQXPushListener> listener) : listener_(std::move(listener)) {}

  void OnRecvRequest(const std::shared_ptr<nolm::ryx::Request>& request) override {
    if (listener_) listener_->OnPush(request->body, std::make_shared<ZunaPushAckStatus>(AckLater(request)));
  }

 private:
  const std::shared_ptr<WQXPushListener> listener_;
};

}  // namespace

void WQXRpcServiceImpl::Request(const std::string& uri, const std::string& body,
                                const WQXRpcRequestHeader& header, const Answer& answer) const {
  const auto agent = link_->GetUserAgent();
  if (!agent) return Refuse("[wqx]", answer, 20, "useragent is null");
  const auto context = std::make_shared<ZunaRequestHandler>(answer);
  context->timeout = header.timeoutMs;
  context->enable_retry = header.enableRetry;
  context->need_auth = !header.noNeedAuth;
  const auto request = std::make_shared<nolm::ryx::Request>(uri);
  request->SetHeader("dt", header.dataType == 1 ? "j" : "p");
  for (const auto& [name, value] : header.kvParams) {
    if (name == "dt")
      Log(kWarning, "[wqx]header cannot include 'dt'");
    else if (!name.empty())
      request->SetHeader(name, value);
  }
  request->body = body;
  agent->SendRequest(request, context);
}

void WQXRpcServiceImpl::Subscribe(const std::string& uri,
                                  const std::shared_ptr<WQXPushListener>& listener) const {
  const auto agent = link_->GetUserAgent();
  if (!agent) return Log(kError, "[wqx]useragent is null");
  if (!agent->Subscribe(uri, std::make_shared<ZunaPushListener>(listener)))
    Log(kError, "[wqx]subcribe failed, topic=", uri);
}

}  // namespace tessmar::wqx
