/*
 * Keeps the monitoring module told of who uses the SDK, in which room, and what happens there.
 * Calls from the SDK become tasks that `Post` hands to the hub's loop, and the module's state is
 * changed only in those tasks. `signIn` names the user, `startMonitoring` adds the room and
 * device, and `stopMonitoring` or `finish` ends it. Answers of the config service pass their log
 * settings and tokens on in the same way. In the other direction, each heartbeat asks
 * `OnHeartbeatProcess` for a sample, drawn from the models of player, pusher and RTC.
 */
#include "api/MonitorHub/TEQOMonitorHubManager.h"

#include <future>

#include "api/Utilities/TEQOEnvironments.h"
#include "api/Utilities/TEQOLog.h"
#include "nolm/base/text.h"
#include "platform/system.h"
#include "roomsdk/monitorhub/monitor_hub.h"

using tessmar::monitorhub::MonitorhubModule, tessmar::monitorhub::MonitorhubReportConfig;
using tessmar::monitorhub::MonitorhubStsTokenModel;

namespace {

// The values are matched by position, so their order has to follow the fields of
// `MonitorhubStsTokenModel`.
MonitorhubStsTokenModel TokenModel(const tessmar::cloudconfig::StsToken& token) {
  return {token.accessKeyId, token.accessKeySecret, token.securityToken, token.expireTime};
}

// A missing key gives an empty text, so a heartbeat keeps its fields even before there are
// statistics.
std::string ValueOf(const TEQOMonitorHubManager::Info& info, const char* key) {
  const auto found = info.find(key);
  return found == info.end() ? std::string() : found->second;
}

}  // namespace

std::shared_ptr<TEQOMonitorHubManager> TEQOMonitorHubManager::sharedInstance() {
  // Never destroyed, so late callers during exit still have it. It has to be made as a shared
  // object, since `startMonitoring` takes a weak pointer to it.
  static const auto& manager = *new auto(
      std::make_shared<TEQOMonitorHubManager>(tessmar::monitorhub::MonitorhubModule::GetMonitorhubModule()));
  return manager;
}

TEQOMonitorHubManager::TEQOMonitorHubManager(std::shared_ptr<tessmar::monitorhub::MonitorhubModule> module)
    : module_(std::move(module)) {}

void TEQOMonitorHubManager::Post(std::function<void(MonitorhubModule&)> task) const {
  // The task holds the module itself, so it can run after the manager is gone. Without a loop the
  // task is dropped silently.
  if (const auto loop = ::monitorhub::MonitorHubManager::Loop())
    loop->Post([module = module_, task = std::move(task)] { task(*module); });
}

void TEQOMonitorHubManager::signIn(const std::string& userID) {
  configModel_ = TEQOMonitorHubConfigModel();
  Post([userID](MonitorhubModule& module) {
    module.UninitMonitorhubModule();  // of somebody who has signed out without leaving his room
    const auto info = module.GetAppInfo();
    info->SetUid(userID);
    // Records between sign-in and the next room must not carry the room or business of the last
    // one.
    info->SetRoomId("");
    info->SetBizId("");
    info->SetBizType("");
  });
}

void TEQOMonitorHubManager::startMonitoring(const TEQOMonitorHubConfigModel& identity) {
  configModel_ = identity;
  Post([weak = weak_from_this(), identity](MonitorhubModule& module) {
    TEQOLogInfo("TEQOMonitorHubManager::startMonitoring");
    module.InitMonitorhubModule();
    // The task holds the manager only weakly, so this may be null if the manager went before the
    // task ran.
    module.SetHeartbeatCallback(weak.lock());
    const platform::SystemInfo system = platform::CurrentSystemInfo();
    const auto info = module.GetAppInfo();
    info->SetOsName("ios");  // the log service knows this SDK by no other name
    info->SetOsVersion(system.os_version);
    // Records travel over plain HTTP, and the key of the user's files is made of this id.
    info->SetDeviceId(nolm::base::Digest(identity.deviceID));
    info->SetDeviceType("ios");
    info->SetDeviceName(system.machine);
    info->SetAppName(system.app_name);
    info->SetAppVersion(system.app_version);
    info->SetAppId(identity.appID);
    info->SetPaasSdkVersion(TEQOEnvironments::shareInstance().appVersion());
    info->SetRoomId(identity.roomID);
    info->SetUid(identity.userID);
    info->SetBizId(identity.bizID);
    // Only a missing type becomes `basic_sdk`; one that is set but empty stays empty.
    info->SetBizType(identity.bizType.value_or("basic_sdk"));
  });
}

void TEQOMonitorHubManager::stopMonitoring() {
  configModel_ = TEQOMonitorHubConfigModel();
  Post([](MonitorhubModule& module) {
    TEQOLogInfo("TEQOMonitorHubManager::stopMonitoring");
    module.UninitMonitorhubModule();
  });
}

void TEQOMonitorHubManager::finish() {
  constexpr std::chrono::seconds kLimit(1);
  stopMonitoring();
  // Shared, because the wait below may give up before the task has run, and the task still needs
  // the promise then.
  const auto drained = std::make_shared<std::promise<void>>();
  Post([drained, kLimit](MonitorhubModule&) {
    ::monitorhub::MonitorHubManager::Drain(kLimit);
    drained->set_value();
  });
  const auto loop = ::monitorhub::MonitorHubManager::Loop();
  // On the loop's own thread the wait would hold up the very task it waits for, and without a loop
  // nothing would ever fulfil it. The limit covers earlier tasks too: if they take 0.4 seconds and
  // draining takes a full one, the caller goes on after 1 second, not 1.4.
  if (loop && !loop->OnThisThread()) drained->get_future().wait_for(kLimit);
}

void TEQOMonitorHubManager::reportEvent(std::int32_t event, Info info) {
  Post([event, info = std::move(info)](MonitorhubModule& module) {
    TEQOLogInfo("TEQOMonitorHubManager::reportEvent(%d)", event);
    // Every record has such a field of its own, which takes the event's place.
    if (info.contains("net_type")) module.GetAppInfo()->SetNetType(ValueOf(info, "net_type"));
    // The code and message are passed on their own and remain in `info` as well.
    module.ReportNormalEvent(tessmar::monitorhub::MonitorhubEvent(event), info,
                             nolm::base::ToInt<std::int64_t>(ValueOf(info, "error_code")),
                             ValueOf(info, "error_msg"));
  });
}

void TEQOMonitorHubManager::OnGetQloxConfig(const tessmar::cloudconfig::GetQloxConfigRsp& config) {
  MonitorhubReportConfig report;
  // Webtracking becomes 1, and whatever other mode the service names becomes 2.
  report.reportMode = config.reportMode == tessmar::cloudconfig::QloxReportMode::Webtracking ? 1 : 2;
  report.qloxConfig = {config.qloxConfig.endpoint, config.qloxConfig.project, config.qloxConfig.logStore,
                       TokenModel(config.stsToken)};
  report.heartbeatIntervalS = config.heartbeatInterval;
  Post([report = std::move(report)](MonitorhubModule& module) { module.SetConfig(report); });
}

void TEQOMonitorHubManager::OnUpdateQloxStsToken(const tessmar::cloudconfig::StsToken& token) {
  // Converted before posting, so the task does not depend on the caller's token.
  Post([token = TokenModel(token)](MonitorhubModule& module) { module.UpdateStsToken(token); });
}

TEQOMonitorHubManager::Info TEQOMonitorHubManager::OnHeartbeatProcess() {
  const auto text = [](auto number) { return std::to_string(number); };
  TEQOMonitorHubVideoPlayerModel& player = *videoPlayerModel_;
  // The first that is active gives the whole sample: a player at status 1 hides a pusher and RTC
  // that are active too.
  if (player.status() == 1) {
    Info sample{{"status", "live_play"},
                {"content_id", player.contentID().value_or("null")},
                {"live_url", player.url()},
                {"proto_type", player.protocol()},
                {"remote_video_width", text(player.videoWidth())},
                {"remote_video_height", text(player.videoHeight())},
                {"remote_video_render_frames", text(player.renderedVideoFrameCount())}};
    // Left out when unknown, unlike `content_id`, which is then sent as the text `null`.
    if (const auto type = player.playType()) sample["play_type"] = *type;
    return sample;
  }
  const auto pusher = livePusherModel();
  // There may be no pusher model yet, as one is set only when a stream has started.
  if (pusher && pusher->status() == 1) return {{"status", "live_push"}};
  const TEQOMonitorHubRTCModel& rtc = *rtcModel_;
  if (rtc.status() != 1) return {{"status", "not_start"}};
  // Taken once, so that the camera's three figures come from the same statistics, and the screen's
  // likewise.
  const Info camera = rtc.cameraVideoStreamStatistics(), screen = rtc.screenVideoStreamStatistics();
  return {{"status", rtc.isHost() ? "rtc_host" : "rtc_participant"},
          {"content_id", rtc.contentID().value_or("null")},
          {"camera_width", text(rtc.cameraImageWidth())},
          {"camera_height", text(rtc.cameraImageHeight())},
          {"camera_sent_bitrate", ValueOf(camera, "sent_bitrate")},
          {"camera_sent_fps", ValueOf(camera, "sent_fps")},
          {"camera_encode_fps", ValueOf(camera, "encode_fps")},
          {"screen_sent_bitrate", ValueOf(screen, "sent_bitrate")},
          {"screen_sent_fps", ValueOf(screen, "sent_fps")},
          {"screen_encode_fps", ValueOf(screen, "encode_fps")},
          {"audio_sent_bitrate", ValueOf(rtc.audioStreamStatistics(), "actual_send_bitrate")}};
}
