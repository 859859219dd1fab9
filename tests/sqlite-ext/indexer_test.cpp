// Full-text indexes that follow their database in another file.
#include "sqlite-ext/indexer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "sqlite-ext/halvern_sqlite.h"
#include "tests/sqlite-ext/sql.h"
#include "tests/support/temp_folder.h"
#include "tests/support/threads.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

// Reads the recorded tasks from the main database. Sql() joins columns and rows alike with "|", so
// one task reads as its statement, "|", then the rowid it writes.
constexpr char kTasks[] = "SELECT sql_task, fts_rowid FROM sql_tbl_delta_v1";

// Each test has two database files: writes go to main, where they are recorded as tasks, and a
// worker thread carries them out in the index file. A test makes its FTS5 tables in both with
// MakeTables(), calls SwitchOn() on main, writes there, and then waits with Await() for the rows
// to show up in index, since the worker runs at its own pace.
class IndexerTest : public testing::Test {
 protected:
  IndexerTest() {
    main = Open(folder + "/main.db");
    index = Open(folder + "/index.db");
    // The worker uses both files at the same time as the test, so a statement waits up to ten
    // seconds for a lock instead of failing at once.
    sqlite3_busy_timeout(main.get(), 10000);
    sqlite3_busy_timeout(index.get(), 10000);
  }
  void MakeTables(const std::string& sql) {
    // Sql() gives "" for success without rows and the error text otherwise, so a failing statement
    // shows its reason here.
    EXPECT_EQ(Sql(main, sql), "");
    EXPECT_EQ(Sql(index, sql), "");
  }
  int SwitchOn(const Database& db) {
    const std::string path = folder + "/index.db";
    // "biz" is the name under which the tasks find the main database. In their SQL, "main" is the
    // index file, as in "replace into main.msg ... from biz.src".
    const sqlite3_fts5_async_config config = {"biz", 3, nullptr, 0, path.data(), int(path.size())};
    return sqlite3_fts5_async_init(db.get(), &config);
  }
  /// The rows once there are as expected, or what there is after a long time.
  std::string Await(const std::string& sql, const std::string& expected) {
    const auto end = std::chrono::steady_clock::now() + 30s;
    while (Sql(index, sql) != expected && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(20ms);
    // Queries once more, so that after a timeout the failed comparison shows the rows that are
    // really there.
    return Sql(index, sql);
  }

  const TempFolder temp;
  const std::string folder = temp.path;
  // Declared after the folder because members are destroyed in reverse order: both connections are
  // closed before temp goes.
  Database main, index;
};

TEST_F(IndexerTest, WritesReachTheIndexAsTheyWere) {
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a, \"order\")");
  Sql(main,
      "CREATE TABLE source(id INTEGER PRIMARY KEY, text); CREATE TRIGGER t AFTER INSERT ON source BEGIN"
      " INSERT INTO msg(rowid, a) VALUES (new.id, new.text); END");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  // The row reaches msg through a trigger, and recording the task must not disturb
  // last_insert_rowid(), which stays 7.
  EXPECT_EQ(Sql(main, "INSERT INTO source VALUES (7, 'it''s'); SELECT last_insert_rowid()"), "7");
  // The main database's own msg stays empty: the write was turned into a task.
  EXPECT_EQ(Sql(main, "SELECT count(*) FROM msg; PRAGMA integrity_check"), "0|ok");
  // The task holds the values as literals, with the quote doubled, the keyword "order" quoted as a
  // column name, and NULL for the column the trigger left out.
  EXPECT_EQ(Sql(main, kTasks), "replace into main.msg(rowid, a, \"order\") values(7,'it''s',NULL);|7");

  // Values that are easily damaged on the way through SQL text: quotes, a tiny real, the smallest
  // 64-bit integer, infinity (9e999), text with a NUL inside, a blob, an empty string, a real with
  // many digits, and text that would end its literal early and drop the table.
  const std::string values =
      "(8, 'say \"hi\"', 1e-9), (9, 0.1, -9223372036854775808), (10, 9e999, CAST(x'610062' AS TEXT)),"
      "(11, x'00FF', ''), (12, 123456789.123456789, 'x''); DROP TABLE msg; --')";
  EXPECT_EQ(Sql(main, "INSERT INTO msg(rowid, a, \"order\") VALUES " + values), "");
  const std::string rows =
      "SELECT rowid, quote(a), typeof(\"order\"), quote(\"order\") FROM msg WHERE rowid > 7";
  // An ordinary table given the same values is the reference, so types and values are compared
  // without spelling them out. It has no row 7, hence the condition on rowid.
  const Database plain = Open(":memory:");
  Sql(plain, "CREATE TABLE msg(a, \"order\"); INSERT INTO msg(rowid, a, \"order\") VALUES " + values);
  EXPECT_EQ(Await(rows, Sql(plain, rows)), Sql(plain, rows));
  EXPECT_EQ(Sql(index, "SELECT rowid FROM msg WHERE msg MATCH 'it'"), "7");
  EXPECT_EQ(Sql(index, "SELECT rowid FROM msg WHERE msg MATCH 'hi'"), "8");
}

TEST_F(IndexerTest, TakesOnlyWritesThatTheIndexCanFollow) {
  MakeTables(
      "CREATE VIRTUAL TABLE msg USING fts5(a); CREATE VIRTUAL TABLE bare USING fts5(a, content = '');"
      "INSERT INTO msg(rowid, a) VALUES (1, 'before'); INSERT INTO bare(rowid, a) VALUES (1, 'before')");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  // Both statements are accepted but leave no task. The DELETE doesn't remove row 1 from main
  // either: the UPDATE further down still finds it.
  EXPECT_EQ(Sql(main, "DELETE FROM msg; INSERT INTO msg(msg) VALUES ('rebuild')"), "");
  EXPECT_EQ(Sql(main, "DELETE FROM bare"), "cannot DELETE from contentless fts5 table: bare");
  EXPECT_EQ(Sql(main, "SELECT fts5_locale('de', 'x')"), "no such function: fts5_locale");
  EXPECT_EQ(
      Sql(main, "CREATE VIRTUAL TABLE temp.t USING fts5(a); INSERT INTO t VALUES ('x'); SELECT * FROM t"),
      "x");
  // Nothing so far was recorded, neither the refused statements nor the write to the temp table,
  // which FTS5 handled itself.
  EXPECT_EQ(Sql(main, kTasks), "");

  // After a rename the task uses the new name, quoted because of its space. An UPDATE is recorded
  // as a replace of the row under its rowid, here 1.
  EXPECT_EQ(Sql(main, "ALTER TABLE msg RENAME TO \"new msg\"; UPDATE \"new msg\" SET a = 'after'; " +
                          std::string(kTasks)),
            "replace into main.\"new msg\"(rowid, a) values(1,'after');|1");
  // Without the task table a write can't be recorded, so it has to fail visibly rather than be
  // lost.
  EXPECT_EQ(Sql(main, "DROP TABLE sql_tbl_delta_v1; INSERT INTO bare VALUES ('x')"),
            "no such table: main.sql_tbl_delta_v1");

  // Switched off, FTS5 does its work itself, with the tokenizer too.
  sqlite3_fts5_trigger_enable(main.get(), 0x1);
  // Row 1 is found by its pinyin. Row 2 must no longer match "zhangsan", so the UPDATE has to
  // remove the old tokens; the integrity check would report an index that differs from the
  // content.
  EXPECT_EQ(Sql(main,
                "CREATE VIRTUAL TABLE names USING fts5(a, tokenize = \"mobile fields_explain name\");"
                "INSERT INTO names VALUES ('世界'), ('张三'); UPDATE names SET a = '李四' WHERE rowid = 2;"
                "INSERT INTO names(names) VALUES ('integrity-check');"
                "SELECT rowid FROM names WHERE names MATCH 'shijie OR zhangsan'"),
            "1");
}

TEST_F(IndexerTest, ConnectionsShareAWorkerUntilTheLastEnds) {
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a)");
  Database other = Open(folder + "/main.db");
  sqlite3_stmt* statement = nullptr;
  // A statement that is merely prepared, never stepped, is enough to make switching on fail with
  // SQLITE_BUSY. It has to be finalized first.
  sqlite3_prepare_v2(main.get(), "SELECT a FROM msg", -1, &statement, nullptr);
  EXPECT_EQ(SwitchOn(main), SQLITE_BUSY);
  sqlite3_finalize(statement);
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  // Switching on the same connection again is allowed.
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  ASSERT_EQ(SwitchOn(other), SQLITE_OK);

  // A task that fails doesn't keep the next ones from being done.
  EXPECT_EQ(
      Sql(main, "INSERT INTO sql_tbl_delta_v1 VALUES ('x', 'no sql', 1); INSERT INTO msg VALUES ('one')"),
      "");
  EXPECT_EQ(Await("SELECT a FROM msg", "one"), "one");

  // A statement in progress makes sqlite3_close() refuse, and the connection stays open. After
  // finalizing, the close succeeds, and release() keeps the Database from closing the handle a
  // second time.
  sqlite3_prepare_v2(main.get(), "SELECT a FROM msg", -1, &statement, nullptr);
  sqlite3_step(statement);
  EXPECT_EQ(sqlite3_close(main.get()), SQLITE_BUSY);
  sqlite3_finalize(statement);
  EXPECT_EQ(sqlite3_close(main.release()), SQLITE_OK);
  // The first connection is gone, but the worker still serves the other one.
  EXPECT_EQ(Sql(other, "INSERT INTO msg VALUES ('two')"), "");
  EXPECT_EQ(Await("SELECT a FROM msg", "one|two"), "one|two");

  // Without a worker the tasks wait for the next one, which goes on where the last has ended.
  const std::size_t threads = CountThreads();
  // This was the last connection with the worker, so its thread ends and the count falls by one.
  EXPECT_EQ(sqlite3_fts5_async_unload(other.get()), SQLITE_OK);
  EXPECT_TRUE(WaitForThreads(threads - 1));
  EXPECT_EQ(Sql(other, "INSERT INTO msg VALUES ('three')"), "");
  // Removes a row whose task was done long ago. If the next worker began again from the first
  // task, "one" would come back; "two|three" shows that it resumes after the finished ones.
  EXPECT_EQ(Sql(index, "DELETE FROM msg WHERE a = 'one'"), "");
  main = Open(folder + "/main.db");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  EXPECT_EQ(Await("SELECT a FROM msg", "two|three"), "two|three");

  // Without power the main database may lose its last tasks, after they were done.
  EXPECT_EQ(sqlite3_fts5_async_unload(main.get()), SQLITE_OK);
  // Tasks 1 and 2 are the failing one and "one", so this drops those of "two" and "three", which
  // the index has already done. The index's position is now ahead of the task table, yet the task
  // for "four" must not be skipped as done.
  EXPECT_EQ(Sql(main, "DELETE FROM sql_tbl_delta_v1 WHERE rowid > 2"), "");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  EXPECT_EQ(Sql(main, "INSERT INTO msg VALUES ('four')"), "");
  EXPECT_EQ(Await("SELECT a FROM msg", "two|three|four"), "two|three|four");
}

TEST_F(IndexerTest, FollowsAnEncipheredDatabase) {
  // Has to come before the opens below, which ask for "halvern" by name.
  ASSERT_EQ(halvern_sqlite_init(0), SQLITE_OK);
  const std::string key = "a key", main_path = folder + "/enciphered",
                    index_path = folder + "/enciphered index";
  const auto open = [&](const std::string& path, Database* db) {
    sqlite3* opened = nullptr;
    EXPECT_EQ(sqlite3_open_v2(path.c_str(), &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, "halvern"),
              SQLITE_OK);
    // The Database takes the handle before the key is set, so it is closed whatever happens next.
    // The key must be given before the file is first read or written.
    db->reset(opened);
    EXPECT_EQ(sqlite3_key(opened, key.data(), int(key.size())), SQLITE_OK);
    sqlite3_busy_timeout(opened, 10000);
  };
  open(main_path, &main);
  open(index_path, &index);
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a, tokenize = \"mobile fields_explain 'name'\")");
  // The worker opens the index by itself, so it needs the key as well as the path.
  const sqlite3_fts5_async_config config = {
      "biz", 3, key.data(), int(key.size()), index_path.data(), int(index_path.size())};
  ASSERT_EQ(sqlite3_fts5_async_init(main.get(), &config), SQLITE_OK);
  EXPECT_EQ(Sql(main, "INSERT INTO msg VALUES ('世界')"), "");
  EXPECT_EQ(Await("SELECT a FROM msg WHERE msg MATCH 'shijie'", "世界"), "世界");
}

TEST_F(IndexerTest, RebuildsInRanges) {
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a)");
  ASSERT_EQ(
      Sql(main,
          "CREATE TABLE src(a); CREATE TABLE far(a); CREATE TABLE none(a);"
          "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4500) INSERT INTO src SELECT 'w' "
          "|| i FROM n;"
          "INSERT INTO far(rowid, a) VALUES (-9223372036854775808, 1), (5, 1), (9223372036854775807, 1)"),
      "");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  const std::string ranges = "SELECT biz_rowid_lower, biz_rowid_upper FROM sql_tbl_full_v1";
  // Asks for a table to be copied in ranges of rowids, which the worker then works through. The
  // statement is the same whatever the table, as the tests look mainly at the ranges.
  const auto rebuild = [&](const char* table, int mode) {
    return sqlite3_fts5_exec_fullsync(
        main.get(), table, "replace into main.msg(rowid, a) select rowid, a from biz.src", mode, nullptr);
  };
  EXPECT_EQ(rebuild("src", 0), SQLITE_OK);
  EXPECT_EQ(rebuild("src", 0), SQLITE_OK);
  // Ranges span 2000 rowids and the last stops at the highest one, 4500. The second call added
  // none.
  EXPECT_EQ(Sql(main, ranges), "1|2000|2001|4000|4001|4500");
  // The maximum is "w999" because the values are compared as text.
  EXPECT_EQ(Await("SELECT count(*), max(a) FROM msg WHERE msg MATCH 'w*'", "4500|w999"), "4500|w999");

  EXPECT_EQ(Sql(main, "DELETE FROM sql_tbl_full_v1"), "");
  EXPECT_EQ(rebuild("none", 0), SQLITE_OK);
  // An empty table gives no range. The BEGIN puts the next two calls inside an open transaction,
  // which they must leave open for the COMMIT.
  EXPECT_EQ(Sql(main, ranges + "; BEGIN"), "");
  EXPECT_EQ(rebuild("far", 1), SQLITE_OK);
  EXPECT_EQ(rebuild("far", 2), SQLITE_OK);
  // A range starts at a rowid that exists, so the gaps are skipped: the smallest integer plus
  // 1999, then 5 to 2004. The last would overflow and ends at the largest integer instead. The two
  // calls also leave a closing -1|-1.
  EXPECT_EQ(Sql(main, "COMMIT; " + ranges),
            "-9223372036854775808|-9223372036854773809|5|2004|9223372036854775807|"
            "9223372036854775807|-1|-1");
  char* error = nullptr;
  // The message belongs to the caller, who frees it with sqlite3_free().
  EXPECT_EQ(sqlite3_fts5_exec_fullsync(main.get(), "missing", "x", 0, &error), SQLITE_ERROR);
  EXPECT_STREQ(error, "no such table: main.missing");
  sqlite3_free(error);
  // "none" is listed although it had no rows, "src" once despite two calls, and "missing" not at
  // all.
  EXPECT_EQ(Sql(main, "SELECT tblName FROM full_sync_info_v1 ORDER BY 1"), "far|none|src");
}

TEST_F(IndexerTest, CopiesABulkLoadInOneTask) {
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a)");
  ASSERT_EQ(
      Sql(main,
          "CREATE TABLE src(a); CREATE TABLE more(a); INSERT INTO more VALUES ('old'); CREATE TABLE log(x);"
          "CREATE TRIGGER t AFTER INSERT ON src BEGIN INSERT INTO log VALUES (1); END"),
      "");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  sqlite3* const db = main.get();
  // The order matters: disable, set the bounds, load the rows, let sqlite3_fts5_semi_fullsync()
  // write the tasks, then enable again. In between, the trigger on src doesn't fire.
  EXPECT_EQ(sqlite3_fts5_trigger_disable(db, 16), SQLITE_OK);
  // The bound becomes the high part of the rowids in the index, so rows of several tables can
  // share msg without clashing. Table names match regardless of case.
  EXPECT_EQ(sqlite3_fts5_set_lower_bound(db, "SRC", "msg", 3), SQLITE_OK);
  EXPECT_EQ(sqlite3_fts5_set_lower_bound_discard(db, "more", "msg", 4), SQLITE_OK);
  EXPECT_EQ(sqlite3_fts5_set_lower_bound(db, "log", "missing", 5), SQLITE_ERROR);
  EXPECT_EQ(
      Sql(main,
          "INSERT INTO src(rowid, a) VALUES (20, 'x'), (10, 'y'); UPDATE src SET rowid = 30 WHERE a = 'x';"
          "INSERT INTO more VALUES ('new')"),
      "");
  EXPECT_EQ(sqlite3_fts5_semi_fullsync(db), SQLITE_OK);
  EXPECT_EQ(sqlite3_fts5_trigger_enable(db, 16), SQLITE_OK);
  // One task covers the rowids inserted into a table, 10 to 20 for src and just 2 for more, so
  // "old" in row 1 stays out. The -1 stands where a task has no single rowid.
  EXPECT_EQ(Sql(main, kTasks),
            "replace into main.msg(rowid,a) select (4<<(63-16))+rowid,a from biz.more where rowid>=2 and "
            "rowid<=2;|-1|"
            "replace into main.msg(rowid,a) select (3<<(63-16))+rowid,a from biz.SRC where rowid>=10 and "
            "rowid<=20;|-1");
  // With 16, the bound is shifted by 47 bits: 3 * 2^47 + 10 = 422212465065994 and 4 * 2^47 + 2 =
  // 562949953421314. "x" is missing because it moved to rowid 30, outside the range.
  EXPECT_EQ(Await("SELECT rowid, a FROM msg", "422212465065994|y|562949953421314|new"),
            "422212465065994|y|562949953421314|new");
  // The trigger logged nothing during the load and works again afterwards.
  EXPECT_EQ(Sql(main, "SELECT count(*) FROM log; INSERT INTO src VALUES ('z'); SELECT count(*) FROM log"),
            "0|1");
}

TEST_F(IndexerTest, ForgetsTasks) {
  MakeTables("CREATE VIRTUAL TABLE msg USING fts5(a)");
  ASSERT_EQ(SwitchOn(main), SQLITE_OK);
  sqlite3* const db = main.get();
  // Executed tasks go once there are many of them.
  EXPECT_EQ(Sql(main,
                "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10100)"
                "INSERT INTO sql_tbl_delta_v1 SELECT 'msg', 'SELECT 1', i FROM n"),
            "");
  // Marks the 10100 filler tasks as done by moving the index's position past them.
  EXPECT_EQ(Sql(index, "UPDATE sql_tbl_pos_v1 SET nextDeltaSyncRowID = 10101"), "");
  // 49 writes leave the oldest task in place; the fiftieth clears the executed ones.
  for (int i = 0; i < 49; ++i) Sql(main, "INSERT INTO msg VALUES ('w')");
  EXPECT_EQ(Sql(main, "SELECT min(rowid) FROM sql_tbl_delta_v1"), "1");
  Sql(main, "INSERT INTO msg VALUES ('w')");
  // At most ten of the fillers, 10091 to 10100, may remain.
  EXPECT_GE(std::stoi(Sql(main, "SELECT min(rowid) FROM sql_tbl_delta_v1")), 10091);
  // Clearing must not take tasks that are still to be done: all 50 rows arrive.
  EXPECT_EQ(Await("SELECT count(*) FROM msg", "50"), "50");

  // New tasks aren't taken for forgotten ones that were done.
  const char *const tables[] = {"src"}, *const fts_tables[] = {"msg"};
  // Empties the task table while the worker is on. The next task must be carried out even if its
  // rowid was used before.
  EXPECT_EQ(sqlite3_fts5_async_clear(db, nullptr, tables, fts_tables, 1), SQLITE_OK);
  EXPECT_EQ(Sql(main, "SELECT sql_task FROM sql_tbl_delta_v1; INSERT INTO msg VALUES ('again')"), "");
  EXPECT_EQ(Await("SELECT a FROM msg WHERE msg MATCH 'again'", "again"), "again");

  EXPECT_EQ(sqlite3_fts5_async_unload(db), SQLITE_OK);
  // Removes the bookkeeping tables from both files, once the worker has been unloaded.
  EXPECT_EQ(sqlite3_fts5_async_clear_all(db, index.get()), SQLITE_OK);
  // Two counts of zero, one from each database, joined as text.
  EXPECT_EQ(Sql(main, "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'sql_tbl%' OR name LIKE 'full%'") +
                Sql(index, "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'sql_tbl%'"),
            "00");
}

TEST_F(IndexerTest, NamesTablesAndDigits) {
  char* name = nullptr;
  EXPECT_EQ(sqlite3_get_fts5Name("msg", &name), SQLITE_OK);
  EXPECT_STREQ(name, "msg_fts");
  sqlite3_free(name);
  EXPECT_EQ(sqlite3IntToHexChar(9), '9');
  EXPECT_EQ(sqlite3IntToHexChar(15), 'F');
}

}  // namespace
