/*
 * Carries records from named hubs to a single transport through a manager that the process shares
 * and counts users of. A hub looks up the metric and name of an event, adds the common fields and
 * hands the record to the manager, which sends it or lets it wait until `SetParam` has made a
 * transport. Meanwhile the manager's loop calls each registered hub's heartbeat. Hubs register
 * with the manager that exists at that moment, so `Init` has to come first. Locks are released
 * before heartbeats run or a transport is drained.
 */
#include "roomsdk/monitorhub/monitor_hub.h"

#include <algorithm>
#include <utility>

#include "roomsdk/monitorhub/metrics.h"
#include "roomsdk/monitorhub/transport_qlox_putwebtracking.h"
#include "roomsdk/monitorhub/transport_qlox_sdk.h"

namespace monitorhub {
namespace {

constexpr std::size_t kMaxWaiting = 2000;

// The manager of the process. Starts and stops have a lock of their own, so that a heartbeat may look around
// while somebody waits for its end.
struct Process {
  std::mutex start_stop;
  int users = 0;

  std::mutex mutex;
  std::shared_ptr<MonitorHubManager> manager;
};
Process& TheProcess() {
  // Created on first use and deliberately not deleted, so that threads and destructors still
  // running at the end of the process find it intact.
  static auto& process = *new Process;
  return process;
}

std::unique_ptr<Transport> MakeTransport(std::int32_t type, Transport::Clock clock) {
  if (type == TransportParam::kLogProducer) return std::make_unique<TransportQLOXSDK>(std::move(clock));
  if (type == TransportParam::kWebTracking)
    return std::make_unique<TransportQLOXPutWebtracking>(std::move(clock));
  // `kNone` and unknown types end here; `SetParam` then returns false and the records go on
  // waiting.
  return nullptr;
}

}  // namespace

bool TransportParam::IsValid(bool needs_destination) const {
  // Takes unsigned char so that bytes from 0x80 up count as large values, not negative ones, and
  // pass. "a b" fails on its blank; an empty text passes, so a missing securityToken is no
  // obstacle.
  const auto clean = [](const std::string& text) {
    return std::all_of(text.begin(), text.end(), [](unsigned char c) { return c > ' ' && c != 0x7f; });
  };
  if (needs_destination && (endpoint.empty() || project.empty() || logStore.empty())) return false;
  if (type == kLogProducer && (accessKeyId.empty() || accessKeySecret.empty())) return false;
  return clean(endpoint) && clean(project) && clean(logStore) && clean(accessKeyId) &&
         clean(accessKeySecret) && clean(securityToken);
}

std::string Transport::UnixTime(ElapsedClock::time_point time) const {
  const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(ElapsedClock::now() - time);
  // Counted back from the synced clock at the time of the call: with the clock at 10000 and an age
  // of 250 the result is "9750". A record that waited through a sync is thus dated by the
  // corrected time.
  return std::to_string(clock_() - age.count());
}

// ---- hub

bool MonitorHub::InitMonitorHub(const std::string& name) {
  const std::lock_guard lock(mutex_);
  if (registered_) return false;
  const auto manager = MonitorHubManager::GetInstance();
  manager_ = manager;
  // The hub must be owned by a shared_ptr: otherwise `weak_from_this` is empty and the tick finds
  // nobody under the name. `manager_` is set before this check, so a hub whose name is refused can
  // still report.
  if (name.empty() || !manager || !manager->RegisterMonitorHub(name, weak_from_this())) return false;
  name_ = name;
  return registered_ = true;
}

void MonitorHub::UninitMonitorHub() {
  const std::lock_guard lock(mutex_);
  if (!std::exchange(registered_, false)) return;
  if (const auto manager = manager_.lock()) manager->UnregisterMonitorHub(name_);
}

std::string MonitorHub::GetMonitorHubName() const {
  const std::lock_guard lock(mutex_);
  return name_;
}

void MonitorHub::ReportDataToRemote(const std::string& metric, Fields fields) {
  std::unique_lock lock(mutex_);
  const auto manager = manager_.lock();
  lock.unlock();
  if (manager) manager->ReportRawDataToRemote(metric, std::move(fields));
}

void MonitorHub::ReportNormalEventToRemote(std::int32_t event, Fields fields, std::int64_t error_code,
                                           const std::string& error_message) {
  const MetricItem* const info = GetEventInfo(event);
  if (info) Report(info->metric, "", "", "", info->name, std::move(fields), error_code, error_message);
}

void MonitorHub::ReportTraceEventToRemote(std::int32_t trace_type, const std::string& trace_id,
                                          std::int32_t procedure, std::int32_t event, Fields fields,
                                          std::int64_t error_code, const std::string& error_message) {
  const MetricItem* const about = GetProcedureInfo(procedure);
  const MetricItem* const info = GetEventInfo(event);
  // Procedure 100 accepts event 108, as both are under `kRtc`, but not 180, which is under
  // `kRtcHeart`. Event 0 isn't in the table and goes out with an empty name.
  if (!about || (info && info->metric != about->metric)) return;
  Report(about->metric, trace_id, std::to_string(trace_type), about->name, info ? info->name : "",
         std::move(fields), error_code, error_message);
}

void MonitorHub::Report(std::string_view metric, std::string_view trace_id, std::string_view trace_type,
                        std::string_view procedure, std::string_view event, Fields fields,
                        std::int64_t error_code, std::string_view error_message) {
  // These six keys belong to the hub: values that the caller put under them are overwritten.
  fields["_trace_id"] = trace_id;
  fields["_trace_type"] = trace_type;
  fields["_procedure_name"] = procedure;
  fields["_event_name"] = event;
  fields["_error_code"] = std::to_string(error_code);
  fields["_error_msg"] = error_message;
  ReportDataToRemote(std::string(metric), std::move(fields));
}

// ---- manager

void MonitorHubManager::Init(Tick tick) {
  Process& process = TheProcess();
  const std::lock_guard start(process.start_stop);
  if (process.users++ > 0) return;
  const auto manager = std::make_shared<MonitorHubManager>(tick);
  // Can't move into the constructor: `weak_from_this` works only once the shared_ptr owns the
  // manager.
  manager->TickLater();
  const std::lock_guard lock(process.mutex);
  process.manager = manager;
}

void MonitorHubManager::Uninit() {
  Process& process = TheProcess();
  const std::lock_guard stop(process.start_stop);
  if (process.users == 0 || --process.users > 0) return;
  std::unique_lock lock(process.mutex);
  // Taken out before `Stop`, and the lock released, because the last heartbeat may call
  // `GetInstance`: it gets null then instead of blocking. `start_stop` stays held, so a heartbeat
  // must call neither `Init` nor `Uninit`.
  const auto manager = std::exchange(process.manager, nullptr);
  lock.unlock();
  manager->Stop();
}

std::shared_ptr<MonitorHubManager> MonitorHubManager::GetInstance() {
  Process& process = TheProcess();
  const std::lock_guard lock(process.mutex);
  return process.manager;
}

std::shared_ptr<MonitorHub> MonitorHubManager::GetMonitorHub(const std::string& name) {
  const auto manager = GetInstance();
  return manager ? manager->Find(name) : nullptr;
}

bool MonitorHubManager::SetTransportParam(const TransportParam& param) {
  const auto manager = GetInstance();
  return manager && manager->SetParam(param);
}

void MonitorHubManager::SetSyncUnixTimeNow(std::int64_t milliseconds) {
  if (const auto manager = GetInstance()) manager->SyncTime(std::chrono::milliseconds(milliseconds));
}

MonitorHubManager::MonitorHubManager(Tick tick) : tick_(tick) {
  SyncTime(std::chrono::system_clock::now().time_since_epoch());
}

std::shared_ptr<nolm::base::TaskLoop> MonitorHubManager::Loop() {
  const auto manager = GetInstance();
  return manager ? manager->loop_.loop() : nullptr;
}

void MonitorHubManager::TickLater() {
  const auto now = std::chrono::steady_clock::now();
  // The task holds a weak pointer, so a waiting tick doesn't keep the manager alive. With a tick
  // of 1000 ms and the steady clock at 12.3 s the delay is 700 ms. The tick must not be zero, as
  // the remainder divides by it.
  loop_->Post(
      [weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        // Scheduled before the heartbeats run, so that their duration doesn't push the next tick
        // back.
        self->TickLater();
        self->OnTimer();
      },
      tick_ - now.time_since_epoch() % tick_);  // on the whole second
}

void MonitorHubManager::Stop() {
  loop_->Post([self = shared_from_this()] { self->OnTimer(); });  // one last tick
  // The loop ends before the transport is taken away, so that records from the last heartbeats
  // still reach it.
  loop_->End();

  std::unique_lock lock(transport_mutex_);
  const auto transport = std::move(transport_);
  lock.unlock();  // its end takes a while
}

void MonitorHubManager::OnTimer() {
  std::unique_lock lock(hubs_mutex_);
  // Works on a copy, so that a heartbeat may register or remove hubs without blocking on
  // `hubs_mutex_`.
  const auto hubs = hubs_;
  lock.unlock();
  for (const auto& [name, unused] : hubs)
    if (const auto hub = Find(name)) hub->InnerOnHeartbeatProcess();  // unless it has left since
}

std::shared_ptr<MonitorHub> MonitorHubManager::Find(const std::string& name) {
  const std::lock_guard lock(hubs_mutex_);
  const auto found = hubs_.find(name);
  return found == hubs_.end() ? nullptr : found->second.lock();
}

bool MonitorHubManager::RegisterMonitorHub(const std::string& name, std::weak_ptr<MonitorHub> hub) {
  const std::lock_guard lock(hubs_mutex_);
  // A new name gets an empty weak pointer, which counts as expired, so it is treated like the name
  // of a hub that has died: both are free to take.
  auto& entry = hubs_[name];
  if (!entry.expired()) return false;
  entry = std::move(hub);
  return true;
}

void MonitorHubManager::UnregisterMonitorHub(const std::string& name) {
  const std::lock_guard lock(hubs_mutex_);
  hubs_.erase(name);
}

bool MonitorHubManager::SetParam(const TransportParam& param) {
  const std::lock_guard lock(transport_mutex_);
  if (transport_ && param.type != transport_type_) return false;
  // The log producer keeps its destination: once it runs, credentials are enough.
  if (!param.IsValid(!transport_ || param.type != TransportParam::kLogProducer)) return false;
  // The clock keeps a bare `this`, so the transport must not outlive the manager. `Drain`
  // therefore holds the manager for as long as it holds the transport.
  if (!transport_) transport_ = MakeTransport(param.type, [this] { return GetTimeNow(); });
  if (!transport_) return false;
  transport_type_ = param.type;
  // The parameters come first, then the waiting records, oldest first. The lock is held
  // throughout, so no new record overtakes them.
  transport_->SetParam(param);
  for (const Record& record : waiting_) transport_->SendReportData(record.time, record.metric, record.fields);
  waiting_ = {};
  return true;
}

void MonitorHubManager::ReportRawDataToRemote(const std::string& metric, Fields fields) {
  const std::lock_guard lock(transport_mutex_);
  const auto now = ElapsedClock::now();
  if (transport_) {
    transport_->SendReportData(now, metric, fields);
    return;
  }
  if (waiting_.size() >= kMaxWaiting) waiting_.pop_front();
  waiting_.push_back({now, metric, std::move(fields)});
}

void MonitorHubManager::Drain(std::chrono::milliseconds limit) {
  const auto manager = GetInstance();
  if (!manager) return;
  std::unique_lock lock(manager->transport_mutex_);
  // Copied out so that reporting threads needn't wait for the lock while this one drains.
  const auto transport = manager->transport_;
  lock.unlock();
  if (transport) transport->Drain(limit);
}

void MonitorHubManager::SyncTime(std::chrono::nanoseconds unix_time) {
  unix_minus_elapsed_ns_ = (unix_time - ElapsedClock::now().time_since_epoch()).count();
}

std::uint64_t MonitorHubManager::GetTimeNow() const {
  // Adds plain counts, so `ElapsedClock` has to tick in nanoseconds; the division makes
  // milliseconds of them.
  return (ElapsedClock::now().time_since_epoch().count() + unix_minus_elapsed_ns_) / 1'000'000;
}

}  // namespace monitorhub
