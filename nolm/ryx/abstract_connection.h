// The seam between the long link's connections and what carries their bytes.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/base/error_result.h"
#include "nolm/base/logger.h"
#include "nolm/ryx/event_loop.h"
#include "nolm/ryx/site_type.h"

namespace nolm::ryx {

/// The route of one frame. A transport passes it on without looking into it.
struct TransferContext {
  std::string client_route_context;
};

/// Received bytes that somebody still works on. They count until the last copy is gone.
using Credit = std::shared_ptr<void>;

/// One connect attempt, for whoever judges the addresses.
struct ConnectionProfile {
  bool success = false;
  std::string error_kind;
  std::int32_t error_code = 0;
  std::string address;
};

/// Hears from a transport, on the session loop. Each operation names the transport that reports.
class AbstractConnectionDelegate {
 public:
  virtual ~AbstractConnectionDelegate() = default;
  virtual void DidRecvOnConnection(const std::string& id, std::string_view bytes,
                                   const std::shared_ptr<TransferContext>& context) = 0;
  virtual void DidSendOnConnection(const std::string& id, std::int64_t count) = 0;
  virtual void ConnectedOnAbstractConnection(const std::string& id) = 0;
  virtual void ConnectFailedOnAbstractConnection(const std::string& id, const base::ErrorResult& error) = 0;
  virtual void DisconnectOnAbstractConnection(const std::string& id) = 0;
};

/// Works on the network loop and reports on the session loop. The delegate is set and cleared on the session
/// loop; nothing is reported after it was cleared.
class AbstractConnection {
 public:
  AbstractConnection(std::shared_ptr<EventLoop> session_loop, std::shared_ptr<EventLoop> network_loop);
  AbstractConnection(const AbstractConnection&) = delete;
  virtual ~AbstractConnection() = default;

  virtual void Connect() = 0;
  virtual void Disconnect() = 0;
  virtual void Shutdown() = 0;
  virtual bool CanConnect() { return true; }
  /// The server has taken the user in. When a run ends without that, its server is tried last from then on.
  virtual void Registered() {}
  virtual void SetServerList(const std::vector<std::string>& /*servers*/) {}
  virtual std::vector<std::string> ServerList() { return {}; }
  virtual void AddConnectionProfile(const ConnectionProfile&) {}
  virtual std::vector<ConnectionProfile> ConnectionProfiles() { return {}; }
  /// The number of bytes taken; anything but all of them is a failure.
  virtual std::int32_t Send(std::string_view bytes, const std::shared_ptr<TransferContext>& context) = 0;
  /// Counts these bytes as not yet taken, for as long as somebody keeps the credit, on whatever thread. Above
  /// about 1 MB of them the transport reads nothing, and the server waits. What `DidRecvOnConnection` brings
  /// is held until that returns. Who passes a whole frame on from there holds its bytes anew, until its
  /// consumer is done with them, be it with a file on the disk. Never hold a part of a frame, nor while
  /// waiting for a further answer: what is waited for would not be read.
  virtual Credit Hold(std::size_t /*bytes*/) { return nullptr; }
  virtual bool IsReading() { return true; }  // false while it reads nothing because of that

  void set_delegate(AbstractConnectionDelegate* delegate) { delegate_ = delegate; }
  void set_unique_mark(const std::string& mark) { logger_.set_unique_mark(mark); }
  const std::string& connection_id() const { return connection_id_; }

  SiteType site_type = SiteType::MainSite;

 protected:
  void AddTask(EventLoop::Task task);  // to the session loop

  AbstractConnectionDelegate* delegate_ = nullptr;
  base::Logger logger_;
  const std::shared_ptr<EventLoop> session_loop_, network_loop_;

 private:
  const std::string connection_id_;
};

}  // namespace nolm::ryx
