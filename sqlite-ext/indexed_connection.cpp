/*
 * Turns writes to FTS5 tables into rows of SQL text in a task table, and keeps one state object
 * per connection and one worker per main database file. Of finds or makes the state; SwitchOn
 * diverts FTS5, gets the worker and then sets the flag that TakeWrite checks. A write that is
 * taken goes to AddTask, which now and then has Purge remove tasks the worker has passed. The
 * connection's mutex guards its state, another one the table of workers, and the write counter of
 * the process is atomic.
 */
#define SQLITE_ENABLE_PREUPDATE_HOOK  // Debian's library has it

#include "sqlite-ext/indexed_connection.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "nolm/base/registry.h"
#include "nolm/base/text.h"
#include "sqlite-ext/indexer.h"
#include "sqlite-ext/sql.h"

int g_FTS5_Async_Mgr = 0;

namespace sqlite_ext {
namespace {

using nolm::base::Concat;

constexpr int kWritesBetweenPurges = 50;
// With tasks 1 to 10000 done the position is 10001: 10001 - 1 exceeds 9999, so Purge deletes 1 to
// 9990 and keeps 9991 to 10000.
constexpr sqlite3_int64 kExecutedTasks = 9999, kLastTasks = 10;

auto& connections = *new nolm::base::Registry<sqlite3*, std::shared_ptr<IndexedConnection>>;
struct Workers {
  std::mutex mutex;
  // Weak pointers, so that this table doesn't keep a worker running after the last connection has
  // let go of it.
  std::map<std::string, std::weak_ptr<IndexWorker>> by_main_path;
};
auto& workers = *new Workers;

// For an insert SQLite passes the new rowid last. Just the two ends are kept, so inserts of 5 and
// 9 note 5 to 9, with whatever lies between.
void NoteInsert(void* connection, sqlite3*, int operation, const char* schema, const char* table,
                sqlite3_int64, sqlite3_int64 rowid) {
  if (operation != SQLITE_INSERT || sqlite3_stricmp(schema, "main") != 0) return;
  auto& bounds = static_cast<IndexedConnection*>(connection)->bounds;
  const auto noted = bounds.find(table);
  if (noted == bounds.end()) return;
  noted->second.lowest = std::min(noted->second.lowest, rowid);
  noted->second.highest = std::max(noted->second.highest, rowid);
}

// The text runs on the worker's connection, where `main` is the index database.
std::string ReplaceRow(const Fts5Write& write) {
  std::string columns = "rowid", values = Literal(write.rowid);
  for (std::size_t at = 0; at < write.values.size(); ++at) {
    columns += ", " + Identifier(write.table.columns[at]);
    values += ',' + Literal(write.values[at]);
  }
  return Concat("replace into main.", Identifier(write.table.name), '(', columns, ") values(", values, ");");
}

}  // namespace

std::shared_ptr<IndexedConnection> IndexedConnection::Of(sqlite3* db) {
  const Locked locked(db);
  if (const auto known = connections.Find(db)) return *known;
  const auto made = std::make_shared<IndexedConnection>(db);
  connections.Add(db, made);
  // The end of a function is how SQLite tells of a connection's end.
  const int code = sqlite3_create_function_v2(
      db, "halvern_indexer", 0, SQLITE_UTF8 | SQLITE_DIRECTONLY, db,
      [](sqlite3_context*, int, sqlite3_value**) {}, nullptr, nullptr,
      [](void* db) { connections.Remove(static_cast<sqlite3*>(db)); });
  // When the call fails, SQLite has already run the destructor, so the entry is gone and the next
  // call starts anew.
  return code == SQLITE_OK ? made : nullptr;
}

int IndexedConnection::SwitchOn(IndexWorker::Settings settings) {
  if (!is_diverted_) {
    // The closure shares ownership, so the state outlives its removal from the registry for as
    // long as the closure exists.
    const auto take = [self = shared_from_this()](Fts5Write& write, int* code) {
      return self->TakeWrite(write, code);
    };
    if (const int code = DivertFts5(db, take)) return code;
    is_diverted_ = true;
  }
  if (!worker)
    if (const int code = FindOrStartWorker(std::move(settings))) return code;
  SetFlags(flags_ | kDivertsWrites);
  return SQLITE_OK;
}

int IndexedConnection::FindOrStartWorker(IndexWorker::Settings settings) {
  // Held until the end, so that two connections to one file can't both start a worker.
  std::lock_guard lock(workers.mutex);
  // Swept before the reference below is taken, which erasing its entry would leave dangling.
  std::erase_if(workers.by_main_path, [](const auto& entry) { return entry.second.expired(); });
  auto& shared = workers.by_main_path[settings.main_path];
  if ((worker = shared.lock())) return SQLITE_OK;
  for (const char* const sql :
       {"PRAGMA journal_mode=WAL;", "PRAGMA recursive_triggers=on;",
        "create table IF not exists full_sync_info_v1(tblName text primary key, bFullSync interger);",
        "create table if not exists sql_tbl_delta_v1(tblName text, sql_task text, fts_rowid INTEGER);",
        "create table if not exists sql_tbl_full_v1(tblName text, sql_task text, biz_rowid_lower INTEGER, "
        "biz_rowid_upper INTEGER);"})
    if (const int code = RunLogged(db, "fts5asyncinit err when exec %s, cause of %s", sql)) return code;
  std::atomic_ref<int>(g_FTS5_Async_Mgr).store(0);
  const int code = IndexWorker::Start(db, std::move(settings), &worker);
  shared = worker;
  return code;
}

void IndexedConnection::SetFlags(int flags) {
  // Acts on changed bits alone: a second call with kFiresNoTriggers would otherwise save the
  // switched-off state as the one to restore.
  const int changed = std::exchange(flags_, flags) ^ flags;
  if (changed & kFiresNoTriggers) {
    if (flags & kFiresNoTriggers) sqlite3_db_config(db, SQLITE_DBCONFIG_ENABLE_TRIGGER, -1, &had_triggers_);
    const int triggers = flags & kFiresNoTriggers ? 0 : had_triggers_;
    sqlite3_db_config(db, SQLITE_DBCONFIG_ENABLE_TRIGGER, triggers, nullptr);
  }
  if (changed & kNotesInserts) sqlite3_preupdate_hook(db, flags & kNotesInserts ? NoteInsert : nullptr, this);
}

// True means the write is dealt with. Deletes and commands add no task and leave `code` as the
// caller set it. The check for contentless tables comes first, so that a delete there is an error.
bool IndexedConnection::TakeWrite(Fts5Write& write, int* code) {
  if (!(flags_ & kDivertsWrites)) return false;
  using Content = Fts5Table::Content;
  const bool is_insert = sqlite3_value_type(write.old_rowid) == SQLITE_NULL;
  if (!is_insert && write.table.content == Content::kNone) {
    write.error = Concat("cannot ", write.rowid ? "UPDATE" : "DELETE from",
                         " contentless fts5 table: ", write.table.name);
    *code = SQLITE_ERROR;
  } else if (!write.rowid) {
    sqlite3_log(
        SQLITE_WARNING,
        "fts5UpdateMethod_async will not support delete ops on fts tbl, maybe you need replace intead of "
        "delete");
  } else if (is_insert && sqlite3_value_type(write.command) != SQLITE_NULL) {
    const auto command = reinterpret_cast<const char*>(sqlite3_value_text(write.command));
    // Tables without content of their own are told of a removed row by 'delete', often from a
    // trigger, so that one is dropped without a log entry.
    if (write.table.content == Content::kOwn || sqlite3_stricmp(command, "delete") != 0)
      sqlite3_log(SQLITE_WARNING, "fts5SpecialInsert_async currently not support!");
  } else {
    *code = AddTask(write);
  }
  return true;
}

int IndexedConnection::AddTask(Fts5Write& write) {
  // Runs on the writer's connection, so the task commits or rolls back with the host's own
  // changes.
  const int code = Execute(db, "INSERT INTO main.sql_tbl_delta_v1 VALUES (?1, ?2, ?3)", write.table.name,
                           ReplaceRow(write), sqlite3_value_int64(write.rowid));
  if (code != SQLITE_OK) {
    write.error = sqlite3_errmsg(db);
    sqlite3_log(code, "fts5UpdateMethod_async exec pRplc_Task error: %s", write.error.c_str());
    return code;
  }
  const std::atomic_ref<int> writes(g_FTS5_Async_Mgr);
  if (writes.fetch_add(1) + 1 >= kWritesBetweenPurges) {
    Purge(kDeltaTasks);  // when it fails, the next one does it
    writes = 0;
  }
  return SQLITE_OK;
}

int IndexedConnection::Purge(const TaskQueue& queue) {
  // Two subqueries, since SQLite looks up a lone min or max at one end of the b-tree but scans the
  // table for both together.
  const std::string ends = Concat("SELECT (SELECT min(rowid) FROM main.", queue.table,
                                  "), (SELECT max(rowid) FROM main.", queue.table, ")");
  sqlite3_int64 first, last;
  {
    Statement rowids(db, ends);
    if (!rowids.Next()) {
      sqlite3_log(rowids.code(), "clear %s task err when exec %s, cause of %s", queue.name, ends.c_str(),
                  sqlite3_errmsg(db));
      return rowids.code();
    }
    first = rowids.Int(0);
    last = rowids.Int(1);
  }
  // An empty table gives 0 and 0 and ends here. Without a worker nothing tells which tasks are
  // done.
  if (last - first < kExecutedTasks || !worker) return SQLITE_OK;

  // Not on the worker's connection, which sees the position before it is safely stored.
  Database index;
  if (const int code = worker->OpenIndex(&index)) {
    sqlite3_log(code, "clear %s task err when open db2 %s", queue.name, sqlite3_errmsg(index.get()));
    return code;
  }
  Statement position(index.get(), Concat("SELECT ", queue.position, " FROM sql_tbl_pos_v1 WHERE rowid = 1"));
  if (!position.Next() || position.Int(0) - first <= kExecutedTasks) return position.code();
  return Execute(db, Concat("DELETE FROM main.", queue.table, " WHERE rowid >= ?1 AND rowid < ?2"), first,
                 position.Int(0) - kLastTasks);
}

}  // namespace sqlite_ext
