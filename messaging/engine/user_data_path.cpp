#include "messaging/engine/user_data_path.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Folder;
using zunaloop::kDebug;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

// Empty files; only their being there counts.
constexpr const char* kBrokenMark = ".__db_mailformed_mark__";
constexpr const char* kRemoveFailedMark = ".__db_remove_failed_mark__";
// This one stands beside a folder that takes no mark.
std::string ReadOnlyMark(const std::string& name) { return "." + name + "_readonly"; }

bool Mark(const Folder& data_path, const std::string& name, const char* mark) {
  const Folder folder = data_path.Open(name);
  return folder.Replace(mark, "") || (data_path.Exists(name) && data_path.Replace(ReadOnlyMark(name), ""));
}

}  // namespace

XOJUserDataPathManager::XOJUserDataPathManager(std::string data_path, const WQXUserId& user)
    : data_path_(std::move(data_path)), folder_(data_path_) {
  const std::string name = UserIdConvert::ConvertToUserId(user);
  names_ = {name};
  for (int i = 1; i < 10; ++i) names_.push_back(nolm::base::Concat(name, "_", i));
}

// ---- Finding one ----

// Opens none of them: a process that is short of file descriptors would take each for one that can't be used.
int XOJUserDataPathManager::GetFolderType(const std::string& name) const {
  const std::filesystem::path folder = data_path_ + "/" + name;
  const auto status = [](const std::filesystem::path& path) {
    std::error_code error;
    return std::filesystem::symlink_status(path, error);
  };
  if (!is_directory(status(folder))) return kNoFolder;
  return (exists(status(folder / kBrokenMark)) ? kBroken : 0) |
         (exists(status(folder / kRemoveFailedMark)) ? kRemoveFailed : 0) |
         (folder_.Exists(ReadOnlyMark(name)) ? kReadOnly : 0);
}

std::vector<XOJUserDataPathManager::FolderInfo> XOJUserDataPathManager::ListUserFoldersInfo() const {
  std::vector<FolderInfo> found;
  for (const auto& name : names_)
    if (folder_.Exists(name)) found.push_back({name, GetFolderType(name)});
  return found;
}

std::optional<std::string> XOJUserDataPathManager::GetValidUserFolder() const {
  if (!folder_) Log(kError, "[wqx]Failed to open base_path", data_path_);
  std::optional<std::string> last;
  for (auto& folder : ListUserFoldersInfo())
    if (folder.type == kValid) last = std::move(folder.name);
  return last;
}

std::optional<std::string> XOJUserDataPathManager::GenerateUserFolder() const {
  const auto free = std::find_if(names_.begin(), names_.end(),
                                 [this](const std::string& name) { return !folder_.Exists(name); });
  if (free == names_.end()) {
    Log(kError, "[wqx]Retry exceed max number:", names_.size(), " > ", names_.size());
    return {};
  }
  folder_.Remove(ReadOnlyMark(*free));  // it was an earlier folder's
  return folder_.Open(*free, true) ? std::optional(*free) : std::nullopt;
}

std::optional<std::string> XOJUserDataPathManager::ValidateUserPath() {
  auto name = GetValidUserFolder();
  if (!name) name = GenerateUserFolder();
  if (name) {
    Log(kDebug, "[wqx]Use user folder:", *name);
    return name;
  }
  Log(kError, "[wqx]Failed to ganerate user folder");
  Log(kInfo, "[wqx]Try to release invalid folders");
  ReleaseInvalidFolders();
  name = GenerateUserFolder();
  Log(kInfo, "[wqx]recreate:", name.has_value());
  return name;
}

// ---- Giving one up ----

bool XOJUserDataPathManager::MarkDBMailformed(const std::string& data_path, const std::string& name) {
  const bool marked = Mark(Folder(data_path), name, kBrokenMark);
  if (!marked) Log(kError, "[wqx]base_path failed to open:", data_path, ", folder:", name);
  return marked;
}

bool XOJUserDataPathManager::Release(const std::function<bool(int type)>& which) const {
  bool all = true;
  for (const auto& [name, type] : ListUserFoldersInfo()) {
    if (!which(type)) continue;
    Log(kInfo, "Start remove user folder ", name);
    Mark(folder_, name, kRemoveFailedMark);  // first, so that a removal that is cut short isn't used again
    const bool removed = nolm::base::RemoveTree(data_path_ + "/" + name);
    if (removed) {
      folder_.Remove(ReadOnlyMark(name));
    } else {
      Log(kError, "[wqx]Failed to remove folder:", data_path_, "/", name);
      Mark(folder_, name, kRemoveFailedMark);
    }
    all &= removed;
  }
  return all;
}

bool XOJUserDataPathManager::ReleaseValidFolders() const {
  return Release([](int type) { return type == kValid; });
}

bool XOJUserDataPathManager::ReleaseInvalidFolders() const {
  const bool broken = Release([](int type) { return type & kBroken; });
  return Release([](int type) { return type & (kRemoveFailed | kReadOnly); }) && broken;
}

bool XOJUserDataPathManager::ResetUserData(const std::string& data_path, const WQXUserId& user) {
  const XOJUserDataPathManager folders(data_path, user);
  if (folders.ListUserFoldersInfo().empty()) {
    Log(kError, "[wqx]No folders found for user");
    return false;
  }
  const bool valid = folders.ReleaseValidFolders();
  return folders.ReleaseInvalidFolders() && valid;
}

// ---- The one in use ----

bool UserFolder::Validate() {
  auto name = XOJUserDataPathManager(data_path_, user_).ValidateUserPath();
  std::lock_guard lock(mutex_);
  if (name) name_ = std::move(*name);
  return name.has_value();
}

std::string UserFolder::name() const {
  std::lock_guard lock(mutex_);
  return name_;
}

std::string UserFolder::path() const { return data_path_ + "/" + name(); }

bool UserFolder::Mark() { return XOJUserDataPathManager::MarkDBMailformed(data_path_, name()); }

}  // namespace tessmar::wqx
