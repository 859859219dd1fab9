#include "tests/service/loopback.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <system_error>

namespace room_service {
namespace {

// The session goes on after SSL_read or SSL_write gave nothing.
bool Waits(Loopback::Connection& c, int result) {
  const int error = SSL_get_error(c.ssl.get(), result);
  return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE;
}

// A socket on this port; 0 becomes a free one.
int Bind(std::uint16_t* port) {
  const int bound = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  sockaddr_in address = {
      .sin_family = AF_INET, .sin_port = htons(*port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t length = sizeof(address);
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  const int yes = 1;
  // With SO_REUSEADDR, Linux lets a second socket have a port that is bound but not listened on.
  // So `place_` can keep the port while `Listen` binds a new listener to it.
  if (setsockopt(bound, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof(yes)) || bind(bound, any, length) ||
      getsockname(bound, any, &length))
    throw std::system_error(errno, std::generic_category(), "service on loopback");
  *port = ntohs(address.sin_port);
  return bound;
}

}  // namespace

Loopback::Connection::~Connection() { close(socket); }

Loopback::Loopback(std::shared_ptr<const Identity> trusted)
    : root(trusted ? std::move(trusted) : std::make_shared<const Identity>(MakeRoot())),
      ca(root->Pem()),
      port(0),
      place_(Bind(&port)),
      wake_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  const char* const names = "IP:127.0.0.1,DNS:localhost";
  // `Accept` uses the value of `Certificate` as the index, so the order here must follow the enum.
  contexts_.push_back(ServerContext(MakeServer(*root, names)));
  contexts_.push_back(ServerContext(MakeServer(*root, "DNS:elsewhere.invalid")));
  contexts_.push_back(ServerContext(MakeServer(*root, names, true)));
  contexts_.push_back(ServerContext(MakeServer(MakeRoot(), names)));

  std::signal(SIGPIPE, SIG_IGN);  // OpenSSL writes with write()
  Listen(true);
}

Loopback::~Loopback() {
  if (listener_ >= 0) close(listener_);
  close(place_);
  close(wake_);
}

void Loopback::Start() {
  thread_ = std::thread([this] { Run(); });
}

void Loopback::Stop() {
  {
    std::lock_guard lock(mutex);
    stopping_ = true;
  }
  // Without the wakeup the poll might wait forever. The lock is free again by now, as the thread
  // needs it to leave `Run`.
  Wake();
  thread_.join();
}

void Loopback::Wake() { eventfd_write(wake_, 1); }

void Loopback::Listen(bool on) {
  std::lock_guard lock(mutex);
  for (auto& connection : connections) connection.over = true;
  Wake();
  if (listener_ >= 0) {
    shutdown(listener_, SHUT_RDWR);  // the thread's poll keeps what is only closed
    close(listener_);
  }
  // `port` isn't 0 any more, so this is the same port again. A descriptor of -1 makes poll skip
  // the entry.
  listener_ = on ? Bind(&port) : -1;
  if (on && listen(listener_, 128))
    throw std::system_error(errno, std::generic_category(), "service on loopback");
}

void Loopback::Run() {
  std::unique_lock lock(mutex);
  while (!stopping_) {
    // Entry 0 is the eventfd, 1 the listener, and from 2 on come the connections in list order.
    // That still fits after the unlocked poll, since this thread is the one that adds and erases
    // them.
    std::vector<pollfd> polls = {{wake_, POLLIN, 0}, {listener_, POLLIN, 0}};
    for (const auto& c : connections) {
      // POLLOUT is for pending output only: a socket is nearly always writable, and the loop would
      // spin. A silent connection waits for the hangup alone, as its bytes are never read and
      // would wake the poll again and again.
      const int events = c.ssl ? POLLIN | (c.out.empty() ? 0 : POLLOUT) : POLLRDHUP;
      polls.push_back({c.socket, static_cast<short>(events), 0});
    }
    // -1 waits without end. Rounding up turns 0.4 ms into 1; rounding down would give 0 and spin
    // until the task is due.
    int limit = -1;
    if (!later_.empty())
      limit = static_cast<int>(std::max<std::int64_t>(
          0, std::chrono::ceil<std::chrono::milliseconds>(later_.begin()->first - Clock::now()).count()));
    lock.unlock();
    poll(polls.data(), polls.size(), limit);
    lock.lock();
    eventfd_t count;
    if (polls[0].revents) eventfd_read(wake_, &count);
    auto ready = polls.begin() + 2;
    for (auto& c : connections)
      if (ready++->revents) Read(c);
    for (auto& c : connections) Flush(c);
    std::erase_if(connections, [this](const auto& c) {
      if (c.over) OnEnd(c);
      return c.over;
    });
    if (polls[1].revents && polls[1].fd == listener_) Accept();
    while (!later_.empty() && later_.begin()->first <= Clock::now()) {
      // Taken out before the unlock, because the map may change while the task runs. The task
      // itself may lock the mutex.
      const auto task = later_.extract(later_.begin());
      lock.unlock();
      task.mapped()();
      lock.lock();
    }
  }
}

void Loopback::Accept() {
  const int accepted = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
  if (accepted < 0) return;
  Connection& c = connections.emplace_back();
  c.number = ++last_connection_;
  c.socket = accepted;
  const int on = 1;
  setsockopt(c.socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
  if (certificate == Certificate::kSilence) return;
  c.ssl.reset(SSL_new(contexts_[static_cast<int>(certificate)].get()));
  SSL_set_fd(c.ssl.get(), c.socket);
  // `out` may grow and move before a blocked write is tried again, which OpenSSL rejects without
  // this mode.
  SSL_set_mode(c.ssl.get(), SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_set_accept_state(c.ssl.get());
}

void Loopback::Read(Connection& c) {
  if (!c.ssl) c.over = true;
  if (c.over) return;
  ERR_clear_error();
  // Reads until OpenSSL has nothing left: poll sees the socket, not the bytes that are already
  // decrypted.
  int length;
  while ((length = SSL_read(c.ssl.get(), buffer_, sizeof(buffer_))) > 0) c.in.append(buffer_, length);
  // Asked before `Take`, which may write to the same session and change the error. What came in
  // before the end is still worked through.
  const bool ended = !Waits(c, length);
  c.in.erase(0, Take(c));
  if (ended) c.over = true;
}

void Loopback::Flush(Connection& c) {
  while (!c.over && !c.out.empty()) {
    ERR_clear_error();
    const int length = SSL_write(c.ssl.get(), c.out.data(), static_cast<int>(c.out.size()));
    if (length > 0)
      c.out.erase(0, length);
    else if (Waits(c, length))
      return;
    else
      c.over = true;
  }
}

Loopback::Connection* Loopback::Find(std::uint64_t number) {
  // Numbers start at 1 and aren't used twice, so 0 finds nobody, and a reply held for an ended
  // connection can't reach a later one.
  for (auto& c : connections)
    if (c.number == number && !c.over) return &c;
  return nullptr;
}

void Loopback::Record(const Frame& frame) {
  if (!record) return;
  frames.push_back(frame);
  arrived_.notify_all();
}

void Loopback::SendReply(Connection& c, const std::string& url, std::string bytes) {
  const Reply* const wish = replies.Take(url);
  if (!wish) {
    c.out += bytes;
  } else if (*wish == Reply::kHold) {
    held_.emplace_back(c.number, std::move(bytes));
  } else if (*wish == Reply::kDropConnection) {
    Flush(c);
    c.over = true;
  }
}

void Loopback::ReleaseReplies() {
  std::lock_guard lock(mutex);
  for (; !held_.empty(); held_.pop_back())
    if (Connection* const connection = Find(held_.back().first)) connection->out += held_.back().second;
  Wake();
}

void Loopback::DropConnections() {
  std::lock_guard lock(mutex);
  for (auto& connection : connections) connection.over = true;
  Wake();
}

std::vector<Frame> Loopback::WaitFor(std::string_view url, std::size_t count) {
  std::unique_lock lock(mutex);
  std::vector<Frame> found;
  std::size_t seen = 0;
  // `seen` goes on where the last wakeup stopped, so no frame is found twice. A count of 0 returns
  // at once; after 60 seconds the result may be shorter than `count`.
  arrived_.wait_for(lock, std::chrono::seconds(60), [&] {
    for (; seen < frames.size(); ++seen)
      if (url.empty() || frames[seen].url == url) found.push_back(frames[seen]);
    return found.size() >= count;
  });
  return found;
}

}  // namespace room_service
