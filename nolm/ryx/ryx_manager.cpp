#include "nolm/ryx/ryx_manager.h"

#include <mutex>
#include <string>
#include <utility>

#include "nolm/ryx/moravel_service.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/run_time_center.h"

namespace nolm::ryx {
namespace {

struct Discovery {
  std::mutex mutex;
  std::shared_ptr<MoravelService> service;
};
Discovery& TheDiscovery() {
  static Discovery& discovery = *new Discovery;
  return discovery;
}

}  // namespace

NolmConfig::~NolmConfig() {
  DispatchManager::Destroy();
  std::unique_lock lock(TheDiscovery().mutex);
  const auto discovery = TheDiscovery().service;
  lock.unlock();
  if (discovery) discovery->Shutdown();
}

void NolmConfig::AddConfigImplement(ConnectionPlugType plug, std::shared_ptr<ConfigBase> config) {
  if (plug == ConnectionPlugType::undefine_plugin)
    return logger_.Error("register invalid plug=", GetConnPlugDescript(plug));
  configs_[plug] = std::move(config);
  logger_.Info("register plug=", GetConnPlugDescript(plug), " config .");
}

void NolmConfig::Setup() {
  for (const auto& [plug, config] : configs_) {
    if (!config) continue;
    logger_.Info("initial nolm_config plug-in=", GetConnPlugDescript(config->plug_type), " config .");
    config->Setup();
  }
  logger_.Info("all config plug-in finished setup");

  std::string missing;
  const auto setting = Setting::Get();
  for (const char* name : {"app-key", "did", "ua"}) {
    const auto header = setting->cache_headers.find(name);
    if (header == setting->cache_headers.end() || header->second.empty()) missing += std::string(name) + " ";
  }
  if (missing.empty())
    logger_.Info("[Done] CheckConfig");
  else
    logger_.Error("[FAILED] CheckConfig, nolm setup check config failed!!!!, error tip=", missing);

  DispatchManager::GetInstance();
}

RunTimeCenter* RyxManager::GetRuntimeCenter() { return &RunTimeCenter::GetInstance(); }
NetworkService* RyxManager::GetNetworkService() { return &NetworkService::GetInstance(); }

std::shared_ptr<MoravelService> RyxManager::GetMoravelService() {
  std::lock_guard lock(TheDiscovery().mutex);
  auto& service = TheDiscovery().service;
  if (const auto setting = Setting::Get(); !service && setting->moravel_service_factory)
    service = setting->moravel_service_factory();
  return service;
}

base::Properties* RyxManager::GetSingletonProperties() {
  static auto& properties = *new base::Properties;
  return &properties;
}

}  // namespace nolm::ryx

nolm::ryx::RyxManager* GetRyxManager() {
  static nolm::ryx::RyxManager manager;
  return &manager;
}
