// Enciphered databases: what is on the disk, who can read it, and what is left after a crash.
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <optional>
#include <random>
#include <sstream>
#include <utility>

#include "nolm/base/file.h"
#include "sqlite-ext/codec_vfs.h"
#include "sqlite-ext/halvern_sqlite.h"
#include "tests/support/temp_folder.h"

namespace {

using Key = std::optional<std::string>;
// Only the first 16 bytes of a key matter. kKey and kSame first differ in their 17th byte and so
// open the same files, while kOther already differs in its 16th. kNone means that sqlite3_key
// isn't called at all.
const Key kKey = "0123456789abcdefX", kSame = "0123456789abcdefY", kOther = "0123456789abcdeX", kNone;

/// A connection whose statements answer texts: all values, or "error" and the code.
class Database {
 public:
  // The result is kept, not checked, so that a test can look at it. SQLITE_OPEN_URI lets a path
  // that begins with "file:" carry parameters such as hexkey.
  explicit Database(const std::string& path, const char* vfs = "halvern") {
    opened =
        sqlite3_open_v2(path.c_str(), &db, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI, vfs);
  }
  Database(const std::string& path, const Key& key) : Database(path) {
    if (key) {
      EXPECT_EQ(sqlite3_key(db, key->data(), static_cast<int>(key->size())), SQLITE_OK);
    }
  }
  // SQLite refuses to close a connection that still has unfinished statements, so this also finds
  // a statement that the codec left behind.
  ~Database() { EXPECT_EQ(sqlite3_close(db), SQLITE_OK); }
  Database(const Database&) = delete;

  std::string operator()(const std::string& sql) const {
    std::string out;
    const auto take = [](void* to, int count, char** values, char**) {
      for (int i = 0; i < count; ++i)
        *static_cast<std::string*>(to) += std::string(values[i] ? values[i] : "NULL") + ' ';
      return 0;
    };
    const int code = sqlite3_exec(db, sql.c_str(), take, &out, nullptr);
    return code == SQLITE_OK ? out : out + "error " + std::to_string(code);
  }
  int Rekey(const Key& key) const {
    return sqlite3_rekey(db, key ? key->data() : nullptr, key ? static_cast<int>(key->size()) : 0);
  }

  sqlite3* db = nullptr;
  int opened;
};

/// Lets the SQLite of this process write to one file a number of times, and then ends the process, or reports
/// a full disk.
struct Disk {
  enum End { kDies, kIsFull };
  // The file must exist already, since it is known by its inode: the replaced calls see a
  // descriptor and no path. The replacement holds for the whole process until Release, so a test
  // that goes on must call that.
  static void Watch(const std::string& path, int writes, End end) {
    struct stat status = {};
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    inode = status.st_ino;
    left = writes;
    how = end;
    sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
    // Which of the three calls SQLite writes with depends on how it was built, so all are
    // replaced. "write" takes no offset and needs a function of its own.
    for (const char* call : {"write", "pwrite", "pwrite64"})
      vfs->xSetSystemCall(
          vfs, call, call == std::string("write") ? sqlite3_syscall_ptr(Write) : sqlite3_syscall_ptr(PWrite));
  }
  static void Release() {
    sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
    vfs->xSetSystemCall(vfs, nullptr, nullptr);
  }

 private:
  static bool Ends(int file) {
    struct stat status = {};
    // The order counts: writes to other files return before left goes down. With left = 1 the
    // first write to the file passes and sets it to 0, and the second one fails.
    if (fstat(file, &status) != 0 || status.st_ino != inode || left-- > 0) return false;
    // _exit runs no destructors, so SQLite can neither roll back nor tidy up, and the files stay
    // as a crash would leave them. The tests look for this 1.
    if (how == kDies) _exit(1);
    errno = ENOSPC;
    return true;
  }
  static ssize_t Write(int file, const void* bytes, size_t size) {
    return Ends(file) ? -1 : write(file, bytes, size);
  }
  static ssize_t PWrite(int file, const void* bytes, size_t size, off_t at) {
    return Ends(file) ? -1 : pwrite(file, bytes, size, at);
  }

  static inline ino_t inode;
  static inline int left;
  static inline End how;
};

class PageCodec : public testing::Test {
 protected:
  // This runs anew for every test of the process, so registering must also succeed when it was
  // done before.
  PageCodec() { EXPECT_EQ(sqlite_ext::RegisterCodecVfs(), SQLITE_OK); }

  // The connection lives for this one call. It therefore reads what is in the files, not what
  // another connection has cached, and its locks are gone when the answer is there.
  std::string Ask(const Key& key, const std::string& sql = "SELECT count(*) FROM t; PRAGMA integrity_check") {
    return Database(path, key)(sql);
  }
  // The size is checked because a missing or empty file would also hide the word, and the callers
  // that expect false would pass for nothing.
  bool Shows(const std::string& word, const std::string& end = "") {
    const auto bytes = nolm::base::ReadFile(path + end);
    EXPECT_TRUE(bytes && bytes->size() >= 512) << end;
    return bytes && bytes->find(word) != std::string::npos;
  }
  // The rows get the rowids 1 to `rows` without a gap, which later counts and sums rely on. Random
  // blobs make the file large enough for a key change to need many writes.
  void Fill(const Key& key, int rows = 2000) {
    Database db(path, key);
    EXPECT_EQ(
        db("CREATE TABLE t(x); WITH RECURSIVE c(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM c WHERE i < " +
           std::to_string(rows) + ") INSERT INTO t SELECT randomblob(300) FROM c"),
        "");
  }

  const TempFolder temp;
  // The order of these members matters, as each is made from the one before. The folder isn't
  // const because sqlite3_temp_directory wants a pointer to writable characters.
  std::string folder = temp.path, path = folder + "/try.db";
};

TEST_F(PageCodec, HidesPagesInEveryFile) {
  // A persistent journal stays on the disk after the commit, so its pages can be searched, which a
  // deleted one would not allow.
  for (const std::string journal : {"wal", "persist"}) {
    for (const std::string page : {"512", "4096", "65536"}) {
      SCOPED_TRACE(journal + page);
      std::filesystem::remove(path);
      Database db("file:" + path + "?psow=0", kKey);  // lets SQLite pad sectors
      // The page size has to come first: it can't change once the database is in WAL mode.
      EXPECT_EQ(db("PRAGMA page_size=" + page + "; PRAGMA journal_mode=" + journal), journal + ' ');
      // The UPDATE makes the rollback journal save a page that already holds the word; an INSERT
      // into an empty table would leave nothing to find there.
      EXPECT_EQ(db("CREATE TABLE t(x); INSERT INTO t VALUES('needle'); UPDATE t SET x = 'needles'"), "");
      EXPECT_FALSE(Shows("needle", journal == "wal" ? "-wal" : "-journal"));
      EXPECT_FALSE(Shows("SQLite format 3"));
      EXPECT_EQ(Ask(kSame, "SELECT x FROM t"), "needles ") << "only the first 16 bytes count";
      EXPECT_EQ(Ask(kOther), "error 26");
      EXPECT_EQ(Ask(kNone), "error 26");
      EXPECT_EQ(Ask(kKey), "1 ok ") << "those who had the wrong key did no harm";
      // 2 stands for MEMORY. No statement here asks for it, so it comes with the key, and
      // temporary tables don't reach the disk in plain form.
      EXPECT_EQ(db("PRAGMA temp_store"), "2 ");
      // This moves the pages from the WAL into the database, so that the next search covers them
      // there, too. The numbers it answers differ between the journal modes, hence the search for
      // an error alone.
      EXPECT_EQ(db("PRAGMA wal_checkpoint(TRUNCATE)").find("error"), std::string::npos);
      EXPECT_FALSE(Shows("needle"));
    }
  }
}

// The four bytes at offset 8 of a WAL are its page size. 0xFFFFFFE8 plus the 24 bytes of a frame's
// header is 2^32, which is 0 in 32 bits, so code that divides by the frame size or steps by it
// must refuse this first.
TEST_F(PageCodec, ADamagedWalIsAnErrorEveryTime) {
  // It stays open to the end, because the last connection to close would empty the WAL into the
  // database and delete it.
  Database writer(path, kKey);
  EXPECT_EQ(writer("PRAGMA journal_mode=WAL; CREATE TABLE t(x); INSERT INTO t VALUES(1)"), "wal ");
  // A page size that makes no frame at all
  std::fstream(path + "-wal", std::ios::in | std::ios::out).seekp(8).write("\xFF\xFF\xFF\xE8", 4);
  Database reader(path, kKey);
  // The second attempt shows that the first failure left no state behind that lets the damage
  // pass.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(reader("SELECT x FROM t"), "error 10");
}

TEST_F(PageCodec, LeavesEverythingElseAlone) {
  EXPECT_NE(std::string(sqlite3_vfs_find(nullptr)->zName), "halvern");
  Fill(kNone, 10);
  EXPECT_EQ(Database(path, "unix")("PRAGMA integrity_check"), "ok ");
  Database stock(path, "unix"), memory(":memory:", kKey);
  // A connection on another VFS can't be enciphered, and saying so keeps a caller from believing
  // that it is. No key at all is fine there, as nothing is asked for.
  EXPECT_EQ(sqlite3_key(stock.db, "key", 3), SQLITE_NOTFOUND);
  EXPECT_EQ(sqlite3_rekey(stock.db, "key", 3), SQLITE_NOTFOUND);
  EXPECT_EQ(sqlite3_key(stock.db, nullptr, 0), SQLITE_OK);
  EXPECT_EQ(memory("CREATE TABLE t(x); INSERT INTO t VALUES(1); SELECT x FROM t"), "1 ");
  EXPECT_EQ(memory.Rekey(kOther), SQLITE_OK);
}

TEST_F(PageCodec, MakesNoWalWhereFilesShareNoMemory) {
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  static const auto open = vfs->xOpen;
  // Methods of version 1 have no shared memory, and without it SQLite makes no WAL outside
  // exclusive locking mode. It stays with "delete" and the table still works.
  vfs->xOpen = [](sqlite3_vfs* vfs, const char* name, sqlite3_file* file, int flags, int* out_flags) {
    const int code = open(vfs, name, file, flags, out_flags);
    // Static, since the file keeps a pointer to this copy until it is closed. The original table
    // is shared by other files and must not change.
    static sqlite3_io_methods old;
    if (code == SQLITE_OK && flags & SQLITE_OPEN_MAIN_DB) {
      old = *file->pMethods;
      old.iVersion = 1;
      file->pMethods = &old;
    }
    return code;
  };
  EXPECT_EQ(Ask(kKey, "PRAGMA journal_mode=WAL; CREATE TABLE t(x); SELECT count(*) FROM t"), "delete 0 ");
  vfs->xOpen = open;
}

TEST_F(PageCodec, TakesKeysFromPragmasUrisAndTheThread) {
  Fill("short", 10);
  const std::string uri = "file:" + path + "?hexkey=73686f7274", count = "SELECT count(*) FROM t";
  EXPECT_EQ(Ask(kNone, "PRAGMA key='short'; " + count), "ok 10 ");
  EXPECT_EQ(Ask(kNone, "PRAGMA hexkey='73686F7274'; " + count), "ok 10 ");
  EXPECT_EQ(Database(uri)(count), "10 ");
  Database other(folder + "/other.db", kOther);
  // The main database's key doesn't open the attached one. The ATTACH itself fails, so the name
  // `a` is free again for the next line.
  EXPECT_EQ(other("ATTACH '" + path + "' AS a; " + count), "error 26");
  EXPECT_EQ(other("ATTACH '" + uri + "' AS a; " + count + "; DETACH a"), "10 ");
  {
    const sqlite_ext::KeyForNextDatabase key("short");
    EXPECT_EQ(other("ATTACH '" + path + "' AS a; " + count), "10 ");
  }
  EXPECT_EQ(other("PRAGMA a.rekey='new'"), "error 1");
  EXPECT_EQ(other("PRAGMA rekey='new'; CREATE TABLE u(x)"), "ok ");
  EXPECT_EQ(Ask("short", "PRAGMA hexrekey='6e6577'; " + count), "ok 10 ");
}

TEST_F(PageCodec, SurvivesAKeyThatComesTooLate) {
  for (const Key& key : {kNone, kKey}) {
    std::filesystem::remove(path);
    Fill(key, 10);
    {
      Database db(path, key);
      EXPECT_EQ(db("PRAGMA journal_mode=WAL; INSERT INTO t VALUES(1); BEGIN; INSERT INTO t VALUES(2)"),
                "wal ");
      // Inside a transaction the key is refused, so rows 11 and 12 are committed under the right
      // one. Afterwards a wrong key is accepted, and it is the next statement that fails.
      EXPECT_EQ(sqlite3_key(db.db, "late", 4), SQLITE_BUSY);
      EXPECT_EQ(db("COMMIT"), "");
      EXPECT_EQ(sqlite3_key(db.db, "late", 4), SQLITE_OK);
      EXPECT_EQ(db("INSERT INTO t VALUES(3)"), "error 26");
    }
    // The connection with the wrong key has closed by now. As the last one it would normally copy
    // the WAL into the database, and it must not do so with that key.
    EXPECT_EQ(Ask(key), "12 ok ");
  }
}

TEST_F(PageCodec, SurvivesAKeyThatComesBeforeTheWalIsRead) {
  // Optional, so that the test can close it, still with the wrong key, before the last check.
  std::optional<Database> db(std::in_place, path, kKey);
  EXPECT_EQ((*db)("CREATE TABLE t(x); PRAGMA journal_mode=WAL"), "wal ");
  {
    Database other(path, kKey);
    EXPECT_EQ(other("INSERT INTO t VALUES(1)"), "");
    EXPECT_EQ((*db)("PRAGMA journal_mode=DELETE"), "error 5") << "but it has opened the WAL";
  }
  EXPECT_EQ(sqlite3_key(db->db, "late", 4), SQLITE_OK);
  EXPECT_EQ((*db)("SELECT x FROM t"), "error 26");
  db.reset();
  EXPECT_EQ(Ask(kKey), "1 ok ");
}

TEST_F(PageCodec, ChangesKeys) {
  Fill(kNone);
  // Rowids divisible by 3 remain, 3 to 1998. The rows to compare are therefore "666 666333 1998
  // wal ", and the last word shows that each change keeps the journal mode.
  EXPECT_EQ(Ask(kNone, "PRAGMA journal_mode=WAL; DELETE FROM t WHERE rowid % 3"), "wal ");
  const std::string rows = "SELECT count(*), sum(rowid), max(rowid) FROM t; PRAGMA journal_mode";
  const std::string before = Ask(kNone, rows);
  Key now;
  // The steps are plain to kKey, to kOther, to plain, and plain to plain. The last has nothing to
  // do, so it succeeds even where the others are busy, in a transaction or beside a reader.
  for (const Key& next : {kKey, kOther, kNone, kNone}) {
    Database db(path, now);
    EXPECT_EQ(db("BEGIN"), "");
    EXPECT_EQ(db.Rekey(next), now || next ? SQLITE_BUSY : SQLITE_OK);
    EXPECT_EQ(db("COMMIT"), "");
    {
      Database reader(path, now);
      EXPECT_EQ(reader(rows), before);
      EXPECT_EQ(db.Rekey(next), now || next ? SQLITE_BUSY : SQLITE_OK);
    }
    EXPECT_EQ(db.Rekey(next), SQLITE_OK);
    EXPECT_EQ(db(rows), before);
    EXPECT_EQ(Ask(next, rows), before) << "while the other one is open: no lock is left";
    if (now != next) {
      EXPECT_EQ(Ask(now), "error 26");
    }
    now = next;
  }
  EXPECT_EQ(Database(path, "unix")("PRAGMA integrity_check"), "ok ");
}

TEST_F(PageCodec, HidesPagesWhileTheKeyChanges) {
  // 4,000,000 zero bytes give as many "00" pairs, and each becomes six letters: 24,000,000 bytes,
  // above the 20,000,000 that count as large below.
  Ask(kKey, "CREATE TABLE t(x); INSERT INTO t VALUES(replace(hex(zeroblob(4000000)), '00', 'needle'))");
  sqlite3_temp_directory = folder.data();
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  // SQLite believes that its files are gone, while they stay in the folder to be searched.
  vfs->xSetSystemCall(vfs, "unlink", sqlite3_syscall_ptr(+[](const char*) { return 0; }));  // files stay
  Database(path, kKey).Rekey(kOther);
  vfs->xSetSystemCall(vfs, nullptr, nullptr);
  sqlite3_temp_directory = nullptr;
  int large = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    large += file.file_size() > 20'000'000;
    EXPECT_EQ(nolm::base::ReadFile(file.path())->find("needle"), std::string::npos) << file;
  }
  EXPECT_EQ(large, 3) << "the database, its journal and what lay between";
}

TEST_F(PageCodec, KeepsWhatOthersWroteWhenTheKeyChanges) {
  Database db(path, kKey);
  // The SELECT makes this connection read the database before another one writes. A key change
  // that trusted its old view would lose the new row.
  EXPECT_EQ(db("CREATE TABLE t(x); PRAGMA journal_mode=WAL; SELECT * FROM t"), "wal ");
  EXPECT_EQ(Ask(kKey, "INSERT INTO t VALUES(1)"), "");
  EXPECT_EQ(db.Rekey(kOther), SQLITE_OK);
  EXPECT_EQ(db("SELECT count(*) FROM t"), "1 ");

  EXPECT_EQ(db("PRAGMA journal_mode=DELETE"), "delete ");
  // Now the other connection switches the mode behind this one's back, and the key change has to
  // notice that and keep it.
  EXPECT_EQ(Ask(kOther, "PRAGMA journal_mode=WAL"), "wal ");
  EXPECT_EQ(db.Rekey(kKey), SQLITE_OK);
  EXPECT_EQ(Ask(kKey, "PRAGMA journal_mode"), "wal ");
}

TEST_F(PageCodec, WaitsForAWriterBeforeTheKeyChanges) {
  Fill(kKey, 10);
  Database db(path, kKey), writer(path, kKey);
  EXPECT_EQ(writer("BEGIN IMMEDIATE; INSERT INTO t VALUES(1)"), "");
  // One thread runs both connections, so the writer can finish only from within this handler.
  // Returning 1 makes SQLite try again; a failed COMMIT returns 0 and ends the wait.
  const auto commit = [](void* writer, int) {
    return int((*static_cast<Database*>(writer))("COMMIT").empty());
  };
  sqlite3_busy_handler(db.db, commit, &writer);
  EXPECT_EQ(db.Rekey(kOther), SQLITE_OK);
  EXPECT_EQ(db("SELECT count(*) FROM t"), "11 ");
}

TEST_F(PageCodec, KeepsTheOldKeyWhenAChangeFails) {
  for (const auto& [from, to] : {std::pair{kKey, kOther}, {kNone, kOther}, {kKey, kNone}})
    for (const int writes : {1, 20, 60}) {
      SCOPED_TRACE(std::to_string(writes) + from.value_or("none"));
      std::filesystem::remove(path);
      Fill(from);
      {
        Database db(path, from);
        EXPECT_EQ(db("PRAGMA cache_size=10"), "");  // pages leave the cache before the end
        Disk::Watch(path, writes, Disk::kIsFull);
        EXPECT_EQ(db.Rekey(to), SQLITE_FULL);
        Disk::Release();
        EXPECT_EQ(db("SELECT count(*) FROM t; PRAGMA integrity_check"), "2000 ok ");
      }
      // No connection is open at the fork, because SQLite's must not be carried into a child. The
      // child's replaced calls and counters are its own, and it leaves by _exit so that it doesn't
      // go on with the tests.
      const pid_t child = fork();
      if (child == 0) {
        Database db(path, from);
        Disk::Watch(path, writes, Disk::kDies);
        db.Rekey(to);
        _exit(0);
      }
      int status = 0;
      waitpid(child, &status, 0);
      EXPECT_EQ(WEXITSTATUS(status), 1) << "killed midway";
      // After 1 and 60 writes the wrong key comes first and must leave the journal usable. After
      // 20 the old key is the first to see the crash.
      if (writes != 20) {
        EXPECT_EQ(Ask(to), "error 26");
      }
      EXPECT_EQ(Ask(from), "2000 ok ");
    }
}

TEST_F(PageCodec, KeepsTheOldKeyWhileTheWalCannotBeRemoved) {
  Fill(kKey, 10);
  Database db(path, kKey);
  EXPECT_EQ(db("PRAGMA journal_mode=WAL; INSERT INTO t VALUES(1)"), "wal ");
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  const auto fail = [](const char*) {
    errno = EACCES;
    return -1;
  };
  vfs->xSetSystemCall(vfs, "unlink", sqlite3_syscall_ptr(+fail));
  // The change can't go on beside a WAL that stays, so it must stop before the database has pages
  // under the new key.
  EXPECT_EQ(db.Rekey(kOther), SQLITE_READONLY_DIRECTORY);
  vfs->xSetSystemCall(vfs, nullptr, nullptr);
  EXPECT_EQ(Ask(kKey), "11 ok ");
}

TEST_F(PageCodec, HasTheNewKeyWhenTheFailureComesTooLate) {
  Fill(kKey, 10);
  Database db(path, kKey);
  static bool failed;
  failed = false;
  // The journal's header is cleared, which completes the change, before the disk reports an error.
  const auto write = [](int file, const void* bytes, size_t size, off_t at) -> ssize_t {
    const ssize_t written = pwrite(file, bytes, size, at);
    // `failed` is set only by a write of 28 bytes. The first of these is carried out and still
    // reported as an error; exchange then returns true, and later ones pass.
    if (size != 28 || std::exchange(failed, true)) return written;
    errno = EIO;
    return -1;
  };
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  for (const char* call : {"pwrite", "pwrite64"}) vfs->xSetSystemCall(vfs, call, sqlite3_syscall_ptr(+write));
  EXPECT_EQ(db.Rekey(kOther), SQLITE_OK);
  vfs->xSetSystemCall(vfs, nullptr, nullptr);
  // Without this the test would also pass if no such write ever came.
  EXPECT_TRUE(failed);
  EXPECT_EQ(db("INSERT INTO t VALUES(1)"), "");
  EXPECT_EQ(Ask(kOther), "11 ok ");
}

TEST_F(PageCodec, LosesNoCommittedRowWhenProcessesAreKilled) {
  std::mt19937 random(7);
  for (const std::string journal : {"wal", "delete"}) {
    std::filesystem::remove(path);
    Ask(kKey, "PRAGMA journal_mode=" + journal + "; CREATE TABLE t(x INTEGER PRIMARY KEY, y)");
    long committed = 0;
    for (int round = 0; round < 30; ++round) {
      int ends[2];
      ASSERT_EQ(pipe(ends), 0);
      const pid_t child = fork();
      if (child == 0) {
        Database db(path, kKey);
        db("PRAGMA cache_size=20");
        // An empty table answers "NULL ", and the 0 in front turns that into the number 0. Before
        // other numbers it changes nothing.
        for (long last = std::stol('0' + db("SELECT max(x) FROM t"));;) {
          std::string sql = "BEGIN;";
          // A transaction has last % 60 + 1 rows: 1, 2, 4, 8, 16 and 32 from an empty table, then
          // 63 % 60 + 1 = 4. Kills thus meet small and large ones.
          for (long rows = last % 60; rows >= 0; --rows)
            sql += "INSERT INTO t VALUES(" + std::to_string(++last) + ", randomblob(700));";
          // The number goes into the pipe only after its COMMIT has succeeded, so whatever the
          // parent reads there must survive the kill.
          if (db(sql + "COMMIT") != "" || write(ends[1], &last, sizeof last) != sizeof last) _exit(1);
        }
      }
      // While the parent held this end, the loop that empties the pipe would never see its end.
      close(ends[1]);
      if (round % 2) {  // the others may die before their first commit
        ASSERT_EQ(read(ends[0], &committed, sizeof committed), sizeof committed);
      }
      usleep(2000 + random() % 60000);
      kill(child, SIGKILL);
      waitpid(child, nullptr, 0);
      for (long last; read(ends[0], &last, sizeof last) == sizeof last;) committed = last;
      close(ends[0]);
      // In odd rounds wrong keys are the first to open what the kill left, and must not spoil the
      // recovery.
      if (round % 2) {
        EXPECT_EQ(Ask(kOther), "error 26");
        EXPECT_EQ(Ask(kNone), "error 26");
      }
      std::istringstream now(Ask(kKey, "PRAGMA integrity_check; SELECT count(*), max(x) FROM t"));
      std::string health;
      long rows = 0, last = 0;
      now >> health >> rows >> last;
      ASSERT_EQ(health, "ok");
      // The numbers begin at 1 without gaps, so a lost row makes the count smaller than the
      // maximum. For an empty table both are 0.
      ASSERT_EQ(rows, last);
      // There may be more than was reported, as the kill can fall between a COMMIT and its
      // message.
      ASSERT_GE(last, committed);
      committed = last;
    }
    EXPECT_GT(committed, 0);
  }
}

TEST_F(PageCodec, BecomesTheDefaultWhenTheHostAsks) {
  // Repeated calls succeed, and the 0 at the end doesn't take the default back.
  for (const int as_default : {0, 1, 1, 0}) EXPECT_EQ(halvern_sqlite_init(as_default), SQLITE_OK);
  EXPECT_EQ(std::string(sqlite3_vfs_find(nullptr)->zName), "halvern");
  Fill(kKey, 10);
  // The digits spell "0123456789abcdef", the 16 bytes of kKey that count.
  Database db("file:" + path + "?hexkey=30313233343536373839616263646566", nullptr);
  EXPECT_EQ(db("SELECT count(*) FROM t; PRAGMA temp_store; BEGIN EXCLUSIVE"), "10 2 ");
  EXPECT_EQ(Database(path, nullptr).opened, SQLITE_OK) << "without its key, and while it is locked";
  // Both settings belong to the process, and later tests expect "unix" as the default and no
  // extension that loads by itself.
  sqlite3_vfs_register(sqlite3_vfs_find("unix"), true);
  sqlite3_reset_auto_extension();
}

}  // namespace
