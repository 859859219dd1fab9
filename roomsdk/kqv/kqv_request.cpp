#include "roomsdk/kqv/kqv_request.h"

#include "nolm/idl/json.h"

namespace tessmar::kqv {
namespace {

KQVErrorResult LocalError(std::int32_t status, const char* code, const char* reason) {
  KQVErrorResult error(status, code, reason);
  error.local = true;
  return error;
}

}  // namespace

void KQVAnswerHandler::OnSuccess(const std::shared_ptr<KQVRequest>&,
                                 const std::shared_ptr<KQVResponse>& response) {
  const bool read = on_answer_ ? nolm::idl::ReadJson(response->body, on_answer_) : true;
  if (!read && on_failure_)
    on_failure_(LocalError(-1001, "ClientError.JsonDecodeError", "Json Decode Error"));
}

void KQVAnswerHandler::OnFailure(const std::shared_ptr<KQVRequest>&,
                                 const std::shared_ptr<KQVResponse>& response) {
  if (on_failure_) on_failure_(response->error);
}

void KQVAnswerHandler::OnShutdownFailure() {
  if (on_failure_) on_failure_(LocalError(0, "ServiceShutdown", "ServiceShutdown"));
}

}  // namespace tessmar::kqv
