// The modules that plug into an engine.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "messaging/engine/wqx_module.h"

namespace tessmar::wqx {

/// From any thread. Every call to the modules goes to those that stand here when it begins, one after the
/// other in the order of their names, on the caller's thread and outside the lock: they may call back. A
/// module without a handler is logged and passed over, and so is what a module throws.
class ModuleRegistry {
 public:
  /// `tag` begins the lines in the log.
  explicit ModuleRegistry(std::string tag) : tag_(std::move(tag)) {}

  /// Keeps the module's handler, not its info. The first module of a name stays; code 0 is success.
  WQXError Register(const std::shared_ptr<WQXModuleInfo>& info);
  /// Whether this very module is registered, and not another one of its name.
  bool Has(WQXModuleInfo& info) const;
  /// The engine has started: later modules are refused, since they would miss its first hooks.
  void Close() { closed_ = true; }
  /// Lets go of all modules.
  void Clear();

  /// Calls one hook of every module. The log knows it by `event`.
  void Notify(std::string_view event, const std::function<void(WQXModuleEventHandler& module)>& hook) const;

  /// Initialises every module for a user. `done` follows once, when each has answered or dropped its
  /// functions, on the thread of the last answer: inside this call when all answer at once. A module's
  /// failure is logged and counts as an answer.
  void InitForUser(const WQXUserId& user, const std::shared_ptr<WQXServiceProvider>& services,
                   std::function<void()> done) const;

  /// What the modules add to the registration of a user's connection. Of equal keys the later module's stays.
  std::map<std::string, std::string> GetRegHeaders(const WQXUserId& user) const;
  std::vector<std::shared_ptr<WQXAuthListener>> GetAuthListeners(const WQXUserId& user) const;
  std::vector<WQXSyncProtocolInfo> GetSyncProtocols() const;

 private:
  using Handlers = std::map<std::string, std::shared_ptr<WQXModuleEventHandler>>;
  using Visit = std::function<void(const std::string& name, WQXModuleEventHandler& module)>;

  WQXError Refuse(const char* reason, std::string_view name = {}) const;
  Handlers Snapshot() const;
  void ForEach(const Handlers& handlers, const Visit& visit) const;

  const std::string tag_;
  std::atomic<bool> closed_ = false;
  mutable std::mutex mutex_;
  Handlers handlers_;  // by name
};

}  // namespace tessmar::wqx
