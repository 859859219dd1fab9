#include "roomsdk/network/room.h"

#include "messaging/loop/log_message.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "roomsdk/network/room_push.h"

namespace tessmar::room {

RoomExtInterface::RoomExtInterface(const WQXUserId& user)
    : RpcInterface(user), uid_(user.uid), receiver_(std::make_shared<RoomPushReceiver>(user)) {}

void RoomExtInterface::SetListener(const std::string& room_id,
                                   std::shared_ptr<RoomNotificationListener> listener) {
  receiver_->SetListener(room_id, std::move(listener));
}
bool RoomExtInterface::AddListener(const std::string& room_id,
                                   const std::shared_ptr<RoomNotificationListener>& listener) {
  return receiver_->AddListener(room_id, listener);
}
bool RoomExtInterface::RemoveListener(const std::string& room_id, const RoomNotificationListener* mine) {
  return receiver_->RemoveListener(room_id, mine);
}

std::shared_ptr<wqx::WQXSyncService> RoomExtInterface::FindSyncService() const {
  const auto missing = [this](const char* what) {
    zunaloop::Log(zunaloop::kError, receiver_->tag(), ", get ", what, " null");
    return nullptr;
  };
  const auto engine = kqv::KQVEngine::GetKQVEngine();
  if (!engine) return missing("wqx engine");
  const auto manager = engine->GetKQVManager(uid_);
  if (!manager) return missing("wqx manager");
  const auto service = manager->GetSyncService();
  if (!service) return missing("sync service");
  return service;
}

void RoomExtInterface::Initialize() {
  const auto service = FindSyncService();
  if (!service) return;
  for (const auto& protocol : SyncProtocols()) {
    const auto biz_type = static_cast<std::int32_t>(protocol.bizType);
    service->AddSyncTopicEventListener(protocol.topic, receiver_);
    service->AddSyncDataHandler(biz_type, receiver_);
    service->AddSyncBizEventListener(biz_type, receiver_);
  }
}

void RoomExtInterface::Uninitialize() {
  const auto service = FindSyncService();
  if (!service) return;
  for (const auto& protocol : SyncProtocols()) {
    const auto biz_type = static_cast<std::int32_t>(protocol.bizType);
    service->RemoveSyncTopicEventListener(protocol.topic, receiver_);
    service->RemoveSyncDataHandler(biz_type, receiver_);
    service->RemoveSyncBizEventListener(biz_type, receiver_);
  }
}

}  // namespace tessmar::room
