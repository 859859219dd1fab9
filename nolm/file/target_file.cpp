#include "nolm/file/target_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"

namespace nolm::ryx {
namespace {

/// Begins the name of a file that isn't whole yet. The target's own name may be as long as a name can be.
constexpr std::string_view kMark = ".nolm-download-";

}  // namespace

void TargetFile::RemoveLeftovers(const std::filesystem::path& folder) {
  std::error_code error;
  std::filesystem::directory_iterator at(folder.empty() ? "." : folder, error);
  for (; at != std::filesystem::directory_iterator(); at.increment(error)) {
    if (!at->path().filename().native().starts_with(kMark)) continue;
    const char* const path = at->path().c_str();
    const int fd = open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (fd < 0) continue;
    if (flock(fd, LOCK_EX | LOCK_NB) == 0) unlink(path);
    close(fd);
  }
}

bool TargetFile::Open(const std::string& path) {
  Drop();
  struct stat entry;
  if (lstat(path.c_str(), &entry) == 0 && !S_ISREG(entry.st_mode) && !S_ISLNK(entry.st_mode)) {
    fd_ = open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);  // doesn't wait for who reads a pipe
    return fd_ >= 0;
  }
  path_ = path;
  const auto folder = std::filesystem::path(path).parent_path();
  do {
    Drop();
    const std::string name = folder / base::Concat(kMark, base::HexDump(base::RandomBytes(4)));
    fd_ = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0666);
    if (fd_ < 0) return false;
    beside_ = name;
  } while (!Lock());
  return true;
}

/// False when somebody has taken it for a leftover meanwhile. Where files have no locks, nobody can.
bool TargetFile::Lock() const {
  if (flock(fd_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return false;
  struct stat entry;
  return fstat(fd_, &entry) != 0 || entry.st_nlink > 0;
}

bool TargetFile::Empty() { return beside_.empty() || ftruncate(fd_, 0) == 0; }

bool TargetFile::Write(std::string_view bytes) { return base::WriteAll(fd_, bytes); }

bool TargetFile::TakePlace() {
  const int lock = dup(fd_);  // holds until the file has its place
  bool done = close(std::exchange(fd_, -1)) == 0;
  if (!beside_.empty()) {
    done = done && rename(beside_.c_str(), path_.c_str()) == 0;
    if (done) beside_.clear();
  }
  const int error = errno;
  Drop();
  close(lock);
  errno = error;
  return done;
}

void TargetFile::Drop() {
  if (!beside_.empty()) unlink(std::exchange(beside_, {}).c_str());
  if (fd_ >= 0) close(std::exchange(fd_, -1));
}

}  // namespace nolm::ryx
