// Files that hold state, and packed texts.
#include "nolm/base/file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>
#include <vector>

#include "nolm/base/zip.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"

namespace nolm::base {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

// Tests files that are replaced as a whole, a folder handle that is given names from outside, and
// texts packed as gzip. Every FileTest works below root, the path of its own TempFolder. Entries
// counts what lies there at the end, so a temporary copy left behind shows as a wrong number. The
// Zip tests touch no files and need no fixture.
class FileTest : public testing::Test {
 protected:
  // Gives the permission bits alone. If stat fails, the zeroed entry yields 0, which matches no
  // mode expected here.
  static int Mode(const fs::path& path) {
    struct stat entry {};
    stat(path.c_str(), &entry);
    return entry.st_mode & 0777;
  }
  std::size_t Entries() const { return std::distance(fs::directory_iterator(root), {}); }

  // Has to stand before root, which is initialised from its path.
  const TempFolder temp;
  const fs::path root = temp.path;
};

TEST_F(FileTest, ReplacesWholeFilesForTheirOwnerOnly) {
  // With this mask, the usual modes 0666 and 0777 would end as 0644 and 0755, so 0600 and 0700
  // below must come from ReplaceFile itself.
  umask(022);
  const fs::path path = root / "a/b/state";
  EXPECT_TRUE(ReplaceFile(path, "one\0"s));
  EXPECT_TRUE(ReplaceFile(path, "two\0"s));
  EXPECT_EQ(ReadFile(path), "two\0"s);
  EXPECT_EQ(Mode(path), 0600);
  EXPECT_EQ(Mode(root / "a"), 0700);

  std::string error;
  EXPECT_EQ(ReadFile(root / "none", &error), std::nullopt);
  EXPECT_EQ(error, "Failed to open: No such file or directory");
  EXPECT_EQ(ReadFile(root, &error), std::nullopt);
  EXPECT_EQ(error, "Failed to read: Is a directory");
  // path is a regular file, so it cannot serve as a parent folder.
  EXPECT_FALSE(ReplaceFile(path / "below a file", "x", &error));
  EXPECT_EQ(error, "cannot make dirs: Not a directory");
}

TEST_F(FileTest, WriteThatBreaksOffLeavesTheOldContent) {
  ASSERT_TRUE(ReplaceFile(root / "state", "old"));
  std::string error;
  {
    // The 5000 bytes do not fit in the limit of 1000, so the write fails midway. The block ends
    // the limit before the results are checked.
    const FullDisk full(1000);
    EXPECT_FALSE(ReplaceFile(root / "state", std::string(5000, 'x'), &error));
  }
  EXPECT_EQ(error, "Failed to write: File too large");
  EXPECT_EQ(ReadFile(root / "state"), "old");
  // The half-written copy must be gone as well.
  EXPECT_EQ(Entries(), 1);
}

TEST_F(FileTest, CopiesOfKilledProcessesGoAndNothingElse) {
  // Each name misses the pattern of "stamp.", eight lower-case hex digits and ".tmp" in one place,
  // such as seven digits, nine digits, capitals or an underscore for a dot.
  const std::vector<std::string> others = {"stamp.0123abcd.tmp2", "stamp.0123abc.tmp",  "stamp.0123ABCD.tmp",
                                           "stamp.0123abcdtmp",   "tamp.0123abcd.tmp",  "stamp_0123abcd.tmp",
                                           "stamp.0123abcd_tmp",  "stamp.0123abcde.tmp"};
  for (const std::string& name : others) std::ofstream(root / name) << "s";
  for (const char* name : {"stamp.0123abcd.tmp", "stamp.ffffffff.tmp"}) std::ofstream(root / name) << "s";
  EXPECT_TRUE(ReplaceFile(root / "stamp", "new"));
  for (const std::string& name : others) EXPECT_TRUE(fs::exists(root / name)) << name;
  // The eight others and stamp itself make nine; the two stale copies no longer count.
  EXPECT_EQ(Entries(), others.size() + 1);
}

// Each process begins with the removal of copies that others are still writing.
TEST_F(FileTest, ProcessesAndThreadsMayShareAFolder) {
  std::vector<pid_t> children;
  for (int i = 0; i < 30; ++i) {
    children.push_back(fork());
    // The parent goes on forking; only the child runs the rest of the body.
    if (children.back() != 0) continue;
    std::atomic<bool> ok = true;
    {
      // The jthreads join at the end of this block, so ok is final when it is read. Two of them
      // fight over the same name.
      std::vector<std::jthread> threads;
      for (const char* name : {"one", "one", "two"})
        threads.emplace_back([&, name] {
          for (int n = 0; n < 5; ++n)
            if (!ReplaceFile(root / name, std::string(1000, 'x'))) ok = false;
        });
    }
    // Leaves without running destructors, so the child neither destroys the parent's TempFolder
    // nor carries on with the remaining tests.
    _exit(ok ? 0 : 1);
  }
  for (const pid_t child : children) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  // 30 processes with 3 threads and 5 rounds make 450 replacements, of which just "one" and "two"
  // may remain.
  EXPECT_EQ(Entries(), 2);
}

TEST_F(FileTest, NamesFromOutsideStayInsideTheirFolder) {
  ReplaceFile(root / "secret", "s");
  // The flag makes the folder if it is missing; without it, a missing folder gives a Folder that
  // tests false, as with "none" below.
  const Folder folder(root / "users", true);
  fs::create_symlink(root / "secret", root / "users/link");
  fs::create_symlink(root, root / "users/up");
  ASSERT_TRUE(folder);
  // The last name holds a NUL, at which a system call would cut it to "a".
  for (const std::string& name : {""s, "."s, ".."s, "../secret"s, "a/b"s, "a\0b"s}) {
    EXPECT_FALSE(IsEntryName(name)) << name;
    EXPECT_FALSE(folder.Open(name, true)) << name;
    EXPECT_FALSE(folder.Replace(name, "x")) << name;
    EXPECT_FALSE(folder.Exists(name) || folder.Read(name) || folder.Remove(name)) << name;
  }
  EXPECT_EQ(folder.Read("link"), std::nullopt);
  EXPECT_FALSE(folder.Open("up"));
  EXPECT_TRUE(folder.Replace("link", "mine"));  // the link goes, not what it points at
  EXPECT_EQ(ReadFile(root / "secret"), "s");

  EXPECT_TRUE(folder.Open("u1@app", true).Replace("sync", "1"));
  EXPECT_TRUE(folder.Exists("u1@app"));
  EXPECT_EQ(folder.Open("u1@app").Read("sync"), "1");
  EXPECT_FALSE(Folder(root / "none"));
  EXPECT_FALSE(Folder().Exists("x") || Folder().Open("x", true) || Folder().Replace("x", ""));

  // The link "up" leads back to root, so a removal that followed it would take the secret too.
  EXPECT_TRUE(RemoveTree(root / "users"));
  EXPECT_EQ(Entries(), 1);
}

TEST(Zip, GivesBackWhatWasPacked) {
  for (const std::string& text : {""s, "text\0"s, std::string(300000, 'x')}) {
    const auto packed = Compress(text);
    ASSERT_TRUE(packed);
    // The gzip magic number, then 8 for deflate.
    EXPECT_EQ(packed->substr(0, 3), "\x1f\x8b\x08");
    EXPECT_EQ(Decompress(*packed), text);
  }
}

TEST(Zip, RefusesDamagedAndHugeStreams) {
  std::string packed = *Compress("a text that is long enough to be worth the trouble");
  for (std::size_t size = 0; size < packed.size(); ++size)
    EXPECT_EQ(Decompress(packed.substr(0, size)), std::nullopt);
  // A gzip stream ends with four bytes of CRC-32 and four of length, so the eighth byte from the
  // end is the first of the CRC.
  packed[packed.size() - 8] ^= 1;  // in the check sum
  EXPECT_EQ(Decompress(packed), std::nullopt);

  const std::string bomb = *Compress(std::string(1 << 20, '\0'));
  // The limit is inclusive: one byte less than the text refuses it, its exact size lets it
  // through.
  EXPECT_EQ(Decompress(bomb, (1 << 20) - 1), std::nullopt);
  EXPECT_EQ(Decompress(bomb, 1 << 20)->size(), 1 << 20);
}

}  // namespace
}  // namespace nolm::base
