/*
 * Translates error codes for the host and makes ids from the server's clock and a counter.
 */
#include "messaging/engine/wqx_helpers.h"

#include <atomic>
#include <chrono>

#include "nolm/base/text.h"
#include "nolm/ryx/run_time_center.h"

namespace tessmar::wqx {
namespace {

// So -1 gives 100001 and -13 gives 100013, but -14 gives 100015. Zero, positive codes and those
// below -15 pass unchanged.
std::int32_t ConvertNolmErrorCode(std::int32_t code) {
  if (code == -14) return 100015;  // these two are crossed
  if (code == -15) return 100014;
  return code < 0 && code > -14 ? 100000 - code : code;
}

}  // namespace

WQXError WQXErrorHelper::ConvertToWQXErrorFromNolmError(const nolm::base::ErrorResult* error) {
  if (!error) return {0, 3};
  std::int32_t code;
  // Names come out as 100010, which the conversion below leaves alone because it is positive.
  if (!nolm::base::ParseInt(error->code, &code)) code = 100010;
  return {error->local ? 0 : 1,  error->local ? ConvertNolmErrorCode(code) : code,
          error->developMessage, error->reason,
          error->extra,          error->scope};
}

// 5 becomes 200005, while an extended code such as 266 stays 266. Success, 0, becomes 200000, so
// test for it before converting.
std::int32_t WQXErrorHelper::ConvertSqliteErrCode(std::int32_t code) {
  return (code >= 0 && code <= 28) || code == 100 || code == 101 ? 200000 + code : code;
}

std::int64_t TimeUtil::GetTimeStamp() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

std::int64_t TimeUtil::GetServerTimeStamp() {
  const std::int64_t time = nolm::ryx::RunTimeCenter::GetInstance().service_time();
  return time > 0 ? time : GetTimeStamp();
}

std::uint64_t IDGenerater::GetUniqueId() {
  static std::atomic<std::uint64_t> sequence = 0;
  // The low 22 bits start again at 0 after 4194304 ids. Time 1 with counter 5 gives 4194309.
  const std::uint64_t counter = sequence++ & 0x3FFFFF;
  return static_cast<std::uint64_t>(TimeUtil::GetServerTimeStamp()) << 22 | counter;
}

std::string IDGenerater::GetUUID() { return nolm::base::Concat(GetUniqueId()); }

}  // namespace tessmar::wqx
