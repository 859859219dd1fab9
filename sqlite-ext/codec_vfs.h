// A VFS that enciphers databases on their way to the disk: the pages of the file itself, of its WAL and of
// its rollback journal. Headers and checksums of the latter two stay plain.
#pragma once
#include <sqlite3.h>

#include <memory>
#include <string_view>

#include "sqlite-ext/page_cipher.h"

namespace sqlite_ext {

inline constexpr char kVfsName[] = "halvern";

/// Registers the VFS under its name, over the one that is the process's default at the first call.
/// `as_default` makes it the default itself. Any number of times, from any thread.
int RegisterCodecVfs(bool as_default = false);

/// What a database is read and written with; the two differ only while its key is changed. None: as it is.
struct PageKeys {
  std::shared_ptr<const PageCipher> read, write;
};

/// Those of the connection's main database, for as long as it is open. Nothing when it has another VFS, or no
/// file.
PageKeys* KeysOf(sqlite3* db);

/// Sorts and large statements write plain rows to them.
int KeepTemporaryFilesInMemory(sqlite3* db);

/// Gives a key to the next database that this thread opens while the object lives. For ATTACH, which reads
/// the file at once: in a URI the key would show in error texts. Not within each other.
class KeyForNextDatabase {
 public:
  explicit KeyForNextDatabase(std::string_view key);  // an empty one is none
  ~KeyForNextDatabase();
  KeyForNextDatabase(const KeyForNextDatabase&) = delete;
};

}  // namespace sqlite_ext
