// The room-service link of one signed-in user: requests, replies and pushes over one connection that is kept
// alive, registered and made anew for as long as the user is logged in.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace tanvel_client {

enum class TanvelLinkState : int {
  kGettingToken,
  kTokenReady,
  kDisconnected,
  kConnecting,
  kConnected,
  kRegistering,
  kRegistered,  // requests go out
};

/// How long the link waits for what. Tests bring shorter times.
struct TanvelLinkParam {
  using Time = std::chrono::milliseconds;

  Time connect_timeout{5000};         // name look-up, connection and TLS handshake together
  Time min_reconnect_interval{3000};  // and half of that more, by chance; far more while all are busy
  Time read_idle_timeout{20000};
  Time heartbeat_interval{8000};
  Time request_timeout{60000};
  Time token_fetch_timeout{5000};  // then the owner is asked again; a late answer still counts
  Time register_timeout{8000};
  Time token_retry_pause{3000};  // twice as long each time
  Time max_token_retry_pause{30000};
  Time adapter_missing_threshold{3000};
  Time check_interval{1000};  // of idle time, heartbeat, local address and requests that are overdue
  Time token_refresh_timeout{15000};
  Time token_refresh_interval{1'800'000};
  Time token_refresh_pause{120'000};  // while logged out, and after three failures
};

enum class ConnTypeEnum : int { kTcp = 0, kTcpTls = 1 };

/// Where a login goes and as whom.
struct TanvelLogin {
  ConnTypeEnum connection_type = ConnTypeEnum::kTcpTls;
  std::vector<std::string> ca_list;  // PEM texts; nothing else is trusted
  std::string host = "127.0.0.1";    // a name or an address, which the server's certificate must carry
  std::uint16_t port = 8000;
  /// In place of host and port, when it is there: asked on the link's network thread before the first
  /// attempt, and before each that follows one which didn't get in, or was thrown out at once.
  std::function<std::pair<std::string, std::uint16_t>()> next_server = {};
  std::string app_id;
  std::string user_agent;
  std::string user_id;
  std::string device_id;
  std::string device_type;
};

struct TanvelRequest {
  std::uint64_t request_id = 0;  // from `MakeRequestID`
  std::string url;               // "/r/CommentCommon/sendComment"
  std::string body;
  std::uint16_t payload_type = 3;  // linkproto::PayloadTypeEnum
  bool retry = false;              // an unanswered request goes out again on the next connection
};

/// The outcome of a request. From the server: its status, 200 being success. From the link: a negative one.
struct TanvelError {
  bool local = false;
  std::int32_t status = 0;
  std::string code;
  std::string message;
};

enum class TanvelErrorEnum : int {
  kRequestCancel = 1,
  kRequestTimeout = 2,
  kRequestFailNetworkError = 3,
  kLogoutCancel = 4,
};
TanvelError MakeTanvelError(TanvelErrorEnum error);

struct TanvelResponse {
  std::uint64_t request_id = 0;
  std::string body;
};

struct TanvelPush {
  std::uint64_t message_id = 0;
  std::string body;  // a linkproto::PushMessageList
};

/// From any thread, from its own callbacks too. Callbacks run one at a time, in order, on a thread of the
/// link; a setter returns when the old callback no longer runs, unless it is called from there.
class TanvelLink {
 public:
  using TokenSuccess = std::function<void(const std::string& access_token, const std::string& refresh_token)>;
  using TokenFailure = std::function<void()>;
  /// Answers through one of the two, from any thread and at any time: tokens count until the user logs out.
  using TokenCallback = std::function<void(TokenSuccess on_success, TokenFailure on_failure)>;
  using StateCallback = std::function<void(TanvelLinkState state)>;
  using ResponseHandler = std::function<void(const TanvelError& error, TanvelResponse response)>;
  using PushHandler = std::function<void(TanvelPush push)>;
  using KickoutHandler = std::function<void(const std::string& message)>;

  explicit TanvelLink(TanvelLinkParam param = {});
  ~TanvelLink();  // stops it; may run in a callback
  TanvelLink(const TanvelLink&) = delete;

  void SetGetAuthTokenCallback(TokenCallback callback);
  void SetTanvelLinkStateCallback(StateCallback callback);
  void SetResponseHandler(ResponseHandler handler);
  void SetPushHandler(PushHandler handler);
  void SetKickoutHandler(KickoutHandler handler);

  /// Stops a link that runs, and starts afresh: logged out, with the tokens it has. False when the system
  /// refuses threads or file descriptors; the link is stopped then.
  bool Start();
  /// When it returns, every request has had its outcome and no callback runs any more; in a callback, the
  /// remaining ones run inside this call. The caller holds no lock that a callback needs.
  void Stop();
  /// Ignored while stopped. While logged in it only makes the link ask at once for tokens that it lacks.
  void Login(TanvelLogin login);
  /// Pending requests end with `kLogoutCancel`.
  void Logout();

  /// The tokens for the next registration. Without any the link asks the token callback.
  void UpdateAuthToken(const std::string& access_token, const std::string& refresh_token);

  /// 1, 2, 3, …
  std::uint64_t MakeRequestID();
  /// True: the response handler hears exactly one outcome. False: stopped or above the size of a frame, and
  /// it hears nothing.
  bool Request(const TanvelRequest& request);
  /// Waits for the link's network thread. True: the request was pending and ends with `kRequestCancel`.
  bool CancelRequest(std::uint64_t request_id);

  bool IsLinkReady() const;

 private:
  struct Owner;
  class Run;
  std::shared_ptr<Run> Running() const;

  const std::shared_ptr<Owner> owner_;  // callbacks and tokens, which outlive a run
  std::atomic<std::uint64_t> next_request_id_{1};
  mutable std::mutex mutex_;
  std::shared_ptr<Run> run_;
};

}  // namespace tanvel_client
