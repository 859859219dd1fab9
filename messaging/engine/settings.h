// What an application has set: one record for both engines and for every backend.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// What a sign-in over the long link waits for, in milliseconds.
struct SignInTimes {
  std::int64_t logout = 2000;          // the service's answer to a logout
  std::int64_t ask = 220;              // after a refusal, until the application is asked for tokens
  std::int64_t refused = 5000;         // until a refused token is tried again
  std::int64_t refreshed = 30000;      // until tokens may be refreshed again
  std::int64_t none = 3000;            // until an application that has none is asked again, the first time
  std::int64_t ask_interval = 40;      // between two questions; each makes it five times as long
  std::int64_t most_interval = 30000;  // and no longer than this, which is also how long an answer may take
  bool operator==(const SignInTimes&) const = default;
};

struct Settings {
  WQXConnectionType longlink_connection_type = WQXConnectionType::pellum;
  WQXConnectionType file_connection_type = WQXConnectionType::fennick;
  std::string tls_verify_host{};  // whom the long link's certificates name; empty: the host connected to
  std::vector<WQXMediaHost> media_hosts;
  std::string app_id, app_key, data_path, app_name, app_version, app_locale = "zh_CN";
  std::string os_name, os_version, device_name, device_type, device_locale = "zh_CN", device_id;
  std::string time_zone = "Asia/Shanghai", file_upload_server_address, custom_user_agent;
  std::vector<std::string> servers;  // of the backend that gets the record, to be tried in turn
  std::vector<WQXSyncProtocolInfo> sync_protocols;
  bool enable_ipv6 = false, disable_ssl_verify = false;
  WQXEnvType env_type = WQXEnvType::daily;
  SignInTimes sign_in_times;
  bool operator==(const Settings&) const = default;
};

/// What the links tell the service about this app and device.
std::string GenUA(const Settings& settings);

}  // namespace tessmar::wqx
