// Searching Chinese names by pinyin, and numbers by their ends.
#include "sqlite-ext/tokenizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "sqlite-ext/pinyin.h"
#include "tests/sqlite-ext/sql.h"

namespace {

// Each test gets a database of its own in memory. It is a member, so it is open before the
// constructor's body registers the tokenizer with it.
class TokenizerTest : public testing::Test {
 protected:
  TokenizerTest() { EXPECT_EQ(sqlite3_init_fts_mobile_tokenizer(db.get()), SQLITE_OK); }

  const Database db = Open(":memory:");
};

// The tokens in order, a "+" before those that share the place of the one before.
std::string Tokens(sqlite3* db, std::vector<const char*> options, int column, int flags, std::string text) {
  fts5_api* const api = fts5_api_from_db(db);
  void* context = nullptr;
  fts5_tokenizer mobile;
  Fts5Tokenizer* tokenizer = nullptr;
  EXPECT_EQ(api->xFindTokenizer(api, "mobile", &context, &mobile), SQLITE_OK);
  if (mobile.xCreate(context, options.data(), int(options.size()), &tokenizer) != SQLITE_OK) return "error";
  // xTokenize has no parameter for the column, so the tokenizer finds it through this pointer. The
  // first two members must keep their order and types; the tokens behind them are the test's own.
  struct {  // as FTS5's begins
    void* storage;
    int column;
    std::string tokens;
  } document{nullptr, column, ""};
  // Flags are set for a token that shares its place with the one before, which is what lets a
  // search for either find the same spot.
  const auto add = [](void* out, int flags, const char* token, int size, int, int) {
    std::string& tokens = static_cast<decltype(document)*>(out)->tokens;
    tokens += (tokens.empty() ? "" : " ") + std::string(flags ? "+" : "") + std::string(token, size);
    return SQLITE_OK;
  };
  EXPECT_EQ(mobile.xTokenize(tokenizer, &document, flags, text.data(), int(text.size()), add), SQLITE_OK);
  mobile.xDelete(tokenizer);
  return document.tokens;
}

TEST_F(TokenizerTest, CutsTextsByTheKindOfTheirColumn) {
  // The kinds go by column: 0 is a name, 1 a number, 3 is "one" and 4 is "none". Column 2, left
  // empty, and column 5, beyond the list, are cut like those of a table without kinds.
  const std::vector<const char*> none, kinds = {"Fields_Explain", "name,number,,one,none"};
  const int kDocument = FTS5_TOKENIZE_DOCUMENT, kQuery = FTS5_TOKENIZE_QUERY;
  // In names, 世 joins a run as shi, sh or s and 界 as jie or j, which makes 3 * 2 = 6 combinations
  // at the place of 界. Numbers lose all but their digits and give every ending down to four
  // digits, while a shorter one stays whole. The limit of 64 bytes counts the spaces, too: 61 + 3
  // pass, 62 + 3 give nothing. Queries get no pinyin, since the index already holds it.
  const struct {
    std::vector<const char*> options;
    int column, flags;
    std::string text, tokens;
  } cases[] = {
      {none, 0, kDocument, "Hello 世界", "hello 世 界"},
      {none, 0, kDocument, "foo_bar café, abc中abc", "foo_bar caf e abc 中 abc"},
      {none, 0, kDocument, "a\xFF\x80\xE4", "a"},  // broken UTF-8
      {{"remove_diacritics", "0", "tokenchars", "-¿", "separators", "_中"},
       0,
       kDocument,
       "a-b_É¿中",
       "a-b é ¿"},
      {{"remove_diacritics", "2"}, 0, kDocument, "", "error"},
      {{"categories", "L*"}, 0, kDocument, "", "error"},
      {{"tokenchars"}, 0, kDocument, "", "error"},
      {kinds, 0, kDocument, "Hello 世界",
       "hello 世 +s +sh +shi 界 +j +ji +jie +shijie +shij +shjie +shj +sjie +sj"},
      {kinds, 0, kDocument, "乐,阿", "乐 +l +le +y +yu +yue 阿 +a +e"},  // no run over a comma
      {kinds, 0, FTS5_TOKENIZE_AUX, "世界", "世 界"},
      {kinds, 1, kDocument, "(012) 345-6789",
       "0123456789 +123456789 +23456789 +3456789 +456789 +56789 +6789"},
      {kinds, 1, kDocument, std::string(61, ' ') + "123", "123"},
      {kinds, 1, kDocument, std::string(62, ' ') + "123", ""},
      {kinds, 2, kDocument, "世-界", "世 界"},
      {kinds, 3, kDocument, "Beijing Road", "beijing road"},
      {kinds, 4, kDocument, "Beijing Road", ""},
      {kinds, 5, kDocument, "世", "世"},
      {kinds, 0, kQuery, "Hello, World世界!", "hello, world 世 界 !"},
      {kinds, 0, kQuery | FTS5_TOKENIZE_PREFIX, "Hello, World", "hello world"},
  };
  for (const auto& [options, column, flags, text, tokens] : cases)
    EXPECT_EQ(Tokens(db.get(), options, column, flags, text), tokens) << text;

  // Tokens hold no spaces themselves, so there is one more token than there are spaces.
  const auto count_of = [&](int characters, const char* character = "世") {
    std::string text;
    while (characters--) text += character;
    text = Tokens(db.get(), kinds, 0, kDocument, text);
    return std::count(text.begin(), text.end(), ' ') + 1;
  };
  // Each 世 gives four tokens: itself, s, sh and shi. Runs of two to five characters add 3^2 = 9,
  // 27, 81 and 243 combinations at 63, 62, 61 and 60 places. Together that is 22,018.
  EXPECT_EQ(count_of(64), 64 * 4 + 63 * 9 + 62 * 27 + 61 * 81 + 60 * 243);
  EXPECT_EQ(count_of(65), 65 * 4) << "so long a run gets no combinations";
  // There are 63 + 62 + 61 + 60 = 246 runs. The bound allows each of them 1000 combinations and
  // each character 50 tokens, where eight readings could multiply far beyond that.
  EXPECT_LT(count_of(64, "擖"), 64 * 50 + 246 * 1000) << "with eight readings each";
}

TEST_F(TokenizerTest, SearchesWhatATableHoldsNow) {
  EXPECT_EQ(Sql(db,
                "CREATE VIRTUAL TABLE t USING fts5(n, p, tokenize=\"mobile fields_explain 'name,number'\");"
                "INSERT INTO t VALUES ('Hello 世界', '12-3456-7890'), (NULL, NULL), ('张三', 13912345678),"
                "                     ('', 'none')"),
            "");
  // The inner double quotes make the text a phrase, so FTS5 doesn't read it as query syntax.
  const auto find = [&](const std::string& text) {
    return Sql(db, "SELECT rowid FROM t WHERE t MATCH '\"" + text + "\"'");
  };
  // Only "s" finds row 3 as well, because the name there ends in 三, san.
  for (const char* text :
       {"hello", "世", "s", "sh", "shi", "j", "ji", "jie", "shijie", "shj", "sjie", "sj", "7890"})
    EXPECT_EQ(find(text), std::string_view(text) == "s" ? "1|3" : "1") << text;
  EXPECT_EQ(find("5678"), "3");
  EXPECT_EQ(Sql(db, "SELECT rowid FROM t WHERE t MATCH 'zha*'"), "3");

  // FTS5 takes a row out of the index by cutting its old text again. If the tokenizer then gave
  // other tokens than at the insert, some would stay behind, and this command would report the
  // difference.
  const std::string check = "; INSERT INTO t(t) VALUES ('integrity-check')";
  EXPECT_EQ(Sql(db,
                "UPDATE t SET n = 'Bye 世' WHERE rowid = 1; DELETE FROM t WHERE rowid = 2;"
                "UPDATE t SET p = NULL WHERE rowid = 3; REPLACE INTO t(rowid, n, p) VALUES (4, 5, 6)" +
                    check),
            "");
  EXPECT_EQ(find("shijie") + find("5678"), "");
  // Three answers in a row: 1 for "shi", 1 for "7890", whose column the UPDATE left alone, and 3
  // for "zs".
  EXPECT_EQ(find("shi") + find("7890") + find("zs"), "113");
  EXPECT_EQ(Sql(db, "DELETE FROM t" + check), "");
  // With all rows deleted, a single token left in the index would show up here.
  EXPECT_EQ(Sql(db, "CREATE VIRTUAL TABLE v USING fts5vocab(t, 'row'); SELECT count(*) FROM v"), "0");

  // The same value in columns of several kinds, one of which isn't indexed
  EXPECT_EQ(
      Sql(db,
          "CREATE VIRTUAL TABLE k USING fts5(i UNINDEXED, n, p, o,"
          "                                  tokenize=\"mobile fields_explain 'none,name,number,one'\");"
          "INSERT INTO k VALUES (1.5, 1.5, 1.5, 1.5), (NULL, NULL, NULL, 1.5), (1.5, NULL, 1.5, x'312E35');"
          "UPDATE k SET p = 2.5; UPDATE OR REPLACE k SET rowid = 1 WHERE rowid = 2;"
          "INSERT INTO k(k) VALUES ('integrity-check'); SELECT typeof(o) FROM k"),
      "real|blob");

  // A zero byte in a text leaves the index whole.
  EXPECT_EQ(
      Sql(db,
          "CREATE VIRTUAL TABLE o USING fts5(n, tokenize=\"mobile fields_explain one\");"
          "INSERT INTO o VALUES (CAST(x'610062' AS TEXT)); INSERT INTO o(o) VALUES ('integrity-check')"),
      "");

  // The command doesn't say which text is which column's.
  EXPECT_EQ(
      Sql(db,
          "CREATE VIRTUAL TABLE c USING fts5(n, content='', tokenize=\"mobile fields_explain name\");"
          "INSERT INTO c(rowid, n) VALUES (1, '世'); INSERT INTO c(c, rowid, n) VALUES ('delete', 1, '世')"),
      "SQL logic error");
}

TEST_F(TokenizerTest, TellsHowCharactersAreRead) {
  // The function reads the first character alone, so 中国 gives "zhong". What has no reading gives
  // NULL, not an empty text.
  EXPECT_EQ(Sql(db,
                "SELECT chinese_to_pinyin('中国'), chinese_to_pinyin('x'), chinese_to_pinyin(''),"
                "       chinese_to_pinyin(NULL)"),
            "zhong|NULL|NULL|NULL");
  EXPECT_EQ(utf8_to_code("中国"), 0x4E2D);
  // A character cut short, one of two bytes and a null pointer: none has a code, and each counts
  // as 0.
  EXPECT_EQ(utf8_to_code("\xE4\xB8") + utf8_to_code("é") + utf8_to_code(nullptr), 0);
  EXPECT_STREQ(code_to_pinyin_multi(0x4E00), "yi");
  EXPECT_STREQ(code_to_pinyin_multi(0x5355), "shan#dan#chan");
  EXPECT_STREQ(code_to_pinyin_multi(0x9FA5), "yu");
  EXPECT_STREQ(code_to_pinyin_multi(0x55EF), "n#ng") << "which newer dictionaries don't have, but indexes do";
  // The table runs from 0x4E00 to 0x9FA5. Both ends are read above, and their neighbours outside
  // must give null, not a read beyond the table.
  EXPECT_EQ(code_to_pinyin_multi(0x4DFF), nullptr);
  EXPECT_EQ(code_to_pinyin_multi(0x9FA6), nullptr);

  // 乐 is read le, but yue as a family name. The result and the reading are separate: 阿 returns 0
  // and still gets its reading.
  const struct {
    const char* text;
    int single;
    std::string reading;
    int family;
    std::string family_reading;
  } cases[] = {{"乐天", 1, "le", 1, "yue"},
               {"张", 1, "zhang", 1, "zhang"},
               {"阿", 0, "a", 0, "e"},
               {"x", 0, "-", 0, "-"}};
  for (const auto& [text, single, reading, family, family_reading] : cases) {
    // The "-" shows whether a function wrote at all; for "x" it must still be there.
    char out[10] = "-", family_out[10] = "-";
    EXPECT_EQ(chinese_to_pinyin_single(text, out), single) << text;
    EXPECT_EQ(chinese_to_family_pinyin_single(text, family_out), family) << text;
    EXPECT_EQ(out, reading);
    EXPECT_EQ(family_out, family_reading);
  }
}

}  // namespace
