#include "roomsdk/monitorhub/monitorhub_module.h"

#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"
#include "roomsdk/monitorhub/monitor_hub.h"

using ::monitorhub::MonitorHubManager, ::monitorhub::TransportParam;

namespace tessmar::monitorhub {
namespace {

TransportParam::Type TransportType(std::int32_t report_mode) {
  return report_mode == 1   ? TransportParam::kWebTracking
         : report_mode == 2 ? TransportParam::kLogProducer
                            : TransportParam::kNone;
}

// Returns whether a transport has taken it.
bool HandOn(TransportParam::Type type, const MonitorhubQloxConfigModel& to) {
  TransportParam param;
  param.type = type;
  // Some services name theirs with a scheme, or with a "/" behind it. Uploads have their own of both.
  const std::size_t scheme = to.endpoint.find("://"), host = scheme == to.endpoint.npos ? 0 : scheme + 3;
  param.endpoint = to.endpoint.substr(host, to.endpoint.find('/', host) - host);
  param.project = to.project;
  param.logStore = to.logStore;
  param.accessKeyId = to.stsToken.accessKeyId;
  param.accessKeySecret = to.stsToken.accessKeySecret;
  param.securityToken = to.stsToken.securityToken;
  param.drainTimeoutMs = 5000;
  return MonitorHubManager::SetTransportParam(param);
}

}  // namespace

std::shared_ptr<MonitorhubModule> MonitorhubModule::GetMonitorhubModule() {
  static const auto& module = *new auto(std::make_shared<MonitorhubModule>());
  return module;
}

MonitorhubModule::MonitorhubModule(std::chrono::milliseconds tick)
    : hub_(std::make_shared<::monitorhub::MonitorHub>()) {
  MonitorHubManager::Init(tick);
}

MonitorhubModule::~MonitorhubModule() {
  UninitMonitorhubModule();
  MonitorHubManager::Uninit();
}

void MonitorhubModule::SetSyncUnixtimeNow(std::int64_t milliseconds) {
  MonitorHubManager::SetSyncUnixTimeNow(milliseconds);
}

void MonitorhubModule::InitMonitorhubModule() {
  const std::lock_guard lock(mutex_);
  Stop();
  heartbeat_.Restart(config_.heartbeatIntervalS);
  hub_->SetHeartbeatProcessCallback([this] { OnHeartbeatProcess(); });
  hub_->InitMonitorHub("MonitorhubModule_PaasSDKImpl");
  started_ = true;
}

void MonitorhubModule::UninitMonitorhubModule() {
  const std::lock_guard lock(mutex_);
  Stop();
}

void MonitorhubModule::Stop() {
  ext_info_->Clear();
  if (!std::exchange(started_, false)) return;
  hub_->UninitMonitorHub();
  hub_->SetHeartbeatProcessCallback(nullptr);
  handed_on_ = false;
}

void MonitorhubModule::SetConfig(const MonitorhubReportConfig& config) {
  const std::lock_guard lock(mutex_);
  config_ = config;
  const TransportParam::Type type = TransportType(config.reportMode);
  handed_on_ = type != TransportParam::kNone && (handed_on_ || HandOn(type, config.qloxConfig));
}

void MonitorhubModule::UpdateStsToken(const MonitorhubStsTokenModel& token) {
  const std::lock_guard lock(mutex_);
  config_.qloxConfig.stsToken = token;
  // A log producer that runs needs them, whatever the service wants by now. Alone they make none.
  const bool makes_one = TransportType(config_.reportMode) == TransportParam::kLogProducer;
  HandOn(TransportParam::kLogProducer,
         makes_one ? config_.qloxConfig : MonitorhubQloxConfigModel{"", "", "", token});
}

void MonitorhubModule::ReportNormalEvent(MonitorhubEvent event, const Fields& extraFields,
                                         std::int64_t errorCode, const std::string& errorMsg) {
  hub_->ReportNormalEventToRemote(static_cast<std::int32_t>(event), WithBaseFields(extraFields), errorCode,
                                  errorMsg);
}

std::string MonitorhubModule::MakeTraceId(MonitorhubProcedure) const {
  return nolm::base::HexDump(nolm::base::RandomBytes(8));
}

void MonitorhubModule::ReportTraceEvent(MonitorhubTraceType type, const std::string& traceId,
                                        MonitorhubProcedure procedureId, MonitorhubEvent eventId,
                                        const Fields& extraFields, std::int64_t errorCode,
                                        const std::string& errorMsg) {
  hub_->ReportTraceEventToRemote(static_cast<std::int32_t>(type), traceId,
                                 static_cast<std::int32_t>(procedureId), static_cast<std::int32_t>(eventId),
                                 WithBaseFields(extraFields), errorCode, errorMsg);
}

void MonitorhubModule::SetHeartbeatCallback(std::shared_ptr<MonitorhubHeartbeatCallback> callback) {
  if (!callback) return sample_.Clear();
  sample_.Set([callback = std::move(callback)] { return callback->OnHeartbeatProcess(); });
}

void MonitorhubModule::OnHeartbeatProcess() {
  if (!sample_) return;
  auto record = heartbeat_.Add(sample_(), app_info_->GetBizType());
  if (record) hub_->ReportDataToRemote(heartbeat_.metric(), WithBaseFields(std::move(*record)));
}

Fields MonitorhubModule::WithBaseFields(Fields fields) const {
  app_info_->AddTo(&fields);
  return fields;
}

}  // namespace tessmar::monitorhub
