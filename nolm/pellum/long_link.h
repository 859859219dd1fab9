// The link under one connection: it connects to the fastest of several addresses, speaks TLS, and tells how
// and why it ended.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "nolm/base/task_loop.h"
#include "nolm/pellum/connect.h"
#include "nolm/pellum/link_hooks.h"
#include "nolm/pellum/noop.h"
#include "nolm/pellum/profile.h"
#include "nolm/pellum/tls_node.h"

namespace pellum::link {

/// Bytes that were received and that somebody still works on. They count until the last copy is gone.
using Credit = std::shared_ptr<void>;

/// How far the TLS session of a run is.
enum class link_state : std::int32_t { state_broken = 0, state_handshaking = 3, state_established = 4 };
const char* GetTlsStatusDescript(link_state state);

struct LinkOptions {
  comm::ConnectPace connect;
  std::chrono::milliseconds handshake{10000};     // from the connect until TLS is established
  std::chrono::milliseconds idle{24 * 3600'000};  // without anything sent
  std::chrono::milliseconds linger{1000};         // to write what is left, when the owner has ended the run
  std::chrono::milliseconds slow_answer{3000};    // without a byte, while a task waits for its answer
  std::size_t max_untaken = 1 << 20;              // bytes, above which the link stops reading
  std::size_t in_advance = 16 << 10;              // bytes that wait in the system, where they count as sent
  /// For a link without heartbeats, whose peer may go without a word: the run ends when nothing is
  /// acknowledged for the first of these times, be it bytes or a probe, which is sent after the other one, of
  /// silence.
  std::chrono::milliseconds unacknowledged{}, silence{};
  Noop noop;  // its own heartbeat, in place of the idle end
  LinkHooks hooks;
};

/// Whom a link asks and tells. All are called on the link's worker, none with a lock held. They may call the
/// link, and may drop the last reference to it.
struct LinkCallbacks {
  /// The addresses for a run. It gives up when the breaker is broken. A server without a known address has an
  /// empty one: the network's proxy may know it. With `kDebugIP` in front the link uses no proxy.
  std::function<std::vector<IPPortItem>(const comm::SocketBreaker& breaker)> func_get_ip_items;
  /// What the peer sent, as it came: it may hold half a frame, or several. Whoever passes the bytes on and
  /// hasn't finished with them keeps the credit, so that a fast peer waits for a slow reader.
  std::function<void(std::string_view bytes, Credit credit)> func_on_response;
  /// So many of the bytes given to `Send` have left for the peer. May be empty.
  std::function<void(std::size_t bytes)> func_on_send;
  /// The same for each task. May be empty.
  std::function<void(std::uint32_t task_id, std::size_t sent, std::size_t length)> func_send_progress;
  /// An address that failed, or the end of a run that its owner didn't end.
  std::function<void(ErrCmdType type, int code, const IPPortItem& item)> func_network_report;
  /// A run goes from connecting to connected to disconnected, or from connecting to failed. The last tells
  /// why.
  std::function<void(TLinkStatus status, const ConnectProfile& profile)> signal_link_status;
  /// The connection can be used once this is established.
  std::function<void(link_state state, std::uint64_t channel_id)> func_tls_state;
};

/// From any thread. A run connects once and ends with its connection; the next one takes a new call.
class LongLink {
 public:
  LongLink(comm::TlsSetup tls, LinkCallbacks callbacks, LinkOptions options = {});
  /// Ends the run, and waits for its last callback unless it is called from one.
  ~LongLink();

  /// Starts a run unless there is one. While one is ending, the next follows it.
  void MakeSureConnected();

  /// Ends the run, and doesn't wait for it. What `Send` has taken still goes out, if the peer takes it in
  /// time. Nothing that comes is handed on any more.
  void Disconnect();

  /// Queues the bytes. False, and nothing queued, while there is no connection.
  bool Send(std::string_view bytes, Task task = {});
  /// Takes back what `Send` has queued under this task. False once it is on its way, even in part.
  bool Stop(std::uint32_t task_id);

  /// Counts these bytes as not yet taken, for as long as somebody keeps the credit.
  Credit Hold(std::size_t bytes) const;
  bool IsReading() const;  // false while so much isn't taken that nothing more is read

  TLinkStatus ConnectStatus() const;
  ConnectProfile Profile() const;    // of the current or last run
  std::uint64_t channel_id() const;  // its channel; a link has one before its first run too

 private:
  class Worker;

  const std::shared_ptr<Worker> worker_;  // shared with the thread, which may outlive the link
  const nolm::base::WorkThread thread_{"longlink"};
};

}  // namespace pellum::link
