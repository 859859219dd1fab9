// What travels with a request: its wishes, its times, and who hears the outcome.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "nolm/base/error_result.h"
#include "nolm/base/logger.h"
#include "nolm/idl/model.h"
#include "nolm/ryx/message.h"

namespace nolm::ryx {

/// Exactly one of `OnSuccess` and `OnFailure` is called, once, on the user agent's callback loop. A context
/// belongs to one request at a time; that call may send it again.
class RequestContext {
 public:
  virtual ~RequestContext() = default;
  virtual void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) {}
  virtual void OnPartialSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) {}
  virtual void OnFailure(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) {}

  // Milliseconds between two stamps, 0 unless both are there.
  std::int64_t PendingCostTime() const;
  std::int64_t TryingCostTime() const;
  std::int64_t TotalCostTime() const;

  base::Logger logger;           // the agent's, once the request is with it
  std::int64_t timeout = 40000;  // milliseconds
  SiteType site_id = SiteType::MainSite;
  std::int32_t expect_connect_id = 0;  // 0: any
  bool need_auth = true;
  bool enable_retry = false;  // it may go out again after a broken connection
  bool reset_zip = false;
  int zip_level = 6;  // 0 for a large body that wouldn't shrink
  /// Only a job's request has it: it tells the job that it isn't late, though its time is over, since
  /// something moves on the connection. Such a request may wait for one as long as its job does; its own
  /// time-out begins when it has one.
  std::function<void()> keep_job_alive;
  bool inner_callback = false;         // the outcome comes on the session loop at once
  bool ignore_unpack_failure = false;  // a good answer whose body doesn't read counts as an empty model
  std::map<std::string, std::string> headers;
  base::TraceContext trace_context;

  // Written by the transaction that carries the request. Stamps are steady nanoseconds, 0 until they are set.
  std::int64_t pending_begin_time = 0, trying_begin_time = 0, processing_begin_time = 0,
               callback_begin_time = 0;
  std::int32_t unpack_status = 0;  // -1 when the body didn't read
  std::int64_t unpack_cost = 0;    // milliseconds that reading it took
  bool skipped_fields = false;
  base::ErrorResult biz_error_result;
};

/// The error that a failed response stands for.
base::ErrorResult RebuildIdlFailureError(const std::shared_ptr<Response>& response);

/// What all who read an answer's model from its MessagePack form have in common.
class AnswerReader : public RequestContext {
 public:
  void OnFailure(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response) override;

 protected:
  /// Lets `read` take the body and hand on what is in it. False when it doesn't read.
  bool Read(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response,
            idl::ReadFunction read);
  /// Ends the call as a body that doesn't read does.
  void Refuse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response);

  virtual void Fail(const base::ErrorResult& error, const std::shared_ptr<Request>& request,
                    const std::shared_ptr<Response>& response) = 0;
};

/// Either function may be empty.
class AnswerHandler : public AnswerReader {
 public:
  using OnError = std::function<void(const base::ErrorResult& error)>;
  AnswerHandler(idl::AnswerFunction on_answer, OnError on_failure)
      : on_answer_(std::move(on_answer)), on_failure_(std::move(on_failure)) {}

  void OnSuccess(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response) override;

 private:
  void Fail(const base::ErrorResult& error, const std::shared_ptr<Request>&,
            const std::shared_ptr<Response>&) override {
    if (on_failure_) on_failure_(error);
  }

  const idl::AnswerFunction on_answer_;
  const OnError on_failure_;
};

template <class T>
class RequestHandler final : public AnswerHandler {
 public:
  RequestHandler(std::function<void(const T& answer)> on_success, OnError on_failure)
      : AnswerHandler(idl::Answer<T>(std::move(on_success)), std::move(on_failure)) {}
};

/// For answers whose body doesn't matter.
template <>
class RequestHandler<void> final : public AnswerHandler {
 public:
  RequestHandler(std::function<void()> on_success, OnError on_failure)
      : AnswerHandler(nullptr, std::move(on_failure)), on_success_(std::move(on_success)) {}
  void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) override {
    if (on_success_) on_success_();
  }

 private:
  const std::function<void()> on_success_;
};

/// For answers that come in parts: the partial ones on the session loop, as they come, then the outcome. Each
/// function gets the frames too, and any may be empty. When a part didn't read the call fails at its end,
/// unless all parts came again.
template <class T>
class RawRequestHandler final : public AnswerReader {
 public:
  using OnAnswer = std::function<void(const T& answer, const std::shared_ptr<Request>& request,
                                      const std::shared_ptr<Response>& response)>;
  using OnError = std::function<void(const base::ErrorResult& error, const std::shared_ptr<Request>& request,
                                     const std::shared_ptr<Response>& response)>;
  RawRequestHandler(OnAnswer on_success, OnAnswer on_partial_success, OnError on_failure)
      : on_success_(std::move(on_success)),
        on_partial_success_(std::move(on_partial_success)),
        on_failure_(std::move(on_failure)) {}

  void OnSuccess(const std::shared_ptr<Request>& request,
                 const std::shared_ptr<Response>& response) override {
    if (damaged_ == response->sending || !Take(on_success_, request, response)) Refuse(request, response);
  }
  void OnPartialSuccess(const std::shared_ptr<Request>& request,
                        const std::shared_ptr<Response>& response) override {
    if (!on_partial_success_ || damaged_ == response->sending) return;
    if (!Take(on_partial_success_, request, response)) damaged_ = response->sending;
  }

 private:
  bool Take(const OnAnswer& take, const std::shared_ptr<Request>& request,
            const std::shared_ptr<Response>& response) {
    return Read(request, response, [&](idl::Decoder& in) {
      return idl::ReadAnswer<T>(in, [&](const T& answer) {
        if (take) take(answer, request, response);
      });
    });
  }
  void Fail(const base::ErrorResult& error, const std::shared_ptr<Request>& request,
            const std::shared_ptr<Response>& response) override {
    if (on_failure_) on_failure_(error, request, response);
  }

  const OnAnswer on_success_, on_partial_success_;
  const OnError on_failure_;
  std::int64_t damaged_ = -1;  // the sending of which a part didn't read
};

}  // namespace nolm::ryx
