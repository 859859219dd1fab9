// Errors, times and ids as the messaging engine tells them to its callers.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "messaging/engine/wqx_types.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/error_result.h"

namespace tessmar::wqx {

struct WQXErrorHelper {
  /// The long link's own errors, -1 to -15, become codes from 100001 on; the server's stay as they are. A
  /// code that is no number gives 100010. No error at all is code 3.
  static WQXError ConvertToWQXErrorFromNolmError(const nolm::base::ErrorResult* error);
  /// SQLite's primary result codes become 200000 and the code; others stay as they are.
  static std::int32_t ConvertSqliteErrCode(std::int32_t code);
};

/// Fails a call with an error of this side, and writes it down.
template <class Outcome>
void Refuse(std::string_view tag, const Outcome& outcome, std::int32_t code, const std::string& text) {
  zunaloop::Log(zunaloop::kError, tag, " code=", code, ",reason=", text);
  outcome.Fail({0, code, text});
}

/// In milliseconds since 1970.
struct TimeUtil {
  static std::int64_t GetTimeStamp();
  static std::int64_t GetServerTimeStamp();  // the server's clock; this device's while it isn't known
};

/// Ids that are unique in the process: the server's time, and 22 bits of a counter.
struct IDGenerater {
  static std::uint64_t GetUniqueId();
  static std::string GetUUID();  // the same in decimal
};

struct UserIdConvert {
  static std::string ConvertToUserId(const WQXUserId& user) { return user.uid + "@" + user.domain; }
};

}  // namespace tessmar::wqx
