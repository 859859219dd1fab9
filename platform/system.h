// What the system tells about the device and the host application, and the system's log.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#pragma GCC visibility push(default)
namespace platform {

struct SystemInfo {
  std::string os_name, os_version;
  std::string device_name;             // as the user sees it
  std::string device_model;            // what kind of device it is
  std::string machine;                 // the hardware's identifier
  std::vector<std::string> languages;  // "en-US", the preferred one first; never empty
  std::string time_zone;               // "Europe/Berlin"
  std::string documents_folder;        // the application's own; may not exist yet; empty when there is none
  std::string app_name, app_version;   // the host application's
};

/// What this machine answers.
SystemInfo ReadSystemInfo();

/// What the SDK goes by: the host's answer, or without one the machine's. From any thread. Setting a
/// source waits until the one before isn't running any more.
SystemInfo CurrentSystemInfo();
void SetSystemInfoSource(std::function<SystemInfo()> source);

/// One line to the system's log: the host's, or without one the standard error stream.
void SystemLog(std::string_view line);
/// Takes the lines, on the threads that write them. Setting a log waits until the one before isn't running
/// any more.
void SetSystemLog(std::function<void(std::string_view line)> log);

}  // namespace platform
#pragma GCC visibility pop
