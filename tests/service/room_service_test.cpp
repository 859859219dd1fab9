// The service as a client sees it: a plain blocking one, so that it doesn't lean on the client it tests.
#include "tests/service/room_service.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <optional>

#include "nolm/base/text.h"
#include "nolm/base/tls.h"
#include "roomsdk/transport/linkproto_codec.h"

namespace room_service {
namespace {

// Checks the service over TLS on loopback and through its direct methods. A blocking client writes
// frames with linkproto_codec and collects what comes back in one buffer, from which frames are
// taken one by one. A user's pushes come to a client once it has registered. Reads have no time
// limit, so a test asks for exactly the frames that its steps cause, in their order; direct calls
// play the users who need no connection.
class Client {
 public:
  explicit Client(const RoomService& service) {
    const std::string roots[] = {service.ca()};
    context_ = nolm::base::MakeClientContext(roots);
    ssl_.reset(SSL_new(context_.get()));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(service.port());
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) return;
    SSL_set_fd(ssl_.get(), socket_);
    // The expected name has to be set before the handshake, which checks the certificate against
    // it. SSL_connect gives 1 only when the handshake is complete; on a failure `connected` stays
    // false.
    connected = nolm::base::ExpectPeer(ssl_.get(), service.host()) && SSL_connect(ssl_.get()) == 1;
  }
  ~Client() { close(socket_); }

  void Write(std::string_view bytes) { SSL_write(ssl_.get(), bytes.data(), static_cast<int>(bytes.size())); }
  bool More() {
    char bytes[4096];
    const int length = SSL_read(ssl_.get(), bytes, sizeof(bytes));
    if (length > 0) in.append(bytes, length);
    return length > 0;
  }

  void Send(const std::string& url, std::int64_t id, std::string_view body = {}) {
    linkproto::LinkMsgHeader header;
    header.set_url(url);
    header.set_msg_id(id);
    std::string frame;
    linkproto_codec::Encode(header, 3, body, frame);
    Write(frame);
  }
  // Nothing once the connection has ended
  std::optional<Frame> Receive() {
    linkproto::LinkMsgHeader header;
    std::uint16_t type;
    std::uint32_t body, length;
    // Decode is tried before each read, because one read can bring several frames or a part of
    // one. Once it returns 0, `body` is the offset of the body in `in` and `length` its size.
    while (linkproto_codec::Decode(in, header, type, body, length) != 0)
      if (!More()) return {};
    Frame frame{header.url(),
                header.msg_id(),
                in.substr(body, length),
                type,
                {header.meta_kv().begin(), header.meta_kv().end()}};
    // Four more bytes follow the body and belong to the frame: with a body of 2 bytes at offset
    // 30, 36 bytes go. What is left is the start of the next frame.
    in.erase(0, body + length + 4);
    return frame;
  }
  std::string Register(const std::string& user, const std::string& token = "token") {
    linkproto::RegisterReq request;
    request.set_uid(user);
    request.set_access_token(token);
    Send("/reg", 1, request.SerializeAsString());
    auto reply = Receive();
    // Takes the next frame as the reply, so nothing else may be on its way yet. "none" stands for
    // a connection that ended first.
    return reply ? reply->metadata["httpStatus"] : "none";
  }

  bool connected = false;
  std::string in;

 private:
  const int socket_ = socket(AF_INET, SOCK_STREAM, 0);
  nolm::base::SslCtx context_;
  nolm::base::Ssl ssl_;
};

TEST(RoomServiceTest, TellsWhereTheLinkIs) {
  const RoomService service;
  Client client(service);
  // Discovery speaks HTTP on the port of the link, so this goes out without a frame. The loop
  // takes "]}" as the end of the answer's JSON.
  client.Write("POST /cluster/getEndpoint HTTP/1.1\r\nContent-Length: 2\r\n\r\n{}");
  while (client.in.find("]}") == std::string::npos) ASSERT_TRUE(client.More());
  EXPECT_TRUE(client.in.starts_with("HTTP/1.1 200 "));
  EXPECT_NE(client.in.find(nolm::base::Concat(R"("endpoint":"tls://127.0.0.1:)", service.port())),
            std::string::npos);
  EXPECT_EQ(service.WaitFor("/cluster/getEndpoint").at(0).body, "{}");
}

TEST(RoomServiceTest, OthersHearWhatHappensInARoom) {
  RoomService service;
  Client alice(service);
  ASSERT_EQ(alice.Register("alice"), "200");
  alice.Send("/r/RoomInteract/enterRoom", 2, R"({"roomId":"r","nick":"Alice"})");
  EXPECT_EQ(alice.Receive()->body, "{}");

  // Bob has no connection. Alice entered first and so owns the room; her own entry brought her no
  // push, so the first that she gets is about him.
  service.Call("bob", "/r/RoomInteract/enterRoom", R"({"roomId":"r","nick":"Bob"})");
  const std::string detail = service.Call("bob", "/r/RoomInteract/getRoomDetail", R"({"roomId":"r"})").body;
  EXPECT_NE(detail.find(R"("ownerId":"alice","uv":2,"onlineCount":2)"), std::string::npos) << detail;
  const std::size_t chat = detail.find("chat-");
  // Takes the id up to its closing quote, like "chat-1". The plugin's own name has no dash after
  // it and is not found.
  const std::string topic = detail.substr(chat, detail.find('"', chat) - chat);
  service.Call("bob", "/r/CommentCommon/sendComment", R"({"topicId":")" + topic + R"(","content":"hello"})");
  service.Call("bob", "/r/RoomInteract/leaveRoom", R"({"roomId":"r"})");

  // A push's text holds its body as a JSON string inside JSON, so the quotes around "type" arrive
  // with a backslash. The entries are Bob's arrival, his comment and his leaving, in that order.
  const char* const expected[] = {R"("type\":20000)", R"(hello)", R"("type\":20001)"};
  for (const char* text : expected) {
    const auto push = alice.Receive();
    ASSERT_TRUE(push && push->url == "/p");
    linkproto::PushMessageList list;
    ASSERT_TRUE(list.ParseFromString(push->body));
    EXPECT_NE(list.messages(0).body().find(text), std::string::npos) << list.messages(0).body();
  }

  EXPECT_EQ(service.Call("bob", "/r/CommentControl/muteAll", R"({"topicId":")" + topic + "\"}").status, 403);
  EXPECT_EQ(service.Call("bob", "/r/Room/none", "{}").status, 404);
}

TEST(RoomServiceTest, KeepsConferencesDocumentsAndScenes) {
  // Ids are counted in one row, so the first room with these plugins has rtc-1 and wb-2, which the
  // steps rely on. They build on one another: the invited Bob (2) joins (3) and still counts once.
  RoomService service({.plugins = {"rtc", "wb"}});
  const struct {
    const char *user, *call, *request, *answer;
  } steps[] = {
      {"alice", "RoomInteract/enterRoom", R"({"roomId":"r","nick":"Alice"})", ""},
      {"bob", "RoomInteract/enterRoom", R"({"roomId":"r","nick":"Bob"})", ""},
      {"alice", "RoomInteract/getRoomDetail", R"({"roomId":"r"})", R"("instanceId":"rtc-1")"},
      {"bob", "RtcRyx/applyLinkMic", R"({"confId":"rtc-1","apply":true})", ""},
      {"alice", "RtcRyx/listApplyLinkMicUser", R"({"confId":"rtc-1"})", R"("nickname":"Bob")"},
      {"alice", "RtcRyx/approveLinkMic", R"({"confId":"rtc-1","calleeUid":"bob","approve":true})", ""},
      {"alice", "RtcRyx/listApplyLinkMicUser", R"({"confId":"rtc-1"})", R"("totalCount":0)"},
      {"alice", "RtcRyx/addMembers", R"({"confId":"rtc-1","addedCalleeList":[{"userId":"bob","status":2}]})",
       ""},
      {"bob", "RtcRyx/reportJoinStatus", R"({"confId":"rtc-1","joinStatus":3})", R"("status":3)"},
      {"alice", "RtcRyx/listConfUser", R"({"confId":"rtc-1"})", R"("totalCount":1)"},
      {"alice", "RtcRyx/kickMembers", R"({"confId":"rtc-1","kickedUserList":["bob"]})", ""},
      {"alice", "RtcRyx/listConfUser", R"({"confId":"rtc-1"})", R"("totalCount":0)"},
      {"alice", "WhiteboardRyx/getWhiteboardPageInfo", R"({"whiteboardId":"wb-2"})", R"("url":"http)"},
      {"alice", "WhiteboardRecording/startWhiteboardRecording", R"({"docKey":"wb-2"})",
       R"("recordId":"record-)"},
      {"alice", "DocRyx/createDoc", R"({"docName":"a.pdf","roomId":"r"})", R"("docId":"doc-)"},
      {"alice", "LiveControl/createLive", R"({"title":"T","anchorNick":"A"})", R"("liveId":"live-)"},
      {"alice", "LiveControl/getLiveList", "{}", R"("anchorNick":"A")"},
      {"alice", "ClassScene/createClass", R"({"title":"C"})", R"("title":"C")"},
  };
  for (const auto& [user, call, request, expected] : steps) {
    const Answer answer = service.Call(user, std::string("/r/") + call, request);
    EXPECT_EQ(answer.status, 200) << call << answer.message;
    EXPECT_NE(answer.body.find(expected), std::string::npos) << call << answer.body;
  }
  EXPECT_EQ(service.Call("bob", "/r/RtcRyx/kickMembers", R"({"confId":"rtc-1"})").status, 403);
}

TEST(RoomServiceTest, RemembersAnswersAndPushesThatWereNotHeard) {
  RoomService service;
  service.SetAnswer("/r/x", {"first"}, 1);
  service.SetAnswer("/r/y", {"second"});
  service.Disturb("/r/x", Reply::kDropConnection);
  std::int64_t push;
  {
    Client client(service);
    ASSERT_EQ(client.Register("alice"), "200");
    service.Push("alice", "text");
    // The push is not confirmed here, so it has to come again after the next registration.
    push = client.Receive()->id;
    client.Send("/r/x", 7);
    EXPECT_FALSE(client.Receive());
  }
  Client client(service);
  ASSERT_EQ(client.Register("alice"), "200");
  EXPECT_EQ(client.Receive()->id, push);
  client.Send("/p", push);
  // The same id as before the connection broke. The answer was set for one request only, and the
  // repeated one still gets it.
  client.Send("/r/x", 7);
  EXPECT_EQ(client.Receive()->body, "first");

  service.Disturb("/r/y", Reply::kHold, 2);
  client.Send("/r/y", 8);
  client.Send("/r/y", 9);
  // Both requests must have arrived before the release, or there would be no order to turn round.
  service.WaitFor("/r/y", 2);
  service.ReleaseReplies();
  EXPECT_EQ(client.Receive()->id, 9);
  EXPECT_EQ(client.Receive()->id, 8);
}

TEST(RoomServiceTest, RefusesAndIsRefused) {
  RoomService service;
  service.SetToken("alice", "right");
  // Once only, and ahead of the token: the first try has the right one and still gets 503. All
  // three tries share one connection.
  service.RefuseRegistrations(503);
  Client client(service);
  EXPECT_EQ(client.Register("alice", "right"), "503");
  EXPECT_EQ(client.Register("alice", "wrong"), "401");
  EXPECT_EQ(client.Register("alice", "right"), "200");
  for (const auto bad : {Certificate::kWrongName, Certificate::kExpired, Certificate::kUnknownRoot}) {
    service.Present(bad);
    EXPECT_FALSE(Client(service).connected);
  }
  service.Present(Certificate::kGood);
  EXPECT_TRUE(Client(service).connected);
}

}  // namespace
}  // namespace room_service
