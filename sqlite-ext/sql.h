// Connections and statements, and values and names as they may stand in the text of one.
#pragma once
#include <sqlite3.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace sqlite_ext {

/// A connection that ends with the object.
struct CloseDatabase {
  void operator()(sqlite3* db) const { sqlite3_close_v2(db); }
};
using Database = std::unique_ptr<sqlite3, CloseDatabase>;

/// Keeps other threads off a connection, as SQLite itself does while it runs a statement.
class Locked {
 public:
  explicit Locked(sqlite3* db) : mutex_(sqlite3_db_mutex(db)) { sqlite3_mutex_enter(mutex_); }
  ~Locked() { sqlite3_mutex_leave(mutex_); }
  Locked(const Locked&) = delete;

 private:
  sqlite3_mutex* const mutex_;
};

/// One statement with its parameters, which it doesn't copy. It ends with the object.
class Statement {
 public:
  template <class... Args>
  Statement(sqlite3* db, const std::string& sql, const Args&... args) {
    code_ = sqlite3_prepare_v2(db, sql.c_str(), int(sql.size()), &statement_, nullptr);
    [[maybe_unused]] int at = 0;
    (Bind(++at, args), ...);
  }
  ~Statement() { sqlite3_finalize(statement_); }
  Statement(const Statement&) = delete;

  void Bind(int at, sqlite3_int64 value) { sqlite3_bind_int64(statement_, at, value); }
  void Bind(int at, std::string_view text) {
    sqlite3_bind_text64(statement_, at, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
  }

  /// Whether there is a further row.
  bool Next() {
    if (code_ == SQLITE_OK || code_ == SQLITE_ROW) code_ = sqlite3_step(statement_);
    return code_ == SQLITE_ROW;
  }
  /// SQLITE_OK as long as nothing failed.
  int code() const { return code_ == SQLITE_ROW || code_ == SQLITE_DONE ? SQLITE_OK : code_; }

  bool IsNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
  sqlite3_int64 Int(int column) const { return sqlite3_column_int64(statement_, column); }
  std::string Text(int column) const {
    const auto text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return text ? std::string(text, sqlite3_column_bytes(statement_, column)) : std::string();
  }
  sqlite3_stmt* get() const { return statement_; }

 private:
  sqlite3_stmt* statement_ = nullptr;
  int code_;
};

/// Runs one statement to its end.
template <class... Args>
int Execute(sqlite3* db, const std::string& sql, const Args&... args) {
  Statement statement(db, sql, args...);
  while (statement.Next()) {
  }
  return statement.code();
}

/// The same. A failure is logged by this format, which has places for the statement and the reason.
template <class... Args>
int RunLogged(sqlite3* db, const char* failure, const std::string& sql, const Args&... args) {
  const int code = Execute(db, sql, args...);
  if (code != SQLITE_OK) sqlite3_log(code, failure, sql.c_str(), sqlite3_errmsg(db));
  return code;
}

/// The columns of a table of the main database that aren't hidden, in order.
int ReadColumnNames(sqlite3* db, const std::string& table, std::vector<std::string>* names);

/// The name of a table or a column, quoted unless it is a plain word.
std::string Identifier(const std::string& name);

/// The value as SQL: it comes back as it was, in its type.
std::string Literal(sqlite3_value* value);

}  // namespace sqlite_ext
