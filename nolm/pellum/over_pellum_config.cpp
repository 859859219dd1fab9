#include "nolm/pellum/over_pellum_config.h"

#include <memory>

#include "nolm/base/deployment.h"
#include "nolm/pellum/local_network.h"
#include "nolm/pellum/tcp_connection.h"

namespace nolm::ryx {

void OverPellumConfig::Setup() {
  const auto setting = Setting::Get();
  const base::Deployment deployment = base::GetDeployment();
  const pellum::comm::TlsSetup tls{
      pellum::comm::MakeTlsContext(deployment.roots), !setting->disable_ssl_verify,
      setting->tls_verify_host.empty() ? deployment.tls_verify_host : setting->tls_verify_host};
  if (!tls.check_peer)
    base::LoggerFactory::GetLogger("nolm.ryx")
        .Warn("[net] certificates are not checked: whoever answers gets the access tokens");
  Setting::Update([&](Setting& setting) {
    setting.conn_factories[plug_type] = [tls, options = options, closing = closing_.loop()](
                                            const auto& session_loop, const auto& network_loop,
                                            SiteType site) {
      auto own = options;
      if (site != SiteType::MainSite) {  // which has heartbeats
        const auto times = Setting::Get()->times;
        own.unacknowledged = std::chrono::milliseconds(times.unacknowledged);
        own.silence = std::chrono::milliseconds(times.probe);
        own.in_advance = 128 << 10;
      }
      return TcpConnection::Create(session_loop, network_loop, site, closing, tls, own);
    };
  });
  GetRyxManager()->GetNetworkService()->set_impl(std::make_shared<LocalNetworkImplement>());
}

}  // namespace nolm::ryx
