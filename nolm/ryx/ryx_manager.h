// The long link's start and end, and the one entry through which others reach what it has for the process.
#pragma once
#include <map>
#include <memory>

#include "nolm/base/logger.h"
#include "nolm/base/singleton.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {

class MoravelService;
class NetworkService;
class RunTimeCenter;

/// A transport's part in the start: it puts its makers into the settings.
class ConfigBase {
 public:
  virtual ~ConfigBase() = default;
  virtual void Setup() {}

  ConnectionPlugType plug_type = ConnectionPlugType::undefine_plugin;
};

/// Used by the thread that starts and ends the messaging engine. Its end stops the threads of the long link.
class NolmConfig : public base::Singleton<NolmConfig> {
 public:
  ~NolmConfig();

  /// Replaces what was there under the plug type; refuses the undefined one.
  void AddConfigImplement(ConnectionPlugType plug, std::shared_ptr<ConfigBase> config);

  /// Once the settings are filled: sets all plug-ins up and starts the threads.
  void Setup();

 private:
  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  std::map<ConnectionPlugType, std::shared_ptr<ConfigBase>> configs_;
};

/// From any thread.
class RyxManager {
 public:
  RunTimeCenter* GetRuntimeCenter();
  std::shared_ptr<const Setting> GetSetting() { return Setting::Get(); }
  NetworkService* GetNetworkService();
  base::Properties* GetSingletonProperties();
  NolmConfig* GetConfig() { return NolmConfig::GetInstance(); }
  /// Always the same one, made at first use; null while the settings have no maker.
  std::shared_ptr<MoravelService> GetMoravelService();
};

}  // namespace nolm::ryx

extern "C" [[gnu::visibility("default")]] nolm::ryx::RyxManager* GetRyxManager();
