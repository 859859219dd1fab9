// What the local cache store keeps, hides and survives.
#include "roomsdk/cachedb/localstore.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>
#include <vector>

#include "tests/support/few_descriptors.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"

namespace {

using cachedb::DBErrorCode;
using cachedb::LocalStore;
namespace fs = std::filesystem;

// Each test gets its own folder. Most go through LocalStore's process-wide instance (Init,
// GetInstance, Uninit), the others start and stop a store of their own.
class LocalStoreTest : public testing::Test {
 protected:
  // The body runs before temp is destroyed, so an instance opened by Init is closed while its
  // folder still exists, and the next test starts without one.
  ~LocalStoreTest() override { LocalStore::Uninit(); }

  static std::string Read(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(in), {});
  }
  static void Write(const std::string& path, const std::string& bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
  }

  // Has to stay ahead of folder and file, which are initialised from it in the order of
  // declaration.
  const TempFolder temp;
  const std::string folder = temp.path, file = folder + "/kelmosdk_cache.db";
};

TEST_F(LocalStoreTest, KeepsValuesAcrossClosing) {
  DBErrorCode error = DBErrorCode::kFailure;
  std::string value;
  ASSERT_TRUE(LocalStore::Init(folder));
  // Init on an open store reports success and leaves its folder alone: "/nowhere" isn't opened.
  EXPECT_TRUE(LocalStore::Init("/nowhere")) << "open already";
  EXPECT_FALSE(LocalStore::GetInstance()->Get("token", &value, &error));
  EXPECT_EQ(error, DBErrorCode::kNotFound);
  EXPECT_TRUE(LocalStore::GetInstance()->Set("token", "first"));
  EXPECT_TRUE(LocalStore::GetInstance()->Set("token", "second", &error));
  EXPECT_EQ(error, DBErrorCode::kSuccess);
  EXPECT_TRUE(LocalStore::GetInstance()->Set("empty", ""));

  // The shared pointer keeps the object alive beyond Uninit. Calls on it then fail with kFailure,
  // which callers can tell from kNotFound.
  const auto closed = LocalStore::GetInstance();
  LocalStore::Uninit();
  EXPECT_EQ(LocalStore::GetInstance(), nullptr);
  EXPECT_FALSE(closed->Get("token", &value, &error));
  EXPECT_EQ(error, DBErrorCode::kFailure);

  // The slash at the end has to lead to the same file, or "token" would be missing.
  ASSERT_TRUE(LocalStore::Init(folder + "/"));
  EXPECT_TRUE(LocalStore::GetInstance()->Get("token", &value));
  EXPECT_EQ(value, "second");
  // An empty value is an entry like others: Get returns true for it, unlike for a missing key.
  EXPECT_TRUE(LocalStore::GetInstance()->Get("empty", &value));
  EXPECT_EQ(value, "");
  EXPECT_TRUE(LocalStore::GetInstance()->Delete("token", &error));
  EXPECT_EQ(error, DBErrorCode::kSuccess);
  EXPECT_FALSE(LocalStore::GetInstance()->Delete("token", &error));
  EXPECT_EQ(error, DBErrorCode::kNotFound);
}

TEST_F(LocalStoreTest, HidesKeysAndValues) {
  LocalStore store;
  ASSERT_TRUE(store.Start(folder));
  ASSERT_TRUE(store.Set("cache.auth_token_info_alice", "a-secret-token"));
  store.Stop();
  const std::string bytes = Read(file);
  EXPECT_EQ(bytes.find("a-secret-token"), std::string::npos);
  EXPECT_EQ(bytes.find("auth_token"), std::string::npos);
  struct stat secret = {};
  ASSERT_EQ(stat((folder + "/kelmosdk_cache.key").c_str(), &secret), 0);
  // The mask drops the file type bits of st_mode, leaving the permissions: read and write for the
  // owner, nothing for others.
  EXPECT_EQ(secret.st_mode & 0777, 0600u);
  EXPECT_EQ(secret.st_size, 32);
}

TEST_F(LocalStoreTest, NoticesAChangedValue) {
  LocalStore store;
  ASSERT_TRUE(store.Start(folder));
  ASSERT_TRUE(store.Set("key", std::string(100, 'x')));
  store.Stop();
  std::string bytes = Read(file);
  // One flipped bit leaves the size and SQLite's own structures as they were, so the file still
  // opens and the store's check of the value has to notice.
  bytes.back() ^= 1;  // SQLite fills its pages from the end: the last byte of the value
  Write(file, bytes);
  ASSERT_TRUE(store.Start(folder));
  // A failed Get has to leave the caller's string as it was, hence a text that isn't in the store.
  std::string value = "untouched";
  DBErrorCode error = DBErrorCode::kSuccess;
  EXPECT_FALSE(store.Get("key", &value, &error));
  EXPECT_EQ(error, DBErrorCode::kChecksum);
  EXPECT_EQ(value, "untouched");
  EXPECT_TRUE(store.Set("key", "new"));
  EXPECT_TRUE(store.Get("key", &value));
}

TEST_F(LocalStoreTest, SetsADamagedFileAside) {
  const std::string garbage(5000, '\x5a');
  Write(file, garbage);
  LocalStore store;
  ASSERT_TRUE(store.Start(folder));
  EXPECT_EQ(Read(file + ".damaged"), garbage);
  for (int i = 0; i < 10; ++i) ASSERT_TRUE(store.Set(std::to_string(i), std::string(2000, 'x')));
  store.Stop();

  // The ten values take 20,000 bytes, so half the file loses content and not just slack. What
  // became of the old entries isn't asked, only that the store works again.
  fs::resize_file(file, fs::file_size(file) / 2);
  ASSERT_TRUE(store.Start(folder));
  std::string value;
  EXPECT_TRUE(store.Set("key", "value"));
  EXPECT_TRUE(store.Get("key", &value));
  EXPECT_EQ(value, "value");
}

// Each of these files can be read as far as it goes, and a sign-out would leave its tokens in it.
TEST_F(LocalStoreTest, SetsAFileAsideThatItCannotWrite) {
  LocalStore store;
  ASSERT_TRUE(store.Start(folder));
  ASSERT_TRUE(store.Set("key", "value"));
  store.Stop();
  const std::string healthy = Read(file);
  // The first two places lie in SQLite's 100-byte file header, the third in the stored text of the
  // table's definition.
  for (const std::size_t damage : {std::size_t{18}, std::size_t{47}, healthy.find("key BLOB")}) {
    SCOPED_TRACE(damage);
    std::string bytes = healthy;
    // Flips one bit. In the third case 'k' (0x6b) becomes 'c' (0x63), so the column is called
    // "cey".
    bytes[damage] ^= 8;
    Write(file, bytes);
    ASSERT_TRUE(store.Start(folder));
    // The copy of the round before is still there, so setting aside has to replace it.
    EXPECT_EQ(Read(file + ".damaged"), bytes);
    EXPECT_TRUE(store.Set("key", "new"));
    EXPECT_TRUE(store.Delete("key"));
    store.Stop();
  }
}

TEST_F(LocalStoreTest, KeepsAHealthyFileWhateverItsSurroundings) {
  LocalStore store;
  // Being unable to open or read just now isn't damage: whether or not the value is found, no
  // ".damaged" file may appear.
  const auto expect_kept = [&](bool opens) {
    std::string value;
    EXPECT_EQ(store.Start(folder) && store.Get("key", &value) && value == "value", opens);
    EXPECT_FALSE(fs::exists(file + ".damaged"));
  };
  ASSERT_TRUE(store.Start(folder));
  ASSERT_TRUE(store.Set("key", "value"));
  store.Stop();
  {
    const FewDescriptors none(0);
    expect_kept(false);
  }
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(file.c_str(), &other), SQLITE_OK);
  for (const bool writes : {false, true}) {
    // An immediate transaction still lets others read, so the value is found. An exclusive one
    // keeps them out, and the store has to fail without setting the file aside.
    sqlite3_exec(other, writes ? "BEGIN EXCLUSIVE" : "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
    expect_kept(!writes);
    sqlite3_exec(other, "COMMIT", nullptr, nullptr, nullptr);
  }
  sqlite3_close(other);

  {
    const FullDisk full;
    expect_kept(true);
  }
  // The store is still open from the check above, so Delete has to manage without opening another
  // file.
  const FewDescriptors none(0);
  EXPECT_TRUE(store.Delete("key")) << "who signs out leaves no tokens behind";
}

TEST_F(LocalStoreTest, FailsWithoutItsFolder) {
  EXPECT_FALSE(LocalStore::Init(folder + "/missing"));
  EXPECT_EQ(LocalStore::GetInstance(), nullptr);
}

TEST_F(LocalStoreTest, ServesThreadsWhileItIsClosedAndOpened) {
  ASSERT_TRUE(LocalStore::Init(folder));
  // The vector's destructor joins the threads before the fixture closes the last instance.
  std::vector<std::jthread> threads;
  for (int t = 0; t < 3; ++t)
    threads.emplace_back([key = std::to_string(t)] {
      for (int i = 0; i < 30; ++i) {
        // Holding the pointer keeps the store alive through an Uninit in the middle of the round.
        // Set or Get may then fail, which is accepted; a wrong value isn't.
        const auto store = LocalStore::GetInstance();
        std::string value;
        if (store && store->Set(key, key) && store->Get(key, &value)) {
          EXPECT_EQ(value, key);
        }
      }
    });
  for (int i = 0; i < 10; ++i) {
    LocalStore::Uninit();
    EXPECT_TRUE(LocalStore::Init(folder));
  }
}

}  // namespace
