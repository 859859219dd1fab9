#include "roomsdk/kqv/kqv_services.h"

#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/transport/linkproto.pb.h"

namespace tessmar::kqv {
namespace {

// The link has acknowledged the push already.
class WQXSyncPlusAckEmptyImpl final : public wqx::WQXSyncPlusAck {
 public:
  void OnSuccess() override {}
  void OnFailed(const std::string&) override {}
};

}  // namespace

bool KQVAuthServiceBase::AddListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) {
  if (listener) listeners_->Add(listener.get(), listener);
  return listener != nullptr;
}
bool KQVAuthServiceBase::RemoveListener(const std::shared_ptr<wqx::WQXAuthListener>& listener) {
  return listeners_->Remove(listener.get());
}

void KQVRpcServiceImpl::Request(const std::string&, const std::string&, const wqx::WQXRpcRequestHeader&,
                                const std::shared_ptr<wqx::WQXRpcRequestListener>& listener) {
  if (listener) listener->OnFailure(kErrorKQVManagerNormalFail);
}
void KQVRpcServiceImpl::Request(
    const std::string&, const std::string&, const wqx::WQXRpcRequestHeader&,
    std::function<void(const std::map<std::string, std::string>&, const std::string&)>,
    wqx::FailureFunction on_failure) {
  if (on_failure) on_failure(kErrorKQVManagerNormalFail);
}

bool KQVSyncServiceImpl::AddSyncDataHandler(std::int32_t biz_type, const Handler& handler) {
  handlers_.Add(biz_type, handler);
  return true;
}
bool KQVSyncServiceImpl::RemoveSyncDataHandler(std::int32_t biz_type, const Handler&) {
  handlers_.Remove(biz_type);
  return true;
}

void KQVSyncServiceImpl::ProcessPushData(const std::string& push) const {
  linkproto::PushMessageList list;
  if (!list.ParseFromString(push)) return;
  const auto handlers = handlers_.Snapshot();
  if (handlers.empty() || !handlers.begin()->second) return;
  std::vector<wqx::WQXSyncData> items;
  for (auto& message : *list.mutable_messages())
    items.push_back({.objectType = -1, .data = std::move(*message.mutable_body()), .bizType = -1});
  handlers.begin()->second->OnReceived(items, {.minCreateTime = -1},
                                       std::make_shared<WQXSyncPlusAckEmptyImpl>());
}

}  // namespace tessmar::kqv
