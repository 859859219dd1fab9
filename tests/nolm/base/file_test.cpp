// Files that hold state, and packed texts.
#include "nolm/base/file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "nolm/base/zip.h"
#include "tests/support/temp_folder.h"

namespace nolm::base {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

class FileTest : public testing::Test {
 protected:
  static int Mode(const fs::path& path) {
    struct stat entry {};
    stat(path.c_str(), &entry);
    return entry.st_mode & 0777;
  }
  std::size_t Entries() const { return std::distance(fs::directory_iterator(root), {}); }

  const TempFolder temp;
  const fs::path root = temp.path;
};

TEST_F(FileTest, ReplacesWholeFilesForTheirOwnerOnly) {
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
  EXPECT_FALSE(ReplaceFile(path / "below a file", "x", &error));
  EXPECT_EQ(error, "cannot make dirs: Not a directory");
}

TEST_F(FileTest, WriteThatBreaksOffLeavesTheOldContent) {
  ASSERT_TRUE(ReplaceFile(root / "state", "old"));
  signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  const rlimit small{1000, limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  std::string error;
  EXPECT_FALSE(ReplaceFile(root / "state", std::string(5000, 'x'), &error));
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_EQ(error, "Failed to write: File too large");
  EXPECT_EQ(ReadFile(root / "state"), "old");
  EXPECT_EQ(Entries(), 1);
}

TEST_F(FileTest, NamesFromOutsideStayInsideTheirFolder) {
  ReplaceFile(root / "secret", "s");
  const Folder folder(root / "users", true);
  fs::create_symlink(root / "secret", root / "users/link");
  fs::create_symlink(root, root / "users/up");
  ASSERT_TRUE(folder);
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

  EXPECT_TRUE(RemoveTree(root / "users"));
  EXPECT_EQ(Entries(), 1);
}

TEST(Zip, GivesBackWhatWasPacked) {
  for (const std::string& text : {""s, "text\0"s, std::string(300000, 'x')}) {
    const auto packed = Compress(text);
    ASSERT_TRUE(packed);
    EXPECT_EQ(packed->substr(0, 3), "\x1f\x8b\x08");
    EXPECT_EQ(Decompress(*packed), text);
  }
}

TEST(Zip, RefusesDamagedAndHugeStreams) {
  std::string packed = *Compress("a text that is long enough to be worth the trouble");
  for (std::size_t size = 0; size < packed.size(); ++size)
    EXPECT_EQ(Decompress(packed.substr(0, size)), std::nullopt);
  packed[packed.size() - 8] ^= 1;  // in the check sum
  EXPECT_EQ(Decompress(packed), std::nullopt);

  const std::string bomb = *Compress(std::string(1 << 20, '\0'));
  EXPECT_EQ(Decompress(bomb, (1 << 20) - 1), std::nullopt);
  EXPECT_EQ(Decompress(bomb, 1 << 20)->size(), 1 << 20);
}

}  // namespace
}  // namespace nolm::base
