// The bridge from the public API to telemetry.
#include <gtest/gtest.h>

#include <chrono>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "api/Utilities/delegate_slot.h"
#include "nolm/base/text.h"
#include "roomsdk/monitorhub/monitor_hub.h"
#include "tests/roomsdk/monitorhub/http_server.h"

using tessmar::monitorhub::MonitorhubModule;
using Info = TEQOMonitorHubManager::Info;

namespace {

// Nothing can be uploaded before OnGetQloxConfig names the server, yet three events are reported
// ahead of it. The test therefore also shows that early records are kept, with the identity that
// held when they were reported.
TEST(MonitorHubManager, ReportsReachTheLogService) {
  HttpServer server;
  auto module = std::make_shared<MonitorhubModule>();
  auto manager = std::make_shared<TEQOMonitorHubManager>(module);
  TEQOMonitorHubConfigModel identity;
  identity.roomID = "room";
  identity.deviceID = "device";
  identity.bizID = "lesson";
  manager->startMonitoring(identity);
  // The record repeats the error under names of its own: "-3x" becomes "_error_code" "-3", the
  // number at its start, while "error_msg" stays as given beside "_error_msg". Event 438 brings no
  // code and gets "0".
  manager->reportEvent(437, {{"error_code", "-3x"}, {"error_msg", "oh"}});
  manager->reportEvent(438);
  // Signing in empties the room and business fields that startMonitoring set. The 801 reported
  // after it has them as empty strings, so the order of these calls decides what is expected of
  // logs[2].
  manager->signIn("next");
  manager->reportEvent(801, {{"net_type", "3"}});
  // An unknown report mode is the log producer.
  manager->OnGetQloxConfig({{server.address(), "p", "ls"}, {"ak", "sk", "", 0}, 1, "new"});
  // What the calls have queued on the loop must have run before the last references go, or the
  // upload at the end could miss records or the configuration.
  halvern::WaitFor(*monitorhub::MonitorHubManager::Loop());
  module->SetHeartbeatCallback(nullptr);  // it holds the manager
  manager = nullptr;
  module = nullptr;  // uploads what is left
  const auto logs = LogGroupReader::Logs(server.Wait(1).at(0).body);
  // A lower bound, as more records may follow; the first three are checked by position.
  ASSERT_GE(logs.size(), 3u);
  EXPECT_EQ(logs[0].fields.at("_event_name"), "login");
  EXPECT_EQ(logs[0].fields.at("_error_code"), "-3");
  EXPECT_EQ(logs[0].fields.at("_error_msg"), "oh");
  EXPECT_EQ(logs[0].fields.at("error_msg"), "oh");
  EXPECT_EQ(logs[0].fields.at("room_id"), "room");
  EXPECT_EQ(logs[0].fields.at("biz_id"), "lesson");
  EXPECT_EQ(logs[0].fields.at("biz_type"), "basic_sdk");
  // The device leaves the process as a digest, not as the plain ID.
  EXPECT_EQ(logs[0].fields.at("device_id"), nolm::base::Digest("device"));
  EXPECT_EQ(logs[1].fields.at("_error_code"), "0");
  EXPECT_EQ(logs[2].fields.at("net_type"), "3");
  for (const auto field : {"room_id", "biz_id", "biz_type"}) EXPECT_EQ(logs[2].fields.at(field), "") << field;
}

TEST(MonitorHubManager, TheEndBringsTheLastRecordsAndWaitsForNobodyWhoIsAway) {
  HttpServer server;
  // The first address answers, and at the second nobody is expected to listen. finish() has to
  // return within 900 ms in both cases.
  for (const std::string& address : {server.address(), std::string("127.0.0.1:1")}) {
    const auto module = std::make_shared<MonitorhubModule>();
    const auto manager = std::make_shared<TEQOMonitorHubManager>(module);
    manager->startMonitoring({});
    manager->OnGetQloxConfig({{address, "p", "ls"}, {"ak", "sk", "", 0}, 1, "new"});
    manager->reportEvent(437);
    const auto start = std::chrono::steady_clock::now();
    manager->finish();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(900)) << address;
    // In the first pass the upload has to be there by the time finish() returns. In the second the
    // request from the first pass is enough, so that pass is about the time limit.
    EXPECT_FALSE(server.Wait(0).empty());
    module->SetHeartbeatCallback(nullptr);  // it holds the manager
  }
}

TEST(MonitorHubManager, SamplesWhatTheUserDoes) {
  const auto manager = std::make_shared<TEQOMonitorHubManager>(std::make_shared<MonitorhubModule>());
  EXPECT_EQ(manager->OnHeartbeatProcess(), (Info{{"status", "not_start"}}));

  const auto rtc = manager->rtcModel();
  // A status of 1 makes a model count. Unset values show in three ways: the content ID as "null",
  // sizes as "0", and missing statistics as empty strings.
  rtc->status = 1;
  rtc->cameraImageWidth = 640;
  rtc->cameraVideoStreamStatistics = Info{{"sent_fps", "15"}};
  EXPECT_EQ(manager->OnHeartbeatProcess(), (Info{{"status", "rtc_participant"},
                                                 {"content_id", "null"},
                                                 {"camera_width", "640"},
                                                 {"camera_height", "0"},
                                                 {"camera_sent_bitrate", ""},
                                                 {"camera_sent_fps", "15"},
                                                 {"camera_encode_fps", ""},
                                                 {"screen_sent_bitrate", ""},
                                                 {"screen_sent_fps", ""},
                                                 {"screen_encode_fps", ""},
                                                 {"audio_sent_bitrate", ""}}));

  manager->setLivePusherModel(std::make_shared<TEQOMonitorHubLivePusherModel>());
  // The RTC model still has status 1, so pushing takes precedence over it, and playing, set below,
  // over both.
  manager->livePusherModel()->status = 1;
  EXPECT_EQ(manager->OnHeartbeatProcess(), (Info{{"status", "live_push"}}));

  const auto player = manager->videoPlayerModel();
  player->status = 1;
  player->contentID = "c";
  for (int i = 0; i < 30; ++i) player->addRenderedVideoFrame();
  Info sample = manager->OnHeartbeatProcess();
  EXPECT_EQ(sample, (Info{{"status", "live_play"},
                          {"content_id", "c"},
                          {"play_type", "live"},
                          {"live_url", ""},
                          {"proto_type", ""},
                          {"remote_video_width", "0"},
                          {"remote_video_height", "0"},
                          {"remote_video_render_frames", "30"}}));
  // Taking a sample resets the frame counter: the 30 frames went into the sample before, and none
  // has been rendered since.
  EXPECT_EQ(manager->OnHeartbeatProcess()["remote_video_render_frames"], "0");
}

}  // namespace
