// The transport under a connection of the long link: turns what its link tells into the events of its owner.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "nolm/base/task_loop.h"
#include "nolm/pellum/long_link.h"
#include "nolm/ryx/abstract_connection.h"

namespace nolm::ryx {

/// The owner calls it on the session loop. A connection counts as connected once its TLS session stands. Each
/// attempt ends once: as failed when it never came to that, else as disconnected. It can then connect again.
class TcpConnection : public AbstractConnection, public std::enable_shared_from_this<TcpConnection> {
 public:
  /// A link that has been shut down may still write for a while: `closing` waits for it.
  static std::shared_ptr<TcpConnection> Create(std::shared_ptr<EventLoop> session_loop,
                                               std::shared_ptr<EventLoop> network_loop, SiteType site,
                                               std::shared_ptr<base::TaskLoop> closing,
                                               pellum::comm::TlsSetup tls,
                                               pellum::link::LinkOptions options = {});
  ~TcpConnection() override;

  void Connect() override;
  void Disconnect() override;
  void Shutdown() override;  // for good, and without a report
  void Registered() override;

  /// Takes the place of the settings' servers, unless it is empty.
  void SetServerList(const std::vector<std::string>& servers) override;
  std::vector<std::string> ServerList() override;

  void AddConnectionProfile(const ConnectionProfile& profile) override { profiles_.push_back(profile); }
  std::vector<ConnectionProfile> ConnectionProfiles() override { return profiles_; }

  /// Takes all bytes, or none while there is no connection. What is on its way when the connection breaks is
  /// lost without a word.
  std::int32_t Send(std::string_view bytes, const std::shared_ptr<TransferContext>& context) override;
  Credit Hold(std::size_t bytes) override { return link_ ? link_->Hold(bytes) : nullptr; }
  bool IsReading() override { return !link_ || link_->IsReading(); }

 private:
  using AbstractConnection::AbstractConnection;

  struct Servers {
    std::mutex mutex;
    std::vector<std::string> list;
  };

  using ReportDns = decltype(pellum::link::LinkHooks::ReportDnsProfile);

  pellum::link::LinkCallbacks Callbacks(const ReportDns& report_dns);
  void OnStatus(pellum::link::TLinkStatus status, const pellum::link::ConnectProfile& profile);
  void OnTlsState(pellum::link::link_state state, std::uint64_t channel_id);
  void JudgeServer(bool good);
  std::string Mark() const;  // what its log lines begin with

  const std::shared_ptr<Servers> servers_ = std::make_shared<Servers>();  // the link's worker asks there
  std::shared_ptr<base::TaskLoop> closing_;
  std::shared_ptr<pellum::link::LongLink> link_;  // none after the shutdown
  std::vector<ConnectionProfile> profiles_;
  std::string raw_address_;  // of the server that the link has reached
  std::string unproven_;     // its IP address and port, until it has registered the user
  bool established_ = false;
};

}  // namespace nolm::ryx
