// The core of telemetry: named hubs that report records, a tick for all of them once a second, and the one
// transport that takes the records away.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "nolm/base/callback_slot.h"
#include "nolm/base/clock.h"
#include "nolm/base/task_loop.h"

namespace monitorhub {

using Fields = std::map<std::string, std::string>;

/// The log service refuses what seems to come from the past: records have the time that counts sleep.
using nolm::base::ElapsedClock;

/// Where records go, and how.
struct TransportParam {
  enum Type : std::int32_t { kNone = 0, kLogProducer = 2, kWebTracking = 3 };

  std::int32_t type = kNone;
  std::string endpoint, project, logStore;                  // the endpoint is a host with or without a port
  std::string accessKeyId, accessKeySecret, securityToken;  // log producer
  // Web tracking:
  std::int64_t drainTimeoutMs = 1500;  // how long the end waits for what is queued; negative: not at all
  std::int64_t connectTimeoutMs = 3000;
  std::int64_t sendTimeoutMs = 15000;
  std::int64_t retryIntervalMs = 3000;
  std::int32_t maxBatchBytes = 102400;

  /// Whether it says enough, the log producer's credentials too, and all texts can stand in a request: none
  /// holds blanks or control characters.
  bool IsValid(bool needs_destination) const;
  bool operator==(const TransportParam&) const = default;
};

/// Takes records to the log service. Its destructor waits a while for those it has. The manager makes one
/// call at a time; none of them waits for the network.
class Transport {
 public:
  using Clock = std::function<std::uint64_t()>;  // Unix time in milliseconds

  explicit Transport(Clock clock) : clock_(std::move(clock)) {}
  virtual ~Transport() = default;
  virtual void SetParam(const TransportParam& param) = 0;
  virtual void SendReportData(ElapsedClock::time_point time, const std::string& metric,
                              const Fields& fields) = 0;
  /// Sends what it has now, and waits for that: no longer than this, nor once the service has failed again.
  /// From any thread.
  virtual void Drain(std::chrono::milliseconds limit) = 0;

 protected:
  /// When something was, in Unix milliseconds.
  std::string UnixTime(ElapsedClock::time_point time) const;

  const Clock clock_;
};

class MonitorHubManager;

/// Reports records under the metrics of the event table. From any thread.
class MonitorHub : public std::enable_shared_from_this<MonitorHub> {
 public:
  /// Registers the hub for the tick. False when it is registered already, or somebody else under this name,
  /// or the name is empty. Events are dropped before the first call.
  bool InitMonitorHub(const std::string& name);
  void UninitMonitorHub();  // events still go out
  std::string GetMonitorHubName() const;

  void ReportDataToRemote(const std::string& metric, Fields fields);
  /// Ids that aren't in the event table are dropped.
  void ReportNormalEventToRemote(std::int32_t event, Fields fields, std::int64_t error_code,
                                 const std::string& error_message);
  /// The event may be missing (0); one of another metric than the procedure's is dropped.
  void ReportTraceEventToRemote(std::int32_t trace_type, const std::string& trace_id, std::int32_t procedure,
                                std::int32_t event, Fields fields, std::int64_t error_code,
                                const std::string& error_message);

  /// What the tick calls. When it returns, the one before isn't running any more.
  void SetHeartbeatProcessCallback(std::function<void()> callback) { heartbeat_.Set(std::move(callback)); }
  void InnerOnHeartbeatProcess() { heartbeat_(); }

 private:
  void Report(std::string_view metric, std::string_view trace_id, std::string_view trace_type,
              std::string_view procedure, std::string_view event, Fields fields, std::int64_t error_code,
              std::string_view error_message);

  mutable std::mutex mutex_;
  bool registered_ = false;
  std::string name_;
  std::weak_ptr<MonitorHubManager> manager_;
  nolm::base::CallbackSlot<void()> heartbeat_;
};

/// One for the process, as long as somebody counts himself in. From any thread. Only `Init` and `Uninit` wait
/// for each other: a heartbeat may use all the rest while it is being stopped.
class MonitorHubManager : public std::enable_shared_from_this<MonitorHubManager> {
 public:
  using Tick = std::chrono::milliseconds;

  static void Init(Tick tick = std::chrono::seconds(1));  // the first one's tick counts
  static void Uninit();
  static std::shared_ptr<MonitorHubManager> GetInstance();
  static std::shared_ptr<MonitorHub> GetMonitorHub(const std::string& name);
  /// The first complete block makes the transport, which then gets all records that have waited. Later ones
  /// of its type reach it too, those of another type are ignored. Returns whether a transport took it.
  static bool SetTransportParam(const TransportParam& param);
  /// `Transport::Drain` of whatever there is.
  static void Drain(std::chrono::milliseconds limit);
  static void SetSyncUnixTimeNow(std::int64_t milliseconds);
  /// Where the ticks run, for whoever has to do something in turn with them; null without a manager.
  static std::shared_ptr<nolm::base::TaskLoop> Loop();

  explicit MonitorHubManager(Tick tick);
  bool RegisterMonitorHub(const std::string& name, std::weak_ptr<MonitorHub> hub);
  void UnregisterMonitorHub(const std::string& name);
  /// Without a transport the last 2000 records wait for one.
  void ReportRawDataToRemote(const std::string& metric, Fields fields);
  /// Unix time in milliseconds as it was last synced. Steps of the device's clock don't change it.
  std::uint64_t GetTimeNow() const;

 private:
  struct Record {
    ElapsedClock::time_point time;
    std::string metric;
    Fields fields;
  };

  void Stop();
  void TickLater();
  void OnTimer();
  std::shared_ptr<MonitorHub> Find(const std::string& name);
  bool SetParam(const TransportParam& param);
  void SyncTime(std::chrono::nanoseconds unix_time);

  const Tick tick_;
  std::atomic<std::int64_t> unix_minus_elapsed_ns_;

  std::mutex hubs_mutex_;
  std::map<std::string, std::weak_ptr<MonitorHub>> hubs_;

  const nolm::base::WorkThread loop_{"telemetry"};

  std::mutex transport_mutex_;
  std::int32_t transport_type_ = TransportParam::kNone;
  std::shared_ptr<Transport> transport_;
  std::deque<Record> waiting_;
};

}  // namespace monitorhub
