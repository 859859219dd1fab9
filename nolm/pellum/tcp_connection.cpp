#include "nolm/pellum/tcp_connection.h"

#include <algorithm>
#include <utility>

#include "nolm/ryx/address.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using pellum::link::ConnectProfile;
using pellum::link::ErrCmdType;
using pellum::link::IPPortItem;
using pellum::link::link_state;
using pellum::link::TLinkStatus;

constexpr std::chrono::seconds kDnsLimit{6};  // for each server

std::vector<std::string> ServersOf(SiteType site) {
  const auto setting = Setting::Get();
  return site == SiteType::MainSite ? setting->longlink_server : std::vector{setting->file_server};
}

/// The addresses of all these servers, in their order.
std::vector<IPPortItem> FindAddresses(
    const std::vector<std::string>& servers, const pellum::comm::SocketBreaker& breaker,
    const std::function<void(const pellum::link::DnsProfile& profile)>& report_dns) {
  const bool keep_ipv6 = NetworkService::GetInstance().TakesIpv6();
  std::vector<IPPortItem> items;
  for (const std::string& server : servers) {
    const Address address(server);
    if (!std::in_range<std::uint16_t>(address.uri.port)) continue;
    const auto port = static_cast<std::uint16_t>(address.uri.port);
    pellum::link::DnsProfile look_up;
    auto ips = pellum::comm::GetHostByName(address.uri.host, kDnsLimit, breaker, keep_ipv6);
    look_up.end_time = pellum::link::Ticks();
    look_up.host = address.uri.host;
    if (ips.empty()) look_up.OnFailed();
    if (report_dns) report_dns(look_up);
    if (ips.empty()) ips.emplace_back();  // a proxy may know the name
    for (std::string& ip : ips)
      items.push_back({server, address.uri.host, std::move(ip), port, pellum::link::kDNSIP});
  }
  return items;
}

/// The servers that took a connection and didn't register its user, in the order in which they last did so:
/// each goes behind all others. Of all users, and for as long as the process lives.
class FailedServers {
 public:
  static FailedServers& Get() {
    static auto& servers = *new FailedServers;
    return servers;
  }

  /// Names one by its IP address and port, since a name may have several. Behind a proxy it may have none.
  static std::string Key(const auto& server) {
    return base::Concat(server.ip.empty() ? server.host : server.ip, " ", server.port);
  }

  void Judge(const std::string& server, bool good) {
    std::lock_guard lock(mutex_);
    std::erase(servers_, server);
    if (!good) servers_.push_back(server);
  }

  void PutLast(std::vector<IPPortItem>* items) {
    std::lock_guard lock(mutex_);
    std::ranges::stable_sort(*items, {}, [this](const IPPortItem& item) {
      const auto found = std::ranges::find(servers_, Key(item));
      return found == servers_.end() ? 0 : found - servers_.begin() + 1;
    });
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> servers_;
};

}  // namespace

std::shared_ptr<TcpConnection> TcpConnection::Create(std::shared_ptr<EventLoop> session_loop,
                                                     std::shared_ptr<EventLoop> network_loop, SiteType site,
                                                     std::shared_ptr<base::TaskLoop> closing,
                                                     pellum::comm::TlsSetup tls,
                                                     pellum::link::LinkOptions options) {
  const std::shared_ptr<TcpConnection> connection(
      new TcpConnection(std::move(session_loop), std::move(network_loop)));
  connection->site_type = site;
  connection->closing_ = std::move(closing);
  connection->link_ = std::make_shared<pellum::link::LongLink>(
      std::move(tls), connection->Callbacks(options.hooks.ReportDnsProfile), options);
  connection->logger_.Trace("[net] tcp.conn=", connection->connection_id(),
                            ", create, obj=", connection.get());
  return connection;
}

TcpConnection::~TcpConnection() {
  logger_.Debug(Mark(), ", do release, obj=", this);
  Shutdown();
}

std::string TcpConnection::Mark() const {
  return base::Concat("[net] [site=", site_type, "] tcp.conn=", connection_id());
}

// The link's worker doesn't touch the connection: it may be gone, or its last reference may go on any thread
// that holds one.
pellum::link::LinkCallbacks TcpConnection::Callbacks(const ReportDns& report_dns) {
  const auto report = [loop = session_loop_, weak = weak_from_this()](auto call) {
    if (weak.expired()) return;  // the session may have ended
    loop->AddTask([weak, call = std::move(call)] {
      if (const auto self = weak.lock(); self && self->link_) call(*self);
    });
  };
  pellum::link::LinkCallbacks callbacks;
  callbacks.func_get_ip_items = [report, site = site_type, own = servers_, report_dns](const auto& breaker) {
    std::vector<std::string> servers;
    {
      std::lock_guard lock(own->mutex);
      servers = own->list;
    }
    if (servers.empty()) servers = ServersOf(site);
    auto items = FindAddresses(servers, breaker, report_dns);
    FailedServers::Get().PutLast(&items);
    report([servers, table = DumpTable(items)](TcpConnection& self) {
      std::string list;
      for (const auto& server : servers) list += server + "^";
      self.logger_.Info(self.Mark(), " check dns, host.site=", servers.size(), ", hostlist=[", list,
                        "], iplist=[", table, "]");
    });
    return items;
  };
  callbacks.func_on_response = [report](std::string_view bytes, Credit credit) {
    report([bytes = std::string(bytes), credit = std::move(credit)](TcpConnection& self) {
      if (self.delegate_)
        self.delegate_->DidRecvOnConnection(self.connection_id(), bytes, std::make_shared<TransferContext>());
    });
  };
  callbacks.func_on_send = [report](std::size_t bytes) {
    report([bytes](TcpConnection& self) {
      if (self.delegate_)
        self.delegate_->DidSendOnConnection(self.connection_id(), static_cast<std::int64_t>(bytes));
    });
  };
  callbacks.func_network_report = [report](ErrCmdType type, int code, const IPPortItem& item) {
    report([type, code, item](TcpConnection& self) {
      self.logger_.Warn(self.Mark(), " network_report, error_type=", type, ", error_code=", code,
                        ", ip=", item.ip, ", port=", item.port, ", raw_address=", item.raw_address);
      // An address that only took too long may be as good as the one that was faster.
      const bool too_slow = type == pellum::link::kEctSocket && code == pellum::comm::kTimeoutError;
      if (self.established_ || too_slow) return;
      const char* const kind = type == pellum::link::kEctTls ? "kEctTls" : "kEctSocket";
      self.AddConnectionProfile({false, kind, code, item.raw_address});
    });
  };
  callbacks.signal_link_status = [report](TLinkStatus status, const ConnectProfile& profile) {
    report([status, profile](TcpConnection& self) { self.OnStatus(status, profile); });
  };
  callbacks.func_tls_state = [report](link_state state, std::uint64_t channel_id) {
    report([state, channel_id](TcpConnection& self) { self.OnTlsState(state, channel_id); });
  };
  return callbacks;
}

void TcpConnection::OnStatus(TLinkStatus status, const ConnectProfile& profile) {
  logger_.Info(Mark(), " report net_status=", LinkStatusName(status), ", channel_id=", profile.channel_id,
               ", more_info=[host=", profile.host, ", port=", profile.port, ", ip=", profile.ip,
               ", net_type=", profile.net_label, ", conn_errcode=", profile.conn_errcode,
               ", dis_errcode=", profile.disconn_errcode, "]");
  if (status == pellum::link::kTcpConnected) {
    raw_address_ = profile.raw_address;
    unproven_ = FailedServers::Key(profile);
  }
  if (status != pellum::link::kTcpDisConnected && status != pellum::link::kTcpConnectFailed) return;
  JudgeServer(false);
  const bool was_established = std::exchange(established_, false);
  if (!delegate_) return;
  if (was_established)
    delegate_->DisconnectOnAbstractConnection(connection_id());
  else
    delegate_->ConnectFailedOnAbstractConnection(
        connection_id(),
        ErrorResultHelper::BuildLocalError(ErrorCodeHelper::Code(ErrorCode::kTimeout), "", "connect failed"));
}

void TcpConnection::OnTlsState(link_state state, std::uint64_t channel_id) {
  const auto level = state == link_state::state_broken ? base::LogLevel::ERROR : base::LogLevel::DEBUG;
  logger_.Log(level, Mark(), " link.tls report, net_status=", GetTlsStatusDescript(state),
              ", channel_id=", channel_id);
  if (state != link_state::state_established) return;  // the end of the run tells the rest
  established_ = true;
  AddConnectionProfile({true, "", 0, raw_address_});
  if (delegate_) delegate_->ConnectedOnAbstractConnection(connection_id());
}

void TcpConnection::Registered() { JudgeServer(true); }

void TcpConnection::JudgeServer(bool good) {
  if (!unproven_.empty()) FailedServers::Get().Judge(std::exchange(unproven_, {}), good);
}

void TcpConnection::Connect() {
  network_loop_->AddTask([weak = std::weak_ptr(link_), logger = logger_, mark = Mark()] {
    const auto link = weak.lock();
    if (!link) return;
    link->MakeSureConnected();
    logger.Info(mark, ", do link connect, channel_id=", link->channel_id());
  });
}

void TcpConnection::Disconnect() {
  network_loop_->AddTask([weak = std::weak_ptr(link_)] {
    if (const auto link = weak.lock()) link->Disconnect();
  });
}

void TcpConnection::Shutdown() {
  if (!link_) return;
  logger_.Info(Mark(), ", do shutdown, channel_id=", link_->channel_id());
  JudgeServer(false);
  profiles_.clear();
  // Behind a connect that is on its way there. The link goes where somebody has the time to wait for its end.
  network_loop_->AddTask(Surely([link = std::exchange(link_, nullptr), closing = closing_]() mutable {
    link->Disconnect();
    closing->Post([link = std::move(link)] {});
  }));
}

void TcpConnection::SetServerList(const std::vector<std::string>& servers) {
  std::lock_guard lock(servers_->mutex);
  servers_->list = servers;
}

std::vector<std::string> TcpConnection::ServerList() {
  std::lock_guard lock(servers_->mutex);
  return servers_->list;
}

std::int32_t TcpConnection::Send(std::string_view bytes, const std::shared_ptr<TransferContext>&) {
  return link_ && link_->Send(bytes, {.send_only = true}) ? static_cast<std::int32_t>(bytes.size()) : 0;
}

}  // namespace nolm::ryx
