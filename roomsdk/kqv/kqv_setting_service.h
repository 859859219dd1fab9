// The room engine's settings: those of hosts that know a user by a uid.
#pragma once
#include "messaging/engine/wqx_setting_service.h"

namespace tessmar::kqv {

using wqx::WQXAuthTokenExpiredReason;
using wqx::WQXAuthTokenGotCallback;
using KQVAuthTokenCallback = wqx::WQXPubAuthTokenCallback;

/// A value takes effect at its next read; what a user's link has taken stays until its next login.
using KQVSettingService = wqx::WQXPubSettingService;

}  // namespace tessmar::kqv
