/*
 * Keeps one long-lived TLS connection at a time on a worker thread, while other threads queue
 * bytes for it. A run finds addresses, connects, and then goes round Write, Wait and Read until
 * one of them ends it; what hasn't left by then is reported as failed. Queue, phase, profile and
 * the count of untaken bytes are shared under one mutex, and the breaker wakes the worker from its
 * wait. The posted run shares ownership of the worker, so it can outlive the LongLink, whose
 * destructor only asks it to end.
 */
#include "nolm/pellum/long_link.h"

#include <errno.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <iterator>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

#include "nolm/base/logger.h"
#include "nolm/pellum/proxy.h"
#include "platform/network.h"

namespace pellum::link {
namespace {

using comm::Clock;
using nolm::base::ElapsedClock;
using nolm::base::LogLevel;

std::int64_t WallMillis() {
  return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch())
      .count();
}

// The count keeps two ids apart that are taken in the same tick.
std::uint64_t GenerateChannelID() {
  static std::atomic<std::uint64_t> increase_count;
  return increase_count++ + Ticks();
}

/// Why a run ended.
struct End {
  // Left at its defaults, an End says that nothing went wrong; OnSent reports a task that has left
  // with such a one.
  ErrCmdType type = kEctNone;
  int code = 0;
  std::string reason;
};

/// What somebody has sent, and how much of it has left.
struct Sending {
  Task task;
  std::size_t length;
  std::int64_t start_time = Ticks();
  std::size_t sent = 0;
};

constexpr std::size_t kSealedAtOnce = 16384;  // one TLS record
// With pieces of 16384 bytes, about 256 KiB at most go out before the socket is read again.
constexpr int kWritesInARow = 16;
constexpr std::int32_t kLinkType = 4;  // as reports name it

/// An idle link holds no memory for what it once sent.
void LetGo(std::string& empty) {
  // Up to 1 MiB of capacity stays for the next sends. The string must be empty by now, or
  // shrinking would still keep room for its content.
  if (empty.capacity() > 1 << 20) empty.shrink_to_fit();
}

End SocketError(const char* operation, int error) {
  return {kEctSocket, comm::ErrorNumber(error),
          nolm::base::Concat(operation, ":(", error, ", ", strerror(error), ")")};
}

/// Why the process's links haven't connected since one last did. Whoever runs the application finds in its
/// log why nobody gets in, once for each cause.
class Complaints {
 public:
  static Complaints& Get() {
    // Not destroyed at exit, so a run that is still going then can use it.
    static auto& complaints = *new Complaints;
    return complaints;
  }
  bool Add(const std::string& cause) {  // whether it is new
    std::lock_guard lock(mutex_);
    return causes_.insert(cause).second;
  }
  void Clear() {
    std::lock_guard lock(mutex_);
    causes_.clear();
  }

 private:
  std::mutex mutex_;
  std::set<std::string> causes_;
};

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
class LongLink::Worker : public std::enable_shared_from_this<Worker> {
 public:
  Worker(comm::TlsSetup tls, LinkCallbacks callbacks, LinkOptions options)
      : tls_(std::move(tls)), callbacks_(std::move(callbacks)), options_(std::move(options)) {
    profile_.channel_id = GenerateChannelID();
  }

  /// Whether the caller must post the next run.
  bool Begin();
  void Run();  // on that thread: this run, and those that follow it at once
  void Disconnect();
  bool Follows();  // after a run, or in place of one that has no thread: whether there is another

  bool Send(std::string_view bytes, Task task);
  bool Stop(std::uint32_t task_id);
  Credit Hold(std::size_t bytes);
  bool IsReading() const {
    std::lock_guard lock(mutex_);
    return untaken_ <= options_.max_untaken;
  }

  TLinkStatus status() const { return status_; }
  ConnectProfile profile() const {
    std::lock_guard lock(mutex_);
    return profile_;
  }
  std::uint64_t channel_id() const {
    std::lock_guard lock(mutex_);
    return profile_.channel_id;
  }

 private:
  class Traffic;
  enum class Phase { kIdle, kRunning, kEnding };  // ending: the owner wants no more of it, or hears its end

  void Prepare();  // inside the lock
  void RunOnce();
  comm::Socket Connect(End* end);
  bool MayRead();
  void ReadNetwork();
  void SetStatus(TLinkStatus status);
  void LogSocket(const comm::Socket& socket) const;
  void ReportTask(const Sending& sending, const End& end) const;
  void ReportScene(LinkScene scene, std::uint32_t task_id, std::size_t length, int error,
                   const comm::Socket& socket) const;

  template <class Change>
  void Update(Change change) {
    std::lock_guard lock(mutex_);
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
  comm::SocketBreaker breaker_;  // one for each run: the system may have had no room for the last

  // Changed inside the lock.
  mutable std::mutex mutex_;
  // Both are atomic because they are also read without the lock, the phase in Traffic's Wait and
  // Read, the status in status().
  std::atomic<Phase> phase_ = Phase::kIdle;
  std::atomic<TLinkStatus> status_ = kTcpConnectIdle;
  bool again_ = false;  // another run follows the one that is ending
  ConnectProfile profile_;
  std::string queue_;                                 // what is to be sent and not sealed yet
  std::vector<Sending> queued_;                       // whose bytes these are
  std::size_t untaken_ = 0;                           // received bytes that somebody holds
  bool wake_to_send_ = false, wake_to_read_ = false;  // what the worker must be woken for

  // Of this run; the worker alone uses them.
  bool established_ = false;
  std::vector<NoopProfile> noop_profiles_;
  std::deque<Sending> sending_;  // what was in the queue
};

/// What goes over the connection of one run.
class LongLink::Worker::Traffic {
 public:
  Traffic(Worker& worker, const comm::Socket& socket) : worker_(worker), socket_(socket) {}
  End Run();

 private:
  using Result = comm::TlsNode::Result;
  static constexpr auto kNever = Clock::time_point::max();

  // The steps of each turn. False when the run is over.
  bool Write();
  bool Seal();  // what is next, when all before it has left
  bool Wait();
  bool Read();

  bool Over(End end);
  bool IsFine(Result result);  // else the run is over
  void OnSent(std::size_t bytes);
  std::chrono::milliseconds Pause() const { return heartbeats_ ? heartbeats_->Interval() : options_.idle; }
  void Rest(std::chrono::milliseconds time);

  Worker& worker_;
  const comm::Socket& socket_;
  const LinkOptions& options_ = worker_.options_;
  const LinkCallbacks& callbacks_ = worker_.callbacks_;
  const std::uint64_t channel_ = worker_.channel_id();
  comm::TlsNode tls_{worker_.tls_, worker_.profile().host};
  End end_;

  std::string plain_, out_;            // to be sealed, and sealed
  std::size_t sealed_ = 0, sent_ = 0;  // of `plain_`, and of `out_`
  std::size_t in_out_ = 0;             // how much of `plain_` is in `out_`
  bool unsent_ = false;                // more is to be written as soon as the socket takes it
  bool closed_ = false;                // the peer was told that nothing follows
  bool readable_ = false;
  std::vector<char> in_ = std::vector<char>(65536);

  const Clock::time_point handshake_end_ = Clock::now() + options_.handshake;
  Clock::time_point linger_end_ = kNever;  // set when the owner has ended the run
  std::optional<Heartbeats> heartbeats_;
  std::chrono::milliseconds idle_;  // the pause until something must be sent
  ElapsedClock::time_point idle_begin_;
  Clock::time_point idle_end_;
  bool awaits_answer_ = false;  // a task has left that wants one, and nothing has come since
};

// The run is prepared here, before its thread has it, so a Disconnect that comes in between
// already finds it running and can end it. During a run this changes nothing; while one is ending,
// the wish is kept in again_ for Follows, and false keeps the caller from posting a second run
// beside the first.
bool LongLink::Worker::Begin() {
  std::lock_guard lock(mutex_);
  again_ = phase_ == Phase::kEnding;
  if (phase_ != Phase::kIdle) return false;
  Prepare();
  return true;
}

// The phase passes through kIdle within one hold of the lock, so no Begin can see it and post a
// run while this one prepares the next. Without again_ it stays kIdle, and the next Begin must
// post.
bool LongLink::Worker::Follows() {
  std::lock_guard lock(mutex_);
  phase_ = Phase::kIdle;
  if (!std::exchange(again_, false)) return false;
  Prepare();
  return true;
}

// This also takes back a following run that was asked for during the ending. The phase is set
// before the breaker is broken, so the woken worker finds kEnding. What is queued may still leave
// within options_.linger.
void LongLink::Worker::Disconnect() {
  std::lock_guard lock(mutex_);
  again_ = false;
  if (phase_ == Phase::kIdle) return;
  phase_ = Phase::kEnding;
  breaker_.Break();
}

void LongLink::Worker::Prepare() {
  ConnectProfile next;
  next.channel_id = GenerateChannelID();
  next.start_time = Ticks();
  // The one thing that passes from the last run's profile to the next.
  next.prev_disconn_errcode = profile_.disconn_errcode;
  profile_ = std::move(next);
  phase_ = Phase::kRunning;
  status_ = kTcpConnectIdle;
  // untaken_ isn't reset with the rest: credits from the last run may still be held, and each
  // takes its bytes off when it goes. From zero, that would wrap the count round to a huge number
  // and stop the reading.
  queue_.clear();
  queued_.clear();
  // While both are false, neither Send nor a returned credit breaks the breaker, so during Connect
  // only Disconnect can.
  wake_to_send_ = wake_to_read_ = false;
  breaker_ = {};
}

void LongLink::Worker::Run() {
  do RunOnce();
  while (Follows());
}

// One run from the first address to the last report. The order at its end matters: the socket is
// described while it is open, the phase closes the queue, the lost tasks are gathered inside the
// lock, and the callbacks follow outside it.
void LongLink::Worker::RunOnce() {
  ReadNetwork();
  established_ = false;
  End end;
  SetStatus(kTcpConnecting);
  comm::Socket socket = Connect(&end);
  const bool connected = static_cast<bool>(socket);
  // Only the number, for the log line that is written after the socket is gone.
  const int sock = socket.fd();
  if (connected) {
    SetStatus(kTcpConnected);
    if (options_.hooks.ReportConnectSucceedProfile) options_.hooks.ReportConnectSucceedProfile(profile());
    end = Traffic(*this, socket).Run();
    LogSocket(socket);
    ReportScene(LinkScene::kEnded, 0, 0, end.code, socket);
    socket = {};
  }

  const int signal = platform::CurrentNetwork().signal;
  ConnectProfile last;
  {
    std::lock_guard lock(mutex_);
    // From here on Send refuses, so nothing is added behind the tasks gathered below. If the phase
    // was kEnding already, the owner had disconnected, and that becomes the reason whatever the
    // socket or TLS said, even the blank End of a lingering run.
    if (phase_.exchange(Phase::kEnding) == Phase::kEnding)
      end = {kEctUserClose, kCodeDisconnect, nolm::base::Concat("user disconnect:", kCodeDisconnect)};
    profile_.disconn_time = Ticks();
    profile_.disconn_errtype = end.type;
    profile_.disconn_errcode = end.code;
    profile_.disconn_signal = signal;
    profile_.noop_profiles = std::exchange(noop_profiles_, {});
    // What was still queued goes behind what was being sent, which keeps the order of sending. A
    // task of 100 bytes of which 40 had left is listed with both numbers.
    std::ranges::move(std::exchange(queued_, {}), std::back_inserter(sending_));
    for (const Sending& lost : sending_)
      profile_.failed_tasks.push_back({lost.task.taskid, lost.length, lost.sent});
    last = profile_;
  }
  // ReportTask takes the lock to copy the profile, so this can't be done in the block above: the
  // mutex isn't recursive. The exchange leaves sending_ empty for the next run.
  for (const Sending& lost : std::exchange(sending_, {})) ReportTask(lost, end);
  const std::string cause = nolm::base::Concat("long link not connected, host=", last.host,
                                               ", port=", last.port, ", reason: ", end.reason);
  // Reaching the peer by TCP isn't enough: until TLS is established, the link counts as not
  // connected. The cause holds host, port and reason, so a new reason for the same host is logged
  // again.
  if (!established_ && end.type != kEctUserClose && Complaints::Get().Add(cause)) Log(LogLevel::ERROR, cause);
  Log(end.type == kEctUserClose ? LogLevel::INFO : LogLevel::WARN, "task socket close sock:", sock, ", ",
      end.reason, ", channel_id=", last.channel_id, ", ip=", last.ip, ":", last.port,
      ", error_type=", end.type, ", error_code=", end.code, ", conn_cost=", last.conn_cost,
      ", life=", last.disconn_time - last.start_time, ", failed_tasks=", last.failed_tasks.size(),
      ", net=", last.net_label);
  // Attempts that didn't connect were reported one by one in Connect. This is for an address that
  // did connect and whose connection then failed.
  if (connected && end.type != kEctUserClose)
    callbacks_.func_network_report(end.type, end.code,
                                   {last.raw_address, last.host, last.ip, last.port, last.ip_type});
  // The phase is still kEnding during these last callbacks. A MakeSureConnected from within one is
  // therefore kept in again_, and Follows starts that run on this same thread.
  SetStatus(connected ? kTcpDisConnected : kTcpConnectFailed);
  if (options_.hooks.ReportEndConnectProfile) options_.hooks.ReportEndConnectProfile(last);
}

// Returns a connected socket, or an empty one with the reason in *end. The profile is filled in on
// the way, so that a run that fails halfway can still be reported with what was known.
comm::Socket LongLink::Worker::Connect(End* end) {
  Update([](ConnectProfile& profile) { profile.addr_start_time = Ticks(); });
  std::vector<IPPortItem> items = callbacks_.func_get_ip_items(breaker_);
  Log(LogLevel::INFO, "task socket dns ip:", DumpTable(items));

  // An address that was set for debugging is to be reached itself.
  const bool direct = !items.empty() && items.front().source == kDebugIP;
  const comm::ProxyInfo_t proxy = direct ? comm::ProxyInfo_t{} : platform::CurrentNetwork().proxy;
  const auto proxies = comm::FindProxy(proxy, options_.connect.timeout, breaker_);
  const IPPortItem first = items.empty() ? IPPortItem() : items.front();  // to be named, though unknown
  if (proxies.empty()) {
    if (proxy.type != comm::ProxyInfo_t::kNone)
      Log(LogLevel::WARN, "no way to the proxy ", proxy.host, ", type=", proxy.type, ", then without it");
    // Without a proxy there must be an address to connect to, while a proxy can be given the
    // host's name, as the targets below are. If nothing is left, the copy in `first` still gives
    // the profile its host and port.
    std::erase_if(items, [](const IPPortItem& item) { return item.ip.empty(); });
  }

  const auto take = [&](ConnectProfile& profile, const IPPortItem& item) {
    profile.raw_address = item.raw_address;
    profile.host = item.host;
    profile.ip = item.ip;
    profile.port = item.port;
    // By way of a proxy, ip and port are still those of the target; only the type tells of the
    // proxy.
    profile.ip_type = proxies.empty() ? item.source : kProxyIP;
  };
  Update([&](ConnectProfile& profile) {
    profile.addr_end_time = Ticks();
    profile.ip_items = items;
    take(profile, items.empty() ? first : items.front());
  });
  if (items.empty()) {
    *end = {kEctNoAddress, kCodeNoAddress, "vecaddr empty, the name isn't found"};
    return {};
  }

  // The index counts in items, since the addresses or targets below are built from it one for one.
  // So items must keep its order and length from here on.
  const auto report = [&](std::size_t index, int error) {
    callbacks_.func_network_report(kEctSocket, error, items[index]);
  };
  comm::ConnectResult result;
  if (proxies.empty()) {
    std::vector<comm::SocketAddress> addresses;
    for (const IPPortItem& item : items) addresses.emplace_back(item.ip, item.port);
    result = comm::Connect(addresses, options_.connect, breaker_, report);
  } else {
    std::vector<comm::ProxyTarget> targets;
    for (const IPPortItem& item : items)
      targets.push_back({item.ip.empty() ? item.host : item.ip, item.port});
    result = comm::ConnectByProxy(proxy, proxies, targets, options_.connect, breaker_, report);
  }

  const comm::SocketAddress local = comm::SocketAddress::Local(result.socket);
  // The figures of the attempts are kept for a failure too, with an index of -1. Host and address
  // then stay those of the first item, as set above.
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
  // This is also the way out when the breaker was broken; the error may then be 0, and RunOnce
  // puts the user's disconnect in place of this end.
  if (!result.socket) {
    *end = {kEctSocket, result.error,
            nolm::base::Concat("connect fail, ",
                               result.error == comm::kTimeoutError ? "no answer" : strerror(result.error))};
    return {};
  }
  if (profile().net_type == -1) ReadNetwork();  // it has come up meanwhile
  // These options take an int. Their results aren't looked at, since the connection also works
  // without them. With TCP_NOTSENT_LOWAT, poll tells of room only while few unsent bytes are in
  // the system, so the rest waits in the queue, where Stop can still reach it.
  const auto set = [&](int level, int name, std::int64_t value) {
    const int number = static_cast<int>(value);
    setsockopt(result.socket.fd(), level, name, &number, sizeof number);
  };
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  set(IPPROTO_TCP, TCP_NOTSENT_LOWAT, options_.in_advance);
  if (options_.unacknowledged.count() > 0) {
    // Keepalive counts in whole seconds and refuses 0, hence the rounding up: a silence of 2500 ms
    // gives a first probe after 3 s and further ones every (3 + 1) / 2 = 2 s. With probes on,
    // TCP_USER_TIMEOUT also decides when an idle connection to a vanished peer is given up.
    const auto probe = std::chrono::ceil<std::chrono::seconds>(options_.silence).count();
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, options_.unacknowledged.count());
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, probe);
    set(IPPROTO_TCP, TCP_KEEPINTVL, (probe + 1) / 2);
  }
  const IPPortItem& item = items[result.index];
  Log(LogLevel::INFO, "longlink:", channel_id(), " task socket connect suc sock:", result.socket.fd(),
      ", host:", item.host, ", ip:(", item.ip, ":", item.port, ":", IPSourceTypeString[profile().ip_type],
      "), local_ip:(", local.ip(), ":", local.port(), "), index:", result.index, ", time:(",
      result.rtt.count(), ", all:", result.cost.count(), ")");
  // A member isn't moved out by a plain return, as a local variable would be.
  return std::move(result.socket);
}

End LongLink::Worker::Traffic::Run() {
  // The heartbeats must exist before Rest, as Pause asks them for the interval; and Rest must come
  // before the first Wait, which would otherwise find the pause over already.
  if (options_.noop.func_request) heartbeats_.emplace(options_.noop, &worker_.noop_profiles_);
  Rest(Pause());
  callbacks_.func_tls_state(link_state::state_handshaking, channel_);
  // The empty write has TLS begin the handshake, whose bytes Write then sends. The first step to
  // return false ends the run and has left its reason in end_.
  for (bool on = IsFine(tls_.OnWrite({}, out_)); on;) on = Write() && Wait() && Read();
  return end_;
}

// Returns false so that a step can end the run and return in one statement.
bool LongLink::Worker::Traffic::Over(End end) {
  end_ = std::move(end);
  return false;
}

bool LongLink::Worker::Traffic::IsFine(Result result) {
  if (result == Result::kOk) return true;
  // The peer may still be told; that it hears it isn't sure.
  send(socket_.fd(), out_.data() + sent_, out_.size() - sent_, MSG_NOSIGNAL);
  // A handshake that fails isn't told as state_broken; it shows only in the End below.
  if (tls_.established()) callbacks_.func_tls_state(link_state::state_broken, channel_);
  if (result == Result::kClosed) return Over({kEctSocket, kCodeRemoteClosed, "remote disconnect, TLS close"});
  return Over(
      {kEctTls, tls_.error(), (tls_.established() ? "TLS, " : "Fail to handshake. ") + tls_.reason()});
}

// Two clocks are read: Clock gives the deadline for Wait, and ElapsedClock later tells the
// heartbeats how long the pause really took.
void LongLink::Worker::Traffic::Rest(std::chrono::milliseconds time) {
  idle_ = time;
  idle_begin_ = ElapsedClock::now();
  idle_end_ = Clock::now() + time;
}

// Called when out_ is empty. It takes the whole queue once plain_ is used up, then seals one piece
// of it for each call. While the handshake lasts the queue stays where it is, and there is nothing
// to seal.
bool LongLink::Worker::Traffic::Seal() {
  if (sealed_ == plain_.size()) {
    plain_.clear();
    sealed_ = 0;
    std::lock_guard lock(worker_.mutex_);
    // The end comes only behind the queue: after a Disconnect, what was accepted before is still
    // sent. If nothing is queued and TLS isn't up yet, there is nobody to take leave of, and the
    // run is over at once.
    const bool last = worker_.phase_ == Phase::kEnding && worker_.queue_.empty();
    if (last && !tls_.established()) return Over({});
    if (last && !std::exchange(closed_, true)) tls_.Close(out_);
    if (tls_.established()) {
      // The bytes and their tasks change sides together under the lock, so sending_ accounts for
      // exactly what is in plain_. After this Stop can't reach them. The emptied buffer goes back
      // to the queue for reuse.
      plain_.swap(worker_.queue_);
      std::ranges::move(worker_.queued_, std::back_inserter(worker_.sending_));
      worker_.queued_.clear();
    }
    // Set under the same lock that found the queue empty. If it were set later, a Send in between
    // would see false, not break the breaker, and its bytes would lie there until something else
    // woke the worker.
    worker_.wake_to_send_ = tls_.established() && plain_.empty();
    if (worker_.wake_to_send_) LetGo(plain_), LetGo(worker_.queue_);
  }
  // In pieces, so that the peer opens one while the next is sealed.
  const std::string_view piece = std::string_view(plain_).substr(sealed_, kSealedAtOnce);
  // 40000 bytes go as 16384, 16384 and 7232. in_out_ remembers the size before sealing, because
  // Write reports progress in the sender's bytes, not in those of TLS.
  sealed_ += in_out_ = piece.size();
  return piece.empty() || IsFine(tls_.OnWrite(piece, out_));
}

bool LongLink::Worker::Traffic::Write() {
  unsent_ = true;
  std::size_t written = 0, passed = 0;  // of what was to be sent, and through the socket
  // An upload without a pause must not keep waiting what the peer sends.
  for (int turn = 0; turn < kWritesInARow; ++turn) {
    if (out_.empty() && !Seal()) return false;
    // After EAGAIN or the last turn this stays true, so Wait asks for POLLOUT and the next Write
    // goes on from sent_. It is false only when Seal had nothing to give.
    unsent_ = !out_.empty();
    if (!unsent_) break;
    const ssize_t size = send(socket_.fd(), out_.data() + sent_, out_.size() - sent_, MSG_NOSIGNAL);
    if (size < 0 && errno == EAGAIN) break;
    if (size < 0 && errno != EINTR) return Over(SocketError("send err", errno));
    if (size > 0) {
      sent_ += size;
      passed += size;
    }
    if (sent_ == out_.size()) {
      out_.clear();
      sent_ = 0;
      // Counted only when the whole of out_ has left: part of a record is no use to the peer,
      // which can't open it.
      written += std::exchange(in_out_, 0);  // what TLS says of its own accord isn't ours
      if (closed_) shutdown(socket_.fd(), SHUT_WR);
    }
    if (idle_.count() > 0) Rest(Pause());  // else the first heartbeat is due, whatever was written
    worker_.Update([](ConnectProfile& profile) { profile.last_send_time = Ticks(); });
  }
  if (passed > 0 && options_.hooks.OnNetworkDataChange) options_.hooks.OnNetworkDataChange(passed, 0);
  if (written > 0) OnSent(written);
  return true;
}

// One poll serves the socket, the breaker and whatever is due first: pause, linger, slow answer,
// handshake or heartbeat. Afterwards each is checked against the same `now`, with the owner's end
// before the failures.
bool LongLink::Worker::Traffic::Wait() {
  if (worker_.phase_ == Phase::kEnding && linger_end_ == kNever) linger_end_ = Clock::now() + options_.linger;
  const bool reads = !tls_.established() || worker_.MayRead();
  const int events = (reads ? POLLIN : 0) | (unsent_ ? POLLOUT : 0);
  pollfd watched[] = {worker_.breaker_.Watch(), {socket_.fd(), static_cast<short>(events), 0}};
  const auto slow_end = reads && awaits_answer_ ? Clock::now() + options_.slow_answer : kNever;
  comm::Wait(watched,
             std::min({idle_end_, linger_end_, slow_end, tls_.established() ? kNever : handshake_end_,
                       heartbeats_ ? heartbeats_->deadline() : kNever}));
  // Besides POLLIN this lets through POLLERR and POLLHUP, which poll reports unasked; the recv in
  // Read then fetches the error or the end.
  readable_ = watched[1].revents & ~POLLOUT;
  // Cleared before Write looks at the queue again. A break that comes after this ends the next
  // wait at once, so it isn't lost.
  if (watched[0].revents) worker_.breaker_.Clear();
  // While reading is held back, the answer to a heartbeat may lie unread in the socket, so its
  // deadline mustn't count against the peer.
  if (heartbeats_ && !reads) heartbeats_->Defer();
  const auto now = Clock::now();
  if (now >= linger_end_) return Over({});
  // Only a warning: the run goes on, and since awaits_answer_ stays set, it can come again after
  // another slow_answer without news.
  if (now >= slow_end && !watched[1].revents) {
    worker_.Log(LogLevel::WARN, "task socket recv slow sock:", socket_.fd());
    worker_.ReportScene(LinkScene::kSlow, 0, 0, 0, socket_);
  }
  if (!tls_.established() && now >= handshake_end_)
    return Over({kEctTls, comm::kTimeoutError, "TLS handshake timeout"});
  if (heartbeats_ && now >= heartbeats_->deadline()) return Over({kEctSocket, kCodeIdle, "noop timeout"});
  if (now < idle_end_) return true;
  // Without heartbeats nothing would keep a silent link alive, so the end of the pause ends the
  // run. With them it is the moment for the next request.
  if (!heartbeats_) return Over({kEctIdleClose, kCodeIdle, "noop idle timeout"});
  const std::string request = heartbeats_->Request(
      idle_, std::chrono::floor<std::chrono::milliseconds>(ElapsedClock::now() - idle_begin_));
  Rest(Pause());
  // The request takes the same queue as other tasks, and the Write that follows this Wait sends it
  // behind what is there already.
  if (!request.empty()) worker_.Send(request, {.cmd_name = "noop"});
  return true;
}

// One recv for each turn, so that sending and the deadlines get their share while much is coming
// in.
bool LongLink::Worker::Traffic::Read() {
  if (!readable_) return true;
  // Whatever else has happened to the socket, first comes what the peer had sent.
  const ssize_t size = recv(socket_.fd(), in_.data(), in_.size(), 0);
  if (size == 0) return Over({kEctSocket, kCodeRemoteClosed, "remote disconnect"});
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return true;
  if (size < 0) return Over(SocketError("recv err", errno));
  if (options_.hooks.OnNetworkDataChange) options_.hooks.OnNetworkDataChange(0, size);
  {
    std::lock_guard lock(worker_.mutex_);
    worker_.profile_.last_recv_time = WallMillis();
    worker_.wake_to_send_ = false;  // it is awake, and looks at the queue after this
  }
  // A socket that is closed with something unread in it takes back what is on its way to the peer. So this
  // goes on until the peer closes.
  if (tls_.established() && worker_.phase_ == Phase::kEnding) return true;

  std::string_view received;
  const Result result = tls_.OnRead({in_.data(), static_cast<std::size_t>(size)}, out_, received);
  if (tls_.established() && !std::exchange(worker_.established_, true)) {
    // Links get in again, so a cause that was logged before is worth logging anew if it returns.
    Complaints::Get().Clear();
    callbacks_.func_tls_state(link_state::state_established, channel_);
    if (heartbeats_) Rest({});  // the first one follows at once
  }
  if (!received.empty()) {
    awaits_answer_ = false;
    // The answer to a heartbeat ends here; it isn't passed on and doesn't count as untaken.
    const bool answers = heartbeats_ && heartbeats_->OnResponse(received);
    worker_.ReportScene(LinkScene::kReceived, 0, received.size(), 0, socket_);
    if (!answers) callbacks_.func_on_response(received, worker_.Hold(received.size()));
  }
  // Judged last, so that what arrived along with the peer's close or an error is still handed
  // over.
  return IsFine(result);
}

// Shares the bytes out over the tasks in the order they were queued. With tasks of 100 and 50
// bytes, 120 finish the first, which is reported and removed, and leave the second at 20 of 50.
// There is a front as long as bytes remain, because Seal moves tasks and bytes together.
void LongLink::Worker::Traffic::OnSent(std::size_t bytes) {
  if (callbacks_.func_on_send) callbacks_.func_on_send(bytes);
  while (bytes > 0) {
    Sending& first = worker_.sending_.front();
    const std::size_t part = std::min(bytes, first.length - first.sent);
    first.sent += part;
    bytes -= part;
    if (callbacks_.func_send_progress)
      callbacks_.func_send_progress(first.task.taskid, first.sent, first.length);
    if (first.sent < first.length) return;
    worker_.ReportScene(LinkScene::kSent, first.task.taskid, first.length, 0, socket_);
    worker_.ReportTask(first, {});
    awaits_answer_ |= !first.task.send_only;
    worker_.sending_.pop_front();
  }
}

// The flag is set under the lock that the count was read in, so a credit that goes right after
// this sees it and wakes the worker. An ending run reads in any case, since it waits for the
// peer's close. The limit is looked at before a read, so one read may take the count beyond it.
bool LongLink::Worker::MayRead() {
  std::lock_guard lock(mutex_);
  wake_to_read_ = phase_ == Phase::kRunning && untaken_ > options_.max_untaken;
  return !wake_to_read_;
}

Credit LongLink::Worker::Hold(std::size_t bytes) {
  {
    std::lock_guard lock(mutex_);
    untaken_ += bytes;
  }
  // The credit holds no object, only a deleter that gives the bytes back. It has a weak pointer,
  // so one that is kept for long neither keeps the worker alive nor touches it once it is gone. It
  // takes the lock, so it mustn't be dropped while that is held.
  return {nullptr, [weak = weak_from_this(), bytes](void*) {
            const auto self = weak.lock();
            if (!self) return;
            std::lock_guard lock(self->mutex_);
            self->untaken_ -= bytes;
            // With a limit of 100 and 150 held, giving back 30 wakes nobody; another 40 leaves 80
            // and wakes the worker, once.
            if (self->untaken_ <= self->options_.max_untaken && std::exchange(self->wake_to_read_, false))
              self->breaker_.Break();
          }};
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
  // Stored before the callback, so that a Send from within it already finds kTcpConnected.
  status_ = status;
  callbacks_.signal_link_status(status, profile());
}

void LongLink::Worker::LogSocket(const comm::Socket& socket) const {
  // These stay 0 if the system can't tell. SIOCOUTQ also counts bytes that were sent but not
  // acknowledged.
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

void LongLink::Worker::ReportScene(LinkScene scene, std::uint32_t task_id, std::size_t length, int error,
                                   const comm::Socket& socket) const {
  // Without a listener the two system calls below are spared.
  if (!options_.hooks.LinkSceneReport) return;
  int unread = 0, unsent = 0;
  ioctl(socket.fd(), SIOCINQ, &unread);
  ioctl(socket.fd(), SIOCOUTQ, &unsent);
  options_.hooks.LinkSceneReport({scene, task_id, length, unread, unsent, error});
}

void LongLink::Worker::ReportTask(const Sending& sending, const End& end) const {
  if (!options_.hooks.ReportTaskProfile) return;
  TaskProfile task(sending.task, kLinkType);
  task.start_time = sending.start_time;
  task.transfer_profile = {profile(), end.type, end.code};
  options_.hooks.ReportTaskProfile(task);
}

// True means queued, not sent; how it went is told later through ReportTaskProfile. Bytes are
// taken from the TCP connect on and wait for the handshake.
bool LongLink::Worker::Send(std::string_view bytes, Task task) {
  std::lock_guard lock(mutex_);
  if (phase_ != Phase::kRunning || status_ != kTcpConnected) return false;
  // No byte of it could leave and so finish its task, hence none is queued.
  if (bytes.empty()) return true;
  queue_ += bytes;
  queued_.push_back({std::move(task), bytes.size()});
  // Only a worker that went to wait with an empty queue needs waking; further calls before it
  // looks don't break the breaker again.
  if (std::exchange(wake_to_send_, false)) breaker_.Break();
  return true;
}

// Takes back a task that is still wholly in the queue. One that Seal has taken may be partly on
// its way, and cutting it out would garble the stream for the peer, so the answer is false.
bool LongLink::Worker::Stop(std::uint32_t task_id) {
  std::lock_guard lock(mutex_);
  std::size_t begin = 0;
  // begin is the sum of the lengths before: with 10, 20 and 30 bytes queued, the third starts at
  // 30. This holds because Send adds to queue_ and queued_ together.
  for (auto at = queued_.begin(); at != queued_.end(); begin += at++->length) {
    if (at->task.taskid != task_id) continue;
    queue_.erase(begin, at->length);
    queued_.erase(at);
    return true;
  }
  return false;
}

LongLink::LongLink(comm::TlsSetup tls, LinkCallbacks callbacks, LinkOptions options)
    : worker_(std::make_shared<Worker>(std::move(tls), std::move(callbacks), std::move(options))) {}

LongLink::~LongLink() { Disconnect(); }  // the thread ends behind the run

void LongLink::MakeSureConnected() {
  bool next = worker_->Begin();
  // Reached when no thread took the run. Follows then makes the worker idle again, or prepares
  // another run if one was asked for after a Disconnect in the meantime, and that one is posted in
  // turn.
  while (next && !thread_->Post([worker = worker_] { worker->Run(); }))
    next = worker_->Follows();  // the owner's time-out tells of the one without a thread
}

void LongLink::Disconnect() { worker_->Disconnect(); }
bool LongLink::Send(std::string_view bytes, Task task) { return worker_->Send(bytes, std::move(task)); }
bool LongLink::Stop(std::uint32_t task_id) { return worker_->Stop(task_id); }
bool LongLink::IsReading() const { return worker_->IsReading(); }
Credit LongLink::Hold(std::size_t bytes) const { return worker_->Hold(bytes); }
TLinkStatus LongLink::ConnectStatus() const { return worker_->status(); }
ConnectProfile LongLink::Profile() const { return worker_->profile(); }
std::uint64_t LongLink::channel_id() const { return worker_->channel_id(); }

}  // namespace pellum::link
