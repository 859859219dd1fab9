// The receiver of all pushes of a user's rooms.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "messaging/sync/wqx_sync_service.h"
#include "roomsdk/network/room_notification.h"

namespace tessmar::room {

/// Takes a delivery apart and hands every message to the listener of its room. Data that can't be read or
/// that nobody waits for is acknowledged like any other: it wouldn't get better. What comes again reaches the
/// listener once: over the other road, because the acknowledgement was lost with the first, or over the long
/// link, which brings what it had not yet stored when it broke together with what has come since.
class RoomPushReceiver final : public wqx::WQXSyncPlusTopicEventListener,
                               public wqx::WQXSyncPlusPackageDataHandler,
                               public wqx::WQXSyncPlusBizEventListener {
 public:
  using Listener = std::shared_ptr<RoomNotificationListener>;

  explicit RoomPushReceiver(const wqx::WQXUserId& user);

  // As in `RoomExtInterface`
  void SetListener(const std::string& room_id, Listener listener);
  bool AddListener(const std::string& room_id, const Listener& listener);
  bool RemoveListener(const std::string& room_id, const RoomNotificationListener* mine);

  /// What the log calls this user's receiver.
  const std::string& tag() const { return tag_; }

  std::string OnGetTag() override;
  std::vector<std::int32_t> OnSupportTypes() override { return {10001, 70000}; }
  void OnReceived(const std::vector<wqx::WQXSyncData>& items, const wqx::WQXSyncDataExtend& extend,
                  const std::shared_ptr<wqx::WQXSyncPlusAck>& ack) override;
  void OnTooLong2(const wqx::WQXSyncDataExtend& extend,
                  const std::shared_ptr<wqx::WQXSyncPlusAck>& ack) override;
  bool OnDispatchRetryFailed(const std::vector<wqx::WQXSyncData>& items) override;
  void OnStartSyncServer() override;
  void OnEndSyncServer(bool is_too_long2) override;

 private:
  struct Room {
    Listener listener;
    // Who wait for its place, the next one last
    std::vector<std::pair<const RoomNotificationListener*, std::weak_ptr<RoomNotificationListener>>> others;
  };

  void Dispatch(const RoomNotificationModel& message, std::string_view plugin, std::int32_t object_type);

  const std::string tag_;
  std::mutex mutex_;
  std::unordered_map<std::string, Room> rooms_;
};

}  // namespace tessmar::room
