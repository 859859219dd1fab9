// The room link beside a plain blocking OpenSSL loop, both against the same service in a process of its own.
// Only numbers of one run can be compared, and only on a machine that does nothing else: the link changes
// threads for every burst, and waits for each of them where others are busy.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <fstream>
#include <mutex>

#include "nolm/base/tls.h"
#include "roomsdk/transport/linkproto_codec.h"
#include "roomsdk/transport/tanvel_link.h"
#include "tests/service/room_service.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr char kUrl[] = "/r/Bench/call";
const std::string kBody(100, 'x');

// Goes through a pipe as raw bytes, so it has to stay free of pointers and of members such as
// std::string: an address from the child means nothing in the parent.
struct Server {
  std::uint16_t port;
  char ca[2048];
};

/// Two services, the second of which writes a record for each reply. The child ends with this process.
void StartServers(Server (&servers)[2]) {
  // "out" brings the Server records from the child. Nothing is ever written to "in"; its closing
  // is the signal that the parent has gone.
  int out[2], in[2];
  if (pipe(out) != 0 || pipe(in) != 0) std::exit(1);
  // main forks before it makes any client, since a child gets only the thread that called fork and
  // would miss those of a link.
  if (fork() == 0) {
    // The child must give up its own copy of the writing end, or its read below would never see
    // the end of the pipe.
    close(in[1]);
    room_service::Options options;
    options.record = false;
    room_service::RoomService together(options);
    options.write_each_reply = true;
    room_service::RoomService each(options);
    for (auto* const service : {&together, &each}) {
      service->SetAnswer(kUrl, {kBody, 200, "", ""});
      Server server{service->port(), {}};
      // The record starts as zeros and at most 2047 bytes are copied, so the text always ends with
      // a 0 and can be read as a C string.
      service->ca().copy(server.ca, sizeof(server.ca) - 1);
      if (write(out[1], &server, sizeof(server)) < 0) break;
    }
    char end;
    // Blocks until the parent's end of the pipe is closed, which the system does however the
    // parent ends. read then gives 0, and the exit status is 0. _exit runs no exit handlers and
    // flushes no buffers inherited from the parent.
    _exit(read(in[0], &end, 1) != 0);
  }
  close(in[0]);
  for (Server& server : servers)
    if (read(out[0], &server, sizeof(server)) != sizeof(server)) std::exit(1);
}

/// What nobody can beat by much: no threads, no time-outs, no callbacks.
class Loop {
 public:
  // Connects and registers before it returns, so that Run measures requests alone. Any failure
  // ends the program.
  Loop(const Server& server, const std::string& user) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(server.port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int on = 1;
    // Without this the system may hold back a small write until earlier data is acknowledged,
    // which would spoil the figure for single requests.
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    const std::string root = server.ca;
    // The context is a temporary: SSL_new takes a reference of its own, so it may go at the end of
    // the statement.
    ssl_.reset(SSL_new(nolm::base::MakeClientContext({&root, 1}).get()));
    SSL_set_fd(ssl_.get(), socket_);
    // OpenSSL may then take more than one record from the socket with one system call, which
    // matters when many replies come together.
    SSL_set_read_ahead(ssl_.get(), 1);
    if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0 ||
        !nolm::base::ExpectPeer(ssl_.get(), "127.0.0.1") || SSL_connect(ssl_.get()) != 1)
      std::exit(1);
    linkproto::RegisterReq request;
    request.set_uid(user);
    request.set_access_token("token");
    Append("/reg", linkproto::kPLT_Protobuf3, request.SerializeAsString());
    Exchange(1);
  }
  ~Loop() { close(socket_); }

  // Sends in_flight requests with one write, reads all their replies and starts again: 64000 with
  // 64 in flight are 1000 rounds. requests should be a multiple of in_flight; 100 with 64 would
  // send 128.
  void Run(int requests, int in_flight) {
    for (int done = 0; done < requests; done += in_flight) {
      for (int i = 0; i < in_flight; ++i) Append(kUrl, linkproto::kPLT_JSON, kBody);
      Exchange(in_flight);
    }
  }

 private:
  // Only adds to out_; nothing is sent before Exchange. Decode puts the headers of replies into
  // the same header_, so URL and id are set anew for each message.
  void Append(const char* url, std::uint16_t type, const std::string& body) {
    header_.set_url(url);
    header_.set_msg_id(++last_id_);
    linkproto_codec::Encode(header_, type, body, out_);
  }
  // Writes all that Append has gathered, then reads until so many frames have come. It counts
  // frames and looks at neither their ids nor their status.
  void Exchange(int replies) {
    if (SSL_write(ssl_.get(), out_.data(), static_cast<int>(out_.size())) <= 0) std::exit(1);
    out_.clear();
    // "have" is how many bytes at the front of in_ are still to be decoded. A read may end in the
    // middle of a frame, so they are kept for the next one.
    for (std::size_t have = 0; replies > 0;) {
      const int count = SSL_read(ssl_.get(), in_ + have, static_cast<int>(sizeof(in_) - have));
      if (count <= 0) std::exit(1);
      have += static_cast<std::size_t>(count);
      std::size_t at = 0;
      std::uint16_t type;
      std::uint32_t offset, length;
      while (linkproto_codec::Decode({in_ + at, have - at}, header_, type, offset, length) ==
             linkproto_codec::kOk) {
        at += offset + length + 4;
        --replies;
      }
      // Moves the unfinished frame to the front. With 300 bytes and two frames of 134, at is 268,
      // 32 bytes stay, and the next read goes to in_ + 32. A frame must fit into in_ as a whole.
      have -= at;
      std::memmove(in_, in_ + at, have);
    }
  }

  const int socket_;
  nolm::base::Ssl ssl_;
  linkproto::LinkMsgHeader header_;
  std::int64_t last_id_ = 0;
  std::string out_;
  char in_[65536];
};

// The same bursts through the real link. Its callbacks drive the work: the last reply of a burst
// sends the next one, while the thread that called Run sleeps in Wait until Finish.
class Link {
 public:
  Link(const Server& server, const std::string& user) {
    // Both callbacks are set before Start and Login, so that no state or reply can come before
    // there is someone to take it.
    link_.SetTanvelLinkStateCallback([this](tanvel_client::TanvelLinkState state) {
      if (state == tanvel_client::TanvelLinkState::kRegistered) Finish();
    });
    link_.SetResponseHandler(
        [this](const tanvel_client::TanvelError& error, const tanvel_client::TanvelResponse&) {
          if (error.status != 200) std::exit(1);
          if (--to_come_ == 0) Send();
        });
    link_.Start();
    link_.UpdateAuthToken("token", "");
    tanvel_client::TanvelLogin login;
    login.ca_list = {server.ca};
    login.port = server.port;
    login.user_id = user;
    link_.Login(login);
    Wait();
  }
  ~Link() { link_.Stop(); }

  // The counters are set before the first Send; from then on the reply callback carries the run.
  // requests must be a multiple of in_flight, because Send stops only when to_send_ is exactly 0.
  void Run(int requests, int in_flight) {
    to_send_ = requests;
    in_flight_ = in_flight;
    Send();
    Wait();
  }

 private:
  /// The next ones together, when all before them have been answered: what the loop does too.
  void Send() {
    // Reached after the replies to the last burst. Run(128, 64) goes through Send three times:
    // to_send_ falls to 64, then to 0, and the third call finishes.
    if (to_send_ == 0) return Finish();
    to_send_ -= in_flight_;
    // Set to the whole burst before the first request goes out: replies can come while the loop is
    // still sending, and counting up along the way could reach 0 too early.
    to_come_ = in_flight_;
    for (int i = 0; i < in_flight_; ++i) {
      request_.request_id = link_.MakeRequestID();
      link_.Request(request_);
    }
  }
  void Finish() {
    std::lock_guard lock(mutex_);
    finished_ = true;
    changed_.notify_one();
  }
  void Wait() {
    std::unique_lock lock(mutex_);
    // The flag stays set if Finish comes before Wait, so the signal isn't lost. Taking it resets
    // it for the next Run.
    changed_.wait(lock, [this] { return std::exchange(finished_, false); });
  }

  int to_send_ = 0, in_flight_ = 0;
  std::atomic<int> to_come_ = 0;
  tanvel_client::TanvelRequest request_{0, kUrl, kBody, 3, true};
  std::mutex mutex_;
  std::condition_variable changed_;
  bool finished_ = false;
  // Declared last and so destroyed first, while the mutex and the condition its callbacks use
  // still exist.
  tanvel_client::TanvelLink link_;
};

struct Cost {
  double per_second, cpu;  // requests; microseconds for each
};

template <class Client>
Cost Measure(Client& client, int requests, int in_flight) {
  // Microseconds of user and system time of all threads of this process, so the link's own threads
  // count. The services are in another process and don't.
  const auto cpu = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return 1e6 * static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
           static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec);
  };
  const double cpu_before = cpu();
  const auto start = Clock::now();
  client.Run(requests, in_flight);
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  // 3000 requests in 0.1 s with 60,000 us of CPU give 30,000 per second and 20 us for each.
  return {requests / seconds, (cpu() - cpu_before) / requests};
}

// Takes a copy, because nth_element reorders it. Of 15 values it gives the one at index 7, with
// seven on either side. The list must not be empty.
double Median(std::vector<double> values) {
  std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
  return values[values.size() / 2];
}

std::string g_filter;  // part of the names of the lines to measure
bool IsWanted(std::string_view name) { return name.find(g_filter) != name.npos; }

void Compare(const char* name, double wanted, Loop& loop, Link& link, int requests, int in_flight) {
  if (!IsWanted(name)) return;
  std::vector<double> loop_speed, loop_cpu, link_speed, link_cpu, ratio;
  // Loop and link take turns, so a slow spell of the machine tends to hit both. The ratio is taken
  // within each round, and its median may differ from the ratio of the two medians. "wanted" is
  // only printed, not enforced.
  for (int round = 0; round < 15; ++round) {
    const Cost a = Measure(loop, requests, in_flight), b = Measure(link, requests, in_flight);
    loop_speed.push_back(a.per_second);
    loop_cpu.push_back(a.cpu);
    link_speed.push_back(b.per_second);
    link_cpu.push_back(b.cpu);
    ratio.push_back(b.per_second / a.per_second);
  }
  std::printf("%-48s %9.0f/s %6.2f us %9.0f/s %6.2f us   %.2f  (%.1f)\n", name, Median(loop_speed),
              Median(loop_cpu), Median(link_speed), Median(link_cpu), Median(ratio), wanted);
}

// Adds up the lines for private pages, clean and dirty; pages shared with other processes are left
// out. atof skips the blanks before the number and stops at the unit.
double PrivateKilobytes() {
  std::ifstream file("/proc/self/smaps_rollup");
  double sum = 0;
  for (std::string line; std::getline(file, line);)
    if (line.starts_with("Private_")) sum += std::atof(line.substr(line.find(':') + 1).c_str());
  return sum;
}

template <class Client>
double Memory(const Server& server) {
  constexpr int kCount = 100;
  const Client first(server, "first");  // what the process needs once doesn't count
  const double before = PrivateKilobytes();
  // Holds all clients until the second measurement is taken: the return value is worked out before
  // they are destroyed.
  std::vector<std::unique_ptr<Client>> clients;
  for (int i = 0; i < kCount; ++i)
    clients.push_back(std::make_unique<Client>(server, "idle" + std::to_string(i)));
  return (PrivateKilobytes() - before) / kCount;
}

}  // namespace

int main(int count, char** arguments) {
  // Takes what follows the first '=', as in "--benchmark_filter=idle". Without one, find gives
  // npos, npos + 1 wraps to 0, and the whole argument is the filter. It is a plain substring, not
  // a pattern.
  if (count > 1)
    g_filter = std::string_view(arguments[1]).substr(std::string_view(arguments[1]).find('=') + 1);
  Server servers[2];
  StartServers(servers);
  std::printf("%-48s %12s %9s %12s %9s   ratio, at least\n", "", "loop", "CPU", "link", "CPU");
  if (const char* const name = "room link: memory of an idle one"; IsWanted(name)) {
    const double link = Memory<Link>(servers[0]), loop = Memory<Loop>(servers[0]);
    std::printf("%-48s %9.0f KB %22.0f KB             (under 150 KB)\n", name, loop, link);
  }
  // servers[0] sends replies together and servers[1] writes a record for each, so a loop and its
  // link must get the same one to be comparable.
  Loop loop(servers[0], "loop"), loop_each(servers[1], "loop");
  Link link(servers[0], "link"), link_each(servers[1], "link");
  Compare("room link: requests one at a time", 0.5, loop, link, 3000, 1);
  Compare("room link: 64 in flight", 0.6, loop, link, 64000, 64);
  Compare("room link: 64 in flight, a record for each reply", 0.9, loop_each, link_each, 19200, 64);
}
