#include "messaging/engine/module_registry.h"

#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/outcome.h"

namespace tessmar::wqx {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

// ---- Registration ----

WQXError ModuleRegistry::Refuse(const char* reason, std::string_view name) const {
  Log(kError, tag_, reason, name.empty() ? "" : ": ", name);
  return {.code = 3, .developerMessage = reason};
}

WQXError ModuleRegistry::Register(const std::shared_ptr<WQXModuleInfo>& info) {
  if (!info) return Refuse("Invalid service info");
  if (closed_) return Refuse("engine already started, register service is not allowed");
  const std::string name = info->GetModuleName();
  auto handler = info->GetModuleEventHandler();
  std::unique_lock lock(mutex_);
  const bool added = handlers_.try_emplace(name, std::move(handler)).second;
  lock.unlock();
  if (!added) return Refuse("Duplicated service registered", name);
  Log(kInfo, tag_, "service registered ", name);
  return {};
}

bool ModuleRegistry::Has(WQXModuleInfo& info) const {
  const Handlers handlers = Snapshot();
  const auto found = handlers.find(info.GetModuleName());
  return found != handlers.end() && found->second == info.GetModuleEventHandler();
}

void ModuleRegistry::Clear() {
  std::unique_lock lock(mutex_);
  const Handlers gone = std::exchange(handlers_, {});
  lock.unlock();  // they die after it
}

// ---- Calls ----

ModuleRegistry::Handlers ModuleRegistry::Snapshot() const {
  std::lock_guard lock(mutex_);
  return handlers_;
}

void ModuleRegistry::ForEach(const Handlers& handlers, const Visit& visit) const {
  for (const auto& [name, handler] : handlers) {
    if (handler)
      nolm::base::Guarded(name, [&] { visit(name, *handler); });
    else
      Log(kError, tag_, "service is null for ", name);
  }
}

void ModuleRegistry::Notify(std::string_view event,
                            const std::function<void(WQXModuleEventHandler&)>& hook) const {
  Log(kInfo, tag_, "notify services ", event);
  ForEach(Snapshot(), [&hook](const std::string&, WQXModuleEventHandler& module) { hook(module); });
}

void ModuleRegistry::InitForUser(const WQXUserId& user, const std::shared_ptr<WQXServiceProvider>& services,
                                 std::function<void()> done) const {
  const Handlers handlers = Snapshot();
  const auto due = std::make_shared<std::atomic<std::size_t>>(handlers.size());
  // Every answer holds a copy of this until it is given or dropped, and `done` runs when the last copy goes.
  const nolm::base::Outcome<int> last(
      nullptr, [done = std::move(done)](int) { done(); }, 0);
  Log(kInfo, tag_, "init modules for user, module count ", handlers.size());
  ForEach(handlers, [&](const std::string& name, WQXModuleEventHandler& module) {
    const nolm::base::Outcome<WQXError> answer(
        [due, last, tag = tag_, name] { Log(kInfo, tag, "init ", name, " succeed ", (*due)--); },
        [due, last, tag = tag_, name](const WQXError& error) {
          --*due;
          Log(kInfo, tag, "init ", name, " code: ", error.code, " developer_msg: ", error.developerMessage);
        },
        {.developerMessage = "no answer"});
    Log(kInfo, tag_, "call init service for ", name);
    module.OnInitModuleForUser(
        user, [answer] { answer.Succeed(); }, [answer](const WQXError& error) { answer.Fail(error); },
        services);
    Log(kInfo, tag_, "call init service end for ", name);
  });
}

// ---- What modules bring along ----

std::map<std::string, std::string> ModuleRegistry::GetRegHeaders(const WQXUserId& user) const {
  std::map<std::string, std::string> headers;
  Log(kInfo, tag_, "get modules reg header");
  ForEach(Snapshot(), [&](const std::string& name, WQXModuleEventHandler& module) {
    const auto handler = module.OnGetAuthHandler(user);
    if (!handler) return;
    for (const auto& [key, value] : handler->OnGetRegHeader()) {
      if (headers.contains(key)) Log(kError, "reg header conflict for key:", key, " in module:", name);
      headers[key] = value;
    }
  });
  return headers;
}

std::vector<std::shared_ptr<WQXAuthListener>> ModuleRegistry::GetAuthListeners(const WQXUserId& user) const {
  std::vector<std::shared_ptr<WQXAuthListener>> listeners;
  ForEach(Snapshot(), [&](const std::string&, WQXModuleEventHandler& module) {
    const auto handler = module.OnGetAuthHandler(user);
    if (auto listener = handler ? handler->OnGetAuthListener() : nullptr)
      listeners.push_back(std::move(listener));
  });
  return listeners;
}

std::vector<WQXSyncProtocolInfo> ModuleRegistry::GetSyncProtocols() const {
  std::vector<WQXSyncProtocolInfo> protocols;
  Log(kInfo, tag_, "Register modules for sync");
  ForEach(Snapshot(), [&](const std::string&, WQXModuleEventHandler& module) {
    for (auto& protocol : module.OnGetSyncProtocolInfo()) protocols.push_back(std::move(protocol));
  });
  return protocols;
}

}  // namespace tessmar::wqx
