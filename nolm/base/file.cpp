/*
 * Reads files whole, and replaces them by writing a copy beside them, syncing it and renaming it
 * over the old name. `ReplaceFile` opens the parent of its path as a `Folder`; from there on,
 * entries are reached relative to that folder's descriptor, under names that `IsEntryName` has
 * passed. System failures travel as -1 or an empty result with the reason in errno, so whatever
 * runs between a failing call and its report has to leave errno alone.
 */
#include "nolm/base/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"

namespace nolm::base {
namespace {

void Tell(std::string* error, std::string_view what) {
  if (error) *error = Concat(what, ": ", ErrorString());
}

std::optional<std::string> ReadAndClose(int fd, std::string* error) {
  if (fd < 0) {
    Tell(error, "Failed to open");
    return {};
  }
  std::string bytes;
  char part[16384];
  ssize_t got;
  // A read that a signal cut short is repeated. 0 is the end of the file; any other failure ends
  // the loop and drops what has been read so far.
  while ((got = read(fd, part, sizeof part)) > 0 || (got < 0 && errno == EINTR))
    if (got > 0) bytes.append(part, got);
  if (got < 0) Tell(error, "Failed to read");
  // `close` may change errno, and for `Folder::Read` that is all the caller learns of the reason.
  const int problem = errno;
  close(fd);
  errno = problem;
  return got < 0 ? std::nullopt : std::optional(std::move(bytes));
}

bool IsThere(int folder, const char* name) {
  struct stat entry;
  if (fstatat(folder, name, &entry, AT_SYMLINK_NOFOLLOW) == 0) return true;
  return errno != ENOENT && errno != ENAMETOOLONG;
}

// Asks the system for a checked name; others count as not there.
template <class Call>
auto WithName(const std::string& name, Call call) -> decltype(call(name.c_str())) {
  if (IsEntryName(name)) return call(name.c_str());
  // The system wasn't asked, so errno could still hold the reason of an earlier call.
  errno = EINVAL;
  return -1;
}

constexpr std::string_view kCopyEnd = ".tmp";

// The name that `Replace` gives to what it writes: the file's, eight digits and the end.
bool IsCopy(std::string_view entry, std::string_view name) {
  constexpr std::size_t kDigits = 8;
  // For "state" a copy is named like "state.1234abcd.tmp", which makes 5 + 1 + 8 + 4 = 18
  // characters.
  if (entry.size() != name.size() + 1 + kDigits + kCopyEnd.size() || !entry.starts_with(name)) return false;
  entry.remove_prefix(name.size());
  // ".1234abcd.tmp" is left here: the first character after the dot that is no hex digit has to be
  // the second dot, at 9.
  return entry[0] == '.' && entry.find_first_not_of("0123456789abcdef", 1) == 1 + kDigits &&
         entry.ends_with(kCopyEnd);
}

// Processes that were killed have left them. Once for each file is enough, since a folder may have many
// entries.
void RemoveOldCopies(int folder, const std::string& name) {
  static std::mutex& mutex = *new std::mutex;
  static auto& seen = *new std::set<std::tuple<dev_t, ino_t, std::string>>;
  struct stat status;
  if (fstat(folder, &status) != 0) return;
  {
    std::lock_guard lock(mutex);
    // Device and inode stand for the folder, so reaching it by another path doesn't bring a second
    // search. The lock ends before the slow part.
    if (!seen.emplace(status.st_dev, status.st_ino, name).second) return;
  }
  // `fdopendir` takes over the descriptor it is given, so it gets a new one, and `folder` stays
  // the caller's.
  const int fd = openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return;
  DIR* const entries = fdopendir(fd);  // and closes it in the end
  if (!entries) return void(close(fd));
  while (const dirent* const entry = readdir(entries))
    if (IsCopy(entry->d_name, name)) unlinkat(folder, entry->d_name, 0);
  closedir(entries);
}

}  // namespace

bool IsEntryName(std::string_view name) {
  // The length is given because the text holds a zero byte, at which it would otherwise end.
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

bool WriteAll(int fd, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(fd, bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR) return false;
    if (written > 0) bytes.remove_prefix(written);
  }
  return true;
}

std::optional<std::string> ReadFile(const std::filesystem::path& path, std::string* error) {
  return ReadAndClose(open(path.c_str(), O_RDONLY | O_CLOEXEC), error);
}

bool ReplaceFile(const std::filesystem::path& path, std::string_view bytes, std::string* error) {
  // A bare "state" has no parent path; "." takes its place.
  const Folder folder(path.has_parent_path() ? path.parent_path() : ".", true);
  if (folder) return folder.Replace(path.filename(), bytes, error);
  Tell(error, "cannot make dirs");
  return false;
}

bool RemoveTree(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::remove_all(path, error);
  return !error;
}

Folder::Folder(const std::filesystem::path& path, bool create) {
  if (create) {
    std::filesystem::path made;
    // Goes down part by part: "/a/b" tries "/", "/a" and "/a/b". One that exists is fine; after
    // any other failure `fd_` stays -1.
    for (const auto& part : path)
      if (made /= part; mkdir(made.c_str(), 0700) != 0 && errno != EEXIST) return;
  }
  fd_ = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

Folder::Folder(Folder&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}

Folder& Folder::operator=(Folder&& other) noexcept {
  // The old descriptor goes to `other`, whose destructor closes it.
  std::swap(fd_, other.fd_);
  return *this;
}

Folder::~Folder() {
  if (fd_ >= 0) close(fd_);
}

Folder Folder::Open(const std::string& name, bool create) const {
  // A refused name gives -1, and with it a closed folder.
  return Folder(WithName(name, [&](const char* name) {
    if (create && mkdirat(fd_, name, 0700) != 0 && errno != EEXIST) return -1;
    return openat(fd_, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  }));
}

bool Folder::Exists(const std::string& name) const {
  return fd_ >= 0 && IsEntryName(name) && IsThere(fd_, name.c_str());
}

std::optional<std::string> Folder::Read(const std::string& name) const {
  return ReadAndClose(
      WithName(name, [&](const char* name) { return openat(fd_, name, O_RDONLY | O_NOFOLLOW | O_CLOEXEC); }),
      nullptr);
}

bool Folder::Replace(const std::string& name, std::string_view bytes, std::string* error) const {
  if (IsEntryName(name)) RemoveOldCopies(fd_, name);
  for (;;) {
    // Two writers of one file don't get into each other's way, and the later one wins.
    const std::string copy = Concat(name, '.', HexDump(RandomBytes(4)), kCopyEnd);
    const int fd = WithName(name, [&](const char*) {
      return openat(fd_, copy.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600);
    });
    if (fd < 0) {
      Tell(error, "Failed to open");
      return false;
    }
    // The content has to reach the disk before the rename, or a crash could leave the new name
    // with only part of it.
    const bool written = WriteAll(fd, bytes) && fsync(fd) == 0;
    const bool replaced = written && renameat(fd_, copy.c_str(), fd_, name.c_str()) == 0;
    // `RemoveOldCopies` in another process can't tell a copy in use from an abandoned one. The
    // rename then finds no file, and the loop starts over with a new copy.
    const bool removed = written && !replaced && errno == ENOENT;  // by a process that has just begun
    if (!replaced) {
      Tell(error, "Failed to write");
      unlinkat(fd_, copy.c_str(), 0);
    }
    close(fd);
    if (replaced) fsync(fd_);  // the new name itself
    if (!removed) return replaced;
  }
}

bool Folder::Remove(const std::string& name) const {
  return WithName(name, [&](const char* name) { return unlinkat(fd_, name, 0); }) == 0;
}

}  // namespace nolm::base
