// A connection whose writes to FTS5 tables become tasks for the indexer.
#pragma once
#include <sqlite3.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "sqlite-ext/fts5_diversion.h"
#include "sqlite-ext/index_worker.h"

namespace sqlite_ext {

/// A source table whose inserted rows are noted, to be indexed together.
struct Bound {
  std::string fts_table;
  std::vector<std::string> fts_columns;
  int bound;
  sqlite3_int64 lowest, highest;  // inserted rowids
};

/// As SQLite compares the names of tables.
struct NameLess {
  using is_transparent = void;
  bool operator()(const char* a, const char* b) const { return sqlite3_stricmp(a, b) < 0; }
  bool operator()(const std::string& a, const std::string& b) const { return (*this)(a.c_str(), b.c_str()); }
  bool operator()(const std::string& a, const char* b) const { return (*this)(a.c_str(), b); }
  bool operator()(const char* a, const std::string& b) const { return (*this)(a, b.c_str()); }
};

/// What the indexer knows of a connection, from the first call until the connection ends. Whoever uses it
/// holds the connection's mutex, as SQLite does within statements.
class IndexedConnection : public std::enable_shared_from_this<IndexedConnection> {
 public:
  enum Flag { kDivertsWrites = 0x1, kFiresNoTriggers = 0x10, kNotesInserts = 0x100 };

  /// Null when there is no memory for it.
  static std::shared_ptr<IndexedConnection> Of(sqlite3* db);

  explicit IndexedConnection(sqlite3* db) : db(db) {}

  int SwitchOn(IndexWorker::Settings settings);
  int flags() const { return flags_; }
  void SetFlags(int flags);

  /// Removes executed tasks once there are many. The last ones stay, so that rowids go on from there.
  int Purge(const TaskQueue& queue);

  sqlite3* const db;
  std::shared_ptr<IndexWorker> worker;  // none: the tasks wait
  std::map<std::string, Bound, NameLess> bounds;

 private:
  int FindOrStartWorker(IndexWorker::Settings settings);
  bool TakeWrite(Fts5Write& write, int* code);
  int AddTask(Fts5Write& write);

  int flags_ = 0;
  int had_triggers_ = 1;
  bool is_diverted_ = false;
};

}  // namespace sqlite_ext
