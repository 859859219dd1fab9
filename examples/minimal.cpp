// A user enters a room and says hello, against the service that `./run service` starts:
//   minimal HOST:PORT ROOT_CERTIFICATE [USER]
// Builds against the installed package:
//   g++ -std=c++20 minimal.cpp -I PREFIX/include/Halvern -L PREFIX/lib -lHalvern -lHalvernPlatform
#include <api/Halvern.h>

#include <atomic>
#include <fstream>
#include <iostream>
#include <iterator>

struct Host : TEQORoomEngineDelegate, TEQORoomChannelDelegate, std::enable_shared_from_this<Host> {
  TEQORoomEngine& engine = TEQORoomEngine::sharedInstance();
  std::string user = "alice";
  std::atomic<std::shared_ptr<TEQORoomChannelProtocol>> room;  // for main, too

  void onTEQORoomEngineEvent(std::int64_t event, const platform::Dict&) override {
    if (event == TEQORoomEngineEventStarted) engine.loginWithUserID(user);
    if (event != TEQORoomEngineEventAuthenticated || room.load()) return;
    const auto lobby = engine.getRoomChannelWithRoomID("lobby");
    room = lobby;
    lobby->setDelegate(weak_from_this());
    lobby->enterRoomWithUserNick(user);
  }
  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override {
    reply({"the access token from your own server", "and the refresh token"});
  }
  void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
    if (event == TEQORoomChannelEventEntered) room.load()->chat()->sendComment("Hello!", nullptr, nullptr);
    if (event == TEQORoomChannelEventMessageReceived) std::cout << info["data"].ToText() << std::endl;
  }
};

int main(int argc, char** argv) {
  if (argc < 3) return 2;
  const std::string address = argv[1];
  std::ifstream root(argv[2]);
  HalvernDeployment deployment;
  deployment.discovery_host = address.substr(0, address.rfind(':'));
  deployment.discovery_port = std::stoi(address.substr(address.rfind(':') + 1));
  deployment.roots = {{std::istreambuf_iterator(root), {}}};
  SetDeployment(deployment);

  const auto host = std::make_shared<Host>();
  if (argc > 3) host->user = argv[3];
  host->engine.setDelegate(host);
  host->engine.globalInitOnceWithConfig({"app id", "app key", "the device of " + host->user});
  std::cin.get();
  if (const auto room = host->room.load()) room->leaveRoom();
  host->engine.release();
}
