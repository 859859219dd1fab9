// A user enters a room and says hello. Builds against the installed package:
//   g++ -std=c++20 minimal.cpp -I PREFIX/include/Halvern -L PREFIX/lib -lHalvern -lHalvernPlatform
#include <api/Halvern.h>

#include <iostream>

struct Host : TEQORoomEngineDelegate, TEQORoomChannelDelegate, std::enable_shared_from_this<Host> {
  TEQORoomEngine& engine = TEQORoomEngine::sharedInstance();
  std::shared_ptr<TEQORoomChannelProtocol> room;

  void onTEQORoomEngineEvent(std::int64_t event, const platform::Dict&) override {
    if (event == TEQORoomEngineEventStarted) engine.loginWithUserID("alice");
    if (event != TEQORoomEngineEventAuthenticated || room) return;
    room = engine.getRoomChannelWithRoomID("lobby");
    room->setDelegate(weak_from_this());
    room->enterRoomWithUserNick("Alice");
  }
  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override {
    reply({"the access token from your own server", "and the refresh token"});
  }
  void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
    if (event == TEQORoomChannelEventEntered) room->chat()->sendComment("Hello!", nullptr, nullptr);
    if (event == TEQORoomChannelEventMessageReceived) std::cout << info["data"].ToText() << std::endl;
  }
};

int main() {
  const auto host = std::make_shared<Host>();
  host->engine.setDelegate(host);
  host->engine.globalInitOnceWithConfig({"app id", "app key", "device id"});
  std::cin.get();
  host->engine.release();
}
