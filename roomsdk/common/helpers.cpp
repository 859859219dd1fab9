#include "roomsdk/common/helpers.h"

#include "messaging/engine/wqx_engine.h"
#include "messaging/loop/log_message.h"

namespace ryx_helper {

std::shared_ptr<nolm::ryx::UserAgent> GetUserAgent(const tessmar::wqx::WQXUserId& user) {
  const auto missing = [](const char* what) {
    zunaloop::Log(zunaloop::kInfo, "get wqx ", what, " is null");
    return nullptr;
  };
  const auto engine = tessmar::wqx::GetWQXEngine();
  if (!engine) return missing("engine");
  const auto manager = engine->GetWQXManagerEx(user);
  if (!manager) return missing("manager service");
  const auto service = manager->GetRYXService();
  if (!service) return missing("ryx service");
  return service->GetUserAgent();
}

}  // namespace ryx_helper

namespace common_helper {

tessmar::wqx::WQXError TransNolmErrToWQXErr(const nolm::base::ErrorResult& error) {
  constexpr std::int32_t kNoNumber = 100010;
  // A code that begins with a number counts as that number, so only its first character after blanks and a
  // sign tells whether there is one.
  std::string_view code = nolm::base::Trim(error.code);
  if (!code.empty() && (code[0] == '-' || code[0] == '+')) code.remove_prefix(1);
  const bool number = !code.empty() && code[0] >= '0' && code[0] <= '9';
  return {.domain = error.local ? 0 : 1,
          .code = number ? nolm::base::ToInt(error.code) : kNoNumber,
          .developerMessage = error.developMessage,
          .reason = error.reason,
          .extraInfo = error.extra,
          .scope = error.scope};
}

}  // namespace common_helper
