// Whether there is a network, of which kind, and who wants to know when that changes.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "nolm/base/logger.h"
#include "nolm/base/registry.h"

namespace nolm::ryx {

/// What the platform knows of its network.
class NetworkInterface {
 public:
  virtual ~NetworkInterface() = default;
  virtual bool IsNetworkAvailable() = 0;
  virtual int net_type() = 0;      // 0 none, 1 Wi-Fi, 3 2G, 4 3G, 5 LTE, 6 NR, 100 other
  virtual int LocalIpstack() = 0;  // 0 none, 1 IPv4, 2 IPv6, 3 both
};

/// Somebody else who watches the network for the process.
class NetworkObserver {
 public:
  virtual ~NetworkObserver() = default;
  virtual void OnNetworkStatusChange(bool available) = 0;
};

/// One for the process, from any thread. Without a probe there is no network.
class NetworkService {
 public:
  using Listener = std::function<void(bool available)>;
  static NetworkService& GetInstance();

  void set_impl(std::shared_ptr<NetworkInterface> probe);
  bool IsNetworkAvailable();
  int net_type();
  int LocalIpstack();
  /// Whether IPv6 addresses are taken: the settings want them, or the device has nothing else.
  bool TakesIpv6();

  /// A key's second listener takes the place of its first. Key 0 and empty listeners are refused.
  bool RegisterListener(std::uint64_t key, Listener listener);
  bool RemoveListener(std::uint64_t key);
  /// Calls the listeners on this thread, in the order of their keys. One that was just removed may still hear
  /// it.
  void NotifyNetworkStatusChange(bool available);

  /// Either may be empty.
  void SetObserver(std::shared_ptr<NetworkObserver> observer, Listener change_function);
  /// Tells the observer, then the change function, and no listener.
  void OnNetworkStatusChange(bool available);

 private:
  std::shared_ptr<NetworkInterface> probe();

  base::Logger logger() const { return base::LoggerFactory::GetLogger("nolm.ryx"); }

  std::mutex mutex_;
  std::shared_ptr<NetworkInterface> probe_;
  std::shared_ptr<NetworkObserver> observer_;
  Listener change_function_;
  base::Registry<std::uint64_t, Listener> listeners_;
};

void NotifyNetworkChange(bool available);

/// Heartbeats as they can be controlled from afar.
struct DisasterStrategy {
  static DisasterStrategy& GetInstance();
  std::atomic<bool> heartbeat_switch{true};
  std::atomic<std::int64_t> heartbeat_interval{42000};  // milliseconds
};

}  // namespace nolm::ryx
