// What a room is made of.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

/// One of a room's plugins: its kind ("live", "chat", "rtc", "wb", "class", "doc") and the id it goes by.
struct TEQOPluginInstanceItem {
  std::string pluginId, instanceId;
  std::int64_t createTime = 0;
  std::map<std::string, std::string> extension;
};

struct TEQOPluginInstanceInfo {
  std::vector<TEQOPluginInstanceItem> instanceList;
};

struct TEQORoomBasicInfo {
  std::string roomID, title, notice, ownerID;
  std::int32_t uv = 0, onlineCount = 0;
  TEQOPluginInstanceInfo pluginInstanceInfo;
  std::int32_t pv = 0;
  std::map<std::string, std::string> extension;
  std::vector<std::string> administers;
};
