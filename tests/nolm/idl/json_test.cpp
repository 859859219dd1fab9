// The JSON forms: by name for the room service, whose peers write leniently, and by index for our own files.
#include <gtest/gtest.h>

#include <locale>
#include <utility>

#include "tests/nolm/idl/models.h"

namespace nolm::idl {
namespace {

using namespace std::string_literals;

// Compares the JSON of small models with exact texts, in both directions. ToJsonString and
// FromJsonString use field names and accept loosely typed input, while ToJson and FromJson use
// field positions and insist on the right type. The reading tests work through tables of inputs,
// where a refusal is a result like any other.
template <class M>
std::string Json(const M& model) {
  std::string text;
  ToJsonString(model, &text);
  return text;
}

struct Pane {
  float x = 0;
  std::int32_t order = 0;
  std::string user;

  // The member user appears as "userId" in both directions.
  static constexpr Rename renames[] = {{"user", "userId"}};
};
struct Layout {
  std::string id;
  std::vector<Pane> panes;
};

// Under this locale a stream prints 0.25 as "0,25" and 1920 as "1.920", neither of which JSON
// would read as that number.
struct DecimalComma : std::numpunct<char> {
  char do_decimal_point() const override { return ','; }
  char do_thousands_sep() const override { return '.'; }
  std::string do_grouping() const override { return "\3"; }
};

TEST(Json, WritesEveryFieldWhateverTheLocale) {
  // The locale owns the facet and deletes it with its last copy. The global locale is shared by
  // the whole process, so the former one is put back below; a failed EXPECT does not leave the
  // function before that.
  const std::locale before = std::locale::global(std::locale(std::locale::classic(), new DecimalComma));
  // The product 1e10f * 1e30f overflows to infinity, which JSON cannot express, so 0 is written.
  // Other floats get six significant digits: 1234567 becomes 1.23457e+06.
  EXPECT_EQ(
      Json(Layout{"c", {{0.25f, 1920, "u"}, {1234567, -1, ""}, {1e-5f, 0, ""}, {1e10f * 1e30f, 0, ""}}}),
      R"({"id":"c","panes":[{"x":0.25,"order":1920,"userId":"u"},{"x":1.23457e+06,"order":-1,"userId":""},)"
      R"({"x":1e-05,"order":0,"userId":""},{"x":0,"order":0,"userId":""}]})");
  std::locale::global(before);

  EXPECT_EQ(Json(Point{}), R"({"pts":0,"topic":""})");
  // 2^53 + 1 is the first whole number that a double cannot hold, so a detour through double would
  // end in 2 instead of 3.
  EXPECT_EQ(Json(One<std::int64_t>{(1LL << 53) + 1}), R"({"value":9007199254740993})");
  EXPECT_EQ(Json(One<std::string>{"\"\\\n\0/é\x7f"s}), "{\"value\":\"\\\"\\\\\\n\\u0000/é\x7f\"}");
  EXPECT_EQ(Json(One<StringMap>{{{"b", "2"}, {"a", "1"}}}), R"({"value":{"a":"1","b":"2"}})");

  struct Empty {};
  EXPECT_EQ(Json(Empty{}), "{}");
  // The text is appended to, so the bracket already there has to survive.
  std::string text = "[";
  ToJsonString(One<bool>{true}, &text);
  EXPECT_EQ(text, R"([{"value":true})");
}

TEST(Json, ReadsNumbersAndFlagsAsPeersWriteThem) {
  struct Users {
    std::int32_t total = 0;
    std::vector<Pane> list;
    bool more = false;
  };
  // The first of two equal fields counts, and names are matched by case. An empty text is 0 where
  // a blank one is refused. An object in place of a list gives its values, and the 7 in a list
  // becomes a Pane with defaults, hence 3 entries. The last two cases nest a million deep, which
  // one stack frame per level could hardly survive.
  const std::pair<std::string, std::string> cases[] = {
      // "total/users/more", or refused
      {"{}", "0/0/0"},
      {"\xEF\xBB\xBF {} ", "0/0/0"},
      {"[1,[],null]", "0/0/0"},
      {"null", "0/0/0"},
      {R"({"total":12,"more":true,"list":[{},{"userId":5},7]})", "12/3/1"},
      {R"({"total":" 12 ","more":"1","x":[{}]})", "12/0/1"},
      {R"({"total":"","more":{},"list":null})", "0/0/0"},
      {R"({"total":1,"total":2,"Total":3})", "1/0/0"},
      {R"({"list":{"a":{},"b":{}},"more":0})", "0/2/0"},
      {R"({"total":-2147483648})", "-2147483648/0/0"},
      {R"({"total":2147483648})", "refused"},
      {R"({"total":12.0})", "refused"},
      {R"({"total":1e3})", "refused"},
      {R"({"total":null})", "refused"},
      {R"({"total":true})", "refused"},
      {R"({"total":[1]})", "refused"},
      {R"({"total":" "})", "refused"},
      {R"({"more":2})", "refused"},
      {R"({"more":"yes"})", "refused"},
      {"", "refused"},
      {" ", "refused"},
      {"{} x", "refused"},
      {"{}\0"s, "refused"},
      {"{'total':1}", "refused"},
      {"{\"x\":\"\n\"}", "refused"},
      {"{\"x\":\"\xff\"}", "refused"},
      {std::string(1000000, '['), "refused"},
      {std::string(1000000, '[') + std::string(1000000, ']'), "0/0/0"}};
  for (const auto& [text, want] : cases) {
    Users users;
    const std::string got = !FromJsonString(text, &users)
                                ? "refused"
                                : std::to_string(users.total) + "/" + std::to_string(users.list.size()) +
                                      "/" + std::to_string(users.more);
    // Only 80 characters are shown, as some inputs are a million long or more.
    EXPECT_EQ(got, want) << text.substr(0, 80);
  }

  // A number too small for a float becomes 0, but one too large, such as 1e39, is refused below.
  const std::pair<std::string, float> reals[] = {{"\"-1.5e2\"", -150}, {"1e-99", 0}, {"7", 7}};
  for (const auto& [text, want] : reals) {
    One<float> real;
    EXPECT_TRUE(FromJsonString("{\"value\":" + text + "}", &real)) << text;
    EXPECT_EQ(real.value, want);
  }
  for (const char* const text : {"1e39", "\"inf\"", "\"nan\"", "\"1,5\""}) {
    One<float> real;
    EXPECT_FALSE(FromJsonString("{\"value\":"s + text + "}", &real)) << text;
  }
}

TEST(Json, TextsTakeAnyScalarAsItWasWritten) {
  One<StringList> list;
  // The surrogate pair becomes a single character, and 1.50 keeps its final zero because the text
  // is not made from a number. Objects and arrays leave an empty entry, so later entries keep
  // their places.
  EXPECT_TRUE(FromJsonString(R"({"value":["\u00e9\ud83d\ude00",1.50,true,null,{"a":1},[]]})", &list));
  EXPECT_EQ(list.value, (StringList{"é😀", "1.50", "true", "null", "", ""}));

  One<StringMap> map;  // the last of equal keys stays
  EXPECT_TRUE(FromJsonString(R"({"value":{"b":1,"a":"x","b":"y"}})", &map));
  EXPECT_EQ(map.value, (StringMap{{"a", "x"}, {"b", "y"}}));
}

TEST(IndexJson, HoldsTheFieldsThatAreSetInTheirOwnTypes) {
  // Keys are positions counted from 0, unlike in MessagePack, where they start at 1. The unset
  // name leaves a gap at "2", so a member put in between would shift the meaning of files already
  // written.
  struct Domain {
    ModelValue<std::int64_t> expire;
    ModelValue<StringList> addresses;
    ModelValue<std::string> name;
    ModelValue<std::vector<Point>> suites;
    ModelValue<std::int64_t> refreshed;
  };
  const auto written = [](const Domain& domain) {
    std::string text;
    ToJson(domain, &text);
    return text;
  };
  Domain domain;
  EXPECT_EQ(written(domain), "{}");
  domain.expire = 600;
  domain.addresses = StringList{"tls://1.2.3.4:443?t=0"};
  domain.suites = std::vector<Point>{{{}, {"s"}}};
  domain.refreshed = (1LL << 53) + 1;
  const std::string text = R"({"0":600,"1":["tls://1.2.3.4:443?t=0"],"3":[{"1":"s"}],"4":9007199254740993})";
  EXPECT_EQ(written(domain), text);

  Domain back;
  EXPECT_TRUE(FromJson(text, &back));
  // Domain has no comparison, so the copy is judged by what it writes.
  EXPECT_EQ(written(back), text);
  for (const char* const wrong :
       {"", "[]", R"({"0":"600"})", R"({"0":1.5})", R"({"1":{}})", R"({"2":1})", R"({"3":[1]})"})
    EXPECT_FALSE(FromJson(wrong, &back)) << wrong;
}

}  // namespace
}  // namespace nolm::idl
