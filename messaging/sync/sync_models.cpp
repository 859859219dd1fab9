#include "messaging/sync/sync_models.h"

#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "nolm/ryx/push_listener.h"
#include "nolm/ryx/user_agent.h"

namespace tessmar::wqx {
namespace {

using nolm::base::ErrorResult;
using nolm::ryx::Request;
using nolmidl::SyncInfoModel;

using OnPush = std::function<void(SyncPush push)>;

class Receiver final : public nolm::ryx::PushListenerBase {
 public:
  Receiver(std::string topic, OnPush on_push, std::shared_ptr<WQXUtService> usage)
      : topic_(std::move(topic)), on_push_(std::move(on_push)), usage_(std::move(usage)) {}

  void OnRecvRequest(const std::shared_ptr<Request>& request) override {
    SyncPush push;
    if (!nolm::idl::Unpack(request->input(), &push.model)) {
      constexpr std::size_t kPeek = 16;  // enough to know the form; objects begin later
      const std::string text = nolm::base::Concat(
          "unpackb failed for push topic=", topic_,
          ",peek bytes=", nolm::base::HexDump(std::string_view(request->body).substr(0, kPeek)),
          ",body length=", request->body.size());
      ReportSyncError(usage_, SyncError::kUnreadable, text);
      return SendResponse(request, 400);
    }
    auto& package = push.model.package;
    package.has = true;
    package.value.serveId = request->trace_context.trace_id;
    push.answer = [ack = AckLater(request)](int status) { ack.SendAckWithStatus(status); };
    push.credit = request->credit;
    on_push_(std::move(push));
  }

 private:
  const std::string topic_;
  const OnPush on_push_;
  const std::shared_ptr<WQXUtService> usage_;
};

class SyncPlusRpcImpl final : public SyncPlusRpc {
 public:
  SyncPlusRpcImpl(std::weak_ptr<nolm::ryx::UserAgent> agent, std::shared_ptr<WQXUtService> usage)
      : agent_(std::move(agent)), usage_(std::move(usage)) {}

  void GetDiff(const SyncInfoModel& point, const Outcome<nolmidl::SyncPushPackageModel>& page) override {
    Ask("getDiff", point, page);
  }
  void GetState(const SyncInfoModel& point, const Outcome<SyncInfoModel>& state) override {
    Ask("getState", point, state);
  }
  void AckDiff(const SyncInfoModel& point) override {
    Send("ackDiff", point, std::make_shared<nolm::ryx::RequestHandler<void>>(nullptr, nullptr));
  }
  void Subscribe(const std::string& topic, OnPush on_push) override {
    if (const auto agent = agent_.lock())
      agent->Subscribe("/s/" + topic, std::make_shared<Receiver>(topic, std::move(on_push), usage_));
    else
      zunaloop::Log(zunaloop::kWarning, "[sync]Subscribe,ryx service empty");
  }

 private:
  template <class M>
  void Ask(const char* operation, const SyncInfoModel& point, const Outcome<M>& outcome) const {
    const auto handler = std::make_shared<nolm::ryx::RequestHandler<M>>(
        [outcome](const M& answer) { outcome.Succeed(answer); },
        [outcome](const ErrorResult& error) { outcome.Fail(error); });
    if (!Send(operation, point, handler)) outcome.Fail({0, "0", "ryx service empty"});
  }
  bool Send(const std::string& operation, const SyncInfoModel& point,
            const std::shared_ptr<nolm::ryx::RequestContext>& context) const {
    const auto agent = agent_.lock();
    if (agent) nolm::ryx::SendModel(*agent, "/r/SyncStatus/" + operation, point, context);
    return agent != nullptr;
  }

  const std::weak_ptr<nolm::ryx::UserAgent> agent_;
  const std::shared_ptr<WQXUtService> usage_;
};

}  // namespace

std::shared_ptr<SyncPlusRpc> MakeSyncPlusRpc(std::weak_ptr<nolm::ryx::UserAgent> agent,
                                             std::shared_ptr<WQXUtService> usage) {
  return std::make_shared<SyncPlusRpcImpl>(std::move(agent), std::move(usage));
}

void ReportSyncError(const std::shared_ptr<WQXUtService>& usage, SyncError error, const std::string& text) {
  zunaloop::Log(zunaloop::kError, "[sync]", text);
  if (usage)
    usage->CommitCount("quorva_sync", "quorva_error", 1,
                       {{"code", nolm::base::Concat(error)}, {"resaon", text}});
}

}  // namespace tessmar::wqx
