#include "messaging/engine/long_link_call.h"

#include <utility>

#include "nolm/base/text.h"
#include "nolm/ryx/user_agent.h"

namespace tessmar::wqx {

void SendOverLongLink(nolm::ryx::UserAgent& agent, std::string_view path, nolm::idl::WriteFunction write,
                      nolm::idl::AnswerFunction on_answer,
                      std::function<void(const nolm::base::ErrorResult&)> on_failure) {
  const auto handler =
      std::make_shared<nolm::ryx::AnswerHandler>(std::move(on_answer), std::move(on_failure));
  handler->enable_retry = true;
  nolm::ryx::SendModel(agent, nolm::base::Concat("/r/Adaptor/", path), write, handler);
}

}  // namespace tessmar::wqx
