// The life of a module beside its user's, and the pushes of rooms.
#include "roomsdk/network/room.h"

#include <gtest/gtest.h>

#include <future>

#include "messaging/loop/log_message.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"
#include "roomsdk/network/room_push.h"
#include "tests/roomsdk/network/world.h"

using tessmar::room::RoomModule;
using tessmar::room::RoomNotificationListener;
using tessmar::room::RoomNotificationModel;
using tessmar::room::RoomPushReceiver;

namespace {

TEST(Module, LivesFromItsUsersManagerToItsRelease) {
  const auto info = RoomModule::GetModuleInfo();
  EXPECT_EQ(info->GetModuleName(), "room");
  EXPECT_EQ(info, RoomModule::GetModuleInfo());
  // Taken before there is an engine, to show that a module doesn't find its user's interface later
  // on.
  const auto early = RoomModule::GetModule("u1");

  World world({info});
  const auto module = RoomModule::GetModule("u1");
  const auto rpc = module->GetRpcInterface();
  ASSERT_TRUE(rpc);
  // Both modules of the user give out the same interface.
  EXPECT_EQ(rpc, RoomModule::GetModule("u1")->GetRpcInterface());
  EXPECT_FALSE(early->GetRpcInterface());  // bound to what was there
  EXPECT_EQ(early->GetUid(), "u1");

  std::string declared;
  // The declared protocols can be read from the implementation only, hence the cast.
  const auto settings =
      std::dynamic_pointer_cast<tessmar::kqv::KQVSettingServiceImpl>(world.engine->GetSettingService());
  for (const auto& protocol : settings->Get().sync_protocols)
    declared += nolm::base::Concat(protocol.topic, protocol.bizType, ' ');
  // Topic and bizType stand together without a separator, so "para10001" is the topic "para" with
  // 10001.
  EXPECT_EQ(declared, "para10001 synca70 syncb70 ");

  std::promise<void> released;
  // The release ends in a callback, so the test waits for it before it looks at the module again.
  world.engine->ReleaseKQVManager(
      "u1", [&] { released.set_value(); }, nullptr);
  released.get_future().get();
  // The module object outlives its user's manager but has no interfaces to give any more.
  EXPECT_FALSE(module->GetRpcInterface());
  EXPECT_FALSE(module->GetExtInterface());

  world.SwitchToLongLink();
  rpc->LeaveRoom({"r"}, nullptr, nullptr);  // whoever holds the interface goes on calling
  EXPECT_EQ(world.sent, "/r/Adaptor/RoomInteract/leaveRoom retry dt=p 81 01 a1 72");

  std::string hooks = world.Log("[network][room], ");
  // Takes the 19 characters of "1 [network][room], " from each line, so that only the hooks
  // remain.
  for (std::size_t at; (at = hooks.find("1 [network][room], ")) != hooks.npos;) hooks.erase(at, 19);
  // Comparing the whole text fixes the order of the hooks and also shows one that is called twice.
  EXPECT_EQ(hooks,
            "OnBeforeEngineStart, appid=app\nOnEngineStarted\nOnBeforeManagerCreate, u1@app\n"
            "OnManagerCreateFinished, u1@app\nOnInitModuleForUser, u1@app\nOnReleaseManager, u1@app\n"
            "OnEngineReleased\n");
}

// Notes which callback was called along with the message, since the tests are about the choice of
// callback as much as its content.
struct Listener : RoomNotificationListener {
  explicit Listener(std::string& heard) : heard(heard) {}
  void OnRoomMessage(const RoomNotificationModel& message) override { Hear("room", message); }
  void OnChatMessage(const RoomNotificationModel& message) override { Hear("chat", message); }
  void OnLiveMessage(const RoomNotificationModel& message) override { Hear("live", message); }
  void OnRtcMessage(const RoomNotificationModel& message) override { Hear("rtc", message); }
  void OnClassSceneMessage(const RoomNotificationModel& message) override { Hear("class", message); }
  void OnDocMessage(const RoomNotificationModel& message) override { Hear("doc", message); }
  void OnWbMessage(const RoomNotificationModel& message) override { Hear("wb", message); }
  void Hear(const char* callback, const RoomNotificationModel& message) {
    heard += nolm::base::Concat(callback, ':', message.messageId, ':', message.type, ':', message.data, ' ');
    // Emptied before it runs, so it runs once, and it may change the listeners without being
    // called again. The message is already in heard by then.
    if (then) std::exchange(then, nullptr)();
  }
  std::string& heard;
  std::function<void()> then;
};

// A failed acknowledgement fails the test at once; the successes are counted so that Deliver can
// insist on one.
struct Ack : tessmar::wqx::WQXSyncPlusAck {
  void OnSuccess() override { ++successes; }
  void OnFailed(const std::string&) override { ADD_FAILURE(); }
  int successes = 0;
};

// Hands deliveries straight to a receiver, without an engine or a link.
struct Pushes : testing::Test {
  Pushes() {
    zunaloop::SetLogSettings({"", zunaloop::kInfo, [this](int, const std::string& line) { log = line; }});
  }

  // One item of a delivery, with one message whose body is this text.
  static std::string Item(const std::string& id, const std::string& body) {
    struct Message {
      std::string messageId, body;
    };
    // The body is itself JSON but travels as a string in the message, so Json escapes its quotes.
    return "[" + Json(Message{id, body}) + "]";
  }
  void Deliver(const std::vector<std::string>& texts, std::int32_t object_type = -1) {
    std::vector<tessmar::wqx::WQXSyncData> items;
    for (const auto& text : texts) {
      items.emplace_back().data = text;
      items.back().objectType = object_type;
    }
    const auto ack = std::make_shared<Ack>();
    receiver->OnReceived(items, {}, ack);
    // A delivery is acknowledged exactly once, whether it is empty, can't be read or has no
    // listener.
    EXPECT_EQ(ack->successes, 1);
  }

  std::string heard, log;  // the last line
  const std::shared_ptr<RoomPushReceiver> receiver = std::make_shared<RoomPushReceiver>(kUser);
};

TEST_F(Pushes, ReachTheCallbackOfTheirPluginInOrder) {
  receiver->SetListener("r", std::make_shared<Listener>(heard));
  // None of these holds a message that can be told. They come first, to show that they don't stop
  // the ones behind them; the last is a million open brackets deep.
  std::vector<std::string> items = {"no JSON", "{}", "[]", "[5,{\"body\":{}}]", std::string(1000000, '[')};
  // The plugin's name has to match exactly: "Live" comes as a room message, and so does "wb".
  for (const char* plugin : {"live", "chat", "rtc", "class", "doc", "wb", "Live"})
    items.push_back(
        Item("m", nolm::base::Concat(R"({"roomId":"r","data":"d","type":7,"pluginId":")", plugin, "\"}")));
  // The text is cut at the zero character, so "a" is what the listener gets. The missing type
  // reads as 0.
  items.push_back(Item("", R"({"roomId":"r","data":"a\u0000b"})"));
  items.push_back(Item("m", R"({"roomId":"nobody there"})"));
  // A type that is text, a fraction or too large for an int32 becomes 0, but the message still
  // comes; -5 stays -5.
  for (const char* type : {"\"5\"", "5.0", "3000000000", "-5"})
    items.push_back(Item("t\nforged", nolm::base::Concat(R"({"roomId":"r","type":)", type, "}")));
  Deliver(items);
  EXPECT_EQ(heard,
            "live:m:7:d chat:m:7:d rtc:m:7:d class:m:7:d doc:m:7:d room:m:7:d room:m:7:d room::0:a "
            "room:t\nforged:0: room:t\nforged:0: room:t\nforged:0: room:t\nforged:-5: ");
  // The line break in the id becomes ? in the log, while the listener gets the id unchanged.
  EXPECT_TRUE(log.ends_with(" OnReceiveSyncData. msg_type: -5. message_id: t?forged\n")) << log;

  Deliver({});
  EXPECT_TRUE(log.ends_with(" [RoomExtInterfaceImpl][u1@app], OnReceived size is 0\n")) << log;
}

TEST_F(Pushes, FollowAListenerThatChangesInsideItsCallback) {
  const auto last = std::make_shared<Listener>(heard);
  // While it is set, it and the receiver own each other; its removal breaks that circle. Its
  // destructor then calls SetListener from inside the removal, which would hang if the receiver
  // still held a lock there.
  struct Second : Listener {  // its end brings the last one
    using Listener::Listener;
    ~Second() override { receiver->SetListener("r", last); }
    std::shared_ptr<RoomPushReceiver> receiver;
    std::shared_ptr<Listener> last;
  };
  // A bare pointer, so that the receiver alone keeps the second listener alive.
  const Listener* second = nullptr;
  const auto first = std::make_shared<Listener>(heard);
  const std::string item = Item("m", R"({"roomId":"r"})");
  // Replaces the listener while the first of two items is being told, so the next item has to look
  // it up again.
  first->then = [&] {
    const auto next = std::make_shared<Second>(heard);
    next->receiver = receiver;
    next->last = last;
    second = next.get();
    receiver->SetListener("r", next);
  };
  receiver->SetListener("r", first);
  Deliver({item, item});
  EXPECT_EQ(heard, "room:m:0: room:m:0: ");

  // Returns true because another listener has the place, and leaves that one there.
  EXPECT_TRUE(receiver->RemoveListener("r", first.get()));  // another one has its place
  Deliver({item});
  EXPECT_EQ(heard, "room:m:0: room:m:0: room:m:0: ");
  // Returns false although last moves in at once: it is the second listener that was removed, and
  // its end brings the last one.
  EXPECT_FALSE(receiver->RemoveListener("r", second));
  Deliver({item});
  EXPECT_EQ(heard, "room:m:0: room:m:0: room:m:0: room:m:0: ");
  receiver->SetListener("r", nullptr);
  EXPECT_FALSE(receiver->RemoveListener("r", last.get()));
  Deliver({item});
  EXPECT_EQ(heard, "room:m:0: room:m:0: room:m:0: room:m:0: ");
}

// An id counts as seen only if a listener has heard it, and it is held back when the other road
// brings it. The test above repeats "m" on one road, and there it comes each time.
TEST_F(Pushes, ComeOnceWhenTheOtherRoadBringsThemAgain) {
  constexpr std::int32_t kLongLink = 70000;
  const auto numbered = [](int n) { return Item(std::to_string(n), R"({"roomId":"r"})"); };
  Deliver({numbered(1)});  // nobody hears it
  receiver->SetListener("r", std::make_shared<Listener>(heard));
  Deliver({numbered(2), numbered(3), Item("", R"({"roomId":"r"})")});
  // 1 is told now because nobody heard it before, 2 and 3 are held back, and 4 is new. The message
  // without an id can't be recognised and comes again.
  Deliver({numbered(1), numbered(2), numbered(3), numbered(4), Item("", R"({"roomId":"r"})")}, kLongLink);
  Deliver({numbered(4), numbered(5)});
  EXPECT_EQ(heard, "room:2:0: room:3:0: room::0: room:1:0: room:4:0: room::0: room:5:0: ");

  heard.clear();
  // The long link also repeats what it has brought itself, behind a break.
  for (const std::int32_t topic : {kLongLink, 10001}) Deliver({numbered(6)}, topic);
  EXPECT_EQ(heard, "room:6:0: ");
}

TEST(Module, BringsTheRoomServicesPushes) {
  struct Live : Listener {
    explicit Live(std::string& heard) : Listener(heard) {
      // Runs after the message has been added to heard, so whoever waits for arrived can read the
      // whole text.
      then = [this] { arrived.set_value(); };
    }
    std::promise<void> arrived;
  };
  World world({RoomModule::GetModuleInfo()});
  world.Login();
  std::string heard;
  const auto listener = std::make_shared<Live>(heard);
  const auto module = RoomModule::GetModule("u1");
  // Set before the room is entered, so that no push can come before its listener.
  module->GetExtInterface()->SetListener("r", listener);
  std::promise<void> entered;
  module->GetRpcInterface()->EnterRoom(
      {"r", "", "", {}}, [&](const auto&) { entered.set_value(); }, nullptr);
  // The service is asked to push only once the user is in the room.
  entered.get_future().get();
  world.service.PushToRoom("r", "live", 7, "d");
  listener->arrived.get_future().get();
  // The service gives the message its id, so only what stands before and after it is compared.
  EXPECT_TRUE(heard.starts_with("live:")) << heard;
  EXPECT_TRUE(heard.ends_with(":7:d ")) << heard;
}

}  // namespace
