// What a module hands to a user's manager for one call, and what comes back.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "nolm/base/error_result.h"
#include "nolm/idl/model.h"

namespace tessmar::kqv {

/// A request to the room service. The body is the JSON text of the request's model.
struct KQVRequest {
  explicit KQVRequest(std::string url) : url(std::move(url)) {}

  std::string url;
  std::string body;
  bool retry_on_reconnect = true;  // an unanswered request goes out again on the next connection
};

using KQVErrorResult = nolm::base::ErrorResult;

struct KQVResponse {
  std::string body;
  KQVErrorResult error;
};

/// Takes the outcome of one request: exactly one of these operations, once.
class KQVRequestContext {
 public:
  virtual ~KQVRequestContext() = default;
  virtual void OnSuccess(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>&) {}
  virtual void OnFailure(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>&) {}
  virtual void OnShutdownFailure() {}  // nobody was there to carry the request
};

/// Reads the answer's model, or turns what went wrong into an error. Both functions may be empty.
class KQVAnswerHandler : public KQVRequestContext {
 public:
  using OnError = std::function<void(const nolm::base::ErrorResult& error)>;
  KQVAnswerHandler(nolm::idl::AnswerFunction on_answer, OnError on_failure)
      : on_answer_(std::move(on_answer)), on_failure_(std::move(on_failure)) {}

  void OnSuccess(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>& response) override;
  void OnFailure(const std::shared_ptr<KQVRequest>&, const std::shared_ptr<KQVResponse>& response) override;
  void OnShutdownFailure() override;

 private:
  const nolm::idl::AnswerFunction on_answer_;
  const OnError on_failure_;
};

template <nolm::idl::Model T>
class KQVRequestHandler final : public KQVAnswerHandler {
 public:
  KQVRequestHandler(std::function<void(const T& answer)> on_success, OnError on_failure)
      : KQVAnswerHandler(nolm::idl::Answer<T>(std::move(on_success)), std::move(on_failure)) {}
};

}  // namespace tessmar::kqv
