// Telemetry by signed uploads: every record becomes a log of the log producer.
#pragma once
#include <memory>
#include <vector>

#include "roomsdk/monitorhub/monitor_hub.h"
#include "roomsdk/monitorhub/producer/log_producer.h"

namespace monitorhub {

class TransportQLOXSDK final : public Transport {
 public:
  explicit TransportQLOXSDK(Clock clock);
  ~TransportQLOXSDK() override;

  /// The first call sets the destination, every call the credentials.
  void SetParam(const TransportParam& param) override;
  void Drain(std::chrono::milliseconds limit) override { log_producer_client_drain(producer_.get(), limit); }
  void SendReportData(ElapsedClock::time_point time, const std::string& metric,
                      const Fields& fields) override;

 private:
  const std::shared_ptr<log_producer_config> config_ = std::make_shared<log_producer_config>();
  std::shared_ptr<log_producer> producer_;
  std::vector<log_pair> pairs_;  // keeps its memory from one record to the next
};

}  // namespace monitorhub
