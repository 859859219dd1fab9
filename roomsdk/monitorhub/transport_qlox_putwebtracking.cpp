#include "roomsdk/monitorhub/transport_qlox_putwebtracking.h"

#include <lz4.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <optional>
#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/http.h"
#include "nolm/base/text.h"
#include "nolm/base/thread.h"
#include "nolm/base/uri.h"
#include "nolm/base/waiting.h"

namespace asio = boost::asio;
using nolm::base::Concat;
using std::chrono::milliseconds;

namespace monitorhub {
namespace {

constexpr milliseconds kDrainPause{50}, kLongestPause = std::chrono::minutes(1);

using Json = rapidjson::Writer<rapidjson::StringBuffer>;

void Write(Json* json, std::string_view key, std::string_view value) {
  json->Key(key.data(), static_cast<rapidjson::SizeType>(key.size()));
  json->String(value.data(), static_cast<rapidjson::SizeType>(value.size()));
}

std::string MakeRequest(const TransportParam& param, const std::string& body) {
  std::string compressed(LZ4_compressBound(static_cast<int>(body.size())), '\0');
  compressed.resize(LZ4_compress_default(body.data(), compressed.data(), static_cast<int>(body.size()),
                                         static_cast<int>(compressed.size())));
  // The room service names them; none of them may add a line.
  const std::string host = nolm::base::Printable(Concat(param.project, ".", param.endpoint));
  const std::string store = nolm::base::Printable(param.logStore);
  return Concat("POST http://", host, "/logstores/", store, "/track HTTP/1.1\r\nHost: ", host,
                "\r\nAccept: */*\r\nx-log-apiversion: 0.6.0\r\nx-log-bodyrawsize: ", body.size(),
                "\r\nx-log-compresstype: lz4\r\nContent-Length:", compressed.size(),
                "\r\nConnection: close\r\n\r\n", compressed);
}

}  // namespace

// One coroutine on a thread of its own does all the sending.
class TransportQLOXPutWebtracking::Sender {
 public:
  Sender(milliseconds burst_interval, std::size_t max_waiting)
      : burst_interval_(burst_interval), max_waiting_(max_waiting) {
    asio::co_spawn(io_, Run(), [](std::exception_ptr thrown) {
      if (thrown) zunaloop::Log(zunaloop::kError, "[monitorhub] web tracking has ended");
    });
    const auto run = [this] {
      while (!nolm::base::CanWait(io_) && !io_.stopped()) std::this_thread::sleep_for(burst_interval_);
      io_.run();
    };
    if (!nolm::base::StartThread(&thread_, "telemetry.send", run))
      zunaloop::Log(zunaloop::kError, "[monitorhub] no thread for web tracking");
  }

  ~Sender() {
    {
      std::unique_lock lock(mutex_);
      if (param_ && param_->drainTimeoutMs > 0 && !records_.empty()) {
        draining_ = true;
        wake_.Notify();
        changed_.wait_for(lock, milliseconds(param_->drainTimeoutMs), [this] { return records_.empty(); });
      }
    }
    io_.stop();
    nolm::base::JoinOrDetach(thread_);
  }

  void Drain(milliseconds limit) {
    std::unique_lock lock(mutex_);
    wake_.Notify();
    // How an earlier attempt ended may have been true a minute ago.
    changed_.wait_for(lock, limit,
                      [this, before = attempts_] { return records_.empty() || failed_ > before; });
  }

  void SetParam(const TransportParam& param) {
    const std::lock_guard lock(mutex_);
    if (param_ != param) wake_.Notify();
    param_ = param;
  }

  void Push(std::string record) {
    const std::lock_guard lock(mutex_);
    if (waiting_ > max_waiting_) return;
    waiting_ += record.size();
    records_.push_back(std::move(record));
  }

 private:
  enum class Attempt { kUnreached, kFailed, kAnswered };

  asio::awaitable<void> Run() {
    bool alone = false;    // whether the oldest record travels alone
    milliseconds pause{};  // from one failed attempt to the next; only an answer sets it back
    for (;;) {
      std::unique_lock lock(mutex_);
      if (!param_ || records_.empty()) {
        lock.unlock();
        co_await wake_.Wait(burst_interval_);
        continue;
      }
      const TransportParam param = *param_;
      std::size_t count = 0;
      const std::string request = MakeRequest(param, MakeBody(alone ? 0 : param.maxBatchBytes, &count));
      ++attempts_;
      lock.unlock();

      const auto start = std::chrono::steady_clock::now();
      const Attempt attempt = co_await Deliver(param, request);
      lock.lock();
      away_ = attempt != Attempt::kAnswered;
      if (away_) failed_ = attempts_;
      changed_.notify_all();
      if (!away_) {
        for (; count > 0; --count, records_.pop_front()) waiting_ -= records_.front().size();
        alone = false;
        pause = {};
        continue;
      }
      if (attempt == Attempt::kFailed) alone = true;
      const auto passed = std::chrono::steady_clock::now() - start;
      pause = std::max(std::min(2 * pause, kLongestPause), milliseconds(param.retryIntervalMs));
      const auto wait = draining_ ? kDrainPause : pause - passed;
      lock.unlock();
      co_await wake_.Wait(wait);
    }
  }

  // The oldest record, and more until the limit is crossed. Under the lock.
  std::string MakeBody(std::int32_t limit, std::size_t* count) const {
    std::string body = R"({"__logs__": [)";
    std::int64_t size = 0;  // of the records alone
    do {
      if (*count > 0) body += ',';
      body += records_[*count];
      size += static_cast<std::int64_t>(records_[*count].size());
    } while (++*count < records_.size() && size <= limit);
    return body += "]}";
  }

  // Any answer will do, success or error.
  asio::awaitable<Attempt> Deliver(const TransportParam& param, std::string request) {
    const nolm::base::Uri to(param.endpoint);
    const nolm::base::HttpServer server{to.host, static_cast<std::uint16_t>(to.port)};
    const milliseconds connect(param.connectTimeoutMs);
    const nolm::base::HttpLimits limits{
        .connect = connect, .total = connect + milliseconds(param.sendTimeoutMs), .head_only = true};
    const auto answer = co_await nolm::base::ExchangeHttp(server, std::move(request), limits);
    if (answer.error && !away_)  // once, and only this thread writes it
      zunaloop::Log(zunaloop::kWarning, "[monitorhub] no answer from ", param.endpoint, ": ", answer.problem);
    co_return !answer.reached ? Attempt::kUnreached : answer.error ? Attempt::kFailed : Attempt::kAnswered;
  }

  const milliseconds burst_interval_;
  const std::size_t max_waiting_;

  std::mutex mutex_;
  std::optional<TransportParam> param_;
  std::deque<std::string> records_;  // oldest first
  std::size_t waiting_ = 0;          // bytes in them
  std::condition_variable changed_;
  bool away_ = false;                        // the service, as the last attempt found it
  std::uint64_t attempts_ = 0, failed_ = 0;  // how many there were, and which one failed last
  bool draining_ = false;

  const nolm::base::Event wake_;
  asio::io_context io_{1};
  std::thread thread_;
};

TransportQLOXPutWebtracking::TransportQLOXPutWebtracking(Clock clock, milliseconds burst_interval,
                                                         std::size_t max_waiting)
    : Transport(std::move(clock)), sender_(std::make_unique<Sender>(burst_interval, max_waiting)) {}

TransportQLOXPutWebtracking::~TransportQLOXPutWebtracking() = default;

void TransportQLOXPutWebtracking::SetParam(const TransportParam& param) { sender_->SetParam(param); }
void TransportQLOXPutWebtracking::Drain(milliseconds limit) { sender_->Drain(limit); }

void TransportQLOXPutWebtracking::SendReportData(ElapsedClock::time_point time, const std::string& metric,
                                                 const Fields& fields) {
  rapidjson::StringBuffer text;
  Json json(text);
  json.StartObject();
  for (const auto& [key, value] : fields) Write(&json, key, value);
  Write(&json, "_its", UnixTime(time));
  Write(&json, "_metric_name", metric);
  json.EndObject();
  sender_->Push({text.GetString(), text.GetSize()});
}

}  // namespace monitorhub
