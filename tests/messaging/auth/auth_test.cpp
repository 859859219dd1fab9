// What the sign-in keeps and how often it asks.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "messaging/auth/auth_cache.h"
#include "messaging/auth/wqx_auth_service_impl.h"
#include "messaging/engine/wqx_helpers.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "tests/support/temp_folder.h"

namespace tessmar::wqx {
namespace {

TEST(TokenThrottle, AsksLessAndLessOften) {
  TokenThrottle throttle{SignInTimes()};
  std::int64_t now = 1'000'000;
  ASSERT_EQ(throttle.Ask(now), TokenThrottle::kAsk);
  for (const std::int64_t interval : {200, 1000, 5000, 25000, 30000}) {
    throttle.OnAnswer();
    EXPECT_EQ(throttle.Ask(now += interval), TokenThrottle::kAsk) << interval;
  }
  EXPECT_EQ(throttle.Ask(now + 20000), TokenThrottle::kRefuse);  // nobody has answered
  EXPECT_EQ(throttle.Ask(now += 30001), TokenThrottle::kAskAgain);

  // Who asks too early has to wait, whatever was answered.
  throttle.OnAnswer();
  EXPECT_EQ(throttle.Ask(now + 100), TokenThrottle::kRefuse);
  EXPECT_EQ(throttle.Ask(now + 10000), TokenThrottle::kRefuse);
  EXPECT_EQ(throttle.Ask(now + 31000), TokenThrottle::kAskAgain);
}

TEST(Errors, OfTheLongLinkBecomePublicOnes) {
  const struct {
    const char* code;
    bool local;
    std::int32_t domain, expected;
  } cases[] = {{"-1", true, 0, 100001},        {"-14", true, 0, 100015}, {"-15", true, 0, 100014},
               {"-16", true, 0, -16},          {"-14", false, 1, -14},   {"40100", false, 1, 40100},
               {"SomeName", false, 1, 100010}, {"", true, 0, 100010},    {" 7", true, 0, 100010}};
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
  const auto user = [](int number) { return WQXUserId{nolm::base::Concat("user-", 10 + number), "d"}; };
  WQXAuthTokenExpiredReason reason;
  const auto access = [&](const WQXUserId& id) {
    const auto token = cache.GetAuthToken(id, &reason);
    return token ? token->accessToken + " " + token->refreshToken : nolm::base::Concat("reason ", reason);
  };
  EXPECT_EQ(access(user(0)), "reason 1");
  for (int i = 0; i < 21; ++i)
    EXPECT_TRUE(cache.SetAuthToken(user(i), {nolm::base::Concat("access-", i), "r"}));
  EXPECT_EQ(access(user(20)), "access-20 r");
  EXPECT_EQ(access(user(1)), "access-1 r");
  EXPECT_EQ(access(user(0)), "reason 1");  // the oldest, or the first of them
  EXPECT_EQ(access({"user-11", "other"}), "reason 1");

  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  const std::string bytes = *nolm::base::ReadFile(file);
  EXPECT_EQ(bytes.find("access"), std::string::npos);
  EXPECT_EQ(bytes[0], '\x81' ^ 'k');

  EXPECT_TRUE(cache.RemoveAuthToken(user(1)));
  EXPECT_EQ(access(user(1)), "reason 1");
  EXPECT_TRUE(cache.SetAuthToken(user(2), {"", "r"}));
  EXPECT_EQ(access(user(2)), "reason 2");

  ASSERT_TRUE(nolm::base::ReplaceFile(file, "damaged"));
  EXPECT_EQ(access(user(3)), "reason 1");
  EXPECT_TRUE(cache.RemoveAuthToken(user(3)));
  EXPECT_EQ(nolm::base::ReadFile(file), "damaged");
  EXPECT_TRUE(cache.SetAuthToken(user(4), {"new", "r"}));
  EXPECT_EQ(access(user(4)), "new r");
}

}  // namespace
}  // namespace tessmar::wqx
