#include "platform/system.h"

#include <errno.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <utility>

#include "nolm/base/callback_slot.h"
#include "nolm/base/guarded.h"

namespace platform {
namespace {

std::string Environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string FirstLine(const char* path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

std::vector<std::string> Languages() {
  std::vector<std::string> languages;
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {  // LANGUAGE holds a list
    std::string list = Environment(name) + ":";
    for (std::size_t end; (end = list.find(':')) != list.npos; list.erase(0, end + 1)) {
      std::string language = list.substr(0, std::min(end, list.find_first_of(".@")));
      if (language.empty() || language == "C" || language == "POSIX") continue;
      if (const auto at = language.find('_'); at != language.npos) language[at] = '-';
      languages.push_back(std::move(language));
    }
    if (!languages.empty()) return languages;
  }
  return {"en"};
}

std::string TimeZone() {
  std::string zone = Environment("TZ");
  if (zone.empty()) {
    std::error_code failed;
    zone = std::filesystem::canonical("/etc/localtime", failed).string();
  }
  const std::string_view folder = "zoneinfo/";  // of "/usr/share/zoneinfo/Europe/Berlin"
  if (const auto at = zone.find(folder); at != zone.npos) return zone.substr(at + folder.size());
  return zone.empty() || zone.front() == '/' ? "UTC" : zone.substr(zone.front() == ':');
}

std::string DocumentsFolder(const std::string& app_name) {
  std::filesystem::path data = Environment("XDG_DATA_HOME");
  if (!data.is_absolute()) {
    std::string home = Environment("HOME");
    if (home.empty()) {
      std::vector<char> buffer(16384);
      passwd entry{}, *found = nullptr;
      getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found);
      if (found) home = found->pw_dir;
    }
    if (home.empty()) return {};
    data = std::filesystem::path(home) / ".local/share";
  }
  return data / app_name;
}

auto& Source() {
  static auto* const source = new nolm::base::CallbackSlot<SystemInfo()>(ReadSystemInfo);
  return *source;
}

void WriteToTerminal(std::string_view line) {
  const std::string whole = std::string(line) + '\n';  // in one write, lines of several threads don't mix
  [[maybe_unused]] const auto written = write(STDERR_FILENO, whole.data(), whole.size());
}

auto& Log() {
  static auto* const log = new nolm::base::CallbackSlot<void(std::string_view)>(WriteToTerminal);
  return *log;
}

}  // namespace

SystemInfo ReadSystemInfo() {
  utsname system{};
  uname(&system);
  SystemInfo info;
  info.os_name = system.sysname;
  info.os_version = system.release;
  info.device_name = system.nodename;
  info.machine = system.machine;
  info.device_model = FirstLine("/sys/class/dmi/id/product_name");
  if (info.device_model.empty()) info.device_model = info.machine;
  info.languages = Languages();
  info.time_zone = TimeZone();
  info.app_name = program_invocation_short_name;
  info.app_version = "0.0";
  info.documents_folder = DocumentsFolder(info.app_name);
  return info;
}

SystemInfo CurrentSystemInfo() { return Source()(); }

void SetSystemInfoSource(std::function<SystemInfo()> source) {
  Source().Set(source ? std::move(source) : ReadSystemInfo);
}

void SystemLog(std::string_view line) {
  nolm::base::Guarded("the system's log", [&] { Log()(line); });
}

void SetSystemLog(std::function<void(std::string_view line)> log) {
  Log().Set(log ? std::move(log) : WriteToTerminal);
}

}  // namespace platform
