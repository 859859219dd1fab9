/*
 * Implements the C interface. Calls that use a connection's state run in With, which finds it,
 * holds the connection's mutex and turns a failed allocation into SQLITE_NOMEM. Work is handed on
 * as SQL in task tables: a rebuild becomes ranges of a source table in the full queue, noted bulk
 * inserts become one copying task per table in the delta queue. A bulk load depends on order: the
 * bounds are set after mask 16, which clears them, and before the inserts, and SemiFullSync then
 * makes the tasks.
 */
#include "sqlite-ext/indexer.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <limits>
#include <new>
#include <string>
#include <utility>

#include "nolm/base/text.h"
#include "sqlite-ext/indexed_connection.h"
#include "sqlite-ext/sql.h"

namespace {

using namespace sqlite_ext;
using nolm::base::Concat;

constexpr int kRangesBetweenPurges = 50;
constexpr sqlite3_int64 kRowsInRange = 2000;
constexpr int kAgain = 1, kAsItIs = 2;  // modes of a rebuild

std::atomic<int> full_chunk_count = 0;

/// Runs `body` with what the indexer knows of the connection, which no other thread uses meanwhile.
template <class Body>
int With(sqlite3* db, Body body) try {
  // Declared before the lock and so released after it: the state can't vanish while the mutex is
  // held.
  const auto connection = IndexedConnection::Of(db);
  if (!connection) return SQLITE_NOMEM;
  const Locked locked(db);
  return body(*connection);
} catch (const std::bad_alloc&) {
  sqlite3_log(SQLITE_NOMEM, "fts5 async cannot alloc mem");
  return SQLITE_NOMEM;
}

/// Undoes what `body` did when it fails, within a transaction of the host's own too. `error` tells why.
template <class Body>
int AllOrNothing(sqlite3* db, std::string* error, Body body) {
  // Outside a transaction the savepoint begins one and RELEASE commits it; inside one, the host
  // still decides.
  int code = Execute(db, "SAVEPOINT fts5_async");
  if (code == SQLITE_OK) code = body();
  if (code == SQLITE_OK) code = Execute(db, "RELEASE fts5_async");
  if (code == SQLITE_OK) return code;
  *error = sqlite3_errmsg(db);
  // The message is read first, as these statements replace it. ROLLBACK TO keeps the savepoint on
  // the stack, hence the RELEASE.
  sqlite3_exec(db, "ROLLBACK TO fts5_async; RELEASE fts5_async", nullptr, nullptr, nullptr);
  return code;
}

int AddFullTask(sqlite3* db, const std::string& table, const std::string& sql, sqlite3_int64 lowest,
                sqlite3_int64 highest) {
  return RunLogged(db, "generate fullsync task failed when %s, cause of %s",
                   "insert into main.sql_tbl_full_v1 values(?1, ?2, ?3, ?4);", table, sql, lowest, highest);
}

// One task for each range that has rows. Rowids may lie far apart, so the next one tells where a range
// begins.
int AddRanges(sqlite3* db, const std::string& table, const std::string& sql, int* count) {
  // Rowids 1 to 4500 give tasks for 1 to 2000, 2001 to 4000 and 4001 to 4500. Rowids 5 and 1000000
  // alone give 5 to 2004 and then just 1000000, with nothing for the gap.
  const std::string source = "main." + Identifier(table);
  const std::string ends =
      Concat("SELECT min(rowid), (SELECT max(rowid) FROM ", source, ") FROM ", source, " WHERE rowid >= ?1");
  sqlite3_int64 from = std::numeric_limits<sqlite3_int64>::min(), lowest, last;
  while (true) {
    {
      Statement rowids(db, ends, from);
      // An empty table ends here: min gives one row that holds NULL.
      if (!rowids.Next() || rowids.IsNull(0)) return rowids.code();
      lowest = rowids.Int(0);
      last = rowids.Int(1);
    }
    // Unsigned, since the distance from a negative rowid to a large one can exceed the signed
    // range. Unless this is the last range, `last` lies at least 2000 above `lowest`, so the sums
    // below can't overflow.
    const bool is_last = std::uint64_t(last) - std::uint64_t(lowest) < std::uint64_t(kRowsInRange);
    const sqlite3_int64 highest = is_last ? last : lowest + kRowsInRange - 1;
    const std::string task = Concat(sql, " where rowid>=", lowest, " and rowid<=", highest, ';');
    if (const int code = AddFullTask(db, table, task, lowest, highest)) return code;
    ++*count;
    if (is_last) return SQLITE_OK;
    from = highest + 1;
  }
}

int FullSync(IndexedConnection& connection, const std::string& table, const std::string& sql, int mode,
             std::string* error) {
  sqlite3* const db = connection.db;
  int ranges = 0;
  const int code = AllOrNothing(db, error, [&] {
    // Neither marks the table as rebuilt nor adds to `ranges`; both ends are -1, as no range is
    // known.
    if (mode == kAsItIs) return AddFullTask(db, table, sql, -1, -1);
    // The mark shares the savepoint with the tasks, so when a range fails a new mark is undone
    // too, and mode 0 can try again.
    const int code = RunLogged(db, "fts5ExecFullSync failed when exec %s, cause of %s",
                               "insert into main.full_sync_info_v1(tblName, bFullSync) values(?1, 1) "
                               "on conflict(tblName) do update set bFullSync = 1 where not bFullSync;",
                               table);
    // The upsert's WHERE skips a table that is already marked, which leaves the count at 0. It has
    // to be read before another statement changes it.
    const bool was_marked = sqlite3_changes(db) == 0;
    if (code != SQLITE_OK || (was_marked && mode != kAgain)) return code;
    return AddRanges(db, table, sql, &ranges);
  });
  if (code != SQLITE_OK) {
    sqlite3_log(code, "fts5ExecFullSync failed on table %s, cause of %s", table.c_str(), error->c_str());
  } else if (full_chunk_count += ranges; full_chunk_count >= kRangesBetweenPurges) {
    // Comes after the savepoint, so a failed purge can't undo the new tasks.
    connection.Purge(kFullTasks);  // when it fails, the next one does it
    full_chunk_count = 0;
  }
  return code;
}

// The last task stays, with nothing to do: a new one that got its rowid would be taken for done.
int Clear(sqlite3* db, const char* const* tables, const char* const* fts_tables, int count) {
  // Delta tasks are filed under the FTS5 table's name, full ones under the source's. If tasks 1 to
  // 3 are all one table's, 1 and 2 are deleted and 3 stays with an empty text; if 3 is another
  // table's, it is left alone.
  const std::pair<const char*, const char* const*> changes[] = {
      {"delete from main.sql_tbl_delta_v1 where tblName=?1 and rowid < (select max(rowid) from "
       "main.sql_tbl_delta_v1);",
       fts_tables},
      {"update main.sql_tbl_delta_v1 set sql_task='' where tblName=?1;", fts_tables},
      {"delete from main.sql_tbl_full_v1 where tblName=?1 and rowid < (select max(rowid) from "
       "main.sql_tbl_full_v1);",
       tables},
      {"update main.sql_tbl_full_v1 set sql_task='' where tblName=?1;", tables},
      {"delete from main.full_sync_info_v1 where tblName=?1;", tables}};
  std::string error;
  return AllOrNothing(db, &error, [&] {
    for (const auto& [sql, names] : changes)
      for (int at = 0; at < count; ++at)
        if (const int code = RunLogged(db, "rebuild failed when deleteTableFTS5Info exec %s, cause of %s",
                                       sql, std::string_view(names[at])))
          return code;
    return SQLITE_OK;
  });
}

// `is_discarding` leaves out the rows that are there already.
int SetBound(IndexedConnection& connection, const char* table, const char* fts_table, int bound,
             bool is_discarding) {
  sqlite3* const db = connection.db;
  // The first bound of a table holds until mask 16 clears them all; later calls change nothing.
  if (connection.bounds.contains(table)) return SQLITE_OK;
  // An empty range, its lowest above its highest, which a first insert of rowid 7 turns into 7 to
  // 7. Without inserts the copy finds no rows.
  Bound made{fts_table, {}, bound, std::numeric_limits<sqlite3_int64>::max(), 0};
  int code = ReadColumnNames(db, fts_table, &made.fts_columns);
  if (code == SQLITE_OK && is_discarding) {
    // With rowids up to 120 present the range begins at 121; `highest` is still 0, so it stays
    // empty until an insert is noted.
    code = sqlite3_get_max_rowid(db, table, &made.lowest);
    if (code == SQLITE_OK) ++made.lowest;
  }
  if (code == SQLITE_OK)
    connection.bounds.emplace(table, std::move(made));
  else
    sqlite3_log(code, "sqlite3_fts5_set_lower_bound failed for %s, cause of %s", table, sqlite3_errmsg(db));
  return code;
}

// In the index, the source's rowids lie behind the bound in the upper 16 bits.
std::string CopyRows(const std::string& table, const Bound& bound, const std::string& alias) {
  std::string columns;
  for (const std::string& column : bound.fts_columns) columns += ',' + Identifier(column);
  // 63-16 is 47, so bound 1 and rowid 7 give 140737488355328 + 7. SQLite does the shift, in 64
  // bits. A rowid of 2 to the 47th or more would reach into the next bound.
  return Concat("replace into main.", Identifier(bound.fts_table), "(rowid", columns, ") select (",
                bound.bound, "<<(63-16))+rowid", columns, " from ", Identifier(alias), '.', Identifier(table),
                " where rowid>=", bound.lowest, " and rowid<=", bound.highest, ';');
}

int SemiFullSync(IndexedConnection& connection) {
  // Noting ends even if the rest fails. The bounds stay, so a second call adds tasks for the same
  // ranges again.
  connection.SetFlags(connection.flags() & ~IndexedConnection::kNotesInserts);
  if (!connection.worker) return SQLITE_ERROR;  // only it knows the main database's alias
  for (const auto& [table, bound] : connection.bounds) {
    const int code = RunLogged(connection.db, "sqlite3_fts5_semi_fullsync failed when exec %s, cause of %s",
                               "insert into main.sql_tbl_delta_v1 values(?1, ?2, -1);", bound.fts_table,
                               CopyRows(table, bound, connection.worker->alias()));
    if (code != SQLITE_OK) return code;
  }
  return SQLITE_OK;
}

int Switch(sqlite3* db, int mask, bool set) {
  return With(db, [&](IndexedConnection& connection) {
    connection.SetFlags(set ? connection.flags() | mask : connection.flags() & ~mask);
    // Compared with the whole mask: 0x110 switches the triggers too but keeps the bounds.
    if (mask == IndexedConnection::kFiresNoTriggers) connection.bounds.clear();
    return SQLITE_OK;
  });
}

}  // namespace

int sqlite3_fts5_async_init(sqlite3* db, const sqlite3_fts5_async_config* config) {
  const char* const main_path = sqlite3_db_filename(db, "main");
  const bool is_in_memory = !main_path || !*main_path;  // where the worker couldn't reach it
  if (is_in_memory || !config || !config->ftsPath || config->ftsPathLength <= 0 || !config->alias ||
      config->aliasLength <= 0) {
    sqlite3_log(SQLITE_ERROR, "fts5asyncinit invalid input params");
    return SQLITE_ERROR;
  }
  return With(db, [&](IndexedConnection& connection) {
    IndexWorker::Settings settings;
    settings.main_path = main_path;
    settings.index_path.assign(config->ftsPath, config->ftsPathLength);
    settings.alias.assign(config->alias, config->aliasLength);
    if (config->key)
      settings.key.assign(static_cast<const char*>(config->key), std::max(config->keyLength, 0));
    // Settings carry the name of the VFS this connection uses; it stays empty if SQLite doesn't
    // tell.
    sqlite3_vfs* vfs = nullptr;
    sqlite3_file_control(db, "main", SQLITE_FCNTL_VFS_POINTER, &vfs);
    if (vfs) settings.vfs = vfs->zName;
    return connection.SwitchOn(std::move(settings));
  });
}

int sqlite3_fts5_async_unload(sqlite3* db) {
  std::shared_ptr<IndexWorker> worker;  // the last one waits for its end, without the connection's mutex
  return With(db, [&](IndexedConnection& connection) {
    // Leaves the connection without a worker: Purge then deletes nothing and SemiFullSync fails,
    // while kDivertsWrites stays as it is.
    worker = std::move(connection.worker);
    return SQLITE_OK;
  });
}

int sqlite3_fts5_exec_fullsync(sqlite3* db, const char* table, const char* sql, int mode, char** error) {
  return With(db, [&](IndexedConnection& connection) {
    std::string reason;
    const int code = FullSync(connection, table, sql, mode, &reason);
    if (error) *error = code == SQLITE_OK ? nullptr : sqlite3_mprintf("%s", reason.c_str());
    return code;
  });
}

int sqlite3_fts5_async_clear(sqlite3* db, sqlite3*, const char* const* tables, const char* const* ftsTables,
                             int count) {
  if (!tables || !ftsTables || count <= 0) return SQLITE_OK;
  return With(db, [&](IndexedConnection&) { return Clear(db, tables, ftsTables, count); });
}

// The position has to go with the task tables: new ones number their rowids from 1 again, and an
// old position would take those tasks for done. A null `fts` skips that step.
int sqlite3_fts5_async_clear_all(sqlite3* db, sqlite3* fts) {
  const std::pair<sqlite3*, const char*> drops[] = {{db, "drop table if exists main.sql_tbl_delta_v1;"},
                                                    {db, "drop table if exists main.sql_tbl_full_v1;"},
                                                    {db, "drop table if exists main.full_sync_info_v1;"},
                                                    {fts, "drop table if exists main.sql_tbl_pos_v1;"}};
  for (const auto& [where, sql] : drops)
    if (const int code =
            where ? RunLogged(where, "deleteFts5AsyncInfo error, when exec %s, cause of %s", sql) : 0)
      return code;
  return SQLITE_OK;
}

int sqlite3_fts5_set_lower_bound(sqlite3* db, const char* table, const char* ftsTable, int bound) {
  return With(db, [&](IndexedConnection& connection) {
    connection.SetFlags(connection.flags() | IndexedConnection::kNotesInserts);
    return SetBound(connection, table, ftsTable, bound, false);
  });
}

int sqlite3_fts5_set_lower_bound_discard(sqlite3* db, const char* table, const char* ftsTable, int bound) {
  return With(
      db, [&](IndexedConnection& connection) { return SetBound(connection, table, ftsTable, bound, true); });
}

int sqlite3_fts5_semi_fullsync(sqlite3* db) { return With(db, SemiFullSync); }

// Disabling sets bits and enabling clears them, which reads backwards for 0x1: disabling with 1
// makes writes become tasks.
int sqlite3_fts5_trigger_disable(sqlite3* db, int mask) { return Switch(db, mask, true); }
int sqlite3_fts5_trigger_enable(sqlite3* db, int mask) { return Switch(db, mask, false); }

int sqlite3_get_max_rowid(sqlite3* db, const char* table, sqlite3_int64* rowid) {
  const std::string sql = Concat("select max(rowid) from main.", Identifier(table), ';');
  Statement max(db, sql);
  // The max of no rows is NULL, which reads as 0. On an error `rowid` keeps its value.
  if (max.Next()) *rowid = max.Int(0);
  if (max.code() != SQLITE_OK)
    sqlite3_log(max.code(), "sqlite3_get_max_rowid failed when exec %s, cause of %s", sql.c_str(),
                sqlite3_errmsg(db));
  return max.code();
}

int sqlite3_get_fts5Name(const char* table, char** name) {
  *name = sqlite3_mprintf("%s_fts", table);
  return *name ? SQLITE_OK : SQLITE_NOMEM;
}

// Takes the low four bits alone: 26 gives A, as 10 does.
char sqlite3IntToHexChar(int value) { return "0123456789ABCDEF"[value & 15]; }
