/*
 * Carries out SQL tasks that are queued in one database against a separate index database, in the
 * background. Start opens the index on the caller's thread, sets the stored positions right and
 * hands the connection to a worker. Each round on the worker's thread attaches the main database
 * if need be, runs a batch of delta tasks and then one of full tasks, and posts the next round.
 * The row in sql_tbl_pos_v1 holds the rowid from which each queue is read on.
 */
#include "sqlite-ext/index_worker.h"

#include <chrono>
#include <utility>
#include <vector>

#include "nolm/base/text.h"
#include "sqlite-ext/codec_vfs.h"
#include "sqlite-ext/halvern_sqlite.h"
#include "sqlite-ext/indexer.h"
#include "sqlite-ext/tokenizer.h"

namespace sqlite_ext {
namespace {

using namespace std::chrono_literals;
using nolm::base::Concat;

constexpr auto kPause = 500ms, kAttachPause = 1000ms;
constexpr int kAttaches = 10, kBusyTimeoutMs = 1000;

struct Task {
  sqlite3_int64 rowid;
  std::string table, sql;
};

// Failures that say nothing about the task: it may succeed the next time.
bool MayPass(int code) {
  // The index connection is opened without extended result codes, so that a SQLITE_IOERR_READ, for
  // example, arrives here as plain SQLITE_IOERR.
  return code == SQLITE_BUSY || code == SQLITE_NOMEM || code == SQLITE_IOERR || code == SQLITE_FULL;
}

// Moves the position back to the next tasks: where the last ones were lost with the power, it stands behind
// them, and they would never be done.
int Rewind(sqlite3* main, sqlite3* index) {
  constexpr char kFailure[] = "fts5AsyncExec update pos failed when exec %s, cause of %s";
  int code = RunLogged(index, kFailure,
                       "insert or ignore into sql_tbl_pos_v1(rowid, nextFullSyncRowID, nextDeltaSyncRowID) "
                       "values(1,1,1);");
  for (const TaskQueue& queue : {kDeltaTasks, kFullTasks}) {
    sqlite3_int64 last = 0;
    if (code == SQLITE_OK) code = sqlite3_get_max_rowid(main, queue.table, &last);
    // With a highest rowid of 40, a position of 57 becomes 41, while one of 30 stays, as what
    // follows it is still due.
    if (code == SQLITE_OK)
      code = RunLogged(
          index, kFailure,
          Concat("update sql_tbl_pos_v1 set ", queue.position, " = ?1 where ", queue.position, " > ?1;"),
          last + 1);
  }
  return code;
}

}  // namespace

int IndexWorker::OpenIndex(const Settings& settings, Database* index) {
  sqlite3* db = nullptr;
  const int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_FULLMUTEX;
  int code = sqlite3_open_v2(settings.index_path.c_str(), &db, flags, settings.vfs.c_str());
  // Taken over before the code is looked at: SQLite mostly hands out a connection even when
  // opening fails, and that needs closing too.
  index->reset(db);
  if (code == SQLITE_OK && !settings.key.empty())
    code = sqlite3_key(db, settings.key.data(), int(settings.key.size()));
  if (code == SQLITE_OK) code = sqlite3_busy_timeout(db, kBusyTimeoutMs);
  return code == SQLITE_OK ? sqlite3_init_fts_mobile_tokenizer(db) : code;
}

int IndexWorker::Start(sqlite3* main, Settings settings, std::shared_ptr<IndexWorker>* worker) {
  Database index;
  if (const int code = OpenIndex(settings, &index)) {
    sqlite3_log(code, "fts5asyncinit err when open ftsdb");
    return code;
  }
  // The journal mode can't change to WAL within a transaction, so it comes before BEGIN. IMMEDIATE
  // keeps other writers out while the positions are compared and moved.
  for (const char* const sql :
       {"PRAGMA journal_mode=WAL;",
        "create table if not exists sql_tbl_pos_v1(nextFullSyncRowID interger, nextDeltaSyncRowID interger);",
        "BEGIN IMMEDIATE;"})
    if (const int code = RunLogged(index.get(), "fts5asyncinit err when exec %s, cause of %s", sql))
      return code;
  int code = Rewind(main, index.get());
  if (code == SQLITE_OK) code = Execute(index.get(), "COMMIT");
  if (code == SQLITE_OK) worker->reset(new IndexWorker(std::move(settings), std::move(index)));
  return code;
}

IndexWorker::IndexWorker(Settings settings, Database index)
    : settings_(std::move(settings)), index_(std::move(index)) {
  thread_->Post([this] { Work(); });
}

void IndexWorker::Work() {
  if (is_attached_ || AttachMain()) {
    RunTasks(kDeltaTasks);
    RunTasks(kFullTasks);
    thread_->Post([this] { Work(); }, kPause);
  } else if (++failed_attaches_ <= kAttaches) {
    // The first kAttaches failures each lead to another try. The next one is logged, and as
    // nothing is posted after it, the rounds end.
    thread_->Post([this] { Work(); }, kAttachPause);
  } else {
    sqlite3_log(SQLITE_ERROR, "fts5AsyncExec attach mainDB \"%s\" failed, cause of %s",
                settings_.main_path.c_str(), sqlite3_errmsg(index_.get()));
  }
}

bool IndexWorker::AttachMain() {
  const KeyForNextDatabase key(settings_.key);
  is_attached_ = Execute(index_.get(), "ATTACH ?1 AS ?2", settings_.main_path, settings_.alias) == SQLITE_OK;
  return is_attached_;
}

// The position moves in the transaction of the tasks, so that each is carried out once, also when the process
// ends midway or another one works on the same index.
void IndexWorker::RunTasks(const TaskQueue& queue) {
  sqlite3* const db = index_.get();
  int code = Execute(db, "BEGIN");
  // Takes the lock for writing, before the position is read. BEGIN IMMEDIATE would lock the main database
  // too.
  if (code == SQLITE_OK) code = Execute(db, "DELETE FROM main.sql_tbl_pos_v1 WHERE rowid <> 1");
  if (code == SQLITE_OK) code = RunBatch(queue);
  if (code == SQLITE_OK) code = Execute(db, "COMMIT");
  if (code == SQLITE_OK) return;
  sqlite3_log(code, "fts5AsyncExec update %s pos failed, cause of %s", queue.name, sqlite3_errmsg(db));
  // Comes after the log, as it would replace the error message. Some errors make SQLite roll back
  // by itself, and then there is no transaction left to end.
  if (!sqlite3_get_autocommit(db)) Execute(db, "ROLLBACK");
}

int IndexWorker::RunBatch(const TaskQueue& queue) {
  sqlite3* const db = index_.get();
  const std::string sql = Concat("SELECT rowid, tblName, sql_task FROM ", Identifier(settings_.alias), '.',
                                 queue.table, " WHERE rowid >= (SELECT ", queue.position,
                                 " FROM main.sql_tbl_pos_v1 WHERE rowid = 1) ORDER BY rowid LIMIT ?1");
  std::vector<Task> tasks;
  {
    // Ends with this block, before the tasks run: SQLite refuses a DROP TABLE, for one, while a
    // SELECT of the same connection is unfinished.
    Statement next(db, sql, queue.batch);
    while (next.Next()) tasks.push_back({next.Int(0), next.Text(1), next.Text(2)});
    if (next.code() != SQLITE_OK) {
      sqlite3_log(next.code(), "fts5AsyncExec get %s task %s failed during this scheduler, cause of %s",
                  queue.name, sql.c_str(), sqlite3_errmsg(db));
      tasks.clear();
    }
  }
  if (queue.is_rebuild && tasks.empty()) SetRebuiltTable("");
  if (tasks.empty()) return SQLITE_OK;

  for (const Task& task : tasks) {
    if (queue.is_rebuild) SetRebuiltTable(task.table);
    const int code = sqlite3_exec(db, task.sql.c_str(), nullptr, nullptr, nullptr);
    if (code == SQLITE_OK) continue;
    // With autocommit back on, the error has undone the earlier tasks too, and moving the position
    // would lose them. For rowids 5, 6 and 9, a busy 6 repeats all three later, while a syntax
    // error in 6 is passed over and the position becomes 10.
    if (MayPass(code) || sqlite3_get_autocommit(db)) return code;
    // A delta task holds what users have written, so its text stays out of the log.
    sqlite3_log(code, "fts5AsyncExec exec %s task%s failed, cause of %s, ignore it and go forward...",
                queue.name, queue.is_rebuild ? (' ' + task.sql).c_str() : "", sqlite3_errmsg(db));
  }
  return Execute(db, Concat("UPDATE main.sql_tbl_pos_v1 SET ", queue.position, " = ?1 WHERE rowid = 1"),
                 tasks.back().rowid + 1);
}

// The tasks of a table can span several batches, so its end shows only when another table's task
// comes or the queue is empty: with tasks for a, a and b, the line about a is logged at b.
void IndexWorker::SetRebuiltTable(const std::string& table) {
  if (!rebuilt_table_.empty() && rebuilt_table_ != table)
    sqlite3_log(SQLITE_OK, "%s fullsync exec over", rebuilt_table_.c_str());
  rebuilt_table_ = table;
}

}  // namespace sqlite_ext
