// The room service as a process of its own, on both roads. It says where it is and in which file its root
// certificate lies, then runs until its input ends. A line "drop" cuts all connections.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "tests/service/long_link_service.h"

int main() {
  room_service::RoomService service;
  room_service::LongLinkService long_link(&service);
  std::string folder = (std::filesystem::temp_directory_path() / "room_service.XXXXXX").string();
  if (!mkdtemp(folder.data())) return 1;
  std::ofstream(folder + "/ca.pem") << service.ca();
  std::cout << "discovery " << service.host() << ':' << service.port() << "\nca " << folder << "/ca.pem"
            << std::endl;
  for (std::string line; std::getline(std::cin, line);)
    if (line == "drop") service.DropConnections(), long_link.DropConnections();
  std::filesystem::remove_all(folder);
}
