// One connection of the long link: connects, registers, stays alive and carries frames.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "nolm/ryx/abstract_connection.h"
#include "nolm/ryx/parser.h"
#include "nolm/ryx/registration.h"
#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

class RyxConnection;

/// The session, as its connections see it.
class RyxConnectionDelegate {
 public:
  using ConnectionPtr = std::shared_ptr<RyxConnection>;
  virtual ~RyxConnectionDelegate() = default;
  /// A request of the connection's own. It goes out at once.
  virtual void SendRequestOnRyxConnection(const std::shared_ptr<Request>& request,
                                          const std::shared_ptr<RequestContext>& context) = 0;
  virtual void RecvRequestOnRyxConnection(const std::shared_ptr<Request>& request) = 0;
  virtual void RecvResponseOnRyxConnection(const std::shared_ptr<Response>& response) = 0;
  virtual void ConnectedOnRyxConnection(const ConnectionPtr& connection) = 0;
  virtual void AuthedOnRyxConnection(const ConnectionPtr& connection) = 0;
  virtual void ConnectFailedOnRyxConnection(const ConnectionPtr& connection,
                                            const base::ErrorResult& error) = 0;
  virtual void DisconnectOnRyxConnection(const ConnectionPtr& connection) = 0;
  virtual void NoTokenError() = 0;
  virtual bool IsWanted(const RyxConnection& connection) = 0;     // whether it should be connected now
  virtual bool IsBusy(const RyxConnection& connection) = 0;       // whether a request is under way on it
  virtual bool CarriesFilm(const RyxConnection& connection) = 0;  // or another answer in many parts
};

/// Milliseconds until the next look at a heartbeat, below 0 for never. `due` tells whether a whole interval
/// has passed without data, so that the peer should be asked.
std::int64_t CalculateIntervalOfHeartbeat(std::int64_t interval, std::int64_t last_data, bool* due);

/// Lives in the session's pool and on the session loop. A transport goes as soon as it has failed or is lost.
/// When it only takes too long, that counts as a failed attempt, but the next one waits for the same
/// transport.
class RyxConnection final : public AbstractConnectionDelegate,
                            public std::enable_shared_from_this<RyxConnection> {
 public:
  RyxConnection(std::shared_ptr<UserContext> context, SiteType site, std::int32_t id,
                RyxConnectionDelegate* delegate);
  ~RyxConnection() override;

  std::int32_t id() const { return id_; }
  SiteType site() const { return site_; }
  RyxConnectionStatus status() const { return status_; }
  std::int64_t last_attempt() const { return connect_begin_time_; }  // to connect
  static const char* NameOfStatus(RyxConnectionStatus status);
  bool MayCarry(const Request& request) const {  // now
    return status_ == RyxConnectionStatus::Authed ||
           (status_ >= RyxConnectionStatus::Connected && !request.need_auth);
  }
  bool WaitsForToken() const {  // there is none, or it was refused
    return status_ == RyxConnectionStatus::Connected && auth_begin_time_ != 0;
  }

  void Connect();        // unless it is on its way already, or the settings keep the master connection closed
  void Disconnect();     // reported to the delegate, unless there is nothing to close
  void CloseSilently();  // for good: nothing is reported any more

  Registration& registration() { return registration_; }

  void SendRequest(const std::shared_ptr<Request>& request);
  void SendResponse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response);

  void set_interval_of_heart_beat(std::int64_t milliseconds);  // 0: none
  /// Asks a peer that has been silent for so many milliseconds whether it is still there, and closes the
  /// connection when nothing comes. The device may have slept, which no timer notices.
  void CheckPeer(std::int64_t silence);
  bool CheckIfIdleTimeout() const;    // nothing but heartbeats for long
  bool CheckIfZombieTimeout() const;  // nothing at all for long

  /// From when on the time of its requests counts, by the clock of timers: since bytes of answers have last
  /// come, or bytes have left. What a server asks by itself, and that it registers somebody, doesn't mean
  /// that it works on anything. 0 for the master connection, where each request has its own time.
  std::int64_t last_sign() const { return site_ == SiteType::MainSite ? 0 : last_sign_; }
  /// The same for this request, which may be a ping.
  std::int64_t last_sign(const Request& request) const;

  std::int64_t unwanted = 0;  // bytes of answers for which nobody waits any more
  struct {
    std::int64_t came = 0, asked = 0;  // steady nanoseconds
  } last_answer;                       // or part of one, for which somebody waits

  void DidRecvOnConnection(const std::string& id, std::string_view bytes,
                           const std::shared_ptr<TransferContext>& context) override;
  void DidSendOnConnection(const std::string& id, std::int64_t count) override;
  void ConnectedOnAbstractConnection(const std::string& id) override;
  void ConnectFailedOnAbstractConnection(const std::string& id, const base::ErrorResult& error) override;
  void DisconnectOnAbstractConnection(const std::string& id) override;

 private:
  friend Registration;
  using Answer = std::function<void(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&)>;

  bool IsCurrent(const std::string& transport_id, const char* event) const;
  void SetStatus(RyxConnectionStatus status);
  std::shared_ptr<AbstractConnection> MakeTransport() const;
  void NotifyMoravelConnectResult() const;
  void DropTransport();
  void OnConnectFailed(const base::ErrorResult& error);
  void NoteSign();
  void SendOwnRequest(const std::shared_ptr<Request>& request, std::int64_t timeout, Answer answer);

  void Send(Message* message);
  void Flush(const std::string& route = "");
  void AddCacheHeader(Message* message) const;

  void CheckHeartBeatStatus();
  void SendHeartBeatRequest(bool closes = false);  // when it isn't answered, however short the silence
  void OnPingEnd(const Request& request, const Response& response, bool closes);
  void CommitConnectStat(const char* kind, const base::ErrorResult& error) const;

  const std::shared_ptr<UserContext> context_;
  const SiteType site_;
  const std::int32_t id_;
  RyxConnectionDelegate* delegate_;
  const base::Logger& logger_ = context_->logger;
  const std::string log_;  // begins the lines of this connection

  RyxConnectionStatus status_ = RyxConnectionStatus::Unconnected;
  std::shared_ptr<AbstractConnection> transport_;
  std::string cid_;  // of the last transport, for logs and statistics
  std::shared_ptr<Parser> parser_;
  std::string unsent_;  // frames that go out together
  std::string session_id_;
  Registration registration_{*this};
  std::int64_t connect_timer_id_ = EventLoop::kInvalidTimerId;
  std::int64_t heart_beat_timer_id_ = EventLoop::kInvalidTimerId;
  std::int64_t heart_beat_interval_;
  bool checks_peer_ = false;

  /// A ping that awaits its answer. Its time begins anew whenever bytes leave that are before it. Those
  /// behind it don't count: the system takes some for a dead peer, too.
  struct Ping {
    std::int64_t place;      // how much was given to the transport before it
    std::int64_t begin;      // of its time, in milliseconds of a device that sleeps too
    std::int64_t timer = 0;  // the same by the clock of timers, once it has had to wait
  };
  std::map<const Request*, Ping> pings_;
  std::int64_t given_ = 0, left_ = 0;  // bytes of this run

  // Milliseconds, those of a device that sleeps too.
  std::int64_t connect_begin_time_ = 0, connect_end_time_ = 0, auth_begin_time_ = 0;
  std::int64_t last_recv_time_;  // any frame
  std::int64_t last_data_time_;  // one that is no heartbeat, either way
  std::int64_t last_sign_ = 0;   // this one by the clock of timers
};

}  // namespace nolm::ryx
