// The long link beside a plain blocking OpenSSL client, on the same server.
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>

#include <condition_variable>
#include <string>

#include "nolm/pellum/long_link.h"
#include "tests/nolm/pellum/tls_server.h"

namespace {

using namespace pellum;

// The server's identity is made from this root and both clients get its PEM as theirs, so either
// handshake is checked against the same certificate.
const room_service::Identity root = room_service::MakeRoot();
// The static is built at the first call and lives as long as the process, so all benchmarks talk
// to one server on one port.
TlsServer& Server() {
  static TlsServer server(room_service::MakeServer(root, "IP:127.0.0.1"));
  return server;
}

/// Both send a message, wait until all of it has come back, and begin again.
class BlockingClient {
 public:
  // The connection and the handshake are finished here, which keeps them out of what Run measures.
  BlockingClient() : context_(comm::MakeTlsContext({root.Pem()})), ssl_(SSL_new(context_.get())) {
    const comm::SocketAddress address("127.0.0.1", Server().port());
    socket_ = comm::Socket(socket(AF_INET, SOCK_STREAM, 0));
    connect(socket_.fd(), address.get(), address.size());
    // Without this, Nagle's algorithm could hold back a small write until earlier data is
    // acknowledged.
    const int on = 1;
    setsockopt(socket_.fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    SSL_set_fd(ssl_.get(), socket_.fd());
    if (!nolm::base::ExpectPeer(ssl_.get(), "127.0.0.1") || SSL_connect(ssl_.get()) != 1) abort();
  }

  void Run(const std::string& message, int times) {
    for (; times > 0; --times) {
      SSL_write(ssl_.get(), message.data(), static_cast<int>(message.size()));
      // One SSL_read returns at most one TLS record, 16 KB of data, so an echo of 256 KB takes at
      // least 16 reads.
      for (std::size_t back = 0; back < message.size();)
        back += SSL_read(ssl_.get(), buffer_.data(), static_cast<int>(buffer_.size()));
    }
  }

 private:
  const std::shared_ptr<SSL_CTX> context_;
  comm::Socket socket_;
  nolm::base::Ssl ssl_;
  std::vector<char> buffer_ = std::vector<char>(65536);
};

// The echo is driven by callbacks: Run sends the first message, func_on_response counts what
// returns and sends the next one, and after the last it calls Done, which wakes Run. The calling
// thread only waits.
class LinkClient {
 public:
  LinkClient() : link_({comm::MakeTlsContext({root.Pem()})}, Callbacks()) {
    link_.MakeSureConnected();
    Wait();
  }
  ~LinkClient() { link_.Disconnect(); }

  void Run(const std::string& message, int times) {
    // These are set before Send because the response callback reads them and may run on another
    // thread before Send returns. Only a pointer to the message is kept; the caller's string stays
    // alive as Run doesn't return before the last echo.
    message_ = &message;
    back_ = 0;
    times_ = times;
    link_.Send(message);
    Wait();
  }

 private:
  link::LinkCallbacks Callbacks() {
    link::LinkCallbacks callbacks;
    callbacks.func_get_ip_items = [](const auto&) {
      return std::vector<link::IPPortItem>{{"", "127.0.0.1", "127.0.0.1", Server().port()}};
    };
    callbacks.func_on_response = [this](std::string_view bytes, const auto&) {
      back_ += bytes.size();
      // A message may come back in pieces, so the bytes are added up until the whole length is
      // there.
      if (back_ < message_->size()) return;
      back_ = 0;
      if (--times_ > 0)
        link_.Send(*message_);
      else
        Done();
    };
    callbacks.func_network_report = [](auto...) { abort(); };
    callbacks.signal_link_status = [](auto...) {};
    // This wakes the Wait in the constructor. Connecting and echoing can share one flag because
    // they follow each other.
    callbacks.func_tls_state = [this](link::link_state state, std::uint64_t) {
      if (state == link::link_state::state_established) Done();
    };
    return callbacks;
  }

  void Done() {
    std::lock_guard lock(mutex_);
    done_ = true;
    changed_.notify_all();
  }
  void Wait() {
    std::unique_lock lock(mutex_);
    // The flag is taken and cleared under the same lock: a Done that comes before Wait isn't lost,
    // and each Wait uses up one Done.
    changed_.wait(lock, [this] { return std::exchange(done_, false); });
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  bool done_ = false;
  const std::string* message_ = nullptr;
  std::size_t back_ = 0;
  int times_ = 0;
  // It is the last member so that it is built after the mutex, the condition and the counters that
  // its callbacks use, and destroyed before them.
  link::LongLink link_;
};

template <class Client>
void Echo(benchmark::State& state) {
  Client client;
  const std::string message(state.range(0), 'x');
  // 100 bytes go 1000 times an iteration and 256 KB go 10 times, so that waking the caller once
  // per Run weighs little beside the short echoes.
  const int times = state.range(0) < 1000 ? 1000 : 10;
  // One untimed round comes first, so that the connection has carried data before measuring
  // begins.
  client.Run(message, times);
  for (auto _ : state) client.Run(message, times);
  state.SetItemsProcessed(state.iterations() * times);
  // Bytes are counted one way: an iteration of 1000 messages of 100 bytes counts as 100'000.
  state.SetBytesProcessed(state.iterations() * times * state.range(0));
}

// Real time, since the calling thread spends most of an echo waiting and its CPU time would leave
// that out.
BENCHMARK(Echo<BlockingClient>)->Arg(100)->Arg(256 * 1024)->UseRealTime();
BENCHMARK(Echo<LinkClient>)->Arg(100)->Arg(256 * 1024)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
