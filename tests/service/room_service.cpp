// Endpoint discovery and the link share a port, since the first byte tells them apart.
#include "tests/service/room_service.h"

#include <atomic>
#include <utility>

#include "nolm/base/text.h"
#include "roomsdk/transport/linkproto_codec.h"
#include "tests/service/loopback.h"
#include "tests/service/rooms.h"

namespace room_service {

using nolm::base::Concat;

namespace {

// Clients drop the pushes whose ids they have seen, whichever service sent them.
std::int64_t NewPushId() {
  // Starting at the clock's microseconds puts a new process above the ids of an earlier one,
  // unless that pushed more than once per microsecond. Atomic, because services with different
  // locks share it.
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

// The id stands in the header and in the message. It is also the key in `User::pushes`, where a
// "/p" frame with this id erases the text.
std::string EncodePush(std::int64_t id, const std::string& text) {
  linkproto::PushMessageList list;
  linkproto::PushMessage& message = *list.add_messages();
  message.set_body(text);
  message.set_id(id);
  return Encode({"/p", id, list.SerializeAsString(), 1});
}

std::string EncodeKickOut(const std::string& message) {
  linkproto::KickoutNotice notice;
  notice.set_message(message);
  return Encode({"/kickout", NewPushId(), notice.SerializeAsString(), 1});
}

}  // namespace

// Holds the users and their rooms behind both protocols. Its methods expect the caller to hold
// `mutex`: the thread does while it reads, the public methods of RoomService take it themselves.
class RoomService::Impl : public Loopback {
 public:
  explicit Impl(const Options& options)
      : options(options), rooms{options, [this](const auto& user, const auto& text) { Push(user, text); }} {
    record = options.record;
    discovery.body =
        Concat(R"({"success":true,"result":[{"type":"meta","endpoint":"tls://127.0.0.1:)", port, "\"}]}");
    // Comes last, since the thread may call `Take` at once and needs all members.
    Start();
  }
  ~Impl() { Stop(); }

  // Entries are never erased, so a reference to one stays valid while others are added. Connection
  // 0 means none.
  struct User {
    std::string token, device;
    std::uint64_t connection = 0;
    std::map<std::int64_t, std::string> pushes;              // the texts that are not acknowledged yet
    std::function<void(const std::string& text)> elsewhere;  // where they go
    std::function<std::vector<std::string>()> rest;          // that he didn't get there
    LastAnswers<std::int64_t> answers;
  };

  // A frame of the link begins with 'N', which GET and POST don't. Empty input goes to `ReadHttp`,
  // which takes nothing.
  std::size_t Take(Connection& c) override { return c.in.starts_with('N') ? ReadFrames(c) : ReadHttp(c); }

  void Send(Connection& c, std::string_view bytes) {
    c.out += bytes;
    if (options.write_each_reply) Flush(c);
  }

  // Without a live connection the bytes are lost; only what stands in `pushes` is sent again
  // later.
  void SendTo(const std::string& user, std::string_view bytes) {
    if (Connection* const c = Find(users[user].connection)) Send(*c, bytes);
    Wake();
  }

  // ---- Endpoint discovery ----

  std::size_t ReadHttp(Connection& c) {
    const std::size_t head = c.in.find("\r\n\r\n");
    if (head == std::string::npos) return 0;
    const std::size_t field = c.in.find("Content-Length: ");
    // Without the field, or with one behind the head, the body counts as empty. 16 is the length
    // of "Content-Length: ".
    const std::size_t length =
        field < head ? nolm::base::ToInt(std::string_view(c.in).substr(field + 16)) : 0;
    // The 4 is the blank line: with `head` at 100 and a body of 20, 124 bytes have to be there,
    // else the next read tries again.
    if (c.in.size() < head + 4 + length) return 0;
    const std::size_t target = c.in.find(' ') + 1;
    // The target lies between the first two spaces: "GET /x HTTP/1.1" is recorded as "/x".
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
        // A frame that is too short waits for more bytes. After other errors nobody knows where
        // the next one begins, so the connection ends.
        c.over = result != linkproto_codec::kTooShort;
        break;
      }
      Frame frame{header.url(), header.msg_id(), std::string(rest.substr(body, length)), type};
      frame.metadata = {header.meta_kv().begin(), header.meta_kv().end()};
      // The user from before this frame: the first "/reg" of a connection is recorded without one.
      frame.user = c.user;
      frame.connection = c.number;
      Handle(c, frame);
      // `body` is an offset from the start of this frame, which ends four bytes behind its body:
      // offset 30 and length 10 make 44.
      used += body + length + 4;
    }
    return used;
  }

  // A "/p" frame acknowledges a push and gets no reply. "/h" and "/reg" are answered without a
  // user; everything else needs a registration on this connection.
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
    // Goes before the token check and uses up one refusal, whoever registers. Status 401 gives the
    // code "40100". A refused attempt leaves the user's older connection alone.
    if (refusals > 0 && refusals--) return Reply(c, frame, {"", refusal, Concat(refusal, "00"), "Refused"});
    if (request.uid().empty() || request.access_token().empty() ||
        (!user.token.empty() && user.token != request.access_token()))
      return Reply(c, frame, {"", 401, "40100", "Unknown token"});
    // The same device replaces its old connection without a word. Another device is told, and its
    // connection stays open, but pushes go to the new one. Registering twice on one connection
    // does neither.
    if (Connection* const old = Find(user.connection); old && old != &c) {
      if (user.device == request.did())
        old->over = true;
      else
        Send(*old, EncodeKickOut(kElsewhere));
    }
    c.user = request.uid();
    user.device = request.did();
    user.connection = c.number;
    Reply(c, frame, {""});
    // Signing in here ends a redirection. Without one, the open pushes go out again under their
    // old ids, so that a client can drop those it has seen.
    if (!std::exchange(user.elsewhere, nullptr)) {
      for (const auto& [id, text] : user.pushes) Send(c, EncodePush(id, text));
      return;
    }
    user.connection = 0;  // new pushes wait behind the rest
    // `rest` is called without the lock, so it may wait for another service that calls this one.
    // The connection may end meanwhile, hence its number instead of a reference.
    Later([this, uid = request.uid(), number = c.number, rest = user.rest] {
      const auto texts = rest ? rest() : std::vector<std::string>();
      std::lock_guard lock(mutex);
      User& user = users[uid];
      // What was pushed in the meantime gets new ids too, so that it sorts behind the rest. If B
      // waits as 7 and the rest is A, then A becomes 8 and B 9.
      const auto later = std::exchange(user.pushes, {});
      for (const std::string& text : texts) user.pushes[NewPushId()] = text;
      for (const auto& [id, text] : later) user.pushes[NewPushId()] = text;
      // A registration on another connection in the meantime has set its own number, which stays.
      // If nobody is connected, the texts wait in `pushes`.
      if (user.connection == 0) user.connection = number;
      if (Connection* const c = Find(user.connection))
        for (const auto& [id, text] : user.pushes) Send(*c, EncodePush(id, text));
      Wake();
    });
  }

  Answer Carry(User& user, const Frame& frame) {
    const auto carry = [&] {
      const Answer* const wish = answers.Take(frame.url);
      return wish ? *wish : rooms.Call(frame.user, frame.url, frame.body);
    };
    // With `record`, a repeated id gets the remembered answer: the rooms aren't called again, and
    // no wish from `SetAnswer` is used up.
    return options.record ? user.answers.To(frame.id, carry) : carry();
  }

  void Reply(Connection& c, const Frame& request, const Answer& answer) {
    Frame reply{request.url, request.id, answer.body, request.type};
    reply.metadata["httpStatus"] = Concat(answer.status);
    if (!answer.code.empty()) reply.metadata["errorCode"] = answer.code;
    if (!answer.message.empty()) reply.metadata["errorMsg"] = answer.message;
    // Registrations and "/h" pass here too, so `Disturb` works on them as well.
    SendReply(c, request.url, Encode(reply));
    if (options.write_each_reply) Flush(c);
  }

  void Push(const std::string& to, std::string_view text) {
    const auto user = users.find(to);
    if (user == users.end()) return;  // somebody without a client
    const std::int64_t id = NewPushId();
    // Kept before it is sent, so a push without a connection, or one that gets lost, goes out at
    // the next registration.
    user->second.pushes[id] = text;
    if (user->second.elsewhere) return Forward(user->second);
    SendTo(to, EncodePush(id, user->second.pushes[id]));
  }

  void Forward(User& user) {
    // Emptying `pushes` first hands each text over once. `Later` keeps their order, as tasks with
    // equal times run in the order they were added, and calls `push` without the lock.
    for (const auto& [id, text] : std::exchange(user.pushes, {}))
      Later([push = user.elsewhere, text = text] { push(text); });
    Wake();
  }

  const Options options;
  std::map<std::string, User> users;
  Rooms rooms;
  Answer discovery;
  int refusal = 0, refusals = 0;
};

RoomService::RoomService(Options options) : impl_(std::make_unique<Impl>(options)) {}
RoomService::~RoomService() = default;

std::uint16_t RoomService::port() const { return impl_->port; }
const std::string& RoomService::ca() const { return impl_->ca; }
std::shared_ptr<const Identity> RoomService::root() const { return impl_->root; }

// A count of 0 is met at once, so this doesn't wait.
std::vector<Frame> RoomService::Received(std::string_view url) const { return WaitFor(url, 0); }

std::vector<Frame> RoomService::WaitFor(std::string_view url, std::size_t count) const {
  return impl_->WaitFor(url, count);
}

// Goes straight to the rooms: wishes from `SetAnswer` and `Disturb` and the remembered answers
// play no part.
Answer RoomService::Call(const std::string& user, std::string_view url, std::string_view body, Form form) {
  return Loopback::Locked(*impl_)->rooms.Call(user, url, body, form);
}

void RoomService::Push(const std::string& user, std::string_view text) {
  Loopback::Locked(*impl_)->Push(user, text);
}

// Pushes that are still open move over at once. Both functions run on the service's thread; `rest`
// is called when the user registers here again.
void RoomService::Redirect(const std::string& user, std::function<void(const std::string& text)> push,
                           std::function<std::vector<std::string>()> rest) {
  std::lock_guard lock(impl_->mutex);
  impl_->users[user].elsewhere = std::move(push);
  impl_->users[user].rest = std::move(rest);
  impl_->Forward(impl_->users[user]);
}

void RoomService::AddEndpoint(const std::string& type, const std::string& address) {
  std::lock_guard lock(impl_->mutex);
  std::string& body = impl_->discovery.body;
  // Inserts before the closing "]}", so the body must end with these two characters, and the comma
  // needs an entry in front of it.
  body.insert(body.size() - 2, Concat(R"(,{"type":")", type, R"(","endpoint":")", address, "\"}"));
}

void RoomService::PushToRoom(const std::string& room, std::string_view plugin, int type,
                             std::string_view data) {
  Loopback::Locked(*impl_)->rooms.Push(room, plugin, type, std::string(data));
}

// Only a notice: the connection stays open, and a user who has none never gets it.
void RoomService::KickOut(const std::string& user, const std::string& message) {
  SendBytes(user, EncodeKickOut(message));
}

// Counts from the next registration on; who is signed in stays so. With an empty token, any that
// isn't empty will do.
void RoomService::SetToken(const std::string& user, const std::string& token) {
  Loopback::Locked(*impl_)->users[user].token = token;
}

void RoomService::RefuseRegistrations(int status, int times) {
  std::lock_guard lock(impl_->mutex);
  impl_->refusal = status;
  impl_->refusals = times;
}

// Replaces an earlier wish for this url, along with what was left of its count.
void RoomService::SetAnswer(const std::string& url, const Answer& answer, int times) {
  Loopback::Locked(*impl_)->answers.by_url[url] = {answer, times};
}

void RoomService::SetDiscoveryAnswer(const Answer& answer) { Loopback::Locked(*impl_)->discovery = answer; }

void RoomService::Disturb(const std::string& url, Reply reply, int times) {
  Loopback::Locked(*impl_)->replies.by_url[url] = {reply, times};
}

void RoomService::ReleaseReplies() { impl_->ReleaseReplies(); }
void RoomService::DropConnections() { impl_->DropConnections(); }
void RoomService::Listen(bool on) { impl_->Listen(on); }

void RoomService::Present(Certificate certificate) { Loopback::Locked(*impl_)->certificate = certificate; }

void RoomService::SendFrame(const std::string& user, const Frame& frame) { SendBytes(user, Encode(frame)); }

// The bytes leave as they are, so they needn't be a whole or valid frame.
void RoomService::SendBytes(const std::string& user, std::string_view bytes) {
  Loopback::Locked(*impl_)->SendTo(user, bytes);
}

}  // namespace room_service
