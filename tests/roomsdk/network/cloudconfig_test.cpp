// The cloud configuration's calls, and the refresh of the log service's credentials.
#include "roomsdk/network/cloudconfig.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <future>
#include <thread>

#include "nolm/base/clock.h"
#include "tests/roomsdk/network/world.h"

using namespace std::chrono_literals;
using namespace tessmar::cloudconfig;
using nolm::base::ElapsedClock;
using tessmar::wqx::WQXConnectionStatus;

namespace {

TEST(CloudConfig, SendsTheWholeSystemInformation) {
  World world;
  world.SwitchToLongLink();
  const auto config = std::make_shared<CloudconfigRpcInterface>(kUser);
  // The second part is left at its defaults and still has to travel with all its fields. The null
  // callbacks don't keep the request from being sent.
  config->GetCloudConfig({{"a"}, {}}, nullptr, nullptr);
  EXPECT_EQ(world.sent,
            "/r/Adaptor/CloudConfig/getCloudConfig retry dt=p "
            "82 01 91 a1 61 02 82 01 88 01 00 02 00 03 00 04 c2 05 a0 06 00 07 00 08 a0 "
            "02 87 01 a0 02 00 03 00 04 00 05 a0 06 00 07 00");
  config->GetQloxConfig({}, nullptr, nullptr);
  EXPECT_EQ(world.sent, "/r/Adaptor/CloudConfig/getQloxConfig retry dt=p 80");
}

// Writes what it is told into one string, each entry ending in a space, so that the order and the
// number of callbacks can be compared together.
struct Notify : CloudconfigNotifyCb {
  void OnGetQloxConfig(const GetQloxConfigRsp& config) override {
    Hear("config " + config.qloxConfig.endpoint + " ");
  }
  void OnUpdateQloxStsToken(const StsToken& token) override { Hear("token " + token.accessKeyId + " "); }
  void Hear(const std::string& what) {
    const std::lock_guard lock(mutex);
    heard += what;
    changed.notify_all();
  }
  // Gives up after 20 seconds and returns what was heard so far, so a missing callback shows as a
  // wrong text and not as a hanging test.
  std::string WaitFor(const std::string& end) {
    std::unique_lock lock(mutex);
    changed.wait_for(lock, 20s, [&] { return heard.ends_with(end); });
    return heard;
  }
  std::mutex mutex;
  std::condition_variable changed;
  std::string heard;
};

const std::string kUrl = "/r/CloudConfig/getQloxConfig";

// Returns when the link is up and the service has answered all that was sent before.
void Settle() {
  std::promise<void> answered;
  const auto config = std::make_shared<CloudconfigRpcInterface>(kUser);
  // Success and failure both end the wait, as only the round trip matters.
  config->GetAppConfig(
      {}, [&](const auto&) { answered.set_value(); }, [&](const auto&) { answered.set_value(); });
  answered.get_future().get();
}

std::string AnswerWith(const std::string& id) {
  return R"({"qloxConfig":{"endpoint":"e","project":"p","logStore":"l"},"stsToken":{"accessKeyId":")" + id +
         R"("}})";
}

// The time slept is shared by the whole process and would carry over into the next test. Declared
// before World, this sets it back after the world and the configuration are gone.
struct Awake {
  ~Awake() { ElapsedClock::slept = 0s; }
};

TEST(CredentialRefresh, AsksAgainWhenTheDeviceHasSleptBeforeItReadTheAnswer) {
  const Awake awake;
  World world;
  world.service.SetAnswer(kUrl, {AnswerWith("1")});
  // The answer is held until the clock has moved on by 2 hours. It is then older than the 1 hour
  // allowed when it is read, so a second request must follow.
  world.service.Disturb(kUrl, room_service::Reply::kHold);
  CloudconfigExtInterface config(kUser, {10ms, 1h});
  config.Initialize();
  world.Login();
  // The request has to be on its way before the device sleeps, or its answer would count as fresh.
  world.service.WaitFor(kUrl);
  ElapsedClock::slept = 2h;
  world.service.ReleaseReplies();
  EXPECT_EQ(world.service.WaitFor(kUrl, 2).size(), 2u);
}

TEST(CredentialRefresh, AsksWhenTheUserIsBackAndTheLastAnswerIsOld) {
  const Awake awake;
  World world;
  world.service.SetAnswer(kUrl, {AnswerWith("1")});
  const auto notify = std::make_shared<Notify>(), next = std::make_shared<Notify>();
  CloudconfigExtInterface config(kUser, {10ms, 1h});
  config.SetCloudconfigNotifyCb(notify);
  config.Initialize();
  world.Login();
  EXPECT_EQ(notify->WaitFor("token 1 "), "config e token 1 ");

  // Moves the clock on first and then breaks the link, so that the new connection already sees the
  // later time. The registrations are counted before the break, to wait for the one that follows
  // it.
  const auto sleep = [&](std::chrono::minutes time) {
    const std::size_t registrations = world.service.Received("/reg").size();
    ElapsedClock::slept = ElapsedClock::slept.load() + time;
    world.service.DropConnections();
    world.service.WaitFor("/reg", registrations + 1);
    Settle();
  };
  const auto requests = [&] {
    std::this_thread::sleep_for(50ms);  // one too many would come now
    return world.service.Received(kUrl).size();
  };
  // 50 minutes are within the hour, so the new connection asks for nothing.
  sleep(50min);
  EXPECT_EQ(requests(), 1u);
  // A callback set later is told the last answer without another request: the count is still 1
  // when the link breaks again.
  config.SetCloudconfigNotifyCb(next);
  EXPECT_EQ(next->WaitFor("token 1 "), "config e token 1 ");

  world.service.SetAnswer(kUrl, {"", 500, "1", "not now"});
  // 50 + 11 = 61 minutes, more than the hour, so this connection asks, and is refused.
  sleep(11min);
  world.service.WaitFor(kUrl, 2);
  for (int i = 0; i < 3; ++i) sleep(0min);  // a service in trouble isn't asked each time
  EXPECT_EQ(requests(), 2u);
  world.service.SetAnswer(kUrl, {AnswerWith("2")});
  // Some time after the refusal a new connection may ask again, which makes the third request. Of
  // its answer only the token is told, as the configuration with the endpoint e is known already.
  sleep(2min);
  EXPECT_EQ(next->WaitFor("token 2 "), "config e token 1 token 2 ");
  EXPECT_EQ(requests(), 3u);
  // The callback that was replaced has heard nothing since.
  EXPECT_EQ(notify->heard, "config e token 1 ");
}

TEST(CredentialRefresh, GoesOnAfterAFailureUntilItsEnd) {
  World world;
  world.service.SetAnswer(kUrl, {"", 500, "1", "not now"});
  const auto notify = std::make_shared<Notify>();
  CloudconfigExtInterface config(kUser, {1ms, 20ms});
  config.SetCloudconfigNotifyCb(notify);
  config.Initialize();
  world.Login();
  world.service.WaitFor(kUrl);
  world.service.SetAnswer(kUrl, {R"({"stsToken":{"accessKeyId":"1"}})"});
  // The answer has no configuration, so the endpoint is empty and two spaces follow "config". Both
  // callbacks come with each of these answers.
  const std::string heard = "config  token 1 config  token 1 ";
  // More answers may have come by the time the text is read, so only its beginning is compared.
  EXPECT_TRUE(notify->WaitFor(heard).starts_with(heard));
  config.Uninitialize();
  // Lets requests that were sent before the end arrive, so that the count below is final.
  Settle();
  const auto requests = world.service.Received(kUrl).size();
  // One that was refused and two that were heard.
  EXPECT_GE(requests, 3u);
  world.service.DropConnections();
  world.service.WaitFor("/reg", 2);
  Settle();
  // Three times the 20ms after which a refresh would be due.
  std::this_thread::sleep_for(60ms);  // the status came too late to start anything
  EXPECT_EQ(world.service.Received(kUrl).size(), requests);
}

}  // namespace
