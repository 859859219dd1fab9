// What the messaging engine tells the long link before it starts, and which plug-ins carry its bytes.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "nolm/ryx/abstract_connection.h"

namespace nolm::ryx {

class FileServiceInterface;
class MoravelDelegate;
class MoravelService;
class SpeechServiceInterface;
class UserContext;

enum class ConnectionPlugType : std::int32_t {
  undefine_plugin,
  obrin_plugin,  // has no implementation
  pellum_plugin,
  fennick_file_plugin,
};

/// The plug type's name in logs.
const char* GetConnPlugDescript(ConnectionPlugType plug);

/// One record for the process.
struct Setting {
  using ConnectionFactory = std::function<std::shared_ptr<AbstractConnection>(
      const std::shared_ptr<EventLoop>& session_loop, const std::shared_ptr<EventLoop>& network_loop,
      SiteType site)>;
  using FileServiceFactory =
      std::function<std::shared_ptr<FileServiceInterface>(const std::shared_ptr<UserContext>& context)>;

  /// The settings as they are now. What a caller holds never changes.
  static std::shared_ptr<const Setting> Get();
  /// Changes a copy and puts it in place, one change after the other: `change` only sets fields. From any
  /// thread.
  ///   Setting::Update([&](Setting& setting) { setting.app_key = key; });
  static void Update(const std::function<void(Setting& setting)>& change);
  /// Back to the defaults.
  static void Reset();

  std::vector<std::string> longlink_server;
  std::string file_server;
  std::string app_key;
  std::string device_id;
  std::string tls_verify_host;  // empty: the one of the deployment
  bool disable_ssl_verify = false;
  bool enable_ipv6 = false;
  bool close_master_connection = false;  // the master connection then never connects by itself
  std::string root_path;                 // folder for the files of the long link
  /// Their outcomes come on the session loop at once.
  std::vector<std::string> direct_callback_uris = {"/reg"};
  std::map<std::string, std::string> cache_headers;  // every connection sends them until it is registered

  std::map<ConnectionPlugType, ConnectionFactory> conn_factories;
  std::map<ConnectionPlugType, FileServiceFactory> file_service_factories;
  /// Makes an agent's speech service; without it there is none.
  std::function<std::shared_ptr<SpeechServiceInterface>(const std::shared_ptr<UserContext>& context)>
      speech_service_factory;
  /// Makes the service that finds servers.
  std::function<std::shared_ptr<MoravelService>()> moravel_service_factory;
  ConnectionPlugType master_connection_type = ConnectionPlugType::undefine_plugin;
  ConnectionPlugType file_connection_type = ConnectionPlugType::undefine_plugin;

  /// Set before an agent starts: connections then ask a discovery server which servers to try.
  bool enable_moravel = false;
  struct Moravel {
    std::string query_url;  // https
    std::weak_ptr<MoravelDelegate> delegate;
    std::vector<std::string> debug_longlink_servers, debug_file_servers;  // in place of all others
  } moravel;

  /// In milliseconds.
  struct Times {
    std::int64_t connect = 15000;          // an attempt, TLS included
    std::int64_t registration = 10000;     // its answer, and the wait for a connection before it
    std::int64_t ping = 10000;             // its answer
    std::int64_t push = 10000;             // our answer to a push
    std::int64_t check_connection = 1000;  // between looks at what should be connected, or sent
    std::int64_t check_idle = 30000;       // between looks at connections that may be idle
    std::int64_t idle = 84000;             // of silence, until a connection is given up
    std::int64_t job = 240000;             // from a job's beginning to the first look at whether it goes on
    std::int64_t job_silence = 60000;      // the same later on, for other jobs than files
    // The requests of a job have these once a registered connection carries them, and `job` until then. On
    // connections for files their time begins anew whenever something moves.
    std::int64_t file_answer = 60000;     // to the announcement and the commit of a file
    std::int64_t file_part = 120000;      // to a fragment, and the next part of a download
    std::int64_t speech = 30000;          // the answer to a stream's beginning; its audio has `job`
    std::int64_t cut = 20000;             // the pause once a download came no further; then twice as long
    std::int64_t unacknowledged = 20000;  // bytes there, or probes, until the connection is given up
    std::int64_t probe = 10000;           // of silence there, until the peer is probed
  } times;
};

}  // namespace nolm::ryx
