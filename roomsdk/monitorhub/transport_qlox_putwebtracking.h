// Telemetry by web tracking: batches of records as compressed JSON, without credentials.
#pragma once
#include <chrono>
#include <memory>

#include "roomsdk/monitorhub/monitor_hub.h"

namespace monitorhub {

/// Records wait until there is a destination and until they have been delivered; any answer of the service
/// counts as delivery. After a failed delivery the oldest record travels alone. Once more than `max_waiting`
/// bytes wait, as many as the log producer keeps, new records are dropped.
class TransportQLOXPutWebtracking final : public Transport {
 public:
  explicit TransportQLOXPutWebtracking(Clock clock,
                                       std::chrono::milliseconds burst_interval = std::chrono::seconds(2),
                                       std::size_t max_waiting = 64 << 20);
  ~TransportQLOXPutWebtracking() override;

  void SetParam(const TransportParam& param) override;
  void Drain(std::chrono::milliseconds limit) override;
  void SendReportData(ElapsedClock::time_point time, const std::string& metric,
                      const Fields& fields) override;

 private:
  class Sender;
  const std::unique_ptr<Sender> sender_;
};

}  // namespace monitorhub
