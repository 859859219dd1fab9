#include "roomsdk/network/rpc.h"

#include <atomic>

#include "messaging/loop/log_message.h"
#include "nolm/ryx/user_agent.h"
#include "platform/queue.h"
#include "roomsdk/common/helpers.h"
#include "roomsdk/kqv/kqv_engine.h"

namespace network_module_helper {
namespace {

using nolm::base::ErrorResult;
using nolm::base::Printable;
using nolm::idl::AnswerFunction;

std::shared_ptr<const RpcInterface> LockOrLog(const std::weak_ptr<const RpcInterface>& self) {
  auto alive = self.lock();
  if (!alive) zunaloop::Log(zunaloop::kInfo, "self is destoryed");
  return alive;
}

struct Failure {
  std::weak_ptr<const RpcInterface> self;
  std::string name;
  std::function<void(const WQXError&)> on_failure;

  void operator()(const ErrorResult& error) const {
    const auto alive = LockOrLog(self);
    if (!alive) return;
    zunaloop::Log(zunaloop::kError, name, " failed, error code: ", Printable(error.code),
                  " reason:", Printable(error.reason));
    if (on_failure) on_failure(common_helper::TransNolmErrToWQXErr(error));
  }
};

/// A call on its way, shared by the functions that its transport holds. When the last of them is dropped
/// without an outcome, or nobody was there to take them, the call has failed. Its caller hears so on the main
/// queue: whoever drops a call may be holding a lock that the caller's next one needs.
class PendingCall {
 public:
  PendingCall(Failure failure, AnswerFunction on_answer)
      : failure_(std::move(failure)), on_answer_(std::move(on_answer)) {}

  ~PendingCall() {
    if (over_) return;
    platform::MainQueue().Post([failure = std::move(failure_)] {
      ErrorResult error(0, "ServiceShutdown", "ServiceShutdown");
      error.local = true;
      failure(error);
    });
  }

  bool Answer(nolm::idl::Decoder& in) {
    if (over_.exchange(true)) return true;
    const auto alive = LockOrLog(failure_.self);
    if (!alive || on_answer_(in)) return true;
    over_ = false;  // the transport's handler turns an answer that doesn't read into a failure
    return false;
  }

  void Fail(const ErrorResult& error) {
    if (!over_.exchange(true)) failure_(error);
  }

 private:
  Failure failure_;
  const AnswerFunction on_answer_;
  std::atomic<bool> over_ = false;
};

// "Service/enterRoom" is called EnterRoom.
std::string CallName(std::string_view path) {
  std::string name(path.substr(path.find('/') + 1));
  name[0] -= 'a' - 'A';
  return name;
}

}  // namespace

void RpcInterface::Send(std::string_view path, std::string_view name, nolm::idl::WriteFunction request,
                        AnswerFunction on_answer, std::function<void(const WQXError&)> on_failure) const {
  const auto call = std::make_shared<PendingCall>(
      Failure{weak_from_this(), name.empty() ? CallName(path) : std::string(name), std::move(on_failure)},
      std::move(on_answer));
  const auto answer = [call](nolm::idl::Decoder& in) { return call->Answer(in); };
  const auto fail = [call](const ErrorResult& error) { call->Fail(error); };

  if (tessmar::kqv::KQVEngine::GetEngineType() == tessmar::kqv::KqvEngineType::kRoom) {
    const auto engine = tessmar::kqv::KQVEngine::GetKQVEngine();
    const auto manager = std::dynamic_pointer_cast<tessmar::kqv::KQVManagerEx>(
        engine ? engine->GetKQVManager(user_.uid) : nullptr);
    if (!manager) return;
    const auto message = std::make_shared<tessmar::kqv::KQVRequest>(nolm::base::Concat("/r/", path));
    nolm::idl::WriteJson(&message->body, request);
    manager->AsyncRequest(message, std::make_shared<tessmar::kqv::KQVAnswerHandler>(answer, fail));
  } else if (const auto agent = ryx_helper::GetUserAgent(user_)) {
    const auto message = std::make_shared<nolm::ryx::Request>(nolm::base::Concat("/r/Adaptor/", path));
    message->SetHeader("dt", "p");
    nolm::idl::WriteMsgpack(&message->body, request);
    const auto handler = std::make_shared<nolm::ryx::AnswerHandler>(answer, fail);
    handler->enable_retry = true;
    agent->SendRequest(message, handler);
  }
}

}  // namespace network_module_helper
