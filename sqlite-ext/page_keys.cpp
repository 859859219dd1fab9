// Setting and changing the key of a database.
#include <dlfcn.h>
#include <sqlite3.h>

#include <memory>
#include <string>

#include "nolm/base/crypto.h"
#include "sqlite-ext/codec_vfs.h"
#include "sqlite-ext/halvern_sqlite.h"
#include "sqlite-ext/sql.h"

namespace {

using sqlite_ext::Execute;
using sqlite_ext::PageCipher;
using sqlite_ext::PageKeys;

// What a pragma of the main database answers; nothing when it fails.
std::string Ask(sqlite3* db, const std::string& pragma) {
  sqlite_ext::Statement statement(db, "PRAGMA main." + pragma);
  return statement.Next() ? statement.Text(0) : std::string();
}

bool IsInMemory(sqlite3* db) {
  const char* const file = sqlite3_db_filename(db, "main");
  return !file || !*file;
}

std::shared_ptr<const PageCipher> MakeCipher(const void* key, int size) {
  if (!key || size <= 0) return nullptr;
  return std::make_shared<PageCipher>(std::string_view(static_cast<const char*>(key), size));
}

// SQLCipher has functions of the same names, and a process that links both calls those of the first. A
// connection that isn't ours is for the next.
int PassOn(const char* function, sqlite3* db, const char* name, const void* key, int size) {
  const auto next = reinterpret_cast<decltype(&sqlite3_key_v2)>(dlsym(RTLD_NEXT, function));
  return next ? next(db, name, key, size) : SQLITE_NOTFOUND;
}

// Copies all pages. `end` hears whether that worked, before what a failure leaves is rolled back.
template <class End>
int Copy(sqlite3* from, sqlite3* to, End end) {
  sqlite3_backup* const backup = sqlite3_backup_init(to, "main", from, "main");
  const int code = backup ? sqlite3_backup_step(backup, -1) : sqlite3_errcode(to);
  end(code == SQLITE_DONE);
  sqlite3_backup_finish(backup);
  return code == SQLITE_DONE ? SQLITE_OK : code;
}

// Every page is written anew by copying the database away and back, so that SQLite's own journal, under the
// old key, guards the change. The copy reads each page once, before it writes it. What lies outside meanwhile
// has a key that nobody knows.
int Rewrite(sqlite3* db, PageKeys& keys, std::shared_ptr<const PageCipher> key) {
  const sqlite_ext::KeyForNextDatabase passing(nolm::base::RandomBytes(PageCipher::kBlock));
  sqlite3* scratch = nullptr;  // without a name: SQLite makes a temporary file, and removes it
  int code = sqlite3_open_v2("", &scratch, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, sqlite_ext::kVfsName);
  if (code == SQLITE_OK) code = Copy(db, scratch, [](bool) {});
  if (code == SQLITE_OK) {
    keys.write = key;
    code = Copy(scratch, db, [&](bool done) {
      if (done)
        keys.read = keys.write;
      else
        keys.write = keys.read;
    });
    // The last thing that can fail is to make sure of a change that has taken effect already.
    if (code != SQLITE_OK && Execute(db, "PRAGMA main.schema_version") == SQLITE_NOTADB) {
      keys.read = keys.write = std::move(key);
      code = SQLITE_OK;
    }
  }
  sqlite3_close(scratch);
  return code;
}

}  // namespace

int sqlite_ext::KeepTemporaryFilesInMemory(sqlite3* db) { return Execute(db, "PRAGMA temp_store=MEMORY"); }

int sqlite3_key_v2(sqlite3* db, const char* name, const void* key, int size) {
  auto cipher = MakeCipher(key, size);
  if (!cipher || IsInMemory(db)) return SQLITE_OK;
  PageKeys* const keys = sqlite_ext::KeysOf(db);
  if (!keys) return PassOn("sqlite3_key_v2", db, name, key, size);
  if (sqlite3_txn_state(db, "main") != SQLITE_TXN_NONE) return SQLITE_BUSY;
  keys->read = keys->write = std::move(cipher);
  // Pages that were read before would be written back under a key that isn't the file's.
  sqlite3_file_control(db, "main", SQLITE_FCNTL_RESET_CACHE, nullptr);
  return sqlite_ext::KeepTemporaryFilesInMemory(db);
}

int sqlite3_rekey_v2(sqlite3* db, const char* name, const void* key, int size) {
  if (IsInMemory(db)) return SQLITE_OK;
  PageKeys* const keys = sqlite_ext::KeysOf(db);
  if (!keys) return PassOn("sqlite3_rekey_v2", db, name, key, size);
  auto cipher = MakeCipher(key, size);
  if (!cipher && !keys->read) return SQLITE_OK;
  const sqlite_ext::Locked locked(db);  // other threads may use the connection
  if (!sqlite3_get_autocommit(db) || sqlite3_txn_state(db, "main") != SQLITE_TXN_NONE) return SQLITE_BUSY;
  sqlite_ext::KeepTemporaryFilesInMemory(db);
  Ask(db, "schema_version");  // a look at the file: others may have changed its journal mode

  // A WAL has no place for pages under two keys, and between the two copies nobody may write.
  const std::string locking = Ask(db, "locking_mode"), journal = Ask(db, "journal_mode");
  Ask(db, "journal_mode=DELETE");
  int code = sqlite3_exec(db, "BEGIN EXCLUSIVE; PRAGMA main.locking_mode=EXCLUSIVE; COMMIT", nullptr, nullptr,
                          nullptr);
  // SQLite keeps its pages when it leaves a WAL, also those that others have changed.
  sqlite3_file_control(db, "main", SQLITE_FCNTL_RESET_CACHE, nullptr);
  if (code == SQLITE_OK)
    code = Ask(db, "journal_mode") == "delete" ? Rewrite(db, *keys, std::move(cipher)) : SQLITE_BUSY;
  Ask(db, "locking_mode=" + locking);
  Ask(db, "journal_mode=" + journal);
  Ask(db, "schema_version");  // the lock goes with the next look at the file
  return code;
}

int sqlite3_key(sqlite3* db, const void* key, int size) { return sqlite3_key_v2(db, "main", key, size); }
int sqlite3_rekey(sqlite3* db, const void* key, int size) { return sqlite3_rekey_v2(db, "main", key, size); }
