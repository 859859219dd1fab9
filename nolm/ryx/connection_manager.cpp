#include "nolm/ryx/connection_manager.h"

#include <algorithm>
#include <utility>

#include "nolm/base/crypto.h"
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

ConnectionManager::Rank ConnectionManager::RankOf(const RyxConnection& connection) const {
  const bool in = connection.status() == RyxConnectionStatus::Authed;
  if (connection.WaitsForToken()) return Rank::kRefused;
  if (!in && backoff_strategy.HasFailed(connection.id())) return Rank::kFailing;
  if (!delegate_->IsBusy(connection)) return in ? Rank::kFree : Rank::kFreeSoon;
  if (!in) return Rank::kComing;
  return delegate_->CarriesFilm(connection) ? Rank::kFilm : Rank::kQuick;
}

ConnectionManager::ConnectionPtr ConnectionManager::GetConnection(SiteType site) {
  if (site <= SiteType::MainSite || site > SiteType::ProxyAgentTestSite) return master_;
  std::map<Rank, std::vector<ConnectionPtr>> ranks;
  const Pool& pool = site_pools_[site];
  for (const auto& [id, connection] : pool) ranks[RankOf(*connection)].push_back(connection);

  const bool limited = site == SiteType::UploadSite || site == SiteType::DownloadSite;
  const bool full = limited && pool.size() >= kMaxConcurrentConnectionPerSite;
  const bool hopeless = ranks.contains(Rank::kRefused) || ranks.contains(Rank::kFailing);  // for others, too
  if (ranks.empty() || (ranks.begin()->first > Rank::kFreeSoon && !full && !hopeless))
    return CreateConnection(site);
  const auto& [rank, best] = *ranks.begin();
  return rank <= Rank::kFreeSoon ? best.front() : best[turns_[site]++ % best.size()];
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
      const bool hurries = connection == master_ &&
                           now - master_->last_attempt() < 3 * Setting::Get()->times.check_connection / 2;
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
  // Sooner by chance: all who have lost a server together would come back together.
  const std::int64_t interval = Setting::Get()->times.check_connection;
  const auto delay = interval - base::RandomInt(0, interval / 2 + 1);
  reconnect_timer_id_ = context_->session_loop->AddTimer(delay, [this] {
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
