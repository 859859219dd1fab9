#include "nolm/ryx/request_context.h"

#include "nolm/ryx/local_error.h"

namespace nolm::ryx {
namespace {

std::int64_t MillisBetween(std::int64_t begin, std::int64_t end) {
  return begin > 0 && end > 0 ? (end - begin) / 1'000'000 : 0;
}

}  // namespace

std::int64_t RequestContext::PendingCostTime() const {
  return MillisBetween(pending_begin_time, trying_begin_time);
}

std::int64_t RequestContext::TryingCostTime() const {
  return MillisBetween(trying_begin_time,
                       processing_begin_time > 0 ? processing_begin_time : callback_begin_time);
}

std::int64_t RequestContext::TotalCostTime() const {
  return PendingCostTime() + TryingCostTime() + MillisBetween(processing_begin_time, callback_begin_time);
}

base::ErrorResult RebuildIdlFailureError(const std::shared_ptr<Response>& response) {
  if (response->code == -1) return response->local_error;
  idl::ServiceException exception;
  base::ErrorResult error;
  if (idl::Unpack(response->body, &exception)) {
    ErrorResultHelper::FillErrorWithException(&error, exception);
  } else {
    error = ErrorResultHelper::BuildUnpackError();
    // These two decide what becomes of a login, whatever else the server had to say.
    if (response->code != 401 && response->code != 418) return error;
  }
  error.status = response->code;
  return error;
}

void AnswerHandler::OnSuccess(const std::shared_ptr<Request>& request,
                              const std::shared_ptr<Response>& response) {
  // The caller's function may send request and handler again: what is logged after it is read before.
  const base::Logger log = logger;
  std::string success;
  if (log.Admits(base::LogLevel::DEBUG))
    success = base::Concat("[idl] success, uri=", request->uri, ", mid=", request->mid.Dumps(),
                           ", siteId=", request->site_id, ", code=", response->code);
  if (!on_answer_ || idl::ReadMsgpack(response->body, on_answer_, nullptr, &skipped_fields))
    return log.Debug(success);
  unpack_status = -1;
  logger.Error("[idl] unpackb response.body failed, uri=", request->uri,
               ", body.size=", response->body.size());
  biz_error_result = ErrorResultHelper::BuildUnpackError();
  if (on_failure_) on_failure_(biz_error_result);
}

void AnswerHandler::OnFailure(const std::shared_ptr<Request>& request,
                              const std::shared_ptr<Response>& response) {
  biz_error_result = RebuildIdlFailureError(response);
  logger.Info("[idl] service_exception, uri=", request->uri, ", mid=", request->mid.Dumps(),
              ", siteId=", request->site_id, ", error=", base::Printable(biz_error_result.ToString()));
  if (on_failure_) on_failure_(biz_error_result);
}

void RequestHandler<void>::OnSuccess(const std::shared_ptr<Request>& request,
                                     const std::shared_ptr<Response>& response) {
  AnswerHandler::OnSuccess(request, response);
  if (on_success_) on_success_();
}

}  // namespace nolm::ryx
