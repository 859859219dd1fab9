#include "nolm/ryx/connection_manager.h"

#include <algorithm>
#include <utility>

#include "nolm/ryx/date_time.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {

bool ConnectBackoffStrategy::Get(std::int32_t connection_id, std::int64_t now) {
  Rule& rule = rules_[connection_id];
  const std::int64_t pause =
      std::min<std::int64_t>(std::max<std::int64_t>(rule.attempts - 1, 0) * 500, 60000);
  if (rule.attempts > 0 && now - rule.last < pause) return false;
  ++rule.attempts;
  rule.last = now;
  return true;
}

bool ConnectBackoffStrategy::HasFailed(std::int32_t connection_id) const {
  const auto rule = rules_.find(connection_id);
  return rule != rules_.end() && rule->second.attempts > 1;
}

ConnectionManager::ConnectionManager(std::shared_ptr<UserContext> context, RyxConnectionDelegate* delegate)
    : context_(std::move(context)), delegate_(delegate), master_(CreateConnection(SiteType::MainSite)) {}

ConnectionManager::~ConnectionManager() {
  context_->session_loop->RemoveTimer(reconnect_timer_id_);
  context_->session_loop->RemoveTimer(idle_check_timer_id_);
}

ConnectionManager::ConnectionPtr ConnectionManager::CreateConnection(SiteType site) {
  if (next_connection_id_ < 0) {
    logger_.Error("connection manager next connection_id overflow");
    return nullptr;
  }
  const std::int32_t id = next_connection_id_;
  next_connection_id_ = id == INT32_MAX ? -1 : id + 1;
  const auto connection = std::make_shared<RyxConnection>(context_, site, id, delegate_);
  logger_.Debug("connection manager create connection=", id, ", site.id=", site);
  if (site != SiteType::MainSite) {
    site_pools_[site].emplace(id, connection);
    StartConnectionIdleCheckTimer();
  }
  return connection;
}

ConnectionManager::ConnectionPtr ConnectionManager::GetConnection(SiteType site, std::int32_t connection_id) {
  if (site <= SiteType::MainSite || site > SiteType::ProxyAgentTestSite) return master_;
  const Pool& pool = site_pools_[site];
  if (const auto found = pool.find(connection_id); found != pool.end()) return found->second;
  if (connection_id != 0)
    logger_.Info("can't find valid ryx connection_id=", connection_id, ", site=", site,
                 ", will continue select another connection.");
  std::vector<ConnectionPtr> unused, quick, coming, registered, all;
  bool one_fails = false;  // then so would another
  for (const auto& [id, connection] : pool) {
    const bool in = connection->status() == RyxConnectionStatus::Authed;
    const bool fails = !in && backoff_strategy.HasFailed(id);
    one_fails |= fails;
    all.push_back(connection);
    if (in) registered.push_back(connection);
    if (in && delegate_->ReceivedOn(*connection) == 0) quick.push_back(connection);
    if (!in && !fails) coming.push_back(connection);
    if (!fails && !delegate_->IsBusy(*connection)) unused.push_back(connection);
  }
  if (!unused.empty()) return *std::ranges::max_element(unused, {}, &RyxConnection::status);
  const bool limited = site == SiteType::UploadSite || site == SiteType::DownloadSite;
  if (all.empty() || (!one_fails && (!limited || all.size() < kMaxConcurrentConnectionPerSite)))
    return CreateConnection(site);
  // An answer that comes in parts may be a film: nobody goes behind it while there is another connection, or
  // one on its way that hasn't failed yet.
  for (const auto* shared : {&quick, &coming, &registered})
    if (!shared->empty()) return (*shared)[turns_[site]++ % shared->size()];
  return all[turns_[site]++ % all.size()];
}

ConnectionManager::ConnectionPtr ConnectionManager::GetConnectionById(std::int32_t connection_id) {
  if (master_->id() == connection_id) return master_;
  for (const auto& connection : OtherConnections())
    if (connection->id() == connection_id) return connection;
  return nullptr;
}

std::vector<ConnectionManager::ConnectionPtr> ConnectionManager::OtherConnections() const {
  std::vector<ConnectionPtr> connections;
  for (const auto& [site, pool] : site_pools_)
    for (const auto& entry : pool) connections.push_back(entry.second);
  return connections;
}

void ConnectionManager::CheckIfNeedReconnect() {
  auto connections = OtherConnections();
  connections.insert(connections.begin(), master_);
  std::erase_if(connections, [this](const auto& connection) { return !IsMissing(*connection); });
  if (connections.empty()) return;
  if (NetworkService::GetInstance().IsNetworkAvailable())
    for (const auto& connection : connections) {
      const std::int64_t now = DateTime::ElapsedMillis();
      // A server that registers the master and closes it at once clears its backoff, but not this pause.
      const bool hurries =
          connection == master_ && now - master_->last_attempt() < 2 * Setting::Get()->times.check_connection;
      if (!hurries && IsMissing(*connection) &&  // one before it may have changed that
          backoff_strategy.Get(connection->id(), now))
        connection->Connect();
    }
  if (std::ranges::any_of(connections, [this](const auto& connection) { return IsMissing(*connection); }))
    StartReconnectTimer();
}

bool ConnectionManager::IsMissing(const RyxConnection& connection) const {
  return connection.status() == RyxConnectionStatus::Unconnected && delegate_->IsWanted(connection);
}

void ConnectionManager::StartReconnectTimer() {
  if (reconnect_timer_id_ != EventLoop::kInvalidTimerId) return;
  reconnect_timer_id_ = context_->session_loop->AddTimer(Setting::Get()->times.check_connection, [this] {
    reconnect_timer_id_ = EventLoop::kInvalidTimerId;
    CheckIfNeedReconnect();
  });
}

void ConnectionManager::StartConnectionIdleCheckTimer() {
  if (idle_check_timer_id_ != EventLoop::kInvalidTimerId) return;
  idle_check_timer_id_ = context_->session_loop->AddTimer(Setting::Get()->times.check_idle, [this] {
    idle_check_timer_id_ = EventLoop::kInvalidTimerId;
    RemoveIdleConnections();
    if (!site_pools_.empty()) StartConnectionIdleCheckTimer();
  });
}

void ConnectionManager::RemoveIdleConnections() {
  for (const auto& connection : OtherConnections())
    if (connection->CheckIfIdleTimeout() && !delegate_->IsBusy(*connection)) RemoveConnection(connection);
}

bool ConnectionManager::RemoveConnection(const ConnectionPtr& connection) {
  const auto pool = site_pools_.find(connection->site());
  if (pool == site_pools_.end() || pool->second.erase(connection->id()) == 0) return false;
  if (pool->second.empty()) site_pools_.erase(pool);
  logger_.Info("connection manager remove ryxconnection, site=", connection->site(),
               ", connection_id=", connection->id());
  backoff_strategy.ClearWithConnectId(connection->id());
  connection->Disconnect();
  return true;
}

void ConnectionManager::DisconnectConnectionPool() {
  logger_.Info("trigger conn_manager connection pool disconnect .");
  master_->Disconnect();
  for (const auto& connection : OtherConnections()) connection->Disconnect();
}

void ConnectionManager::Close() {
  for (const auto& connection : OtherConnections()) connection->CloseSilently();
  site_pools_.clear();
  master_->CloseSilently();
}

}  // namespace nolm::ryx
