// Pushed data over real links, while the service at the other end loses pushes, drops, stalls and restarts.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <numeric>
#include <random>

#include "messaging/backend/wqx_engine_impl.h"
#include "messaging/sync/sync_models.h"
#include "nolm/base/file.h"
#include "tests/messaging/backend/long_link_world.h"

namespace tessmar::wqx {
namespace {

using namespace std::chrono_literals;
using nolm::base::Concat;
using Lines = std::vector<std::string>;

struct Ear final : WQXSyncPlusPackageDataHandler {
  Ear(std::int32_t type, std::function<void(const WQXSyncData&)> hear, bool answers = true)
      : type(type), hear(std::move(hear)), answers(answers) {}
  std::vector<std::int32_t> OnSupportTypes() override { return {type}; }
  std::string OnGetTag() override { return "ear"; }
  void OnReceived(const std::vector<WQXSyncData>& items, const WQXSyncDataExtend&,
                  const std::shared_ptr<WQXSyncPlusAck>& ack) override {
    for (const auto& item : items) hear(item);
    if (answers) ack->OnSuccess();
  }
  const std::int32_t type;
  const std::function<void(const WQXSyncData&)> hear;
  const bool answers;
};

struct SyncOverTheLongLink : testing::Test, LongLinkWorld {
  ~SyncOverTheLongLink() override {
    std::promise<void> ended;
    engine->End({[&] { ended.set_value(); }, nullptr, {}});
    ended.get_future().get();
  }
  void SignIn() {
    Settings settings = MakeSettings();
    settings.sync_protocols = {{"synca", 70, "room", 0}, {"para", 10001, "room", 1}};
    engine->Use(settings);
    engine->Start(Note(side->journal, "started"));
    side->journal.With("started", 1);
    Enter();
  }
  void Enter() {
    std::promise<std::shared_ptr<BackendUser>> made;
    engine->MakeUser({"u", "d"}, side, {[&](const auto& user) { made.set_value(user); }, nullptr, {}});
    user = made.get_future().get();
    user->Login();
    side->journal.With("status 4", ++entries);
  }
  int Push(const std::string& topic, const std::string& bytes) {
    std::promise<int> status;
    service.Push("u", "/s/" + topic, bytes, [&](int code) { status.set_value(code); });
    return status.get_future().get();
  }

  std::shared_ptr<Side> side = std::make_shared<Side>();
  const std::shared_ptr<WQXEngineImpl> engine = std::make_shared<WQXEngineImpl>();
  std::shared_ptr<BackendUser> user;
  std::size_t entries = 0;
};

TEST_F(SyncOverTheLongLink, AnswersEachPushForItself) {
  Journal heard;
  const auto hear = [&](const WQXSyncData& item) { heard.Add(item.data + " " + item.serveId); };
  side->receivers->AddSyncDataHandler(10001, std::make_shared<Ear>(1, hear));
  side->receivers->AddSyncDataHandler(10001, std::make_shared<Ear>(2, hear, false));
  SignIn();
  const auto once = [](std::int32_t type) {
    nolmidl::SyncPushPackageModel package;
    package.data = std::vector<nolmidl::SyncDataModel>{{type, std::string("x"), 10001, std::string("trace")}};
    std::string bytes;
    nolm::idl::Pack(nolmidl::SyncPushModel{package, {}, {}}, &bytes);
    return bytes;
  };
  EXPECT_EQ(Push("para", once(1)), 200);
  EXPECT_EQ(heard.Lines(), Lines{"x trace"});
  EXPECT_EQ(Push("synca", "no push"), 400);
  EXPECT_EQ(Push("nothing", once(1)), 400);
  EXPECT_EQ(Push("para", once(2)), 408) << "whose handler is silent";
}

TEST_F(SyncOverTheLongLink, WhoComesBackWhileHeLeavesHearsNothingTwice) {
  Journal heard;
  std::promise<void> end;
  side->receivers->AddSyncDataHandler(
      70, std::make_shared<Ear>(70000, [&, ended = end.get_future().share()](const WQXSyncData& item) {
        heard.Add(item.data);
        ended.wait();
      }));
  SignIn();
  service.Publish("u", "1");
  heard.With("1", 1);
  user->End(Note(side->journal, "left"));
  const auto back = std::async(std::launch::async, [this] { Enter(); });
  std::this_thread::sleep_for(300ms);
  end.set_value();
  back.wait();
  service.Publish("u", "2");
  heard.With("2", 1);
  EXPECT_EQ(heard.Lines(), (Lines{"1", "2"}));
}

TEST_F(SyncOverTheLongLink, GoesOnFromTheStateOfTheServiceWhenTooMuchWasMissed) {
  struct Listener final : WQXSyncPlusBizEventListener {
    explicit Listener(Journal& heard) : heard(heard) {}
    void OnTooLong2(const WQXSyncDataExtend&, const std::shared_ptr<WQXSyncPlusAck>& ack) override {
      heard.Add("too long");
      ack->OnSuccess();
    }
    std::string OnGetTag() override { return "listener"; }
    bool OnDispatchRetryFailed(const std::vector<WQXSyncData>&) override { return true; }
    Journal& heard;
  };
  Journal heard;
  side->receivers->AddSyncBizEventListener(70, std::make_shared<Listener>(heard));
  side->receivers->AddSyncDataHandler(
      70, std::make_shared<Ear>(70000, [&](const WQXSyncData& item) { heard.Add(item.data); }));
  for (int n = 0; n < 1001; ++n) service.Publish("u", "missed");
  SignIn();
  heard.With("too long", 1);
  service.WaitFor("/r/SyncStatus/ackDiff");
  service.Publish("u", "next");
  heard.With("next", 1);
  EXPECT_EQ(heard.Lines(), (Lines{"too long", "next"}));
}

TEST_F(SyncOverTheLongLink, HearsAServiceThatHasBegunAnew) {
  std::string point;
  nolm::idl::Pack(nolmidl::SyncInfoModel{50, 50, 0, 50, {}, {}, 0}, &point);
  ASSERT_TRUE(nolm::base::ReplaceFile(data.path + "/u@d/sync/synca", point));
  Journal heard;
  side->receivers->AddSyncDataHandler(
      70, std::make_shared<Ear>(70000, [&](const WQXSyncData& item) { heard.Add(item.data); }));
  SignIn();
  service.WaitFor("/r/SyncStatus/ackDiff");
  for (const char* const text : {"1", "2", "3"}) service.Publish("u", text);
  heard.With("3", 1);
  EXPECT_EQ(heard.Lines(), (Lines{"1", "2", "3"}));
}

TEST_F(SyncOverTheLongLink, LetsAFloodWaitInTheServiceForTheThreadThatStoresIt) {
  struct Busy final : Side {
    std::shared_ptr<const SyncReceivers> GetReceivers() override {
      asked.Add("receivers?");
      opened.wait();
      return receivers;
    }
    Journal asked;
    std::promise<void> open;
    const std::shared_future<void> opened = open.get_future();
  };
  const auto busy = std::make_shared<Busy>();
  side = busy;
  Journal heard;
  side->receivers->AddSyncDataHandler(70, std::make_shared<Ear>(70000, [&](const WQXSyncData& item) {
                                        heard.Add(item.data.substr(0, item.data.find(' ')));
                                      }));
  SignIn();
  std::string too_long;
  nolm::idl::Pack(nolmidl::SyncPushModel{{}, nolmidl::SyncExtraTypeModel{2}, {}}, &too_long);
  EXPECT_EQ(Push("synca", too_long), 200);
  busy->asked.With("receivers?", 2);  // by whoever tells the listeners, and then by the topic
  // Frames travel compressed: a flood of blanks is so small that the link may have read all of it before
  // anybody looks at the first frame.
  std::string text(5000, ' ');
  std::mt19937 random(1);
  std::generate(text.begin() + 1, text.end(), [&random] { return 'a' + random() % 26; });
  Lines all;
  for (int n = 0; n < 1000; ++n) {
    all.push_back(std::to_string(n));
    service.Publish("u", all.back() + text);
  }
  auto behind = std::async(std::launch::async, [this] { return Push("nothing", ""); });
  EXPECT_EQ(behind.wait_for(300ms), std::future_status::timeout);
  busy->open.set_value();
  EXPECT_EQ(behind.get(), 400);
  heard.With("999", 1);
  EXPECT_EQ(heard.Lines(), all);
}

TEST_F(SyncOverTheLongLink, LosesAndDoublesNothingWhateverTheServiceDoes) {
  constexpr int kObjects = 3000;
  std::vector<int> heard, expected(kObjects);
  std::iota(expected.begin(), expected.end(), 0);
  std::promise<void> all;
  std::atomic<int> reached = 0;
  side->receivers->AddSyncDataHandler(70, std::make_shared<Ear>(70000, [&](const WQXSyncData& item) {
                                        heard.push_back(reached = std::stoi(item.data));
                                        if (heard.back() == kObjects - 1) all.set_value();
                                      }));
  SignIn();
  std::mt19937 random(1);
  for (int n = 0; n < kObjects; ++n) {
    service.Publish("u", std::to_string(n));
    if (random() % 20 == 0) service.Disturb("/s/synca", room_service::Reply::kLose, 1 + random() % 3);
    if (n % 500 == 100) service.DropConnections();
    if (n % 500 == 250) {
      service.Listen(false);
      std::this_thread::sleep_for(200ms);
      service.Listen(true);
    }
    if (n % 1000 == 400) {
      service.Present(room_service::Certificate::kSilence);
      service.DropConnections();
      std::this_thread::sleep_for(500ms);
      service.Present(room_service::Certificate::kGood);
      service.DropConnections();
    }
    // Whoever is a thousand behind when he signs in is told to go on without them: a slow machine gets time.
    std::this_thread::sleep_for(n - reached > 500 ? 20ms : 1ms);
  }
  // What was lost last is missed by nobody until something follows: another sign-in does.
  service.Disturb("/s/synca", room_service::Reply::kLose, 0);
  service.DropConnections();
  EXPECT_EQ(all.get_future().wait_for(100s), std::future_status::ready);
  const auto [here, there] = std::mismatch(heard.begin(), heard.end(), expected.begin(), expected.end());
  EXPECT_EQ(heard, expected) << "from object " << here - heard.begin() << " on: "
                             << testing::PrintToString(std::vector(here, std::min(here + 8, heard.end())));
}

}  // namespace
}  // namespace tessmar::wqx
