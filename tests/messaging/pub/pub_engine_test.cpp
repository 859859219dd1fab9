// The messaging engine for hosts that know users by a uid alone.
#include <gtest/gtest.h>

#include "messaging/pub/wqx_pub_engine.h"
#include "tests/messaging/backend/long_link_world.h"

namespace tessmar::wqx {
namespace {

TEST(PubEngine, TurnsUidsIntoUsersOfTheApplication) {
  Journal journal;
  const auto fail = [&](const WQXError& error) {
    journal.Add(nolm::base::Concat("failure ", error.code, " ", error.developerMessage));
  };
  const auto none = ::GetWQXPubEngine();
  EXPECT_FALSE(none->IsStarted());
  EXPECT_EQ(none->RegisterModule(nullptr).developerMessage, "engine is null");
  none->Start(nullptr, fail);
  EXPECT_EQ(journal.With("failure", 1), std::vector<std::string>{"failure 10 engine is null"});
  EXPECT_EQ(WQXPubEngine::GetWQXEngine(), nullptr);

  const LongLinkWorld world;
  const auto engine = ::CreateWQXPubEngine("8604429");
  EXPECT_EQ(::CreateWQXPubEngine("another"), nullptr);
  EXPECT_EQ(::GetWQXPubEngine(), engine);
  const auto settings = engine->GetSettingService();
  world.Fill(*settings);
  settings->SetAuthTokenCallback([&](const std::string& uid, const auto& reply, auto) {
    journal.Add("token? " + uid);
    reply->OnFailure(7, "not now");
  });
  engine->Start([&] { journal.Add("start"); }, fail);
  journal.With("start", 1);
  engine->CreateWQXManager(
      "u", [&](const auto& manager) { journal.Add("made " + manager->GetUserId()); }, fail);
  EXPECT_EQ(journal.With("made", 1), std::vector<std::string>{"made u"});
  EXPECT_TRUE(std::filesystem::exists(world.data.path + "/u@d"));
  EXPECT_EQ(engine->GetUserIds(), std::vector<std::string>{"u"});
  EXPECT_TRUE(engine->GetWQXManager("u")->GetFileService() && engine->GetWQXManager("u")->GetSpeechService());

  const auto side = std::make_shared<Side>();
  const auto auth = engine->GetWQXManager("u")->GetAuthService();
  auth->AddListener(side);
  auth->Login();
  journal.With("token? u", 1);
  EXPECT_EQ(side->journal.With("no token", 1), std::vector<std::string>{"no token 7 not now"});

  ::ReleaseWQXPubEngine();
  EXPECT_FALSE(engine->IsStarted());
  EXPECT_NE(::CreateWQXPubEngine("8604429"), engine);
  ::ReleaseWQXPubEngine();
}

}  // namespace
}  // namespace tessmar::wqx
