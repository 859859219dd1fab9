/*
 * Turns names and values into SQL text that SQLite reads back unchanged, and lists a table's
 * columns. Literal chooses the spelling by the value's type, and falls back on hexadecimal for
 * bytes that quotes can't carry.
 */
#include "sqlite-ext/sql.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "sqlite-ext/indexer.h"

namespace sqlite_ext {
namespace {

struct Free {
  void operator()(char* text) const { sqlite3_free(text); }
};
using Formatted = std::unique_ptr<char, Free>;

// An empty name, a leading digit as in 2x, or a keyword such as order makes quotes necessary.
bool IsPlain(const std::string& name) {
  const auto fits = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
  };
  return !name.empty() && std::all_of(name.begin(), name.end(), fits) &&
         !(name[0] >= '0' && name[0] <= '9') && !sqlite3_keyword_check(name.data(), int(name.size()));
}

std::string Hexadecimal(std::string_view bytes) {
  std::string text = "x'";
  for (const unsigned char byte : bytes) {
    text += sqlite3IntToHexChar(byte >> 4);
    text += sqlite3IntToHexChar(byte & 15);
  }
  return text + "'";
}

// A mark inside is doubled: it's becomes 'it''s'.
std::string Quoted(std::string_view text, char mark) {
  std::string quoted(1, mark);
  for (const char c : text) quoted.append(c == mark ? 2 : 1, c);
  return quoted + mark;
}

std::string Real(double value) {
  // SQL has no word for infinity, but a number too large for a double is read as one.
  if (std::isinf(value)) return value > 0 ? "9e999" : "-9e999";
  // 17 digits tell any two doubles apart, and "!" keeps the decimal point, so that 1.0 doesn't
  // return as an integer.
  return Formatted(sqlite3_mprintf("%!.17g", value)).get();
}

}  // namespace

int ReadColumnNames(sqlite3* db, const std::string& table, std::vector<std::string>* names) {
  // Preparing is enough to know the columns, so no step follows. If it fails, the count is 0 and
  // `names` stays as it was.
  const Statement statement(db, "SELECT * FROM main." + Identifier(table) + " LIMIT 0");
  for (int at = 0; at < sqlite3_column_count(statement.get()); ++at)
    names->push_back(sqlite3_column_name(statement.get(), at));
  return statement.code();
}

std::string Identifier(const std::string& name) { return IsPlain(name) ? name : Quoted(name, '"'); }

std::string Literal(sqlite3_value* value) {
  const int type = sqlite3_value_type(value);
  if (type == SQLITE_NULL) return "NULL";
  if (type == SQLITE_INTEGER) return std::to_string(sqlite3_value_int64(value));
  if (type == SQLITE_FLOAT) return Real(sqlite3_value_double(value));
  const bool is_text = type == SQLITE_TEXT;
  // This comes before the size is asked for, since it may convert the text to UTF-8 and so change
  // its length.
  const void* const bytes = is_text ? sqlite3_value_text(value) : sqlite3_value_blob(value);
  const std::string_view content(static_cast<const char*>(bytes), sqlite3_value_bytes(value));
  if (!is_text) return Hexadecimal(content);
  // A zero byte would end the statement.
  return content.find('\0') == content.npos ? Quoted(content, '\'')
                                            : "CAST(" + Hexadecimal(content) + " AS TEXT)";
}

}  // namespace sqlite_ext
