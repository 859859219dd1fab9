// The channel behind TEQORoomChannelProtocol: it also receives the room's pushes.
#pragma once
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>

#include "api/Chat/chat_component.h"
#include "api/Document/document.h"
#include "api/LivePlayer/live_player.h"
#include "api/LivePusher/live_pusher.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "api/Rtc/rtc_component.h"
#include "api/Utilities/component.h"
#include "api/VodPlayer/vod_player.h"
#include "api/WhiteBoard/whiteboard.h"
#include "nolm/base/clock.h"
#include "roomsdk/network/room_notification.h"

namespace tessmar::room {
struct GetRoomDetailRsp;
}

namespace halvern {
TEQORoomBasicInfo ToBasicInfo(const tessmar::room::GetRoomDetailRsp& detail);
}

class TEQORoomChannel final : public TEQORoomChannelProtocol,
                              public tessmar::room::RoomNotificationListener,
                              public std::enable_shared_from_this<TEQORoomChannel> {
 public:
  /// Telemetry speaks of `identity` from the moment when the room is entered; it names the room and the user.
  explicit TEQORoomChannel(TEQOMonitorHubConfigModel identity)
      : identity_(std::move(identity)), room_(std::make_shared<Room>(identity_)) {}

  void setDelegate(std::weak_ptr<TEQORoomChannelDelegate> delegate) override {
    host_.Set(std::move(delegate));
  }
  std::shared_ptr<TEQORoomChannelDelegate> delegate() const override { return host_.Get(); }

  void enterRoomWithUserNick(const std::string& nick,
                             const std::map<std::string, std::string>& extension) override;
  void leaveRoom() override;
  void getRoomDetail(std::function<void(const std::optional<TEQORoomBasicInfo>& room)> callback) override;
  void updateRoomTitle(const std::string& title, OnSuccess onSuccess, OnFailure onFailure) override;
  void updateRoomNotice(const std::string& notice, OnSuccess onSuccess, OnFailure onFailure) override;
  void getRoomUserListWithPageNum(std::int32_t pageNum, std::int32_t pageSize,
                                  std::function<void(const TEQORoomChannelUserListResponse& users)> onSuccess,
                                  OnFailure onFailure) override;
  void kickRoomUserWithUserID(const std::string& userID, OnSuccess onSuccess, OnFailure onFailure) override;
  void kickRoomUserWithUserID(const std::string& userID, std::int32_t kickedSeconds, OnSuccess onSuccess,
                              OnFailure onFailure) override;

  const std::string& userID() const { return userID_; }
  /// The user signs out: camera, microphone, picture and sound go off. The visit goes on.
  void EndMedia() {
    End<TEQOLivePusher, TEQOLivePlayer, TEQOVodPlayer, TEQORTC>();
    if (const auto board = Find<TEQOWhiteBoard>()) board->Hurry();
  }
  /// The engine begins to end: the host hears no more of its messages. The service has been told that they
  /// are here, so those that still come wait for `Hear`.
  void StopHearing() {
    const std::lock_guard lock(mutex_);
    hears_ = false;
  }
  /// Waits for the service's answer to the last `leaveRoom`, but no longer than until then.
  void WaitForLeave(nolm::base::TimerClock::time_point end) const {
    if (const auto answer = answer_(); answer.valid()) answer.wait_until(end);
  }
  /// The engine ends: so does all that might still call the host. The visit goes on.
  void EndAll() {
    End<TEQOLivePusher, TEQOLivePlayer, TEQOVodPlayer, TEQORTC, TEQOChat, TEQOWhiteBoard, TEQODocument>();
  }
  /// The user is about to sign in: a visit that goes on hears the room's messages again, also from another
  /// engine, and first those that have waited.
  void Hear();

  std::shared_ptr<TEQOChatProtocol> chat() override { return Get<TEQOChat>(); }
  std::shared_ptr<TEQOLivePusherProtocol> livePusher() override;
  std::shared_ptr<TEQOLivePlayerProtocol> livePlayer() override { return Get<TEQOLivePlayer>(); }
  std::shared_ptr<TEQOVodPlayerProtocol> vodPlayer() override { return Get<TEQOVodPlayer>(); }
  std::shared_ptr<TEQORTCProtocol> rtc() override { return Get<TEQORTC>(); }
  std::shared_ptr<TEQOWhiteBoardProtocol> whiteboard() override { return Get<TEQOWhiteBoard>(); }
  std::shared_ptr<TEQODocumentProtocol> document() override { return Get<TEQODocument>(); }

  void setChat(std::shared_ptr<TEQOChatProtocol> chat) override { Set<TEQOChat>(chat); }
  void setLivePusher(std::shared_ptr<TEQOLivePusherProtocol> pusher) override { Set<TEQOLivePusher>(pusher); }
  void setLivePlayer(std::shared_ptr<TEQOLivePlayerProtocol> player) override { Set<TEQOLivePlayer>(player); }
  void setVodPlayer(std::shared_ptr<TEQOVodPlayerProtocol> player) override { Set<TEQOVodPlayer>(player); }
  void setRtc(std::shared_ptr<TEQORTCProtocol> rtc) override { Set<TEQORTC>(rtc); }
  void setWhiteboard(std::shared_ptr<TEQOWhiteBoardProtocol> board) override { Set<TEQOWhiteBoard>(board); }
  void setDocument(std::shared_ptr<TEQODocumentProtocol> document) override { Set<TEQODocument>(document); }

  void OnRoomMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnChatMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnLiveMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnRtcMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnClassSceneMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnDocMessage(const tessmar::room::RoomNotificationModel& message) override;
  void OnWbMessage(const tessmar::room::RoomNotificationModel&) override {}

 private:
  using Room = halvern::Room;
  using RoomPtr = std::shared_ptr<Room>;

  /// The component, made when it is first asked for; none before the room is entered.
  template <class T>
  std::shared_ptr<T> Get() {
    std::unique_lock lock(mutex_);
    auto& component = std::get<std::shared_ptr<T>>(components_);
    if (component || !entered_) return component;
    const auto made = component = std::make_shared<T>(room_);
    lock.unlock();
    TEQOLogInfo("TEQORoomChannel::create %@(%p)", T::kName, made.get());
    return made;
  }
  /// The component if it was asked for.
  template <class T>
  std::shared_ptr<T> Find() const {
    const std::lock_guard lock(mutex_);
    return std::get<std::shared_ptr<T>>(components_);
  }
  template <class T, class Protocol>
  void Set(const std::shared_ptr<Protocol>& component) {
    const auto next = std::dynamic_pointer_cast<T>(component);
    if (component && !next)
      return TEQOLogWarning("TEQORoomChannel::set %@ does nothing: no channel has made this one", T::kName);
    std::unique_lock lock(mutex_);
    const auto last = std::exchange(std::get<std::shared_ptr<T>>(components_), next);
    if constexpr (std::is_same_v<T, TEQODocument>)
      if (next && entered_) next->Return();  // it may have ended with another visit
    lock.unlock();
    if (last && last != next) last->Retire();
  }
  template <class... T>
  void End() const {
    const auto end = [](const auto& component) {
      if (component) component->End();
    };
    (..., end(Find<T>()));
  }

  /// What pushes are about. Null while they don't count.
  RoomPtr PushedRoom() const {
    const std::lock_guard lock(mutex_);
    return room_->entries ? room_ : nullptr;
  }

  void Entered(const RoomPtr& room);
  void FailedToEnter(const RoomPtr& room, const std::string& message);
  void StopListening(tessmar::room::RoomExtInterface& ext);
  void Bind(const RoomPtr& room, const tessmar::room::GetRoomDetailRsp& detail);
  void Send(const RoomPtr& room, TEQORoomChannelEvent event, platform::Dict info = {});
  void Fail(const RoomPtr& room, TEQORoomChannelErrorCode code, const std::string& message);
  void Left();
  void Pass(std::int64_t log_level, std::int64_t type, const tessmar::room::RoomNotificationModel& message,
            const std::string& data);
  void TellMessage(const platform::Dict& info) const;

  const TEQOMonitorHubConfigModel identity_;
  const std::string &roomID_ = identity_.roomID, &userID_ = identity_.userID;
  halvern::DelegateSlot<TEQORoomChannelDelegate> host_;
  mutable std::mutex mutex_;
  RoomPtr room_;  // a new one for each visit: answers that come after its end are dropped
  bool entered_ = false;
  bool hears_ = true;                   // the host, messages of the room: the engine runs
  std::deque<platform::Dict> unheard_;  // the messages that have come since
  /// Those that were asked for, in the order in which they end when the room is left. A component has a name
  /// (`kName`), a constructor that takes the room, an `End`, and a `Retire` that ends it for good.
  std::tuple<std::shared_ptr<TEQOLivePusher>, std::shared_ptr<TEQOLivePlayer>, std::shared_ptr<TEQOVodPlayer>,
             std::shared_ptr<TEQORTC>, std::shared_ptr<TEQOChat>, std::shared_ptr<TEQOWhiteBoard>,
             std::shared_ptr<TEQODocument>>
      components_;
  TEQOAtomic<std::shared_future<void>> answer_;  // to the last `leaveRoom`
};
