// What every network module needs, whatever the backend.
#pragma once
#include <memory>

#include "messaging/engine/wqx_types.h"
#include "nolm/base/error_result.h"

namespace nolm::ryx {
class UserAgent;
}

namespace ryx_helper {
/// The long-link user agent of a signed-in user, or none.
std::shared_ptr<nolm::ryx::UserAgent> GetUserAgent(const tessmar::wqx::WQXUserId& user);
}  // namespace ryx_helper

namespace common_helper {
/// Code 100010 stands for a code text that isn't a number.
tessmar::wqx::WQXError TransNolmErrToWQXErr(const nolm::base::ErrorResult& error);
}  // namespace common_helper
