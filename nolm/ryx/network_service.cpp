#include "nolm/ryx/network_service.h"

#include <utility>

#include "nolm/ryx/setting.h"

namespace nolm::ryx {

NetworkService& NetworkService::GetInstance() {
  static auto* const service = new NetworkService;
  return *service;
}

void NetworkService::set_impl(std::shared_ptr<NetworkInterface> probe) {
  logger().Info("net_service, set network implement=", probe.get());
  std::lock_guard lock(mutex_);
  probe_.swap(probe);  // the old one dies after the lock is gone
}

std::shared_ptr<NetworkInterface> NetworkService::probe() {
  std::lock_guard lock(mutex_);
  return probe_;
}

bool NetworkService::IsNetworkAvailable() {
  const auto probe = this->probe();
  if (!probe) {
    logger().Error("net_service, not set network implement.");
    return false;
  }
  const bool available = probe->IsNetworkAvailable();
  logger().Debug("net_service, check network status=", available ? "available" : "unavailable");
  return available;
}

int NetworkService::net_type() {
  const auto probe = this->probe();
  if (!probe) {
    logger().Error("net_service, not set network implement.");
    return 0;
  }
  const int type = probe->net_type();
  logger().Debug("net_service, check network type=", type);
  return type;
}

int NetworkService::LocalIpstack() {
  const auto probe = this->probe();
  const int type = probe ? probe->LocalIpstack() : 0;
  logger().Info("net_service, detect local ip stack type=", type);
  return type;
}

bool NetworkService::TakesIpv6() { return Setting::Get()->enable_ipv6 || LocalIpstack() == 2; }

bool NetworkService::RegisterListener(std::uint64_t key, Listener listener) {
  if (key == 0 || !listener) {
    logger().Error("net_service, register a invalid hook_handler, listener_key=", key);
    return false;
  }
  listeners_.Add(key, std::move(listener));
  logger().Info("net_service, register net_change_listener, listener_key=", key);
  return true;
}

bool NetworkService::RemoveListener(std::uint64_t key) {
  if (key == 0) return false;
  if (listeners_.Remove(key)) logger().Info("net_service, remove net_change_listener, listener_key=", key);
  return true;
}

void NetworkService::NotifyNetworkStatusChange(bool available) {
  listeners_.ForEach([available](std::uint64_t, const Listener& listener) { listener(available); });
}

void NetworkService::SetObserver(std::shared_ptr<NetworkObserver> observer, Listener change_function) {
  std::lock_guard lock(mutex_);
  observer_.swap(observer);  // the old ones die after the lock is gone
  change_function_.swap(change_function);
}

void NetworkService::OnNetworkStatusChange(bool available) {
  std::unique_lock lock(mutex_);
  const auto observer = observer_;
  const auto change_function = change_function_;
  lock.unlock();
  if (observer) observer->OnNetworkStatusChange(available);
  if (change_function) change_function(available);
}

void NotifyNetworkChange(bool available) {
  NetworkService::GetInstance().NotifyNetworkStatusChange(available);
}

DisasterStrategy& DisasterStrategy::GetInstance() {
  static DisasterStrategy strategy;
  return strategy;
}

}  // namespace nolm::ryx
