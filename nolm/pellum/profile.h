// What a link tells about its runs: how each was connected, and how and why it ended.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace pellum::link {

enum TLinkStatus : std::int32_t {
  kTcpConnectIdle,
  kTcpConnecting,
  kTcpConnected,
  kTcpDisConnected,
  kTcpConnectFailed,
};
const char* LinkStatusName(TLinkStatus status);

/// Why a run ended. Each kind has codes of its own; those of a socket are its error numbers.
enum ErrCmdType : std::int32_t {
  kEctNone = 0,
  kEctNoAddress = 3,
  kEctSocket = 4,
  kEctTls = 8,
  kEctUserClose = 9,
  kEctIdleClose = 11,
};
inline constexpr int kCodeNoAddress = -10606;
inline constexpr int kCodeRemoteClosed = -10090;
inline constexpr int kCodeIdle = -10091;
inline constexpr int kCodeDisconnect = 10021;

/// Where an address comes from.
enum IPSourceType : std::int32_t { kNullIP, kDebugIP, kDNSIP, kNewDNSIP, kProxyIP, kBackupIP, kUserIP };
inline constexpr const char* IPSourceTypeString[] = {"NullIP",  "DebugIP",  "DNSIP", "NewDNSIP",
                                                     "ProxyIP", "BackupIP", "User"};

/// One address that a link may connect to.
struct IPPortItem {
  std::string raw_address;  // the server's address, as it was listed
  std::string host;
  std::string ip;
  std::uint16_t port = 0;
  IPSourceType source = kNullIP;
};
/// "ip:port:host:source|…"
std::string DumpTable(const std::vector<IPPortItem>& items);

std::int64_t Ticks();  // steady milliseconds, as all times here unless told otherwise

/// One heartbeat of a link.
struct NoopProfile {
  bool success = false;
  std::int64_t interval = 0, measured_interval = 0;  // the pause before it: planned, and as it was
  std::int64_t start_time = 0, cost = 0;
};

/// What was to be sent and didn't leave whole.
struct FailedTask {
  std::uint32_t taskid;
  std::size_t send_length, sent;  // bytes
};

/// One run of a link.
struct ConnectProfile {
  std::uint64_t channel_id = 0;  // of this run alone
  int net_type = -1;             // -1 none, 1 Wi-Fi, 2 mobile, 3 other
  std::string net_label, net_detail;
  std::int64_t start_time = 0;
  int prev_disconn_errcode = 0;

  std::vector<IPPortItem> ip_items;
  std::int64_t addr_start_time = 0, addr_end_time = 0;

  std::int64_t conn_time = 0;  // when connecting was over
  int conn_errcode = 0;
  std::int64_t conn_rtt = 0, conn_cost = 0;
  int try_count = 0;
  int ip_index = -1;                  // of the item that was connected
  std::string raw_address, host, ip;  // of that item; while there is none, of the first
  std::uint16_t port = 0;
  IPSourceType ip_type = kNullIP;  // that of the proxy, when there is one
  std::string local_ip;
  std::uint16_t local_port = 0;

  std::int64_t last_recv_time = 0;  // since 1970
  std::int64_t last_send_time = 0;

  // Filled in at its end.
  std::vector<NoopProfile> noop_profiles;  // its own heartbeats, when it has some
  std::vector<FailedTask> failed_tasks;

  std::int64_t disconn_time = 0;
  ErrCmdType disconn_errtype = kEctNone;
  int disconn_errcode = 0;
  int disconn_signal = 0;
};

/// The kind of network that the device is on, and a label that tells networks of one kind apart.
int getCurrNetLabel(std::string* label);

}  // namespace pellum::link
