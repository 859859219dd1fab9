// Operations, classes and notifications by name.
#include "platform/object.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "platform/notification_center.h"

namespace platform {
namespace {

// Checks that objects can be used by names alone: operations, classes and notifications. A Player
// lists its operations in a table, where Bind, Getter and Setter tie a name to a member and
// convert the arguments; Call looks the name up there. Registered classes are objects too, whose
// operations create others. Notifications reach observers by name, without the sender knowing
// them.
class Player : public Object {
 public:
  void Start(const std::string& url, std::int32_t position) {
    started = url + "@" + std::to_string(position);
  }
  float Volume() { return volume; }
  void SetVolume(float value) { volume = value; }
  void SetDelegate(std::shared_ptr<Object> value) { delegate = value; }

  std::int8_t mode = 2;
  std::string started;
  float volume = 1;
  // Held weakly, so whoever sets a delegate has to keep it alive.
  std::weak_ptr<Object> delegate;

 private:
  const Operations& operations() const override {
    // Built at the first call and shared by all players; the entries name members, not one object.
    static const Operations table{
        {"start:position:", Bind(&Player::Start)}, {"volume", Bind(&Player::Volume)},
        {"setVolume:", Bind(&Player::SetVolume)},  {"setDelegate:", Bind(&Player::SetDelegate)},
        {"mode", Getter(&Player::mode)},           {"setMode:", Setter(&Player::mode)},
    };
    return table;
  }
};

TEST(ObjectTest, AnswersOperationsByName) {
  Player player;
  player.Call("start:position:", "url", 7);
  EXPECT_EQ(player.started, "url@7");
  player.Call("start:position:", 5);  // a number is no text, and the position is missing
  // What doesn't fit or is missing becomes the empty value of its type, here "" and 0.
  EXPECT_EQ(player.started, "@0");
  player.Call("setVolume:", 0.25);
  EXPECT_EQ(player.Call("volume").ToDouble(), 0.25);
  player.Call("setMode:", 1);
  EXPECT_EQ(player.Call("mode").ToInt(), 1);
  // A name counts as a whole: the beginning of "start:position:" is unknown, and calling it gives
  // nothing instead of failing.
  EXPECT_FALSE(player.Responds("start:"));
  EXPECT_TRUE(player.Call("start:", "url").IsNothing());

  const auto delegate =
      MakeObject({{"onDone:", [](const List& arguments) { return arguments.at(0).ToInt() + 1; }}});
  player.Call("setDelegate:", delegate);
  EXPECT_EQ(player.delegate.lock()->Call("onDone:", 1).ToInt(), 2);
}

TEST(ObjectTest, FindsClassesByName) {
  EXPECT_EQ(FindClass("Unknown"), nullptr);
  EXPECT_EQ(FindClass("../TEQORTCEngineWrapper"), nullptr);
  RegisterClass("TEQORTCEngineWrapper",
                MakeObject({{"createRTCEngine", [](const List&) { return std::make_shared<Player>(); }}}));
  // The new player travels as a value and comes back as an object.
  const auto engine = FindClass("TEQORTCEngineWrapper")->Call("createRTCEngine").ToObject();
  ASSERT_TRUE(engine);
  EXPECT_TRUE(engine->Responds("volume"));
}

TEST(NotificationCenterTest, ReachesTheObserversOfTheName) {
  std::string heard;
  // Captured by reference, as the number is known only after the first observer has been added.
  std::uint64_t second = 0;
  const auto first = NotificationCenter::AddObserver("log", [&](const Dict& info) {
    heard += info["log"].ToText();
    NotificationCenter::RemoveObserver(second);
    throw std::runtime_error("the others hear it all the same");
  });
  second = NotificationCenter::AddObserver("log", [&](const Dict&) { heard += "+"; });
  const auto other = NotificationCenter::AddObserver("other", [&](const Dict&) { heard += "?"; });
  NotificationCenter::Post("log", {{"log", "a"}});
  NotificationCenter::Post("log", {{"log", "b"}});
  // The removed observer still hears the post that is under way, hence the "+" after "a", but not
  // the next one.
  EXPECT_EQ(heard, "a+b");
  for (const auto id : {first, other}) NotificationCenter::RemoveObserver(id);
}

}  // namespace
}  // namespace platform
