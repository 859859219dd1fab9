// Files that hold state. They are replaced whole, so that a crash leaves the old or the new content.
#pragma once
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace nolm::base {

/// Whether a text from outside, such as a user's id, may name a file or a folder: it isn't empty, "." or
/// "..", and holds no "/" and no zero byte.
bool IsEntryName(std::string_view name);

/// False when not all of it is written; errno then tells why.
bool WriteAll(int fd, std::string_view bytes);

/// The whole file, or nothing; `error` then tells why.
std::optional<std::string> ReadFile(const std::filesystem::path& path, std::string* error = nullptr);

/// Writes the file whole, with mode 0600, and makes missing folders with mode 0700. When it returns false,
/// the file is as it was, and `error` tells why. Until it is done the content stands beside the file, as
/// "NAME.1234abcd.tmp"; what killed processes have left of that goes with the next process's first call.
bool ReplaceFile(const std::filesystem::path& path, std::string_view bytes, std::string* error = nullptr);

/// Removes a file, or a folder with all that is in it; a link goes, and what it points at stays. False when
/// something is left.
bool RemoveTree(const std::filesystem::path& path);

/// An open folder whose entries are named by texts from outside. Every name is checked, and no entry is
/// reached through a link. A closed one returns false or nothing to everything. errno tells why one couldn't
/// be opened, or a file couldn't be read.
class Folder {
 public:
  Folder() = default;
  /// `create` makes missing folders with mode 0700.
  explicit Folder(const std::filesystem::path& path, bool create = false);
  Folder(Folder&& other) noexcept;
  Folder& operator=(Folder&& other) noexcept;
  ~Folder();

  explicit operator bool() const { return fd_ >= 0; }
  Folder Open(const std::string& name, bool create = false) const;

  bool Exists(const std::string& name) const;  // also when it can't be told
  std::optional<std::string> Read(const std::string& name) const;
  bool Replace(const std::string& name, std::string_view bytes, std::string* error = nullptr) const;
  bool Remove(const std::string& name) const;  // one file

 private:
  explicit Folder(int fd) : fd_(fd) {}

  int fd_ = -1;
};

}  // namespace nolm::base
