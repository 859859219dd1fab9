#include "messaging/backend/wqx_engine_impl.h"

#include <utility>

#include "messaging/engine/wqx_setting_service_ex.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/discovery/moravel_service.h"
#include "nolm/file/file_service.h"
#include "nolm/pellum/over_pellum_config.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/ryx_manager.h"
#include "nolm/translate/translate_service.h"

namespace tessmar::wqx {

using nolm::ryx::ConnectionPlugType;
using nolm::ryx::NolmConfig;
using nolm::ryx::Setting;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

namespace {

// Who has the long link, and how many have not left it yet
struct Uses {
  std::mutex mutex;
  const LongLinkUse* current = nullptr;
  int count = 0;
};
Uses& TheUses() {
  static Uses& uses = *new Uses;
  return uses;
}

}  // namespace

// ---- The long link of the process ----

std::unique_ptr<LongLinkUse> LongLinkUse::Begin(std::weak_ptr<WQXEngineImpl> owner,
                                                const Settings& settings) {
  std::unique_lock lock(TheUses().mutex);
  if (TheUses().current) return nullptr;
  std::unique_ptr<LongLinkUse> use(new LongLinkUse(std::move(owner)));
  TheUses().current = use.get();
  ++TheUses().count;
  lock.unlock();
  Apply(settings);
  NolmConfig::GetInstance()->AddConfigImplement(ConnectionPlugType::pellum_plugin,
                                                std::make_shared<nolm::ryx::OverPellumConfig>());
  NolmConfig::GetInstance()->Setup();
  return use;
}

std::shared_ptr<WQXEngineImpl> LongLinkUse::Owner() {
  std::lock_guard lock(TheUses().mutex);
  return TheUses().current ? TheUses().current->owner_.lock() : nullptr;
}

void LongLinkUse::Apply(const Settings& settings) {
  const auto plug = [](WQXConnectionType type, WQXConnectionType other, ConnectionPlugType of_other) {
    return type == other ? of_other : ConnectionPlugType::pellum_plugin;
  };
  const nolm::base::Folder data_path(settings.data_path);
  if (!data_path.Open("ryx", true)) Log(kError, "[wqx]can not open dir ", settings.data_path);
  const std::string& custom_ua = settings.custom_user_agent;
  Setting::Update([&](Setting& setting) {
    setting.cache_headers = {{"ua", custom_ua.empty() ? GenUA(settings) : custom_ua},
                             {"tz", settings.time_zone},
                             {"did", settings.device_id},
                             {"app-key", settings.app_key},
                             {"wv", "im:3,au:3,sy:6"}};
    setting.longlink_server = settings.servers;
    setting.device_id = settings.device_id;
    setting.app_key = settings.app_key;
    setting.file_server = settings.file_upload_server_address;
    setting.enable_ipv6 = settings.enable_ipv6;
    setting.disable_ssl_verify = settings.disable_ssl_verify;
    setting.root_path = settings.data_path + "/ryx";
    setting.tls_verify_host = settings.tls_verify_host;
    setting.master_connection_type =
        plug(settings.longlink_connection_type, WQXConnectionType::obrin, ConnectionPlugType::obrin_plugin);
    setting.file_connection_type = plug(settings.file_connection_type, WQXConnectionType::fennick,
                                        ConnectionPlugType::fennick_file_plugin);
    setting.moravel_service_factory = nolm::ryx::MakeMoravelService;
    setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = nolm::ryx::MakeFileService;
    setting.speech_service_factory = nolm::ryx::MakeTranslateService;
  });
}

void LongLinkUse::Leave() {
  std::lock_guard lock(TheUses().mutex);
  if (TheUses().current == this) TheUses().current = nullptr;
}

LongLinkUse::~LongLinkUse() {
  Leave();
  std::lock_guard lock(TheUses().mutex);
  if (--TheUses().count > 0) return;
  NolmConfig::Destroy();
  Setting::Reset();
}

// ---- The engine ----

Settings WQXEngineImpl::settings() const {
  std::lock_guard lock(mutex_);
  return settings_;
}

void WQXEngineImpl::Use(const Settings& settings) {
  std::unique_lock lock(mutex_);
  settings_ = settings;
  lock.unlock();
  if (started_) LongLinkUse::Apply(settings);
}

void WQXEngineImpl::Start(Done done) {
  threads_->Post(WQXThreadService::BIZ, weak_from_this(), [done](WQXEngineImpl& self) {
    WQXError error = CheckSettings(self.settings(), true);  // the user's side has the tokens
    if (error.code == 0) error = self.StartNow();
    error.code == 0 ? done.Succeed() : done.Fail(error);
  });
}

WQXError WQXEngineImpl::StartNow() {
  if (started_) {
    Log(kWarning, "[wqx]engine already start.");
    return {};
  }
  std::unique_lock lock(mutex_);
  if (ended_) return kNoEngine;
  const Settings settings = settings_;
  lock.unlock();
  auto use = LongLinkUse::Begin(weak_from_this(), settings);
  if (!use) {
    Log(kError, "[wqx]the long link belongs to another engine");
    return {0, 10, "the long link belongs to another engine"};
  }
  lock.lock();
  if (ended_) return kNoEngine;
  long_link_ = std::move(use);
  started_ = true;
  lock.unlock();
  Log(kInfo, "[wqx]engine started, did:", nolm::base::Digest(settings.device_id));
  return {};
}

void WQXEngineImpl::MakeUser(const WQXUserId& id, std::shared_ptr<UserSide> side,
                             nolm::base::Outcome<WQXError, std::shared_ptr<BackendUser>> made) {
  MakeUser(id, std::move(side), {},
           Made([made](const UserPtr& user) { made.Succeed(user); },
                [made](const WQXError& error) { made.Fail(error); }, kNoEngine));
}

void WQXEngineImpl::MakeUser(const WQXUserId& id, std::shared_ptr<UserSide> side, Steps steps,
                             const Made& made) {
  threads_->Post(WQXThreadService::BIZ, weak_from_this(), [=](WQXEngineImpl& self) {
    if (!self.started_) return;  // it has ended, and `made` fails with that
    const UserPtr user = self.users_.Create(id, made, [&] {
      if (steps.before) steps.before();
      const auto user =
          std::make_shared<WQXManagerImpl>(id, side, self.threads_, self.settings(), steps.only_need_rpc);
      user->leave = [weak = self.weak_from_this(), id, user = user.get(), release = steps.release] {
        const auto self = weak.lock();
        if (self && self->users_.Find(id).get() == user) self->users_.Release(id, Done(nullptr, nullptr, {}));
        if (release) release();
      };
      return user;
    });
    if (!user) return;
    user->InitServices(self.sync_threads_, steps.init_modules,
                       [weak = self.weak_from_this(), id, weak_user = std::weak_ptr(user), then = steps.then,
                        made](const WQXError& error) {
                         const auto self = weak.lock();
                         const UserPtr user = weak_user.lock();
                         if (!self || !user) return;
                         if (!self->users_.Finish(id, user, error, made)) {
                           if (error.code != 0) user->leave = nullptr;  // he was never there
                           user->End(Done(nullptr, nullptr, {}));
                         }
                         if (then) then(error);
                       });
  });
}

void WQXEngineImpl::SetForeground(bool foreground) {
  threads_->Post(WQXThreadService::BIZ, weak_from_this(), [foreground](WQXEngineImpl& self) {
    for (const auto& [id, user] : self.users_.Ready()) user->SetForeground(foreground);
  });
}

std::int64_t WQXEngineImpl::GetServerTimeClock() {
  return nolm::ryx::RunTimeCenter::GetInstance().service_time();
}

void WQXEngineImpl::End(Done done) {
  {
    std::lock_guard lock(mutex_);
    ended_ = true;
    started_ = false;
    if (long_link_) long_link_->Leave();  // now, since the next engine may start behind this call
  }
  threads_->RunDelayTask(
      WQXThreadService::BIZ,
      [self = shared_from_this(), done] {
        Log(kInfo, "[wqx]all managers release begin");
        for (const auto& [id, user] : self->users_.ReleaseAll()) user->End(Done(nullptr, nullptr, {}));
        // Behind the ends of the users, which follow on this thread and on the next.
        self->threads_->RunDelayTaskAndCallback(
            WQXThreadService::BIZ, [] {}, WQXThreadService::IO,
            [self, done] {
              {
                std::lock_guard lock(self->mutex_);
                self->long_link_ = nullptr;
              }
              Log(kInfo, "[wqx]all managers release success");
              self->sync_threads_.sync->End();
              self->sync_threads_.calls->End();
              self->threads_->ReleaseAllThreadsAndWait();
              done.Succeed();
            },
            0);
      },
      0);
}

}  // namespace tessmar::wqx
