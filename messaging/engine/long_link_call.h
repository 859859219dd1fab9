// A module's call on its way over the long link.
#pragma once
#include <functional>
#include <string_view>

#include "nolm/base/error_result.h"
#include "nolm/idl/model.h"

namespace nolm::ryx {
class UserAgent;
}

namespace tessmar::wqx {

/// What `BackendUser::Send` promises, kept by a user's agent.
void SendOverLongLink(nolm::ryx::UserAgent& agent, std::string_view path, nolm::idl::WriteFunction write,
                      nolm::idl::AnswerFunction on_answer,
                      std::function<void(const nolm::base::ErrorResult& error)> on_failure);

}  // namespace tessmar::wqx
