#include "nolm/ryx/local_error.h"

#include <iterator>
#include <utility>

namespace nolm::ryx {
namespace {

// By the negated code. The spelling is part of what callers get to see.
constexpr const char* kDevelopMessages[] = {
    "no_error",
    "invalid_param",
    "invalid_operation",
    "timeout",
    "network_broken_error",
    "no_auth_token",
    "no_connect",
    "is_authing",
    "is_authed",
    "token_is_empty",
    "unkown_error",
    "unpackb_exception",
    "code_reason_not_set",
    "",
    "send_request_error",
    "network_unavailable_error",
    "network_timeout_error",
};

}  // namespace

std::string ErrorCodeHelper::Code(ErrorCode code) { return std::to_string(static_cast<std::int32_t>(code)); }

std::string ErrorCodeHelper::DevelopMessage(ErrorCode code) {
  const auto index = -static_cast<std::int64_t>(code);
  return index >= 0 && index < std::ssize(kDevelopMessages) ? kDevelopMessages[index] : "";
}

base::ErrorResult ErrorResultHelper::BuildLocalError(ErrorCode code) {
  return BuildLocalError(ErrorCodeHelper::Code(code), "", ErrorCodeHelper::DevelopMessage(code));
}

base::ErrorResult ErrorResultHelper::BuildLocalError(std::string code, std::string reason,
                                                     std::string develop_message) {
  return BuildLocalError(kNolmDadEvoScope, -1, std::move(code), std::move(reason),
                         std::move(develop_message));
}

base::ErrorResult ErrorResultHelper::BuildLocalError(std::string scope, std::int32_t status, std::string code,
                                                     std::string reason, std::string develop_message) {
  base::ErrorResult error(status, std::move(code), std::move(reason));
  error.scope = std::move(scope);
  error.developMessage = std::move(develop_message);
  error.local = true;
  return error;
}

base::ErrorResult ErrorResultHelper::BuildUnpackError() {
  auto error = BuildLocalError(ErrorCode::kUnpackException);
  error.status = 500;
  error.local = false;
  return error;
}

void ErrorResultHelper::FillErrorWithException(base::ErrorResult* error,
                                               const idl::ServiceException& exception) {
  error->code = exception.code;
  error->reason = exception.reason;
  error->developMessage = exception.develop_message;
  error->extra = exception.extra;
  error->scope = exception.scope;
}

}  // namespace nolm::ryx
