// Many calls come in two forms: with two functions, and with a listener object that a host hands over. Only
// the first is ever written; these make it of the second.
#pragma once
#include <memory>
#include <utility>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// Both do nothing without a listener.
template <class Listener>
auto TellSuccess(std::shared_ptr<Listener> listener) {
  return [listener = std::move(listener)](const auto&... result) {
    if (listener) listener->OnSuccess(result...);
  };
}
template <class Listener>
FailureFunction TellFailure(std::shared_ptr<Listener> listener) {
  return [listener = std::move(listener)](const WQXError& error) {
    if (listener) listener->OnFailure(error);
  };
}

}  // namespace tessmar::wqx
