// How the components call a signed-in user's modules and tell the host what went wrong.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <type_traits>
#include <utility>

#include "api/Utilities/delegate_slot.h"
#include "nolm/base/text.h"
#include "platform/value.h"
#include "roomsdk/network/module.h"

namespace halvern {

using OnSuccess = std::function<void()>;
using OnFailure = std::function<void(const std::string& message)>;

inline constexpr const char* kNotSignedIn = "The user is not logged in.";
inline constexpr const char* kNobody = "There is no user: log in first, and take a channel after that.";

/// What the engine refuses by itself says why in its second text only.
inline const std::string& Reason(const tessmar::wqx::WQXError& error) {
  return error.reason.empty() ? error.developerMessage : error.reason;
}
inline std::string ErrorText(const tessmar::wqx::WQXError& error) {
  return nolm::base::TextF("(%d,%@)", error.code, Reason(error));
}

inline platform::Dict ToDict(const std::map<std::string, std::string>& texts) {
  platform::Dict dict;
  for (const auto& [key, value] : texts) dict.Set(key, value);
  return dict;
}

/// Runs a function that the host may have left out.
template <class Function, class... Args>
void Run(const Function& function, const Args&... args) {
  if (function) function(args...);
}

/// Does `first`, which is ours, and then what the host may have given for this outcome.
template <class Function>
auto After(OnSuccess first, Function next) {
  return [first = std::move(first), next = std::move(next)](const auto&... args) {
    first();
    Run(next, args...);
  };
}

/// For a call of whose answer only the success matters.
inline auto IgnoreAnswer(OnSuccess on_success) {
  return [on_success = std::move(on_success)](const auto&) { Run(on_success); };
}

/// One call: CallModule<ChatModule>(user, &ChatRpcInterface::SendLike, {topic, 5}, on_success, on_failure).
/// The member's class tells which of the module's interfaces has it. Without a module for that user it fails
/// on the main queue.
template <class Module, class Rpc, class Req, class Rsp>
void CallModule(const std::string& user, network_module_helper::Call<Req, Rsp> Rpc::*call,
                const std::type_identity_t<Req>& request,
                const std::type_identity_t<std::function<void(const Rsp&)>>& on_success,
                OnFailure on_failure) {
  const auto module = Module::GetModule(user);
  std::shared_ptr<Rpc> calls;
  if constexpr (std::is_base_of_v<network_module_helper::ExtInterface, Rpc>)
    calls = module->GetExtInterface();
  else
    calls = module->GetRpcInterface();
  if (!calls) return Later(std::move(on_failure), std::string(user.empty() ? kNobody : kNotSignedIn));
  ((*calls).*call)(request, on_success,
                   [on_failure = std::move(on_failure)](const tessmar::wqx::WQXError& error) {
                     Run(on_failure, ErrorText(error));
                   });
}

}  // namespace halvern
