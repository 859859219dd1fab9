// The folders in which users keep their files.
#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "messaging/engine/wqx_types.h"
#include "nolm/base/file.h"

namespace tessmar::wqx {

/// A user has up to ten folders below the data path: "uid@domain", then "uid@domain_1" to "…_9". One whose
/// database is broken isn't mended: the user moves on to the next, and what is marked goes when none is left.
/// Made for one task, on one thread.
class XOJUserDataPathManager {
 public:
  XOJUserDataPathManager(std::string data_path, const WQXUserId& user);

  /// The name of the folder to use, which is there then.
  std::optional<std::string> ValidateUserPath();

  std::optional<std::string> GetValidUserFolder() const;
  std::optional<std::string> GenerateUserFolder() const;  // a new one
  /// Both tell whether all of them are gone.
  bool ReleaseValidFolders() const;
  bool ReleaseInvalidFolders() const;

  /// The folder isn't used any more. False when that couldn't be written down.
  static bool MarkDBMailformed(const std::string& data_path, const std::string& name);
  /// Removes all that a user has. False when something is left, or there was nothing.
  static bool ResetUserData(const std::string& data_path, const WQXUserId& user);

 private:
  enum Type : int { kValid = 0, kBroken = 1, kRemoveFailed = 2, kNoFolder = 4, kReadOnly = 16 };
  struct FolderInfo {
    std::string name;
    int type;
  };

  int GetFolderType(const std::string& name) const;
  std::vector<FolderInfo> ListUserFoldersInfo() const;
  bool Release(const std::function<bool(int type)>& which) const;

  const std::string data_path_;
  const nolm::base::Folder folder_;
  std::vector<std::string> names_;  // that the user's folders may have
};

/// The folder that a user has at the moment. From any thread.
class UserFolder {
 public:
  UserFolder(std::string data_path, WQXUserId user)
      : data_path_(std::move(data_path)), user_(std::move(user)) {}

  /// Finds one that may be used, or makes one. The name changes when the one before was given up.
  bool Validate();
  const std::string& data_path() const { return data_path_; }
  std::string name() const;  // below the data path
  std::string path() const;  // all of it
  /// Gives the folder up because of its database: the next `Validate` finds another one.
  bool Mark();

  std::atomic<bool> marked = false;  // for those who have it given up once, however often they notice

 private:
  const std::string data_path_;
  const WQXUserId user_;
  mutable std::mutex mutex_;
  std::string name_;
};

}  // namespace tessmar::wqx
