// Takes the writes to a connection's FTS5 tables away from FTS5.
#pragma once
#include <sqlite3.h>

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace sqlite_ext {

struct Fts5Table {
  enum class Content { kOwn, kExternal, kNone };

  std::string name;
  Content content;
  std::vector<std::string> columns;
};

/// One row that a statement inserts, replaces, changes or deletes.
struct Fts5Write {
  const Fts5Table& table;
  sqlite3_value* old_rowid;        // NULL for an INSERT
  sqlite3_value* rowid = nullptr;  // the new one, which may be NULL. A DELETE has none, and nothing further
  std::span<sqlite3_value*> values = {};  // one for each column
  sqlite3_value* command = nullptr;       // 'rebuild' and the like, or NULL
  std::string error = {};                 // what the statement's caller is told when it fails
};

/// Answers whether it takes the write, with `code` as its result; otherwise FTS5 does it. Called within the
/// statement, on its thread.
using TakeFts5Write = std::function<bool(Fts5Write& write, int* code)>;

/// From now on each write to an FTS5 table of the main database is offered to `take`, which lives until the
/// connection ends. Answers SQLITE_BUSY while the connection has a statement or a transaction.
///
/// The tables get an FTS5 of their own: tokenizers and auxiliary functions that the host has made known
/// before have to be made known again, and neither "fts5vocab" tables nor fts5_locale() work on this
/// connection any more.
int DivertFts5(sqlite3* db, TakeFts5Write take);

}  // namespace sqlite_ext
