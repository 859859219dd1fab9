#include "roomsdk/kqv/kqv_manager_impl.h"

#include <chrono>
#include <optional>

#include "messaging/loop/log_message.h"
#include "nolm/base/outcome.h"
#include "nolm/idl/model.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/transport/ssl_helper.h"

namespace tessmar::kqv {

using tanvel_client::TanvelLinkState;
using wqx::WQXConnectionStatus;

namespace {

constexpr char kDeviceType[] = "ios";  // the only one that the room service knows

// A user's tokens as they outlast the process. All values are texts.
struct CachedTokens {
  std::string envType, appId, deviceType, uid, date, authToken, refreshToken;
};

std::string CacheKey(const std::string& uid) { return "cache.auth_token_info_" + uid; }

std::int64_t Now() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

// What the tokens of a user are good for.
CachedTokens Stamp(const Settings& settings, const std::string& uid) {
  return {.envType = nolm::base::Concat(settings.env_type),
          .appId = settings.app_id,
          .deviceType = kDeviceType,
          .uid = uid};
}

void WriteTokens(CachedTokens tokens) {
  const auto store = cachedb::LocalStore::GetInstance();
  if (!store) return;
  tokens.date = std::to_string(Now());
  std::string text;
  nolm::idl::ToJsonString(tokens, &text);
  store->Set(CacheKey(tokens.uid), text + "\n");
}

// Tokens that are too old, or were made for another app or environment, are deleted.
std::optional<wqx::WQXAuthToken> ReadTokens(const Settings& settings, const std::string& uid) {
  constexpr std::int64_t kDay = 86'400'000;
  const auto store = cachedb::LocalStore::GetInstance();
  std::string text;
  if (!store || !store->Get(CacheKey(uid), &text)) return std::nullopt;
  const CachedTokens wanted = Stamp(settings, uid);
  CachedTokens tokens;
  std::int64_t date = 0;
  if (nolm::idl::FromJsonString(text, &tokens) && nolm::base::ParseInt(tokens.date, &date) && date > 0 &&
      date <= Now() && Now() - date <= kDay && tokens.appId == wanted.appId &&
      tokens.envType == wanted.envType && tokens.deviceType == wanted.deviceType)
    return wqx::WQXAuthToken{tokens.authToken, tokens.refreshToken};
  store->Delete(CacheKey(uid));
  return std::nullopt;
}

class AuthTokenGotCallback final : public wqx::WQXAuthTokenGotCallback {
 public:
  using Answer = nolm::base::Outcome<wqx::WQXError, wqx::WQXAuthToken>;
  explicit AuthTokenGotCallback(Answer answer) : answer_(std::move(answer)) {}
  void OnSuccess(const wqx::WQXAuthToken& token) override { answer_.Succeed(token); }
  void OnFailure(std::int32_t code, const std::string& reason) override {
    answer_.Fail({.code = code, .reason = reason});
  }

 private:
  const Answer answer_;
};

}  // namespace

std::pair<std::string, std::uint16_t> SplitAddress(std::string_view address) {
  if (const auto scheme = address.find("//"); scheme != address.npos) address.remove_prefix(scheme + 2);
  std::string_view port;
  const auto colon = address.rfind(':');
  if (colon != address.npos && address.find(']', colon) == address.npos) {
    port = address.substr(colon + 1);
    address = address.substr(0, colon);
  }
  if (address.starts_with('[') && address.ends_with(']')) address = address.substr(1, address.size() - 2);
  const auto number = nolm::base::ToInt(port);
  return {std::string(address), number > 0 && number <= 65535 ? number : 443};
}

void DeleteCachedTokens(const std::string& uid) {
  if (const auto store = cachedb::LocalStore::GetInstance()) store->Delete(CacheKey(uid));
}

std::shared_ptr<KQVRequestContext> KQVManagerImpl::Calls::Take(std::uint64_t id,
                                                               std::shared_ptr<KQVRequest>* request) {
  std::lock_guard lock(mutex);
  const auto call = pending.extract(id);
  if (!call) return nullptr;
  *request = call.mapped().first;
  return call.mapped().second;
}

KQVManagerImpl::KQVManagerImpl(wqx::WQXUserId user, std::shared_ptr<KQVSettingServiceImpl> settings,
                               std::shared_ptr<KQVThreadService> threads,
                               const tanvel_client::TanvelLinkParam& times)
    : user_(std::move(user)), settings_(std::move(settings)), threads_(std::move(threads)), link_(times) {
  zunaloop::Log(zunaloop::kInfo, "[kqv]KQVManagerImpl created, uid=", user_.uid);
}

KQVManagerImpl::~KQVManagerImpl() { UninitServices(); }

void KQVManagerImpl::InitServices() {
  // The link's callbacks run application code, and they may come while the manager goes.
  const std::weak_ptr<KQVManagerImpl> weak = weak_from_this();
  link_.SetGetAuthTokenCallback([weak](auto on_success, auto on_failure) {
    nolm::base::on_sdk_thread = true;
    const auto self = weak.lock();
    if (!self) return on_failure();
    self->GetToken(std::move(on_success), std::move(on_failure));
  });
  link_.SetTanvelLinkStateCallback([weak](TanvelLinkState state) {
    if (const auto self = weak.lock()) self->OnLinkState(state);
  });
  link_.SetKickoutHandler([weak](const std::string& message) {
    if (const auto self = weak.lock()) self->OnKickout(message);
  });
  link_.SetPushHandler([sync = sync_](const tanvel_client::TanvelPush& push) {
    nolm::base::on_sdk_thread = true;
    sync->ProcessPushData(push.body);
  });
  link_.SetResponseHandler(
      [calls = calls_](const tanvel_client::TanvelError& error, tanvel_client::TanvelResponse reply) {
        nolm::base::on_sdk_thread = true;
        std::shared_ptr<KQVRequest> request;
        const auto context = calls->Take(reply.request_id, &request);
        if (!context) return;
        const auto response = std::make_shared<KQVResponse>();
        response->body = std::move(reply.body);
        response->error = {error.status, error.code, error.message};
        response->error.local = error.local;
        if (error.status == 200)
          context->OnSuccess(request, response);
        else
          context->OnFailure(request, response);
      });
  link_.Start();
}

void KQVManagerImpl::UninitServices() {
  link_.Logout();  // requests on their way hear of that, not of a time-out
  link_.Stop();
  status_ = WQXConnectionStatus::CsUnconnected;
}

void KQVManagerImpl::AsyncRequest(const std::shared_ptr<KQVRequest>& request,
                                  const std::shared_ptr<KQVRequestContext>& context) {
  const std::uint64_t id = link_.MakeRequestID();
  {
    std::lock_guard lock(calls_->mutex);
    calls_->pending.emplace(id, std::pair(request, context));
  }
  if (link_.Request({.request_id = id,
                     .url = request->url,
                     .body = request->body,
                     .retry = request->retry_on_reconnect}))
    return;
  std::shared_ptr<KQVRequest> unsent;
  if (calls_->Take(id, &unsent) && context) context->OnShutdownFailure();
}

// ---- Login ----

void KQVManagerImpl::OnBusinessThread(std::function<void(KQVManagerImpl&)> task) {
  threads_->RunTask(KQVThreadService::kBusiness, [weak = weak_from_this(), task = std::move(task)] {
    if (const auto self = weak.lock()) task(*self);
  });
}

void KQVManagerImpl::Login() {
  OnBusinessThread([](KQVManagerImpl& self) {
    if (std::exchange(self.login_requested_, true)) return;
    self.local_login_due_ = true;
    self.keeps_tokens_ = true;
    self.LoginLink();
  });
}

void KQVManagerImpl::LoginLink() {
  const Settings settings = settings_->Get();
  const auto [host, port] = SplitAddress(settings.longlink_server_address);
  zunaloop::Log(zunaloop::kInfo, "[kqv]Corvanta Server host : ", nolm::base::Printable(host),
                ". port : ", port);
  if (!std::exchange(read_cached_tokens_, true)) {
    if (const auto tokens = ReadTokens(settings, user_.uid))
      link_.UpdateAuthToken(tokens->accessToken, tokens->refreshToken);
  }
  link_.Login({.ca_list = ssl_helper::GetDefaultCAList(),
               .host = host,
               .port = port,
               .app_id = settings.app_id,
               .user_agent = GenUA(settings),
               .user_id = user_.uid,
               .device_id = settings.device_id,
               .device_type = kDeviceType});
}

void KQVManagerImpl::Logout(wqx::SuccessFunction on_success, wqx::FailureFunction on_failure) {
  const nolm::base::Outcome<wqx::WQXError> outcome(std::move(on_success), std::move(on_failure),
                                                   kErrorKQVEngineShuttingDown);
  OnBusinessThread([outcome](KQVManagerImpl& self) {
    const bool was_requested = std::exchange(self.login_requested_, false);
    self.local_login_due_ = false;
    if (was_requested) {
      self.ForgetTokens();
      self.link_.Logout();
    }
    self.threads_->RunTask(KQVThreadService::kCallback, [outcome, was_requested] {
      if (was_requested)
        outcome.Succeed();
      else
        outcome.Fail(kErrorKQVEngineNotLogin);
    });
  });
}

void KQVManagerImpl::Kickout(std::int32_t, const std::string&, wqx::SuccessFunction,
                             wqx::FailureFunction on_failure) {
  if (on_failure) on_failure(kErrorKQVManagerNormalFail);  // the room service has no such call
}

void KQVManagerImpl::ForgetTokens() {
  keeps_tokens_ = false;
  link_.UpdateAuthToken({}, {});
  DeleteCachedTokens(user_.uid);
}

void KQVManagerImpl::GetToken(tanvel_client::TanvelLink::TokenSuccess on_success,
                              tanvel_client::TanvelLink::TokenFailure on_failure) {
  constexpr wqx::WQXAuthTokenExpiredReason kNeeded = 1;
  const Settings settings = settings_->Get();
  if (!settings.auth_token) return on_failure();
  const CachedTokens tokens = Stamp(settings, user_.uid);
  const AuthTokenGotCallback::Answer answer(
      [weak = weak_from_this(), tokens, on_success = std::move(on_success)](const wqx::WQXAuthToken& token) {
        if (const auto self = weak.lock()) {
          CachedTokens got = tokens;
          got.authToken = token.accessToken;
          got.refreshToken = token.refreshToken;
          self->OnBusinessThread([got](KQVManagerImpl& self) {
            if (self.keeps_tokens_ && !got.authToken.empty()) WriteTokens(got);
          });
        }
        on_success(token.accessToken, token.refreshToken);
      },
      [on_failure = std::move(on_failure)](const wqx::WQXError&) { on_failure(); }, {});
  settings.auth_token(user_.uid, std::make_shared<AuthTokenGotCallback>(answer), kNeeded);
}

// ---- Events ----

void KQVManagerImpl::OnLinkState(TanvelLinkState state) {
  // Connecting to registered are the statuses 1 to 4. While it gets its tokens, the link isn't connected.
  const bool told = state >= TanvelLinkState::kDisconnected;
  const auto status = told ? WQXConnectionStatus(int(state) - int(TanvelLinkState::kDisconnected))
                           : WQXConnectionStatus::CsUnconnected;
  status_ = status;
  if (!told) return;
  OnBusinessThread([status](KQVManagerImpl& self) {
    const bool local_login =
        status == WQXConnectionStatus::CsAuthed && std::exchange(self.local_login_due_, false);
    self.listeners_->ForEach([&](auto*, const auto& listener) {
      listener->OnConnectionStatusChanged(status);
      if (local_login) listener->OnLocalLogin();
    });
  });
}

void KQVManagerImpl::OnKickout(const std::string& message) {
  OnBusinessThread([message](KQVManagerImpl& self) {
    self.ForgetTokens();
    self.listeners_->ForEach([&](auto*, const auto& listener) { listener->OnKickout(message); });
  });
}

}  // namespace tessmar::kqv
