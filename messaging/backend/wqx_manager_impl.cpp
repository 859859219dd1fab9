#include "messaging/backend/wqx_manager_impl.h"

#include <chrono>
#include <map>
#include <thread>
#include <utility>

#include "messaging/engine/long_link_call.h"
#include "messaging/engine/wqx_db_exception_monitor.h"
#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

namespace {

/// The files of a user, which one owner has at a time. The next one gets them when this one goes.
struct Files {
  ~Files() {
    if (next) next();
  }
  std::function<void()> next;
};

/// Calls `then` when all who have asked for this user's files before have dropped what they got: inside the
/// call, or on the last one's thread.
std::shared_ptr<void> TakeFiles(const std::string& user, std::function<void()> then) {
  static std::mutex& mutex = *new std::mutex;
  static auto& last = *new std::map<std::string, std::weak_ptr<Files>>;
  const auto files = std::make_shared<Files>();
  std::unique_lock lock(mutex);
  const auto before = std::exchange(last[user], files).lock();
  lock.unlock();
  // Who leaves before his turn keeps his place until it comes.
  if (before)
    before->next = [files, then = std::move(then)] { then(); };
  else
    then();
  return files;
}

}  // namespace

WQXManagerImpl::WQXManagerImpl(WQXUserId id, std::shared_ptr<UserSide> side,
                               std::shared_ptr<WQXThreadService> threads, const Settings& settings,
                               bool only_need_rpc)
    : id_(std::move(id)),
      side_(std::move(side)),
      threads_(std::move(threads)),
      settings_(settings),
      only_need_rpc_(only_need_rpc),
      folder_(std::make_shared<UserFolder>(settings.data_path, id_)) {
  Log(kInfo, "[wqx]manager created, uid=", id_.uid);
}

// ---- Life ----

void WQXManagerImpl::InitServices(const SyncThreads& sync_threads, const InitModules& init_modules,
                                  std::function<void(const WQXError& error)> finish) {
  finish_ = std::move(finish);
  if (ended_) return Finish(kNoEngine);
  if (!folder_->Validate()) {
    Log(kError, "[wqx]manager init dir failed, uid=", id_.uid, ", data_path=", folder_->data_path());
    return Finish({0, 14, "init directorys failed."});
  }
  const auto made = std::make_shared<Services>();
  if (!only_need_rpc_) made->usage = std::make_shared<WQXUtServiceImpl>(settings_, threads_);
  made->link = std::make_shared<XOJRYXServiceImpl>(id_, settings_.device_id, settings_.env_type);
  made->rpc = std::make_shared<WQXRpcServiceImpl>(made->link);
  WQXAuthServiceImpl::Sync registration;
  if (!only_need_rpc_) {
    const auto sync = made->sync = MakeSync(*made, sync_threads);
    registration = {[sync] { return sync->GetSyncPoint("sync"); },
                    [sync] {
                      std::string context;
                      nolm::idl::Pack(sync->GetSupportSyncContext(), &context);
                      return context;
                    },
                    [sync] { sync->Run(); }};
  }
  const WQXAuthServiceImpl::Parts parts = {id_,
                                           side_,
                                           made->link->GetUserAgent(),
                                           threads_,
                                           made->usage,
                                           settings_.data_path,
                                           settings_.sign_in_times};
  made->auth = std::make_shared<WQXAuthServiceImpl>(parts, registration);
  made->auth->Initialize();  // whoever has found the user already may send at once
  {
    std::lock_guard lock(mutex_);
    services_ = made;
  }

  // A module that never answers keeps this user waiting, and nobody else.
  auto start = [weak = weak_from_this(), threads = threads_] {
    threads->Post(WQXThreadService::BIZ, weak, [](WQXManagerImpl& self) { self.AwaitFiles(); });
  };
  init_modules ? init_modules(shared_from_this(), std::move(start)) : start();
}

// Whoever comes back at once may still be leaving, and would hear again what he is just hearing.
void WQXManagerImpl::AwaitFiles() {
  if (ended_) return;
  files_ =
      TakeFiles(folder_->data_path() + "/" + UserIdConvert::ConvertToUserId(id_),
                [weak = weak_from_this(), threads = threads_] {
                  threads->Post(WQXThreadService::BIZ, weak, [](WQXManagerImpl& self) { self.OpenFiles(); });
                });
}

void WQXManagerImpl::OpenFiles() {
  if (ended_) return;
  const WQXError error = OpenSync();
  if (error.code == 0) services()->auth->EndWait();
  Finish(error);
}

std::shared_ptr<WQXSyncServiceImpl> WQXManagerImpl::MakeSync(const Services& services,
                                                             const SyncThreads& threads) const {
  SyncUser user = {threads.sync.loop(), threads.calls.loop(),
                   MakeSyncPlusRpc(services.link->GetUserAgent(), services.usage),
                   [side = side_] { return side->GetReceivers(); }, services.usage};
  return std::make_shared<WQXSyncServiceImpl>(std::make_shared<const SyncUser>(std::move(user)),
                                              settings_.sync_protocols);
}

WQXError WQXManagerImpl::OpenSync() const {
  const auto all = services();
  if (!all || !all->sync) return {};
  const auto monitor = std::make_shared<WQXDBExceptionMonitor>(folder_, side_, all->usage, threads_);
  const auto on_error = [monitor](int code, int extended_code, const std::string& message) {
    monitor->OnDBRuntimeException({DBError::kSqlite, code, extended_code, message});
  };
  const std::string key = SyncPlusDatabaseImpl::Key(id_, settings_.device_id);
  const auto open = [&](const std::string& folder) -> std::optional<DBError> {
    std::string reason;
    const int code = all->sync->Open(folder, key, on_error, &reason);
    return code ? std::optional(DBError{DBError::kSqlite, code, code, reason}) : std::nullopt;
  };
  if (!monitor->OpenWithRetries(open)) return {};
  Log(kError, "[wqx]sync service start failed, uid=", id_.uid);
  return {0, 15, "sync service init failed."};
}

void WQXManagerImpl::Finish(const WQXError& error) {
  if (const auto finish = std::exchange(finish_, nullptr)) finish(error);
}

std::shared_ptr<const WQXManagerImpl::Services> WQXManagerImpl::services() const {
  std::lock_guard lock(mutex_);
  return services_;
}

void WQXManagerImpl::End(Done done) {
  threads_->RunDelayTask(
      WQXThreadService::BIZ, [self = shared_from_this(), done] { self->Close(done); }, 0);
}

void WQXManagerImpl::Close(const Done& done) {
  if (!std::exchange(ended_, true) && leave) leave();
  Finish(kNoEngine);  // his modules may never have answered
  std::unique_lock lock(mutex_);
  auto services = std::exchange(services_, nullptr);
  lock.unlock();
  std::shared_ptr<nolm::ryx::UserAgent> agent;
  if (services) {
    services->auth->Close();
    agent = services->link->Shutdown();
  }
  // Whoever drops the link last waits until all that it carried has had its outcome. That has to happen here,
  // and not to callers who are in the middle of a request and hold it too.
  threads_->RunDelayTask(
      WQXThreadService::IO,
      [services = std::move(services), agent = std::move(agent), files = std::move(files_),
       threads = threads_, uid = id_.uid, done]() mutable {
        if (services && services->sync) services->sync->Close();
        files = nullptr;
        services = nullptr;
        for (int i = 0; agent.use_count() > 1 && i < 1000; ++i)  // a second, for all users share this thread
          std::this_thread::sleep_for(std::chrono::milliseconds(1));
        agent = nullptr;
        Log(kInfo, "[wqx]manager release called. uid=", uid);
        // Behind what the user's side is still being told.
        threads->RunDelayTask(
            WQXThreadService::CB, [done] { done.Succeed(); }, 0);
      },
      0);
}

void WQXManagerImpl::SetForeground(bool foreground) const {
  const auto all = services();
  const auto agent = all ? all->link->GetUserAgent() : nullptr;
  if (agent) foreground ? agent->EnterForeground() : agent->EnterBackground();
}

// ---- What a backend's user does ----

void WQXManagerImpl::Login() {
  if (const auto all = services()) all->auth->StartLogin(Done(nullptr, nullptr, {}));
}

void WQXManagerImpl::Logout(Done done) {
  if (const auto all = services()) return all->auth->Logout(done);
  threads_->RunDelayTask(
      WQXThreadService::CB, [done] { done.Fail(kNoEngine); }, 0);
}

bool WQXManagerImpl::IsLocalLogin() {
  const auto all = services();
  return all && all->auth->IsLocalLogin();
}

void WQXManagerImpl::Send(std::string_view path, nolm::idl::WriteFunction write,
                          nolm::idl::AnswerFunction on_answer,
                          std::function<void(const nolm::base::ErrorResult& error)> on_failure) {
  const auto all = services();
  const auto agent = all ? all->link->GetUserAgent() : nullptr;
  if (agent) SendOverLongLink(*agent, path, write, std::move(on_answer), std::move(on_failure));
}

}  // namespace tessmar::wqx
