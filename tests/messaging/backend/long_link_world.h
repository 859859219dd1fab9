// A messaging engine's world: the service at the other end, a data path, and somebody who owns users.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "messaging/engine/backend.h"
#include "messaging/engine/wqx_setting_service.h"
#include "nolm/base/deployment.h"
#include "nolm/base/text.h"
#include "tests/service/long_link_service.h"
#include "tests/support/journal.h"
#include "tests/support/temp_folder.h"

namespace tessmar::wqx {

struct LongLinkWorld {
  LongLinkWorld() {
    nolm::base::Deployment deployment;
    deployment.longlink_address = deployment.file_upload_address = service.address();
    deployment.roots = {service.ca(), rooms.ca()};
    deployment.signing_secrets = {"daily secret", "", "online secret"};
    nolm::base::SetDeployment(deployment);
  }

  Settings MakeSettings() const {
    Settings settings;
    settings.app_id = "d";
    settings.app_key = "app-key";
    settings.app_name = settings.app_version = settings.os_name = settings.os_version = "test";
    settings.device_name = settings.device_type = "test";
    settings.device_id = "device-1";
    settings.data_path = data.path;
    settings.servers = {service.address()};
    settings.file_upload_server_address = service.address();
    settings.sign_in_times = times;
    return settings;
  }

  /// For a host's engine.
  void Fill(WQXCommonSettings& settings) const {
    settings.SetAppID("d");
    settings.SetAppKey("app-key");
    settings.SetDataPath(data.path);
    settings.SetAppName("test");
    settings.SetAppVersion("1");
    settings.SetOSName("test");
    settings.SetOSVersion("1");
    settings.SetDeviceName("test");
    settings.SetDeviceType("test");
    settings.SetDeviceId("device-1");
  }

  SignInTimes times;  // set before the engine starts
  const TempFolder data;
  room_service::RoomService rooms;
  room_service::LongLinkService service{&rooms};
};

/// Whoever owns a user: notes what it hears, and gives tokens.
struct Side : UserSide {
  void OnConnectionStatusChanged(WQXConnectionStatus status) override {
    journal.Add(nolm::base::Concat("status ", status));
  }
  void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) override {
    journal.Add(nolm::base::Concat("no token ", code, " ", reason));
  }
  void OnLocalLogin() override { journal.Add("local login"); }
  void OnKickout(const std::string& reason) override { journal.Add("kickout " + reason); }
  void OnDeviceStatus(std::int32_t type, std::int32_t device, std::int32_t status,
                      std::int64_t time) override {
    journal.Add(nolm::base::Concat("device ", type, " ", device, " ", status, " ", time));
  }
  void OnMainServerCookieRefresh(const std::string& cookie) override { journal.Add("cookie " + cookie); }
  void GetTokens(WQXAuthTokenExpiredReason reason,
                 nolm::base::Outcome<WQXError, WQXAuthToken> reply) override {
    give(reason, reply);
    journal.Add(nolm::base::Concat("token? ", reason));
  }
  std::map<std::string, std::string> GetRegHeaders() override { return {{"vhost", "h"}}; }
  std::shared_ptr<const SyncReceivers> GetReceivers() override { return receivers; }
  void OnDBError(const WQXError& error) override { journal.Add("db " + error.developerMessage); }

  Journal journal;
  const std::shared_ptr<SyncReceivers> receivers = std::make_shared<SyncReceivers>();
  /// Set before the user is made.
  std::function<void(WQXAuthTokenExpiredReason, nolm::base::Outcome<WQXError, WQXAuthToken>)> give =
      [](auto, auto reply) {
        reply.Succeed({"access", "refresh"});
      };
};

/// An outcome that is noted as "NAME" or "NAME CODE TEXT".
inline Done Note(Journal& journal, const std::string& name) {
  return {[&journal, name] { journal.Add(name); },
          [&journal, name](const WQXError& error) {
            journal.Add(nolm::base::Concat(name, " ", error.code, " ", error.developerMessage));
          },
          {0, -1, "dropped"}};
}

}  // namespace tessmar::wqx
