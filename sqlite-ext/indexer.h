/* Full-text indexing in the background.
 *
 * On a connection where it is switched on, a write to an FTS5 table of the main database costs one row in a
 * task table. A worker carries the tasks out in another file, the index database, which has FTS5 tables of
 * the same names and columns; the host makes them, and searches there. The index follows within a second or
 * two:
 *
 *   CREATE VIRTUAL TABLE msg USING fts5(a, b)                         in both databases
 *   sqlite3_fts5_async_init(db, &config);                             on each connection that writes
 *   INSERT INTO msg(rowid, a, b) VALUES (7, 'text', NULL)             on it, by a trigger perhaps
 *   SELECT rowid FROM msg WHERE msg MATCH 'text'                      on a connection to the index database
 *
 * A row is replaced by writing it again. Deleting one, and FTS5's commands such as 'rebuild', have no effect;
 * delete in the index database instead. Tokenizers and auxiliary functions of the host's own have to be made
 * known after switching on, and neither "fts5vocab" nor fts5_locale() works on the connection any more.
 *
 * All functions answer SQLite's result codes, and write what fails to its error log. Names are those of
 * tables in the main database, unquoted. */
#pragma once
#include <sqlite3.h>

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

typedef struct sqlite3_fts5_async_config {
  const char* alias; /* under which the tasks name the main database */
  int aliasLength;
  const void* key; /* of both databases; null when they are plain */
  int keyLength;
  const char* ftsPath; /* the index database, made when there is none */
  int ftsPathLength;
} sqlite3_fts5_async_config;

/* Switches indexing on until the connection ends. Connections to the same file share the worker and the first
 * one's configuration. SQLITE_BUSY while the connection has a statement or a transaction. */
int sqlite3_fts5_async_init(sqlite3* db, const sqlite3_fts5_async_config* config);

/* The connection no longer needs the worker, which ends with the last one; its writes still become tasks.
 * Closing the connection does it too. */
int sqlite3_fts5_async_unload(sqlite3* db);

/* Indexes a table anew, in tasks of 2,000 rows. Each is `sql`, which ends where a WHERE may follow, with the
 * range of rowids: "replace into main.msg(rowid, a) select rowid, a from ALIAS.source". Mode 0 does nothing
 * when the table has been rebuilt before, 1 does it again, and 2 makes `sql` a task as it is. `error` may be
 * null; what it gets is released with sqlite3_free. */
int sqlite3_fts5_exec_fullsync(sqlite3* db, const char* table, const char* sql, int mode, char** error);

/* Forgets the tasks of `count` source tables and their FTS5 tables, and which were rebuilt. `fts`, a
 * connection to the index database, may be null: nothing changes there. */
int sqlite3_fts5_async_clear(sqlite3* db, sqlite3* fts, const char* const* tables,
                             const char* const* ftsTables, int count);
/* Drops all that the indexer keeps, in both databases. Unload the connections before. */
int sqlite3_fts5_async_clear_all(sqlite3* db, sqlite3* fts);

/* For many rows at once: the rows that this connection inserts into `table` from now on are noted, and
 * sqlite3_fts5_semi_fullsync makes one task of them, which copies the columns of `ftsTable`. In the index,
 * `bound` stands above the lower 47 bits of the rowids. A preupdate hook of the host's own doesn't work
 * meanwhile. */
int sqlite3_fts5_set_lower_bound(sqlite3* db, const char* table, const char* ftsTable, int bound);
/* The same for a table whose present rows are to stay out. It doesn't begin the noting itself: a call of the
 * function above does, or switch 0x100. */
int sqlite3_fts5_set_lower_bound_discard(sqlite3* db, const char* table, const char* ftsTable, int bound);
int sqlite3_fts5_semi_fullsync(sqlite3* db);

/* Sets and clears switches of the connection: 0x1 writes become tasks, 0x10 no triggers, 0x100 inserted rows
 * are noted. Mask 16 alone also forgets the tables of sqlite3_fts5_set_lower_bound. For a bulk load: disable
 * with 16, set the bounds, insert, semi_fullsync, enable with 16. */
int sqlite3_fts5_trigger_disable(sqlite3* db, int mask);
int sqlite3_fts5_trigger_enable(sqlite3* db, int mask);

/* 0 for an empty table. */
int sqlite3_get_max_rowid(sqlite3* db, const char* table, sqlite3_int64* rowid);
/* The table's name with "_fts" behind it; released with sqlite3_free. */
int sqlite3_get_fts5Name(const char* table, char** name);
/* The digit, in upper case, for 0 to 15. */
char sqlite3IntToHexChar(int value);

/* The writes that have become tasks since executed ones were last looked for. */
extern int g_FTS5_Async_Mgr;

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop
