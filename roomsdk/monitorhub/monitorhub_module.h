// The door into telemetry: where records go, whom they speak of, events and the heartbeat.
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "nolm/base/callback_slot.h"
#include "roomsdk/monitorhub/app_info.h"
#include "roomsdk/monitorhub/heartbeat.h"

namespace monitorhub {
class MonitorHub;
}

namespace tessmar::monitorhub {

using Fields = std::map<std::string, std::string>;

// Ids of the event table (metrics.h).
enum class MonitorhubEvent : std::int32_t {};
enum class MonitorhubProcedure : std::int32_t {};
enum class MonitorhubTraceType : std::int32_t {};

struct MonitorhubStsTokenModel {
  std::string accessKeyId, accessKeySecret, securityToken;
  std::int32_t expireTimeS = 0;
};

struct MonitorhubQloxConfigModel {
  std::string endpoint, project, logStore;
  MonitorhubStsTokenModel stsToken;
};

struct MonitorhubReportConfig {
  std::int32_t reportMode = 1;  // 1: web tracking, 2: log producer; with any other records wait
  MonitorhubQloxConfigModel qloxConfig;
  std::int32_t heartbeatIntervalS = 5;  // samples for each heartbeat record; counts from the next start
};

/// The application's side of the heartbeat.
class MonitorhubHeartbeatCallback {
 public:
  virtual ~MonitorhubHeartbeatCallback() = default;
  /// What the user is doing: "status" and measurements. Called once a second on telemetry's thread; it must
  /// not wait for anything that waits for telemetry.
  virtual Fields OnHeartbeatProcess() = 0;
};

/// From any thread. No operation tells its caller of a failure, and none waits for the network.
class MonitorhubModule {
 public:
  /// The one of the process, which lives to its end.
  static std::shared_ptr<MonitorhubModule> GetMonitorhubModule();

  /// `tick`: the time between two samples.
  explicit MonitorhubModule(std::chrono::milliseconds tick = std::chrono::seconds(1));
  ~MonitorhubModule();
  MonitorhubModule(const MonitorhubModule&) = delete;

  void SetSyncUnixtimeNow(std::int64_t milliseconds);

  /// Starts telemetry, or starts it again. One stop is enough, however often it was started.
  void InitMonitorhubModule();
  /// Ends the heartbeat. Events are still reported.
  void UninitMonitorhubModule();

  /// The first complete configuration decides where records go; later ones count after the next start.
  void SetConfig(const MonitorhubReportConfig& config);
  void UpdateStsToken(const MonitorhubStsTokenModel& token);

  std::shared_ptr<MonitorhubAppInfo> GetAppInfo() const { return app_info_; }
  std::shared_ptr<MonitorhubExtInfo> GetExtInfo() const { return ext_info_; }

  void ReportNormalEvent(MonitorhubEvent event, const Fields& extraFields, std::int64_t errorCode,
                         const std::string& errorMsg);
  std::string MakeTraceId(MonitorhubProcedure procedure) const;  // 16 hexadecimal digits
  void ReportTraceEvent(MonitorhubTraceType type, const std::string& traceId, MonitorhubProcedure procedureId,
                        MonitorhubEvent eventId, const Fields& extraFields, std::int64_t errorCode,
                        const std::string& errorMsg);

  /// An empty one removes it. Afterwards the old one isn't called any more.
  void SetHeartbeatCallback(std::shared_ptr<MonitorhubHeartbeatCallback> callback);

 private:
  void Stop();
  void OnHeartbeatProcess();
  Fields WithBaseFields(Fields fields) const;

  const std::shared_ptr<MonitorhubAppInfo> app_info_ = std::make_shared<MonitorhubAppInfo>();
  const std::shared_ptr<MonitorhubExtInfo> ext_info_ = std::make_shared<MonitorhubExtInfo>();
  const std::shared_ptr<::monitorhub::MonitorHub> hub_;
  nolm::base::CallbackSlot<Fields()> sample_;
  Heartbeat heartbeat_;  // the tick's, while there is one

  std::mutex mutex_;  // for starts, stops and the rest
  MonitorhubReportConfig config_;
  bool started_ = false;
  bool handed_on_ = false;  // a transport has taken the configuration since the last start
};

}  // namespace tessmar::monitorhub
