#include "nolm/ryx/request_context.h"

#include "nolm/ryx/date_time.h"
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
  if (idl::Unpack(response->input(), &exception)) {
    ErrorResultHelper::FillErrorWithException(&error, exception);
  } else {
    error = ErrorResultHelper::BuildUnpackError();
    // These decide what becomes of a login or a fragment, whatever else the server had to say.
    if (response->code != 401 && response->code != 408 && response->code != 418) return error;
  }
  error.status = response->code;
  return error;
}

bool AnswerReader::Read(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response,
                        idl::ReadFunction read) {
  // The caller's function may send request and handler again: what is logged after it is read before.
  const base::Logger log = logger;
  std::string success;
  if (log.Admits(base::LogLevel::DEBUG))
    success = base::Concat("[idl] success, uri=", request->uri, ", mid=", request->mid.Dumps(),
                           ", siteId=", request->site_id, ", code=", response->code);
  const std::int64_t begin = DateTime::Now();
  const auto measured = [&](idl::Decoder& in) {
    in.on_read = [&] { unpack_cost = (DateTime::Now() - begin) / 1'000'000; };
    return read(in);
  };
  constexpr std::string_view kNil = "\xc0";
  bool ok = false;  // and so it stays when memory runs out on the way
  base::Guarded("reading an answer", [&] {
    ok = idl::ReadMsgpack(response->input(), measured, nullptr, &skipped_fields) ||
         (ignore_unpack_failure && idl::ReadMsgpack(kNil, measured));
  });
  if (ok) log.Debug(success);
  return ok;
}

void AnswerReader::Refuse(const std::shared_ptr<Request>& request,
                          const std::shared_ptr<Response>& response) {
  unpack_status = -1;
  logger.Error("[idl] unpackb response.body failed, uri=", request->uri,
               ", body.size=", response->body.size());
  biz_error_result = ErrorResultHelper::BuildUnpackError();
  Fail(biz_error_result, request, response);
}

void AnswerReader::OnFailure(const std::shared_ptr<Request>& request,
                             const std::shared_ptr<Response>& response) {
  biz_error_result = RebuildIdlFailureError(response);
  logger.Info("[idl] service_exception, uri=", request->uri, ", mid=", request->mid.Dumps(),
              ", siteId=", request->site_id, ", error=", biz_error_result.ToString());
  Fail(biz_error_result, request, response);
}

void AnswerHandler::OnSuccess(const std::shared_ptr<Request>& request,
                              const std::shared_ptr<Response>& response) {
  if (on_answer_ && !Read(request, response, on_answer_)) Refuse(request, response);
}

}  // namespace nolm::ryx
