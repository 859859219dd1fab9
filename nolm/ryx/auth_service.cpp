/*
 * Asks the server for new tokens and splits failures in two: the refresh token is refused, or
 * something else went wrong and the token may still be good.
 */
#include "nolm/ryx/auth_service.h"

#include <utility>

#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

struct RefreshTokenModel {
  std::string refresh_token, app_key, device_id;
};

bool IsInvalidToken(const base::ErrorResult& error) {
  const auto code = base::ToInt(error.code);
  // Both ranges include their ends: 110100 means a refused token, 110101 doesn't.
  return error.status == 401 || code == 101002 || code == 101004 || (code >= 110000 && code <= 110100) ||
         (code >= 119800 && code <= 119999);
}

}  // namespace

void RefreshToken(const std::shared_ptr<UserAgent>& agent, const std::string& refresh_token,
                  std::function<void(const OAuthModel&)> on_success, std::function<void()> on_invalid,
                  std::function<void(const base::ErrorResult&)> on_failure) {
  // The mark is copied for the log line, so the handler needn't hold the agent.
  const auto handler = std::make_shared<RequestHandler<OAuthModel>>(
      std::move(on_success), [mark = agent->unique_mark(), on_invalid = std::move(on_invalid),
                              on_failure = std::move(on_failure)](const base::ErrorResult& error) {
        base::LoggerFactory::GetLogger("nolm.ryx")
            .set_unique_mark(mark)
            .Error("OAuthRefreshTokenFailed, error=", error.code);
        if (!IsInvalidToken(error)) {
          if (on_failure) on_failure(error);
        } else if (on_invalid) {
          on_invalid();
        }
      });
  // The request must go out without a registration, since the tokens for one may be just what is
  // missing.
  handler->need_auth = false;
  SendModel(*agent, "/r/OAuthI/refreshToken",
            RefreshTokenModel{refresh_token, Setting::Get()->app_key, agent->did()}, handler);
}

}  // namespace nolm::ryx
