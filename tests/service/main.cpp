// The room service as a process of its own, on both roads. It says where it is, in which file its root
// certificate lies, and where the long link is, then runs until its input ends. A line "drop" cuts all
// connections.
#include <csignal>
#include <fstream>
#include <iostream>

#include "tests/service/long_link_service.h"
#include "tests/support/temp_folder.h"

int main() {
  struct sigaction end_input = {};  // Ctrl-C does, so that the folder goes too
  end_input.sa_handler = [](int) {};
  sigaction(SIGINT, &end_input, nullptr);
  room_service::RoomService service;
  room_service::LongLinkService long_link(&service);
  const TempFolder folder;
  std::ofstream(folder.path + "/ca.pem") << service.ca();
  std::cout << "discovery " << service.host() << ':' << service.port() << "\nca " << folder.path
            << "/ca.pem\nlonglink " << long_link.address() << std::endl;
  for (std::string line; std::getline(std::cin, line);)
    if (line == "drop") service.DropConnections(), long_link.DropConnections();
}
