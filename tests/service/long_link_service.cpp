#include "tests/service/long_link_service.h"

#include <optional>
#include <utility>

#include "nolm/base/text.h"
#include "nolm/ryx/auth_service.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/parser.h"
#include "nolm/ryx/user_agent.h"
#include "tests/service/loopback.h"

namespace room_service {

using nolm::base::Concat;
using nolm::ryx::Message;
using nolm::ryx::Request;
using nolm::ryx::Response;

namespace {

struct RefreshModel {
  std::string refresh_token, app_key, device_id;
};
struct RegistrationAnswer {
  nolm::idl::Unused one, two;
  std::int64_t server_time = 0;
};

template <class M>
std::string Packed(const M& model) {
  std::string bytes;
  nolm::idl::Pack(model, &bytes);
  return bytes;
}

Answer Refuse(int status, const std::string& code, const std::string& reason) {
  return {Packed(nolm::idl::ServiceException{code, reason, "", "", "", ""}), status};
}

std::int64_t Now() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

}  // namespace

class LongLinkService::Impl : public Loopback {
 public:
  explicit Impl(RoomService* rooms) : rooms(rooms) { Start(); }
  ~Impl() { Stop(); }

  struct User {
    std::string access, refresh;
    std::uint64_t connection = 0;
  };
  struct Pushed {
    std::uint64_t connection;
    std::string uri;
    std::function<void(int status)> answered;
  };

  std::size_t Take(Connection& c) override {
    const auto parser = parsers.try_emplace(c.number).first;
    parser->second.AddBuffer(c.in);
    bool error = false;
    while (const auto frame = c.over ? nullptr : parser->second.Parse(&error))
      if (frame->message_type == Message::Type::kRequest)
        Handle(c, static_cast<const Request&>(*frame));
      else
        TakeAnswer(c, static_cast<const Response&>(*frame));
    c.over |= error;
    return c.in.size();
  }

  void OnEnd(const Connection& c) override {
    parsers.erase(c.number);
    for (auto at = pushes.begin(); at != pushes.end();)
      if (at->second.connection != c.number) {
        ++at;
      } else {
        if (at->second.answered) Later([answered = at->second.answered] { answered(0); });
        at = pushes.erase(at);
      }
  }

  void Note(const Connection& c, std::string url, const Message& message) {
    Frame frame{std::move(url), 0, message.body};
    for (const auto& [name, value] : message.headers()) frame.metadata.emplace(name, value);
    frame.user = c.user;
    frame.connection = c.number;
    Record(frame);
  }

  void TakeAnswer(Connection& c, const Response& response) {
    const auto push = pushes.extract(response.mid.id);
    if (push.empty()) return;
    Note(c, Concat(push.mapped().uri, " ", response.code), response);
    if (auto answered = std::move(push.mapped().answered))
      Later([answered = std::move(answered), code = response.code] { answered(code); });
  }

  void Handle(Connection& c, const Request& request) {
    Note(c, request.uri, request);
    std::map<std::string, std::string> headers;
    const Answer* const wish = answers.Take(request.uri);
    const Answer answer = wish ? *wish : Carry(c, request, &headers);
    Response response(answer.status);
    response.mid = request.mid;
    response.body = answer.body;
    for (const auto& [name, value] : headers) response.AddHeader(name, value);
    SendReply(c, request.uri, response.Dumps(true));
  }

  Answer Carry(Connection& c, const Request& request, std::map<std::string, std::string>* headers) {
    static constexpr std::string_view kModules = "/r/Adaptor/";
    if (request.uri == "/!") {
      (*headers)["server-timestamp"] = Concat(Now());
      return {""};
    }
    if (request.uri == "/reg") return Register(c, request, headers);
    if (request.uri == "/r/OAuthI/refreshToken") return Refresh(request);
    if (c.user.empty()) return Refuse(401, "40100", "Not registered");
    if (request.uri == "/r/ServerLogin/logout") return {"\x80"};
    if (!rooms || !request.uri.starts_with(kModules)) return Refuse(404, "40400", "No such call");
    // The room service has a lock of its own, and never calls this service while it holds it.
    const Answer answer = rooms->Call(c.user, Concat("/r/", request.uri.substr(kModules.size())),
                                      request.body, Form::kMessagePack);
    return answer.status == 200 ? answer : Refuse(answer.status, answer.code, answer.message);
  }

  Answer Register(Connection& c, const Request& request, std::map<std::string, std::string>* headers) {
    if (refusals > 0 && refusals--) return refusal;
    nolm::ryx::RpcRegModel model;
    nolm::idl::Unpack(request.body, &model);
    const std::string& uid = model.uid.value;
    const std::string token = request.GetHeaderValueByName("token");
    if (uid.empty() || token.empty()) return Refuse(401, "40100", "Unknown token");
    User& user = users[uid];
    if (!user.access.empty() && user.access != token) return Refuse(401, "40100", "Unknown token");
    if (Connection* const old = Find(user.connection); old && old != &c) old->over = true;
    c.user = uid;
    user.connection = c.number;
    (*headers)["reg-sid"] = Concat("session-", c.number);
    return {Packed(RegistrationAnswer{{}, {}, Now()})};
  }

  Answer Refresh(const Request& request) {
    RefreshModel model;
    nolm::idl::Unpack(request.body, &model);
    for (auto& [uid, user] : users)
      if (!user.refresh.empty() && user.refresh == model.refresh_token) {
        const std::string number = Concat(++last_token);
        user.access = Concat(uid, "-access-", number);
        user.refresh = Concat(uid, "-refresh-", number);
        nolm::ryx::OAuthModel tokens;
        tokens.access_token = user.access;
        tokens.refresh_token = user.refresh;
        return {Packed(tokens)};
      }
    return Refuse(401, "101002", "Unknown refresh token");
  }

  RoomService* const rooms;
  std::map<std::uint64_t, nolm::ryx::Parser> parsers;  // by connection
  std::map<std::string, User> users;
  std::map<std::string, Pushed> pushes;  // without an answer yet, by message id
  Answer refusal;
  int refusals = 0, last_token = 0;
};

LongLinkService::LongLinkService(RoomService* rooms) : impl_(std::make_unique<Impl>(rooms)) {}
LongLinkService::~LongLinkService() = default;

std::string LongLinkService::address() const { return Concat("tls://127.0.0.1:", impl_->port); }
const std::string& LongLinkService::ca() const { return impl_->ca; }

std::vector<Frame> LongLinkService::Received(std::string_view url) const { return WaitFor(url, 0); }
std::vector<Frame> LongLinkService::WaitFor(std::string_view url, std::size_t count,
                                            std::chrono::milliseconds limit) const {
  return impl_->WaitFor(url, count, limit);
}

void LongLinkService::Push(const std::string& user, const std::string& uri, const std::string& body,
                           std::function<void(int status)> answered) {
  Request request(uri);
  request.GenerateMid();
  request.body = body;
  {
    std::lock_guard lock(impl_->mutex);
    if (auto* const c = impl_->Find(impl_->users[user].connection)) {
      impl_->pushes[request.mid.id] = {c->number, uri, std::move(answered)};
      c->out += request.Dumps(true);
      return impl_->Wake();
    }
  }
  if (answered) answered(0);
}

void LongLinkService::SetTokens(const std::string& user, const std::string& access,
                                const std::string& refresh) {
  std::lock_guard lock(impl_->mutex);
  impl_->users[user].access = access;
  impl_->users[user].refresh = refresh;
}

std::string LongLinkService::access_token(const std::string& user) const {
  return Loopback::Locked(*impl_)->users[user].access;
}

void LongLinkService::RefuseRegistrations(int status, const std::string& code, int times) {
  std::lock_guard lock(impl_->mutex);
  impl_->refusal = Refuse(status, code, "Refused");
  impl_->refusals = times;
}

void LongLinkService::SetAnswer(const std::string& uri, const Answer& answer, int times) {
  Loopback::Locked(*impl_)->answers.by_url[uri] = {answer, times};
}
void LongLinkService::Disturb(const std::string& uri, Reply reply, int times) {
  Loopback::Locked(*impl_)->replies.by_url[uri] = {reply, times};
}
void LongLinkService::ReleaseReplies() { impl_->ReleaseReplies(); }
void LongLinkService::DropConnections() { impl_->DropConnections(); }
void LongLinkService::Present(Certificate certificate) {
  Loopback::Locked(*impl_)->certificate = certificate;
}

}  // namespace room_service
