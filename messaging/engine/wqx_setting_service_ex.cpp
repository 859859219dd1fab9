/*
 * Checks whether a host's settings are complete, and supplies their starting values and the user
 * agent. The check sees just the settings and a flag for the token callback, so it touches no
 * state of the service. It stops at the first failure, while missing media hosts cost no more than
 * a warning.
 */
#include "messaging/engine/wqx_setting_service_ex.h"

#include "nolm/base/deployment.h"

namespace tessmar::wqx {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

WQXError CheckSettings(const Settings& settings, bool has_token_provider) {
  const auto refuse = [](const char* text) {
    Log(kError, "[wqx],code=13,reason=", text);
    return WQXError{0, 13, text};
  };
  if (settings.media_hosts.empty()) Log(kWarning, "[wqx]mediaHost is empty, media function may not work");
  using S = Settings;
  // The order of the table decides which gap is named: with appKey and deviceId both empty, the
  // error says appKey. The application id isn't in it, so an empty one passes.
  static constexpr std::pair<std::string S::*, const char*> kNeeded[] = {
      {&S::app_key, "appKey is empty"},         {&S::data_path, "dataPath is empty"},
      {&S::app_name, "appName is empty"},       {&S::app_version, "appVersion is empty"},
      {&S::app_locale, "appLocale is empty"},   {&S::os_name, "osName is empty"},
      {&S::os_version, "osVersion is empty"},   {&S::device_name, "deviceName is empty"},
      {&S::device_type, "deviceType is empty"}, {&S::device_locale, "deviceLocale is empty"},
      {&S::device_id, "deviceId is empty"},     {&S::time_zone, "timeZone is empty"}};
  for (const auto& [field, text] : kNeeded)
    if ((settings.*field).empty()) return refuse(text);
  if (!has_token_provider) return refuse("GetAuthToken callback is null");

  static constexpr const char* kEnvironments[] = {"daily", "pre_release", "online"};
  // A negative value becomes a huge one here, so the one comparison with 3 refuses both ends of
  // the range. The names must keep the order of WQXEnvType: 1 gives pre_release.
  const auto type = static_cast<std::size_t>(settings.env_type);
  if (type >= std::size(kEnvironments)) {
    Log(kError, "[wqx]Invalid env:", settings.env_type);
    return {0, 13, "env is invalid"};
  }
  Log(kInfo, "[wqx]env: ", kEnvironments[type]);
  return {};
}

Settings WQXSettingServiceEx::Defaults() {
  const auto deployment = nolm::base::GetDeployment();
  Settings settings;
  settings.media_hosts = {{1, deployment.media_address}};
  settings.servers = {deployment.longlink_address};
  settings.file_upload_server_address = deployment.file_upload_address;
  return settings;
}

std::string WQXSettingServiceEx::GenUA() {
  // One copy serves both the test and the answer, so a change in between can't mix two states.
  const Settings settings = Get();
  return settings.custom_user_agent.empty() ? wqx::GenUA(settings) : settings.custom_user_agent;
}

}  // namespace tessmar::wqx
