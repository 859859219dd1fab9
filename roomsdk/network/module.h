// A module's instances, one per signed-in user, and the engine's hooks that make and release them.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "messaging/engine/wqx_module.h"
#include "roomsdk/network/rpc.h"

namespace network_module_helper {

using tessmar::wqx::WQXSyncProtocolInfo;

/// A module's side for pushes. Modules that receive none use it as it is.
class ExtInterface {
 public:
  ExtInterface() = default;
  explicit ExtInterface(const WQXUserId&) {}
  virtual ~ExtInterface() = default;
  virtual void Initialize() {}
  virtual void Uninitialize() {}

  static std::vector<WQXSyncProtocolInfo> SyncProtocols() { return {}; }
};

struct ModuleInstance {
  std::shared_ptr<RpcInterface> rpc;
  std::shared_ptr<ExtInterface> ext;
};

/// What the engine knows of a module. It lives as long as the process.
class ModuleInfo final : public tessmar::wqx::WQXModuleInfo,
                         public tessmar::wqx::WQXModuleEventHandler,
                         public std::enable_shared_from_this<ModuleInfo> {
 public:
  using Create = ModuleInstance (*)(const WQXUserId& user);
  ModuleInfo(std::string name, std::vector<WQXSyncProtocolInfo> protocols, Create create)
      : name_(std::move(name)),
        log_prefix_("[network][" + name_ + "]"),
        protocols_(std::move(protocols)),
        create_(create) {}

  std::string GetModuleName() override { return name_; }
  std::shared_ptr<tessmar::wqx::WQXModuleEventHandler> GetModuleEventHandler() override {
    return shared_from_this();
  }

  void OnBeforeEngineStart(const std::string& app_id) override;
  void OnEngineStarted() override;
  void OnBeforeManagerCreate(const WQXUserId& user) override;
  void OnInitModuleForUser(const WQXUserId& user,
                           const std::shared_ptr<tessmar::wqx::WQXModuleEventHandlerCallback>& callback,
                           const std::shared_ptr<tessmar::wqx::WQXServiceProvider>& services) override;
  void OnInitModuleForUser(const WQXUserId& user, std::function<void()> on_success,
                           std::function<void(const WQXError&)> on_failure,
                           const std::shared_ptr<tessmar::wqx::WQXServiceProvider>& services) override;
  void OnManagerCreateFinished(const WQXUserId& user, const WQXError& error) override;
  void OnReleaseManager(const WQXUserId& user) override;
  void OnAppDidEnterBackground() override;
  void OnAppWillEnterForeground() override;
  void OnEngineReleased() override;
  std::shared_ptr<tessmar::wqx::WQXAuthHandler> OnGetAuthHandler(const WQXUserId&) override {
    return nullptr;
  }
  std::vector<WQXSyncProtocolInfo> OnGetSyncProtocolInfo() override { return protocols_; }

  std::shared_ptr<ModuleInstance> GetInstance(const std::string& uid);

 private:
  const std::string name_, log_prefix_;
  const std::vector<WQXSyncProtocolInfo> protocols_;
  const Create create_;
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<ModuleInstance>> instances_;  // by uid, whatever the domain
};

/// A module, and as an object a handle on one user's instance of it. The handle is bound when it is made and
/// keeps nothing alive.
template <class Rpc, class Ext = ExtInterface>
class Module {
 public:
  static std::shared_ptr<Module> GetModule(const std::string& uid) {
    return std::make_shared<Module>(uid, Info()->GetInstance(uid));
  }
  static std::shared_ptr<tessmar::wqx::WQXModuleInfo> GetModuleInfo() { return Info(); }

  Module(std::string uid, std::weak_ptr<ModuleInstance> instance)
      : uid_(std::move(uid)), instance_(std::move(instance)) {}

  const std::string& GetUid() const { return uid_; }
  std::shared_ptr<Rpc> GetRpcInterface() const {
    const auto instance = instance_.lock();
    return instance ? std::static_pointer_cast<Rpc>(instance->rpc) : nullptr;
  }
  std::shared_ptr<Ext> GetExtInterface() const {
    const auto instance = instance_.lock();
    return instance ? std::static_pointer_cast<Ext>(instance->ext) : nullptr;
  }

 private:
  static const std::shared_ptr<ModuleInfo>& Info() {
    static const auto& info = *new std::shared_ptr<ModuleInfo>(
        std::make_shared<ModuleInfo>(Rpc::module_name, Ext::SyncProtocols(), [](const WQXUserId& user) {
          return ModuleInstance{std::make_shared<Rpc>(user), std::make_shared<Ext>(user)};
        }));
    return info;
  }

  const std::string uid_;
  const std::weak_ptr<ModuleInstance> instance_;
};

}  // namespace network_module_helper
