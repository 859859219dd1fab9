#include "nolm/pellum/long_link.h"

#include <errno.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "nolm/base/logger.h"
#include "platform/network.h"

namespace pellum::link {
namespace {

using comm::Clock;
using nolm::base::LogLevel;

std::int64_t Ticks() {
  return std::chrono::floor<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count();
}
std::int64_t WallMillis() {
  return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch())
      .count();
}

std::uint64_t GenerateChannelID() {
  static std::atomic<std::uint64_t> increase_count;
  return increase_count++ + Ticks();
}

/// Why a run ended.
struct End {
  ErrCmdType type = kEctNone;
  int code = 0;
  std::string reason;
};

constexpr std::size_t kSealedAtOnce = 16384;  // one TLS record

/// Empties a buffer, and keeps its memory unless it is a lot.
void Recycle(std::string& buffer) {
  buffer.clear();
  if (buffer.capacity() > 1 << 20) buffer = {};
}

End SocketError(const char* operation, int error) {
  return {kEctSocket, comm::ErrorNumber(error),
          nolm::base::Concat(operation, ":(", error, ", ", strerror(error), ")")};
}

}  // namespace

const char* GetTlsStatusDescript(link_state state) {
  switch (state) {
    case link_state::state_broken:
      return "state_broken";
    case link_state::state_handshaking:
      return "state_handshaking";
    case link_state::state_established:
      return "state_established";
  }
  return "state_undefine";
}

/// What the link and its thread share.
class LongLink::Worker {
 public:
  Worker(comm::TlsSetup tls, LinkCallbacks callbacks, LinkOptions options)
      : tls_(std::move(tls)), callbacks_(std::move(callbacks)), options_(std::move(options)) {
    profile_.channel_id = GenerateChannelID();
  }

  /// Before each run, while no thread runs.
  void Prepare();
  void Run();
  void Stop() {
    stopped_ = true;
    breaker_.Break();
  }
  bool Send(std::string_view bytes);

  bool running() const { return running_; }
  bool OnThisThread() const { return thread_ == std::this_thread::get_id(); }
  TLinkStatus status() const { return status_; }
  ConnectProfile profile() const {
    std::lock_guard lock(profile_mutex_);
    return profile_;
  }
  std::uint64_t channel_id() const {
    std::lock_guard lock(profile_mutex_);
    return profile_.channel_id;
  }

 private:
  comm::Socket Connect(End* end);
  End ReadWrite(const comm::Socket& socket);
  void ReadNetwork();
  void SetStatus(TLinkStatus status);
  void LogSocket(const comm::Socket& socket) const;

  template <class Change>
  void Update(Change change) {
    std::lock_guard lock(profile_mutex_);
    change(profile_);
  }

  template <class... Args>
  void Log(LogLevel level, nolm::base::At first, const Args&... rest) const {
    logger_.Log(level, {"[Pellum]:", first.file, first.line, first.function}, first.text, rest...);
  }

  const comm::TlsSetup tls_;
  const LinkCallbacks callbacks_;
  const LinkOptions options_;
  const nolm::base::Logger logger_ = nolm::base::LoggerFactory::GetLogger("nolm.ryx");

  const comm::SocketBreaker breaker_;
  std::atomic<bool> running_ = false, stopped_ = false;
  std::atomic<std::thread::id> thread_;
  std::atomic<TLinkStatus> status_ = kTcpConnectIdle;

  mutable std::mutex profile_mutex_;
  ConnectProfile profile_;

  std::mutex queue_mutex_;
  std::string queue_;                 // what is to be sent and not sealed yet
  std::atomic<bool> asleep_ = false;  // whether the worker must be woken for it
};

void LongLink::Worker::Prepare() {
  Update([](ConnectProfile& profile) {
    ConnectProfile next;
    next.channel_id = GenerateChannelID();
    next.start_time = Ticks();
    next.prev_disconn_errcode = profile.disconn_errcode;
    profile = std::move(next);
  });
  {
    std::lock_guard lock(queue_mutex_);
    status_ = kTcpConnectIdle;
    queue_.clear();
  }
  stopped_ = false;
  breaker_.Clear();
  running_ = true;
}

void LongLink::Worker::Run() {
  thread_ = std::this_thread::get_id();
  ReadNetwork();
  End end;
  SetStatus(kTcpConnecting);
  comm::Socket socket = Connect(&end);
  const bool connected = static_cast<bool>(socket);
  const int sock = socket.fd();
  if (connected) {
    SetStatus(kTcpConnected);
    end = ReadWrite(socket);
    LogSocket(socket);
    socket = {};
  }
  if (stopped_)
    end = {kEctUserClose, kCodeDisconnect, nolm::base::Concat("user disconnect:", kCodeDisconnect)};

  const int signal = platform::CurrentNetwork().signal;
  Update([&](ConnectProfile& profile) {
    profile.disconn_time = Ticks();
    profile.disconn_errtype = end.type;
    profile.disconn_errcode = end.code;
    profile.disconn_signal = signal;
  });
  const ConnectProfile last = profile();
  Log(end.type == kEctUserClose ? LogLevel::INFO : LogLevel::WARN, "task socket close sock:", sock, ", ",
      end.reason, ", channel_id=", last.channel_id, ", ip=", last.ip, ":", last.port,
      ", error_type=", end.type, ", error_code=", end.code, ", conn_cost=", last.conn_cost,
      ", life=", last.disconn_time - last.start_time, ", net=", last.net_label);
  if (connected && end.type != kEctUserClose)
    callbacks_.func_network_report(end.type, end.code, {last.raw_address, last.host, last.ip, last.port});
  running_ = false;  // who hears of the end may start the next run
  SetStatus(connected ? kTcpDisConnected : kTcpConnectFailed);
  thread_ = std::thread::id();
}

comm::Socket LongLink::Worker::Connect(End* end) {
  Update([](ConnectProfile& profile) { profile.addr_start_time = Ticks(); });
  const std::vector<IPPortItem> items = callbacks_.func_get_ip_items(breaker_);
  Log(LogLevel::INFO, "task socket dns ip:", DumpTable(items));

  const auto take = [](ConnectProfile& profile, const IPPortItem& item) {
    profile.raw_address = item.raw_address;
    profile.host = item.host;
    profile.ip = item.ip;
    profile.port = item.port;
  };
  Update([&](ConnectProfile& profile) {
    profile.addr_end_time = Ticks();
    profile.ip_items = items;
    if (!items.empty()) take(profile, items.front());
  });
  if (items.empty()) {
    *end = {kEctNoAddress, kCodeNoAddress, "vecaddr empty"};
    return {};
  }

  const auto report = [&](std::size_t index, int error) {
    callbacks_.func_network_report(kEctSocket, error, items[index]);
  };
  std::vector<comm::SocketAddress> addresses;
  for (const IPPortItem& item : items) addresses.emplace_back(item.ip, item.port);
  std::vector<comm::SocketAddress> proxies;
  if (options_.proxy.type != comm::ProxyInfo_t::kNone) {
    proxies = comm::FindProxy(options_.proxy, options_.connect.timeout, breaker_);
    if (proxies.empty()) Log(LogLevel::WARN, "dns ", options_.proxy.host, " error");  // then without it
  }
  comm::ConnectResult result = proxies.empty() ? comm::Connect(addresses, options_.connect, breaker_, report)
                                               : comm::ConnectByProxy(options_.proxy, proxies, addresses,
                                                                      options_.connect, breaker_, report);

  const comm::SocketAddress local = comm::SocketAddress::Local(result.socket);
  Update([&](ConnectProfile& profile) {
    profile.conn_time = Ticks();
    profile.conn_errcode = result.error;
    profile.conn_rtt = result.rtt.count();
    profile.conn_cost = result.cost.count();
    profile.try_count = result.tried;
    profile.ip_index = result.index;
    if (!result.socket) return;
    take(profile, items[result.index]);
    profile.local_ip = local.ip();
    profile.local_port = local.port();
  });
  if (!result.socket) {
    *end = {kEctSocket, result.error, "connect fail"};
    return {};
  }
  if (profile().net_type == -1) ReadNetwork();  // it has come up meanwhile
  const int on = 1;
  setsockopt(result.socket.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  const IPPortItem& item = items[result.index];
  Log(LogLevel::INFO, "longlink:", channel_id(), " task socket connect suc sock:", result.socket.fd(),
      ", host:", item.host, ", ip:(", item.ip, ":", item.port, "), local_ip:(", local.ip(), ":", local.port(),
      "), index:", result.index, ", time:(", result.rtt.count(), ", all:", result.cost.count(), ")");
  return std::move(result.socket);
}

End LongLink::Worker::ReadWrite(const comm::Socket& socket) {
  using Result = comm::TlsNode::Result;
  comm::TlsNode tls(tls_, profile().host);
  const std::uint64_t channel = channel_id();
  const auto handshake_end = Clock::now() + options_.handshake;
  auto idle_end = Clock::now() + options_.idle;

  std::string plain, out;            // to be sealed, and sealed
  std::size_t sealed = 0, sent = 0;  // of `plain`, and of `out`
  std::vector<char> in(65536);

  // What went wrong with the TLS session. The peer may still be told; that it hears it isn't sure.
  const auto tls_end = [&](Result result) -> End {
    send(socket.fd(), out.data() + sent, out.size() - sent, MSG_NOSIGNAL);
    if (tls.established()) callbacks_.func_tls_state(link_state::state_broken, channel);
    if (result == Result::kClosed) return {kEctSocket, kCodeRemoteClosed, "remote disconnect, TLS close"};
    return {kEctTls, tls.error(), (tls.established() ? "TLS, " : "Fail to handshake. ") + tls.reason()};
  };

  callbacks_.func_tls_state(link_state::state_handshaking, channel);
  if (const Result result = tls.OnWrite({}, out); result != Result::kOk) return tls_end(result);

  for (;;) {
    bool blocked = false;
    while (!blocked && !stopped_) {
      if (out.empty()) {
        if (!tls.established()) break;
        if (sealed == plain.size()) {
          Recycle(plain);
          sealed = 0;
          std::lock_guard lock(queue_mutex_);
          plain.swap(queue_);
          asleep_ = plain.empty();
        }
        if (plain.empty()) break;
        // In pieces, so that the peer opens one while the next is sealed.
        const std::string_view piece = std::string_view(plain).substr(sealed, kSealedAtOnce);
        sealed += piece.size();
        const Result result = tls.OnWrite(piece, out);
        if (result != Result::kOk) return tls_end(result);
      }
      const ssize_t size = send(socket.fd(), out.data() + sent, out.size() - sent, MSG_NOSIGNAL);
      if (size < 0 && errno != EAGAIN && errno != EINTR) return SocketError("send err", errno);
      if (size > 0) sent += size;
      blocked = size < 0 && errno == EAGAIN;
      if (sent == out.size()) {
        Recycle(out);
        sent = 0;
      }
      idle_end = Clock::now() + options_.idle;
      Update([](ConnectProfile& profile) { profile.last_send_time = Ticks(); });
    }

    pollfd watched[] = {breaker_.Watch(),
                        {socket.fd(), static_cast<short>(blocked ? POLLIN | POLLOUT : POLLIN), 0}};
    comm::Wait(watched, tls.established() ? idle_end : std::min(idle_end, handshake_end));
    asleep_ = false;
    if (watched[0].revents) breaker_.Clear();
    if (stopped_) return {};
    if (!tls.established() && Clock::now() >= handshake_end)
      return {kEctSocket, comm::kTimeoutError, "TLS handshake timeout"};
    if (Clock::now() >= idle_end) return {kEctIdleClose, kCodeIdle, "noop idle timeout"};
    if (!(watched[1].revents & ~POLLOUT)) continue;

    // Whatever else has happened to the socket, first comes what the peer had sent.
    const ssize_t size = recv(socket.fd(), in.data(), in.size(), 0);
    if (size == 0) return {kEctSocket, kCodeRemoteClosed, "remote disconnect"};
    if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
    if (size < 0) return SocketError("recv err", errno);
    Update([](ConnectProfile& profile) { profile.last_recv_time = WallMillis(); });

    const bool was_established = tls.established();
    std::string_view received;
    const Result result = tls.OnRead({in.data(), static_cast<std::size_t>(size)}, out, received);
    if (tls.established() && !was_established)
      callbacks_.func_tls_state(link_state::state_established, channel);
    if (!received.empty()) callbacks_.func_on_response(received);
    if (result != Result::kOk) return tls_end(result);
  }
}

void LongLink::Worker::ReadNetwork() {
  std::string label;
  const int net_type = getCurrNetLabel(&label);
  const platform::Network network = platform::CurrentNetwork();
  Update([&](ConnectProfile& profile) {
    profile.net_type = net_type;
    profile.net_label = nolm::base::Printable(label);  // whoever runs a Wi-Fi names it
    profile.net_detail = nolm::base::Printable(net_type == 1 ? network.wifi_detail : network.radio);
  });
}

void LongLink::Worker::SetStatus(TLinkStatus status) {
  Log(LogLevel::INFO, "connect status from:", status_.load(), " to:", status);
  status_ = status;
  callbacks_.signal_link_status(status, profile());
}

void LongLink::Worker::LogSocket(const comm::Socket& socket) const {
  int unread = 0, unsent = 0;
  ioctl(socket.fd(), SIOCINQ, &unread);
  ioctl(socket.fd(), SIOCOUTQ, &unsent);
  tcp_info info{};
  socklen_t size = sizeof info;
  getsockopt(socket.fd(), IPPROTO_TCP, TCP_INFO, &info, &size);
  Log(LogLevel::INFO, "getsocktcpinfo: nwrite:", unsent, ", nread:", unread, ", rtt_us:", info.tcpi_rtt,
      ", unacked:", info.tcpi_unacked, ", lost:", info.tcpi_lost, ", retransmits:", info.tcpi_retransmits,
      "/", info.tcpi_total_retrans);
}

bool LongLink::Worker::Send(std::string_view bytes) {
  std::lock_guard lock(queue_mutex_);
  if (status_ != kTcpConnected) return false;
  queue_ += bytes;
  if (asleep_.exchange(false)) breaker_.Break();
  return true;
}

LongLink::LongLink(comm::TlsSetup tls, LinkCallbacks callbacks, LinkOptions options)
    : worker_(std::make_shared<Worker>(std::move(tls), std::move(callbacks), std::move(options))) {}

LongLink::~LongLink() {
  Disconnect();
  if (thread_.joinable()) thread_.detach();  // the last reference went in a callback
}

void LongLink::MakeSureConnected() {
  if (worker_->OnThisThread()) return;
  std::lock_guard lock(mutex_);
  if (worker_->running()) return;
  if (thread_.joinable()) thread_.join();
  worker_->Prepare();
  thread_ = std::thread([worker = worker_] {
    pthread_setname_np(pthread_self(), "longlink");
    worker->Run();
  });
}

void LongLink::Disconnect() {
  if (worker_->OnThisThread()) return worker_->Stop();
  std::lock_guard lock(mutex_);
  worker_->Stop();
  if (thread_.joinable()) thread_.join();
}

bool LongLink::Send(std::string_view bytes) { return worker_->Send(bytes); }
TLinkStatus LongLink::ConnectStatus() const { return worker_->status(); }
ConnectProfile LongLink::Profile() const { return worker_->profile(); }
std::uint64_t LongLink::channel_id() const { return worker_->channel_id(); }

}  // namespace pellum::link
