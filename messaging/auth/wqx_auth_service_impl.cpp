#include "messaging/auth/wqx_auth_service_impl.h"

#include <algorithm>
#include <utility>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/engine/wqx_ut_service_impl.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "nolm/ryx/auth_service.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/event_loop.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/push_listener.h"

namespace quorva {

struct DevStatusModel {
  std::int32_t type = 0, status = 0;
  std::int64_t time = 0;
  std::int32_t device = 0;
};
struct KickoutModel {
  std::string unused, message;
};
struct LogoutRequestModel {};

}  // namespace quorva

namespace tessmar::wqx {
namespace {

using nolm::base::Digest;
using nolm::base::ErrorResult;
using nolm::ryx::DateTime;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

constexpr int kMostMismatches = 3;  // about which the application is asked
constexpr int kPromptSignIns = 5;   // in a minute
constexpr int kTooFrequent = 54;

std::string Describe(const ErrorResult& error) {
  return nolm::base::Concat("status=", error.status, ",code=", error.code, ",reason=", error.reason,
                            ",devolop_message=", error.developMessage);
}

/// Takes the pushes of one kind, and answers them at once.
template <class Model>
class AuthPushListener final : public nolm::ryx::PushListener<Model> {
 public:
  using Take = void (*)(WQXAuthServiceImpl& service, const Model& model);
  AuthPushListener(std::weak_ptr<WQXAuthServiceImpl> service, Take take)
      : service_(std::move(service)), take_(take) {}

  using nolm::ryx::PushListener<Model>::Dispatch;
  void Dispatch(const Model& model, const std::shared_ptr<nolm::ryx::AckStatus>& ack) override {
    const auto service = service_.lock();
    if (!service) return Log(kWarning, "[auth]manager ex is null");
    ack->SendAckWithStatus(200);  // first: a kick-out ends the connection
    take_(*service, model);
  }

 private:
  const std::weak_ptr<WQXAuthServiceImpl> service_;
  const Take take_;
};

}  // namespace

TokenThrottle::Verdict TokenThrottle::Ask(std::int64_t now) {
  const std::int64_t elapsed = now - last_;
  const bool long_ago = elapsed > times_.most_interval;
  const bool again = long_ago && state_ != kReady;
  if (long_ago) {
    interval_ = times_.ask_interval;
  } else if (state_ == kAsked) {
    return kRefuse;
  } else if (!wanted_ && (state_ == kTooEarly || elapsed < interval_)) {
    state_ = kTooEarly;
    return kRefuse;
  }
  state_ = kAsked;
  wanted_ = false;
  interval_ = std::min(interval_ * 5, times_.most_interval);
  last_ = now;
  return again ? kAskAgain : kAsk;
}

void TokenThrottle::OnSignIn(std::int64_t now) {
  if (now - minute_ > 2 * times_.most_interval) {
    minute_ = now;
    sign_ins_ = 0;
  }
  wanted_ |= ++sign_ins_ <= kPromptSignIns;
}

std::int64_t TokenThrottle::Pause() {
  const std::int64_t most = times_.most_interval;
  if (state_ != kReady) return most;
  return pause_ = std::max(pause_, std::clamp(interval_, std::min(times_.none, most), most));
}

WQXAuthServiceImpl::WQXAuthServiceImpl(Parts parts, Sync sync)
    : parts_(std::move(parts)), sync_(std::move(sync)), cache_(parts_.data_path), throttle_(parts_.times) {}

void WQXAuthServiceImpl::Initialize() {
  const std::string& uid = parts_.user.uid;
  const auto agent = this->agent();
  WQXAuthTokenExpiredReason reason;
  const auto kept = cache_.GetAuthToken(parts_.user, &reason);
  const WQXAuthToken token = parts_.side->BeginWith(kept.value_or(WQXAuthToken()));
  const bool has_token = !token.accessToken.empty();
  {
    std::lock_guard lock(mutex_);
    expired_reason_ = has_token ? 0 : reason;
    token_ = token;
  }
  is_local_login_ = has_token;
  Log(kInfo, "[auth]is_local_login_=", has_token ? "true" : "false", ", uid=", uid);

  SetLoginEnabled(false);
  agent->set_delegate(shared_from_this());
  const auto dev_sts = std::make_shared<AuthPushListener<quorva::DevStatusModel>>(
      weak_from_this(), [](WQXAuthServiceImpl& self, const quorva::DevStatusModel& model) {
        self.NotifyDevSts(model.type, model.device, model.status, model.time);
      });
  const auto kickout = std::make_shared<AuthPushListener<quorva::KickoutModel>>(
      weak_from_this(),
      [](WQXAuthServiceImpl& self, const quorva::KickoutModel& model) { self.NotifyKickout(model.message); });
  agent->Subscribe("/s/devSts", dev_sts);
  agent->Subscribe("/push/kickoutV2", kickout);
  if (parts_.usage) agent->set_trace_service(std::make_shared<TraceListener>(parts_.usage));
  agent->Start(true);
  Log(kInfo, "[auth]user agent started, uid=", uid);
}

void WQXAuthServiceImpl::Close() {
  {
    std::lock_guard lock(mutex_);
    ++sign_in_;
  }
  closed_ = true;
  SetLoginEnabled(false);
}

bool WQXAuthServiceImpl::IsNetworkAvailable() const {
  return nolm::ryx::NetworkService::GetInstance().IsNetworkAvailable();
}

std::int32_t WQXAuthServiceImpl::GetNetType() const {
  const int type = nolm::ryx::NetworkService::GetInstance().net_type();
  return type >= 0 && type <= 6 ? type : 100;
}

WQXAuthServiceImpl::SignIn WQXAuthServiceImpl::sign_in() const {
  std::lock_guard lock(mutex_);
  return sign_in_;
}

std::shared_ptr<nolm::ryx::UserAgent> WQXAuthServiceImpl::agent() const {
  return closed_ ? nullptr : parts_.agent.lock();
}

void WQXAuthServiceImpl::SetLoginEnabled(bool enabled) {
  login_enabled_ = enabled;
  Log(kInfo, "[auth]login enabled:", enabled, ", uid=", parts_.user.uid);
  if (const auto agent = this->agent()) agent->SetEnableAutoAuth(enabled);
}

// ---- Signing in ----

void WQXAuthServiceImpl::StartLogin(const Done& done) {
  Post(WQXThreadService::BIZ, [done](WQXAuthServiceImpl& self) { self.LogInNow(done); });
}

void WQXAuthServiceImpl::EndWait() {
  if (--waits_ > 0) return;
  for (const Done& login : std::exchange(late_logins_, {})) LogInNow(login);
}

void WQXAuthServiceImpl::LogInNow(const Done& done) {
  if (closed_) return;
  if (waits_ > 0) return late_logins_.push_back(done);
  Log(kInfo, "[auth]StartLogin, uid=", parts_.user.uid);
  std::unique_lock lock(mutex_);
  const SignIn sign_in = sign_in_;
  const auto reason = expired_reason_;
  if (reason != 0) throttle_.OnSignIn(DateTime::ElapsedMillis());
  lock.unlock();
  const bool again = login_enabled_;
  if (!again) SetLoginEnabled(true);
  if (reason != 0)
    return Post(WQXThreadService::CB, [=](WQXAuthServiceImpl& self) { self.RequestToken(sign_in, done); });
  NotifyLocalLogin();
  again ? JoinSignIn(done) : CheckAuth(sign_in, done);
}

// The link goes on by itself. A host that signs in whenever it is lost would take away its pauses.
void WQXAuthServiceImpl::JoinSignIn(const Done& done) const {
  if (status_ == WQXConnectionStatus::CsAuthed)
    done.Succeed();
  else
    done.Fail({0, kTooFrequent, "a sign-in is under way"});
}

void WQXAuthServiceImpl::LoginWithToken(SignIn sign_in, const WQXAuthToken& token, const Done& done) {
  if (token.accessToken.empty()) return Refuse("[auth]", done, 55, "auth token is empty");
  std::unique_lock lock(mutex_);
  if (sign_in != sign_in_) return;
  // Those of a refresh are in use already.
  if (token.accessToken != token_.accessToken) not_offered_until_ = not_refreshed_until_ = 0;
  token_ = token;
  expired_reason_ = 0;
  lock.unlock();
  parts_.side->OnNewTokens(token);
  Log(kInfo, "[auth]LoginWithToken, set access token:", Digest(token.accessToken),
      ",refresh token:", Digest(token.refreshToken), ",uid=", parts_.user.uid);
  CheckAuth(sign_in, done);
}

void WQXAuthServiceImpl::CheckAuth(SignIn sign_in, const Done& done) {
  Log(kInfo, "[wqx]OnAuthBegin, uid=", parts_.user.uid);
  Log(kInfo, "[auth]CheckAuth, uid=", parts_.user.uid);
  const auto agent = this->agent();
  if (!agent) return;  // and `done` fails
  agent->CheckAuth([weak = weak_from_this(), threads = parts_.threads, sign_in, done](
                       bool success, const ErrorResult& error) {
    threads->Post(WQXThreadService::BIZ, weak,
                  [=](WQXAuthServiceImpl& self) { self.OnAuthChecked(sign_in, success, error, done); });
  });
}

void WQXAuthServiceImpl::OnAuthChecked(SignIn sign_in, bool success, const ErrorResult& error,
                                       const Done& done) {
  Log(kInfo, "[auth]CheckAuth ret:", success, ", uid=", parts_.user.uid);
  if (!success) {
    Log(kError, "[auth]CheckAuth failed,", Describe(error));
    done.Fail(WQXErrorHelper::ConvertToWQXErrorFromNolmError(&error));
    return;
  }
  if (OnTokensServed(sign_in)) done.Succeed();
}

// The service has taken them, so the next start needs none from the application. False when that was in an
// earlier sign-in, or the user has left since.
bool WQXAuthServiceImpl::OnTokensServed(SignIn sign_in) {
  std::unique_lock lock(mutex_);
  if (!login_enabled_ || sign_in != sign_in_) return false;
  const WQXAuthToken token = token_;
  throttle_.OnServed();
  mismatches_ = 0;
  lock.unlock();
  is_local_login_ = true;
  const bool cached =
      token.accessToken == cached_token_.accessToken && token.refreshToken == cached_token_.refreshToken;
  if (cached || waits_ > 0 || token.accessToken.empty()) return true;
  Log(kInfo, "[auth]SetAuthToken, access token:", Digest(token.accessToken),
      ",refresh token:", Digest(token.refreshToken), ",uid=", parts_.user.uid);
  if (cache_.SetAuthToken(parts_.user, token)) cached_token_ = token;
  return true;
}

// ---- Signing out ----

void WQXAuthServiceImpl::Logout(const Done& done) {
  Post(WQXThreadService::BIZ, [done](WQXAuthServiceImpl& self) {
    if (self.closed_) return;  // and `done` fails
    Log(kInfo, "[auth]logout called, uid=", self.parts_.user.uid);
    self.BeginLogout();
    self.late_logins_.clear();  // the last call counts
    // Whoever leaves before it is over has signed out too.
    const auto succeed = nolm::ryx::Surely([done] { done.Succeed(); });
    const auto end = [weak = self.weak_from_this(), threads = self.parts_.threads, succeed] {
      threads->Post(WQXThreadService::BIZ, weak,
                    [succeed](WQXAuthServiceImpl& self) { self.Forget(succeed); });
    };
    const auto handler = std::make_shared<nolm::ryx::RequestHandler<void>>(
        end, [end, uid = self.parts_.user.uid](const ErrorResult& error) {
          Log(kError, "[auth]logout rpc failed, uid=", uid, ",", Describe(error));
          end();
        });
    handler->timeout = self.parts_.times.logout;
    if (const auto agent = self.agent())
      nolm::ryx::SendModel(*agent, "/r/ServerLogin/logout", quorva::LogoutRequestModel(), handler);
  });
}

// The tokens leave the disk first, since the application may end before the service has answered. Until
// the end of the wait none are written; the requests have them in memory.
void WQXAuthServiceImpl::BeginLogout() {
  ++waits_;
  cache_.RemoveAuthToken(parts_.user);
  cached_token_ = {};
}

void WQXAuthServiceImpl::Forget(std::function<void()> then) {
  {
    std::lock_guard lock(mutex_);
    ++sign_in_;
    token_ = {};
    expired_reason_ = 1;
    throttle_.Reset();
    refreshing_ = asks_later_ = false;
  }
  is_local_login_ = false;
  local_login_notified_ = false;
  Log(kInfo, "[auth]clean token, uid=", parts_.user.uid);
  SetLoginEnabled(false);
  const auto agent = this->agent();
  if (!agent) return;
  agent->Logout([weak = weak_from_this(), threads = parts_.threads, then = std::move(then)] {
    threads->Post(WQXThreadService::BIZ, weak, [then](WQXAuthServiceImpl& self) {
      Log(kInfo, "[wqx]OnAuthCleaned, uid=", self.parts_.user.uid);
      then();
      self.EndWait();
    });
  });
}

void WQXAuthServiceImpl::Kickout(const Done& done) {
  Post(WQXThreadService::BIZ, [done](WQXAuthServiceImpl& self) {
    Log(kInfo, "[auth]kickout called, uid=", self.parts_.user.uid);
    Refuse("[auth]", done, 2, "not support.");
  });
}

// ---- Tokens from the application ----

void WQXAuthServiceImpl::RequestToken(SignIn sign_in, const Done& done) {
  const std::string& uid = parts_.user.uid;
  std::unique_lock lock(mutex_);
  if (!login_enabled_ || sign_in != sign_in_) return;  // the user has left since
  const auto reason = expired_reason_;
  if (reason == 0) {  // others have come since
    lock.unlock();
    return JoinSignIn(done);
  }
  const auto verdict = throttle_.Ask(DateTime::ElapsedMillis());
  lock.unlock();
  if (verdict == TokenThrottle::kRefuse) {
    Log(kWarning, "[auth]tokens were asked for too early, uid=", uid);
    AskLater(sign_in);
    return Refuse("[auth]", done, kTooFrequent, "get token too frequently");
  }
  if (verdict == TokenThrottle::kAskAgain) {
    Log(kWarning, "[auth]last get token or login expired, uid=", uid);
    Count("gettokenexpired");
  }

  // The question is answered when the sign-in with these tokens is over. Until then nobody knows whether they
  // serve, and whoever lacks tokens meanwhile would have the application asked for others.
  const auto on_answer = [weak = weak_from_this(), sign_in] {
    const auto self = weak.lock();
    if (!self) return;
    std::lock_guard lock(self->mutex_);
    if (sign_in == self->sign_in_) self->throttle_.OnAnswer();
  };
  const Done login(
      [done, on_answer] {
        done.Succeed();
        on_answer();
      },
      [done, on_answer](const WQXError& error) {
        done.Fail(error);
        on_answer();
      },
      {0, 50, "auth service is null."});
  parts_.side->GetTokens(
      reason,
      nolm::base::Outcome<WQXError, WQXAuthToken>(
          [weak = weak_from_this(), threads = parts_.threads, sign_in, login](const WQXAuthToken& token) {
            threads->Post(WQXThreadService::BIZ, weak, [=](WQXAuthServiceImpl& self) {
              self.LoginWithToken(sign_in, token, login);
              if (token.accessToken.empty()) self.AskLater(sign_in);
            });
          },
          [weak = weak_from_this(), threads = parts_.threads, uid, login, sign_in](const WQXError& error) {
            const std::string& text = error.reason.empty() ? error.developerMessage : error.reason;
            Log(kError, "[auth]get token failed, code=", error.code, ",msg=", text, ",uid=", uid);
            threads->Post(WQXThreadService::BIZ, weak, [=](WQXAuthServiceImpl& self) {
              // An error with a text for developers is none of the application's: it could not be asked.
              const bool asked = error.developerMessage.empty();
              login.Fail(asked ? WQXError{0, 53, text} : error);
              if (asked) {
                self.Tell([&](WQXAuthListener& listener) { listener.OnGetAuthCodeFailed(error.code, text); });
                self.Count("gettokenfailed");
              } else {
                std::lock_guard lock(self.mutex_);
                self.throttle_.Reset();
              }
              self.AskLater(sign_in);
            });
          },
          {0, 53, "", "the request for tokens was dropped"}));
}

// ---- Tokens that the service refuses ----

std::string WQXAuthServiceImpl::TokenRequiredOnUserAgent() {
  std::unique_lock lock(mutex_);
  const std::string token = token_.accessToken;
  const bool refused = !token.empty() && DateTime::ElapsedMillis() <= not_offered_until_;
  const bool later = refused && !std::exchange(registers_later_, true);
  lock.unlock();
  const bool none = token.empty() || refused;
  Log(kInfo, none ? "[auth]required return empty, token:" : "[auth]required token:", Digest(token),
      ", uid=", parts_.user.uid);
  const auto register_again = [](WQXAuthServiceImpl& self) {
    {
      std::lock_guard lock(self.mutex_);
      self.registers_later_ = false;
    }
    self.RegisterAgain();
  };
  if (later)  // in case no other token comes
    Post(WQXThreadService::TIMER, register_again, parts_.times.refused + 1);
  return none ? "" : token;
}

bool WQXAuthServiceImpl::AsyncTokenRequiredOnUserAgent(const std::shared_ptr<nolm::ryx::UserAgent>& agent,
                                                       const ErrorResult& error, const std::string& tried) {
  const std::string& uid = parts_.user.uid;
  std::unique_lock lock(mutex_);
  if (tried != token_.accessToken) return !token_.accessToken.empty();
  const SignIn sign_in = sign_in_;
  if (error.code == "4000008") {  // the token is somebody else's
    token_.accessToken.clear();
    expired_reason_ = 3;
    const bool ask = mismatches_++ < kMostMismatches;
    lock.unlock();
    Log(kError, "[auth]!!!uid&token not match, uid=", uid);
    if (ask) OnTokenExpired(sign_in);
    return false;
  }
  const std::string refresh_token = token_.refreshToken;
  if (refresh_token.empty()) {
    if (expired_reason_ == 0) expired_reason_ = 4;
    lock.unlock();
    Log(kWarning, "[auth]refresh_token is empty, uid=", uid);
    OnTokenExpired(sign_in);
    return false;
  }
  if (refreshing_) return false;  // every connection asks when the tokens are too old
  const std::int64_t now = DateTime::ElapsedMillis();
  not_offered_until_ = now + parts_.times.refused;
  if (now < not_refreshed_until_) {
    expired_reason_ = 5;
    lock.unlock();
    Log(kError, "[auth]the service refuses tokens that were just refreshed, uid=", uid);
    OnTokenExpired(sign_in);
    return false;
  }
  not_refreshed_until_ = now + parts_.times.refreshed;
  refreshing_ = true;
  lock.unlock();

  Log(kInfo, "[auth]RefreshToken, refresh_token:", Digest(refresh_token), ",uid=", uid);
  const auto end = [weak = weak_from_this(), sign_in](const WQXAuthToken& token, const ErrorResult& error) {
    const auto self = weak.lock();
    if (!self) return Log(kError, "[auth] code=50,reason=auth is null.");
    self->OnRefreshEnd(sign_in, token, error);
  };
  nolm::ryx::RefreshToken(
      agent, refresh_token,
      [end, uid](const nolm::ryx::OAuthModel& tokens) {
        const bool usable = !tokens.access_token.value.empty();
        Log(usable ? kInfo : kWarning, "[auth]RefreshToken ", usable ? "success" : "access token is empty",
            ", uid=", uid);
        end({tokens.access_token.value, tokens.refresh_token.value}, {});
      },
      [end] {
        end({}, {401, "", ""});
      },
      [end, uid](const ErrorResult& error) {
        Log(kError, "[auth]RefreshToken failed,uid=", uid, ",", Describe(error));
        end({}, error);
      });
  return false;
}

void WQXAuthServiceImpl::OnRefreshEnd(SignIn sign_in, const WQXAuthToken& token, const ErrorResult& error) {
  const bool usable = !token.accessToken.empty(), late = error.status == 408 && !error.local;
  std::unique_lock lock(mutex_);
  if (sign_in != sign_in_) return;
  refreshing_ = false;
  // A service without the time for it has brought nothing, so the next refresh isn't in vain. But only for
  // some seconds: it may go on like this for hours, while the application has good tokens.
  const std::int64_t now = DateTime::ElapsedMillis();
  late_since_ = late ? std::min(late_since_, now) : INT64_MAX;
  const bool again = late && now - late_since_ <= parts_.times.refused;
  const bool failed = error.status != 0 && !again;
  if (again) not_offered_until_ = not_refreshed_until_ = 0;
  if (failed) expired_reason_ = error.status == 401 ? 6 : 5;
  if (usable) {  // from now on a refusal may be theirs
    token_ = token;
    not_offered_until_ = 0;
  }
  lock.unlock();
  if (usable)
    return Post(WQXThreadService::BIZ, [=](WQXAuthServiceImpl& self) {
      self.LoginWithToken(sign_in, token, Done(nullptr, nullptr, {}));
    });
  failed ? OnTokenExpired(sign_in) : DisconnectOnce(sign_in);
}

void WQXAuthServiceImpl::RegisterAgain() {
  const auto agent = this->agent();
  if (agent && login_enabled_) agent->TriggerAuth();
}

// The refresh has brought nothing. New connections may find a server that knows the tokens, or one that has
// time to refresh them.
void WQXAuthServiceImpl::DisconnectOnce(SignIn sign_in) {
  // Who is in keeps his: it was the server of his files that has refused the tokens.
  if (status_ == WQXConnectionStatus::CsAuthed) return AskLater(sign_in);
  if (const auto agent = this->agent()) agent->DisconnectOnce();
}

void WQXAuthServiceImpl::OnTokenExpired(SignIn sign_in) {
  Log(kWarning, "[auth]RefreshToken expired, uid=", parts_.user.uid);
  Post(
      WQXThreadService::CB,
      [=](WQXAuthServiceImpl& self) { self.RequestToken(sign_in, Done(nullptr, nullptr, {})); },
      parts_.times.ask);
}

// When it is too early for a question, or the application has no tokens at the moment: a user without them
// would never come back.
void WQXAuthServiceImpl::AskLater(SignIn sign_in) {
  std::unique_lock lock(mutex_);
  if (sign_in != sign_in_) return;
  if (throttle_.IsWanted()) {
    lock.unlock();
    return OnTokenExpired(sign_in);
  }
  if (std::exchange(asks_later_, true)) return;
  const std::int64_t pause = throttle_.Pause();
  lock.unlock();
  const auto ask = [sign_in, pause](WQXAuthServiceImpl& self) {
    const bool is_in = self.status_ == WQXConnectionStatus::CsAuthed;  // then only files wait
    std::unique_lock lock(self.mutex_);
    if (sign_in != self.sign_in_) return;
    self.asks_later_ = false;
    if (!is_in && self.expired_reason_ == 0) return;  // there are others since
    // The service may have come to know the token. If it hasn't, its refusal leads to a question.
    const bool again = !self.token_.accessToken.empty() && (is_in || pause >= self.parts_.times.refused);
    lock.unlock();
    again ? self.RegisterAgain() : self.OnTokenExpired(sign_in);
  };
  Post(WQXThreadService::TIMER, ask, pause);
}

// ---- Registrations ----

std::map<std::string, std::string> WQXAuthServiceImpl::GetRegHeaders() {
  auto headers = parts_.side->GetRegHeaders();
  headers["sync"] = sync_.point ? sync_.point() : "";
  headers["dt"] = "p";
  Log(kInfo, "[auth]sync_point=", headers["sync"], "uid=", parts_.user.uid);
  return headers;
}

nolm::ryx::RpcRegModel WQXAuthServiceImpl::GetRpcRegModelOnSessionForAutoSubscribe() {
  nolm::ryx::RpcRegModel model;
  if (sync_.context) model.sync_context = sync_.context();
  model.number5 = 1;  // the service expects it
  model.uid = parts_.user.uid;
  model.domain = parts_.user.domain;
  return model;
}

// ---- Events ----

template <class Event>
void WQXAuthServiceImpl::Tell(Event event) const {
  if (closed_) return;
  nolm::base::Guarded("the user's side", [&] { event(*parts_.side); });
  listeners_.ForEach("[auth]listener has released", event);
}

void WQXAuthServiceImpl::Count(const char* point) const {
  if (parts_.usage) parts_.usage->CommitCount("quorva_auth", std::string("quorva_") + point, 1, {});
}

bool WQXAuthServiceImpl::AddListener(const std::shared_ptr<WQXAuthListener>& listener) {
  Log(kInfo, "[auth]AddListener, listener count=", listeners_.Add(listener), ", uid=", parts_.user.uid);
  return true;
}

bool WQXAuthServiceImpl::RemoveListener(const std::shared_ptr<WQXAuthListener>& listener) {
  bool removed;
  const std::size_t count = listeners_.Remove(listener, &removed);
  Log(kInfo, "[auth]RemoveListener, listener count=", count, ", uid=", parts_.user.uid);
  return removed;
}

void WQXAuthServiceImpl::RemoveAllListeners() {
  Log(kInfo, "[auth]RemoveAllListeners, listener count=0, uid=", parts_.user.uid);
  listeners_.Clear();
}

// Once in each sign-in.
void WQXAuthServiceImpl::NotifyLocalLogin() {
  if (std::exchange(local_login_notified_, true)) return;
  Log(kInfo, "[auth]notify localLogin, uid=", parts_.user.uid);
  Post(WQXThreadService::CB, [](WQXAuthServiceImpl& self) {
    self.Tell([](WQXAuthListener& listener) { listener.OnLocalLogin(); });
  });
}

void WQXAuthServiceImpl::DidConnectionChanged(nolm::ryx::RyxConnectionStatus status) {
  const bool known = status >= nolm::ryx::RyxConnectionStatus::Unconnected &&
                     status <= nolm::ryx::RyxConnectionStatus::Authed;
  const auto now = static_cast<WQXConnectionStatus>(known ? static_cast<int>(status) - 1 : 0);
  Log(kInfo, "[auth]network status changed to:", now, ", uid=", parts_.user.uid);
  status_ = now;
  if (now == WQXConnectionStatus::CsAuthed) {  // at once: the server of his files may refuse them next
    std::lock_guard lock(mutex_);
    if (!token_.accessToken.empty()) expired_reason_ = 0;
  }
  Post(WQXThreadService::BIZ, [now, sign_in = sign_in()](WQXAuthServiceImpl& self) {
    if (now == WQXConnectionStatus::CsAuthed && self.OnTokensServed(sign_in)) {
      Log(kInfo, "[wqx]OnAuthSuccess, uid=", self.parts_.user.uid);
      if (self.sync_.run) self.sync_.run();
      self.NotifyLocalLogin();
    }
    self.Post(WQXThreadService::CB, [now](WQXAuthServiceImpl& self) {
      self.Tell([now](WQXAuthListener& listener) { listener.OnConnectionStatusChanged(now); });
    });
  });
}

bool WQXAuthServiceImpl::SetMainServerCookieOnSession(const std::string& cookie) {
  Tell([&cookie](WQXAuthListener& listener) { listener.OnMainServerCookieRefresh(cookie); });
  return true;
}

void WQXAuthServiceImpl::NotifyKickout(const std::string& message) {
  Post(WQXThreadService::BIZ, [message](WQXAuthServiceImpl& self) {
    Log(kInfo, "[auth]receive kick out and logout, uid=", self.parts_.user.uid);
    self.BeginLogout();
    self.Forget([weak = self.weak_from_this(), threads = self.parts_.threads, message] {
      threads->Post(WQXThreadService::CB, weak, [message](WQXAuthServiceImpl& self) {
        self.Tell([&message](WQXAuthListener& listener) { listener.OnKickout(message); });
      });
    });
  });
}

void WQXAuthServiceImpl::NotifyDevSts(std::int32_t type, std::int32_t device, std::int32_t status,
                                      std::int64_t time) {
  Post(WQXThreadService::CB, [=](WQXAuthServiceImpl& self) {
    self.Tell([=](WQXAuthListener& listener) { listener.OnDeviceStatus(type, device, status, time); });
  });
}

}  // namespace tessmar::wqx
