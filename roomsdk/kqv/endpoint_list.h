// What endpoint discovery answers: where the links of this app can connect.
#pragma once
#include <cstddef>
#include <string>
#include <vector>

#include "messaging/engine/wqx_types.h"

namespace tessmar::kqv {

struct EndpointList {
  std::vector<std::string> meta;    // of the room service: host and port
  std::vector<std::string> others;  // of the messaging long link
};

/// What an answer was asked for. A cached one is good for nothing else.
struct EndpointKeyInfo {
  wqx::WQXEnvType env_type = wqx::WQXEnvType::online;
  std::string app_id, device_id, app_version;
  std::string discovery_host{};  // with its port
};

/// Reads a reply or a cache entry. False when any part of it is missing, when it reports no success or lists
/// nothing.
bool ParseEndpointFromJson(const std::string& text, EndpointList* list);

/// Whether a cache entry was made for the same.
bool EndpointJsonCheckKeyInfo(const std::string& text, const EndpointKeyInfo& info);

/// Makes a cache entry of a reply. False when that is no JSON object.
bool EndpointJsonSetKeyInfo(const std::string& text, const EndpointKeyInfo& info, std::string* entry);

/// Puts the list into the device's own order: who lose one server together go on to different ones. A later
/// list keeps that order. Names each server only once: whoever goes from one to the next finds it behind the
/// last one's text.
void SortServers(std::vector<std::string>* servers, std::size_t device);

/// The body of the question.
std::string EndpointRequestBody(const EndpointKeyInfo& info);

}  // namespace tessmar::kqv
