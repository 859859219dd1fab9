// The log producer against a log service on loopback.
#include "roomsdk/monitorhub/producer/log_producer.h"

#include <gtest/gtest.h>

#include <atomic>

#include "nolm/base/text.h"
#include "roomsdk/monitorhub/producer/httpc.h"
#include "roomsdk/monitorhub/producer/inner_log.h"
#include "tests/roomsdk/monitorhub/http_server.h"
#include "tests/support/no_new_threads.h"

namespace {

constexpr log_pair kPair[] = {{"a", "b"}};

struct Producer {
  explicit Producer(const HttpServer& server) : Producer(server.address()) {}
  explicit Producer(const std::string& address) {
    qloxsdk_httpc_init();
    config->endpoint = address;
    config->project = "p";
    config->logstore = "ls";
    config->credentials = {"ak", "sk", "tk"};
    config->retry_wait_ms = 10;
    config->destroy_wait_ms = 20000;
  }
  ~Producer() {
    producer = nullptr;
    qloxsdk_httpc_uninit();
  }
  log_producer* Start() {
    producer = create_log_producer(config, [this](const log_producer_send_done& done) {
      const std::lock_guard lock(mutex);
      results.push_back(done.result);
    });
    return producer.get();
  }
  std::vector<int> End() {
    producer = nullptr;
    return results;
  }

  std::shared_ptr<log_producer_config> config = std::make_shared<log_producer_config>();
  std::mutex mutex;
  std::vector<int> results;
  std::shared_ptr<log_producer> producer;
};

std::string Status(int status, const std::string& body = "", bool from_service = true) {
  return "HTTP/1.1 " + std::to_string(status) + " X\r\nContent-Length: " + std::to_string(body.size()) +
         (from_service ? "\r\nX-Log-Requestid: 7" : "") + "\r\n\r\n" + body;
}

TEST(LogProducer, SendsExactBytes) {
  HttpServer server;
  Producer producer(server);
  log_producer_client_add_log_with_time(producer.Start(), 1000, kPair, true);
  const auto request = server.Wait(1).at(0);
  EXPECT_EQ(request.line, "POST /logstores/ls/shards/lb HTTP/1.1");
  EXPECT_EQ(request.headers.at("host"), "p." + server.address());
  EXPECT_EQ(request.headers.at("x-log-bodyrawsize"), "62");
  EXPECT_EQ(request.headers.at("user-agent"), "log-c-lite_0.1.0");
  EXPECT_EQ(
      nolm::base::HexDump(request.body),
      "0a0e0883e6c1da0412060a01611201622209756e646566696e656432210a0b5f5f7061636b5f69645f5f1212343442413543"
      "413635363531423446332d30");
}

TEST(LogProducer, SignsWithDateDigestAndToken) {
  HttpServer server;
  Producer producer(server);
  producer.config->get_time = [] { return 1704067200; };
  log_producer_client_add_raw_log_buffer(producer.Start(), {"abc", 3, true});
  const auto headers = server.Wait(1).at(0).headers;
  EXPECT_EQ(headers.at("date"), "Mon, 01 Jan 2024 00:00:00 GMT");
  EXPECT_EQ(headers.at("content-md5"), "900150983CD24FB0D6963F7D28E17F72");
  EXPECT_EQ(headers.at("x-zeb-security-token"), "tk");
  EXPECT_EQ(headers.at("authorization"), "LOG ak:9goRQUggsRv7ic8fAm2PMp/6PuQ=");
}

// Each row: the answers of the service, then what the producer makes of them. After the last one all is well.
TEST(LogProducer, JudgesAnswers) {
  const struct {
    std::vector<std::string> answers;
    std::vector<int> results;
  } cases[] = {
      {{Status(403), Status(500)}, {5, 7, 0}},
      {{Status(400, "RequestTimeExpired"), Status(400, "RequestTimeExpired")}, {9, 9, 0}},
      {{Status(400, "other")}, {8, 3}},
      {{Status(404)}, {6, 3}},
      {{Status(404, "", false), ""}, {7, 4, 0}},  // not the service's own, then no answer at all
      {{"HTTP/1.1 200 X\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n" + std::string(70000, 'a') + ":b\r\n\r\n"},
       {4, 0}},
  };
  for (const auto& expected : cases) {
    std::atomic<std::size_t> next = 0;
    HttpServer server([&](const auto&) {
      const std::size_t at = next++;
      return at < expected.answers.size() ? expected.answers[at] : HttpServer::kOk;
    });
    Producer producer(server);
    log_producer_client_add_log(producer.Start(), kPair, true);
    EXPECT_EQ(producer.End(), expected.results);
  }
}

TEST(LogProducer, GivesUpAfterTheLimit) {
  const std::pair<int, std::vector<int>> cases[] = {{503, {7, 3}}, {401, {6, 3}}};
  for (const auto& [status, results] : cases) {
    HttpServer server([&](const auto&) { return Status(status); });
    Producer producer(server);
    producer.config->retry_limit_sec = 0;
    log_producer_client_add_log(producer.Start(), kPair, true);
    EXPECT_EQ(producer.End(), results);
  }
}

TEST(LogProducer, DrainsUnlessTheServiceStillTakesNothing) {
  for (const auto& refusal :
       {Status(401), Status(403), Status(503), Status(400, "RequestTimeExpired"), std::string()}) {
    std::atomic<bool> open = false;
    HttpServer server([&](const auto&) { return open ? HttpServer::kOk : refusal; });
    Producer producer(server);
    producer.config->retry_wait_ms = 3600000;
    log_producer* const log = producer.Start();
    log_producer_client_add_log(log, kPair, true);
    server.Wait(1);
    log_producer_client_add_log(log, kPair);
    const auto start = std::chrono::steady_clock::now();
    log_producer_client_drain(log, std::chrono::minutes(1));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30)) << refusal;
    EXPECT_EQ(server.Wait(0).size(), 2u);

    open = true;
    log_producer_client_drain(log, std::chrono::minutes(1));
    EXPECT_EQ(server.Wait(0).size(), 4u);  // both have arrived
  }
}

// Neither another kind of failure nor the next package sets the pause back.
TEST(LogProducer, WaitsLongerEachTimeUntilSomethingIsDelivered) {
  const std::string answers[] = {
      Status(400, "RequestTimeExpired"), "", Status(403), Status(400, "other"), Status(503), HttpServer::kOk};
  std::vector<std::chrono::steady_clock::time_point> at;
  HttpServer server([&](const auto&) {
    at.push_back(std::chrono::steady_clock::now());
    return answers[std::min<std::size_t>(at.size(), 6) - 1];
  });
  Producer producer(server);
  log_producer* const log = producer.Start();
  for (int i = 0; i < 2; ++i) log_producer_client_add_log(log, kPair, true);
  ASSERT_EQ(server.Wait(6).size(), 6u);
  EXPECT_EQ(producer.End(), (std::vector<int>{9, 4, 5, 8, 3, 7, 0}));
  for (const int i : {1, 2, 3, 5}) EXPECT_GE(at[i] - at[i - 1], std::chrono::milliseconds(5 << i)) << i;
}

TEST(LogProducer, RetriesWithNewTimes) {
  std::atomic<std::int64_t> now = 1700000000;
  HttpServer server([&](const auto&) {
    const bool first = now == 1700000000;
    now += first ? 5 : 1000;
    return first ? Status(400, "RequestTimeExpired") : now < 1700002000 ? Status(500) : HttpServer::kOk;
  });
  Producer producer(server);
  producer.config->get_time = [&] { return now.load(); };
  log_producer_client_add_log(producer.Start(), kPair, true);
  const auto requests = server.Wait(3);
  const auto time = [&](int i) { return LogGroupReader::Logs(requests.at(i).body).at(0).time; };
  EXPECT_EQ(time(0), 1700000000);
  EXPECT_EQ(time(1), 1700000005);  // the service found the first one too old
  EXPECT_EQ(time(2), 1700001005);  // too much time has passed
}

class LogProducerThreads : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, LogProducerThreads, testing::Values(0, 2));

TEST_P(LogProducerThreads, RefuseBeyondTheLimits) {
  std::atomic<bool> open = false;
  HttpServer server([&](const auto&) { return open ? HttpServer::kOk : ""; });
  Producer producer(server);
  producer.config->send_thread_count = GetParam();
  producer.config->max_buffer_limit = 1000;
  log_producer* const log = producer.Start();
  int accepted = 0;
  while (log_producer_client_add_log(log, kPair, true) == LOG_PRODUCER_OK && accepted < 1000) ++accepted;
  EXPECT_GT(accepted, 5);
  EXPECT_LT(accepted, 1000);

  open = true;
  log_producer_client_network_recover(log);
  server.Wait(accepted);
  // All memory has come back.
  while (log_producer_client_add_log(log, kPair, true) != LOG_PRODUCER_OK) std::this_thread::yield();
  producer.End();
  int delivered = 0;
  for (const int result : producer.results) delivered += result == LOG_PRODUCER_OK;
  EXPECT_EQ(delivered, accepted + 1);
}

TEST_P(LogProducerThreads, WaitForOtherCredentialsOnceTheseAreRefused) {
  std::atomic<int> refused = 0;
  HttpServer server([&](const auto& request) {
    if (!request.headers.at("authorization").starts_with("LOG ak:")) return std::string(HttpServer::kOk);
    ++refused;
    return Status(401);
  });
  Producer producer(server);
  producer.config->send_thread_count = GetParam();
  log_producer* const log = producer.Start();
  for (int i = 0; i < 10; ++i) log_producer_client_add_log(log, kPair, true);
  const int senders = std::max(GetParam(), 1);
  server.Wait(senders);
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // none of them asks again
  EXPECT_EQ(refused, senders);

  EXPECT_FALSE(log_producer_config_reset_security_token(producer.config.get(), {"ak", "", "tk"}));
  EXPECT_TRUE(log_producer_config_reset_security_token(producer.config.get(), {"new", "", ""}));
  log_producer_client_network_recover(log);
  server.Wait(senders + 10);
  const std::vector<int> results = producer.End();
  EXPECT_EQ(std::count(results.begin(), results.end(), LOG_PRODUCER_OK), 10);
  EXPECT_EQ(results.size(), 10u + senders);
}

TEST(LogProducer, TellsWhatIsLostAtTheEnd) {
  Producer producer("127.0.0.1:1");  // nobody listens there
  producer.config->destroy_wait_ms = 50;
  log_producer* const log = producer.Start();
  for (int i = 0; i < 3; ++i) log_producer_client_add_log(log, kPair, true);
  std::vector<int> results = producer.End();
  EXPECT_EQ(std::count(results.begin(), results.end(), LOG_PRODUCER_SEND_EXIT_BUFFERED), 3);
}

TEST(LogProducer, OutlivesASystemWithoutThreads) {
  Producer producer("127.0.0.1:1");
  producer.config->send_thread_count = 2;
  producer.config->destroy_wait_ms = 10;
  const NoNewThreads refused;
  log_producer_client_add_log_with_time(producer.Start(), 1000, kPair, true);
  EXPECT_EQ(producer.End(), std::vector<int>{LOG_PRODUCER_SEND_EXIT_BUFFERED});
}

TEST(LogProducer, LogsNeitherSecretsNorWholePages) {
  std::string text;
  std::mutex mutex;
  zunaloop::SetLogSettings({"", zunaloop::kDebug, [&](int, const std::string& line) {
                              const std::lock_guard lock(mutex);
                              text += line;
                            }});
  producer_log_set_level(LOG_PRODUCER_LEVEL_TRACE);
  std::atomic<int> answers = 0;
  HttpServer server(
      [&](const auto&) { return answers++ == 0 ? Status(500, std::string(5000, 'e')) : HttpServer::kOk; });
  Producer producer(server);
  producer.config->credentials = {"the-id", "the-secret", "the-token"};
  log_producer_client_add_log(producer.Start(), kPair, true);
  producer.End();
  zunaloop::SetLogSettings({});
  EXPECT_NE(text.find("x-log-bodyrawsize: 62"), text.npos);
  EXPECT_NE(text.find("error msg : eee"), text.npos);
  EXPECT_EQ(text.find(std::string(2000, 'e')), text.npos);
  for (const char* secret : {"the-id", "the-secret", "the-token", "LOG "})
    EXPECT_EQ(text.find(secret), text.npos) << text;
}

TEST(LogProducer, NeedsDestinationAndCredentials) {
  Producer producer("127.0.0.1:1");
  producer.config->credentials.access_key.clear();
  EXPECT_EQ(producer.Start(), nullptr);
  EXPECT_EQ(log_producer_client_add_log(nullptr, kPair), LOG_PRODUCER_INVALID);
}

TEST(HttpClient, AnswersOnlyWhileItRuns) {
  std::atomic<bool> reached = false, stopped = false;
  HttpServer server([&](const auto&) {
    reached = true;
    while (!stopped) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return HttpServer::kOk;
  });
  auto request = qloxsdk_httpc_ctx_new(false, true, server.address(), "/", 0, 0);
  qloxsdk_httpc_ctx_set_request_header(&request, "Content-Length", "0");
  qloxsdk_httpc_ctx_set_request_header(&request, "x-log-bodyrawsize", "0");
  EXPECT_FALSE(qloxsdk_httpc_do_request(&request));

  qloxsdk_httpc_init();
  std::thread stop([&] {
    while (!reached) std::this_thread::yield();
    qloxsdk_httpc_uninit();
  });
  EXPECT_FALSE(qloxsdk_httpc_do_request(&request));
  stop.join();
  stopped = true;

  qloxsdk_httpc_init();
  EXPECT_TRUE(qloxsdk_httpc_do_request(&request));
  EXPECT_EQ(request.status, 200);
  qloxsdk_httpc_uninit();
}

}  // namespace
