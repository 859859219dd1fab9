// What ends with a user's sign-out and with the engine, and what goes on.
#include <future>

#include "platform/queue.h"
#include "platform/rtc_engine.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"

namespace {

using platform::Dict;
using room_service::Reply;

constexpr auto kGetLive = "/r/LiveRyx/getLiveDetail", kReportLeave = "/r/RtcRyx/reportLeaveStatus";

struct CoHost : TEQORTCDelegate {
  void onTEQORTCEvent(std::int64_t event, const Dict& info) override {
    if (event == TEQORTCEventJoined) conference = info["conferenceID"].ToText();
    if (event == TEQORTCEventJoined || event == TEQORTCEventLeft) events.Add(std::to_string(event));
  }
  void onTEQORTCError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  bool OnAir() const { return platform::GetRtcConference(conference()).users.contains("alice"); }

  TEQOAtomic<std::string> conference;
  Journal events;
};

/// The owner of a room, who is on stage, streams and watches.
class SignOutTest : public RoomTest {
 protected:
  SignOutTest() { channel->rtc()->setDelegate(stage); }
  ~SignOutTest() override { channel->leaveRoom(); }  // while the engines below are there

  void Join() {
    const auto before = stage->events.With("1").size();
    rtc->joinChannel();
    stage->events.With("1", before + 1);
    EXPECT_TRUE(stage->OnAir());
  }
  void GoOnAir() {
    Join();
    const auto streams = pusher_engine.calls.With("startLiveStreaming").size();
    channel->livePusher()->startLiveStreaming();
    pusher_engine.calls.With("startLiveStreaming", streams + 1);
  }
  void ExpectOff() {
    EXPECT_EQ(pusher_engine.calls.Lines().back(), "stopLiveStreaming");
    const auto left = stage->events.With("2", 1);
    for (int i = 0; i < 100 && stage->OnAir(); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(stage->OnAir());
  }

  const std::shared_ptr<CoHost> stage = std::make_shared<CoHost>();
  const std::shared_ptr<TEQORTCProtocol> rtc = channel->rtc();
  Engine pusher_engine{"TEQOLivePusherEngineWrapper",
                       "createPusherEngine",
                       {{"startLiveStreaming", {}}, {"stopLiveStreaming", {}}}};
  Engine player_engine{
      "TEQOLivePlayerEngineWrapper", "createPlayer", {{"startWithMediaURL:", {}}, {"stop", {}}}};
};

TEST_F(SignOutTest, EndsWhatIsOnTheAirAndTheVisitGoesOn) {
  GoOnAir();
  std::promise<void> signed_out;
  engine.logout([&] { signed_out.set_value(); }, nullptr);
  ExpectOff();
  signed_out.get_future().wait();
  EXPECT_EQ(service.Received(kReportLeave).size(), 1u);
  Login("alice");
  service.PushToRoom("r", "chat", 10000, "hello");
  visitor->events.With("hello", 1);
  GoOnAir();

  stage->events.Clear();
  service.KickOut("alice", "elsewhere");
  host->events.With("kicked out", 1);
  ExpectOff();
  Login("alice");
  service.PushToRoom("r", "chat", 10000, "again");
  visitor->events.With("again", 1);
  GoOnAir();

  stage->events.Clear();
  engine.release();
  ExpectOff();
  EXPECT_EQ(service.Received(kReportLeave).size(), 2u);
  Start();
  Login("alice");
  service.PushToRoom("r", "chat", 10000, "back");
  visitor->events.With("back", 1);
  GoOnAir();
}

// The live's record has come, and waits for a callback of the host's, when the user signs out.
TEST_F(SignOutTest, APlayerThatIsJustStartingDoesNotPlay) {
  std::promise<void> reached, blocked, signed_out;
  channel->getRoomDetail([&](auto&) {
    reached.set_value();
    blocked.get_future().wait();
  });
  reached.get_future().wait();
  service.SetAnswer(kGetLive, {R"({"live":{"status":1,"liveUrl":"http://x/a.flv"}})"});
  channel->livePlayer()->start();
  service.WaitFor(kGetLive);
  const auto pushes = service.Received("/p").size();
  service.PushToRoom("r", "chat", 10000, "behind the answer");
  service.WaitFor("/p", pushes + 1);
  engine.logout([&] { signed_out.set_value(); }, nullptr);
  blocked.set_value();
  signed_out.get_future().wait();
  EXPECT_EQ(player_engine.calls.Lines(), std::vector<std::string>{});
}

}  // namespace
