// Telemetry as a whole, from the module to a log service on loopback.
#include <gtest/gtest.h>
#include <rapidjson/document.h>

#include <atomic>
#include <optional>
#include <thread>

#include "roomsdk/monitorhub/monitor_hub.h"
#include "roomsdk/monitorhub/monitorhub_module.h"
#include "roomsdk/monitorhub/transport_qlox_putwebtracking.h"
#include "tests/roomsdk/monitorhub/http_server.h"
#include "tests/support/no_new_files.h"

using namespace tessmar::monitorhub;
using namespace std::chrono_literals;
using monitorhub::MonitorHubManager;

namespace {

constexpr MonitorhubEvent kLogin{437};

MonitorhubReportConfig Config(const HttpServer& server, const std::string& id = "idA") {
  return {2, {"http://" + server.address() + "/", "p", "ls", {id, "sk", "tk", 0}}, 5};
}

struct Sampler : MonitorhubHeartbeatCallback {
  explicit Sampler(std::function<Fields()> function) : sample(std::move(function)) {}
  Fields OnHeartbeatProcess() override { return sample(); }
  std::function<Fields()> sample;
};

TEST(Telemetry, NewCredentialsReachTheTransportAfterARestart) {
  for (const int report_mode : {1, 2}) {
    HttpServer server;
    {
      MonitorhubModule module;
      module.SetConfig(Config(server));
      module.InitMonitorhubModule();
      module.UninitMonitorhubModule();
      module.InitMonitorhubModule();
      module.SetConfig({report_mode, {}, 5});  // says less than the transport knows, or something else
      module.UpdateStsToken({"idB", "sk", "tk", 0});
      module.ReportNormalEvent(kLogin, {}, 0, "");
    }
    const auto requests = server.Wait(1);
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_TRUE(requests[0].headers.at("authorization").starts_with("LOG idB:"));
  }
}

TEST(Telemetry, WebTrackingWantsNoSchemeOrSlashEither) {
  HttpServer server;
  {
    MonitorhubModule module;
    module.InitMonitorhubModule();
    module.SetConfig({1, {"https://" + server.address() + "/", "p", "ls", {}}, 5});
    module.ReportNormalEvent(kLogin, {}, 0, "");
  }
  EXPECT_EQ(server.Wait(1).size(), 1u);
}

TEST(Telemetry, WhatIsRefusedWaitsForNewCredentials) {
  HttpServer server([](const HttpServer::Request& request) {
    return request.headers.at("authorization").starts_with("LOG idB:")
               ? HttpServer::kOk
               : "HTTP/1.1 401 No\r\nContent-Length: 0\r\nX-Log-RequestId: 1\r\n\r\n";
  });
  MonitorhubModule module;
  module.InitMonitorhubModule();
  module.SetConfig(Config(server));
  module.ReportNormalEvent(kLogin, {}, 0, "");
  MonitorHubManager::Drain(1min);
  module.UpdateStsToken({"idA", "sk", "tk", 0});  // nothing new
  module.UpdateStsToken({"idB", "sk", "tk", 0});
  const auto requests = server.Wait(2);
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(LogGroupReader::Count(requests[1].body), 1u);
  EXPECT_TRUE(requests[1].headers.at("authorization").starts_with("LOG idB:"));
}

TEST(Telemetry, LaterConfigurationsCountFromTheNextStart) {
  HttpServer server;
  {
    MonitorhubModule module;
    module.SetConfig(Config(server));
    module.InitMonitorhubModule();
    module.SetConfig(Config(server, "idB"));
    module.ReportNormalEvent(kLogin, {}, 0, "");
  }
  EXPECT_TRUE(server.Wait(1).at(0).headers.at("authorization").starts_with("LOG idA:"));
}

TEST(Telemetry, RecordsWaitForACompleteConfiguration) {
  HttpServer server;
  std::int64_t synced = 1800000000000;
  {
    MonitorhubModule module;
    module.SetSyncUnixtimeNow(synced);
    module.ReportNormalEvent(kLogin, {{"n", "too early"}}, 0, "");
    module.InitMonitorhubModule();
    monitorhub::ElapsedClock::slept = 1h;
    synced += 3600000;
    module.GetAppInfo()->SetAppId("app");
    for (int i = 0; i <= 2000; ++i)
      module.ReportNormalEvent(kLogin, {{"n", std::to_string(i)}, {"appid", "x"}, {"", "no key"}}, -1, "oh");
    module.ReportNormalEvent(MonitorhubEvent(128), {}, 0, "");  // there is none
    module.SetConfig({2, {}, 5});
    module.SetConfig({2, {"http://", "p", "ls", {"ak", "sk", "", 0}}, 5});
    module.SetConfig({2, {server.address(), "p\r\nX: 1", "ls", {"ak", "sk", "", 0}}, 5});
    module.SetConfig(Config(server));
  }
  monitorhub::ElapsedClock::slept = 0s;
  std::vector<Log> logs;
  for (const auto& request : server.Wait(1))
    for (Log& log : LogGroupReader::Logs(request.body)) logs.push_back(std::move(log));
  ASSERT_EQ(logs.size(), 2000u);
  for (int i = 0; i < 2000; ++i) EXPECT_EQ(logs[i].fields["n"], std::to_string(i + 1));

  Fields fields = logs[0].fields;
  const std::int64_t its = std::stoll(fields["_its"]);
  EXPECT_GE(its, synced);
  EXPECT_LT(its, synced + 60000);
  fields.erase("_its");
  EXPECT_EQ(fields, (Fields{{"n", "1"},
                            {"_metric_name", "paassdk.room.act"},
                            {"_event_name", "login"},
                            {"_error_code", "-1"},
                            {"_error_msg", "oh"},
                            {"_trace_id", ""},
                            {"_trace_type", ""},
                            {"_procedure_name", ""},
                            {"appid", "app"},
                            {"app_name", ""},
                            {"app_ver", ""},
                            {"uid", ""},
                            {"device_id", ""},
                            {"device_type", ""},
                            {"device_name", ""},
                            {"os_name", ""},
                            {"os_ver", ""},
                            {"paassdk_ver", ""},
                            {"room_id", ""},
                            {"biz_id", ""},
                            {"biz_type", ""},
                            {"net_type", ""}}));
}

TEST(Telemetry, TracesBelongToTheirProcedure) {
  HttpServer server;
  {
    MonitorhubModule module;
    module.InitMonitorhubModule();
    module.SetConfig(Config(server));
    const auto trace = [&](int procedure, int event) {
      module.ReportTraceEvent(MonitorhubTraceType(3), "id", MonitorhubProcedure(procedure),
                              MonitorhubEvent(event), {}, 0, "");
    };
    trace(100, 437);  // another metric's event
    trace(7, 94);     // no such procedure
    trace(100, 94);
    trace(100, 0);
  }
  const auto logs = LogGroupReader::Logs(server.Wait(1).at(0).body);
  ASSERT_EQ(logs.size(), 2u);
  EXPECT_EQ(logs[0].fields.at("_event_name"), "start_class");
  EXPECT_EQ(logs[1].fields.at("_event_name"), "");
  EXPECT_EQ(logs[1].fields.at("_procedure_name"), "test_proc");
  EXPECT_EQ(logs[1].fields.at("_trace_type"), "3");
}

TEST(Telemetry, HeartbeatJoinsSamples) {
  HttpServer server;
  std::atomic<int> samples = 0;
  {
    MonitorhubModule module(5ms);
    module.GetAppInfo()->SetBizType("standard_live");
    module.SetConfig(Config(server));
    module.SetHeartbeatCallback(std::make_shared<Sampler>([&]() -> Fields {
      ++samples;
      return {{"status", "live_play"}, {"remote_video_render_frames", "30"}, {"app_cpu", "7"}};
    }));
    module.InitMonitorhubModule();
    while (samples < 11) std::this_thread::sleep_for(1ms);
    module.UninitMonitorhubModule();
    const int after = samples;
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(samples, after);
  }
  const auto logs = LogGroupReader::Logs(server.Wait(1).at(0).body);
  ASSERT_GE(logs.size(), 2u);
  for (const Log& log : logs) {
    EXPECT_EQ(log.fields.at("_metric_name"), "live.audience.heart");
    EXPECT_EQ(log.fields.at("remote_video_render_frames"), "[30,30,30,30,30]");
    EXPECT_EQ(log.fields.at("remote_video_render_frames_avg"), "30");
    EXPECT_EQ(log.fields.at("app_cpu"), "[7,7,7,7,7]");
    EXPECT_EQ(log.fields.at("duration"), "5000");
    EXPECT_FALSE(log.fields.contains("system_cpu"));
    EXPECT_FALSE(log.fields.contains("_event_name"));
  }
}

// Which metric, and the series of measurements, depend on what the samples say.
TEST(Heartbeat, FollowsTheStatus) {
  Heartbeat heartbeat;
  heartbeat.Restart(2);
  EXPECT_FALSE(heartbeat.Add({{"status", "rtc_host"}, {"camera_sent_fps", "9"}}, "standard_class"));
  auto record =
      heartbeat.Add({{"status", "rtc_host"}, {"camera_sent_fps", "x"}, {"app_cpu", "1"}}, "standard_class");
  ASSERT_TRUE(record);
  EXPECT_EQ(heartbeat.metric(), "class.teacher.heart");
  EXPECT_EQ(
      *record,
      (Heartbeat::Fields{
          {"status", "rtc_host"}, {"camera_sent_fps", "[9,x]"}, {"app_cpu", "[0,1]"}, {"duration", "2000"}}));

  EXPECT_FALSE(heartbeat.Add({{"app_cpu", "5"}}, "standard_class"));
  EXPECT_FALSE(heartbeat.Add({{"app_cpu", "6"}}, "standard_class"));  // due, but without a status
  record = heartbeat.Add({{"status", "not_start"}, {"app_cpu", "7"}, {"remote_video_render_frames", "1"}},
                         "standard_class");
  ASSERT_TRUE(record);
  EXPECT_EQ(heartbeat.metric(), "class.teacher.heart");
  EXPECT_EQ(record->at("app_cpu"), "[5,6,7]");
  EXPECT_EQ(record->at("remote_video_render_frames"), "[]");
  EXPECT_EQ(record->at("remote_video_render_frames_avg"), "");

  heartbeat.Add({{"status", "live_play"}, {"remote_video_render_frames", "12abc"}}, "basic_sdk");
  record = heartbeat.Add({{"status", "live_play"}, {"remote_video_render_frames", "abc"}}, "basic_sdk");
  EXPECT_EQ(heartbeat.metric(), "basic.sdk.heart");
  EXPECT_EQ(record->at("remote_video_render_frames_avg"), "6");
}

TEST(Telemetry, HeartbeatsReportWhileOthersRestartIt) {
  for (int round = 0; round < 20; ++round) {
    std::atomic<int> samples = 0;
    MonitorhubModule module(1ms);
    module.SetHeartbeatCallback(std::make_shared<Sampler>([&]() -> Fields {
      module.ReportNormalEvent(kLogin, {}, 0, "");
      ++samples;
      return {{"status", "not_start"}};
    }));
    module.InitMonitorhubModule();
    std::thread restarts([&] {
      for (int i = 0; i < 20; ++i) module.InitMonitorhubModule();
    });
    while (samples == 0) std::this_thread::yield();
    restarts.join();
  }
}

TEST(MonitorHubManager, HeartbeatsLookHubsUpWhileItStops) {
  for (int round = 0; round < 50; ++round) {
    MonitorHubManager::Init(1ms);
    const auto hub = std::make_shared<monitorhub::MonitorHub>();
    std::atomic<bool> runs = false;
    hub->SetHeartbeatProcessCallback([&] {
      runs = true;
      for (int i = 0; i < 100; ++i) {
        const auto found = MonitorHubManager::GetMonitorHub("hub");
        EXPECT_TRUE(found == hub || !found);
      }
    });
    EXPECT_TRUE(hub->InitMonitorHub("hub"));
    EXPECT_FALSE(std::make_shared<monitorhub::MonitorHub>()->InitMonitorHub("hub"));
    while (!runs) std::this_thread::yield();
    MonitorHubManager::Uninit();
    hub->ReportDataToRemote("m", {});  // its manager has gone
  }
}

// ---- web tracking

struct WebTracking {
  explicit WebTracking(const HttpServer& server, std::size_t max_waiting = 64 << 20)
      : transport([] { return 3600000; }, 20ms, max_waiting) {
    param.type = monitorhub::TransportParam::kWebTracking;
    param.endpoint = server.address();
    param.project = "p";
    param.logStore = "ls";
    param.retryIntervalMs = 20;
    param.drainTimeoutMs = 20000;
  }
  void Send(const Fields& fields) { transport.SendReportData(monitorhub::ElapsedClock::now(), "m", fields); }

  monitorhub::TransportParam param;
  monitorhub::TransportQLOXPutWebtracking transport;
};

std::size_t Count(const HttpServer::Request& request) {
  rapidjson::Document body;
  body.Parse(request.body.data(), request.body.size());
  return body.HasParseError() ? 0 : body["__logs__"].Size();
}

TEST(WebTracking, SendsBatches) {
  constexpr const char* kText = "a \"quoted\" \\ \n text \xc3\xa4";
  HttpServer server;
  {
    WebTracking tracking(server);
    for (int i = 0; i < 3; ++i) tracking.Send({{"k", std::string(60000, 'x')}});
    tracking.transport.SetParam(tracking.param);
    server.Wait(2);
    tracking.transport.SendReportData(monitorhub::ElapsedClock::now() - 1500ms, "m", {{"q", kText}});
  }  // delivered at the end
  const auto requests = server.Wait(3);
  ASSERT_EQ(requests.size(), 3u);
  EXPECT_EQ(Count(requests[0]), 2u);
  EXPECT_EQ(Count(requests[1]), 1u);
  rapidjson::Document body;
  body.Parse(requests[2].body.data(), requests[2].body.size());
  ASSERT_FALSE(body.HasParseError());
  const auto& log = body["__logs__"][0];
  EXPECT_STREQ(log["q"].GetString(), kText);
  EXPECT_STREQ(log["_metric_name"].GetString(), "m");
  // The record's time, on the clock that the transport was given
  EXPECT_LE(std::stoi(log["_its"].GetString()), 3600000 - 1500);
  EXPECT_GT(std::stoi(log["_its"].GetString()), 0);
  const std::string host = "p." + server.address();
  EXPECT_EQ(requests[2].line, "POST http://" + host + "/logstores/ls/track HTTP/1.1");
  EXPECT_EQ(requests[2].headers.at("host"), host);
}

TEST(WebTracking, BeginsOnceThereAreFileDescriptors) {
  HttpServer server;
  std::optional<WebTracking> tracking;
  {
    const NoNewFiles none;
    tracking.emplace(server);
    std::this_thread::sleep_for(100ms);
  }
  tracking->Send({});
  tracking->transport.SetParam(tracking->param);
  EXPECT_EQ(server.Wait(1).size(), 1u);
}

TEST(WebTracking, AfterAFailureTheOldestGoesAlone) {
  const std::string answers[] = {"", "HTTP/1.1 500\r\n\r\n", "HTTP/1.1 500 No\r\n\r\n",
                                 "HTTP/1.1 200 OK\r\n" + std::string(100000, 'x'), HttpServer::kOk};
  std::atomic<int> next = 0;
  HttpServer server([&](const auto&) { return answers[std::min(next++, 4)]; });
  WebTracking tracking(server);
  for (int i = 0; i < 3; ++i) tracking.Send({{"n", std::to_string(i)}});
  tracking.transport.SetParam(tracking.param);
  const auto requests = server.Wait(6);
  ASSERT_EQ(requests.size(), 6u);
  const std::size_t expected[] = {3, 1, 1,
                                  2, 1, 1};  // closed, unreadable, delivered, endless, delivered, delivered
  for (int i = 0; i < 6; ++i) EXPECT_EQ(Count(requests[i]), expected[i]) << i;
}

TEST(WebTracking, WaitsLongerEachTime) {
  std::vector<std::chrono::steady_clock::time_point> at;
  HttpServer server([&](const auto&) {
    at.push_back(std::chrono::steady_clock::now());
    return at.size() < 5 ? "" : HttpServer::kOk;
  });
  WebTracking tracking(server);
  tracking.Send({});
  const auto start = std::chrono::steady_clock::now();
  tracking.transport.SetParam(tracking.param);
  ASSERT_EQ(server.Wait(5).size(), 5u);
  EXPECT_GE(at[4] - start, 280ms);  // 40, 80 and 160; the call above may end the first pause
}

TEST(WebTracking, NeitherADrainNorTheEndWaitsForTheNextAttempt) {
  for (const bool drain : {true, false}) {
    std::atomic<int> next = 0;
    HttpServer server([&](const auto&) { return next++ == 0 ? "" : HttpServer::kOk; });
    {
      WebTracking tracking(server);
      tracking.param.retryIntervalMs = 3600000;
      tracking.transport.SetParam(tracking.param);
      std::this_thread::sleep_for(50ms);  // it has taken them by now, which ends a wait
      tracking.Send({});
      server.Wait(1);
      std::this_thread::sleep_for(50ms);  // it waits by now
      if (drain) {
        tracking.transport.Drain(1min);
        EXPECT_EQ(server.Wait(0).size(), 2u);
      }
    }
    EXPECT_EQ(server.Wait(0).size(), 2u);
  }
}

TEST(WebTracking, KeepsOnlySoMuchWhileNothingCanLeave) {
  HttpServer server;
  {
    WebTracking tracking(server, 1000);
    for (int i = 0; i < 20; ++i) tracking.Send({{"k", std::string(150, 'x')}});
    tracking.transport.SetParam(tracking.param);
    server.Wait(1);
    while (server.Wait(0).size() < 2) tracking.Send({});  // there is room again
  }
  EXPECT_EQ(Count(server.Wait(0)[0]), 6u);
}

TEST(Variable, ConvertsAndCopies) {
  using monitorhub::Variable;
  EXPECT_EQ(Variable("12abc").To<int>(), 12);
  EXPECT_EQ(Variable("abc").To<double>(), 0);
  EXPECT_EQ(Variable(-2.9).To<int>(), -2);
  EXPECT_EQ(Variable(1e300).To<int>(), 2147483647);
  EXPECT_EQ(Variable(1.5f).ToString(), "1.500000");
  EXPECT_EQ(Variable().ToString(), "");

  Variable list(5);
  list.Resize(3);
  list = 7;
  Variable copy = list;
  copy[0] = 8;
  copy[1] = "x";
  EXPECT_EQ(list.GetSize(), 3u);
  EXPECT_EQ(list.To<int>(), 7);
  EXPECT_EQ(list[1].ToString(), "");
  EXPECT_EQ(copy.To<int>(), 8);
}

}  // namespace
