// Dynamic values and their JSON form.
#include "platform/value.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/json.h"

namespace platform {
namespace {

// Checks how dynamic values convert and how they become JSON and come back. Conversions never
// throw here: a number is cut or limited to the range of the target, and what is no number gives
// the fallback. ParseJson gives nothing for a text it refuses, while ToJson writes null for what
// JSON can't hold.
TEST(ValueTest, ConvertsNumbersOnly) {
  EXPECT_EQ(Value(2.9).ToInt(), 2);
  EXPECT_EQ(Value(1e300).ToInt(), std::numeric_limits<std::int64_t>::max());
  EXPECT_EQ(Value(-1e300).ToInt(), std::numeric_limits<std::int64_t>::min());
  EXPECT_EQ(Value(std::nan("")).ToInt(7), 7);
  EXPECT_TRUE(Value(0.5).ToBool());
  EXPECT_EQ(Value("12").ToInt(7), 7);
  EXPECT_EQ(Value(12).ToText(), "");
  EXPECT_TRUE(Value("text").Is<std::string>());  // not a bool
}

TEST(ValueTest, ADictionaryKeepsTheOrderOfItsKeys) {
  Dict info{{"type", 1}, {"id", "b"}, {"data", nullptr}};
  // A key that exists keeps its place and only changes its value; a new one goes to the end.
  info.Set("type", 2);
  info.Set("new", 3.5);
  std::string keys;
  for (const auto& [key, value] : info) keys += key + " ";
  EXPECT_EQ(keys, "type id data new ");
  EXPECT_EQ(info["id"].ToText(), "b");
  EXPECT_TRUE(info["missing"].IsNothing());
  // The order counts for the walk through the keys, but not for equality.
  EXPECT_EQ(info, (Dict{{"new", 3.5}, {"id", "b"}, {"data", {}}, {"type", 2}}));
}

TEST(JsonTest, GoesBothWays) {
  const std::string text =
      R"({"a":[1,-9223372036854775808,9007199254740993,0.5,true,null,"ü\u0000\n"],"b":{},"c":[[]]})";
  const auto value = ParseJson(text);
  ASSERT_TRUE(value);
  // This is 2^53 + 1, which a double can't hold, so whole numbers must not pass through one.
  EXPECT_EQ(value->ToDict()["a"].ToList()[2].ToInt(), 9007199254740993);
  EXPECT_EQ(ToJson(*value), text);
  EXPECT_EQ(testing::PrintToString(*value), text);  // what a failed test shows
  EXPECT_EQ(testing::PrintToString(value->ToDict()), text);
  // The first number is too large for 64 signed bits and becomes the nearest double, 2^64; the
  // last is too small and becomes 0.
  const std::pair<const char*, double> numbers[] = {
      {"18446744073709551615", 0x1p64},   {"0e93", 0},      {"-0.0e40", 0},
      {"0.30000000000000004", 0.1 + 0.2}, {"-25E-1", -2.5}, {"1e-400", 0}};
  for (const auto& [number, value] : numbers) EXPECT_EQ(ParseJson(number)->ToDouble(7), value) << number;
  // Three bytes that are no UTF-8 give three replacement characters, one for each.
  EXPECT_EQ(ToJson(List{Bytes{1}, INFINITY, "a\xff\xe2\x82", Function()}),
            "[null,null,\"a\uFFFD\uFFFD\uFFFD\",null]");
}

TEST(JsonTest, RefusesWhatIsNoJson) {
  for (std::string_view text :
       {"", " ", "{", "[1,]", "{\"a\"}", "1 2", "nul", "\"\xff\"", "[1] x", "1e999", "9e308"}) {
    EXPECT_FALSE(ParseJson(text)) << text;
  }
  // The length of 2 makes the zero byte part of the text, where it is refused like any other rest.
  EXPECT_FALSE(ParseJson(std::string_view("1\0", 2)));
  EXPECT_TRUE(ParseJson(" [1]\n"));
}

TEST(JsonTest, BoundsHostileTexts) {
  const auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_EQ(ToJson(*ParseJson(nested(100))), nested(100));
  EXPECT_FALSE(ParseJson(nested(101)));
  EXPECT_FALSE(ParseJson(std::string(1'000'000, '[')));

  std::string many = "{";
  // Each of the 50,000 keys comes twice, and the later value wins: "7" gets 7 first and then
  // 50,007.
  for (int i = 0; i < 100'000; ++i)
    many += "\"" + std::to_string(i % 50'000) + "\":" + std::to_string(i) + ",";
  // Replaces the last comma.
  many.back() = '}';
  const auto value = ParseJson(many);  // in far less than the minutes of comparing each key with each
  ASSERT_TRUE(value);
  EXPECT_EQ(value->ToDict().size(), 50'000u);
  EXPECT_EQ(value->ToDict()["7"].ToInt(), 50'007);

  Value deep;
  // Writing stops at the same depth of 100, with null in place of what lies deeper.
  for (int i = 0; i < 200; ++i) deep = List{std::move(deep)};
  EXPECT_EQ(ToJson(deep), std::string(100, '[') + "null" + std::string(100, ']'));
}

}  // namespace
}  // namespace platform
