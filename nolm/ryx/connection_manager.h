// The connections of one session: the master, and those that files travel on.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "nolm/ryx/ryx_connection.h"

namespace nolm::ryx {

/// Makes each connection wait longer before the next attempt: none for the second, then half a second more
/// every time, up to a minute.
class ConnectBackoffStrategy {
 public:
  /// Whether the connection may try now, at this time in milliseconds. If so, the attempt counts.
  bool Get(std::int32_t connection_id, std::int64_t now);
  bool HasFailed(std::int32_t connection_id) const;  // at least once since it was last cleared
  void Clear() { rules_.clear(); }
  void ClearWithConnectId(std::int32_t connection_id) { rules_.erase(connection_id); }

 private:
  struct Rule {
    std::int64_t attempts = 0, last = 0;
  };
  std::map<std::int32_t, Rule> rules_;
};

/// Lives in its session, on the session loop.
class ConnectionManager {
 public:
  using ConnectionPtr = std::shared_ptr<RyxConnection>;
  static constexpr std::size_t kMaxConcurrentConnectionPerSite = 3;

  ConnectionManager(std::shared_ptr<UserContext> context, RyxConnectionDelegate* delegate);
  ~ConnectionManager();

  const ConnectionPtr& master_connection() const { return master_; }

  /// The best connection for one more request of the site, which may be new. Null when the ids have run out.
  ConnectionPtr GetConnection(SiteType site);
  ConnectionPtr GetConnectionById(std::int32_t connection_id);  // or null
  std::vector<ConnectionPtr> OtherConnections() const;          // all but the master, by site and id

  /// Connects those that the session wants and that aren't connected, as their backoff and the network allow.
  /// While one is held back it looks again, and asks again whether it is wanted.
  void CheckIfNeedReconnect();
  void StartReconnectTimer();  // does that after a while
  /// False when it isn't in the pool. The master always stays.
  bool RemoveConnection(const ConnectionPtr& connection);
  void RemoveIdleConnections();

  void DisconnectConnectionPool();
  void Close();  // for good

  ConnectBackoffStrategy backoff_strategy;

 private:
  using Pool = std::map<std::int32_t, ConnectionPtr>;

  /// How good a choice a connection is, the best first; nobody uses the first two. An answer that comes in
  /// parts may be a film: nobody goes behind it while another connection is on its way. So is one whose token
  /// was refused, since the next token is.
  enum class Rank { kFree, kFreeSoon, kQuick, kComing, kRefused, kFilm, kFailing };
  Rank RankOf(const RyxConnection& connection) const;

  ConnectionPtr CreateConnection(SiteType site);
  bool IsMissing(const RyxConnection& connection) const;
  void StartConnectionIdleCheckTimer();

  const std::shared_ptr<UserContext> context_;
  RyxConnectionDelegate* const delegate_;
  const base::Logger& logger_ = context_->logger;
  std::int32_t next_connection_id_ = 1;
  std::map<SiteType, std::size_t> turns_;
  std::map<SiteType, Pool> site_pools_;
  std::int64_t reconnect_timer_id_ = EventLoop::kInvalidTimerId;
  std::int64_t idle_check_timer_id_ = EventLoop::kInvalidTimerId;
  const ConnectionPtr master_;
};

}  // namespace nolm::ryx
