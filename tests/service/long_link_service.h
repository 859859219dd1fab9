// The service at the other end of the long link, on loopback. It signs users in, carries the modules' calls
// into the rooms of a room service, keeps files, hears "hello" in all speech, pushes what wants an answer
// and, when asked, behaves badly.
//
//   room_service::RoomService rooms;
//   room_service::LongLinkService service(&rooms);
//   nolm::base::Deployment deployment;
//   deployment.longlink_address = service.address();
//   deployment.roots = {service.ca(), rooms.ca()};
#pragma once
#include <functional>

#include "tests/service/room_service.h"

namespace room_service {

/// Runs from its constructor to its destructor, which ends all connections. Any thread may call it. A user is
/// whoever registered under that id last. What happens in the rooms reaches him as objects of the topic
/// "synca", which counts them; what he refuses or leaves open is pushed again.
class LongLinkService {
 public:
  /// Without rooms, the modules' calls are unknown. They outlive the service, their discovery names it, and
  /// who trusts them trusts it too.
  explicit LongLinkService(RoomService* rooms = nullptr);
  ~LongLinkService();

  std::string address() const;    // "tls://127.0.0.1:PORT"
  const std::string& ca() const;  // PEM

  // ---- What came in. A request's url is its uri, the metadata are its headers; the answer to a push has the
  // url "URI STATUS", like "/s/devSts 200". ----

  std::vector<Frame> Received(std::string_view url = {}) const;
  std::vector<Frame> WaitFor(std::string_view url, std::size_t count = 1) const;

  // ---- Taking part ----

  /// Sends a request to the user. `answered` gets the answer's status, 0 when the connection ended before; it
  /// may call the service.
  void Push(const std::string& user, const std::string& uri, const std::string& body,
            std::function<void(int status)> answered = {});
  /// The next object of the user's topic. A push of it that is disturbed as "/s/synca" may get lost; the
  /// client then has to ask for it.
  void Publish(const std::string& user, const std::string& text);

  /// From now on this user needs this access token; otherwise any that isn't empty will do. The refresh token
  /// buys new ones, once.
  void SetTokens(const std::string& user, const std::string& access, const std::string& refresh = {});
  std::string access_token(const std::string& user) const;  // the one that is needed

  // ---- Behaving badly ----

  /// Status 401 makes the client look for another token.
  void RefuseRegistrations(int status, const std::string& code, int times = 1);
  /// What comes back for the next requests with this uri, also for such that this service doesn't know.
  void SetAnswer(const std::string& uri, const Answer& answer, int times = INT_MAX);
  void Disturb(const std::string& uri, Reply reply, int times = 1);
  void ReleaseReplies();  // the last one first
  void DropConnections();
  void Listen(bool on);                   // off: all connections end, and none begins; it forgets nothing
  void Present(Certificate certificate);  // to new connections

 private:
  class Impl;
  const std::shared_ptr<Impl> impl_;
};

}  // namespace room_service
