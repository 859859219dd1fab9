// Texts, numbers, digests and addresses.
#include "nolm/base/text.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <limits>
#include <regex>
#include <set>

#include "nolm/base/crypto.h"
#include "nolm/base/uri.h"

namespace nolm::base {
namespace {

using namespace std::string_literals;

// Checks conversions between values and text: numbers, formats, digests, Base64, URL escapes and
// addresses. Most tests walk a table of inputs and expected results, with the input as the failure
// message, so a new case is usually one more row. Failing input matters as much as good input,
// since several functions still write a value when they report failure. The exit test runs in a
// child process, because it ends the process it runs in.
TEST(Text, ParseIntWritesTheLeadingNumberAndTellsWhetherThatWasAll) {
  constexpr auto kMin = std::numeric_limits<std::int32_t>::min();
  constexpr auto kMax = std::numeric_limits<std::int32_t>::max();
  // The value is written even when whole is false: "7x" gives 7, and text without a leading number
  // gives 0. Numbers out of range stop at the nearest limit, so 2147483648 becomes kMax and isn't
  // whole.
  const struct {
    std::string_view text;
    std::int32_t value;
    bool whole;
  } cases[] = {{"", 0, false},
               {"7", 7, true},
               {" 7", 7, false},
               {"7 ", 7, false},
               {"+7", 7, true},
               {"-7", -7, true},
               {"7x", 7, false},
               {"-", 0, false},
               {"+-7", 0, false},
               {"x7", 0, false},
               {"-2147483648", kMin, true},
               {"2147483648", kMax, false},
               {"-99999999999999999999x", kMin, false}};
  for (const auto& [text, value, whole] : cases) {
    // Starts at 5, which no row expects, so a value left unwritten shows up.
    std::int32_t got = 5;
    EXPECT_EQ(ParseInt(text, &got), whole) << text;
    EXPECT_EQ(got, value) << text;
  }
  EXPECT_EQ(ToInt<std::int64_t>("99999999999999999999"), std::numeric_limits<std::int64_t>::max());
}

TEST(Text, FormatsTakeAnyTypeOfValue) {
  // A placeholder without an argument yields nothing: "%f %d%% %d" with 0.5 and 3 ends in a space.
  // A lone percent sign stays as it is, and its argument is left out.
  const struct {
    std::string got, want;
  } cases[] = {{Concat("a", 1, 'b', true, 0.25, -5LL), "a1b10.25-5"},
               {TextF("%@(%x)", "lost", 0x1010550), "lost(1010550)"},
               {TextF("%s-%X", "p"s, -1), "p-FFFFFFFF"},
               {TextF("%02d:%5lld|%016llx", 7, 42LL, 0xabcdefULL), "07:   42|0000000000abcdef"},
               {TextF("%f %d%% %d", 0.5f, 3), "0.500000 3% "},
               {TextF("%", 1), "%"}};
  for (const auto& [got, want] : cases) EXPECT_EQ(got, want);
}

TEST(Text, SecretsAndForeignTextsAreFitForLogs) {
  EXPECT_EQ(Digest("abc"), "(md5)900150983cd24fb0d6963f7d28e17f72");
  // The s suffix keeps the text going past its NUL. The four control characters become question
  // marks, while the bytes of the é stay.
  EXPECT_EQ(Printable("a\r\n\0\x7f é"s), "a???? é");
}

TEST(Crypto, KnownValues) {
  EXPECT_EQ(Md5Hex(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(HexDump(HmacSha1("key", "The quick brown fox jumps over the lazy dog")),
            "de7c9b85b8b78aa6bc8a7a36f70a90701c9db4d9");
  EXPECT_EQ(HexDump(HmacSha1("", "")), "fbdb1d1b18aa6c08324b7d64b71fb76370690e1d");
  // Covers the three paddings: one byte left over gives two equals signs, two bytes give one, and
  // full groups of three give none.
  const std::pair<std::string_view, std::string> cases[] = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(Base64Encode(bytes), text);
}

TEST(Crypto, WorksUntilTheProcessHasEnded) {
  const auto exit = [] {
    // Exit handlers run in reverse order of registration. This one replaces the exit code 2 with 0
    // if the digest still works by then.
    std::atexit([] { _exit(Md5Hex("").empty() ? 1 : 0); });  // behind all that is registered from here on
    Md5Hex("");
    std::exit(2);
  };
  EXPECT_EXIT(exit(), testing::ExitedWithCode(0), "");
}

TEST(Crypto, UrlTexts) {
  // A space is written as %20, yet a plus sign is read as a space too, so the two functions aren't
  // exact mirrors.
  EXPECT_EQ(UrlEncode("a b+/é~"), "a%20b%2B%2F%C3%A9~");
  EXPECT_EQ(UrlDecode("a%20b+%c3%A9"), "a b+é");
  for (const char* const bad : {"", "%", "%2", "a%2", "%g0", "%0g"})
    EXPECT_EQ(UrlDecode(bad), std::nullopt) << bad;
}

TEST(Crypto, RandomValues) {
  // The fixed 4 and the digit from 8 to b are the version and variant of a random UUID.
  const std::regex guid("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
  EXPECT_TRUE(std::regex_match(GenerateGUID(), guid));
  EXPECT_NE(GenerateGUID(), GenerateGUID());

  std::set<int> seen;
  // The upper bound is excluded unless both bounds are equal: -1 and 2 give -1, 0 or 1, while 5
  // and 5 give 5. Reversed bounds give 0.
  for (int i = 0; i < 1000; ++i) seen.insert(RandomInt(-1, 2));
  EXPECT_EQ(seen, (std::set<int>{-1, 0, 1}));
  EXPECT_EQ(RandomInt(5, 5), 5);
  EXPECT_EQ(RandomInt(5, 4), 0);
}

TEST(Uri, ReadsAndWritesAddresses) {
  // The dump leaves out port 443, user, password and fragment, and sorts parameters by name while
  // values of one name keep their order. In the last row the empty parts, the nameless value and
  // the undecodable %g0 disappear.
  const struct {
    std::string_view text;
    bool ok;
    std::string host;
    int port;
    std::string dump;
  } cases[] = {{"tls://h", true, "h", 443, "tls://h"},
               {"TLS://h", true, "h", 443, "TLS://h"},
               {"tcp://h:8080/p", true, "h", 8080, "tcp://h:8080/p"},
               {"tls://[::1]:443?t=1", true, "::1", 443, "tls://[::1]?t=1"},
               {"tls://[::1]", false, "::1", 443, "tls://[::1]"},
               {"h:443", false, "h", 443, "://h:443"},
               {"tls://h:0", false, "h", 443, "tls://h"},
               {"tls://h:x", false, "h", 443, "tls://h"},
               {"tls://", false, "", 443, "tls://"},
               {"tls://u:p@h:1/p?b=2&a=%20b&&=x&bad=%g0&a=c#f", true, "h", 1, "tls://h:1/p?a=%20b&a=c&b=2"}};
  for (const auto& [text, ok, host, port, dump] : cases) {
    Uri uri;
    EXPECT_EQ(uri.Parse(text), ok) << text;
    EXPECT_EQ(uri.host, host) << text;
    EXPECT_EQ(uri.port, port) << text;
    EXPECT_EQ(uri.Dumps(), dump) << text;
  }

  Uri uri("tls://u:p@h/?a=1&a=2#f");
  EXPECT_EQ(uri.user + uri.password + uri.fragment + uri.GetParameter("a") + uri.GetParameter("b", "none"),
            "upf1none");
  // Replaces both earlier values of a, not just the first.
  uri.SetParameter("a", "3 4");
  EXPECT_EQ(uri.Dumps(), "tls://h/?a=3%204");
}

}  // namespace
}  // namespace nolm::base
