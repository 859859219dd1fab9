#include "roomsdk/monitorhub/producer/log_producer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <optional>
#include <thread>

#include "nolm/base/text.h"
#include "nolm/base/thread.h"
#include "roomsdk/monitorhub/producer/inner_log.h"

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds, std::chrono::seconds;

namespace {

constexpr std::int64_t kStaleAfter = 600;  // s; the service refuses logs whose time is too far from its own
// A pause between attempts grows up to these. A wrong clock stays wrong for longer than a network stays away.
constexpr milliseconds kLongestPause = std::chrono::minutes(1), kLongestPauseForTime = std::chrono::hours(1);
constexpr const char* kLeftOver = "producer is being destroyed, producer has no time to send this buffer out";

std::int64_t Now(const log_producer_config& config) {
  return config.get_time ? config.get_time()
                         : std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
}

std::size_t QueueSize(const log_producer_config& config) {
  const std::int64_t size = config.log_queue_size > 0
                                ? config.log_queue_size
                                : config.max_buffer_limit / (config.packet_log_bytes + std::int64_t{1}) + 10;
  return std::clamp<std::int64_t>(size, 32, 102400);
}

}  // namespace

struct log_producer {
  struct Package : lz4_log_buf {
    std::int64_t time = 0;      // what its logs were last stamped with, more or less
    std::size_t accounted = 0;  // of the buffer's limit
  };

  log_producer(std::shared_ptr<const log_producer_config> settings, on_log_producer_send_done_function done);
  ~log_producer();

  log_producer_result Add(std::int64_t time, std::span<const log_pair> pairs, bool flush);
  log_producer_result AddPackage(Package package);
  void CloseGroup();
  void Recover();

  bool Begin(void (log_producer::*run)());  // on a thread; false when the system refuses it
  void FlushThread();
  void SendThread();
  void EncodeNext(std::unique_lock<std::mutex>& lock);
  void SendNext(std::unique_lock<std::mutex>& lock);
  void Send(Package package);
  bool Settle(log_send_result kind, const post_log_result& result, const Package& package, bool in_time);
  bool NothingLeft() const { return closed.empty() && packages.empty() && sending == 0; }  // under the lock
  void Done(log_producer_result result, const lz4_log_buf& package, std::string_view request_id,
            std::string_view message) const;

  const std::shared_ptr<const log_producer_config> config;
  const on_log_producer_send_done_function on_send_done;
  const std::size_t queue_size;
  const std::string pack_prefix;
  std::uint32_t pack_index = 0;  // the flusher's

  std::mutex mutex;
  std::condition_variable changed;  // whatever a thread may wait for
  std::optional<log_group> open;
  Clock::time_point opened;
  std::deque<log_group> closed;  // waiting to be encoded
  std::deque<Package> packages;  // waiting to be sent
  std::size_t sending = 0;
  std::int64_t buffered = 0;  // bytes in all that waits or is being sent
  std::uint64_t recoveries = 0;
  std::uint64_t failed = 0;  // how many there were before the latest attempt that has to be repeated
  milliseconds pause{};      // behind a failure, whichever package it met; only a delivery sets it back
  bool shutdown = false;

  bool flusher_sends = false;  // nobody else does
  std::vector<std::thread> threads;
};

log_producer::log_producer(std::shared_ptr<const log_producer_config> settings,
                           on_log_producer_send_done_function done)
    : config(std::move(settings)),
      on_send_done(std::move(done)),
      queue_size(QueueSize(*config)),
      pack_prefix(md5_to_string(config->logstore).substr(0, 16)) {
  for (int i = 0; i < config->send_thread_count && Begin(&log_producer::SendThread); ++i) {
  }
  flusher_sends = threads.empty();
  if (!Begin(&log_producer::FlushThread))
    producer_log(LOG_PRODUCER_LEVEL_ERROR, "no thread to be had, logs get lost");
}

bool log_producer::Begin(void (log_producer::*run)()) {
  std::thread thread;
  if (!nolm::base::StartThread(&thread, "telemetry.send", [this, run] { (this->*run)(); })) return false;
  threads.push_back(std::move(thread));
  return true;
}

log_producer::~log_producer() {
  producer_log(LOG_PRODUCER_LEVEL_INFO, "flush out producer loggroup begin");
  std::unique_lock lock(mutex);
  if (open) CloseGroup();
  Recover();
  const bool flushed =
      changed.wait_for(lock, milliseconds(config->destroy_wait_ms), [this] { return NothingLeft(); });
  const std::size_t groups = closed.size();
  shutdown = true;
  lock.unlock();
  changed.notify_all();
  if (flushed)
    producer_log(LOG_PRODUCER_LEVEL_INFO, "flush out producer loggroup success");
  else
    producer_log(LOG_PRODUCER_LEVEL_ERROR, "try flush out producer loggroup error, force exit, now loggroup ",
                 groups);
  producer_log(LOG_PRODUCER_LEVEL_INFO, "join flush thread begin");  // an upload may be under way
  for (std::thread& thread : threads) thread.join();
  producer_log(LOG_PRODUCER_LEVEL_INFO, "join flush thread success");
  // Whatever is lost is told.
  for (Package& package : packages) Send(std::move(package));
  for (std::size_t i = 0; i < closed.size(); ++i) Done(LOG_PRODUCER_SEND_EXIT_BUFFERED, {}, {}, kLeftOver);
}

log_producer_result log_producer::Add(std::int64_t time, std::span<const log_pair> pairs, bool flush) {
  const std::lock_guard lock(mutex);
  if (buffered > config->max_buffer_limit) return LOG_PRODUCER_DROP_ERROR;
  if (!open) {
    if (closed.size() >= queue_size) return LOG_PRODUCER_DROP_ERROR;
    open.emplace().time = Now(*config);
    opened = Clock::now();
    changed.notify_all();  // there is a time to watch now
  }
  add_log_full(&*open, time, pairs);
  // Its age is the flusher's business. While that one waits for the network the group grows on, so that an
  // outage doesn't fill the queue with small groups.
  if (flush || open->size() >= static_cast<std::size_t>(config->packet_log_bytes) ||
      open->log_count >= static_cast<std::size_t>(config->packet_log_count))
    CloseGroup();
  return LOG_PRODUCER_OK;
}

// Under the lock. There is room: it was there when the group was opened, and nothing else fills the queue.
void log_producer::CloseGroup() {
  const std::size_t size = open->size();
  producer_log(LOG_PRODUCER_LEVEL_DEBUG, "try push loggroup to flusher, size : ", size, ", log count ",
               open->log_count);
  closed.push_back(std::move(*open));
  open.reset();
  buffered += size;
  changed.notify_all();
}

// Under the lock. Uploads that wait for their next attempt make it now.
void log_producer::Recover() {
  ++recoveries;
  changed.notify_all();
}

log_producer_result log_producer::AddPackage(Package package) {
  const std::lock_guard lock(mutex);
  if (packages.size() >= 2 * queue_size) return LOG_PRODUCER_DROP_ERROR;
  buffered += package.accounted = package.bytes.size();
  packages.push_back(std::move(package));
  changed.notify_all();
  return LOG_PRODUCER_OK;
}

void log_producer::FlushThread() {
  producer_log(LOG_PRODUCER_LEVEL_INFO, "start run flusher thread, config : ", config->logstore);
  const milliseconds timeout(config->packet_timeout_ms);
  std::unique_lock lock(mutex);
  while (!shutdown) {
    if (!closed.empty() && packages.size() < 2 * queue_size)
      EncodeNext(lock);
    else if (open && Clock::now() >= opened + timeout)
      CloseGroup();
    else if (flusher_sends && !packages.empty())
      SendNext(lock);
    else if (open)
      changed.wait_until(lock, opened + timeout);
    else
      changed.wait(lock);
  }
  producer_log(LOG_PRODUCER_LEVEL_INFO, "exit flusher thread, config : ", config->logstore);
}

void log_producer::SendThread() {
  std::unique_lock lock(mutex);
  while (!shutdown)
    if (packages.empty())
      changed.wait(lock);
    else
      SendNext(lock);
}

void log_producer::EncodeNext(std::unique_lock<std::mutex>& lock) {
  log_group group = std::move(closed.front());
  closed.pop_front();
  ++sending;
  lock.unlock();

  const std::size_t size = group.size();
  const std::int64_t time = group.time;
  for (const auto& [key, value] : config->tags) add_tag(&group, key, value);
  if (!config->topic.empty()) add_topic(&group, config->topic);
  add_source(&group, config->source.empty() ? "undefined" : config->source);
  add_pack_id(&group, pack_prefix, pack_index++);
  auto encoded = serialize_to_proto_buf(std::move(group), config->compress);
  if (!encoded) {
    constexpr std::string_view kFailed = "serialize loggroup to proto buf with lz4 failed";
    producer_log(LOG_PRODUCER_LEVEL_ERROR, kFailed);
    Done(LOG_PRODUCER_DROP_ERROR, {}, {}, kFailed);
  }

  lock.lock();
  --sending;
  buffered -= size;
  if (encoded) {
    const std::size_t length = encoded->bytes.size();
    buffered += length;
    producer_log(LOG_PRODUCER_LEVEL_DEBUG, "push loggroup to sender, config ", config->logstore,
                 ", loggroup size ", size, ", lz4 size ", length, ", now buffer size ", buffered);
    packages.push_back({std::move(*encoded), time, length});
  }
  changed.notify_all();
}

void log_producer::SendNext(std::unique_lock<std::mutex>& lock) {
  Package package = std::move(packages.front());
  packages.pop_front();
  ++sending;
  lock.unlock();
  Send(std::move(package));
  lock.lock();
  --sending;
  changed.notify_all();
}

void log_producer::Send(Package package) {
  const auto limit = Clock::now() + seconds(config->retry_limit_sec);
  log_send_result kind = log_send_result::ok;
  std::unique_lock lock(mutex);
  while (!shutdown) {
    const std::uint64_t recovered = recoveries;
    lock.unlock();
    const std::int64_t now = Now(*config);
    if (std::abs(now - package.time) > kStaleAfter || kind == log_send_result::time_error) {
      fix_log_group_time(&package, now);
      package.time = now;
    }
    const post_log_result result = post_logs_from_lz4buf(
        config->endpoint, log_producer_config_get_security(*config), config->project, config->logstore,
        package, {config->connect_timeout_sec, config->send_timeout_sec, now + config->ntp_time_offset});
    kind = SendStatusToResult(result);
    const bool again = Settle(kind, result, package, Clock::now() < limit);
    lock.lock();
    if (again) failed = std::max(failed, recovered);
    changed.notify_all();
    const milliseconds longest = kind == log_send_result::time_error ? kLongestPauseForTime : kLongestPause;
    pause = kind == log_send_result::ok
                ? milliseconds()
                : std::max(std::min(2 * pause, longest), milliseconds(config->retry_wait_ms));
    if (!again) return;
    const auto next = kind == log_send_result::unauthorized ? limit : std::min(Clock::now() + pause, limit);
    changed.wait_until(lock, next, [&] { return shutdown || recoveries != recovered; });
  }
  buffered -= package.accounted;
  lock.unlock();
  producer_log(LOG_PRODUCER_LEVEL_INFO, "send fail but shutdown signal received, force exit");
  Done(LOG_PRODUCER_SEND_EXIT_BUFFERED, package, {}, kLeftOver);
}

// Reports the attempt and decides on the package: whether it is sent again.
bool log_producer::Settle(log_send_result kind, const post_log_result& result, const Package& package,
                          bool in_time) {
  struct Outcome {
    log_producer_result result;
    bool retries;
    const char* line;
  };
  static constexpr Outcome kOutcomes[] = {
      {LOG_PRODUCER_OK, false, "send success"},
      {LOG_PRODUCER_SEND_NETWORK_ERROR, true, "send network error"},
      {LOG_PRODUCER_SEND_QUOTA_ERROR, true, "send quota error"},
      {LOG_PRODUCER_SEND_UNAUTHORIZED, true, "send unauthorized"},
      {LOG_PRODUCER_SEND_SERVER_ERROR, true, "send network error"},
      {LOG_PRODUCER_SEND_DISCARD_ERROR, false, ""},
      {LOG_PRODUCER_SEND_TIME_ERROR, true, "send time error"},
      {LOG_PRODUCER_SEND_UNAUTHORIZED, false, ""},
  };
  const Outcome& outcome = kOutcomes[static_cast<int>(kind)];
  Done(outcome.result, package, result.request_id, result.error_message);

  const auto log = [&](log_producer_level level, std::string_view what, const std::string& total = "") {
    producer_log(level, what, ", project : ", config->project, ", logstore : ", config->logstore,
                 ", buffer len : ", package.bytes.size(), ", raw len : ", package.raw_length, total,
                 ", code : ", result.status, ", error msg : ",
                 // On a network that asks for a login first it may be a whole page.
                 nolm::base::Printable(std::string_view(result.error_message).substr(0, 1000)));
  };
  if (outcome.retries && in_time) {
    log(LOG_PRODUCER_LEVEL_WARN, outcome.line);
    return true;
  }
  std::unique_lock lock(mutex);
  const std::string total = nolm::base::Concat(", total buffer : ", buffered -= package.accounted);
  lock.unlock();
  if (kind == log_send_result::ok) {
    log(LOG_PRODUCER_LEVEL_DEBUG, outcome.line, total);
  } else {
    log(LOG_PRODUCER_LEVEL_WARN, "send fail, discard data", total);
    Done(LOG_PRODUCER_DROP_ERROR, package, result.request_id, result.error_message);
  }
  return false;
}

void log_producer::Done(log_producer_result result, const lz4_log_buf& package, std::string_view request_id,
                        std::string_view message) const {
  if (on_send_done) on_send_done({result, package.raw_length, request_id, message, package.bytes});
}

bool log_producer_config_reset_security_token(log_producer_config* config, log_credentials credentials) {
  const std::lock_guard lock(config->security_mutex);
  const log_credentials& before = config->credentials;
  if (credentials.access_key.empty()) credentials.access_key = before.access_key;
  if (credentials.security_token.empty()) credentials.security_token = before.security_token;
  return credentials != std::exchange(config->credentials, credentials);
}

log_credentials log_producer_config_get_security(const log_producer_config& config) {
  const std::lock_guard lock(config.security_mutex);
  return config.credentials;
}

bool log_producer_config_is_valid(const log_producer_config& config) {
  const log_credentials credentials = log_producer_config_get_security(config);
  const char* const problem = config.endpoint.empty() || config.project.empty() || config.logstore.empty()
                                  ? "invalid producer config destination params"
                              : credentials.access_id.empty() || credentials.access_key.empty()
                                  ? "invalid producer config authority params"
                              : config.packet_timeout_ms < 0 || config.max_buffer_limit < 0 ||
                                      config.packet_log_count < 0 || config.packet_log_bytes < 0
                                  ? "invalid producer config log merge and buffer params"
                                  : nullptr;
  if (problem) producer_log(LOG_PRODUCER_LEVEL_ERROR, problem);
  return !problem;
}

std::shared_ptr<log_producer> create_log_producer(std::shared_ptr<const log_producer_config> config,
                                                  on_log_producer_send_done_function on_send_done) {
  if (!log_producer_config_is_valid(*config)) return nullptr;
  producer_log(LOG_PRODUCER_LEVEL_DEBUG, "create producer client success, config : ", config->logstore);
  return std::make_shared<log_producer>(std::move(config), std::move(on_send_done));
}

log_producer_result log_producer_client_add_log(log_producer* producer, std::span<const log_pair> pairs,
                                                bool flush) {
  return producer ? producer->Add(Now(*producer->config), pairs, flush) : LOG_PRODUCER_INVALID;
}

log_producer_result log_producer_client_add_log_with_time(log_producer* producer, std::int64_t time,
                                                          std::span<const log_pair> pairs, bool flush) {
  return producer ? producer->Add(time, pairs, flush) : LOG_PRODUCER_INVALID;
}

log_producer_result log_producer_client_add_raw_log_buffer(log_producer* producer, lz4_log_buf package) {
  if (!producer) return LOG_PRODUCER_INVALID;
  return producer->AddPackage({std::move(package), Now(*producer->config), 0});
}

void log_producer_client_drain(log_producer* producer, milliseconds limit) {
  if (!producer) return;
  std::unique_lock lock(producer->mutex);
  if (producer->open) producer->CloseGroup();
  producer->Recover();
  // Only what isn't a package's own fault is repeated, so one of them speaks for all.
  producer->changed.wait_for(lock, limit, [producer] {
    return producer->failed == producer->recoveries || producer->NothingLeft();
  });
}

void log_producer_client_network_recover(log_producer* producer) {
  if (!producer) return;
  const std::lock_guard lock(producer->mutex);
  producer->Recover();
}
