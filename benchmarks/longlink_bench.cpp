// The long link: its frames, and requests over the real transport beside a plain blocking OpenSSL loop on the
// same server. Compare only within one run. CPU is that of all threads, the server's too.
#include <benchmark/benchmark.h>

#include <condition_variable>

#include "messaging/engine/wqx_ut_service_impl.h"
#include "tests/nolm/ryx/owner.h"
#include "tests/nolm/ryx/tls_peer.h"

namespace nolm::ryx {
namespace {

const std::string kBody(100, 'x');

void WriteFrame(benchmark::State& state) {
  Request request("/r/Adaptor/CommentCommon/sendComment");
  request.AddHeader("dt", "p");
  // 41 is odd, so i * 41 cut to a byte gives no value twice in 200 steps: gzip finds no repeats to
  // shorten.
  for (int i = 0; i < 200; ++i) request.body += static_cast<char>(i * 41);
  // Note the turn: "gzip" 0 sets zip to true, and 1 leaves the body unpacked when Dumps gets it.
  request.zip = state.range(0) == 0;  // as if it were packed already
  for (auto _ : state) benchmark::DoNotOptimize(request.Dumps(true));
}
BENCHMARK(WriteFrame)->ArgName("gzip")->Arg(0)->Arg(1);

void ReadFrame(benchmark::State& state) {
  const std::string body(200, 'x');
  // "len:200" has to match the size of body; change both together.
  const std::string frame = "200\nmid:0001abcd 0\ndt:p\nlen:200\n\n" + body;
  Parser parser;
  bool error;
  for (auto _ : state) {
    // One whole frame goes in and one comes out, so the parser holds no growing rest from round to
    // round.
    parser.AddBuffer(frame);
    benchmark::DoNotOptimize(parser.Parse(&error));
  }
}
BENCHMARK(ReadFrame);

// Made at the first call and shared by the benchmarks after that. It is deliberately left
// undeleted, so no destructor runs for it at exit.
TlsPeer& TheServer() {
  static auto& server = *new TlsPeer;
  return server;
}

/// Counts down the outcomes of a burst.
class Burst {
 public:
  explicit Burst(int size) : left_(size) {}
  // Notifies under the lock, so Wait can't return before notify_one is done. That matters because
  // the Burst is a local variable of the waiting loop and is destroyed right after Wait.
  void Count() {
    std::lock_guard lock(mutex_);
    if (--left_ == 0) done_.notify_one();
  }
  void Wait() {
    std::unique_lock lock(mutex_);
    // Returns at once if all outcomes came before the wait began.
    done_.wait(lock, [this] { return left_ == 0; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable done_;
  int left_;
};

// Ties one request to its Burst, which it only refers to: the Burst must live until the last
// OnSuccess. A failure aborts, since a burst that is never counted down would wait for ever.
struct Counter : RequestContext {
  explicit Counter(Burst& burst) : burst(burst) {}
  void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) override {
    burst.Count();
  }
  void OnFailure(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&) override { std::abort(); }
  Burst& burst;
};

void Requests(benchmark::State& state) {
  // Called for its effect alone: the server has to be there before the agent starts.
  TheServer();
  const auto owner = std::make_shared<Owner>();
  const auto agent = CreateUserAgent("");
  const auto usage = std::make_shared<tessmar::wqx::WQXUtServiceImpl>(
      tessmar::wqx::Settings(), std::make_shared<tessmar::wqx::WQXThreadService>());
  agent->set_trace_service(std::make_shared<tessmar::wqx::TraceListener>(usage));  // as each user has it
  agent->set_delegate(owner);
  agent->Start(true);
  // Registration is over before the timed loop begins.
  if (!Eventually([&] { return owner->Heard("status 5"); })) return state.SkipWithError("not registered");
  const int in_flight = static_cast<int>(state.range(0));
  for (auto _ : state) {
    Burst burst(in_flight);
    for (int i = 0; i < in_flight; ++i) {
      const auto request = std::make_shared<Request>("/r/bench");
      request->body = kBody;
      agent->SendRequest(request, std::make_shared<Counter>(burst));
    }
    // The next burst starts only when this one is answered, so no more than in_flight requests are
    // ever open, as in BlockingLoop.
    burst.Wait();
  }
  state.SetItemsProcessed(state.iterations() * in_flight);
}
// The thread that measures mostly sleeps, so CPU time is taken from the whole process and the
// rates from real time.
BENCHMARK(Requests)->ArgName("in_flight")->Arg(1)->Arg(64)->MeasureProcessCPUTime()->UseRealTime();

void BlockingLoop(benchmark::State& state) {
  TheServer();
  const pellum::comm::SocketAddress address("127.0.0.1", TheServer().port());
  const pellum::comm::Socket socket(::socket(AF_INET, SOCK_STREAM, 0));
  const auto context = base::MakeClientContext(base::GetDeployment().roots);
  const base::Ssl ssl(SSL_new(context.get()));
  SSL_set_fd(ssl.get(), socket.fd());
  // The expected peer is set before SSL_connect, because the certificate is checked during the
  // handshake.
  if (connect(socket.fd(), address.get(), address.size()) != 0 || !base::ExpectPeer(ssl.get(), "127.0.0.1") ||
      SSL_connect(ssl.get()) != 1)
    return state.SkipWithError("not connected");
  const int in_flight = static_cast<int>(state.range(0));
  std::string out, in(65536, '\0');
  Parser parser;
  for (auto _ : state) {
    // Requests are built inside the timed loop, because the benchmark of the agent builds its own
    // there too.
    out.clear();
    for (int i = 0; i < in_flight; ++i) {
      Request request("/r/bench");
      request.body = kBody;
      out += request.Dumps(true);
    }
    SSL_write(ssl.get(), out.data(), static_cast<int>(out.size()));
    // One read can bring several frames and part of another. If 64 are due and ten and a half
    // come, left falls to 54; the parser keeps the half until the next read completes it.
    for (int left = in_flight; left > 0;) {
      const int size = SSL_read(ssl.get(), in.data(), static_cast<int>(in.size()));
      if (size <= 0) return state.SkipWithError("closed");
      parser.AddBuffer(std::string_view(in).substr(0, static_cast<std::size_t>(size)));
      // Takes frames until the parser has no whole one left; stopping after one would leave
      // replies uncounted and the next read waiting.
      for (bool error; parser.Parse(&error);) --left;
    }
  }
  state.SetItemsProcessed(state.iterations() * in_flight);
}
BENCHMARK(BlockingLoop)->ArgName("in_flight")->Arg(1)->Arg(64)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace nolm::ryx

BENCHMARK_MAIN();
