#include "api/RoomEngine/TEQORoomEngine.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "api/RoomChannel/room_channel.h"
#include "api/RoomScene/room_scene.h"
#include "api/Utilities/TEQOEnvironments.h"
#include "api/Utilities/TEQOLog.h"
#include "api/Utilities/module_call.h"
#include "nolm/base/file.h"
#include "nolm/base/thread.h"
#include "nolm/ryx/network_service.h"
#include "platform/network.h"
#include "platform/notification_center.h"
#include "platform/queue.h"
#include "platform/system.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "roomsdk/monitorhub/monitor_hub.h"
#include "roomsdk/network/chat.h"
#include "roomsdk/network/doc.h"
#include "roomsdk/network/live.h"
#include "roomsdk/network/room.h"
#include "roomsdk/network/rtc.h"
#include "roomsdk/network/sceneclass.h"
#include "roomsdk/network/scenelive.h"
#include "roomsdk/network/wb.h"

using namespace tessmar;
using halvern::CallModule;
using halvern::ErrorText;
using halvern::Later;
using halvern::Run;
using kqv::KQVEngine;
using platform::Reachability;
using wqx::WQXConnectionStatus;
using wqx::WQXError;

constexpr std::int32_t kConnStateChange = 801;  // of telemetry's event table

// ---- The reply to a request for tokens ----

struct [[gnu::visibility("hidden")]] TEQORoomEngineTokenReply::State {
  explicit State(Answer answer) : answer(std::move(answer)) {}
  ~State() { Give(nullptr, true); }
  void Give(const TEQORoomEngineAuthToken* token, bool supported) {
    if (!answered.exchange(true)) answer(token, supported);
  }
  const Answer answer;
  std::atomic<bool> answered = false;
};

TEQORoomEngineTokenReply::TEQORoomEngineTokenReply(Answer answer)
    : state_(std::make_shared<State>(std::move(answer))) {}
void TEQORoomEngineTokenReply::operator()(const TEQORoomEngineAuthToken& token) const {
  state_->Give(&token, true);
}
void TEQORoomEngineTokenReply::unsupported() const { state_->Give(nullptr, false); }

void TEQORoomEngineDelegate::onLog(const std::string& line) { platform::SystemLog(line); }

// ---- The engine ----

// What the layers below talk to. They may hold it longer than the engine runs.
class [[gnu::visibility("hidden")]] TEQORoomEngine::Impl final
    : public kqv::KQVAuthTokenCallback,
      public kqv::KQVLogHandler,
      public TEQOLoggerManagerDelegate,
      public std::enable_shared_from_this<TEQORoomEngine::Impl> {
 public:
  std::shared_ptr<TEQORoomEngineDelegate> delegate() const { return host_.Get(); }
  void set_delegate(std::weak_ptr<TEQORoomEngineDelegate> delegate) { host_.Set(std::move(delegate)); }
  std::string userID() const {
    const std::lock_guard lock(mutex_);
    return userID_;
  }
  TEQORoomEngineConfig config() const {
    const std::lock_guard lock(mutex_);
    return config_;
  }

  bool IsStarted() const {
    const auto engine = KQVEngine::GetKQVEngine();
    return engine && engine->IsStarted();
  }
  /// Whether it is started, and nobody has begun to release it.
  bool Stays() const {
    const auto engine = KQVEngine::GetKQVEngine();
    const std::lock_guard lock(mutex_);
    return engine && engine->IsStarted() && (ending_.owner_before(engine) || engine.owner_before(ending_));
  }
  void Start(const TEQORoomEngineConfig& config);
  void Login(const std::string& userID);
  static bool IsLogined(const std::string& userID);
  void Logout(OnSuccess onSuccess, OnFailure onFailure);
  std::shared_ptr<TEQORoomChannelProtocol> MakeChannel(
      const std::string& roomID, std::optional<std::string> bizType, const std::string& bizID);
  /// The user's scene of a kind, the same one as long as it is the same user.
  template <class Module, class Scene>
  std::shared_ptr<Scene> GetScene(std::shared_ptr<Scene> Impl::*kept) {
    const std::lock_guard lock(mutex_);
    auto& scene = this->*kept;
    if (!scene || scene->userID != userID_)
      scene = Module::GetModule(userID_)->GetRpcInterface() ? std::make_shared<Scene>(userID_) : nullptr;
    return scene;
  }
  std::shared_ptr<TEQORoomSceneLive> sceneLive;
  std::shared_ptr<TEQORoomSceneClass> sceneClass;
  void Release();

  // From the layers below
  void OnCallback(const std::string& uid, const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& callback,
                  wqx::WQXAuthTokenExpiredReason reason) override;
  void OnLog(kqv::KQVLogLevel level, const std::string& line) override;
  void onLogMessage(const std::string& line) override {
    if (const auto host = delegate()) return host->onLog(line);
    platform::SystemLog(line);
  }

 private:
  class User;

  void Send(TEQORoomEngineEvent event) const {
    host_.Tell(&TEQORoomEngineDelegate::onTEQORoomEngineEvent, event, {});
  }
  void Fail(TEQORoomEngineErrorCode code, const std::string& message) const {
    if (!delegate()) TEQOLogError("TEQORoomEngine::error(%d, %@) has no delegate to hear it", code, message);
    host_.Tell(&TEQORoomEngineDelegate::onTEQORoomEngineError, code, message);
  }
  void Logout(const std::string& userID, OnSuccess onSuccess, OnFailure onFailure);
  void EndMedia(const std::string& userID) const;
  std::vector<std::shared_ptr<TEQORoomChannel>> Channels() const;
  void Configure(KQVEngine & engine, const TEQORoomEngineConfig& config);
  static void OnReachability(Reachability::Status before, Reachability::Status now);

  halvern::DelegateSlot<TEQORoomEngineDelegate> host_;
  mutable std::mutex mutex_;
  TEQORoomEngineConfig config_;
  std::string userID_;                                  // who signed in last
  std::map<std::string, std::shared_ptr<User>> users_;  // who are signed in, or about to
  std::vector<std::weak_ptr<TEQORoomChannel>> channels_;
  bool starting_ = false;
  std::weak_ptr<KQVEngine> ending_;  // the last one that was released, or is about to be
  std::unique_ptr<Reachability> reachability_;
  std::recursive_mutex releases_;  // an engine of the host's may call for another
};

/// Hears of one user's connection. Several may be signed in, so a notice has to tell whose it is.
class TEQORoomEngine::Impl::User final : public wqx::WQXAuthListener {
 public:
  User(std::shared_ptr<Impl> engine, std::string userID)
      : engine_(std::move(engine)), userID_(std::move(userID)) {}

  void OnConnectionStatusChanged(WQXConnectionStatus status) override;
  void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) override {
    TEQOLogError("TEQORoomEngine::onGetAuthCodeFailed(%ld, %@)", code, reason);
  }
  void OnLocalLogin() override {
    TEQOLogInfo("TEQORoomEngine::onLocalLogin");
    engine_->Send(TEQORoomEngineEventLoggedIn);
  }
  void OnKickout(const std::string& reason) override;
  void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
  void OnMainServerCookieRefresh(const std::string&) override {}

  // With the engine's lock: whether his login was passed on, and whether he has signed out since he asked.
  bool in = false, out = false;

 private:
  const std::shared_ptr<Impl> engine_;  // lives as long as the process
  const std::string userID_;
  std::atomic<std::uint32_t> reported_ = 0;  // a bit for each status that telemetry has heard since he was in
};

/// Makes the folder, also anew if someone has cleaned up since. Each environment has its own: a user's tokens
/// are for its servers only, and so is what tells how far he has come in a topic.
static std::string MakeDataFolder() {
  auto& environments = TEQOEnvironments::shareInstance();
  std::string path = environments.dataPath();
  if (path.empty() || !environments.usePrereleaseEnvironment()) return path;
  path += "/prerelease";
  nolm::base::Folder(path, true);
  return path;
}

void TEQORoomEngine::Impl::Configure(KQVEngine& engine, const TEQORoomEngineConfig& config) {
  auto& environments = TEQOEnvironments::shareInstance();
  const auto settings = engine.GetSettingService();
  settings->SetDataPath(MakeDataFolder());
  settings->SetAppKey(config.appKey);
  settings->SetEnvType(environments.usePrereleaseEnvironment() ? wqx::WQXEnvType::pre_release
                                                               : wqx::WQXEnvType::online);
  settings->SetLonglinkServerAddress(environments.longLinkAddr());
  settings->SetOSName(environments.osName());
  settings->SetAppName("KelmoSDK");
  settings->SetAppVersion(environments.appVersion());
  settings->SetOSVersion(environments.osVersion());
  settings->SetDisableSslVerify(false);
  settings->SetDeviceId(config.deviceID);
  settings->SetDeviceName(environments.deviceName());
  settings->SetDeviceType(environments.deviceType());
  settings->SetAppID(config.appID);
  settings->SetAuthTokenCallback(std::static_pointer_cast<kqv::KQVAuthTokenCallback>(shared_from_this()));
}

void TEQORoomEngine::Impl::Start(const TEQORoomEngineConfig& config) {
  std::unique_lock lock(mutex_);
  const bool started = IsStarted();
  const bool starting = starting_;  // its outcome, which may be on its way, is this one's too
  if (!started) {
    config_ = config;
    starting_ = true;
    if (!reachability_)
      reachability_ = std::make_unique<Reachability>(
          [before = Reachability::CurrentStatus()](Reachability::Status now) mutable {
            OnReachability(std::exchange(before, now), now);
          });
  }
  lock.unlock();
  TEQOLogDebug("TEQORoomEngine::globalInitOnceWithConfig(%p), isStarted(%d)", &config, started);
  if (started) return starting ? void() : Send(TEQORoomEngineEventStarted);

  const auto ended = [self = shared_from_this()] {
    const std::lock_guard lock(self->mutex_);
    self->starting_ = false;
    return self;
  };
  TEQOLoggerManager::sharedInstance().setDelegate(weak_from_this());
  KQVEngine::SetLogHandler(kqv::KQVLogLevel::error, shared_from_this());
  const auto engine = KQVEngine::CreateKQVEngine(kqv::KqvEngineType::kRoom);
  if (!engine)
    return ended()->Fail(TEQORoomEngineErrorFailedToStart, "No thread or file descriptors are left.");
  Configure(*engine, config);
  if (starting) return;

  for (const auto& module :
       {room::RoomModule::GetModuleInfo(), live::LiveModule::GetModuleInfo(),
        chat::ChatModule::GetModuleInfo(), rtc::RtcModule::GetModuleInfo(), wb::WbModule::GetModuleInfo(),
        doc::DocModule::GetModuleInfo(), scenelive::SceneliveModule::GetModuleInfo(),
        sceneclass::SceneclassModule::GetModuleInfo(), cloudconfig::CloudconfigModule::GetModuleInfo()})
    engine->RegisterModule(module);

  engine->Start(
      [ended] {
        const auto self = ended();
        TEQOLogInfo("TEQORoomEngine::kqvEngine started.");
        self->Send(TEQORoomEngineEventStarted);
      },
      [ended](const WQXError& error) {
        const auto self = ended();
        TEQOLogError("TEQORoomEngine::kqvEngine failed to start with error(%@).", ErrorText(error));
        self->Fail(TEQORoomEngineErrorFailedToStart, ErrorText(error));
      });
}

void TEQORoomEngine::Impl::Release() {
  // In a callback there is no waiting for others: it may be the very one that they wait for.
  const bool in_callback = nolm::base::on_sdk_thread || platform::MainQueue().IsCurrent();
  std::unique_lock turn(releases_, std::defer_lock);  // who comes second waits for the same end
  if (!in_callback) turn.lock();

  {
    // It isn't held any longer: what its end refuses is waited for below.
    const auto engine = KQVEngine::GetKQVEngine();
    const std::lock_guard lock(mutex_);
    ending_ = engine;
  }
  for (const auto& channel : Channels()) {
    // Only now: once the engine has gone, another thread may have signed in to the next one.
    channel->StopHearing();
    channel->EndAll();
  }
  // Who has just left a room would hear of a failure, although the service knows it.
  const auto end = nolm::base::TimerClock::now() + std::chrono::seconds(1);
  for (const auto& channel : Channels())
    if (!in_callback && IsLogined(channel->userID())) channel->WaitForLeave(end);
  std::unique_lock lock(mutex_);
  auto reachability = std::move(reachability_);
  const auto users = std::exchange(users_, {});
  starting_ = false;
  lock.unlock();
  reachability.reset();

  KQVEngine::ReleaseKQVEngine();
  for (const auto& channel : Channels()) channel->EndAll();  // what a message has started meanwhile
  TEQOMonitorHubManager::sharedInstance()->finish();
  KQVEngine::SetLogHandler(kqv::KQVLogLevel::error, nullptr);  // ends its thread
  if (in_callback) return;
  // A refusal takes two steps there, and more when others waited for the same call. Whoever asks anew
  // whenever he is refused isn't waited for.
  constexpr int kMostSteps = 100;
  std::uint64_t before = 0;
  for (int step = 0; step < kMostSteps; ++step) {
    const std::uint64_t last = halvern::WaitFor(platform::MainQueue());
    if (last == before + 1) break;  // nothing has followed
    before = last;
  }
  // What was reported on the way has a line in the host's log.
  if (const auto loop = ::monitorhub::MonitorHubManager::Loop()) halvern::WaitFor(*loop);
}

// ---- The network ----

void TEQORoomEngine::Impl::OnReachability(Reachability::Status before, Reachability::Status now) {
  if (before == now) {
    // The connection may have died meanwhile without a word. While nobody is in, this is no news: a busy main
    // queue looks the same, and would take the pauses from those who try.
    const auto engine = KQVEngine::GetKQVEngine();
    if (engine && std::ranges::any_of(engine->GetUserIds(), IsLogined)) engine->OnAppWillEnterForeground();
    return;
  }
  const bool available = now != Reachability::kNotReachable;
  if (available)
    TEQOLogDebug("TEQORoomEngine::network(%d) available now, notify nolm.", now);
  else
    TEQOLogDebug("TEQORoomEngine::network not available now, notify nolm.");
  // No connection moves along to another network, and the long link would notice that a minute later.
  if (before != Reachability::kNotReachable) nolm::ryx::NotifyNetworkChange(false);
  if (available) nolm::ryx::NotifyNetworkChange(true);
  const char* name = "kTEQOReachabilityBecameUnrechableNotification";
  if (now == Reachability::kReachableViaWifi) name = "kTEQOReachabilityBecameWiFiNotification";
  if (now == Reachability::kReachableViaMobile) name = "kTEQOReachabilityBecameWWANNotification";
  platform::MainQueue().Post([name] { platform::NotificationCenter::Post(name); });
}

// ---- Users ----

// None for a user without a manager.
static std::shared_ptr<wqx::WQXAuthService> FindAuthService(const std::string& userID) {
  const auto engine = KQVEngine::GetKQVEngine();
  const auto manager = engine ? engine->GetKQVManager(userID) : nullptr;
  return manager ? manager->GetAuthService() : nullptr;
}

bool TEQORoomEngine::Impl::IsLogined(const std::string& userID) {
  const auto auth = FindAuthService(userID);
  return auth && auth->GetConnectionStatus() == WQXConnectionStatus::CsAuthed;
}

void TEQORoomEngine::Impl::Login(const std::string& userID) {
  const bool logined = IsLogined(userID);
  TEQOLogDebug("TEQORoomEngine::loginWithUserID(%@), isLogined(%d)", userID, logined);
  const auto self = shared_from_this();
  std::unique_lock lock(mutex_);
  userID_ = userID;
  auto& known = users_[userID];
  if (!known) known = std::make_shared<User>(self, userID);
  const auto user = known;
  lock.unlock();
  if (logined) return Send(TEQORoomEngineEventLoggedIn);
  const auto engine = KQVEngine::GetKQVEngine();
  if (!engine) return Fail(TEQORoomEngineErrorFailedToLogin, "The engine is not started.");
  MakeDataFolder();

  engine->CreateKQVManager(
      userID,
      [self, user](const std::shared_ptr<kqv::KQVManager>& manager) {
        const auto auth = manager->GetAuthService();
        TEQOLogDebug("TEQORoomEngine::createKQVManagerWithBlock:manager(%p) authService(%p)", manager.get(),
                     auth.get());
        if (!auth) return self->Fail(TEQORoomEngineErrorFailedToLogin, "The user has no auth service.");
        const auto telemetry = TEQOMonitorHubManager::sharedInstance();
        if (const auto ext =
                cloudconfig::CloudconfigModule::GetModule(manager->GetUserId())->GetExtInterface())
          ext->SetCloudconfigNotifyCb(telemetry);
        std::unique_lock lock(self->mutex_);
        const bool somebody_in_room = self->users_.contains(telemetry->configModel().userID);
        lock.unlock();
        if (!somebody_in_room) telemetry->signIn(manager->GetUserId());
        for (const auto& channel : self->Channels())
          if (channel->userID() == manager->GetUserId() && self->Stays()) channel->Hear();
        if (!self->Stays()) return;  // released meanwhile: nobody would hear what the service pushes
        auth->AddListener(user);
        auth->Login();
        lock.lock();
        user->in = true;
        const bool out = user->out;
        lock.unlock();
        if (!out) return;
        auth->RemoveListener(user);  // the host has signed him out meanwhile
        auth->Logout(nullptr, nullptr);
      },
      [self](const WQXError& error) {
        TEQOLogError("TEQORoomEngine::failed to createWQXManager with error(%@).", ErrorText(error));
        self->Fail(TEQORoomEngineErrorFailedToLogin, halvern::Reason(error));
      });
}

void TEQORoomEngine::Impl::Logout(OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQORoomEngine::logoutOnSuccess:onFailure");
  Logout(userID(), std::move(onSuccess), std::move(onFailure));
}

void TEQORoomEngine::Impl::Logout(const std::string& userID, OnSuccess onSuccess, OnFailure onFailure) {
  EndMedia(userID);  // now, as the service hears nothing more of the user afterwards
  std::unique_lock lock(mutex_);
  const auto user = users_.extract(userID);
  const bool comes = user && !user.mapped()->in;
  if (user) user.mapped()->out = true;
  lock.unlock();
  if (comes) return Later(std::move(onSuccess));  // his login finds him gone
  if (!IsStarted()) {
    TEQOLogError("TEQORoomEngine::please start kqvEngine before logout.");
    return Later(std::move(onSuccess));
  }
  const auto auth = FindAuthService(userID);
  if (!auth) {
    TEQOLogError("TEQORoomEngine::please login before logout.");
    return Later(std::move(onSuccess));
  }
  if (user) auth->RemoveListener(user.mapped());  // before the host hears: it may log in again there
  auth->Logout(
      [onSuccess] {
        TEQOLogDebug("TEQORoomEngine::logoutSucceeded");
        Run(onSuccess);
      },
      [onFailure](const WQXError& error) {
        TEQOLogDebug("TEQORoomEngine::logoutFailed");
        Run(onFailure, ErrorText(error));
      });
  EndMedia(userID);  // what a message has started meanwhile; from now on none can
}

void TEQORoomEngine::Impl::EndMedia(const std::string& userID) const {
  for (const auto& channel : Channels())
    if (channel->userID() == userID) channel->EndMedia();
}

void TEQORoomEngine::Impl::User::OnKickout(const std::string& reason) {
  TEQOLogInfo("TEQORoomEngine::onKickout(%@)", reason);
  engine_->Logout(
      userID_, [engine = engine_] { engine->Send(TEQORoomEngineEventKickedOut); },
      [engine = engine_](const std::string&) { engine->Send(TEQORoomEngineEventKickedOut); });
}

void TEQORoomEngine::Impl::OnCallback(const std::string& uid,
                                      const std::shared_ptr<wqx::WQXAuthTokenGotCallback>& callback,
                                      wqx::WQXAuthTokenExpiredReason reason) {
  TEQOLogInfo("TEQORoomEngine::login onCallback(%d).", reason);
  const auto host = delegate();
  // The host knows one signed-in user: its tokens are never another's.
  if (uid != userID()) {
    TEQOLogWarning("TEQORoomEngine::%@ has to log in again: tokens are asked for the last login only", uid);
    return callback->OnFailure(-1, "invalid token.");
  }

  const TEQORoomEngineTokenReply reply([self = shared_from_this(), callback](
                                           const TEQORoomEngineAuthToken* token, bool supported) {
    if (!supported) {
      callback->OnFailure(-1, "nil responds selector.");
      return self->Fail(TEQORoomEngineErrorFailedToGetToken, "failed to get token when nil selector.");
    }
    const auto shown = [](const std::string& secret) {
      return secret.empty() ? std::string() : nolm::base::Digest(secret);
    };
    if (!token || token->accessToken.empty() || token->refreshToken.empty()) {
      callback->OnFailure(-1, "invalid token.");
      return self->Fail(TEQORoomEngineErrorFailedToGetToken,
                        nolm::base::TextF("invalid token(%@, %@).", shown(token ? token->accessToken : ""),
                                          shown(token ? token->refreshToken : "")));
    }
    callback->OnSuccess({token->accessToken, token->refreshToken});
    TEQOLogInfo("TEQORoomEngine::get token succeeded.");
  });
  if (host)
    host->onTEQORoomEngineRequestToken(reply);
  else
    reply.unsupported();
}

void TEQORoomEngine::Impl::User::OnConnectionStatusChanged(WQXConnectionStatus status) {
  switch (status) {
    case WQXConnectionStatus::CsUnconnected:
      TEQOLogDebug("TEQORoomEngine::WQXConnectionStatusCsUnconnected");
      engine_->Send(TEQORoomEngineEventDisconnected);
      break;
    case WQXConnectionStatus::CsConnecting:
      TEQOLogDebug("TEQORoomEngine::WQXConnectionStatusCsConnecting");
      break;
    case WQXConnectionStatus::CsConnected:
      TEQOLogDebug("TEQORoomEngine::WQXConnectionStatusCsConnected");
      engine_->Send(TEQORoomEngineEventConnected);
      break;
    case WQXConnectionStatus::CsAuthing:
      TEQOLogDebug("TEQORoomEngine::WQXConnectionStatusCsAuthing");
      break;
    case WQXConnectionStatus::CsAuthed:
      TEQOLogDebug("TEQORoomEngine::WQXConnectionStatusCsAuthed");
      engine_->Send(TEQORoomEngineEventAuthenticated);
      break;
  }
  // While nobody gets in, each attempt would leave the same records again, all night.
  const std::uint32_t bit = 1u << static_cast<int>(status), before = reported_.fetch_or(bit);
  if (status == WQXConnectionStatus::CsAuthed) reported_ = 0;
  if (before & bit) return;
  const auto network = Reachability::CurrentStatus();
  TEQOMonitorHubManager::sharedInstance()->reportEvent(
      kConnStateChange, {{"conn_state", nolm::base::Concat(status)},
                         {"engine_type", nolm::base::Concat(KQVEngine::GetEngineType())},
                         {"net_type", network == Reachability::kReachableViaWifi     ? "3"
                                      : network == Reachability::kReachableViaMobile ? "2"
                                                                                     : "0"}});
}

// ---- The log of the layers below ----

void TEQORoomEngine::Impl::OnLog(kqv::KQVLogLevel level, const std::string& line) {
  constexpr TEQOLoggerManager::Level levels[] = {TEQOLoggerManager::kDebug, TEQOLoggerManager::kInfo,
                                                 TEQOLoggerManager::kWarning, TEQOLoggerManager::kError,
                                                 TEQOLoggerManager::kError};
  const auto at = static_cast<std::size_t>(level);
  if (at >= std::size(levels)) return;
  std::string_view text = line;
  if (text.ends_with('\n')) text.remove_suffix(1);
  TEQOLoggerManager::sharedInstance().log(text, levels[at]);
}

// ---- Channels ----

std::shared_ptr<TEQORoomChannelProtocol> TEQORoomEngine::Impl::MakeChannel(const std::string& roomID,
                                                                           std::optional<std::string> bizType,
                                                                           const std::string& bizID) {
  std::shared_ptr<TEQORoomChannel> channel;
  if (!roomID.empty()) {
    const TEQORoomEngineConfig config = this->config();
    channel = std::make_shared<TEQORoomChannel>(TEQOMonitorHubConfigModel{
        .appID = config.appID,
        .userID = userID(),
        .deviceID = config.deviceID,
        .roomID = roomID,
        .roomOwnerID = {},
        .bizID = bizID,
        .bizType = std::move(bizType),
        .prereleaseEnvironment = TEQOEnvironments::shareInstance().usePrereleaseEnvironment()});
  }
  TEQOLogInfo("TEQORoomEngine::create TEQORoomChannel (%p)", channel.get());
  if (!channel) return nullptr;
  const std::lock_guard lock(mutex_);
  std::erase_if(channels_, [](const auto& other) { return other.expired(); });
  channels_.push_back(channel);
  return channel;
}

std::vector<std::shared_ptr<TEQORoomChannel>> TEQORoomEngine::Impl::Channels() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<TEQORoomChannel>> channels;
  for (const auto& weak : channels_)
    if (auto channel = weak.lock()) channels.push_back(std::move(channel));
  return channels;
}

// ---- What the host sees ----

TEQORoomEngine::TEQORoomEngine() : impl_(std::make_shared<Impl>()) {}

TEQORoomEngine& TEQORoomEngine::sharedInstance() {
  static auto& engine = *new TEQORoomEngine;
  return engine;
}

void TEQORoomEngine::setDelegate(std::weak_ptr<TEQORoomEngineDelegate> delegate) {
  impl_->set_delegate(std::move(delegate));
}
std::shared_ptr<TEQORoomEngineDelegate> TEQORoomEngine::delegate() const { return impl_->delegate(); }
void TEQORoomEngine::setLogLevel(std::int64_t level) {
  TEQOLoggerManager::sharedInstance().setLoggerLevel(level);
}
std::int64_t TEQORoomEngine::logLevel() const { return TEQOLoggerManager::sharedInstance().loggerLevel(); }

void TEQORoomEngine::globalInitOnceWithConfig(const TEQORoomEngineConfig& config) { impl_->Start(config); }
bool TEQORoomEngine::isInited() const { return impl_->IsStarted(); }
void TEQORoomEngine::release() { impl_->Release(); }

void TEQORoomEngine::loginWithUserID(const std::string& userID) { impl_->Login(userID); }
bool TEQORoomEngine::isLogined(const std::string& userID) const { return impl_->IsLogined(userID); }
void TEQORoomEngine::logout(OnSuccess onSuccess, OnFailure onFailure) {
  impl_->Logout(std::move(onSuccess), std::move(onFailure));
}
std::string TEQORoomEngine::userID() const { return impl_->userID(); }

std::shared_ptr<TEQORoomChannelProtocol> TEQORoomEngine::getRoomChannelWithRoomID(const std::string& roomID) {
  return impl_->MakeChannel(roomID, std::nullopt, "");
}
std::shared_ptr<TEQORoomChannelProtocol> TEQORoomEngine::getRoomChannelWithRoomID(const std::string& roomID,
                                                                                  const std::string& bizType,
                                                                                  const std::string& bizID) {
  return impl_->MakeChannel(roomID, bizType, bizID);
}

std::shared_ptr<TEQORoomSceneLiveProtocol> TEQORoomEngine::getRoomSceneLive() {
  return impl_->GetScene<scenelive::SceneliveModule>(&Impl::sceneLive);
}
std::shared_ptr<TEQORoomSceneClassProtocol> TEQORoomEngine::getRoomSceneClass() {
  return impl_->GetScene<sceneclass::SceneclassModule>(&Impl::sceneClass);
}

void TEQORoomEngine::getRoomListWithPageNum(
    std::int32_t pageNum, std::int32_t pageSize,
    std::function<void(const TEQORoomEngineRoomListResponse&)> onSuccess, OnFailure onFailure) {
  CallModule<room::RoomModule>(
      userID(), &room::RoomRpcInterface::GetRoomList, {impl_->config().appID, pageNum, pageSize},
      [onSuccess = std::move(onSuccess)](const room::GetRoomListRsp& rsp) {
        TEQORoomEngineRoomListResponse page{{}, rsp.total, rsp.hasMore};
        for (const room::RoomBasicInfo& room : rsp.roomInfoList) {
          TEQORoomBasicInfo info;
          info.roomID = room.roomId;
          info.title = room.title;
          info.ownerID = room.ownerId;
          page.roomBasicInfoList.push_back(std::move(info));
        }
        Run(onSuccess, page);
      },
      [onFailure = std::move(onFailure)](const std::string& message) {
        TEQOLogError("TEQORoomEngine::failed to getRoomListWithBlock with error(%@).", message);
        Run(onFailure, message);
      });
}

void TEQORoomEngine::getRoomDetailWithID(const std::string& roomID,
                                         std::function<void(const TEQORoomBasicInfo&)> onSuccess,
                                         OnFailure onFailure) {
  if (!room::RoomModule::GetModule(userID())->GetRpcInterface())
    return Later(std::move(onFailure), std::string("Failed to get detail when failed to get manager."));
  CallModule<room::RoomModule>(
      userID(), &room::RoomRpcInterface::GetRoomDetail, {roomID},
      [onSuccess = std::move(onSuccess)](const room::GetRoomDetailRsp& detail) {
        Run(onSuccess, halvern::ToBasicInfo(detail));
      },
      [onFailure = std::move(onFailure)](const std::string& message) {
        TEQOLogError("TEQORoomEngine::failed to getRoomDetailWithBlock with error(%@).", message);
        Run(onFailure, message);
      });
}
