// The frames of the long link: text lines, an empty line and a body.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/base/error_result.h"
#include "nolm/base/trace.h"
#include "nolm/idl/wire.h"
#include "nolm/ryx/site_type.h"

namespace nolm::ryx {

class RequestContext;

struct Header {
  static constexpr std::string_view RYX = "RYX", LF = "\n", MID = "mid", LEN = "len", ZIP = "zip",
                                    V_TRUE = "true", DID = "did", CACHE_HEADER = "cache-header", DYE = "dye",
                                    CLIENT_ROUTE_CTX = "client-route-ctx";
};

/// Pairs a response with its request. `seq` counts the sends of one request.
struct Mid {
  std::string id = "0";
  std::int32_t seq = 0;

  void GenerateMid();  // a fresh id; from any thread
  std::string Dumps() const;
  bool Loads(std::string_view text);  // false leaves it as it was
  bool operator==(const Mid&) const = default;
};

/// A frame is handled by one thread at a time; it has no lock.
class Message {
 public:
  static constexpr std::size_t CompressThreshold = 150;
  enum class Type : std::int32_t { kRequest, kResponse };
  using Headers = std::multimap<std::string, std::string, std::less<>>;

  virtual ~Message() = default;

  static bool IsHeaderName(std::string_view name);  // of letters, digits, "-" and "_"

  bool IsHeaderExistWithName(std::string_view name) const;
  std::string GetHeaderValueByName(std::string_view name) const;  // the first of that name, or empty
  /// Both refuse what would break the frame: names of other than letters, digits, "-" and "_", the names that
  /// the frame itself writes ("mid", "len", "zip"), and values with CR, LF or NUL. An empty name or value
  /// adds nothing.
  void AddHeader(std::string_view name, std::string_view value);
  void SetHeader(std::string_view name, std::string_view value);
  void RemoveHeaderByName(std::string_view name);
  std::set<std::string> GetHeaderNames() const;
  std::vector<std::string> GetHeaderValues(std::string_view name) const;
  const Headers& headers() const { return headers_; }
  void set_headers(const Headers& headers);  // leaves out what AddHeader refuses

  virtual std::string StartLine() const = 0;
  virtual std::string ToString() const = 0;
  void GenerateMid() { mid.GenerateMid(); }
  /// The frame as it travels; without the body it ends after the "len" line, for the log.
  std::string Dumps(bool with_body) const;

  /// The body for the decoders of models, which need to know how large it came.
  idl::Input input() const { return {body, static_cast<std::size_t>(length)}; }

  bool zip = false;   // the body as held is compressed
  int zip_level = 6;  // for the body when it leaves; 0 only wraps it
  bool from_peer = false;
  const Type message_type;
  std::int32_t length = 0;  // of the body as it came
  Mid mid;
  std::string body;
  std::int32_t connection_id = 0;
  base::TraceContext trace_context;
  /// Tells the transport that somebody still works on a frame of the peer's. While a lot is held the peer
  /// waits: who keeps the frame for longer, but is done with its body, lets go of this.
  std::shared_ptr<void> credit;

 protected:
  explicit Message(Type type) : message_type(type) {}

 private:
  Headers headers_;
};

class Request : public Message {
 public:
  explicit Request(std::string uri);  // one with CR, LF or NUL becomes empty; such a request isn't sent
  ~Request() override;                // overwrites the body first: it may hold a token

  std::string StartLine() const override;
  std::string ToString() const override;
  const std::string& cache_key();  // made from the body when caching is on and none is set
  void set_cache_key(std::string key) { cache_key_ = std::move(key); }

  const std::string uri;
  SiteType site_id = SiteType::MainSite;
  bool need_auth = false;
  bool enable_cache = false;
  bool enable_retry = false;
  /// One less with each connection that is lost with it. It goes again below 0, too, but then it pauses
  /// before, longer each time, and only answers keep its job alive.
  std::int32_t retry_times = 2;
  std::shared_ptr<RequestContext> context;  // set when it is sent

 private:
  std::string cache_key_;
};

class Response : public Message {
 public:
  explicit Response(std::int32_t code) : Message(Type::kResponse), code(code) {}
  std::string StartLine() const override;
  std::string ToString() const override;

  std::int32_t code;  // -1 when it was made up on this device
  /// Which sending of the request it answers: another number after a broken connection, when all parts of an
  /// answer come again.
  std::int64_t sending = 0;
  base::ErrorResult local_error;
};

}  // namespace nolm::ryx
