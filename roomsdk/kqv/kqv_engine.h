// The room engine: one in a process, whatever backend it runs on at the moment.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/wqx_module.h"
#include "roomsdk/kqv/kqv_manager.h"
#include "roomsdk/kqv/kqv_setting_service.h"

namespace tessmar::kqv {

using wqx::FailureFunction;
using wqx::SuccessFunction;
using wqx::WQXError;

/// The numbers are fixed: telemetry's records name the backend by them.
enum class KqvEngineType : std::int32_t {
  kNone = 1,       // no engine, or no backend chosen yet
  kMessaging = 2,  // the long link
  kRoom = 3,       // the room-service link
};

enum class KQVLogLevel : std::int32_t { debug, info, warning, error, fatal };

class KQVEngineStartListener {
 public:
  virtual ~KQVEngineStartListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class KQVManagerCreateListener {
 public:
  virtual ~KQVManagerCreateListener() = default;
  virtual void OnSuccess(const std::shared_ptr<KQVManager>& manager) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class KQVReleaseManagerListener {
 public:
  virtual ~KQVReleaseManagerListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class KQVResetUserDataListener {
 public:
  virtual ~KQVResetUserDataListener() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};
class KQVEngineListener {
 public:
  virtual ~KQVEngineListener() = default;
  virtual void OnDBError(const std::string& uid, const WQXError& error) = 0;
};
class KQVLogHandler {
 public:
  virtual ~KQVLogHandler() = default;
  virtual void OnLog(KQVLogLevel level, const std::string& line) = 0;
};

/// From any thread. Results arrive on a thread of the engine, and never inside the call. Handles own what
/// they point to; after `ReleaseKQVEngine` an engine that is still held refuses everything with "not init".
class KQVEngine {
 public:
  using OnManager = std::function<void(const std::shared_ptr<KQVManager>& manager)>;

  virtual ~KQVEngine() = default;
  virtual WQXError RegisterModule(const std::shared_ptr<wqx::WQXModuleInfo>& module) = 0;
  virtual void OnAppDidEnterBackground() = 0;
  virtual void OnAppWillEnterForeground() = 0;
  virtual std::shared_ptr<KQVSettingService> GetSettingService() = 0;
  virtual bool IsStarted() = 0;
  virtual void Start(const std::shared_ptr<KQVEngineStartListener>& listener);
  virtual void Start(SuccessFunction on_success, FailureFunction on_failure) = 0;
  virtual void SetListener(const std::shared_ptr<KQVEngineListener>& listener) = 0;
  virtual std::vector<std::string> GetUserIds() = 0;
  virtual void CreateKQVManager(const std::string& uid,
                                const std::shared_ptr<KQVManagerCreateListener>& listener);
  virtual void CreateKQVManager(const std::string& uid, OnManager on_success, FailureFunction on_failure) = 0;
  virtual std::shared_ptr<KQVManager> GetKQVManager(const std::string& uid) = 0;
  virtual void ReleaseKQVManager(const std::string& uid,
                                 const std::shared_ptr<KQVReleaseManagerListener>& listener);
  virtual void ReleaseKQVManager(const std::string& uid, SuccessFunction on_success,
                                 FailureFunction on_failure) = 0;
  virtual std::int64_t GetServerTimeClock() = 0;  // milliseconds

  /// The engine of the process. A second call gives the one that exists. None for a type without a maker, and
  /// when the system refuses a thread or file descriptors: then a later call may do.
  static std::shared_ptr<KQVEngine> CreateKQVEngine(KqvEngineType type);
  static std::shared_ptr<KQVEngine> GetKQVEngine();
  /// Its threads have ended when this returns, unless it is called on one of them.
  static void ReleaseKQVEngine();
  static KqvEngineType GetEngineType();

  static void SetLogHandler(KQVLogLevel level, const std::shared_ptr<KQVLogHandler>& handler);
  /// Both do nothing: tokens go with their user's logout, and what the long link keeps of him goes with
  /// `WQXEngine::ResetUserData`.
  static void ResetUserData(const std::string& data_path, const std::string& uid, const std::string& app_id,
                            const std::shared_ptr<KQVResetUserDataListener>& listener);
  static void ResetUserData(const std::string& data_path, const std::string& uid, const std::string& app_id,
                            SuccessFunction on_success, FailureFunction on_failure);
};

}  // namespace tessmar::kqv
