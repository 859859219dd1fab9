// The values that the engines, the modules and the host application share.
#pragma once
#include <cstdint>
#include <functional>
#include <string>

namespace tessmar::wqx {

struct WQXUserId {
  std::string uid, domain{};
  bool operator==(const WQXUserId&) const = default;
};

/// The error of every public failure callback. Code 0 with empty texts stands for success.
struct WQXError {
  std::int32_t domain = 0;  // 0 raised on this device, 1 by the server
  std::int32_t code = 0;
  std::string developerMessage{}, reason{}, extraInfo{}, scope{};  // the braces let callers leave them out
};

enum class WQXEnvType : std::int32_t { daily, pre_release, online };
/// What carries the long link and its files.
enum class WQXConnectionType : std::int32_t { obrin, pellum, fennick };
enum class WQXConnectionStatus : std::int32_t {
  CsUnconnected,
  CsConnecting,
  CsConnected,
  CsAuthing,
  CsAuthed
};
enum class WQXLogLevel : std::int32_t { debug, info, warning, error, fatal };

struct WQXAuthToken {
  std::string accessToken, refreshToken;
};
/// Why an application is asked for tokens: 1 there are none, 2 those that were kept are too old, 3 the access
/// token is somebody else's. Or it was refused, and 4 there is no refresh token, 5 a refresh has brought none
/// that serve, 6 the refresh token is refused, too.
using WQXAuthTokenExpiredReason = std::int32_t;

/// The answer to a request for tokens. The provider calls one of its operations once, on any thread.
class WQXAuthTokenGotCallback {
 public:
  virtual ~WQXAuthTokenGotCallback() = default;
  virtual void OnSuccess(const WQXAuthToken& token) = 0;
  virtual void OnFailure(std::int32_t code, const std::string& reason) = 0;
};

struct WQXMediaHost {
  std::int32_t type = 0;
  std::string host;
  bool operator==(const WQXMediaHost&) const = default;
};

/// What a module wants synchronised.
struct WQXSyncProtocolInfo {
  std::string topic;
  std::int64_t bizType = 0;
  std::string bizName{};
  std::int32_t protocolType = 0;
  bool operator==(const WQXSyncProtocolInfo&) const = default;
};

using SuccessFunction = std::function<void()>;
using FailureFunction = std::function<void(const WQXError& error)>;

}  // namespace tessmar::wqx
