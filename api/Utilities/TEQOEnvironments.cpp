/*
 * Keeps the process-wide choice of data folder and server environment, and answers questions about
 * the device from the platform's system information. The data path is guarded by mutex_ and gets
 * its default when it is first asked for. dataPath and logPath also touch the disk, as they create
 * what they name. The rest is looked up anew at each call.
 */
#include "api/Utilities/TEQOEnvironments.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <utility>

#include "nolm/base/deployment.h"
#include "platform/system.h"

// Never deleted, so it can still be used while other static objects are destroyed at exit.
TEQOEnvironments& TEQOEnvironments::shareInstance() {
  static auto& environments = *new TEQOEnvironments;
  return environments;
}

// An empty path brings the default back, as dataPath takes that for unset.
void TEQOEnvironments::setDataPath(std::string path) {
  const std::lock_guard lock(mutex_);
  data_path_ = std::move(path);
}

std::string TEQOEnvironments::dataPath() {
  const std::lock_guard lock(mutex_);
  if (data_path_.empty()) {
    const std::string documents = platform::CurrentSystemInfo().documents_folder;
    // Nothing is stored in this case, so the next call tries again.
    if (documents.empty()) return {};
    data_path_ = documents + "/TEQOData";
  }
  // Both "/a/TEQOData" and "/a/TEQOData/" give "/a/TEQOData". With the slash left on, the parent
  // below would be the folder itself, and create_directories would make it with default
  // permissions before mkdir could close it to others.
  const auto folder = std::filesystem::path(data_path_ + "/").parent_path();  // without a slash at its end
  std::error_code failed;  // whoever opens the first file in it hears of a folder that couldn't be made
  std::filesystem::create_directories(folder.parent_path(), failed);
  ::mkdir(folder.c_str(), 0700);
  return data_path_;
}

std::string TEQOEnvironments::logPath() {
  const std::string documents = platform::CurrentSystemInfo().documents_folder;
  if (documents.empty()) {
    platform::SystemLog("日志文件夹为空");
    return {};
  }
  std::error_code failed;
  std::filesystem::create_directories(documents, failed);
  const std::string path = documents + "/log.txt";
  // Without O_TRUNC an existing log keeps its content. The path is returned even if the file can't
  // be opened.
  if (const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600); file >= 0) ::close(file);
  return path;
}

std::string TEQOEnvironments::longLinkAddr() const {
  return nolm::base::GetDeployment(!prerelease_).longlink_address;
}

std::string TEQOEnvironments::appLocale() const { return deviceLocale(); }
std::string TEQOEnvironments::deviceLocale() const { return platform::CurrentSystemInfo().languages.front(); }
std::string TEQOEnvironments::timeZoneName() const { return platform::CurrentSystemInfo().time_zone; }
std::string TEQOEnvironments::appVersion() const { return HALVERN_VERSION; }
std::string TEQOEnvironments::deviceName() const { return platform::CurrentSystemInfo().device_name; }
std::string TEQOEnvironments::deviceType() const { return platform::CurrentSystemInfo().device_model; }
std::string TEQOEnvironments::osName() const { return platform::CurrentSystemInfo().os_name; }
std::string TEQOEnvironments::osVersion() const { return platform::CurrentSystemInfo().os_version; }
