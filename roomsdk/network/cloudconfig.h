// Cloud configuration and the log service's destination and credentials.
#pragma once
#include <chrono>

#include "roomsdk/network/module.h"

namespace tessmar::cloudconfig {
using namespace network_module_helper;

// clang-format off
struct PcSystemInfo {
  int physicalCores = 0, logicalCores = 0, cpuFrequency = 0;
  bool isDiscreteGraphics = false;
  std::string graphicsName;
  int width = 0, height = 0;
  std::string processorName;
};
struct MobileSystemInfo {
  std::string processorName;
  int deviceType = 0, deviceVersion = 0, iOSVersion = 0;
  std::string deviceName;
  int cores = 0, cpuFrequency = 0;
};
struct CloudConfigBaseInfo { PcSystemInfo pcSystemInfo; MobileSystemInfo mobileSystemInfo; };
struct GetCloudConfigReq { StringList keyList; CloudConfigBaseInfo baseInfo; };
struct GetCloudConfigRsp { StringMap keyConfigMap; };
struct GetAppConfigReq {};
struct GetAppConfigRsp { std::string configMap; };
struct GetQloxConfigReq {};
struct QloxConfig { std::string endpoint, project, logStore; };
struct StsToken { std::string accessKeyId, accessKeySecret, securityToken; int expireTime = 0; };
struct GetQloxConfigRsp {
  QloxConfig qloxConfig;
  StsToken stsToken;
  int heartbeatInterval = 0;
  std::string reportMode;
};
struct QloxReportMode {
  static constexpr auto Webtracking = "qlox_webtracking";
  static constexpr auto Sdk = "qlox_sdk";
};
// clang-format on

/// Takes the log service's configuration: whole until it names endpoint, project and log store, then only its
/// renewed credentials. Both run on the main queue, and return soon.
class CloudconfigNotifyCb {
 public:
  virtual ~CloudconfigNotifyCb() = default;
  virtual void OnGetQloxConfig(const GetQloxConfigRsp& config) = 0;
  virtual void OnUpdateQloxStsToken(const StsToken& token) = 0;
};

using GetCloudConfigCb = Callback<GetCloudConfigRsp>;
using GetAppConfigCb = Callback<GetAppConfigRsp>;
using GetQloxConfigCb = Callback<GetQloxConfigRsp>;

class CloudconfigRpcInterface : public RpcInterface {
 public:
  static constexpr auto module_name = "cloudconfig";
  using RpcInterface::RpcInterface;

  Call<GetCloudConfigReq, GetCloudConfigRsp> GetCloudConfig{this, "CloudConfig/getCloudConfig"};
  Call<GetAppConfigReq, GetAppConfigRsp> GetAppConfig{this, "CloudConfig/getAppConfig"};
  Call<GetQloxConfigReq, GetQloxConfigRsp> GetQloxConfig{this, "CloudConfig/getQloxConfig"};
};

class CredentialRefresh;

/// Keeps the log service's credentials fresh from the user's first authentication on, also for a device that
/// sleeps in between: each authentication renews those that have become too old.
class CloudconfigExtInterface : public ExtInterface {
 public:
  struct Times {
    std::chrono::milliseconds first = std::chrono::seconds(1);      // after an authentication
    std::chrono::milliseconds interval = std::chrono::minutes(30);  // also after a request that failed
    /// After a request without an answer, when the user is authenticated again. It may still be on its way.
    std::chrono::milliseconds unanswered = std::chrono::minutes(1);
  };
  explicit CloudconfigExtInterface(const WQXUserId& user) : CloudconfigExtInterface(user, Times()) {}
  CloudconfigExtInterface(const WQXUserId& user, Times times);
  ~CloudconfigExtInterface() override;

  /// A new callback gets the whole configuration first. From any thread, also before the user signs in; an
  /// empty one ends the calls.
  void SetCloudconfigNotifyCb(std::shared_ptr<CloudconfigNotifyCb> callback);

  // The engine's hooks
  void Initialize() override;
  void Uninitialize() override;

 private:
  const std::shared_ptr<CredentialRefresh> refresh_;
};

using CloudconfigModule = Module<CloudconfigRpcInterface, CloudconfigExtInterface>;

}  // namespace tessmar::cloudconfig
