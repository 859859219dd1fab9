#include "sqlite-ext/halvern_sqlite.h"

#include <sqlite3.h>

#include "sqlite-ext/codec_vfs.h"
#include "sqlite-ext/tokenizer.h"

namespace {

// What every connection gets that the process opens from now on. An error fails its opening.
int SetUpConnection(sqlite3* db, char** /*error*/, const sqlite3_api_routines*) {
  if (const int code = sqlite3_init_fts_mobile_tokenizer(db)) return code;
  const sqlite_ext::PageKeys* const keys = sqlite_ext::KeysOf(db);
  return keys && keys->read ? sqlite_ext::KeepTemporaryFilesInMemory(db) : SQLITE_OK;  // its URI had a key
}

}  // namespace

int halvern_sqlite_init(int as_default) {
  const int code = sqlite_ext::RegisterCodecVfs(as_default != 0);
  return code == SQLITE_OK ? sqlite3_auto_extension(reinterpret_cast<void (*)()>(SetUpConnection)) : code;
}
