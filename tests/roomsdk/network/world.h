// A user of a room service on loopback, and a long link that the test answers.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "nolm/base/text.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "tests/service/room_service.h"
#include "tests/support/temp_folder.h"

inline const tessmar::wqx::WQXUserId kUser{"u1", "app"};  // the only one there is

/// The engine runs and has made the user's manager.
class World {
 public:
  explicit World(const std::vector<std::shared_ptr<tessmar::wqx::WQXModuleInfo>>& modules = {});
  ~World();

  room_service::RoomService service;
  std::shared_ptr<tessmar::kqv::KQVEngine> engine;
  void Login();             // returns when the room link is there
  void SwitchToLongLink();  // for good, to an engine without modules

  // ---- The long link ----
  std::string reply = "\x80";  // to every request; "error CODE" fails it
  std::string sent;            // the last request: path, headers and body as hex
  bool in_flight = false;      // the answer waits until the test calls it, or drops the request
  std::function<void()> answer;
  void Drop();  // inside the lock that the next request takes

  /// The lines about this since the last time, each as "3 text" and a newline.
  std::string Log(std::string_view about);

  void Receive(const std::string& request, std::function<void()> deliver);

 private:
  void Start(std::shared_ptr<tessmar::kqv::KQVEngine> next,
             const std::vector<std::shared_ptr<tessmar::wqx::WQXModuleInfo>>& modules);

  const TempFolder data_;
  std::mutex transport_mutex_;
  struct Lines {
    std::mutex mutex;
    std::string text;
  };
  const std::shared_ptr<Lines> log_ = std::make_shared<Lines>();  // the main queue may write after the end
};

std::string Bytes(const std::string& hex);

template <class Model>
std::string Json(const Model& model) {
  std::string text;
  nolm::idl::ToJsonString(model, &text);
  return text;
}
