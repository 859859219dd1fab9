#include "roomsdk/network/rpc.h"

#include "messaging/loop/log_message.h"
#include "nolm/base/outcome.h"
#include "platform/queue.h"
#include "roomsdk/kqv/kqv_engine.h"

namespace network_module_helper {
namespace {

using nolm::base::ErrorResult;
using nolm::idl::AnswerFunction;

const ErrorResult& NotCarried() {
  static const ErrorResult& error = *new ErrorResult([] {
    ErrorResult error(0, "ServiceShutdown", "ServiceShutdown");
    error.local = true;
    return error;
  }());
  return error;
}

// The long link's own errors keep their numbers here; a host of the messaging engine gets others for them.
WQXError ToWQXError(const ErrorResult& error) {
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

// "Service/enterRoom" is called EnterRoom.
std::string CallName(std::string_view path) {
  std::string name(path.substr(path.find('/') + 1));
  name[0] -= 'a' - 'A';
  return name;
}

}  // namespace

void RpcInterface::Send(std::string_view path, std::string_view name, nolm::idl::WriteFunction request,
                        AnswerFunction on_answer, std::function<void(const WQXError&)> on_failure) const {
  const auto fail = [name = name.empty() ? CallName(path) : std::string(name), weak = weak_from_this(),
                     on_failure = std::move(on_failure)](const ErrorResult& error) {
    const auto self = weak.lock();  // for as long as its callback runs
    zunaloop::Log(zunaloop::kError, name, " failed, error code: ", error.code, " reason:", error.reason);
    if (on_failure) on_failure(ToWQXError(error));
  };
  // Whoever drops a call may be inside it, or hold a lock that the caller's next one needs.
  const nolm::base::Outcome<ErrorResult> outcome(
      nullptr,
      [fail](const ErrorResult& error) {
        if (error.code != NotCarried().code) return fail(error);
        platform::MainQueue().Post([fail] { fail(NotCarried()); });
      },
      NotCarried());

  const auto answer = [outcome, on_answer = std::move(on_answer),
                       weak = weak_from_this()](nolm::idl::Decoder& in) {
    const auto self = weak.lock();
    if (!self) {
      zunaloop::Log(zunaloop::kInfo, "self is destoryed");
      outcome.Fail(NotCarried());
      return true;
    }
    bool read = false;  // still so when memory runs out on the way
    nolm::base::Guarded("reading an answer", [&] { read = on_answer(in); });
    if (read) outcome.Succeed();
    return read;
  };
  const auto engine = tessmar::kqv::KQVEngine::GetKQVEngine();
  const auto manager = std::dynamic_pointer_cast<tessmar::kqv::KQVManagerEx>(
      engine ? engine->GetKQVManager(user_.uid) : nullptr);
  if (manager)
    manager->Send(path, request, answer, [outcome](const ErrorResult& error) { outcome.Fail(error); });
}

}  // namespace network_module_helper
