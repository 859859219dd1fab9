#include "roomsdk/monitorhub/transport_qlox_sdk.h"

#include <utility>

#include "roomsdk/monitorhub/producer/httpc.h"

namespace monitorhub {

TransportQLOXSDK::TransportQLOXSDK(Clock clock) : Transport(std::move(clock)) {
  qloxsdk_httpc_init();
  config_->get_time = [this] { return static_cast<std::int64_t>(clock_() / 1000); };
}

TransportQLOXSDK::~TransportQLOXSDK() {
  producer_ = nullptr;  // uploads what is left
  qloxsdk_httpc_uninit();
}

void TransportQLOXSDK::SetParam(const TransportParam& param) {
  if (log_producer_config_reset_security_token(
          config_.get(), {param.accessKeyId, param.accessKeySecret, param.securityToken}))
    log_producer_client_network_recover(producer_.get());
  if (producer_) return;
  config_->endpoint = param.endpoint;
  config_->project = param.project;
  config_->logstore = param.logStore;
  producer_ = create_log_producer(config_, nullptr);
}

void TransportQLOXSDK::SendReportData(ElapsedClock::time_point time, const std::string& metric,
                                      const Fields& fields) {
  const std::string its = UnixTime(time);
  pairs_ = {{"_metric_name", metric}, {"_its", its}};
  for (const auto& [key, value] : fields)
    if (!key.empty()) pairs_.emplace_back(key, value);
  log_producer_client_add_log(producer_.get(), pairs_);
  pairs_.clear();
}

}  // namespace monitorhub
