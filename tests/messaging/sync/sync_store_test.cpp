// The queue of what was pushed: its order, a killed process, a disk that fails, and what the disk shows.
#include "messaging/sync/sync_store.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <utility>

#include "nolm/base/file.h"
#include "nolm/idl/record.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"

namespace {

using nolm::idl::Fields;
using tessmar::wqx::SyncDataObject;
using Store = tessmar::wqx::SyncPlusDatabaseImpl;
using Objects = std::vector<SyncDataObject>;

// The row id stays at its default here. Put writes the real ids into the vector it is given, so a
// test keeps that vector and hands its objects to Remove later.
SyncDataObject Object(std::int32_t biz_type, std::string data) {
  SyncDataObject object;
  object.biz_type = biz_type;
  object.data = std::move(data);
  return object;
}

class SyncStore : public testing::Test {
 protected:
  // Follows each text with a space, or with "- " when the object is offline. A read that failed
  // gives "unreadable", which differs from the empty string of an empty queue.
  static std::string Texts(const std::optional<Objects>& objects) {
    if (!objects) return "unreadable";
    std::string texts;
    for (const auto& object : *objects) texts += object.data + (object.is_offline ? "- " : " ");
    return texts;
  }

  const std::string key = Store::Key({"alice", "halvern"}, "device");
  // Must stay above folder and file, which are built from its path in the order of declaration.
  const TempFolder temp;
  const std::string folder = temp.path, file = folder + "/database/sync.sqlite";
};

TEST_F(SyncStore, IsAQueueForEachBusinessType) {
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  EXPECT_EQ(store.Open(), 0) << "open already";
  struct stat made = {};
  ASSERT_EQ(stat((folder + "/database").c_str(), &made), 0);
  EXPECT_EQ(made.st_mode & 0777, 0700u);
  for (const std::string topic : {"sync", "synca", "syncb"}) {
    SCOPED_TRACE(topic);
    Objects objects = {Object(70, "a"), Object(3, "b"), Object(70, "c"), Object(70, "d")};
    EXPECT_EQ(store.IsEmpty(topic), true);
    ASSERT_TRUE(store.Put(topic, objects));
    // Of a, b, c and d only b has business type 3, so the first two of type 70 are a and c. The
    // next call goes on behind the id of c and finds d.
    EXPECT_EQ(Texts(store.Next(topic, 70, 0, 2)), "a c ");
    EXPECT_EQ(Texts(store.Next(topic, 70, objects[2]._id, 2)), "d ");
    EXPECT_EQ(Texts(store.Next(topic, 3, 0, 200)), "b ");
    EXPECT_TRUE(store.Remove(topic, {objects[0], objects[1]}));
    EXPECT_EQ(Texts(store.Next(topic, 70, 0, 200)), "c d ");
    // The id is an upper bound: a and b are gone, and c and d, which have higher ids, don't count.
    EXPECT_EQ(store.IsEmpty(topic, objects[1]._id), true);
    EXPECT_EQ(store.IsEmpty(topic), false);
  }
  Objects none;
  // A topic is also the name of a table, so text that is no known topic has to be refused and not
  // become part of a statement.
  EXPECT_FALSE(store.Put("sync; DROP TABLE sync", none));
  store.Close();
  EXPECT_FALSE(store.Put("sync", none));
  EXPECT_EQ(Texts(store.Next("sync", 70, 0, 1)), "unreadable");
}

TEST_F(SyncStore, KeepsEveryFieldAndHidesIt) {
  // The numbers need all 64 bits or are negative, and the text has a null byte inside, so it is
  // given with its length of 8. A narrower column or a C string on the way would change them.
  SyncDataObject object = {0,         INT64_MIN,        -70,     1LL << 41, 1, 2, 70000,
                           INT64_MAX, {"needle\0x", 8}, "serve", false};
  {
    Store store(folder, key);
    ASSERT_EQ(store.Open(), 0);
    Objects objects = {object, object};
    ASSERT_TRUE(store.Put("synca", objects));
    // Both files are read while the store is open, since SQLite removes the log when the last
    // connection closes. The least size shows that there was something to search.
    for (const std::string end : {"", "-wal"}) {
      const std::string bytes = nolm::base::ReadFile(file + end).value();
      EXPECT_GE(bytes.size(), 4096u);
      for (const char* plain : {"needle", "serve", "SQLite format 3"})
        EXPECT_EQ(bytes.find(plain), bytes.npos) << plain << end;
    }
  }
  // The same letters with the border between two parts moved by one: the parts of a key must not
  // simply run together.
  for (const auto& other : {Store::Key({"alice", "halver"}, "ndevice"), std::string()}) {
    std::string reason;
    EXPECT_EQ(Store(folder, other).Open(&reason), SQLITE_NOTADB);
    EXPECT_EQ(reason, "file is not a database");
  }
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  const auto objects = store.Next("synca", -70, 0, 1);
  ASSERT_TRUE(objects && objects->size() == 1);
  object._id = 1;
  object.is_offline = true;  // it came before this opening
  EXPECT_TRUE(Fields(objects->front()) == Fields(std::as_const(object)));
}

TEST_F(SyncStore, NeedsTheUsersFolder) {
  std::string reason;
  // Open makes the "database" folder inside the user's folder, but must not make the user's folder
  // itself.
  EXPECT_EQ(Store(folder + "/missing", key).Open(&reason), SQLITE_CANTOPEN);
  EXPECT_EQ(reason, "unable to open database file");
  EXPECT_FALSE(std::filesystem::exists(folder + "/missing"));
}

TEST_F(SyncStore, KeepsWhatItTookWhenTheProcessIsKilled) {
  for (int round = 0; round < 10; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      Store store(folder, key);
      Objects objects = {Object(70, std::to_string(round))};
      // The kill comes right behind Put, so neither Close nor a destructor runs. If Open or Put
      // fails, the child leaves by _exit, and WIFSIGNALED tells the parent.
      if (store.Open() == 0 && store.Put("sync", objects)) kill(getpid(), SIGKILL);
      _exit(1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
  }
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  EXPECT_EQ(Texts(store.Next("sync", 70, 0, 200)), "0- 1- 2- 3- 4- 5- 6- 7- 8- 9- ");
}

TEST_F(SyncStore, LeavesRoomOnASmallDisk) {
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  // In all 6 MB pass through the store. The files stay under 2 MB only if the room of removed rows
  // and of the log is used again.
  for (int i = 0; i < 30; ++i) {
    Objects objects = {Object(70, std::string(200'000, 'x'))};
    ASSERT_TRUE(store.Put("sync", objects) && store.Remove("sync", objects));
  }
  EXPECT_LT(std::filesystem::file_size(file) + std::filesystem::file_size(file + "-wal"), 2'000'000u);
}

TEST_F(SyncStore, TakesAllOrNothingWhenTheDiskFails) {
  std::string errors;
  Store store(folder, key, [&](int code, int, const std::string& message) {
    errors += std::to_string(code) + " " + message + "\n";
  });
  ASSERT_EQ(store.Open(), 0);
  // The second object has 1,048,576 bytes, twice the number given to FullDisk. A Put that kept
  // only the first one would show up as "large" in the queue.
  Objects small = {Object(70, "small")}, large = {Object(70, "large"), Object(70, std::string(1 << 20, 'x'))};
  ASSERT_TRUE(store.Put("sync", small));

  {
    const FullDisk full(1 << 19);
    EXPECT_FALSE(store.Put("sync", large));
    EXPECT_FALSE(store.Put("sync", large));
  }
  EXPECT_EQ(errors, "10 disk I/O error\n") << "told once";
  EXPECT_EQ(Texts(store.Next("sync", 70, 0, 200)), "small ");
  EXPECT_TRUE(store.Put("sync", large));
  EXPECT_TRUE(store.Remove("sync", large));
  EXPECT_EQ(Texts(store.Next("sync", 70, 0, 200)), "small ");
}

TEST_F(SyncStore, GoesOnWhenItsOwnLogHasFilledTheDisk) {
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  // The limit goes by the offset in a file, so each file may grow to 200,000 bytes. The lambda
  // captures nothing because SQLite needs a plain function pointer.
  const auto small_disk = [](int fd, const void* bytes, size_t size, off_t at) -> ssize_t {
    if (at + size <= 200'000) return pwrite(fd, bytes, size, at);
    errno = ENOSPC;
    return -1;
  };
  // Which of the two names SQLite calls depends on how it was built, so both are replaced. This
  // holds for the whole process until the call with two nulls restores the defaults.
  for (const char* call : {"pwrite", "pwrite64"})
    vfs->xSetSystemCall(vfs, call, sqlite3_syscall_ptr(+small_disk));
  for (int i = 0; i < 30; ++i) {
    Objects objects = {Object(70, "small")};
    EXPECT_TRUE(store.Put("sync", objects) && store.Remove("sync", objects)) << i;
  }
  vfs->xSetSystemCall(vfs, nullptr, nullptr);
}

TEST_F(SyncStore, DoesNotPassForDamagedWhenTheSystemRunsShort) {
  Store store(folder, key);
  ASSERT_EQ(store.Open(), 0);
  sqlite3_vfs* const vfs = sqlite3_vfs_find("unix");
  // Static, so that the lambda can read it without a capture and still become a function pointer.
  static int reason;
  const auto fail = [](int, const void*, size_t, off_t) -> ssize_t {
    errno = reason;
    return -1;
  };
  for (const auto& [error, code] :
       {std::pair{ENOSPC, SQLITE_FULL}, {EMFILE, SQLITE_NOMEM}, {EIO, SQLITE_IOERR}}) {
    // Open returns 0 at once when the store is open already, so it has to be closed to reach the
    // failing write.
    store.Close();
    reason = error;
    for (const char* call : {"pwrite", "pwrite64"})
      vfs->xSetSystemCall(vfs, call, sqlite3_syscall_ptr(+fail));
    EXPECT_EQ(store.Open(), code);
    vfs->xSetSystemCall(vfs, nullptr, nullptr);
    EXPECT_EQ(store.Open(), 0);
  }
}

}  // namespace
