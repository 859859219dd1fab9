// Collects logs into groups and uploads them from a thread of its own. A bad network delays them; it costs
// some only when the limits on memory or time are reached.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "roomsdk/monitorhub/producer/log_api.h"

enum log_producer_result : int {
  LOG_PRODUCER_OK = 0,
  LOG_PRODUCER_INVALID,
  LOG_PRODUCER_WRITE_ERROR,
  LOG_PRODUCER_DROP_ERROR,
  LOG_PRODUCER_SEND_NETWORK_ERROR,
  LOG_PRODUCER_SEND_QUOTA_ERROR,
  LOG_PRODUCER_SEND_UNAUTHORIZED,
  LOG_PRODUCER_SEND_SERVER_ERROR,
  LOG_PRODUCER_SEND_DISCARD_ERROR,
  LOG_PRODUCER_SEND_TIME_ERROR,
  LOG_PRODUCER_SEND_EXIT_BUFFERED,
};

/// Filled before the producer is made. Afterwards only the credentials change, through their function.
struct log_producer_config {
  std::string endpoint, project, logstore;  // the endpoint is a host with or without a port
  std::string topic, source;
  std::vector<std::pair<std::string, std::string>> tags;

  // A group is closed when it reaches one of these.
  std::int32_t packet_timeout_ms = 3000;
  std::int32_t packet_log_count = 2048;
  std::int32_t packet_log_bytes = 3 << 20;

  // What waits at most. Beyond that new logs are refused.
  std::int64_t max_buffer_limit = 64 << 20;
  std::int32_t log_queue_size = 0;  // groups; 0: as the other limits need

  std::int32_t send_thread_count = 0;  // 0: the thread that encodes also sends
  std::int32_t connect_timeout_sec = 10, send_timeout_sec = 15;
  std::int32_t retry_wait_ms = 500;  // doubled until a delivery, up to a minute; for a wrong time, an hour
  std::int32_t retry_limit_sec = 24 * 60 * 60;
  std::int32_t destroy_wait_ms = 2000;  // for what is left at the end
  bool compress = true;
  std::int32_t ntp_time_offset = 0;        // s, for the date of requests
  std::function<std::int64_t()> get_time;  // Unix time in s; without it the device's clock

  log_credentials credentials;
  mutable std::mutex security_mutex;  // for the credentials
};

/// An empty secret or token leaves the one before. Returns whether anything has changed: then uploads that
/// the service has refused wait for `log_producer_client_network_recover`.
bool log_producer_config_reset_security_token(log_producer_config* config, log_credentials credentials);
log_credentials log_producer_config_get_security(const log_producer_config& config);
/// Logs what is missing.
bool log_producer_config_is_valid(const log_producer_config& config);

/// How one attempt ended. A package that is given up has a last one with LOG_PRODUCER_DROP_ERROR or
/// LOG_PRODUCER_SEND_EXIT_BUFFERED; a group that was never encoded has only that, without bytes.
struct log_producer_send_done {
  log_producer_result result;
  std::size_t raw_length;
  std::string_view request_id, message, bytes;
};
using on_log_producer_send_done_function = std::function<void(const log_producer_send_done&)>;

/// Its end waits for what is left: two seconds with the defaults, and for an upload that is under way.
struct log_producer;

/// Nothing when the configuration isn't valid. `on_send_done` may be empty; it runs on the producer's
/// threads.
std::shared_ptr<log_producer> create_log_producer(std::shared_ptr<const log_producer_config> config,
                                                  on_log_producer_send_done_function on_send_done);

// From any thread; none of them waits for the network. Without a producer they answer LOG_PRODUCER_INVALID,
// at a limit LOG_PRODUCER_DROP_ERROR.
log_producer_result log_producer_client_add_log(log_producer* producer, std::span<const log_pair> pairs,
                                                bool flush = false);
log_producer_result log_producer_client_add_log_with_time(log_producer* producer, std::int64_t time,
                                                          std::span<const log_pair> pairs,
                                                          bool flush = false);
/// A package that is encoded already.
log_producer_result log_producer_client_add_raw_log_buffer(log_producer* producer, lz4_log_buf package);
/// Uploads what was added, and waits for that: no longer than this, nor once the service has failed again.
void log_producer_client_drain(log_producer* producer, std::chrono::milliseconds limit);
/// Uploads that wait for their next attempt or for other credentials try again now.
void log_producer_client_network_recover(log_producer* producer);
