// One thread serves all connections: it polls, and holds the lock while it works. Endpoint discovery and the
// link share a port, since the first byte tells them apart.
#include "tests/service/room_service.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <deque>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "nolm/base/text.h"
#include "roomsdk/transport/linkproto_codec.h"
#include "tests/service/certificates.h"
#include "tests/service/rooms.h"

namespace room_service {

using nolm::base::Concat;

namespace {

// Clients drop the pushes whose ids they have seen, whichever service sent them.
std::int64_t NewPushId() {
  static std::atomic<std::int64_t> last =
      std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1);
  return ++last;
}

std::string Encode(const Frame& frame) {
  linkproto::LinkMsgHeader header;
  header.set_url(frame.url);
  header.set_msg_id(frame.id);
  for (const auto& [key, value] : frame.metadata) (*header.mutable_meta_kv())[key] = value;
  std::string bytes;
  linkproto_codec::Encode(header, frame.type, frame.body, bytes);
  return bytes;
}

// What a test asked for, for so many times
template <class T>
struct Wishes {
  std::map<std::string, std::pair<T, int>, std::less<>> by_url;

  const T* Take(const std::string& url) {
    const auto wish = by_url.find(url);
    return wish != by_url.end() && wish->second.second > 0 && wish->second.second-- ? &wish->second.first
                                                                                    : nullptr;
  }
};

}  // namespace

class RoomService::Impl {
 public:
  explicit Impl(const Options& options)
      : options(options), rooms{options, [this](const auto& user, const auto& text) { Push(user, text); }} {
    const Identity root = MakeRoot();
    ca = root.Pem();
    const char* const names = "IP:127.0.0.1,DNS:localhost";
    contexts.push_back(ServerContext(MakeServer(root, names)));
    contexts.push_back(ServerContext(MakeServer(root, "DNS:elsewhere.invalid")));
    contexts.push_back(ServerContext(MakeServer(root, names, true)));
    contexts.push_back(ServerContext(MakeServer(MakeRoot(), names)));

    std::signal(SIGPIPE, SIG_IGN);  // OpenSSL writes with write()
    sockaddr_in address = {
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t length = sizeof(address);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (listener < 0 || bind(listener, any, length) || listen(listener, 128) ||
        getsockname(listener, any, &length))
      throw std::system_error(errno, std::generic_category(), "room service");
    port = ntohs(address.sin_port);
    discovery.body =
        Concat(R"({"success":true,"result":[{"type":"meta","endpoint":"tls://127.0.0.1:)", port, "\"}]}");
    thread = std::thread([this] { Run(); });
  }

  ~Impl() {
    {
      std::lock_guard lock(mutex);
      stopping = true;
    }
    Wake();
    thread.join();
    close(listener);
    close(wake);
  }

  struct Connection {
    ~Connection() { close(socket); }
    std::uint64_t number = 0;
    int socket = -1;
    nolm::base::Ssl ssl;  // none: silence
    std::string in, out, user;
    bool over = false;
  };

  struct User {
    std::string token;
    std::uint64_t connection = 0;
    std::map<std::int64_t, std::string> pushes;  // not acknowledged yet
    std::map<std::int64_t, Answer> answers;
    std::deque<std::int64_t> answered;  // their ids, the oldest first
  };

  // For a single statement
  struct Locked {
    explicit Locked(Impl& impl) : lock(impl.mutex), impl(impl) {}
    Impl* operator->() { return &impl; }
    const std::lock_guard<std::mutex> lock;
    Impl& impl;
  };

  void Wake() { eventfd_write(wake, 1); }

  void Run() {
    std::unique_lock lock(mutex);
    while (!stopping) {
      std::vector<pollfd> polls = {{wake, POLLIN, 0}, {listener, POLLIN, 0}};
      for (const auto& c : connections) {
        const int events = c.ssl ? POLLIN | (c.out.empty() ? 0 : POLLOUT) : POLLRDHUP;
        polls.push_back({c.socket, static_cast<short>(events), 0});
      }
      lock.unlock();
      poll(polls.data(), polls.size(), -1);
      lock.lock();
      eventfd_t count;
      if (polls[0].revents) eventfd_read(wake, &count);
      auto ready = polls.begin() + 2;
      for (auto& c : connections)
        if (ready++->revents) Read(c);
      for (auto& c : connections) Flush(c);
      std::erase_if(connections, [](const auto& c) { return c.over; });
      if (polls[1].revents) Accept();
    }
  }

  void Accept() {
    Connection& c = connections.emplace_back();
    c.number = ++last_connection;
    c.socket = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    c.over = c.socket < 0;
    const int on = 1;
    setsockopt(c.socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
    if (certificate == Certificate::kSilence) return;
    c.ssl.reset(SSL_new(contexts[static_cast<int>(certificate)].get()));
    SSL_set_fd(c.ssl.get(), c.socket);
    SSL_set_mode(c.ssl.get(), SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_set_accept_state(c.ssl.get());
  }

  // The session goes on after SSL_read or SSL_write gave nothing.
  static bool Waits(Connection& c, int result) {
    const int error = SSL_get_error(c.ssl.get(), result);
    return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE;
  }

  void Read(Connection& c) {
    if (!c.ssl) c.over = true;
    if (c.over) return;
    ERR_clear_error();
    int length;
    while ((length = SSL_read(c.ssl.get(), buffer, sizeof(buffer))) > 0) c.in.append(buffer, length);
    const bool ended = !Waits(c, length);
    const std::size_t used = c.in.starts_with('N') ? ReadFrames(c) : ReadHttp(c);
    c.in.erase(0, used);
    if (ended) c.over = true;
  }

  void Flush(Connection& c) {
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

  void Send(Connection& c, std::string_view bytes) {
    c.out += bytes;
    if (options.write_each_reply) Flush(c);
  }

  Connection* Find(std::uint64_t number) {
    for (auto& c : connections)
      if (c.number == number && !c.over) return &c;
    return nullptr;
  }

  void SendTo(const std::string& user, std::string_view bytes) {
    if (Connection* const c = Find(users[user].connection)) Send(*c, bytes);
    Wake();
  }

  // ---- Endpoint discovery ----

  std::size_t ReadHttp(Connection& c) {
    const std::size_t head = c.in.find("\r\n\r\n");
    if (head == std::string::npos) return 0;
    const std::size_t field = c.in.find("Content-Length: ");
    const std::size_t length =
        field < head ? nolm::base::ToInt(std::string_view(c.in).substr(field + 16)) : 0;
    if (c.in.size() < head + 4 + length) return 0;
    const std::size_t target = c.in.find(' ') + 1;
    Record({c.in.substr(target, c.in.find(' ', target) - target), 0, c.in.substr(head + 4, length)});
    Send(c, Concat("HTTP/1.1 ", discovery.status, " \r\nContent-Type: application/json\r\nContent-Length: ",
                   discovery.body.size(), "\r\n\r\n", discovery.body));
    return head + 4 + length;
  }

  // ---- The link ----

  std::size_t ReadFrames(Connection& c) {
    linkproto::LinkMsgHeader header;
    std::uint16_t type;
    std::uint32_t body, length;
    std::size_t used = 0;
    while (!c.over) {
      const std::string_view rest = std::string_view(c.in).substr(used);
      const int result = linkproto_codec::Decode(rest, header, type, body, length);
      if (result != linkproto_codec::kOk) {
        c.over = result != linkproto_codec::kTooShort;
        break;
      }
      Frame frame{header.url(), header.msg_id(), std::string(rest.substr(body, length)), type};
      frame.metadata = {header.meta_kv().begin(), header.meta_kv().end()};
      frame.user = c.user;
      frame.connection = c.number;
      Handle(c, frame);
      used += body + length + 4;
    }
    return used;
  }

  void Record(const Frame& frame) {
    if (!options.record) return;
    frames.push_back(frame);
    arrived.notify_all();
  }

  void Handle(Connection& c, const Frame& frame) {
    Record(frame);
    if (frame.url == "/p")
      users[c.user].pushes.erase(frame.id);
    else if (frame.url == "/h")
      Reply(c, frame, {""});
    else if (frame.url == "/reg")
      Register(c, frame);
    else if (c.user.empty())
      Reply(c, frame, {"{}", 401, "40100", "Not registered"});
    else
      Reply(c, frame, Carry(users[c.user], frame));
  }

  void Register(Connection& c, const Frame& frame) {
    linkproto::RegisterReq request;
    request.ParseFromString(frame.body);
    User& user = users[request.uid()];
    if (refusals > 0 && refusals--) return Reply(c, frame, {"", refusal, Concat(refusal, "00"), "Refused"});
    if (request.uid().empty() || request.access_token().empty() ||
        (!user.token.empty() && user.token != request.access_token()))
      return Reply(c, frame, {"", 401, "40100", "Unknown token"});
    if (Connection* const old = Find(user.connection); old && old != &c) old->over = true;
    c.user = request.uid();
    user.connection = c.number;
    Reply(c, frame, {""});
    for (const auto& [id, push] : user.pushes) Send(c, push);
  }

  // A request that was answered before gets the same answer, and does nothing.
  Answer Carry(User& user, const Frame& frame) {
    if (const auto known = user.answers.find(frame.id); known != user.answers.end()) return known->second;
    const Answer* const wish = answers.Take(frame.url);
    const Answer answer = wish ? *wish : rooms.Call(frame.user, frame.url, frame.body);
    if (!options.record) return answer;
    user.answers[frame.id] = answer;
    user.answered.push_back(frame.id);
    if (user.answered.size() > 4096) {
      user.answers.erase(user.answered.front());
      user.answered.pop_front();
    }
    return answer;
  }

  void Reply(Connection& c, const Frame& request, const Answer& answer) {
    Frame reply{request.url, request.id, answer.body, request.type};
    reply.metadata["httpStatus"] = Concat(answer.status);
    if (!answer.code.empty()) reply.metadata["errorCode"] = answer.code;
    if (!answer.message.empty()) reply.metadata["errorMsg"] = answer.message;
    const auto* const wish = replies.Take(request.url);
    if (!wish) {
      Send(c, Encode(reply));
    } else if (*wish == room_service::Reply::kHold) {
      held.emplace_back(c.number, Encode(reply));
    } else if (*wish == room_service::Reply::kDropConnection) {
      Flush(c);
      c.over = true;
    }
  }

  void Push(const std::string& to, std::string_view text) {
    const auto user = users.find(to);
    if (user == users.end()) return;  // somebody without a client
    linkproto::PushMessageList list;
    linkproto::PushMessage& message = *list.add_messages();
    const std::int64_t id = NewPushId();
    message.set_body(std::string(text));
    message.set_id(id);
    const auto& push = user->second.pushes[id] = Encode({"/p", id, list.SerializeAsString(), 1});
    SendTo(to, push);
  }

  const Options options;
  std::string ca;
  std::uint16_t port;
  std::vector<nolm::base::SslCtx> contexts;  // by `Certificate`
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  const int wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  std::thread thread;
  char buffer[65536];

  std::mutex mutex;  // guards the rest
  std::condition_variable arrived;
  bool stopping = false;
  std::list<Connection> connections;
  std::uint64_t last_connection = 0;
  std::map<std::string, User> users;
  Rooms rooms;
  std::vector<Frame> frames;
  Certificate certificate = Certificate::kGood;
  Answer discovery;
  int refusal = 0, refusals = 0;
  Wishes<Answer> answers;
  Wishes<room_service::Reply> replies;
  std::vector<std::pair<std::uint64_t, std::string>> held;
};

RoomService::RoomService(Options options) : impl_(std::make_unique<Impl>(options)) {}
RoomService::~RoomService() = default;

std::uint16_t RoomService::port() const { return impl_->port; }
const std::string& RoomService::ca() const { return impl_->ca; }

std::vector<Frame> RoomService::Received(std::string_view url) const { return WaitFor(url, 0); }

std::vector<Frame> RoomService::WaitFor(std::string_view url, std::size_t count,
                                        std::chrono::milliseconds limit) const {
  std::unique_lock lock(impl_->mutex);
  std::vector<Frame> found;
  std::size_t seen = 0;
  impl_->arrived.wait_for(lock, limit, [&] {
    for (; seen < impl_->frames.size(); ++seen)
      if (url.empty() || impl_->frames[seen].url == url) found.push_back(impl_->frames[seen]);
    return found.size() >= count;
  });
  return found;
}

Answer RoomService::Call(const std::string& user, std::string_view url, std::string_view json) {
  return Impl::Locked(*impl_)->rooms.Call(user, url, json);
}

void RoomService::Push(const std::string& user, std::string_view text) {
  Impl::Locked(*impl_)->Push(user, text);
}

void RoomService::PushToRoom(const std::string& room, std::string_view plugin, int type,
                             std::string_view data) {
  Impl::Locked(*impl_)->rooms.Push(room, plugin, type, std::string(data));
}

void RoomService::KickOut(const std::string& user, const std::string& message) {
  linkproto::KickoutNotice notice;
  notice.set_message(message);
  SendFrame(user, {"/kickout", NewPushId(), notice.SerializeAsString(), 1});
}

void RoomService::SetToken(const std::string& user, const std::string& token) {
  Impl::Locked(*impl_)->users[user].token = token;
}

void RoomService::RefuseRegistrations(int status, int times) {
  std::lock_guard lock(impl_->mutex);
  impl_->refusal = status;
  impl_->refusals = times;
}

void RoomService::SetAnswer(const std::string& url, const Answer& answer, int times) {
  Impl::Locked(*impl_)->answers.by_url[url] = {answer, times};
}

void RoomService::SetDiscoveryAnswer(const Answer& answer) { Impl::Locked(*impl_)->discovery = answer; }

void RoomService::Disturb(const std::string& url, Reply reply, int times) {
  Impl::Locked(*impl_)->replies.by_url[url] = {reply, times};
}

void RoomService::ReleaseReplies() {
  std::lock_guard lock(impl_->mutex);
  for (; !impl_->held.empty(); impl_->held.pop_back())
    if (auto* const connection = impl_->Find(impl_->held.back().first))
      impl_->Send(*connection, impl_->held.back().second);
  impl_->Wake();
}

void RoomService::DropConnections() {
  std::lock_guard lock(impl_->mutex);
  for (auto& connection : impl_->connections) connection.over = true;
  impl_->Wake();
}

void RoomService::Present(Certificate certificate) { Impl::Locked(*impl_)->certificate = certificate; }

void RoomService::SendFrame(const std::string& user, const Frame& frame) { SendBytes(user, Encode(frame)); }

void RoomService::SendBytes(const std::string& user, std::string_view bytes) {
  Impl::Locked(*impl_)->SendTo(user, bytes);
}

}  // namespace room_service
