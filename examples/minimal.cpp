// A user enters a room and says hello, against the service that `./run service` starts:
//   minimal HOST:PORT ROOT_CERTIFICATE [USER]
// Builds against the installed package:
//   g++ -std=c++20 minimal.cpp -I PREFIX/include/Halvern -L PREFIX/lib -Wl,-rpath,PREFIX/lib \
//     -lHalvern -lHalvernPlatform
#include <api/Halvern.h>

#include <atomic>
#include <fstream>
#include <iostream>
#include <iterator>

// Each event leads to the next step: started to the login, authenticated to the room, entered to
// the comment. Messages of the room are then printed as they come. The object must be owned by a
// shared_ptr, as weak_from_this gives an empty pointer otherwise.
struct Host : TEQORoomEngineDelegate, TEQORoomChannelDelegate, std::enable_shared_from_this<Host> {
  TEQORoomEngine& engine = TEQORoomEngine::sharedInstance();
  std::string user = "alice";
  std::shared_ptr<TEQORoomChannelProtocol> room;
  // It is set after `room`, so a thread that reads true also sees the finished pointer.
  std::atomic<bool> has_room = false;  // for main, which is another thread

  void onTEQORoomEngineEvent(std::int64_t event, const platform::Dict&) override {
    if (event == TEQORoomEngineEventStarted) engine.loginWithUserID(user);
    // Should the event come again, has_room keeps the user from entering a second time.
    if (event != TEQORoomEngineEventAuthenticated || has_room) return;
    room = engine.getRoomChannelWithRoomID("lobby");
    room->setDelegate(weak_from_this());
    room->enterRoomWithUserNick(user);
    has_room = true;
  }
  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override {
    reply({"the access token from your own server", "and the refresh token"});
  }
  void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
    if (event == TEQORoomChannelEventEntered) room->chat()->sendComment("Hello!", nullptr, nullptr);
    if (event == TEQORoomChannelEventMessageReceived) std::cout << info["data"].ToText() << std::endl;
  }
};

int main(int argc, char** argv) {
  if (argc < 3) return 2;
  const std::string address = argv[1];
  std::ifstream root(argv[2]);
  HalvernDeployment deployment;
  // The last colon divides the two: "host:8443" gives "host" and 8443.
  deployment.discovery_host = address.substr(0, address.rfind(':'));
  deployment.discovery_port = std::stoi(address.substr(address.rfind(':') + 1));
  deployment.roots = {{std::istreambuf_iterator(root), {}}};
  SetDeployment(deployment);

  const auto host = std::make_shared<Host>();
  // The name must be set before the engine starts, because the login and the device id are both
  // made from it.
  if (argc > 3) host->user = argv[3];
  host->engine.setDelegate(host);
  host->engine.globalInitOnceWithConfig({"app id", "app key", "the device of " + host->user});
  // Main has nothing to do but wait for a key or the end of input; the delegate does the rest on
  // another thread.
  std::cin.get();
  if (host->has_room) host->room->leaveRoom();
  host->engine.release();
}
