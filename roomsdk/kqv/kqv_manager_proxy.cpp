#include "roomsdk/kqv/kqv_manager_proxy.h"

#include <utility>

#include "messaging/engine/listener_forms.h"
#include "nolm/base/guarded.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/transport/tanvel_link.h"

namespace tessmar::kqv {

using nolm::base::ErrorResult;
using wqx::WQXAuthListener;
using wqx::WQXConnectionStatus;
using wqx::WQXError;

// ---- The filter ----

bool AuthListenerFilter::Admit(bool authed) {
  std::lock_guard lock(mutex_);
  if (disabled_) return false;
  authed_seen_ |= authed;
  return true;
}

bool AuthListenerFilter::TakeAuthedSeen() {
  std::lock_guard lock(mutex_);
  return std::exchange(authed_seen_, false);
}

bool AuthListenerFilter::DisableListenerIfNotAuthed() {
  std::lock_guard lock(mutex_);
  return disabled_ = !authed_seen_;
}

// ---- What a backend sees of the user ----

class KQVManagerProxy::Side final : public wqx::UserSide, public std::enable_shared_from_this<Side> {
 public:
  Side(std::weak_ptr<KQVManagerProxy> manager, std::shared_ptr<AuthListenerFilter> filter,
       std::shared_ptr<KnownTokens> known)
      : manager_(std::move(manager)), filter_(std::move(filter)), known_(std::move(known)) {}

  void Close(bool moves = false) {
    moves_ = moves;
    closed_ = true;
  }
  bool moves() const { return moves_; }
  WQXConnectionStatus status() const { return status_; }
  SignIn sign_in() const {
    if (status_ == WQXConnectionStatus::CsAuthed) return SignIn::kIn;
    return tokens_ == Tokens::kOwed ? SignIn::kHeldUp : SignIn::kTries;
  }

  void OnConnectionStatusChanged(WQXConnectionStatus status) override {
    const bool authed = status == WQXConnectionStatus::CsAuthed;
    if (closed_ || !filter_->Admit(authed)) return;
    status_ = status;
    if (authed) {
      tokens_ = Tokens::kNotAsked;
      std::lock_guard lock(known_->mutex);
      known_->good = !known_->last.accessToken.empty();
    }
    if (authed || status == WQXConnectionStatus::CsUnconnected) Wake();
    Tell([status](WQXAuthListener& listener) { listener.OnConnectionStatusChanged(status); });
  }
  void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) override {
    Pass([&](WQXAuthListener& listener) { listener.OnGetAuthCodeFailed(code, reason); });
  }
  void OnLocalLogin() override {
    Pass([](WQXAuthListener& listener) { listener.OnLocalLogin(); });
  }
  void OnKickout(const std::string& reason) override {
    if (closed_ || !filter_->Admit()) return;
    status_ = WQXConnectionStatus::CsUnconnected;
    if (const auto manager = manager_.lock()) manager->OnKickedOut();
    Tell([&reason](WQXAuthListener& listener) { listener.OnKickout(reason); });
  }
  void OnDeviceStatus(std::int32_t type, std::int32_t device, std::int32_t status,
                      std::int64_t time) override {
    Pass([=](WQXAuthListener& listener) { listener.OnDeviceStatus(type, device, status, time); });
  }
  void OnMainServerCookieRefresh(const std::string& cookie) override {
    Pass([&cookie](WQXAuthListener& listener) { listener.OnMainServerCookieRefresh(cookie); });
  }

  wqx::WQXAuthToken BeginWith(const wqx::WQXAuthToken& kept) override {
    std::lock_guard lock(known_->mutex);
    if (!known_->good && !kept.accessToken.empty()) known_->last = kept;
    tried_ = known_->last.accessToken;
    return known_->last;
  }
  void OnNewTokens(const wqx::WQXAuthToken& tokens) override {
    std::lock_guard lock(known_->mutex);
    known_->last = tokens;
    known_->good = true;
    tried_ = tokens.accessToken;
  }
  void GetTokens(wqx::WQXAuthTokenExpiredReason reason, Reply reply) override {
    std::unique_lock lock(known_->mutex);
    const wqx::WQXAuthToken last = known_->last;
    const bool untried = last.accessToken != tried_;
    lock.unlock();
    // They came for the backend before, when the user had left it.
    if (untried && !closed_) return Answer(shared_from_this(), std::move(reply)).OnSuccess(last);
    auto before = Tokens::kNotAsked;
    if (tokens_.compare_exchange_strong(before, Tokens::kOwed)) Wake();
    RefreshTokens(reason, std::move(reply));
  }
  void RefreshTokens(wqx::WQXAuthTokenExpiredReason reason, Reply reply) override {
    const auto manager = closed_ ? nullptr : manager_.lock();
    const auto ask = manager ? manager->shared_.settings->GetAuthTokenCallback() : nullptr;
    if (!ask) return void(reply.Fail(kErrorKQVManagerNormalFail));
    nolm::base::Guarded("the application's token provider", [&] {
      ask(manager->user_.uid, std::make_shared<Answer>(shared_from_this(), std::move(reply)), reason);
    });
  }
  std::map<std::string, std::string> GetRegHeaders() override {
    const auto manager = manager_.lock();
    return manager ? manager->shared_.modules->GetRegHeaders(manager->user_)
                   : std::map<std::string, std::string>();
  }
  std::shared_ptr<const wqx::SyncReceivers> GetReceivers() override {
    const auto manager = manager_.lock();  // what is here is also heard when the user has just left
    return manager ? manager->receivers_ : nullptr;
  }
  void OnDBError(const WQXError& error) override {
    if (const auto manager = closed_ ? nullptr : manager_.lock())
      manager->shared_.on_db_error(manager->user_.uid, error);
  }

 private:
  /// Whether the application has the next word. Tokens that the service refuses are no reason to wait for it
  /// again: that is one way of not getting in.
  enum class Tokens { kNotAsked, kOwed, kGiven };

  /// The application's answer on its way to the backend.
  struct Answer final : wqx::WQXAuthTokenGotCallback {
    Answer(std::shared_ptr<Side> side, Reply reply) : side(std::move(side)), backend(std::move(reply)) {}
    void OnSuccess(const wqx::WQXAuthToken& token) override {
      if (!token.accessToken.empty()) side->OnNewTokens(token);
      side->OnAnswer();
      backend.OnSuccess(token);
    }
    void OnFailure(std::int32_t code, const std::string& reason) override {
      side->OnAnswer();
      backend.OnFailure(code, reason);
    }

    const std::shared_ptr<Side> side;
    wqx::AuthTokenGotCallback backend;
  };

  // Whoever has tokens that this backend refuses may get in over another one, though the application has no
  // new ones.
  void OnAnswer() {
    std::unique_lock lock(known_->mutex);
    const bool has_some = !known_->last.accessToken.empty();
    lock.unlock();
    auto before = Tokens::kOwed;
    if (has_some && tokens_.compare_exchange_strong(before, Tokens::kGiven)) Wake();
  }
  void Wake() {
    if (const auto manager = manager_.lock()) manager->wanted_();
  }
  template <class Event>
  void Pass(Event event) {
    if (!closed_ && filter_->Admit()) Tell(event);
  }
  template <class Event>
  void Tell(Event event) {
    const auto manager = manager_.lock();
    if (!manager) return;
    manager->listeners_.ForEach([&event](auto*, const auto& listener) {
      nolm::base::Guarded("an auth listener", [&] { event(*listener); });
    });
  }

  const std::weak_ptr<KQVManagerProxy> manager_;
  const std::shared_ptr<AuthListenerFilter> filter_;
  const std::shared_ptr<KnownTokens> known_;
  std::string tried_;  // the access token that this backend has had last; with the lock of the known ones
  std::atomic<bool> closed_ = false, moves_ = false;
  std::atomic<Tokens> tokens_ = Tokens::kNotAsked;  // since the user was in last
  std::atomic<WQXConnectionStatus> status_ = WQXConnectionStatus::CsUnconnected;
};

// ---- For the engine ----

bool KQVManagerProxy::wants_backend() {
  std::lock_guard lock(mutex_);
  return has_place_ && !kicked_out_;
}

SignIn KQVManagerProxy::sign_in() {
  std::lock_guard lock(mutex_);
  if (!Wanted()) return SignIn::kUnwanted;
  return side_ ? side_->sign_in() : SignIn::kTries;
}

KQVManagerProxy::Ended KQVManagerProxy::TakeEnded() {
  std::lock_guard lock(mutex_);
  ended_.leaves = signed_out_ != nullptr;
  return std::exchange(ended_, {});
}

std::shared_ptr<wqx::UserSide> KQVManagerProxy::Open(std::shared_ptr<AuthListenerFilter> filter) {
  std::lock_guard lock(mutex_);
  return side_ = std::make_shared<Side>(weak_from_this(), std::move(filter), known_);
}

void KQVManagerProxy::Bind(const std::shared_ptr<wqx::BackendUser>& carrier) {
  std::unique_lock lock(mutex_);
  // A sign-out has closed the side while the backend made the user, who then needs another one.
  (side_ ? carrier_ : signed_out_) = carrier;
  const bool login = side_ && Wanted();
  lock.unlock();
  if (login) carrier->Login();
}

void KQVManagerProxy::LeaveCarrier() {
  ended_.in_vain |= side_ && side_->status() != WQXConnectionStatus::CsAuthed;
  if (side_) side_->Close();  // a sign-in that follows at once hears nothing of this one's end
  side_ = nullptr;
  known_ = std::make_shared<KnownTokens>();
  if (carrier_) signed_out_ = std::exchange(carrier_, nullptr);
}

std::shared_ptr<wqx::BackendUser> KQVManagerProxy::Unbind(bool moves) {
  std::lock_guard lock(mutex_);
  if (side_) side_->Close(moves);
  side_ = nullptr;
  auto carrier = std::exchange(carrier_, nullptr);
  auto signed_out = std::exchange(signed_out_, nullptr);
  return carrier ? carrier : signed_out;
}

void KQVManagerProxy::Forget() {
  listeners_.Clear();
  receivers_->Clear();
  std::unique_lock lock(mutex_);
  forgotten_ = true;
  login_ = false;
  const Ended unheard = std::exchange(ended_, {});
  lock.unlock();  // sign-outs that came too late fail here
}

// ---- Signing in and out ----

void KQVManagerProxy::Login() {
  std::unique_lock lock(mutex_);
  if (forgotten_) return;
  if (std::exchange(kicked_out_, false)) LeaveCarrier();
  // Somebody who isn't in may lack tokens. The application calls again when it has some, and the backend then
  // has to ask for them.
  if (std::exchange(login_, true) && side_ && side_->status() == WQXConnectionStatus::CsAuthed) return;
  has_place_ = true;
  const auto carrier = carrier_;
  lock.unlock();
  if (carrier) carrier->Login();
  wanted_();
}

void KQVManagerProxy::Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) {
  std::unique_lock lock(mutex_);
  const bool forgotten = forgotten_, was_wanted = std::exchange(login_, false);
  if (was_wanted) {
    has_place_ = kicked_out_ = false;
    LeaveCarrier();
    ended_.logouts.emplace_back(std::move(on_success), std::move(on_failure), kErrorKQVEngineShuttingDown);
  }
  lock.unlock();
  if (was_wanted) return wanted_();
  Refuse(std::move(on_failure), forgotten ? kErrorKQVEngineShuttingDown : kErrorKQVEngineNotLogin);
}
void KQVManagerProxy::Logout(const std::shared_ptr<wqx::WQXLogoutListener>& listener) {
  Logout(wqx::TellSuccess(listener), wqx::TellFailure(listener));
}

void KQVManagerProxy::OnKickedOut() {
  {
    std::lock_guard lock(mutex_);
    ended_.kicked_out = kicked_out_ = true;
    known_ = std::make_shared<KnownTokens>();
  }
  wanted_();
}

// ---- What is asked for ----

std::shared_ptr<wqx::BackendUser> KQVManagerProxy::SignedIn() {
  std::lock_guard lock(mutex_);
  return login_ ? carrier_ : nullptr;
}

void KQVManagerProxy::Send(std::string_view path, nolm::idl::WriteFunction write,
                           nolm::idl::AnswerFunction on_answer,
                           std::function<void(const ErrorResult&)> on_failure) {
  std::unique_lock lock(mutex_);
  const auto carrier = login_ ? carrier_ : nullptr;
  const auto side = side_;
  lock.unlock();
  if (!carrier) return;
  // To the backend, a user who moves on to another one is like one who signs out.
  carrier->Send(path, write, std::move(on_answer),
                [side, on_failure = std::move(on_failure)](const ErrorResult& error) {
                  if (!side->moves() || (!error.local && error.status >= 0)) return on_failure(error);
                  const auto lost = MakeTanvelError(tanvel_client::TanvelErrorEnum::kRequestFailNetworkError);
                  on_failure(ErrorResult(lost.status, lost.code, lost.message));
                });
}

// A backend ends a sign-in behind the caller's back: whoever asks after a sign-out must not hear of the old
// one.
WQXConnectionStatus KQVManagerProxy::GetConnectionStatus() {
  std::lock_guard lock(mutex_);
  return login_ && side_ ? side_->status() : WQXConnectionStatus::CsUnconnected;
}
bool KQVManagerProxy::IsNetworkAvailable() {
  return GetConnectionStatus() != WQXConnectionStatus::CsUnconnected;
}
std::int32_t KQVManagerProxy::GetNetType() { return SignedIn() ? 1 : 0; }
bool KQVManagerProxy::IsLocalLogin() {
  const auto carrier = SignedIn();
  return carrier && carrier->IsLocalLogin();
}

bool KQVManagerProxy::AddListener(const std::shared_ptr<WQXAuthListener>& listener) {
  if (listener) listeners_.Add(listener.get(), listener);
  return listener != nullptr;
}
bool KQVManagerProxy::RemoveListener(const std::shared_ptr<WQXAuthListener>& listener) {
  return listeners_.Remove(listener.get());
}

// ---- What no backend does ----

void KQVManagerProxy::Kickout(std::int32_t, const std::string&, wqx::SuccessFunction,
                              wqx::FailureFunction on_failure) {
  Refuse(std::move(on_failure), kErrorKQVManagerNormalFail);
}
void KQVManagerProxy::Kickout(std::int32_t device, const std::string& message,
                              const std::shared_ptr<wqx::WQXKickoutListener>& listener) {
  Kickout(device, message, wqx::TellSuccess(listener), wqx::TellFailure(listener));
}

std::shared_ptr<wqx::WQXRpcService> KQVManagerProxy::GetRpcService() {
  struct Service final : wqx::WQXRpcService {
    void Request(const std::string&, const std::string&, const wqx::WQXRpcRequestHeader&,
                 const std::shared_ptr<wqx::WQXRpcRequestListener>& listener) override {
      Refuse(wqx::TellFailure(listener), kErrorKQVManagerNormalFail);
    }
    void Request(const std::string&, const std::string&, const wqx::WQXRpcRequestHeader&,
                 std::function<void(const std::map<std::string, std::string>&, const std::string&)>,
                 wqx::FailureFunction on_failure) override {
      Refuse(std::move(on_failure), kErrorKQVManagerNormalFail);
    }
    void Subscribe(const std::string&, const std::shared_ptr<wqx::WQXPushListener>&) override {}
  };
  return std::make_shared<Service>();
}

std::shared_ptr<wqx::WQXUtService> KQVManagerProxy::GetUtService() {
  struct Service final : wqx::WQXUtService {
    bool AddListener(const std::shared_ptr<wqx::WQXUtListener>&) override { return false; }
    bool RemoveListener(const std::shared_ptr<wqx::WQXUtListener>&) override { return false; }
    void RemoveAllListeners() override {}
  };
  return std::make_shared<Service>();
}

}  // namespace tessmar::kqv
