// The tokens that signed users in last, so that a new start of the application needs none from it.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// One file for all users of the process, 20 at the most; a pair counts for 30 days. From any thread.
class AuthCacheAccessor {
 public:
  static constexpr const char* kFile = "kimbo.tarnd";

  explicit AuthCacheAccessor(std::string directory) : directory_(std::move(directory)) {}

  /// Without tokens that count, `reason` tells why: 1 there are none, 2 they are too old.
  std::optional<WQXAuthToken> GetAuthToken(const WQXUserId& user, WQXAuthTokenExpiredReason* reason) const;
  bool SetAuthToken(const WQXUserId& user, const WQXAuthToken& token) const;
  /// True when the user has none any more.
  bool RemoveAuthToken(const WQXUserId& user) const;

 private:
  const std::string directory_;
};

}  // namespace tessmar::wqx
