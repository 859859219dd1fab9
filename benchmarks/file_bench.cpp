// A file of 256 MiB up and down over the long link, beside a plain blocking OpenSSL client that copies the
// same bytes between a file and the same kind of server. "ratio" is its time to ours. Meanwhile small
// requests go one after the other: "wait" is their mean, "longest" the worst. "memory" is by how much the
// whole process, the server too, has grown at the most.
#include <benchmark/benchmark.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>

#include "nolm/file/file_service.h"
#include "nolm/ryx/date_time.h"
#include "tests/nolm/file/file_store.h"
#include "tests/nolm/ryx/owner.h"

namespace nolm::ryx {
namespace {

constexpr std::int64_t kSize = 256 << 20;

std::string Path() { return std::filesystem::temp_directory_path() / "nolm_file_bench"; }

void MakeFile() {
  std::ofstream file(Path(), std::ios::binary);
  for (std::int64_t i = 0; i < kSize / FileStore::kPart; ++i) file << FileStore::Part(i);
}

/// In MB: what the process has now ("VmRSS:"), or had at the most since a 5 went to clear_refs ("VmHWM:").
double Memory(const std::string& field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(field)) return base::ToInt(base::Trim(line.substr(field.size() + 1))) / 1024.0;
  return 0;
}

// ---- The plain client ----

/// Takes all that comes after an "u", and sends a whole file for a "d".
void ServePlain(SSL* ssl, int) {
  if (SSL_accept(ssl) != 1) return;
  std::string buffer(FileStore::kPart, '\0');
  const auto read = [&] { return SSL_read(ssl, buffer.data(), static_cast<int>(buffer.size())); };
  if (read() <= 0) return;
  if (buffer[0] == 'u') {
    for (std::int64_t left = kSize; left > 0;) left -= read();
    SSL_write(ssl, "k", 1);
  } else {
    for (std::int64_t i = 0; i < kSize / FileStore::kPart; ++i)
      SSL_write(ssl, FileStore::Part(i).data(), static_cast<int>(FileStore::kPart));
  }
  read();
}

double PlainSeconds(bool up) {
  const auto root = room_service::MakeRoot();
  TlsServer server(room_service::MakeServer(root, "IP:127.0.0.1"), ServePlain);
  const pellum::comm::SocketAddress address("127.0.0.1", server.port());
  const pellum::comm::Socket socket(::socket(AF_INET, SOCK_STREAM, 0));
  const std::string roots[] = {root.Pem()};
  const auto context = base::MakeClientContext(roots);
  const base::Ssl ssl(SSL_new(context.get()));
  SSL_set_fd(ssl.get(), socket.fd());
  if (connect(socket.fd(), address.get(), address.size()) != 0 || !base::ExpectPeer(ssl.get(), "127.0.0.1") ||
      SSL_connect(ssl.get()) != 1)
    std::abort();
  const auto begin = DateTime::Now();
  std::string buffer(FileStore::kPart, '\0');
  SSL_write(ssl.get(), up ? "u" : "d", 1);
  if (up) {
    std::ifstream file(Path(), std::ios::binary);
    while (file.read(buffer.data(), FileStore::kPart)) SSL_write(ssl.get(), buffer.data(), FileStore::kPart);
    SSL_read(ssl.get(), buffer.data(), 1);
  } else {
    std::ofstream file(Path(), std::ios::binary);
    for (std::int64_t left = kSize; left > 0;) {
      const int size = SSL_read(ssl.get(), buffer.data(), static_cast<int>(buffer.size()));
      if (size <= 0) std::abort();
      file.write(buffer.data(), size);
      left -= size;
    }
  }
  return static_cast<double>(DateTime::Now() - begin) / 1e9;
}

// ---- The long link ----

template <class Task, class Result>
bool Carry(UserAgent& agent, const std::shared_ptr<Task>& task) {
  std::promise<bool> whole;
  agent.SendRequest(task, nullptr, nullptr, std::function([&](const Result&) { whole.set_value(true); }),
                    [&](const base::ErrorResult&) { whole.set_value(false); });
  return whole.get_future().get();
}

void File(benchmark::State& state) {
  const bool up = state.range(0) == 1;
  MakeFile();
  const double plain = std::min(PlainSeconds(up), PlainSeconds(up));

  TlsPeer server{TlsPeer::Stream(FileStore())};
  Setting::Update([](Setting& setting) {
    setting.file_connection_type = ConnectionPlugType::fennick_file_plugin;
    setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = MakeFileService;
  });
  const auto owner = std::make_shared<Owner>();
  const auto agent = CreateUserAgent("");
  agent->set_delegate(owner);
  agent->Start(true);
  if (!Eventually([&] { return owner->Heard("status 5"); })) return state.SkipWithError("not registered");

  std::atomic<bool> ended = false;
  double longest = 0, all = 0;
  int count = 0;
  std::ofstream("/proc/self/clear_refs") << 5;
  const double memory = Memory("VmRSS:");
  std::thread others([&] {
    for (; !ended; ++count) {
      const auto begin = DateTime::Now();
      const auto outcome = Send(*agent, "/r/small");
      while (outcome->text().empty()) std::this_thread::sleep_for(std::chrono::microseconds(50));
      const double wait = static_cast<double>(DateTime::Now() - begin) / 1e6;
      longest = std::max(longest, wait);
      all += wait;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  double seconds = 1e9;
  for (auto _ : state) {
    const auto begin = DateTime::Now();
    bool whole;
    if (up) {
      const auto task = std::make_shared<FileUploadTask>();
      task->biz_type = "im";
      task->file_path = Path();
      whole = Carry<FileUploadTask, FileUploadResult>(*agent, task);
    } else {
      const auto task = std::make_shared<FileDownloadTask>();
      task->biz_type = "im";
      task->media_id = std::to_string(kSize);
      task->result.target_file_ = Path();
      whole = Carry<FileDownloadTask, FileDownloadResult>(*agent, task);
    }
    if (!whole) state.SkipWithError("failed");
    seconds = std::min(seconds, static_cast<double>(DateTime::Now() - begin) / 1e9);
  }
  ended = true;
  others.join();
  std::filesystem::remove(Path());
  state.SetBytesProcessed(state.iterations() * kSize);
  state.counters["ratio"] = plain / seconds;
  state.counters["memory_MB"] = Memory("VmHWM:") - memory;
  state.counters["wait_ms"] = all / count;
  state.counters["longest_ms"] = longest;
}
BENCHMARK(File)
    ->ArgName("up")
    ->Arg(1)
    ->Arg(0)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
}  // namespace nolm::ryx

BENCHMARK_MAIN();
