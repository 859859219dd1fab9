// Carries out, in the background, what a database has to be indexed with.
#pragma once
#include <sqlite3.h>

#include <memory>
#include <string>

#include "nolm/base/task_loop.h"
#include "sqlite-ext/sql.h"

namespace sqlite_ext {

/// The tasks of one kind wait in a table of the main database, in the order of their rowids. The index
/// database keeps the first that is still to be done.
struct TaskQueue {
  const char *name, *table, *position;
  int batch;        // so many at a time
  bool is_rebuild;  // its tasks are pieces of larger ones, one for each table
};
inline constexpr TaskQueue kDeltaTasks = {"delta", "sql_tbl_delta_v1", "nextDeltaSyncRowID", 500, false};
inline constexpr TaskQueue kFullTasks = {"full", "sql_tbl_full_v1", "nextFullSyncRowID", 3, true};

/// One thread for each main database file. It works until the object ends, which waits for the tasks at hand.
class IndexWorker {
 public:
  struct Settings {
    std::string main_path, index_path;
    std::string alias;  // of the main database in the tasks
    std::string key;    // of both files; empty: they are plain
    std::string vfs;
  };

  /// Makes the index database if there is none. `main` is a connection to the main database. Answers SQLite's
  /// code.
  static int Start(sqlite3* main, Settings settings, std::shared_ptr<IndexWorker>* worker);

  const std::string& alias() const { return settings_.alias; }

  /// Another connection to the index database, for any thread.
  int OpenIndex(Database* index) const { return OpenIndex(settings_, index); }

 private:
  IndexWorker(Settings settings, Database index);
  static int OpenIndex(const Settings& settings, Database* index);

  void Work();
  bool AttachMain();
  void RunTasks(const TaskQueue& queue);
  int RunBatch(const TaskQueue& queue);
  void SetRebuiltTable(const std::string& table);

  const Settings settings_;
  const Database index_;  // used on the thread
  bool is_attached_ = false;
  int failed_attaches_ = 0;
  std::string rebuilt_table_;                     // of the last full task, while more may follow
  nolm::base::WorkThread thread_{"fts indexer"};  // last: it ends first
};

}  // namespace sqlite_ext
