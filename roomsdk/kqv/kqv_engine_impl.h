// The engine of the room service: modules, and up to ten users with a link each.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "nolm/base/outcome.h"
#include "roomsdk/kqv/kqv_engine.h"
#include "roomsdk/kqv/kqv_manager_impl.h"
#include "roomsdk/kqv/kqv_setting_service_impl.h"
#include "roomsdk/kqv/kqv_thread_service.h"

namespace tessmar::kqv {

/// From any thread; managers are made and released on its business thread, one after the other, and results
/// arrive there. It isn't to be dropped on a thread of its own.
class KQVEngineImpl final : public KQVEngine {
 public:
  explicit KQVEngineImpl(const tanvel_client::TanvelLinkParam& link_times = {});
  ~KQVEngineImpl() override;

  using KQVEngine::CreateKQVManager;
  using KQVEngine::ReleaseKQVManager;
  using KQVEngine::Start;

  WQXError RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& module) override;
  void OnAppDidEnterBackground() override;
  void OnAppWillEnterForeground() override;
  std::shared_ptr<KQVSettingService> GetSettingService() override { return settings_; }
  bool IsStarted() override { return started_; }
  void Start(SuccessFunction on_success, FailureFunction on_failure) override;
  void SetListener(const std::shared_ptr<KQVEngineListener>&) override {}  // it has no database to report on
  std::vector<std::string> GetUserIds() override;
  void CreateKQVManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) override;
  /// Also one that is being initialised.
  std::shared_ptr<KQVManager> GetKQVManager(const std::string& uid) override;
  void ReleaseKQVManager(const std::string& uid, SuccessFunction on_success,
                         FailureFunction on_failure) override;
  std::int64_t GetServerTimeClock() override { return -1; }

 private:
  using Modules = std::map<std::string, std::shared_ptr<wqx::WQXModuleEventHandler>>;
  using ManagerOutcome = nolm::base::Outcome<WQXError, std::shared_ptr<KQVManager>>;
  struct Manager {
    std::shared_ptr<KQVManagerImpl> manager;
    bool initialised = false;
  };

  wqx::WQXUserId UserId(const std::string& uid) const { return {uid, settings_->Get().app_id}; }
  void Notify(const char* event, const std::function<void(wqx::WQXModuleEventHandler&)>& hook);
  // Initialises every module for a user. `done` follows once, when each has answered or dropped its
  // callbacks; a module's failure is logged and counts as an answer.
  void InitExternalModulesForUser(const wqx::WQXUserId& user, std::function<void()> done,
                                  const std::shared_ptr<wqx::WQXServiceProvider>& services);
  void Create(const wqx::WQXUserId& user, const ManagerOutcome& outcome);
  void Finish(const std::shared_ptr<KQVManagerImpl>& manager, const wqx::WQXUserId& user,
              const ManagerOutcome& outcome);

  const tanvel_client::TanvelLinkParam link_times_;
  const std::shared_ptr<KQVSettingServiceImpl> settings_;
  const std::shared_ptr<KQVThreadService> threads_ = std::make_shared<KQVThreadService>();
  std::atomic<bool> started_ = false;
  std::mutex mutex_;  // guards the rest
  Modules modules_;
  std::map<std::string, Manager> managers_;
};

}  // namespace tessmar::kqv
