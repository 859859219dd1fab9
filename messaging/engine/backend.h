// What an engine runs on. Modules, listeners, settings and users belong to the engine and outlast it.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "messaging/auth/wqx_auth_service.h"
#include "messaging/engine/settings.h"
#include "messaging/sync/sync_receivers.h"
#include "nolm/base/error_result.h"
#include "nolm/base/outcome.h"
#include "nolm/idl/model.h"

namespace tessmar::wqx {

/// An application's answer to a request for tokens.
class AuthTokenGotCallback final : public WQXAuthTokenGotCallback {
 public:
  using Reply = nolm::base::Outcome<WQXError, WQXAuthToken>;
  explicit AuthTokenGotCallback(Reply reply) : reply_(std::move(reply)) {}
  void OnSuccess(const WQXAuthToken& token) override { reply_.Succeed(token); }
  void OnFailure(std::int32_t code, const std::string& reason) override {
    reply_.Fail({.code = code, .reason = reason});
  }

 private:
  const Reply reply_;
};

/// The engine's side of a user, one for each backend that the user is on. From any thread. It is closed when
/// the user moves on: then events end here, and tokens are refused.
class UserSide : public WQXAuthListener {
 public:
  using Reply = AuthTokenGotCallback::Reply;

  /// The user can't get in without them.
  virtual void GetTokens(WQXAuthTokenExpiredReason reason, Reply reply) = 0;
  /// For a user who has some that still serve.
  virtual void RefreshTokens(WQXAuthTokenExpiredReason reason, Reply reply) {
    GetTokens(reason, std::move(reply));
  }
  /// The tokens to begin a sign-in with, or none: `kept` are those that the backend has from an earlier one,
  /// and the user may bring better ones along from another backend.
  virtual WQXAuthToken BeginWith(const WQXAuthToken& kept) { return kept; }
  /// The backend goes on with these, which the service has given it.
  virtual void OnNewTokens(const WQXAuthToken& /*tokens*/) {}
  virtual std::map<std::string, std::string> GetRegHeaders() = 0;  // of all modules
  /// Also when it is closed: what the backend has acknowledged is still heard. Nothing when the user is gone,
  /// so a backend whose pushes come again until they are received asks anew for each.
  virtual std::shared_ptr<const SyncReceivers> GetReceivers() = 0;
  virtual void OnDBError(const WQXError& error) = 0;
};

using Done = nolm::base::Outcome<WQXError>;

/// A user on a backend, for one sign-in: what follows its end does nothing. From any thread; the engine calls
/// `Logout` and `End` on its own, which may wait for nobody. Outcomes come from any.
class BackendUser {
 public:
  virtual ~BackendUser() = default;
  virtual void Login() = 0;  // what comes of it are statuses; another call only asks for missing tokens
  virtual void Logout(Done done) = 0;  // forgets the tokens; an end follows
  /// Leaves the backend and keeps the tokens. When it is done, every call has had its outcome, and the user's
  /// side is told nothing more.
  virtual void End(Done done) = 0;
  virtual bool IsLocalLogin() = 0;
  /// `write` runs inside the call, the other two never. Exactly one of them is called once, or both are
  /// dropped, when the backend can't carry the request. An answer that doesn't read is a failure.
  virtual void Send(std::string_view path, nolm::idl::WriteFunction write,
                    nolm::idl::AnswerFunction on_answer,
                    std::function<void(const nolm::base::ErrorResult& error)> on_failure) = 0;
};

/// The engine calls all but `GetServerTimeClock` from one thread, which may wait for nobody. Outcomes come
/// from any thread, perhaps inside the call.
class Backend {
 public:
  virtual ~Backend() = default;
  virtual void Use(const Settings& settings) = 0;  // before the start, and after every change
  virtual void Start(Done done) = 0;
  virtual void MakeUser(const WQXUserId& id, std::shared_ptr<UserSide> side,
                        nolm::base::Outcome<WQXError, std::shared_ptr<BackendUser>> made) = 0;
  virtual void SetForeground(bool) {}
  virtual std::int64_t GetServerTimeClock() { return -1; }  // milliseconds
  /// With its users. When it is done, no thread of the backend runs code of others any more.
  virtual void End(Done done) = 0;
};

}  // namespace tessmar::wqx
