// Exchanges a refresh token for new tokens.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "nolm/ryx/user_agent.h"

namespace nolm::ryx {

/// The new tokens. Nothing here reads the other fields.
struct OAuthModel {
  idl::ModelValue<std::string> access_token, refresh_token;
  idl::ModelValue<std::int64_t> number3;
  idl::ModelValue<std::string> text4;
  idl::ModelValue<std::int64_t> number5;
};

/// Sends through the agent that needs the tokens, also before it is registered. One of the functions is
/// called, on the agent's callback loop: `on_invalid` when the server no longer takes this token. Any may be
/// empty.
void RefreshToken(const std::shared_ptr<UserAgent>& agent, const std::string& refresh_token,
                  std::function<void(const OAuthModel& tokens)> on_success, std::function<void()> on_invalid,
                  std::function<void(const base::ErrorResult& error)> on_failure);

}  // namespace nolm::ryx
