#include "tests/service/long_link_service.h"

#include <algorithm>
#include <utility>

#include "messaging/sync/sync_models.h"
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
struct KickOutModel {
  nolm::idl::Unused text1;
  std::string message;
};
struct RegistrationAnswer {
  nolm::idl::Unused bytes1, bytes2;
  std::int64_t server_time = 0;
};

// A request for a file begins with its name, and one about speech with that of the stream.
struct Named {
  std::string name;
};

struct JobBegin {
  std::string job, place;
  std::int64_t fragment = 0;
};
struct Fragment {
  std::string upload, media;
  std::int32_t number = 0;
  std::string bytes;
};
struct Commit {
  nolm::idl::Unused text1;
  std::string upload, media;
};
struct UploadEnd {
  std::string checksum, media;
};
struct DownloadPart {
  std::int64_t offset = 0;
  nolm::idl::Unused number2;
  std::string bytes;
  std::int64_t total = 0;
};
struct Sentence {
  std::int32_t index = 0;
  std::string text;
  bool is_end = false;
  std::int32_t extra_1 = 0, extra_2 = 0;
  std::string stream;
  bool is_last = false;
  std::int32_t sequence = 0;
};

template <class M>
std::string Packed(const M& model) {
  std::string bytes;
  nolm::idl::Pack(model, &bytes);
  return bytes;
}
template <class M>
M Unpacked(const Message& message) {
  M model;
  nolm::idl::Unpack(message.input(), &model);
  return model;
}

Answer Refuse(int status, const std::string& code, const std::string& reason) {
  return {Packed(nolm::idl::ServiceException{code, reason, "", "", "", ""}), status};
}

std::int64_t Now() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

}  // namespace

class LongLinkService::Impl : public Loopback, public std::enable_shared_from_this<Impl> {
 public:
  explicit Impl(RoomService* rooms) : Loopback(rooms ? rooms->root() : nullptr), rooms(rooms) { Start(); }
  ~Impl() { Stop(); }

  struct User {
    std::string access, refresh, device;
    std::uint64_t connection = 0;
    std::vector<std::string> objects;  // of his topic, counted from 1
    std::int64_t taken = 0;            // how many of them he has, as far as is known
    LastAnswers<std::string> answers;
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
    if (request.uri.starts_with("/r/SyncStatus/")) return Sync(users[c.user], request);
    if (request.uri.starts_with("/r/File")) return Keep(request);
    if (request.uri.starts_with("/r/RealTimeSpeechTranslate/")) return Hear(c.user, request);
    if (!rooms || !request.uri.starts_with(kModules)) return Refuse(404, "40400", "No such call");
    // The room service has a lock of its own, and never calls this service while it holds it.
    const Answer answer = users[c.user].answers.To(request.mid.id, [&] {
      return rooms->Call(c.user, Concat("/r/", request.uri.substr(kModules.size())), request.body,
                         Form::kMessagePack);
    });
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
    c.user = uid;
    if (request.GetHeaderValueByName("subscribe") == "false") return {"\x80"};  // his files have their own
    const std::string device = request.GetHeaderValueByName("did");
    if (Connection* const old = Find(user.connection); old && old != &c) {
      if (user.device == device) {
        old->over = true;
      } else {
        Request notice("/push/kickoutV2");
        notice.GenerateMid();
        notice.body = Packed(KickOutModel{{}, kElsewhere});
        old->out += notice.Dumps(true);
      }
    }
    user.device = device;
    user.connection = c.number;
    (*headers)["reg-sid"] = Concat("session-", c.number);
    nolmidl::SyncContextModel context;
    if (nolm::idl::Unpack(model.sync_context.value, &context))
      Later([this, uid, seq = context.topics.value[kTopic].seq.value] { CatchUp(uid, seq); });
    if (rooms)
      rooms->Redirect(
          uid,
          [self = weak_from_this(), uid](const std::string& text) {
            if (const auto alive = self.lock()) alive->Publish(uid, text);
          },
          [self = weak_from_this(), uid] {
            const auto alive = self.lock();
            return alive ? alive->Rest(uid) : std::vector<std::string>();
          });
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

  // ---- Files and speech ----

  Answer Keep(const Request& request) {
    if (request.uri == "/r/FileUpload/pre") {
      const std::string id = Concat("media-", files.size() + 1);
      files[id];
      return {Packed(JobBegin{id, id, 1 << 16})};
    }
    if (request.uri == "/r/FileUpload/frag") {
      auto fragment = Unpacked<Fragment>(request);
      files[fragment.media][fragment.number] = std::move(fragment.bytes);
      return {"\x80"};
    }
    if (request.uri == "/r/FileUpload/ci")
      return {Packed(UploadEnd{"checksum", Unpacked<Commit>(request).media})};
    const auto file = files.find(Unpacked<Named>(request).name);
    if (file == files.end()) return Refuse(404, "40400", "No such file");
    DownloadPart whole;
    for (const auto& [number, bytes] : file->second) whole.bytes += bytes;
    whole.total = whole.bytes.size();
    return {Packed(whole)};
  }

  Answer Hear(const std::string& user, const Request& request) {
    if (request.uri.ends_with("/pre"))
      return {Packed(JobBegin{Concat("stream-", ++last_stream), "server", 1 << 12})};
    if (request.uri.ends_with("/commit")) {
      const Sentence sentence{.index = 1,
                              .text = "hello",
                              .is_end = true,
                              .stream = Unpacked<Named>(request).name,
                              .is_last = true,
                              .sequence = 1};
      Later([this, user, body = Packed(sentence)] {
        Push(user, "/s/biz/real_time_speech_translate", body, nullptr);
      });
    }
    return {"\x80"};
  }

  // ---- What happens in the rooms, on its way to a user ----

  static constexpr const char* kTopic = "synca";
  static constexpr std::int64_t kPage = 20, kTooMuch = 1000;

  // The objects behind a number
  static nolmidl::SyncPushPackageModel Page(const User& user, std::int64_t seq, std::int64_t most) {
    const std::int64_t all = user.objects.size(), last = std::min(all, seq + most);
    nolmidl::SyncPushPackageModel page{seq + 1, last, Now(), last, last < all, {}, last, Now(), {}};
    page.data.has = true;
    for (auto n = seq; n < last; ++n)
      if (!user.objects[n].empty()) page.data.value.push_back({70000, user.objects[n], 70, {}});
    return page;
  }

  Answer Sync(User& user, const Request& request) {
    nolmidl::SyncInfoModel point;
    nolm::idl::Unpack(request.body, &point);
    const std::int64_t all = point.topic.value == kTopic ? user.objects.size() : 0;
    if (all && request.uri.ends_with("/ackDiff")) Taken(user, point.seq.value);
    if (request.uri.ends_with("/getDiff"))
      return {Packed(Page(all ? user : User(), std::clamp<std::int64_t>(point.seq.value, 0, all), kPage))};
    if (request.uri.ends_with("/getState"))
      return {Packed(nolmidl::SyncInfoModel{all, all, Now(), all, std::string("center,1"), {}, Now()})};
    return {"\x80"};
  }

  static void Taken(User& user, std::int64_t seq) {
    user.taken = std::clamp<std::int64_t>(seq, user.taken, user.objects.size());
  }

  void Publish(const std::string& uid, const std::string& text) {
    std::unique_lock lock(mutex);
    users[uid].objects.push_back(text);
    const std::int64_t seq = users[uid].objects.size() - 1;
    lock.unlock();
    PushObject(uid, seq);
  }

  /// What he has not taken here comes over the other link, and not here any more.
  std::vector<std::string> Rest(const std::string& uid) {
    std::lock_guard lock(mutex);
    User& user = users[uid];
    std::vector<std::string> rest;
    for (auto n = std::exchange(user.taken, user.objects.size()); n < user.taken; ++n)
      rest.push_back(std::exchange(user.objects[n], {}));
    return rest;
  }

  void PushObject(const std::string& uid, std::int64_t seq) {
    const std::string body = Packed(nolmidl::SyncPushModel{Page(Locked(*this)->users[uid], seq, 1), {}, {}});
    Push(uid, Concat("/s/", kTopic), body, [this, uid, seq](int status) {
      if (status == 200) Taken(Locked(*this)->users[uid], seq + 1);
      if (status != 408 && status != 500) return;
      std::lock_guard lock(mutex);
      Later([this, uid, seq] { PushObject(uid, seq); }, std::chrono::milliseconds(200));
    });
  }

  // A user who comes back asks for what he has missed. Who is ahead was here before this service began.
  void CatchUp(const std::string& uid, std::int64_t seq) {
    const std::int64_t missing = Locked(*this)->users[uid].objects.size() - seq;
    if (missing == 0) return;
    const bool too_much = missing < 0 || missing > kTooMuch;
    const nolmidl::SyncExtraTypeModel type{too_much ? nolmidl::SyncExtraTypeModel::TYPE_TOO_LONG_TWO
                                                    : nolmidl::SyncExtraTypeModel::TYPE_TOO_LONG};
    Push(uid, Concat("/s/", kTopic), Packed(nolmidl::SyncPushModel{{}, type, {}}), nullptr);
  }

  void Push(const std::string& user, const std::string& uri, const std::string& body,
            std::function<void(int status)> answered) {
    Request request(uri);
    request.GenerateMid();
    request.body = body;
    {
      std::lock_guard lock(mutex);
      if (Connection* const c = Find(users[user].connection)) {
        pushes[request.mid.id] = {c->number, uri, std::move(answered)};
        SendReply(*c, uri, request.Dumps(true));
        return Wake();
      }
    }
    if (answered) answered(0);
  }

  RoomService* const rooms;
  std::map<std::uint64_t, nolm::ryx::Parser> parsers;  // by connection
  std::map<std::string, User> users;
  std::map<std::string, Pushed> pushes;  // without an answer yet, by message id
  Answer refusal;
  int refusals = 0, last_token = 0, last_stream = 0;
  std::map<std::string, std::map<std::int32_t, std::string>> files;  // fragments by their number
};

LongLinkService::LongLinkService(RoomService* rooms) : impl_(std::make_shared<Impl>(rooms)) {
  if (rooms) rooms->AddEndpoint("longlink", address());
}
LongLinkService::~LongLinkService() = default;

std::string LongLinkService::address() const { return Concat("tls://127.0.0.1:", impl_->port); }
const std::string& LongLinkService::ca() const { return impl_->ca; }

std::vector<Frame> LongLinkService::Received(std::string_view url) const { return WaitFor(url, 0); }
std::vector<Frame> LongLinkService::WaitFor(std::string_view url, std::size_t count) const {
  return impl_->WaitFor(url, count);
}

void LongLinkService::Push(const std::string& user, const std::string& uri, const std::string& body,
                           std::function<void(int status)> answered) {
  impl_->Push(user, uri, body, std::move(answered));
}
void LongLinkService::Publish(const std::string& user, const std::string& text) {
  impl_->Publish(user, text);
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
void LongLinkService::Listen(bool on) { impl_->Listen(on); }
void LongLinkService::Present(Certificate certificate) {
  Loopback::Locked(*impl_)->certificate = certificate;
}

}  // namespace room_service
