// Users of the messaging engine and the service that they talk to, over real links.
#include <gtest/gtest.h>

#include <climits>
#include <future>
#include <set>

#include "messaging/backend/wqx_engine_impl.h"
#include "messaging/engine/wqx_engine.h"
#include "nolm/base/clock.h"
#include "nolm/base/crypto.h"
#include "nolm/ryx/user_agent.h"
#include "roomsdk/network/chat.h"
#include "roomsdk/network/room.h"
#include "tests/messaging/backend/long_link_world.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Concat, nolm::base::ElapsedClock;
using Lines = std::vector<std::string>;

// Each test runs real engines against the service of LongLinkWorld and follows them through
// journals. With(text, n) blocks until n lines that begin with the text are there, and returns
// them; without a number it returns what there is. Journals are never emptied here, so later waits
// need the total and not the increase.
struct MessagingBackend : testing::Test, LongLinkWorld {
  // The settings are made anew at each start, so a test has to change times before it calls this.
  // The count lets a second start wait for its own line instead of finding the first one.
  std::shared_ptr<WQXEngineImpl> StartEngine() {
    const auto engine = std::make_shared<WQXEngineImpl>();
    engine->Use(MakeSettings());
    engine->Start(Note(journal, "started"));
    journal.With("started", ++starts);
    return engine;
  }
  std::shared_ptr<BackendUser> MakeUser(Backend& engine, const std::shared_ptr<UserSide>& side,
                                        const std::string& uid = "u") {
    // The callbacks refer to this promise on the stack, which is sound only because the function
    // doesn't return before one of them has set it. It mustn't be called on the thread that brings
    // the outcome, which would then wait for itself.
    std::promise<std::shared_ptr<BackendUser>> made;
    engine.MakeUser({uid, "d"}, side,
                    {[&](const std::shared_ptr<BackendUser>& user) { made.set_value(user); },
                     [&](const WQXError& error) {
                       // A refusal gives a null user and a line in the journal; a caller that goes
                       // on without a check would dereference null.
                       journal.Add(Concat("refused ", error.code, " ", error.developerMessage));
                       made.set_value(nullptr);
                     },
                     {0, -1, "dropped"}});
    return made.get_future().get();
  }
  void End(const std::shared_ptr<WQXEngineImpl>& engine) {
    engine->End(Note(journal, "ended"));
    journal.With("ended", ++ends);
  }
  // Waits for the first "status 4" of this side only. For a second sign-in of the same side the
  // line is already there, so tests wait for two of them themselves.
  void SignIn(BackendUser& user, Side& side) {
    user.Login();
    side.journal.With("status 4", 1);
  }

  // Goes past BackendUser to the user agent of the link. Only a result adds "photo", so the number
  // of these lines is the number of uploads that have brought one.
  void Upload(BackendUser& user) {
    const auto task = std::make_shared<nolm::ryx::FileUploadTask>();
    task->biz_type = "im";
    task->content = "hello";
    static_cast<WQXManagerImpl&>(user).services()->link->GetUserAgent()->SendRequest(
        task, nullptr, nullptr, [this](const nolm::ryx::FileUploadResult&) { journal.Add("photo"); },
        nullptr);
  }

  Journal journal;
  std::size_t starts = 0, ends = 0;
};

TEST_F(MessagingBackend, SignsInWithTokensOfTheApplicationOnce) {
  for (const std::size_t asked : {1, 0}) {  // the second start has them from the cache
    const auto engine = StartEngine();
    const auto side = std::make_shared<Side>();
    const auto user = MakeUser(*engine, side);
    ASSERT_TRUE(user);
    // With tokens in the cache the user counts as signed in before the service has said anything.
    EXPECT_EQ(user->IsLocalLogin(), asked == 0);
    SignIn(*user, *side);
    EXPECT_EQ(side->journal.With("token? 1").size(), asked);
    EXPECT_EQ(side->journal.With("token?").size(), asked);
    // The local login has to be told once, and before the link is in. Both lines are there by now,
    // since SignIn has waited for the later one.
    const Lines lines = side->journal.Lines();
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "local login"), 1);
    EXPECT_LT(std::find(lines.begin(), lines.end(), "local login"),
              std::find(lines.begin(), lines.end(), "status 4"));
    End(engine);
  }

  // Two engines with one connection each make two registrations. The first is taken apart here:
  // some values travel in the metadata, others in the packed body, and the sync state in both.
  const auto registrations = service.Received("/reg");
  ASSERT_EQ(registrations.size(), 2u);
  EXPECT_EQ(registrations[0].metadata.at("dt"), "p");
  EXPECT_EQ(registrations[0].metadata.at("vhost"), "h");
  nolm::ryx::RpcRegModel model;
  ASSERT_TRUE(nolm::idl::Unpack(registrations[0].body, &model));
  EXPECT_EQ(model.number5.value, 1);
  EXPECT_EQ(model.uid.value, "u");
  EXPECT_EQ(model.domain.value, "d");
  EXPECT_EQ(registrations[0].metadata.at("sync"), "0,0;0;0;center,1");
  EXPECT_NE(model.sync_context.value.find("center,1"), std::string::npos);
}

TEST_F(MessagingBackend, RefusedTokensAreExchangedOnceElseTheApplicationIsAsked) {
  const auto engine = StartEngine();
  // The application gives "access", which the service no longer takes, while the refresh token is
  // still good. So one exchange is enough, and the application hears only its first question.
  service.SetTokens("u", "newer", "refresh");
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 1u);
  EXPECT_EQ(side->journal.With("token?"), Lines{"token? 1"});
  End(engine);

  // Neither the access token nor the refresh token counts any more.
  const auto next = StartEngine();
  service.SetTokens("u", "newest", "another");
  const auto other = std::make_shared<Side>();
  other->give = [](auto, auto reply) { reply.Succeed({"newest", "another"}); };
  const auto again = MakeUser(*next, other);
  // The local login rests on the cache alone, although the service takes neither of these tokens
  // any more. That shows only at the registration: the exchange fails, and the application is
  // asked with reason 6.
  EXPECT_TRUE(again->IsLocalLogin());
  SignIn(*again, *other);
  EXPECT_EQ(other->journal.With("token?"), Lines{"token? 6"});
  End(next);
}

// The success callback sets 0 and the other one its error, so 151 shows that the reset was turned
// down while the engine had the user.
TEST_F(MessagingBackend, TheFilesOfAUserWhoIsThereStay) {
  const auto engine = StartEngine();
  const auto user = MakeUser(*engine, std::make_shared<Side>());
  std::promise<int> code;
  WQXEngine::ResetUserData(
      data.path, {"u", "d"}, [&] { code.set_value(0); },
      [&](const WQXError& error) { code.set_value(error.code); });
  EXPECT_EQ(code.get_future().get(), 151);
  End(engine);
}

// With uploads open, several connections are refused at once.
TEST_F(MessagingBackend, ARefreshTokenIsUsedOnce) {
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  const auto services = std::static_pointer_cast<WQXManagerImpl>(user)->services();
  // The last argument is the token that a connection was refused with. An empty one accuses none,
  // so the present token stays in use.
  services->auth->AsyncTokenRequiredOnUserAgent(services->link->GetUserAgent(), {-1, "-5", ""}, "");
  EXPECT_EQ(services->auth->TokenRequiredOnUserAgent(), "access") << "that one came before the question";
  service.SetTokens("u", "access", "refresh");
  // Holding the answer keeps the exchange open while all four refusals come in. Without it the
  // first might be over before the second, and the test would say nothing about simultaneous ones.
  service.Disturb("/r/OAuthI/refreshToken", room_service::Reply::kHold);
  for (int connection = 0; connection < 4; ++connection)
    services->auth->AsyncTokenRequiredOnUserAgent(services->link->GetUserAgent(), {401, "40100", ""},
                                                  "access");
  service.WaitFor("/r/OAuthI/refreshToken");
  EXPECT_EQ(services->auth->TokenRequiredOnUserAgent(), "");  // not the refused one
  service.ReleaseReplies();
  while (services->auth->TokenRequiredOnUserAgent().empty()) std::this_thread::yield();
  // A connection may report the old token when the exchange is long over. The call then returns
  // true for trying again with the present token, and the count below stays at one exchange.
  const auto late = [&] {
    return services->auth->AsyncTokenRequiredOnUserAgent(services->link->GetUserAgent(), {401, "40100", ""},
                                                         "access");
  };
  EXPECT_TRUE(late()) << "there is another by now";
  EXPECT_EQ(services->auth->TokenRequiredOnUserAgent(), service.access_token("u"));
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 1u);
  End(engine);
}

TEST_F(MessagingBackend, PhotosArriveWhileTheirTokenExpires) {
  times.ask = times.ask_interval = 0;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  service.SetTokens("u", "newer", "refresh");
  // No registration gets its answer from here on, so the one photo that arrives before the release
  // can't have waited for any. The others need the refusal, the exchange and a new registration
  // first.
  service.Disturb("/reg", room_service::Reply::kHold);
  for (int photo = 0; photo < 3; ++photo) Upload(*user);
  journal.With("photo", 1);
  service.ReleaseReplies();  // a refusal of the old token
  journal.With("photo", 3);
  EXPECT_EQ(side->journal.With("token?"), Lines{"token? 1"});
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 1u);
  End(engine);
}

// The old token is offered again at once, since only its refusal leads to the next refresh.
TEST_F(MessagingBackend, AServiceWithoutTimeForARefreshIsAskedAgainForAWhile) {
  times.ask = times.none = 20;
  times.ask_interval = 0;
  // The service answers 408 twice and would exchange at the third attempt. With much patience that
  // attempt is reached and the application isn't troubled again; with none it is asked at once,
  // with reason 5.
  for (const int patience : {1'000'000, 0}) {
    times.refused = patience;
    const auto engine = StartEngine();
    // A name for each round, since the tokens of the first round are in the cache and would spare
    // the second its "token? 1".
    const std::string uid = Concat("user-", patience);
    const auto side = std::make_shared<Side>();
    side->give = [=](auto reason, auto reply) { reply.Succeed({reason == 1 ? "access" : "newer", uid}); };
    const auto user = MakeUser(*engine, side, uid);
    SignIn(*user, *side);
    service.SetTokens(uid, "newer", uid);
    service.SetAnswer("/r/OAuthI/refreshToken", {"\x80", 408}, 2);
    Upload(*user);
    // The journal belongs to the whole test, so the second round waits for two photos to see its
    // own.
    journal.With("photo", patience ? 1 : 2);
    EXPECT_EQ(side->journal.With("token?"), patience ? Lines{"token? 1"} : (Lines{"token? 1", "token? 5"}));
    End(engine);
  }
}

TEST_F(MessagingBackend, AServiceThatNeverHasTimeIsLeftOnce) {
  times.ask = times.none = 20;
  times.ask_interval = times.refused = 0;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // Each answer has a token of its own, access-1, access-2 and so on, so none of them can be taken
  // for one that was refused before.
  side->give = [tokens = 0](auto, auto reply) mutable {
    reply.Succeed({Concat("access-", ++tokens), "refresh"});
  };
  service.RefuseRegistrations(401, "40100", INT_MAX);
  service.SetAnswer("/r/OAuthI/refreshToken", {"", 408});
  const auto user = MakeUser(*engine, side);
  // Not SignIn, which would wait for a "status 4" that can't come while every registration is
  // refused.
  user->Login();
  side->journal.With("token? 5", 3);
  // Registrations may repeat on one connection, so the set counts the connections behind them. Two
  // of them mean that the link was given up once, however many questions followed.
  std::set<std::uint64_t> connections;
  for (const auto& frame : service.Received("/reg")) connections.insert(frame.connection);
  EXPECT_EQ(connections.size(), 2u);
  End(engine);
}

// The exchange finds a busy service and the application has nothing to give, so after the patience
// of 100 ms the refused token is all there is. It is offered again and taken: one refused
// registration and one accepted make the two.
TEST_F(MessagingBackend, ARefusedTokenIsTriedAgainWhenThereIsNoOther) {
  times.refused = times.none = 100;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  side->give = [](auto reason, auto reply) {
    reason == 1 ? reply.Succeed({"access", "refresh"}) : reply.Fail({.code = 7});
  };
  service.RefuseRegistrations(401, "40100");
  service.SetAnswer("/r/OAuthI/refreshToken", {"", 408});
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  EXPECT_EQ(service.Received("/reg").size(), 2u);
  End(engine);
}

// A service may sell tokens that it doesn't take itself.
TEST_F(MessagingBackend, TokensOfARefreshThatNeverRegisterAreNotExchangedAgain) {
  times.ask = 20;
  times.ask_interval = 0;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // An exchange changes what the service takes, so the service is set back to the tokens that the
  // application is about to give.
  side->give = [this](auto, auto reply) {
    service.SetTokens("u", "access", "refresh");
    reply.Succeed({"access", "refresh"});
  };
  // Question 1, refusal, exchange, refusal, question 5, and the same once more, until the fifth
  // registration is taken. That makes three questions, two exchanges and five registrations.
  // Tokens from an exchange that are refused before they ever registered lead to a question and
  // not to another exchange.
  service.RefuseRegistrations(401, "40100", 4);
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  EXPECT_EQ(side->journal.With("token?"), (Lines{"token? 1", "token? 5", "token? 5"}));
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 2u);
  EXPECT_EQ(service.Received("/reg").size(), 5u);

  // These have registered, so they may be exchanged.
  service.RefuseRegistrations(401, "40100");
  service.DropConnections();
  side->journal.With("status 4", 2);
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 3u);

  // So may those of the refresh, once they are old. A device that sleeps doesn't keep them fresh.
  ElapsedClock::slept = ElapsedClock::slept.load() + std::chrono::hours(1);
  service.RefuseRegistrations(401, "40100");
  service.DropConnections();
  side->journal.With("status 4", 3);
  EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), 4u);
  End(engine);
}

// Their server is another one, and may be late to know the tokens.
TEST_F(MessagingBackend, FilesWaitForTheirServerWhileTheUserIsIn) {
  times.ask = times.none = 20;
  times.ask_interval = times.refused = 0;
  const auto engine = StartEngine();
  for (const std::string uid : {"u", "whose refresh brings nothing"}) {
    const auto side = std::make_shared<Side>();
    // The uid serves as the refresh token too, so that each user has one of his own.
    service.SetTokens(uid, "access", uid);
    side->give = [uid](auto reason, auto reply) {
      reason == 1 ? reply.Succeed({"access", uid}) : reply.Fail({.code = 7});
    };
    const auto user = MakeUser(*engine, side, uid);
    SignIn(*user, *side);
    // Received counts since the beginning of the test, and both users share the service. So the
    // numbers are taken before the upload, and only what it adds is compared.
    const std::size_t refreshed = service.Received("/r/OAuthI/refreshToken").size();
    const std::size_t sent = service.Received("/r/FileUpload/pre").size();
    // Set only for the second user, because an answer without a count stays in force for good.
    if (uid != "u") service.SetAnswer("/r/OAuthI/refreshToken", {"\x80"});
    // All four refusals fall to the connection for files. They may cost one exchange in all, and
    // "status 0" must not appear, since the link of the user himself is in order.
    service.RefuseRegistrations(401, "40100", 4);
    Upload(*user);
    service.WaitFor("/r/FileUpload/pre", sent + 1);
    EXPECT_EQ(service.Received("/r/OAuthI/refreshToken").size(), refreshed + 1);
    EXPECT_TRUE(side->journal.With("status 0").empty());
  }
  End(engine);
}

TEST_F(MessagingBackend, ATokenOfSomebodyElseIsNotExchangedButAskedForThreeTimes) {
  times.ask = 20;
  times.ask_interval = 0;
  times.most_interval = 1000;  // when a question comes before the last one is over
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // Each of the four refusals meets a token of the application: the first one and those of the
  // three questions with reason 3. After the fourth nobody is asked any more and the token is
  // dropped, which the loop below waits for.
  service.RefuseRegistrations(401, "4000008", 4);
  const auto user = MakeUser(*engine, side);
  user->Login();
  const Lines asked = {"token? 1", "token? 3", "token? 3", "token? 3"};
  EXPECT_EQ(side->journal.With("token?", 4), asked);
  const auto auth = std::static_pointer_cast<WQXManagerImpl>(user)->services()->auth;
  service.WaitFor("/reg", 4);
  while (!auth->TokenRequiredOnUserAgent().empty()) std::this_thread::yield();  // refused for the last time
  // Time for a fifth question to show up, if there were one.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(side->journal.With("token?"), asked);
  user->Login();  // which is the application's wish
  // The four refusals are used up, so the tokens that this login brings are taken. They came by
  // one more question with reason 3, the fourth.
  side->journal.With("status 4", 1);
  EXPECT_EQ(side->journal.With("token? 3").size(), 4u);
  // One refusal, after a sign-in that worked, leads to a question again, although three had been
  // the limit before.
  service.RefuseRegistrations(401, "4000008");  // much later: it counts from the beginning
  service.DropConnections();
  side->journal.With("status 4", 2);
  EXPECT_EQ(side->journal.With("token? 3").size(), 5u);
  EXPECT_TRUE(service.Received("/r/OAuthI/refreshToken").empty());
  End(engine);
}

TEST_F(MessagingBackend, AnApplicationWithoutTokensIsAskedAgainNowAndThen) {
  times.ask = times.ask_interval = 0;
  times.most_interval = 200;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  side->give = [](auto, auto reply) { reply.Fail({.code = 7, .reason = "not now"}); };
  const auto user = MakeUser(*engine, side);
  // Waiting for each answer makes sure that every login has had its question before the next one
  // comes.
  for (std::size_t i = 1; i <= 5; ++i) {
    user->Login();
    side->journal.With("no token 7 not now", i);
  }
  // Five logins don't make it five times as often.
  const auto begin = std::chrono::steady_clock::now();
  // Reads the present number first and then waits for five more. If each login had started a
  // repetition of its own, the five would come within about one interval of 200 ms; they have to
  // take at least 400.
  side->journal.With("token?", side->journal.With("token?").size() + 5);
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(2 * times.most_interval));
  End(engine);
}

TEST_F(MessagingBackend, AnApplicationThatWillHaveTokensSoonIsAskedAgainSoon) {
  times.none = 20;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // The usual answer is copied into the lambda before side->give is replaced by it. A failure and
  // a pair of empty tokens both count as no tokens, and the third question brings real ones.
  side->give = [&, give = side->give, asked = 0](auto reason, auto reply) mutable {
    if (++asked > 2) return give(reason, reply);
    asked == 1 ? reply.Fail({.code = 7}) : reply.Succeed({"", ""});
  };
  const auto user = MakeUser(*engine, side);
  const auto begin = std::chrono::steady_clock::now();
  SignIn(*user, *side);
  // With the pause of 20 ms the two vain questions are made up for before even one longest
  // interval is over.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(times.most_interval));
  End(engine);
}

TEST_F(MessagingBackend, AnApplicationThatSignsInAgainIsAskedForTheTokensThatItOwes) {
  times.ask = times.ask_interval = 0;
  // So long that no repetition of our own can come during the test; the second question must be
  // due to the login.
  times.none = times.most_interval = 1'000'000;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  side->give = [asked = 0](auto, auto reply) mutable {
    ++asked == 1 ? reply.Fail({.code = 7}) : reply.Succeed({"access", ""});
  };
  // Written before the user is made, so that he begins with it. There is no refresh token, so its
  // refusal leads straight to a question, with reason 4.
  AuthCacheAccessor(data.path).SetAuthToken({"u", "d"}, {"old", ""});
  service.RefuseRegistrations(401, "40100");
  const auto user = MakeUser(*engine, side);
  user->Login();
  side->journal.With("no token", 1);
  SignIn(*user, *side);
  EXPECT_EQ(side->journal.With("token?"), (Lines{"token? 4", "token? 4"}));
  End(engine);
}

// Somebody has to type his password first.
TEST_F(MessagingBackend, WhoSignsInWithTokensDoesNotWaitForTheNextQuestion) {
  times.ask = times.none = 0;
  // The first steps between questions are short enough to wait for, while the longest interval is
  // far beyond the test.
  times.ask_interval = 100;
  times.most_interval = 1'000'000;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // Three failures and then tokens: the first login, our own repetition, the login that was too
  // early, and the sign-in.
  side->give = [asked = 0](auto, auto reply) mutable {
    ++asked <= 3 ? reply.Fail({.code = 7}) : reply.Succeed({"access", ""});
  };
  const auto user = MakeUser(*engine, side);
  user->Login();
  side->journal.With("no token", 2);  // the second question was our own, and the third is far away
  user->Login();                      // too early
  side->journal.With("no token", 3);
  SignIn(*user, *side);
  End(engine);
}

// The application's server is still looking for tokens when somebody types his password.
TEST_F(MessagingBackend, WhoSignsInBeforeTheLastAnswerWaitsForThatAlone) {
  times.ask = 0;
  // A pause of this length would keep the test waiting, if the failed answer of the first question
  // started one although a sign-in is waiting.
  times.none = times.most_interval = 1'000'000;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  std::promise<nolm::base::Outcome<WQXError, WQXAuthToken>> question;
  side->give = [&, asked = false](auto, auto reply) mutable {
    // Only the first question goes into the promise, which would throw if it were set twice. The
    // second is answered at once.
    std::exchange(asked, true) ? void(reply.Succeed({"access", ""})) : question.set_value(reply);
  };
  const auto user = MakeUser(*engine, side);
  user->Login();
  // Waits until the question has been put, so that the second login surely falls between question
  // and answer.
  const auto reply = question.get_future().get();
  user->Login();
  reply.Fail({.code = 7});
  side->journal.With("status 4", 1);
  End(engine);
}

// Doesn't pass the call on to Side, and notes that tokens came but not which.
struct Hearing : Side {
  void OnNewTokens(const WQXAuthToken&) override { journal.Add("new tokens"); }
};

// Else the other road would sign him in with them.
TEST_F(MessagingBackend, TokensOfARefreshAreNobodysOnceTheUserHasLeft) {
  const auto engine = StartEngine();
  const auto side = std::make_shared<Hearing>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  const auto manager = std::static_pointer_cast<WQXManagerImpl>(user);
  const auto auth = manager->services()->auth;
  service.SetTokens("u", "access", "refresh");
  // The exchange has to be under way when the user leaves, and its answer has to come afterwards.
  service.Disturb("/r/OAuthI/refreshToken", room_service::Reply::kHold);
  auth->AsyncTokenRequiredOnUserAgent(manager->services()->link->GetUserAgent(), {401, "40100", ""},
                                      "access");
  service.WaitFor("/r/OAuthI/refreshToken");
  std::promise<void> refreshed;
  // Blocks the BIZ thread until the new token has reached the user agent. The kickout is then
  // queued before anything that the exchange posts to this thread, which is the order under test.
  manager->threads()->Post(WQXThreadService::BIZ, auth->weak_from_this(),
                           [&](auto&) { refreshed.get_future().wait(); });
  auth->NotifyKickout("");
  service.ReleaseReplies();
  while (auth->TokenRequiredOnUserAgent().empty()) std::this_thread::yield();
  refreshed.set_value();
  side->journal.With("kickout", 1);
  // The one line is from the sign-in. The tokens of the exchange must add none.
  EXPECT_EQ(side->journal.With("new tokens").size(), 1u);
  End(engine);
}

// A connection may be trying the old token again when the new one comes.
TEST_F(MessagingBackend, ARefusalOfTheOldTokenSaysNothingOfTheNewOne) {
  // The service takes only "access", so the first registration with "old" is refused. Without a
  // refresh token this becomes a question, which the test keeps open.
  AuthCacheAccessor(data.path).SetAuthToken({"u", "d"}, {"old", ""});
  service.SetTokens("u", "access");
  const auto engine = StartEngine();
  const auto side = std::make_shared<Hearing>();
  std::promise<nolm::base::Outcome<WQXError, WQXAuthToken>> question;
  side->give = [&, asked = false](auto, auto reply) mutable {
    if (!std::exchange(asked, true)) question.set_value(reply);
  };
  const auto user = MakeUser(*engine, side);
  user->Login();
  const auto reply = question.get_future().get();
  service.Disturb("/reg", room_service::Reply::kHold);
  const auto services = std::static_pointer_cast<WQXManagerImpl>(user)->services();
  // Sends a second registration, still with "old", whose refusal is held back until the new token
  // is in place. The order matters: were the refusal released first, it would rightly count
  // against the only token there is.
  services->link->GetUserAgent()->TriggerAuth();
  service.WaitFor("/reg", 2);
  reply.Succeed({"access", ""});
  side->journal.With("new tokens", 1);
  service.ReleaseReplies();
  side->journal.With("status 4", 1);
  // A late refusal that was laid to the new token would show here as a second question.
  EXPECT_EQ(side->journal.With("token?"), Lines{"token? 4"});
  End(engine);
}

// The login from within the error callback makes a circle of question, failure and login. Only the
// throttle slows it down: seven questions have to take at least 600 ms.
TEST_F(MessagingBackend, WhoSignsInAtEachErrorIsNotAskedEachTime) {
  struct Hurried : Side {
    void OnGetAuthCodeFailed(std::int32_t code, const std::string& reason) override {
      Side::OnGetAuthCodeFailed(code, reason);
      user->Login();
    }
    std::shared_ptr<BackendUser> user;
  };
  times.most_interval = 300;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Hurried>();
  side->give = [](auto, auto reply) { reply.Fail({.code = 7}); };
  // Has to be set before the first login, since the callback uses it without a check.
  side->user = MakeUser(*engine, side);
  const auto begin = std::chrono::steady_clock::now();
  side->user->Login();
  side->journal.With("token?", 7);
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(2 * times.most_interval));
  End(engine);
  // Comes after the end, when no callback needs the user any more, and gives up the share in him
  // that the side would otherwise keep as long as it lives.
  side->user = nullptr;
}

TEST_F(MessagingBackend, WhoSignsInWheneverTheLinkIsLostDoesNotHurryIt) {
  struct Hurried : Side {
    void OnConnectionStatusChanged(WQXConnectionStatus status) override {
      Side::OnConnectionStatusChanged(status);
      // Each loss leads to a login at once. If that started a new attempt without delay, the three
      // that are counted below would follow each other in far less than the second they must take.
      if (status == WQXConnectionStatus::CsUnconnected) user->Login();
    }
    std::shared_ptr<BackendUser> user;
  };
  const auto engine = StartEngine();
  const auto side = std::make_shared<Hurried>();
  side->user = MakeUser(*engine, side);
  SignIn(*side->user, *side);
  service.Listen(false);
  side->journal.With("status 0", 1);
  const auto begin = std::chrono::steady_clock::now();
  // The lines so far, among them those of the sign-in, are counted first, so that only new
  // attempts are timed.
  side->journal.With("status 1", side->journal.With("status 1").size() + 3);
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
  End(engine);
  side->user = nullptr;
}

TEST_F(MessagingBackend, AnApplicationThatHasGivenTokensSinceIsNotAskedAgain) {
  times.ask = times.ask_interval = 0;
  times.most_interval = 500;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  // Atomic, because the test sets it on its own thread while the callback may be reading it on
  // another.
  std::atomic<bool> has_tokens = false;
  side->give = [&, give = side->give](auto reason, auto reply) {
    has_tokens ? give(reason, reply) : void(reply.Fail({.code = 7}));
  };
  const auto user = MakeUser(*engine, side);
  user->Login();
  side->journal.With("no token", 1);
  has_tokens = true;
  SignIn(*user, *side);
  const auto asked = side->journal.With("token?");
  const auto auth = std::static_pointer_cast<WQXManagerImpl>(user)->services()->auth;
  // The failed first answer has left a repetition in prospect. The link seems to be lost when it
  // falls due, and still there must be no question, as tokens have come since. The sleep lasts as
  // long as the longest interval.
  auth->DidConnectionChanged(nolm::ryx::RyxConnectionStatus::Unconnected);  // for a moment
  std::this_thread::sleep_for(std::chrono::milliseconds(times.most_interval));
  EXPECT_EQ(side->journal.With("token?"), asked);
  End(engine);
}

TEST_F(MessagingBackend, ALogoutForgetsTheTokensWhateverTheServiceSays) {
  times.logout = 300;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  // The answer to the logout is lost, so only its time limit of 300 ms can end it. The login has
  // to wait that long, for it mustn't begin with tokens that are about to go.
  service.Disturb("/r/ServerLogin/logout", room_service::Reply::kLose);
  const auto begin = std::chrono::steady_clock::now();
  user->Logout(Note(journal, "logged out"));
  user->Login();  // waits for its end
  journal.With("logged out", 1);
  const auto time = std::chrono::steady_clock::now() - begin;
  EXPECT_GE(time, std::chrono::milliseconds(300));
  // The sign-in behind it has no tokens to begin with.
  EXPECT_EQ(side->journal.With("token? 1", 2).size(), 2u);
  side->journal.With("status 4", 2);
  EXPECT_EQ(side->journal.With("local login").size(), 2u);
  user->Logout(Note(journal, "logged out"));
  user->Login();
  // The login stands between two logouts and is overtaken by the second, so it puts no question:
  // the number below stays at two.
  user->Logout(Note(journal, "logged out"));  // the last call counts
  journal.With("logged out", 3);
  EXPECT_FALSE(user->IsLocalLogin());
  End(engine);
  // Counted after the end, when no late question can be added.
  EXPECT_EQ(side->journal.With("token?").size(), 2u);

  const auto next = StartEngine();
  EXPECT_FALSE(MakeUser(*next, side)->IsLocalLogin());
  End(next);
}

// The application may end before the service has answered, or without a network.
TEST_F(MessagingBackend, ALogoutTakesTheTokensFromTheDiskAtOnce) {
  // Longer than the test may take, so nothing here can be explained by the limit running out.
  times.logout = 20000;
  // Makes an accessor for each look, so that it is the state of the disk that counts and not that
  // of the engine.
  const auto has_tokens = [this] {
    WQXAuthTokenExpiredReason reason;
    return AuthCacheAccessor(data.path).GetAuthToken({"u", "d"}, &reason).has_value();
  };
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  while (!has_tokens()) std::this_thread::yield();
  service.Disturb("/r/ServerLogin/logout", room_service::Reply::kLose);
  // With the link down the request can't have gone out when the tokens disappear from the disk, so
  // their removal doesn't depend on the service.
  service.Listen(false);
  side->journal.With("status 0", 1);
  user->Logout(Note(journal, "logged out"));
  while (has_tokens()) std::this_thread::yield();
  service.Listen(true);
  service.WaitFor("/r/ServerLogin/logout");  // with the tokens in memory
  // The link registers a second time although the disk is empty, since the logout needs it and the
  // tokens are still in memory. Its answer is lost, so the logout stays open.
  side->journal.With("status 4", 2);
  EXPECT_TRUE(journal.With("logged out").empty());

  const auto begin = std::chrono::steady_clock::now();
  End(engine);
  // The end doesn't sit out the 20 seconds, and the open logout still gets its callback, exactly
  // once.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(times.logout));
  EXPECT_EQ(journal.With("logged out", 1), Lines{"logged out"});
  EXPECT_FALSE(has_tokens());
}

TEST_F(MessagingBackend, AnAnswerThatComesAfterTheLogoutSignsNobodyIn) {
  times.logout = 50;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  std::promise<nolm::base::Outcome<WQXError, WQXAuthToken>> asked;
  // Keeps the reply, so that the test can answer when the logout is over.
  side->give = [&](auto, auto reply) { asked.set_value(reply); };
  const auto user = MakeUser(*engine, side);
  user->Login();
  const auto reply = asked.get_future().get();
  user->Logout(Note(journal, "logged out"));
  journal.With("logged out", 1);
  reply.Succeed({"access", "refresh"});
  // What the late answer has set off is through once the engine has ended, so the two checks that
  // nothing happened don't come too early.
  End(engine);
  EXPECT_TRUE(service.Received("/reg").empty());
  EXPECT_FALSE(std::filesystem::exists(data.path + "/kimbo.tarnd"));
}

// The link may have been about to tell them.
TEST_F(MessagingBackend, NewsOfTheLinkThatComeAfterTheLogoutSignNobodyIn) {
  // No wait between questions, otherwise the throttle might hide one that shouldn't be put.
  times.ask = 0;
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  user->Logout(Note(journal, "logged out"));
  journal.With("logged out", 1);
  const auto services = std::static_pointer_cast<WQXManagerImpl>(user)->services();
  services->auth->AsyncTokenRequiredOnUserAgent(services->link->GetUserAgent(), {401, "40100", ""}, "access");
  services->auth->DidConnectionChanged(nolm::ryx::RyxConnectionStatus::Authed);
  // The second "status 4" is the news itself, passed on to the side. Once it is there the call has
  // been dealt with, and the absence of another local login or question means something.
  side->journal.With("status 4", 2);
  EXPECT_FALSE(user->IsLocalLogin());
  EXPECT_EQ(side->journal.With("local login").size(), 1u);
  EXPECT_EQ(side->journal.With("token?").size(), 1u);
  End(engine);
}

TEST_F(MessagingBackend, PushesOfTheServiceReachTheUser) {
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  service.Push("u", "/s/devSts", "\x84\x01\x01\x02\x02\x03\x03\x04\x04");
  EXPECT_EQ(side->journal.With("device", 1), Lines{"device 1 4 2 3"});
  // The client answers a push as well, and the service notes that under the path with the code
  // 200.
  service.WaitFor("/s/devSts 200");

  // The literal is split because 'b' is a hexadecimal digit: in one piece the escape would go on
  // and read \xa3b.
  service.Push("u", "/push/kickoutV2",
               "\x82\x01\xa1x\x02\xa3"
               "bye");
  EXPECT_EQ(side->journal.With("kickout", 1), Lines{"kickout bye"});
  EXPECT_EQ(service.WaitFor("/push/kickoutV2 200").size(), 1u);
  EXPECT_FALSE(user->IsLocalLogin());
  End(engine);
}

// What a module sends arrives in the rooms of those who are on the room link.
TEST_F(MessagingBackend, CarriesTheCallsOfModules) {
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);

  // Every answer is read as a SendCommentRsp, whichever call it belongs to, so only the nick of
  // sendComment is compared. The encoder refers to the request, which is gone after the call; Send
  // has to run it before it returns.
  const auto call = [&](std::string_view path, const auto& request) {
    user->Send(
        path, [&](nolm::idl::Encoder& out) { Write(out, request); },
        nolm::idl::Answer(std::function([&](const chat::SendCommentRsp& rsp) {
          journal.Add(Concat("answer ", rsp.comment.creatorNick));
        })),
        [&](const nolm::base::ErrorResult& error) { journal.Add(Concat("failure ", error.code)); });
  };
  call("RoomInteract/enterRoom", room::EnterRoomReq{"lobby", "Alice", "", {}});
  journal.With("answer", 1);
  call("CommentCommon/sendComment", chat::SendCommentReq{"chat-1", "Hello", {}});
  EXPECT_EQ(journal.With("answer", 2)[1], "answer Alice");
  // Bob reads the comment over the room link, which shows that both links lead to the same rooms.
  EXPECT_NE(rooms.Call("bob", "/r/CommentCommon/listComment", R"({"topicId":"chat-1"})").body.find("Hello"),
            std::string::npos);

  call("Nowhere/call", room::EnterRoomReq());
  EXPECT_EQ(journal.With("failure", 1), Lines{"failure 40400"});
  // Leaves one call without an answer. WaitFor counts the enterRoom from above too, so 2 means
  // that this one has arrived.
  service.Disturb("/r/Adaptor/RoomInteract/enterRoom", room_service::Reply::kLose);
  call("RoomInteract/enterRoom", room::EnterRoomReq{"lobby", "Alice", "", {}});
  service.WaitFor("/r/Adaptor/RoomInteract/enterRoom", 2);
  // Somebody is in the middle of a request, and mustn't be the one who waits for the outcomes of all.
  auto agent = std::static_pointer_cast<WQXManagerImpl>(user)->services()->link->GetUserAgent();
  user->End(Note(journal, "left"));
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  // As long as the test holds the user agent the user can't be through with his end. Letting go of
  // it brings "left", and the open call ends as the second failure.
  EXPECT_TRUE(journal.With("left").empty());
  agent = nullptr;
  EXPECT_EQ(journal.With("left", 1), Lines{"left"});
  EXPECT_EQ(journal.With("failure", 2).size(), 2u);
  End(engine);
}

TEST_F(MessagingBackend, SignsTheBeginningOfEveryRequest) {
  const auto engine = StartEngine();
  const auto side = std::make_shared<Side>();
  const auto user = MakeUser(*engine, side);
  SignIn(*user, *side);
  user->Send(
      "RoomInteract/enterRoom",
      [](nolm::idl::Encoder& out) {
        // 3000 characters take the body beyond the 1024 bytes that go into the sign, so signing
        // all of it would give another result.
        Write(out, room::EnterRoomReq{"lobby", std::string(3000, 'x'), "", {}});
      },
      nolm::idl::Answer(std::function([&](const room::EnterRoomRsp&) { journal.Add("answer"); })), nullptr);
  journal.With("answer", 1);
  End(engine);
  std::string nonce;
  for (const char* uri : {"/reg", "/r/Adaptor/RoomInteract/enterRoom"}) {
    const auto request = service.Received(uri)[0];
    const std::string sign = request.metadata.at("sign");
    // For the last field find returns npos. The length is then far too large, and substr stops at
    // the end of the text.
    const auto field = [&](const std::string& name) {
      const auto begin = sign.find(name + "=") + name.size() + 1;
      return sign.substr(begin, sign.find('&', begin) - begin);
    };
    const std::string body = nolm::base::Base64Encode(request.body.substr(0, 1024));
    const std::string text = Concat("daily secret", "device-1", body, field("ts"), field("nonce"));
    EXPECT_EQ(sign, Concat("version=v1&sign=", nolm::base::Md5Hex(text), "&ts=", field("ts"),
                           "&nonce=", field("nonce")));
    // The nonce is the same in both requests, so it isn't drawn anew for each.
    EXPECT_TRUE(nonce.empty() || nonce == field("nonce"));
    nonce = field("nonce");
  }
}

// Engines come and go while their users sign in and call; some end inside a callback of theirs.
TEST_F(MessagingBackend, EveryCallHasOneOutcomeHoweverTheEngineEnds) {
  constexpr int kRounds = 50, kUsers = 3, kCalls = 5;
  std::atomic<int> outcomes = 0;
  for (int round = 0; round < kRounds; ++round) {
    const auto begin = std::chrono::steady_clock::now();
    const auto engine = StartEngine();
    std::vector<std::thread> threads;
    for (int i = 0; i < kUsers; ++i)
      threads.emplace_back([&, i] {
        const auto side = std::make_shared<Side>();
        const auto user = MakeUser(*engine, side, Concat("user-", i));
        user->Login();
        // In every third round the calls go out without waiting for the sign-in, so they may still
        // be queued when the engine ends.
        if (round % 3) side->journal.With("status 4", 1);
        for (int call = 0; call < kCalls; ++call)
          user->Send(
              "RoomOnline/getRoomList", [](nolm::idl::Encoder& out) { Write(out, room::GetRoomListReq()); },
              nolm::idl::Answer(std::function([&](const room::GetRoomListRsp&) { ++outcomes; })),
              [&](const nolm::base::ErrorResult&) { ++outcomes; });
        // Of 50 rounds 10 end with a logout and 10 with the end of the user. With 3 users each
        // that makes 60 lines, the number expected at the bottom.
        if (round % 5 == 0) user->Logout(Note(journal, "out"));
        if (round % 5 == 1) user->End(Note(journal, "left"));
      });
    for (auto& thread : threads) thread.join();
    // Every other engine ends on the thread of its own callbacks. The helper End can't be used
    // there: it waits for "ended", and would do so on the thread it needs. So the waiting is done
    // below, on the test's thread.
    if (round % 2)
      engine->threads()->RunTask(WQXThreadService::CB, [&] { engine->End(Note(journal, "ended")); });
    else
      engine->End(Note(journal, "ended"));
    journal.With("ended", ++ends);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20));
  }
  // 50 rounds of 3 users with 5 calls make 750. A lost outcome would leave fewer, a call with both
  // answer and failure would make more.
  EXPECT_EQ(outcomes, kRounds * kUsers * kCalls);
  EXPECT_EQ(journal.With("out").size() + journal.With("left").size(), 2u * kUsers * kRounds / 5);
}

}  // namespace
}  // namespace tessmar::wqx
