// What the service knows of its rooms, and how it answers the calls of the modules.
#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "roomsdk/network/chat.h"
#include "roomsdk/network/doc.h"
#include "roomsdk/network/live.h"
#include "roomsdk/network/room.h"
#include "roomsdk/network/rtc.h"
#include "roomsdk/network/sceneclass.h"
#include "roomsdk/network/scenelive.h"
#include "roomsdk/network/wb.h"
#include "tests/service/room_service.h"

namespace room_service {

using Clock = std::chrono::steady_clock;
using Limits = std::map<std::string, Clock::time_point>;  // by user

struct Room {
  tessmar::room::GetRoomDetailRsp detail;
  std::vector<tessmar::room::RoomUserModel> users;
  std::set<std::string> visitors;
  Limits blocked;
};

struct Topic {
  std::string room;
  std::vector<tessmar::chat::CommentModel> comments;
  int likes = 0;
  bool mute_all = false;
  Limits muted;
};

using tessmar::live::Live;

struct Conference {
  tessmar::rtc::ConfInfoModel info;
  std::vector<tessmar::rtc::ConfUserModel> applicants;  // who want to join
};
struct Whiteboard {
  std::string room;
};
struct Document {
  std::string room;
  tessmar::doc::GetDocRsp detail;
};
using LiveScene = tessmar::scenelive::SceneGetLiveDetailRsp;
using ClassScene = tessmar::sceneclass::GetClassDetailRsp;

/// Not for several threads at once.
struct Rooms {
  /// The answer's body has the form of the request's.
  Answer Call(const std::string& user, std::string_view url, std::string_view body, Form form = Form::kJson);

  /// To everybody in the room but one.
  void Push(const std::string& room, std::string_view plugin, int type, const std::string& data,
            const std::string& except = {});
  void PushTo(const std::vector<std::string>& users, const std::string& room, std::string_view plugin,
              int type, const std::string& data);

  const Options options;
  const std::function<void(const std::string& user, const std::string& text)> send;  // takes the pushes
  std::map<std::string, Room> rooms = {};
  std::map<std::string, Topic> topics = {};
  std::map<std::string, Live> lives = {};
  std::map<std::string, Conference> conferences = {};
  std::map<std::string, Whiteboard> whiteboards = {};
  std::map<std::string, Document> documents = {};
  std::map<std::string, LiveScene> live_scenes = {};  // by the live's id
  std::map<std::string, ClassScene> class_scenes = {};
  std::int64_t last_id = 0;
};

}  // namespace room_service
