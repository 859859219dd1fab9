#include "roomsdk/kqv/room_backend.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "nolm/idl/model.h"
#include "roomsdk/cachedb/localstore.h"
#include "roomsdk/kqv/kqv_errors.h"
#include "roomsdk/transport/linkproto.pb.h"
#include "roomsdk/transport/ssl_helper.h"

namespace tessmar::kqv {

using nolm::base::ErrorResult;
using tanvel_client::TanvelLinkState;
using wqx::WQXConnectionStatus;
using wqx::WQXError;

namespace {

constexpr char kDeviceType[] = "ios";  // the only one that the room service knows

// ---- Tokens that outlast the process ----

// All values are texts.
struct CachedTokens {
  std::string envType, appId, deviceType, uid, date, authToken, refreshToken;
};

std::string CacheKey(const std::string& uid) { return "cache.auth_token_info_" + uid; }

std::int64_t Now() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

// What the tokens of a user are good for.
CachedTokens Stamp(const wqx::Settings& settings, const std::string& uid) {
  return {.envType = nolm::base::Concat(settings.env_type),
          .appId = settings.app_id,
          .deviceType = kDeviceType,
          .uid = uid,
          .date = {},
          .authToken = {},
          .refreshToken = {}};
}

void WriteTokens(CachedTokens tokens) {
  const auto store = cachedb::LocalStore::GetInstance();
  if (!store) return;
  tokens.date = std::to_string(Now());
  std::string text;
  nolm::idl::ToJsonString(tokens, &text);
  store->Set(CacheKey(tokens.uid), text + "\n");
}

// None without any. Tokens that are too old, or were made for another app or environment, are deleted.
wqx::WQXAuthToken ReadTokens(const wqx::Settings& settings, const std::string& uid) {
  constexpr std::int64_t kDay = 86'400'000;
  const auto store = cachedb::LocalStore::GetInstance();
  std::string text;
  if (!store || !store->Get(CacheKey(uid), &text)) return {};
  const CachedTokens wanted = Stamp(settings, uid);
  CachedTokens tokens;
  std::int64_t date = 0;
  if (nolm::idl::FromJsonString(text, &tokens) && nolm::base::ParseInt(tokens.date, &date) && date > 0 &&
      date <= Now() && Now() - date <= kDay && tokens.appId == wanted.appId &&
      tokens.envType == wanted.envType && tokens.deviceType == wanted.deviceType)
    return {tokens.authToken, tokens.refreshToken};
  store->Delete(CacheKey(uid));
  return {};
}

ErrorResult LocalError(std::int32_t status, const char* code, const char* reason) {
  ErrorResult error(status, code, reason);
  error.local = true;
  return error;
}

// The link has acknowledged the push already.
struct NoAck final : wqx::WQXSyncPlusAck {
  void OnSuccess() override {}
  void OnFailed(const std::string&) override {}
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

class RoomBackend::SharedSettings {
 public:
  wqx::Settings Get() const {
    std::lock_guard lock(mutex_);
    return values_;
  }
  void Set(const wqx::Settings& values) {
    std::lock_guard lock(mutex_);
    values_ = values;
  }
  /// The server after this one, in turn; the first one after a server that isn't listed any more.
  std::string ServerAfter(const std::string& server) const {
    std::lock_guard lock(mutex_);
    const auto& servers = values_.servers;
    if (servers.empty()) return {};
    const auto found = std::find(servers.begin(), servers.end(), server);
    return found == servers.end() || found + 1 == servers.end() ? servers.front() : found[1];
  }

 private:
  mutable std::mutex mutex_;
  wqx::Settings values_;
};

// ---- A user ----

/// Events, answers and pushes run on the link's callback thread.
class RoomUser final : public wqx::BackendUser, public std::enable_shared_from_this<RoomUser> {
 public:
  RoomUser(wqx::WQXUserId id, std::shared_ptr<wqx::UserSide> side,
           std::shared_ptr<RoomBackend::SharedSettings> settings,
           std::shared_ptr<nolm::base::TaskLoop> ending, const tanvel_client::TanvelLinkParam& times)
      : id_(std::move(id)),
        side_(std::move(side)),
        settings_(std::move(settings)),
        ending_(std::move(ending)),
        link_(times) {}

  /// False when the system refuses the link's threads.
  bool Start();

  void Login() override;
  void Logout(wqx::Done done) override;
  void End(wqx::Done done) override;
  bool IsLocalLogin() override { return link_.IsLinkReady(); }
  void Send(std::string_view path, nolm::idl::WriteFunction write, nolm::idl::AnswerFunction on_answer,
            std::function<void(const ErrorResult&)> on_failure) override;

 private:
  struct Call {
    nolm::idl::AnswerFunction on_answer;
    std::function<void(const ErrorResult&)> on_failure;
  };
  // The requests on their way, by the link's ids. The link answers them also when the user has gone.
  struct Calls {
    std::optional<Call> Take(std::uint64_t id) {
      std::lock_guard lock(mutex);
      auto call = pending.extract(id);
      return call ? std::optional(std::move(call.mapped())) : std::nullopt;
    }
    std::mutex mutex;
    std::map<std::uint64_t, Call> pending;
  };

  static void OnResponse(Calls& calls, const tanvel_client::TanvelError& error,
                         const tanvel_client::TanvelResponse& response);
  static void OnPush(const wqx::SyncReceivers& receivers, const std::string& push);
  void OnState(TanvelLinkState state);
  void OnKickout(const std::string& message);
  void GetToken(tanvel_client::TanvelLink::TokenSuccess on_success,
                tanvel_client::TanvelLink::TokenFailure on_failure);
  void KeepTokens(CachedTokens stamp, const wqx::WQXAuthToken& token);
  void ForgetTokens();

  const wqx::WQXUserId id_;
  const std::shared_ptr<wqx::UserSide> side_;
  const std::shared_ptr<RoomBackend::SharedSettings> settings_;
  const std::shared_ptr<nolm::base::TaskLoop> ending_;
  const std::shared_ptr<Calls> calls_ = std::make_shared<Calls>();
  std::atomic<bool> local_login_due_ = false;  // the side hasn't heard of this sign-in's success yet
  bool lacks_tokens_ = false;                  // the link can't go on without; on its callback thread
  std::mutex tokens_mutex_;
  bool logs_in_ = false;
  bool over_ = false;  // signed out, kicked out or gone
  tanvel_client::TanvelLink link_;
};

bool RoomUser::Start() {
  const std::weak_ptr<RoomUser> weak = weak_from_this();
  link_.SetGetAuthTokenCallback([weak](auto on_success, auto on_failure) {
    const auto self = weak.lock();
    if (!self) return on_failure();
    self->GetToken(std::move(on_success), std::move(on_failure));
  });
  link_.SetTanvelLinkStateCallback([weak](TanvelLinkState state) {
    if (const auto self = weak.lock()) self->OnState(state);
  });
  link_.SetKickoutHandler([weak](const std::string& message) {
    if (const auto self = weak.lock()) self->OnKickout(message);
  });
  // The link has acknowledged what it hands over, so that is heard also when the user has just left.
  link_.SetPushHandler([receivers = side_->GetReceivers()](const tanvel_client::TanvelPush& push) {
    if (receivers) OnPush(*receivers, push.body);
  });
  link_.SetResponseHandler([calls = calls_](const tanvel_client::TanvelError& error,
                                            const tanvel_client::TanvelResponse& response) {
    OnResponse(*calls, error, response);
  });
  return link_.Start();
}

// ---- Signing in and out ----

void RoomUser::Login() {
  const wqx::Settings settings = settings_->Get();
  bool again;  // the link goes on trying by itself, and only asks for tokens if it has none
  {
    std::lock_guard lock(tokens_mutex_);
    if (over_) return;
    again = std::exchange(logs_in_, true);
  }
  if (!again) {
    local_login_due_ = true;
    const wqx::WQXAuthToken kept = ReadTokens(settings, id_.uid);
    const wqx::WQXAuthToken token = side_->BeginWith(kept);
    link_.UpdateAuthToken(token.accessToken, token.refreshToken);
    if (token.accessToken != kept.accessToken) KeepTokens(Stamp(settings, id_.uid), token);
  }
  link_.Login({.ca_list = ssl_helper::GetDefaultCAList(),
               .next_server =
                   [settings = settings_, server = std::string()]() mutable {
                     server = settings->ServerAfter(server);
                     auto [host, port] = SplitAddress(server);
                     zunaloop::Log(zunaloop::kInfo, "[kqv]Corvanta Server host : ", host, ". port : ", port);
                     return std::pair(std::move(host), port);
                   },
               .app_id = settings.app_id,
               .user_agent = GenUA(settings),
               .user_id = id_.uid,
               .device_id = settings.device_id,
               .device_type = kDeviceType});
}

void RoomUser::Logout(wqx::Done done) {
  ForgetTokens();
  link_.Logout();
  done.Succeed();
}

void RoomUser::End(wqx::Done done) {
  {
    std::lock_guard lock(tokens_mutex_);
    over_ = true;  // by the time of a late answer the user may have signed out elsewhere
  }
  link_.Logout();  // at once, and requests on their way hear of that, not of a time-out
  ending_->Post([self = shared_from_this(), done] {
    self->link_.Stop();
    done.Succeed();
  });
}

void RoomUser::OnState(TanvelLinkState state) {
  lacks_tokens_ = state == TanvelLinkState::kGettingToken;
  if (state < TanvelLinkState::kDisconnected) return;  // it is still getting its tokens
  const auto status = WQXConnectionStatus(int(state) - int(TanvelLinkState::kDisconnected));
  side_->OnConnectionStatusChanged(status);
  if (status == WQXConnectionStatus::CsAuthed && local_login_due_.exchange(false)) side_->OnLocalLogin();
}

void RoomUser::OnKickout(const std::string& message) {
  ForgetTokens();
  side_->OnKickout(message);
}

// ---- Tokens ----

void RoomUser::GetToken(tanvel_client::TanvelLink::TokenSuccess on_success,
                        tanvel_client::TanvelLink::TokenFailure on_failure) {
  constexpr wqx::WQXAuthTokenExpiredReason kNeeded = 1;
  const auto got = [weak = weak_from_this(), stamp = Stamp(settings_->Get(), id_.uid),
                    on_success = std::move(on_success)](const wqx::WQXAuthToken& token) {
    if (const auto self = weak.lock()) self->KeepTokens(stamp, token);
    on_success(token.accessToken, token.refreshToken);
  };
  const auto ask = lacks_tokens_ ? &wqx::UserSide::GetTokens : &wqx::UserSide::RefreshTokens;
  (*side_.*ask)(kNeeded, {got, [on_failure = std::move(on_failure)](const WQXError&) { on_failure(); }, {}});
}

// The lock keeps a late answer from bringing back what a sign-out has deleted.
void RoomUser::KeepTokens(CachedTokens stamp, const wqx::WQXAuthToken& token) {
  stamp.authToken = token.accessToken;
  stamp.refreshToken = token.refreshToken;
  std::lock_guard lock(tokens_mutex_);
  if (!over_ && !token.accessToken.empty()) WriteTokens(std::move(stamp));
}

void RoomUser::ForgetTokens() {
  link_.UpdateAuthToken({}, {});
  std::lock_guard lock(tokens_mutex_);
  over_ = true;
  RoomBackend::ForgetTokens(settings_->Get(), id_);
}

// ---- Requests and pushes ----

void RoomUser::Send(std::string_view path, nolm::idl::WriteFunction write,
                    nolm::idl::AnswerFunction on_answer, std::function<void(const ErrorResult&)> on_failure) {
  tanvel_client::TanvelRequest request{
      .request_id = link_.MakeRequestID(), .url = nolm::base::Concat("/r/", path), .body = {}, .retry = true};
  nolm::idl::WriteJson(&request.body, write);
  {
    std::lock_guard lock(calls_->mutex);
    calls_->pending.emplace(request.request_id, Call{std::move(on_answer), std::move(on_failure)});
  }
  if (!link_.Request(request)) calls_->Take(request.request_id);
}

void RoomUser::OnResponse(Calls& calls, const tanvel_client::TanvelError& error,
                          const tanvel_client::TanvelResponse& response) {
  const auto call = calls.Take(response.request_id);
  if (!call) return;
  if (error.status != 200) {
    ErrorResult failure(error.status, error.code, error.message);
    failure.local = error.local;
    call->on_failure(failure);
  } else if (!nolm::idl::ReadJson(response.body, call->on_answer)) {
    call->on_failure(LocalError(-1001, "ClientError.JsonDecodeError", "Json Decode Error"));
  }
}

// The room module's handler stands under several types and sorts the messages out itself: each push goes to
// one handler, the last that was registered.
void RoomUser::OnPush(const wqx::SyncReceivers& receivers, const std::string& push) {
  linkproto::PushMessageList list;
  if (!list.ParseFromString(push)) return;
  const auto handlers = receivers.DataHandlers();
  if (handlers.empty()) return;
  std::vector<wqx::WQXSyncData> items;
  for (auto& message : *list.mutable_messages()) {
    wqx::WQXSyncData& item = items.emplace_back();
    item.objectType = item.bizType = -1;
    item.data = std::move(*message.mutable_body());
  }
  handlers.back()->OnReceived(items, {.minCreateTime = -1}, std::make_shared<NoAck>());
}

// ---- The backend ----

RoomBackend::RoomBackend(const tanvel_client::TanvelLinkParam& link_times)
    : link_times_(link_times), settings_(std::make_shared<SharedSettings>()) {}

void RoomBackend::Use(const wqx::Settings& settings) { settings_->Set(settings); }

void RoomBackend::Start(wqx::Done done) { done.Succeed(); }

void RoomBackend::MakeUser(const wqx::WQXUserId& id, std::shared_ptr<wqx::UserSide> side,
                           nolm::base::Outcome<WQXError, std::shared_ptr<wqx::BackendUser>> made) {
  const auto user = std::make_shared<RoomUser>(id, std::move(side), settings_, ending_.loop(), link_times_);
  if (!user->Start()) return void(made.Fail(kErrorKQVManagerNormalFail));
  std::erase_if(users_, [](const auto& other) { return other.expired(); });
  users_.push_back(user);
  made.Succeed(user);
}

void RoomBackend::End(wqx::Done done) {
  for (const auto& weak : std::exchange(users_, {}))
    if (const auto user = weak.lock()) user->End({nullptr, nullptr, {}});
  ending_->Post([done] { done.Succeed(); });  // behind the end of every link
}

void RoomBackend::ForgetTokens(const wqx::Settings&, const wqx::WQXUserId& user) {
  if (const auto store = cachedb::LocalStore::GetInstance()) store->Delete(CacheKey(user.uid));
}

}  // namespace tessmar::kqv
