#include "nolm/ryx/user_context.h"

#include <utility>

#include "nolm/base/outcome.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/session.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

std::shared_ptr<EventLoop> MakeLoop(const char* name, DispatchCenter DispatchManager::*center,
                                    const std::string& mark) {
  return std::make_shared<EventLoop>(name, DispatchManager::GetInstance()->*center, mark);
}

}  // namespace

UserContext::UserContext(std::string mark)
    : unique_mark(mark.empty() ? base::Concat(this) : std::move(mark)),
      logger(base::LoggerFactory::GetLogger("nolm.ryx").set_unique_mark(unique_mark)),
      session_loop(MakeLoop("session_loop", &DispatchManager::session_dispatch_center, unique_mark)),
      file_service_loop(MakeLoop("file_service_loop", &DispatchManager::file_dispatch_center, unique_mark)),
      net_loop(MakeLoop("net_loop", &DispatchManager::network_dispatch_center, unique_mark)),
      callback_loop(MakeLoop("callback_loop", &DispatchManager::user_dispatch_center, unique_mark)),
      global_loop(MakeLoop("global_loop", &DispatchManager::global_dispatch_center, unique_mark)) {}

std::string UserContext::own_did() const {
  std::lock_guard lock(mutex_);
  return did_;
}

std::string UserContext::DeviceId() const {
  auto did = own_did();
  return did.empty() ? Setting::Get()->device_id : did;
}

void UserContext::set_did(const std::string& did) {
  std::lock_guard lock(mutex_);
  did_ = did;
}

std::weak_ptr<UserAgentDelegate> UserContext::delegate() const {
  std::lock_guard lock(mutex_);
  return delegate_;
}

void UserContext::set_delegate(const std::shared_ptr<UserAgentDelegate>& delegate) {
  std::lock_guard lock(mutex_);
  delegate_ = delegate;
}

std::string UserContext::Token() const { return AskOwner("", &UserAgentDelegate::TokenRequiredOnUserAgent); }

bool UserContext::RequireToken(const base::ErrorResult& error, const std::string& tried) const {
  const auto self = agent.lock();
  return self && AskOwner("", &UserAgentDelegate::AsyncTokenRequiredOnUserAgent, self, error, tried);
}

void UserContext::CallBack(EventLoop::Task callback) const {
  const auto once = Surely(std::move(callback));
  if (!callback_loop->QueueTask(once)) late_callbacks_->Post(once);
}

void UserContext::SendRequest(const std::shared_ptr<Request>& request,
                              const std::shared_ptr<RequestContext>& context) {
  // Fails unless the session takes it.
  const base::Outcome<base::ErrorResult> taken(
      nullptr,
      [self = shared_from_this(), request, context](const base::ErrorResult& error) {
        self->CallBack([=] { context->OnFailure(request, BuildLocalResponse(request->mid, -1, error)); });
      },
      ErrorResultHelper::BuildLocalError(ErrorCode::kInvalidOperation));
  session_loop->AddTask([taken, weak = session, request, context] {
    const auto session = weak.lock();
    if (!session) return;
    taken.Succeed();
    session->SendRequest(request, context);
  });
}

void UserContext::SendResponse(const std::shared_ptr<Request>& request,
                               const std::shared_ptr<Response>& response) const {
  session_loop->AddTask([weak = session, request, response] {
    if (const auto session = weak.lock()) session->SendResponse(request, response);
  });
}

void UserContext::Withdraw(const std::shared_ptr<Request>& request) const {
  session_loop->AddTask([weak = session, request] {
    if (const auto session = weak.lock()) session->Withdraw(request);
  });
}

void UserContext::CheckPeer(std::int64_t silence) const {
  session_loop->AddTask([weak = session, silence] {
    if (const auto session = weak.lock()) session->CheckPeer(silence);
  });
}

void UserContext::TellServices(std::function<void(AgentService&)> call) const {
  for (const auto& weak : services)
    file_service_loop->QueueTask([weak, call] {
      if (const auto service = weak.lock()) call(*service);
    });
}

void UserContext::CommitStat(const std::string& point, service::TraceInterface::Dimensions dimensions,
                             const std::map<std::string, double>& measures) const {
  dimensions["nolm_ver"] = "1";
  dimensions["nolm_hash"] = "98di8r91izo81vi6r48o554du58d7ira01v5iv";
  if (trace_service) trace_service->CommitStat("dt_nolm", point, dimensions, measures);
}

}  // namespace nolm::ryx
