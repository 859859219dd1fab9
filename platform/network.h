// Which network the device is on, and who wants to know when that changes.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#pragma GCC visibility push(default)
namespace platform {

enum class NetworkKind { kNone = -1, kWifi = 1, kMobile = 2, kOther = 3 };

/// The proxy that the settings of a network name.
struct Proxy {
  enum Type { kNone, kHttpTunnel, kSocks5, kHttp };  // the last carries nothing but HTTP
  Type type = kNone;
  std::string host{};  // a name or an address
  std::uint16_t port = 0;
  std::string username{}, password{};  // none: it asks for none
};

struct Network {
  NetworkKind kind = NetworkKind::kNone;
  std::string wifi_name{}, wifi_detail{};  // the network's name and the access point's address
  std::string operator_code{}, radio{};    // of the mobile network: "26201", "LTE"
  int signal = 0;
  Proxy proxy{};  // the host's answer only: this machine's interfaces know of none
};

/// What this machine's interfaces say. Of the details only the Wi-Fi's name is filled in.
Network ReadNetwork();

/// What the SDK goes by: the host's answer, or without one the machine's. From any thread. Setting a
/// source waits until the one before isn't running any more.
Network CurrentNetwork();
void SetNetworkSource(std::function<Network()> source);

/// Reports when the device loses its network, finds one, or changes between Wi-Fi and mobile. It reports the
/// same status again when it is another Wi-Fi, and when the look is late by more than 2 s: the device has
/// slept, the system has frozen the process, or the main queue was busy.
class Reachability {
 public:
  enum Status {
    kNotReachable = 0,
    kReachableViaMobile = 1,
    kReachableViaWifi = 2
  };  // a cable counts as Wi-Fi
  using Handler = std::function<void(Status)>;

  /// Looks at the network at each interval, and calls the handler, both on the main queue.
  explicit Reachability(Handler handler, std::chrono::milliseconds interval = std::chrono::seconds(2));
  /// No handler runs afterwards, except one that destroys the monitor itself.
  ~Reachability();
  Reachability(const Reachability&) = delete;

  static Status CurrentStatus();

 private:
  struct Watch;
  const std::shared_ptr<Watch> watch_;
};

}  // namespace platform
#pragma GCC visibility pop
