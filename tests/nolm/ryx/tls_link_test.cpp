// User agents over the real transport.
#include <gtest/gtest.h>

#include <atomic>

#include "nolm/base/crypto.h"
#include "nolm/ryx/push_listener.h"
#include "nolm/ryx/run_time_center.h"
#include "tests/nolm/ryx/owner.h"
#include "tests/nolm/ryx/tls_peer.h"

extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace nolm::ryx {
namespace {

TEST(TlsLink, RegistersAndCarriesRequests) {
  std::string seen;  // with a "+" for each frame that says who sends it
  {
    TlsPeer server([&seen](const Message& frame, std::string* out) {
      seen += frame.StartLine() + (frame.IsHeaderExistWithName(Header::DID) ? "+;" : ";");
      if (frame.StartLine() != "RYX /reg") return TlsPeer::AnswerAll(frame, out);
      seen += frame.body + ";";
      Response response(200);
      response.mid = frame.mid;
      response.AddHeader("reg-sid", "s");
      response.body = "\x81\x03\xcd\x30\x39";  // the server's time is 12345
      *out += response.Dumps(true);
      return true;
    });
    const auto owner = std::make_shared<Owner>();
    const auto agent = CreateUserAgent("mark");
    agent->set_delegate(owner);
    agent->set_did("device-1");
    agent->Start(false);
    std::string large(3'000'000, 'x');
    for (std::size_t i = 0; i < large.size(); i += 7) large[i] = static_cast<char>(i * i >> 5);
    const auto waits = Send(*agent, "/r/large", large);
    const auto goes = Send(*agent, "/pub", "x", false);
    agent->StartAutoRun();
    EXPECT_TRUE(Eventually([&] { return waits->text() != "" && goes->text() != ""; }));
    EXPECT_TRUE(waits->text() == "200 " + large);
    EXPECT_EQ(owner->heard(), "status 2; status 3; status 4; session s; status 5; ");
    EXPECT_LT(RunTimeCenter::GetInstance().service_time(), 12345 + 60000);
  }
  EXPECT_EQ(seen,
            "RYX /pub+;RYX /reg+;\x83\x05\x01\x08\xa1u\x09\xa1"
            "d;RYX /r/large;");
}

TEST(TlsLink, AServerThatDoesntRegisterLeavesTheWayToTheNext) {
  const TlsPeer good;
  const auto right = room_service::MakeServer(good.root(), "DNS:localhost");
  const auto wrong = room_service::MakeServer(good.root(), "DNS:other.test");
  const auto hold = [](SSL*, int socket) {
    for (char c; recv(socket, &c, 1, 0) > 0;) {
    }
  };
  const struct {
    const char* what;
    const room_service::Identity& identity;
    TlsServer::Serve serve;
  } cases[] = {
      {"closes", right, [](SSL*, int) {}},
      {"is silent", right, hold},
      {"is somebody else", wrong, TlsServer::Echo},
      {"closes when it is asked to register", right, [](SSL* ssl, int) { SSL_accept(ssl); }},
      {"is silent then", right,
       [hold](SSL* ssl, int socket) {
         SSL_accept(ssl);
         hold(ssl, socket);
       }},
  };
  const auto config = std::make_shared<OverPellumConfig>();
  config->options.handshake = std::chrono::seconds(2);
  NolmConfig::GetInstance()->AddConfigImplement(ConnectionPlugType::pellum_plugin, config);
  NolmConfig::GetInstance()->Setup();
  const auto address = [](std::uint16_t port) { return "tls://localhost:" + std::to_string(port); };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    std::atomic<int> came = 0;
    const TlsServer bad(each.identity, [&](SSL* ssl, int socket) {
      ++came;
      each.serve(ssl, socket);
    });
    Setting::Update([&](Setting& setting) {
      setting.longlink_server = {address(bad.port()), address(good.port())};
      setting.times.registration = 2000;
    });
    for (int user = 0; user < 2; ++user) {
      const auto owner = std::make_shared<Owner>();
      const auto agent = CreateUserAgent("");
      agent->set_delegate(owner);
      agent->Start(true);
      EXPECT_TRUE(Eventually([&] { return owner->Heard("status 5"); }, std::chrono::seconds(20)));
      EXPECT_EQ(came, 1);
    }
  }
}

TEST(TlsLink, AnswersLeaveBeforeALogout) {
  struct Listener : PushListenerBase {
    void OnRecvRequest(const std::shared_ptr<Request>& request) override {
      SendResponse(request, 200);
      answered = true;
    }
    std::atomic<bool> answered = false;
  };
  constexpr int kRounds = 50;
  std::atomic<int> answers = 0;
  TlsPeer server([&](const Message& frame, std::string* out) {
    if (frame.message_type == Message::Type::kResponse) ++answers;
    if (frame.StartLine() == "RYX /reg") {
      Request push("/push");
      push.GenerateMid();
      TlsPeer::AnswerAll(frame, out);
      *out += push.Dumps(true);
      return true;
    }
    return TlsPeer::AnswerAll(frame, out);
  });
  const auto owner = std::make_shared<Owner>();
  for (int i = 0; i < kRounds; ++i) {
    const auto listener = std::make_shared<Listener>();
    const auto agent = CreateUserAgent("");
    agent->set_delegate(owner);
    agent->Subscribe("/push", listener);
    agent->Start(true);
    ASSERT_TRUE(Eventually([&] { return listener->answered.load(); }));
    agent->SetEnableAutoAuth(false);  // else it may register again
    agent->Logout(nullptr);
  }
  EXPECT_TRUE(Eventually([&] { return answers == kRounds; })) << answers;
}

TEST(TlsLink, AServerWaitsForASlowReader) {
  constexpr int kParts = 200;
  TlsPeer server([](const Message& frame, std::string* out) {
    if (frame.StartLine() == "RYX /reg") return TlsPeer::AnswerAll(frame, out);
    Response part(102);
    part.mid = frame.mid;
    part.body.assign(100'000, 'x');
    part.zip = true;  // so that it travels in its full length
    std::string text = part.Dumps(true);
    text.replace(text.find("zip:true"), 8, "zip:none");
    for (int i = 0; i < kParts; ++i) *out += text;
    return TlsPeer::AnswerAll(frame, out);
  });
  struct Reader : Outcomes {
    void OnPartialSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>& part) override {
      std::lock_guard lock(mutex);
      ++count;
      if (slow) parts.push_back(part);
    }
    std::mutex mutex;
    std::vector<std::shared_ptr<Response>> parts;
    int count = 0;
    bool slow = true;
  };
  const auto owner = std::make_shared<Owner>();
  const auto agent = CreateUserAgent("");
  agent->set_delegate(owner);
  agent->Start(true);
  const auto reader = std::make_shared<Reader>();
  agent->SendRequest(std::make_shared<Request>("/r/a"), reader);
  const auto count = [&] {
    std::lock_guard lock(reader->mutex);
    return reader->count;
  };
  ASSERT_TRUE(Eventually([&] { return count() > 10; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_LT(count(), kParts / 4) << "more than 1 MB, and what the sockets held";
  {
    std::lock_guard lock(reader->mutex);
    reader->slow = false;
    reader->parts.clear();
  }
  EXPECT_TRUE(Eventually([&] { return reader->text() != ""; }));
  EXPECT_EQ(count(), kParts);
}

TEST(TlsLink, KeepsNoMemoryForWhatItCarried) {
  const auto held = __sanitizer_get_current_allocated_bytes;
  if (!held) GTEST_SKIP() << "only a sanitizer can tell";
  const TlsPeer server;
  const auto owner = std::make_shared<Owner>();
  const auto agent = CreateUserAgent("");
  agent->set_delegate(owner);
  agent->Start(true);
  const auto carry = [&](std::size_t size) {
    const auto outcome = Send(*agent, "/r/a", base::RandomBytes(size));
    ASSERT_TRUE(Eventually([&] { return outcome->text() != ""; }));
  };
  carry(1);
  const std::size_t before = held();
  carry(8 << 20);
  EXPECT_TRUE(Eventually([&] { return held() < before + (1 << 20); })) << held() - before;
}

TEST(TlsLink, AnyEndInAnyStateIsClean) {
  std::atomic<int> round = 0, frames = 0;
  TlsPeer server([&](const Message& frame, std::string* out) {
    return ++frames % (round % 7 + 2) != 0 && TlsPeer::AnswerAll(frame, out);
  });
  const auto owner = std::make_shared<Owner>();
  for (; round < 50; ++round) {
    auto agent = CreateUserAgent("");
    agent->set_delegate(owner);
    agent->Start(true);
    std::vector<std::shared_ptr<Outcomes>> outcomes;
    for (int i = 0; i < 5; ++i) outcomes.push_back(Send(*agent, "/r/a", "x", i % 2 == 0, i % 3 == 0));
    std::this_thread::sleep_for(std::chrono::microseconds(round * 200));
    const auto end = std::chrono::steady_clock::now();
    agent = nullptr;
    EXPECT_LT(std::chrono::steady_clock::now() - end, std::chrono::seconds(2));
    for (const auto& outcome : outcomes) {
      EXPECT_NE(outcome->text(), "");
      EXPECT_EQ(outcome->text().find(';'), std::string::npos) << outcome->text();
    }
  }
}

}  // namespace
}  // namespace nolm::ryx
