// A user's sign-in over the long link. There is no request for it: the link registers with the tokens that
// are kept here, whenever it connects.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "messaging/auth/auth_cache.h"
#include "messaging/engine/backend.h"
#include "messaging/engine/listener_list.h"
#include "messaging/engine/settings.h"
#include "messaging/engine/wqx_thread_service.h"
#include "messaging/engine/wqx_ut_service_impl.h"
#include "nolm/ryx/user_agent.h"

namespace tessmar::wqx {

/// How often the application may be asked for tokens. In milliseconds.
class TokenThrottle {
 public:
  enum Verdict {
    kAsk,
    kAskAgain,  // the last question has had no answer for long
    kRefuse,    // ask later: until then everything is refused
  };
  explicit TokenThrottle(const SignInTimes& times) : times_(times), interval_(times.ask_interval) {}
  Verdict Ask(std::int64_t now);
  /// Somebody without tokens signs in, so the application has some by now. The next question only waits for
  /// the answer to the last one: five times a minute, since some sign in at each error.
  void OnSignIn(std::int64_t now);
  bool IsWanted() const { return wanted_ && state_ != kAsked; }  // whether that one may go out now
  void OnAnswer() { state_ = kReady; }
  /// How long to wait with the next question when the last one has brought nothing. It grows until tokens
  /// have served.
  std::int64_t Pause();
  void OnServed() {
    pause_ = 0;
    wanted_ = false;
  }
  /// The user has left, or nobody could be asked. The sign-ins still count.
  void Reset() {
    state_ = kReady;
    last_ = pause_ = 0;
  }

 private:
  const SignInTimes times_;
  enum { kReady, kAsked, kTooEarly } state_ = kReady;  // the last question; long ago means ready
  std::int64_t interval_, last_ = 0, pause_ = 0;
  bool wanted_ = false;      // the next one, by a sign-in
  std::int64_t minute_ = 0;  // when it began
  int sign_ins_ = 0;         // in it
};

/// From any thread; it works on the business thread. Events reach the user's side and the listeners on the
/// callback thread, but for two: a failed request for tokens on the business thread, and the cookie on the
/// long link's.
class WQXAuthServiceImpl final : public nolm::ryx::UserAgentDelegate,
                                 public std::enable_shared_from_this<WQXAuthServiceImpl> {
 public:
  /// What it works with.
  struct Parts {
    WQXUserId user;
    std::shared_ptr<UserSide> side;
    /// Whoever drops its last reference waits for its end, and the link's own threads can't: they hold this
    /// service while they tell it something.
    std::weak_ptr<nolm::ryx::UserAgent> agent;
    std::shared_ptr<WQXThreadService> threads;
    std::shared_ptr<WQXUtServiceImpl> usage;  // may be missing
    std::string data_path;
    SignInTimes times{};
  };
  /// What a registration tells of the user's pushed data, and who takes pushes behind it. Any may be missing.
  struct Sync {
    std::function<std::string()> point;    // of the topic "sync", as text
    std::function<std::string()> context;  // of all topics, packed
    std::function<void()> run;             // on the business thread
  };

  explicit WQXAuthServiceImpl(Parts parts, Sync sync = {});

  /// Reads the cached tokens and starts the link, which doesn't register yet.
  void Initialize();
  /// The user leaves and keeps his tokens: what is still on its way comes to nothing, and nobody hears of
  /// anything any more. On the business thread.
  void Close();

  bool IsNetworkAvailable() const;
  std::int32_t GetNetType() const;
  WQXConnectionStatus GetConnectionStatus() const { return status_; }
  bool IsLocalLogin() const { return is_local_login_; }
  bool IsLoginEnabled() const { return login_enabled_; }

  /// `done` tells of the first registration; the link goes on trying whatever that was, and another sign-in
  /// only asks for tokens if they are missing. A sign-in waits until the user's files are open, and while he
  /// signs out; another logout takes it back.
  void StartLogin(const Done& done);
  /// One of these waits is over. The first is the one for the files. On the business thread.
  void EndWait();
  /// Forgets the tokens, whatever the service says to it: at once on the disk.
  void Logout(const Done& done);
  void Kickout(const Done& done);  // refused: the long link has no call for it

  bool AddListener(const std::shared_ptr<WQXAuthListener>& listener);
  bool RemoveListener(const std::shared_ptr<WQXAuthListener>& listener);
  void RemoveAllListeners();

  void NotifyKickout(const std::string& message);
  void NotifyDevSts(std::int32_t type, std::int32_t device, std::int32_t status, std::int64_t time);

  // The long link's questions and news, on its threads
  std::string TokenRequiredOnUserAgent() override;
  bool AsyncTokenRequiredOnUserAgent(const std::shared_ptr<nolm::ryx::UserAgent>& agent,
                                     const nolm::base::ErrorResult& error, const std::string& tried) override;
  std::map<std::string, std::string> GetRegHeaders() override;
  nolm::ryx::RpcRegModel GetRpcRegModelOnSessionForAutoSubscribe() override;
  void DidConnectionChanged(nolm::ryx::RyxConnectionStatus status) override;
  bool IsUserLogin() override { return login_enabled_; }
  bool SetMainServerCookieOnSession(const std::string& cookie) override;

 private:
  /// The number of a sign-in. Answers that were asked for in an earlier one are dropped.
  using SignIn = std::uint64_t;

  template <class Call>
  void Post(WQXThreadService::Type thread, Call call, std::int64_t milliseconds = 0) {
    parts_.threads->Post(thread, weak_from_this(), std::move(call), milliseconds);
  }
  template <class Event>
  void Tell(Event event) const;
  void Count(const char* point) const;
  SignIn sign_in() const;
  std::shared_ptr<nolm::ryx::UserAgent> agent() const;  // nothing after the end
  void SetLoginEnabled(bool enabled);

  // On the business thread
  void LogInNow(const Done& done);
  void LoginWithToken(SignIn sign_in, const WQXAuthToken& token, const Done& done);
  void CheckAuth(SignIn sign_in, const Done& done);
  void OnAuthChecked(SignIn sign_in, bool success, const nolm::base::ErrorResult& error, const Done& done);
  bool OnTokensServed(SignIn sign_in);
  void BeginLogout();
  void Forget(std::function<void()> then);
  void NotifyLocalLogin();

  // On the callback thread
  void RequestToken(SignIn sign_in, const Done& done);

  void JoinSignIn(const Done& done) const;
  void OnTokenExpired(SignIn sign_in);
  void AskLater(SignIn sign_in);
  void RegisterAgain();
  void DisconnectOnce(SignIn sign_in);
  void OnRefreshEnd(SignIn sign_in, const WQXAuthToken& token, const nolm::base::ErrorResult& error);

  const Parts parts_;
  const Sync sync_;
  const AuthCacheAccessor cache_;
  ListenerList<WQXAuthListener> listeners_;
  std::atomic<bool> is_local_login_ = false;  // there are tokens that count
  std::atomic<bool> login_enabled_ = false;
  std::atomic<bool> closed_ = false;
  std::atomic<WQXConnectionStatus> status_ = WQXConnectionStatus::CsUnconnected;

  // On the business thread
  bool local_login_notified_ = false;
  WQXAuthToken cached_token_;
  int waits_ = 1;                  // for the files, and for each logout under way
  std::vector<Done> late_logins_;  // until then

  mutable std::mutex mutex_;  // guards the rest
  SignIn sign_in_ = 1;
  WQXAuthToken token_;
  WQXAuthTokenExpiredReason expired_reason_ = 1;  // 0 while these tokens may serve
  TokenThrottle throttle_;
  int mismatches_ = 0;  // since the last registration
  // Of these tokens. The first ends with any others. The second goes on with those of a refresh, or a service
  // that refuses fresh tokens would be asked for more without end.
  std::int64_t not_offered_until_ = 0, not_refreshed_until_ = 0;
  // The service has had no time for any refresh since then.
  std::int64_t late_since_ = INT64_MAX;
  bool refreshing_ = false;       // a refresh token may count only once
  bool asks_later_ = false;       // the application, again
  bool registers_later_ = false;  // with the refused token, once it may be tried again
};

}  // namespace tessmar::wqx
