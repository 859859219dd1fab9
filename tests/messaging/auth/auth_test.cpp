// What the sign-in keeps and how often it asks.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "messaging/auth/auth_cache.h"
#include "messaging/auth/wqx_auth_service_impl.h"
#include "messaging/engine/wqx_helpers.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/idl/model.h"
#include "tests/support/full_disk.h"
#include "tests/support/no_new_files.h"
#include "tests/support/temp_folder.h"

namespace tessmar::wqx {
namespace {

// The waits that suffice grow fivefold, 200, 1000, 5000 and 25000, and then stay at 30000 where
// the next step would have been 125000.
TEST(TokenThrottle, AsksLessAndLessOften) {
  TokenThrottle throttle{SignInTimes()};
  std::int64_t now = 1'000'000;
  ASSERT_EQ(throttle.Ask(now), TokenThrottle::kAsk);
  for (const std::int64_t interval : {200, 1000, 5000, 25000, 30000}) {
    throttle.OnAnswer();
    EXPECT_EQ(throttle.Ask(now += interval), TokenThrottle::kAsk) << interval;
  }
  // This refused question doesn't move now, so the 30001 of the next line count from the last
  // question that was granted.
  EXPECT_EQ(throttle.Ask(now + 20000), TokenThrottle::kRefuse);  // nobody has answered
  EXPECT_EQ(throttle.Ask(now += 30001), TokenThrottle::kAskAgain);

  // Who asks too early has to wait, whatever was answered.
  throttle.OnAnswer();
  EXPECT_EQ(throttle.Ask(now + 100), TokenThrottle::kRefuse);
  EXPECT_EQ(throttle.Ask(now + 10000), TokenThrottle::kRefuse);
  EXPECT_EQ(throttle.Ask(now + 31000), TokenThrottle::kAskAgain);
}

TEST(TokenThrottle, WaitsLongerUntilTokensHaveServed) {
  TokenThrottle throttle{SignInTimes()};
  std::int64_t now = 1'000'000;
  for (const std::int64_t pause : {3000, 3000, 5000, 25000, 30000, 30000, 30000}) {
    ASSERT_NE(throttle.Ask(now), TokenThrottle::kRefuse);
    throttle.OnAnswer();
    // The pause follows the larger of 3000 and the intervals of the test above: 200 and 1000 both
    // give 3000, then come 5000, 25000 and 30000.
    EXPECT_EQ(throttle.Pause(), pause);
    now += pause + SignInTimes().ask;
  }
  throttle.OnServed();
  EXPECT_EQ(throttle.Pause(), 3000);
}

TEST(TokenThrottle, ASignInWaitsForTheLastAnswerAloneFiveTimesAMinute) {
  TokenThrottle throttle{SignInTimes()};
  std::int64_t now = 1'000'000;
  ASSERT_EQ(throttle.Ask(now), TokenThrottle::kAsk);
  // The time stands still in this loop, so it is the sign-in that gets the next question through.
  // Each round leaves a new question open, and the sign-in of the next round has to wait for its
  // answer.
  for (int sign_in = 0; sign_in < 5; ++sign_in) {
    throttle.OnSignIn(now);
    EXPECT_EQ(throttle.Ask(now), TokenThrottle::kRefuse);
    EXPECT_FALSE(throttle.IsWanted());
    throttle.OnAnswer();
    EXPECT_TRUE(throttle.IsWanted());
    EXPECT_EQ(throttle.Ask(now), TokenThrottle::kAsk);
  }
  throttle.OnAnswer();
  throttle.Reset();  // a sign-out brings no more
  // Reset doesn't clear the count of sign-ins. At a distance of exactly 60000 the five still fill
  // the minute, and one more lets the next sign-in through.
  throttle.OnSignIn(now += 60000);
  EXPECT_FALSE(throttle.IsWanted());
  throttle.OnSignIn(now += 1);
  EXPECT_TRUE(throttle.IsWanted());
}

TEST(Errors, OfTheLongLinkBecomePublicOnes) {
  const struct {
    const char* code;
    bool local;
    std::int32_t domain, expected;
  } cases[] = {{"-1", true, 0, 100001},        {"-14", true, 0, 100015}, {"-15", true, 0, 100014},
               {"-16", true, 0, -16},          {"-14", false, 1, -14},   {"40100", false, 1, 40100},
               {"SomeName", false, 1, 100010}, {"", true, 0, 100010},    {" 7", true, 0, 100010}};
  // Local errors get domain 0 and some of their codes are translated, the others get domain 1 and
  // keep their number: -14 becomes 100015 only when it is local. Text that isn't a plain number,
  // even with just a leading blank, gives 100010.
  for (const auto& at : cases) {
    nolm::base::ErrorResult error(401, at.code, "reason");
    error.local = at.local;
    const WQXError made = WQXErrorHelper::ConvertToWQXErrorFromNolmError(&error);
    EXPECT_EQ(made.domain, at.domain) << at.code;
    EXPECT_EQ(made.code, at.expected) << at.code;
    EXPECT_EQ(made.reason, "reason");
  }
  EXPECT_EQ(WQXErrorHelper::ConvertToWQXErrorFromNolmError(nullptr).code, 3);
}

TEST(AuthCache, KeepsTheTokensOfTwentyUsers) {
  const TempFolder folder;
  const std::string file = folder.path + "/" + AuthCacheAccessor::kFile;
  const AuthCacheAccessor cache(folder.path);
  // Counting from 10 gives every name two digits, so that their order as text is the order of
  // their numbers. That matters below, where entries of the same second compete for their place.
  const auto user = [](int number) { return WQXUserId{nolm::base::Concat("user-", 10 + number), "d"}; };
  WQXAuthTokenExpiredReason reason;
  const auto access = [&](const WQXUserId& id) {
    const auto token = cache.GetAuthToken(id, &reason);
    return token ? token->accessToken + " " + token->refreshToken : nolm::base::Concat("reason ", reason);
  };
  EXPECT_EQ(access(user(0)), "reason 1");
  // One user more than the cache holds, so the last call has to push one out.
  for (int i = 0; i < 21; ++i)
    EXPECT_TRUE(cache.SetAuthToken(user(i), {nolm::base::Concat("access-", i), "r"}));
  EXPECT_EQ(access(user(20)), "access-20 r");
  EXPECT_EQ(access(user(1)), "access-1 r");
  EXPECT_EQ(access(user(0)), "reason 1");  // the oldest, or the first of them
  // The domain belongs to the key, so the same uid in another domain finds nothing.
  EXPECT_EQ(access({"user-11", "other"}), "reason 1");

  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  // What is on the disk is the packed content XORed with the file's own name, repeated. The first
  // byte is therefore 0x81 ^ 'k', which is 0xEA.
  const std::string bytes = *nolm::base::ReadFile(file);
  EXPECT_EQ(bytes.find("access"), std::string::npos);
  EXPECT_EQ(bytes[0], '\x81' ^ 'k');

  EXPECT_TRUE(cache.RemoveAuthToken(user(1)));
  EXPECT_EQ(access(user(1)), "reason 1");
  // An entry without an access token is found but doesn't count, which is reason 2 and not the 1
  // of a missing entry.
  EXPECT_TRUE(cache.SetAuthToken(user(2), {"", "r"}));
  EXPECT_EQ(access(user(2)), "reason 2");

  // A damaged file reads as one without tokens. Removing from it succeeds and leaves it as it is,
  // and the next token that is set replaces it.
  ASSERT_TRUE(nolm::base::ReplaceFile(file, "damaged"));
  EXPECT_EQ(access(user(3)), "reason 1");
  EXPECT_TRUE(cache.RemoveAuthToken(user(3)));
  EXPECT_EQ(nolm::base::ReadFile(file), "damaged");
  EXPECT_TRUE(cache.SetAuthToken(user(4), {"new", "r"}));
  EXPECT_EQ(access(user(4)), "new r");

  EXPECT_TRUE(cache.SetAuthToken(user(5), {"new", "r"}));
  {
    const NoNewFiles shortage;
    // Another accessor removes the entry, and the first one must notice, so neither may answer
    // from a copy of its own.
    EXPECT_TRUE(AuthCacheAccessor(folder.path).RemoveAuthToken(user(5)));
  }
  EXPECT_EQ(access(user(5)), "reason 1");

  EXPECT_TRUE(cache.SetAuthToken(user(4), {"new", "r"}));
  {
    const FullDisk full;
    EXPECT_TRUE(cache.RemoveAuthToken(user(4)));
  }
  EXPECT_EQ(access(user(4)), "reason 1");
}

TEST(AuthCache, TokensCountForThirtyDaysOfTheWallClock) {
  // Writes the file by hand, since SetAuthToken has no parameter for the time. The structs have to
  // pack into the same layout as the cache's own content.
  struct Entry {
    nolm::idl::StringMap values;
  };
  struct Content {
    std::map<std::string, Entry> users;
  } content;
  constexpr std::int64_t kDay = 24 * 3600;
  const auto add = [&](const std::string& uid, std::int64_t age) {
    // The file keeps seconds, hence the division. A negative age gives a time in the future.
    const std::string time = nolm::base::Concat(TimeUtil::GetTimeStamp() / 1000 - age);
    content.users[uid + "@d"].values = {{"access_token", "a"}, {"refresh_token", "r"}, {"token_time", time}};
  };
  add("young", 29 * kDay);
  add("old", 31 * kDay);
  // These have signed in before the clock was set back.
  for (int i = 10; i < 28; ++i) add(nolm::base::Concat("later-", i), -400 * kDay);
  std::string bytes;
  nolm::idl::Pack(content, &bytes);
  const std::string_view key = AuthCacheAccessor::kFile;
  // XOR undoes itself, so the cache gets the packed bytes back by the same step.
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= key[i % key.size()];
  const TempFolder folder;
  ASSERT_TRUE(nolm::base::ReplaceFile(folder.path + "/" + AuthCacheAccessor::kFile, bytes));

  const AuthCacheAccessor cache(folder.path);
  const auto reason = [&cache](const std::string& uid) {
    // Nothing is set here, so GetAuthToken has to write the reason on success too, as 0.
    WQXAuthTokenExpiredReason reason;
    cache.GetAuthToken({uid, "d"}, &reason);
    return reason;
  };
  EXPECT_EQ(reason("young"), 0);
  EXPECT_EQ(reason("old"), 2);
  EXPECT_EQ(reason("later-10"), 0);
  // The 18 later ones, young and old make 20, so this one needs a place. Times in the future don't
  // protect an entry, though it still counts until then.
  EXPECT_TRUE(cache.SetAuthToken({"new", "d"}, {"a", "r"}));
  EXPECT_EQ(reason("later-10"), 1);  // the one to go for it
  EXPECT_EQ(reason("young"), 0);
}

}  // namespace
}  // namespace tessmar::wqx
