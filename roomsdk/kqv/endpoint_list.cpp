/*
 * Turns discovery replies into server lists and cache entries. A fresh reply is read by
 * ParseEndpointFromJson and stamped by EndpointJsonSetKeyInfo with what it was asked for; a cached
 * entry has to pass EndpointJsonCheckKeyInfo before the same parser reads it. Both stamping and
 * checking go through MakeStamp, so they spell each value alike.
 */
#include "roomsdk/kqv/endpoint_list.h"

#include <rapidjson/document.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>

#include <algorithm>
#include <functional>

#include "nolm/base/text.h"
#include "nolm/idl/model.h"

namespace tessmar::kqv {
namespace {

using nolm::idl::ModelValue;

constexpr char kPlatform[] = "ios";  // the only one that the service knows

struct Endpoint {
  ModelValue<std::string> type, endpoint;
};
struct Reply {
  ModelValue<bool> success;
  std::vector<Endpoint> result;
};

struct Request {
  std::string appId, platform, deviceId, appVersion;
};
// EndpointJsonSetKeyInfo spells these names out as JSON members, so a field added or renamed here
// has to change there too.
struct Stamp {
  std::string envType, appId, platform, deviceId, appVersion, discoveryHost;
  bool operator==(const Stamp&) const = default;
};
Stamp MakeStamp(const EndpointKeyInfo& info) {
  return {nolm::base::Concat(info.env_type),
          info.app_id,
          kPlatform,
          info.device_id,
          info.app_version,
          info.discovery_host};
}

// Writes every scalar as a text. Stops where a reply is nested deeper than any sensible one, since RapidJSON
// walks a document by recursion.
class TextWriter {
 public:
  explicit TextWriter(rapidjson::StringBuffer& out) : writer_(out) {}

  bool Null() { return String("null", 4, false); }
  bool Bool(bool value) { return value ? String("true", 4, false) : String("false", 5, false); }
  bool Int(int) { return false; }  // numbers have been read as texts
  bool Uint(unsigned) { return false; }
  bool Int64(std::int64_t) { return false; }
  bool Uint64(std::uint64_t) { return false; }
  bool Double(double) { return false; }
  bool RawNumber(const char*, rapidjson::SizeType, bool) { return false; }
  bool String(const char* text, rapidjson::SizeType size, bool) { return writer_.String(text, size); }
  bool Key(const char* text, rapidjson::SizeType size, bool) { return writer_.Key(text, size); }
  // The outermost object counts as 1: 31 levels pass, and the 32nd returns false, which makes
  // EndpointJsonSetKeyInfo fail.
  bool StartObject() { return ++depth_ < 32 && writer_.StartObject(); }
  bool EndObject(rapidjson::SizeType) { return --depth_, writer_.EndObject(); }
  bool StartArray() { return ++depth_ < 32 && writer_.StartArray(); }
  bool EndArray(rapidjson::SizeType) { return --depth_, writer_.EndArray(); }

 private:
  rapidjson::PrettyWriter<rapidjson::StringBuffer> writer_;
  int depth_ = 0;
};

}  // namespace

// One entry without type or endpoint spoils the whole reply. `list` is written only after the
// loop, so on false it is unchanged.
bool ParseEndpointFromJson(const std::string& text, EndpointList* list) {
  Reply reply;
  if (!nolm::idl::FromJsonString(text, &reply) || !reply.success.value || reply.result.empty()) return false;
  EndpointList found;
  for (const Endpoint& entry : reply.result) {
    if (!entry.type.has || !entry.endpoint.has) return false;
    std::string address = entry.endpoint.value;
    if (const auto scheme = address.find("//"); scheme != address.npos) address.erase(0, scheme + 2);
    (entry.type.value == "meta" ? found.meta : found.others).push_back(std::move(address));
  }
  *list = std::move(found);
  return true;
}

bool EndpointJsonCheckKeyInfo(const std::string& text, const EndpointKeyInfo& info) {
  Stamp stamp;
  return nolm::idl::FromJsonString(text, &stamp) && stamp == MakeStamp(info);
}

bool EndpointJsonSetKeyInfo(const std::string& text, const EndpointKeyInfo& info, std::string* entry) {
  rapidjson::Document reply;
  // Iterative parsing spends no stack on nesting, so TextWriter can do the counting. Numbers keep
  // their digits: 1.50 becomes "1.50".
  reply.Parse<rapidjson::kParseIterativeFlag | rapidjson::kParseNumbersAsStringsFlag>(text.data(),
                                                                                      text.size());
  if (reply.HasParseError() || !reply.IsObject()) return false;
  // Has to live until Accept has run: StringRef keeps pointers into these strings, not copies.
  const Stamp stamp = MakeStamp(info);
  const std::pair<const char*, const std::string&> members[] = {
      {"envType", stamp.envType},   {"appId", stamp.appId},           {"platform", stamp.platform},
      {"deviceId", stamp.deviceId}, {"appVersion", stamp.appVersion}, {"discoveryHost", stamp.discoveryHost}};
  for (const auto& [name, value] : members) {
    const auto text = rapidjson::StringRef(value.data(), value.size());
    // AddMember doesn't look for an existing name: a reply with its own appId would end up with
    // two.
    if (reply.HasMember(name))
      reply[name] = text;
    else
      reply.AddMember(rapidjson::StringRef(name), text, reply.GetAllocator());
  }
  rapidjson::StringBuffer out;
  TextWriter writer(out);
  if (!reply.Accept(writer)) return false;
  *entry = std::string(out.GetString(), out.GetSize()) + "\n";
  return true;
}

// Sorts by a hash of device and server alone, so the rest of the list has no influence: keys 30,
// 10, 20 for A, B, C give B, C, A, and a later list of A and B gives B, A. Equal texts have equal
// keys and so come together for unique, which compares neighbours only.
void SortServers(std::vector<std::string>* servers, std::size_t device) {
  std::ranges::sort(*servers, {}, [device](const std::string& server) {
    return std::hash<std::string>()(nolm::base::Concat(device, server));
  });
  servers->erase(std::unique(servers->begin(), servers->end()), servers->end());
}

// The environment isn't sent: it has already decided which discovery host is asked.
std::string EndpointRequestBody(const EndpointKeyInfo& info) {
  std::string body;
  nolm::idl::ToJsonString(Request{info.app_id, kPlatform, info.device_id, info.app_version}, &body);
  return body;
}

}  // namespace tessmar::kqv
