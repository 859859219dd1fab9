/* Enciphered SQLite databases, for a host application's own use.
 *
 * The library leaves the SQLite of its process alone until halvern_sqlite_init is called. From then on a
 * database that is opened with the VFS "halvern" can have a key:
 *
 *   halvern_sqlite_init(0);
 *   sqlite3_open_v2(path, &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, "halvern");
 *   sqlite3_key(db, key, key_size);
 *
 * Instead of the last call, the pragmas "key" and "hexkey" work, and "hexkey" in a URI. That is also the way
 * for ATTACH, whose KEY clause SQLite ignores, and for VACUUM INTO, which else writes a plain copy. A
 * connection that has a key itself keeps its temporary files in memory; one that only attaches enciphered
 * files has to be told: PRAGMA temp_store=MEMORY.
 *
 * What it protects from: somebody who gets hold of the files reads no content in them, nor in the WAL and the
 * journal. What it doesn't: each block of 16 bytes is enciphered alone with AES-128, and nothing is signed.
 * So it shows which blocks are equal, and whoever can write to a file can swap, repeat or spoil blocks
 * unnoticed. The key is the first 16 bytes of what is given: give random bytes, or a digest, rather than a
 * password. */
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

#define HALVERN_SQLITE_API __attribute__((visibility("default")))

struct sqlite3;

/* Makes the VFS known, with `as_default` as the one that every database of the process is opened with; files
 * without a key stay as they are. Any number of times, from any thread. Answers a result code of SQLite.
 *
 * Each connection that is opened from then on also knows the tokenizer "mobile". With SQLite 3.47 or newer
 * that puts a line about a "non-text filename" into its error log, which means nothing. */
HALVERN_SQLITE_API int halvern_sqlite_init(int as_default);

/* Sets the key that the main database is read and written with, before its first use. A wrong one shows at
 * the first statement, which fails with SQLITE_NOTADB. No key, or a database in memory: nothing happens. A
 * connection with another VFS is left to the next library that has this function, as SQLCipher; without one
 * it gets SQLITE_NOTFOUND. */
HALVERN_SQLITE_API int sqlite3_key(struct sqlite3* db, const void* key, int size);

/* Writes the main database anew with another key, or with none. Needs the file for itself: SQLITE_BUSY when
 * others use it, or when the connection is within a transaction. When it fails, or the process ends midway,
 * the old key holds. */
HALVERN_SQLITE_API int sqlite3_rekey(struct sqlite3* db, const void* key, int size);

/* The same; only the next library uses the name. */
HALVERN_SQLITE_API int sqlite3_key_v2(struct sqlite3* db, const char* name, const void* key, int size);
HALVERN_SQLITE_API int sqlite3_rekey_v2(struct sqlite3* db, const char* name, const void* key, int size);

#ifdef __cplusplus
}
#endif
