// A room service on loopback, for tests and for the example. It keeps its rooms in memory, tells what it
// received and, when asked, behaves badly.
//
//   room_service::RoomService service;
//   nolm::base::SetDeployment(service.deployment());
#pragma once
#include <climits>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/base/deployment.h"

namespace room_service {

struct Identity;

struct Options {
  std::string owner = {};                            // of every room; nobody: whoever enters it first
  std::vector<std::string> plugins{"chat", "live"};  // the instances that a new room has
  int comment_interval = 1000;    // milliseconds that a user has to wait; the clients see to it
  bool record = true;             // keep what was received and answered; a benchmark has no room for it
  bool write_each_reply = false;  // a TLS record for each reply, not for all that are ready
};

/// A frame of the link. A call's url is "/r/" and its path, like "/r/CommentCommon/sendComment".
struct Frame {
  std::string url = {};
  std::int64_t id = 0;
  std::string body = {};
  std::uint16_t type = 3;  // the form of the body: 1 protobuf, 3 JSON
  std::map<std::string, std::string> metadata = {};
  std::string user = {};         // who sent it; nobody before the registration
  std::uint64_t connection = 0;  // connections count from 1
};

struct Answer {
  std::string body = "{}";
  int status = 200;
  std::string code = {}, message = {};  // what the client hears of a failure
};

enum class Form { kJson, kMessagePack };  // of a call's request and answer

enum class Reply {
  kLose,            // the request is carried out, its reply never leaves
  kHold,            // the reply waits for ReleaseReplies
  kDropConnection,  // instead of the reply the connection ends
};

enum class Certificate {
  kGood,
  kWrongName,
  kExpired,
  kUnknownRoot,
  kSilence,  // connections are accepted, and then nothing comes
};

/// Runs from its constructor to its destructor, which ends all connections. Any thread may call it. A user is
/// whoever registered under that id last, and kicked out on his other devices; what is sent to users who
/// aren't connected is dropped, except pushes: they wait for the next registration.
class RoomService {
 public:
  explicit RoomService(Options options = {});
  ~RoomService();

  std::string host() const { return "127.0.0.1"; }
  std::uint16_t port() const;
  const std::string& ca() const;  // PEM
  std::shared_ptr<const Identity> root() const;
  /// Discovery and the room link, which share the port, for every environment.
  nolm::base::Deployment deployment() const {
    return {.discovery_host = host(),
            .discovery_port = port(),
            .link_host = host(),
            .link_port = port(),
            .roots = {ca()},
            .prerelease_discovery_host = host(),
            .prerelease_link_host = host()};
  }

  // ---- What came in ----

  /// The frames with this url, or all of them, in their order.
  std::vector<Frame> Received(std::string_view url = {}) const;
  /// The same, once there are so many, or when the time is over.
  std::vector<Frame> WaitFor(std::string_view url, std::size_t count = 1) const;

  // ---- Taking part ----

  /// Carries out a call as if this user had sent it. The user needs no client.
  Answer Call(const std::string& user, std::string_view url, std::string_view body, Form form = Form::kJson);

  /// Sends a push to one user: the text that the sync data handlers get.
  void Push(const std::string& user, std::string_view text);
  /// This user's pushes go here from now on, also those that wait, until he registers with this service; then
  /// `rest` hands back what he hasn't got. Called on its thread, without its lock.
  void Redirect(const std::string& user, std::function<void(const std::string& text)> push,
                std::function<std::vector<std::string>()> rest = {});
  /// Discovery tells of another server. Only rooms are "meta".
  void AddEndpoint(const std::string& type, const std::string& address);
  /// Sends one of a plugin to everybody in a room.
  void PushToRoom(const std::string& room, std::string_view plugin, int type, std::string_view data);
  void KickOut(const std::string& user, const std::string& message);

  // ---- Behaving badly ----

  /// From now on this user needs this token. Otherwise any that isn't empty will do.
  void SetToken(const std::string& user, const std::string& token);
  void RefuseRegistrations(int status, int times = 1);
  /// What comes back for the next requests with this url, also for such that this service doesn't know.
  void SetAnswer(const std::string& url, const Answer& answer, int times = INT_MAX);
  void SetDiscoveryAnswer(const Answer& answer);
  void Disturb(const std::string& url, Reply reply, int times = 1);
  void ReleaseReplies();  // the last one first
  void DropConnections();
  void Listen(bool on);                   // off: all connections end, and none begins; it forgets nothing
  void Present(Certificate certificate);  // to new connections
  void SendFrame(const std::string& user, const Frame& frame);
  void SendBytes(const std::string& user, std::string_view bytes);

 private:
  class Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace room_service
