// The messaging engine as the entry points hand it out.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "messaging/engine/wqx_engine.h"
#include "messaging/engine/wqx_setting_service_ex.h"
#include "messaging/engine/wqx_thread_service.h"

namespace tessmar::wqx {

class WQXManagerEx;

class WQXEngineEx final : public WQXEngine {
 public:
  WQXEngineEx();
  ~WQXEngineEx() override { Shutdown(); }

  /// Ends the engine, and waits for that, three seconds at the most; not at all on one of its own threads.
  void Shutdown();
  // None after the release
  std::shared_ptr<WQXSettingServiceEx> GetSettingServiceEx() const;
  std::shared_ptr<WQXThreadService> GetThreadService() const;
  std::shared_ptr<WQXManagerEx> GetWQXManagerEx(const WQXUserId& user) const;

  WQXError RegisterModule(const std::shared_ptr<WQXModuleInfo>& module) override;
  void OnAppDidEnterBackground() override { SetForeground(false); }
  void OnAppWillEnterForeground() override { SetForeground(true); }
  std::shared_ptr<WQXSettingService> GetSettingService() const override { return GetSettingServiceEx(); }
  bool IsStarted() override;
  void Start(const std::shared_ptr<WQXEngineStartListener>& listener) override;
  void Start(SuccessFunction on_success, FailureFunction on_failure) override;
  void SetListener(const std::shared_ptr<WQXEngineListener>& listener) override;
  std::vector<WQXUserId> GetUserIds() override;
  void CreateWQXManager(const WQXUserId& user, const BizParams& params,
                        const std::shared_ptr<WQXManagerCreateListener>& listener) override;
  void CreateWQXManager(const WQXUserId& user, const BizParams& params, OnManager on_success,
                        FailureFunction on_failure) override;
  std::shared_ptr<WQXManager> GetWQXManager(const WQXUserId& user) override;
  void ReleaseWQXManager(const WQXUserId& user,
                         const std::shared_ptr<WQXReleaseManagerListener>& listener) override;
  void ReleaseWQXManager(const WQXUserId& user, SuccessFunction on_success,
                         FailureFunction on_failure) override;
  std::int64_t GetServerTimeClock() override;

 private:
  struct Engine;  // all that there is until the release

  std::shared_ptr<Engine> engine() const;
  void SetForeground(bool foreground);

  mutable std::mutex mutex_;
  std::shared_ptr<Engine> engine_;
};

/// The engine of the process, or none. The slot owns it together with those who hold it.
std::shared_ptr<WQXEngineEx> HoldWQXEngine();

}  // namespace tessmar::wqx
