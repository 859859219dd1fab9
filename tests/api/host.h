// A host application against the room service on loopback, for the tests of the public API.
#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "api/Halvern.h"
#include "platform/json.h"
#include "tests/service/room_service.h"
#include "tests/support/journal.h"
#include "tests/support/temp_folder.h"

inline std::string Named(const std::map<std::int64_t, const char*>& names, std::int64_t code) {
  const auto found = names.find(code);
  return found == names.end() ? std::to_string(code) : found->second;
}

struct Host : TEQORoomEngineDelegate {
  void onTEQORoomEngineEvent(std::int64_t event, const platform::Dict&) override {
    events.Add(Named({{TEQORoomEngineEventStarted, "started"},
                      {TEQORoomEngineEventLoggedIn, "logged in"},
                      {TEQORoomEngineEventKickedOut, "kicked out"},
                      {TEQORoomEngineEventDisconnected, "lost the connection"},
                      {TEQORoomEngineEventConnected, "connected"},
                      {TEQORoomEngineEventAuthenticated, "authenticated"}},
                     event));
  }
  void onTEQORoomEngineError(std::int64_t code, const std::string& message) override {
    events.Add(Named({{TEQORoomEngineErrorFailedToStart, "failed to start"},
                      {TEQORoomEngineErrorFailedToLogin, "failed to log in"},
                      {TEQORoomEngineErrorFailedToGetToken, "failed to get a token"}},
                     code) +
               ": " + message);
  }
  void onLog(const std::string& line) override { log.Add(line); }

  Journal events, log;
};

struct HostWithTokens : Host {
  using Answer = std::function<void(const TEQORoomEngineTokenReply& reply)>;
  explicit HostWithTokens(Answer answer) : answer(std::move(answer)) {}
  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override {
    ++requests;
    answer(reply);
  }

  const Answer answer;
  std::atomic<int> requests = 0;
};

struct Visitor : TEQORoomChannelDelegate {
  void onTEQORoomChannelEvent(std::int64_t event, const platform::Dict& info) override {
    events.Add(Named({{TEQORoomChannelEventEntered, "entered"},
                      {TEQORoomChannelEventMessageReceived, "message"},
                      {TEQORoomChannelEventLeft, "left"},
                      {TEQORoomChannelEventRoomInfoUpdated, "room"}},
                     event) +
               " " + platform::ToJson(info));
  }
  void onTEQORoomChannelError(std::int64_t code, const std::string& message) override {
    events.Add(Named({{TEQORoomChannelErrorFailedToEnterRoom, "failed to enter"},
                      {TEQORoomChannelErrorFailedToGetRoomDetail, "failed to get the detail"},
                      {TEQORoomChannelErrorFailedToLeaveRoom, "failed to leave"}},
                     code) +
               ": " + message);
  }
  Journal events;
};

/// Outlasts the answers that have come before, and what the components do with them.
inline void WaitForAnswers(TEQORoomChannelProtocol& channel) {
  std::promise<void> answered;
  channel.getRoomDetail([&](auto&) { answered.set_value(); });
  answered.get_future().wait();
}

class ApiTest : public testing::Test {
 protected:
  ApiTest() {
    SetDeployment(service.deployment());
    TEQOEnvironments::shareInstance().setDataPath(folder);
    engine.setDelegate(host);
  }
  ~ApiTest() override { engine.release(); }

  void Start() {
    engine.globalInitOnceWithConfig(config);
    host->events.With("started", 1);
  }
  void Login(const std::string& user) {
    const auto before = host->events.With("authenticated").size();
    engine.loginWithUserID(user);
    host->events.With("authenticated", before + 1);
  }
  std::shared_ptr<TEQORoomChannelProtocol> Enter(const std::shared_ptr<Visitor>& visitor) {
    const auto channel = engine.getRoomChannelWithRoomID("r");
    channel->setDelegate(visitor);
    channel->enterRoomWithUserNick("Alice");
    visitor->events.With("room", 1);
    return channel;
  }

  /// A call of somebody who lives in the service, or of another device.
  platform::Dict As(const std::string& user, const char* call, const platform::Dict& request) {
    const auto answer = service.Call(user, call, platform::ToJson(request));
    EXPECT_EQ(answer.status, 200) << call << answer.message;
    return platform::ParseJson(answer.body).value_or(platform::Value()).ToDict();
  }
  /// What the room has of a plugin.
  std::vector<std::string> Instances(const std::string& plugin) {
    std::vector<std::string> ids;
    const platform::Dict detail = As("alice", "/r/RoomInteract/getRoomDetail", {{"roomId", "r"}});
    for (const auto& instance : detail["pluginInstanceModelList"].ToList())
      if (instance.ToDict()["pluginId"] == plugin) ids.push_back(instance.ToDict()["instanceId"].ToText());
    return ids;
  }

  const TEQORoomEngineConfig config{"app", "key", "device"};
  const TempFolder temp;
  const std::string& folder = temp.path;
  room_service::RoomService service{{.plugins = {"chat", "live", "rtc", "wb"}}};
  TEQORoomEngine& engine = TEQORoomEngine::sharedInstance();
  std::shared_ptr<HostWithTokens> host = std::make_shared<HostWithTokens>([](auto& reply) {
    reply({"access", "refresh"});
  });
};

/// A user who is in a room.
class RoomTest : public ApiTest {
 protected:
  RoomTest() {
    Start();
    Login("alice");
    channel = Enter(visitor);
  }
  /// Outlasts the answers that have come before.
  void Leave() {
    const auto before = visitor->events.With("left").size();
    channel->setDelegate(visitor);
    channel->leaveRoom();
    visitor->events.With("left", before + 1);
  }

  const std::shared_ptr<Visitor> visitor = std::make_shared<Visitor>();
  std::shared_ptr<TEQORoomChannelProtocol> channel;
};
