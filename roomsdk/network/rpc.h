// The road of a module's call: the request goes out over the backend that its user is on at that moment, and
// its outcome comes back as a record or an error.
#pragma once
#include <functional>
#include <memory>
#include <string_view>
#include <utility>

#include "messaging/engine/wqx_types.h"
#include "nolm/idl/model.h"

namespace network_module_helper {

using nolm::idl::Rename;
using nolm::idl::StringList;
using nolm::idl::StringMap;
using tessmar::wqx::WQXError;
using tessmar::wqx::WQXUserId;

/// The callback object of a call that answers with a `Rsp`.
template <class Rsp>
class Callback {
 public:
  virtual ~Callback() = default;
  virtual void OnSuccess(const Rsp& rsp) = 0;
  virtual void OnFailure(const WQXError& error) = 0;
};

/// A module's calls for one user. Calls in flight hold it weakly: an answer that comes after its end is given
/// up, and the call fails. It lives while one of their callbacks runs, which may use it.
class RpcInterface : public std::enable_shared_from_this<RpcInterface> {
 public:
  explicit RpcInterface(WQXUserId user) : user_(std::move(user)) {}
  RpcInterface(const RpcInterface&) = delete;  // its calls point back to it
  virtual ~RpcInterface() = default;

  /// `path` is "Service/operation"; the log takes the call's name from it if none is given.
  void Send(std::string_view path, std::string_view name, nolm::idl::WriteFunction request,
            nolm::idl::AnswerFunction on_answer, std::function<void(const WQXError&)> on_failure) const;

 private:
  const WQXUserId user_;
};

/// One call of an interface, from any thread. It has exactly one outcome, whatever becomes of its user, its
/// module and its backend, and never before the call returns. Answers come on the backend's thread for them;
/// a call that nobody carries fails on the main queue. Either of the two functions may be empty; without a
/// callback object nothing is sent.
template <class Req, class Rsp>
class Call {
 public:
  Call(const RpcInterface* self, std::string_view path, std::string_view name = {})
      : self_(self), path_(path), name_(name) {}

  void operator()(const Req& request, const std::shared_ptr<Callback<Rsp>>& callback) const {
    if (!callback) return;
    (*this)(
        request, [callback](const Rsp& rsp) { callback->OnSuccess(rsp); },
        [callback](const WQXError& error) { callback->OnFailure(error); });
  }

  void operator()(const Req& request, std::function<void(const Rsp&)> on_success,
                  std::function<void(const WQXError&)> on_failure) const {
    self_->Send(
        path_, name_, [&request](nolm::idl::Encoder& out) { Write(out, request); },
        nolm::idl::Answer(std::move(on_success)), std::move(on_failure));
  }

 private:
  const RpcInterface* const self_;
  const std::string_view path_, name_;
};

}  // namespace network_module_helper
