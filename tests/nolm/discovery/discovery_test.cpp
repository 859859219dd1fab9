// Server-address discovery: what its answers mean, which servers a connection gets, and the whole way from an
// https server to a connection.
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <set>

#include "nolm/base/file.h"
#include "nolm/discovery/moravel_cache.h"
#include "nolm/discovery/moravel_service.h"
#include "nolm/discovery/network_policy.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/ryx_manager.h"
#include "tests/nolm/pellum/ip_stack.h"
#include "tests/nolm/ryx/owner.h"
#include "tests/nolm/ryx/tls_peer.h"
#include "tests/support/journal.h"
#include "tests/support/temp_folder.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum ServerGroup;
using Servers = std::vector<std::string>;

// ---- What an answer says ----

TEST(DiscoveryModels, AServerIsAnAddressWithAProtocolAndARole) {
  // A valid list may still yield no record: host names, incomplete addresses and ports above 65535
  // are passed over. An unknown protocol, an unknown t or an empty entry rejects the whole list.
  // Without a t the server belongs to the main group, and without a port the entry is still good.
  const struct {
    const char* entry;
    bool valid;  // else the whole list isn't
    std::size_t count;
    ServerGroup group = kServerOfMain;
    IpType ip_type = IpType::kIPv4;
    SecurityProtocol protocol = SecurityProtocol::Tls;
  } cases[] = {{"tls://192.0.2.1:443?t=1", true, 1, kServerOfCandidate},
               {"tls://192.0.2.1?t=2", true, 1, kServerOfDisaster},
               {"lws://[2001:db8::1]:80", true, 1, kServerOfMain, IpType::kIPv6, SecurityProtocol::Lws},
               {"tls://server.test:443?t=0", true, 0},
               {"tls://192.0.2:443", true, 0},
               {"tls://192.0.2.1:70000", true, 0},
               {"tls://192.0.2.1:443?t=3", false, 0},
               {"tcp://192.0.2.1:443", false, 0},
               {"", false, 0}};
  for (const auto& each : cases) {
    std::vector<IpServerInfo> records;
    EXPECT_EQ(MoravelTools::ParseServerListToIpInfoList({each.entry}, LinkType::ShortLink, &records),
              each.valid)
        << each.entry;
    ASSERT_EQ(records.size(), each.count) << each.entry;
    if (records.empty()) continue;
    EXPECT_EQ(records[0].server, each.entry);
    EXPECT_EQ(records[0].server_group, each.group);
    EXPECT_EQ(records[0].ip_type, each.ip_type);
    EXPECT_EQ(records[0].security_protocol, each.protocol);
    EXPECT_EQ(records[0].link_type, LinkType::ShortLink);
  }
}

std::string Answer(const std::string& long_link, const std::string& more = "", int expire = 600) {
  // The text in more lands unescaped behind the shortList, so it has to begin with a comma and be
  // JSON itself.
  return base::Concat(R"({"domainList":[{"expire":)", expire, R"(,"name":"d","ipList":[")", long_link,
                      R"("],"shortList":["tls://192.0.2.9:443?t=0"])", more, "}]}");
}

// Gives the cache a clock that stands still until a test moves it, and a folder of its own. Both
// are settings of the process, so the destructor puts them back.
struct CacheTest : testing::Test {
  CacheTest() {
    seconds = 1'000'000;
    // The source captures nothing, which is why seconds is static. Both readings come from it and
    // move together.
    DateTime::SetSource([] { return DateTime::Reading{seconds * 1'000'000'000, seconds * 1'000'000'000}; });
    Setting::Update([this](Setting& setting) { setting.root_path = folder.path; });
  }
  ~CacheTest() override {
    DateTime::SetSource(nullptr);
    Setting::Reset();
  }

  // Goes the way of a real answer, first parsing and then Refresh, but uses just the first domain.
  // Status 0 means that the cache took it.
  static ErrorResult Take(MoravelCache& cache, const std::string& answer, bool save = true) {
    std::string error;
    const auto domains = MoravelTools::ParseJsonMoravelResultModel(answer, &error);
    return domains && !domains->empty() ? cache.Refresh(domains->front(), save) : ErrorResult(-1, "", error);
  }
  static Servers MainServers(const MoravelCache& cache) {
    return cache.SelectServerList(SiteType::MainSite, SecurityProtocol::Tls, kServerOfMain);
  }

  static inline std::int64_t seconds;
  const TempFolder folder;
  // Built from folder, which therefore has to be declared before it.
  const std::string file = folder.path + "/.moravel.cache";
};

TEST_F(CacheTest, AnAnswerIsTakenWholeOrNotAtAll) {
  const std::string good = "tls://192.0.2.1:443?t=0";
  MoravelCache cache;
  ASSERT_EQ(Take(cache, Answer(good)).status, 0);
  // Kept to show that refused answers leave the file alone. Its "7" is the fixture's clock at the
  // time of the answer, 1000000.
  const auto saved = base::ReadFile(file);
  EXPECT_EQ(saved, R"({"0":600,"1":["tls://192.0.2.1:443?t=0"],"2":"d","3":["tls://192.0.2.9:443?t=0"],)"
                   R"("7":1000000})");
  // Covers broken JSON, wrong types, missing or empty lists, very deep nesting, and lists in which
  // no server is usable. One bad list is enough, even beside a good one.
  for (const std::string& bad :
       {std::string("{"), std::string("[]"), std::string("{}"), std::string(R"({"domainList":[]})"),
        std::string(100'000, '['), Answer("tls://server.test:443"), Answer("http://192.0.2.1:443"),
        Answer(good, R"(,"extraIpList":["tls://server.test:443"])"),
        std::string(R"({"domainList":[{"expire":"600","name":"d","ipList":[],"shortList":[]}]})"),
        std::string(R"({"domainList":[{"expire":600,"name":"d","ipList":[],"shortList":[]}]})")}) {
    EXPECT_NE(Take(cache, bad).status, 0) << bad.substr(0, 200);
    EXPECT_EQ(MainServers(cache), Servers{good});
    EXPECT_EQ(base::ReadFile(file), saved);
  }
  EXPECT_EQ(
      Take(cache, Answer("tls://192.0.2.2:443", R"(,"extraIpList":["tls://192.0.2.3:443"])"), false).status,
      0);
  // The extra servers come before those of the ipList.
  EXPECT_EQ(MainServers(cache), (Servers{"tls://192.0.2.3:443", "tls://192.0.2.2:443"}));
  EXPECT_EQ(base::ReadFile(file), saved) << "was not to be saved";
}

TEST_F(CacheTest, AnAnswerIsGoodForAsLongAsItSaysWithinReason) {
  // Lifetimes from 60 to 3600 seconds are taken as they are, and others are replaced by 600: 59
  // and 3601 both lie just outside.
  const std::pair<int, int> lifetimes[] = {{60, 60}, {3600, 3600}, {59, 600}, {3601, 600}, {-5, 600}};
  for (const auto& [expire, lifetime] : lifetimes) {
    MoravelCache cache;
    EXPECT_TRUE(cache.IsModelExpired()) << "there is none";
    ASSERT_EQ(Take(cache, Answer("tls://192.0.2.1:443", "", expire)).status, 0);
    // The last second still counts. With a lifetime of 60 the answer is good at 1000060 and
    // expired at 1000061.
    seconds += lifetime;
    EXPECT_FALSE(cache.IsModelExpired()) << expire;
    ++seconds;
    MoravelCache next;  // of the next process
    // Loading succeeds although the answer has expired, and its servers can still be used until a
    // newer one comes.
    EXPECT_TRUE(next.Load());
    EXPECT_TRUE(cache.IsModelExpired() && next.IsModelExpired()) << expire;
    EXPECT_EQ(MainServers(next), Servers{"tls://192.0.2.1:443"});
    // Now the answer seems to come from the future, as 913661 lies before 1000000 in the first
    // round. That counts as expired, or a clock set back would keep an old answer alive for long.
    seconds -= 24 * 3600;
    EXPECT_TRUE(next.IsModelExpired()) << "the device's clock was wrong, and is set";
    seconds += 24 * 3600;
  }
}

TEST_F(CacheTest, ADamagedFileIsIgnored) {
  MoravelCache cache;
  ASSERT_EQ(Take(cache, Answer("tls://192.0.2.1:443")).status, 0);
  const std::string whole = *base::ReadFile(file);
  // The last text cuts the file at its final colon, the one behind "7", and puts in the smallest
  // 64-bit number, with which a plain subtraction of times would overflow.
  for (const std::string& text : {whole.substr(0, whole.size() / 2), std::string(), std::string("{}"),
                                  std::string(R"({"0":600,"1":["x"],"3":["y"],"7":1})"),
                                  whole.substr(0, whole.rfind(':')) + ":-9223372036854775808}"}) {
    ASSERT_TRUE(base::ReplaceFile(file, text));
    EXPECT_FALSE(cache.Load()) << text;
    // A failed Load also drops the servers that the cache held in memory before.
    EXPECT_TRUE(MainServers(cache).empty() && cache.IsModelExpired());
  }
}

// ---- Which server is next ----

struct PolicyTest : CacheTest {
  // With stack 3 both kinds of address can be served once the settings allow IPv6, while 2 leaves
  // IPv6 alone.
  PolicyTest() { UseIpStack(3); }
  NetworkPolicy policy;
};

TEST_F(PolicyTest, ServersTakeTurnsAndASiteThatFailsChangesItsGroup) {
  // The third server has a name instead of an address and is passed over, so the turns go between
  // the first two.
  const Servers servers = {"tls://192.0.2.1:1", "tls://192.0.2.2:1", "tls://name.test:1"};
  EXPECT_TRUE(policy.NeedUpdateServerList(SiteType::MainSite));
  // The number is how many rounds a group gets before the next one is due. After the disaster
  // group it starts again with the main one.
  const std::pair<ServerGroup, int> groups[] = {
      {kServerOfMain, 4}, {kServerOfDefault, 4}, {kServerOfDisaster, 2}, {kServerOfMain, 4}};
  for (const auto& [group, rounds] : groups) {
    ASSERT_EQ(policy.GetNextServerGroup(SiteType::MainSite, false), group);
    policy.UpdatePolicyContent(SiteType::MainSite, group, servers);
    // Two servers and 4 rounds make 7 servings, attempts 0 to 6, which begin and end with the
    // first server. After the seventh a new list is needed; with 2 rounds this happens after the
    // third.
    for (int attempt = 0; attempt < 2 * rounds - 1; ++attempt) {
      EXPECT_FALSE(policy.NeedUpdateServerList(SiteType::MainSite)) << attempt;
      EXPECT_EQ(policy.GetServerList(SiteType::MainSite), Servers{servers[attempt % 2]});
    }
    EXPECT_TRUE(policy.NeedUpdateServerList(SiteType::MainSite));
  }
  policy.UpdateConnectStatus({{true, servers[0], SiteType::MainSite}});
  EXPECT_FALSE(policy.NeedUpdateServerList(SiteType::MainSite)) << "it works again";
  policy.UpdatePolicyContent(SiteType::UploadSite, kServerOfMain, {servers[2]});
  // A name is served after all when the list has nothing else.
  EXPECT_EQ(policy.GetServerList(SiteType::UploadSite), Servers{servers[2]});
}

TEST_F(PolicyTest, AFailureWithIpv6LeavesIpv4ForTwelveHours) {
  const std::string v4 = "tls://192.0.2.1:1", v6 = "tls://[2001:db8::1]:1";
  // Renews the list before asking, so earlier turns don't matter. One call may return a server of
  // each kind, and the set makes their order irrelevant.
  const auto served = [&] {
    policy.UpdatePolicyContent(SiteType::MainSite, kServerOfMain, {v4, v6});
    const Servers servers = policy.GetServerList(SiteType::MainSite);
    return std::set<std::string>(servers.begin(), servers.end());
  };
  EXPECT_EQ(served(), std::set{v4}) << "the settings don't allow it";
  Setting::Update([](Setting& setting) { setting.enable_ipv6 = true; });
  EXPECT_EQ(served(), (std::set{v4, v6}));
  policy.UpdateConnectStatus({{false, v6, SiteType::UploadSite}});
  EXPECT_EQ(served(), (std::set{v4, v6})) << "a site that was never served";
  // From this failure on IPv6 stays away for 43200 seconds: after 43199 it is still missing, one
  // second later it is back.
  policy.UpdateConnectStatus({{false, v6, SiteType::MainSite}});
  seconds += 12 * 3600 - 1;
  EXPECT_EQ(served(), std::set{v4});
  ++seconds;
  EXPECT_EQ(served(), (std::set{v4, v6}));
}

TEST_F(PolicyTest, ADeviceWithNothingButIpv6HasAllItsServersAllTheTime) {
  const Servers v6 = {"tls://[2001:db8::1]:1", "tls://[2001:db8::2]:1"};
  policy.UpdatePolicyContent(SiteType::MainSite, kServerOfMain, {"tls://192.0.2.1:1", v6[0], v6[1]});
  policy.UpdatePolicyContent(SiteType::UploadSite, kServerOfMain, v6);
  // Changed after the lists were stored, so the kind of address is chosen when servers are asked
  // for and not when they are stored.
  UseIpStack(2);
  for (int attempt = 0; attempt < 7; ++attempt) {
    // Both sites take their turns independently. The failures reported here don't take IPv6 away,
    // as nothing else would be left, and the settings haven't allowed it either.
    for (const SiteType site : {SiteType::MainSite, SiteType::UploadSite}) {
      EXPECT_FALSE(policy.NeedUpdateServerList(site)) << attempt;
      EXPECT_EQ(policy.GetServerList(site), Servers{v6[attempt % 2]});
      policy.UpdateConnectStatus({{false, v6[attempt % 2], site}});
    }
  }
  EXPECT_TRUE(policy.NeedUpdateServerList(SiteType::MainSite)) << "none of them answers";
  UseIpStack(3);
  EXPECT_EQ(policy.GetServerList(SiteType::MainSite), Servers{"tls://192.0.2.1:1"});

  const Servers behind_a_vpn = {"tls://192.0.2.1:1"};
  // Servers of the debug group are served whatever their kind of address, so this IPv4 one remains
  // on a device with IPv6 alone.
  policy.UpdatePolicyContent(SiteType::MainSite, kServerOfDebug, behind_a_vpn);
  UseIpStack(2);
  EXPECT_EQ(policy.GetServerList(SiteType::MainSite), behind_a_vpn);
}

// ---- The service ----

struct Host : MoravelDelegate {
  std::string GetOs() override { return "os"; }
  // The space shows that values are escaped: the query carries v%20h.
  std::string GetVhost() override { return "v h"; }
  std::string GetUid() override { return "user"; }
  // Replaces the env=old that the configured address already has.
  std::string GetEnv() override { return "online"; }
};

// Runs the real service against a local https server whose answer, status and silence a test can
// change at will. Configure points the settings to that server and makes its root known. The
// engine and the settings belong to the process, so the destructor ends the one and resets the
// other while the server still exists.
struct ServiceTest : testing::Test {
  ServiceTest() {
    Configure();
    NolmConfig::GetInstance()->Setup();
    UseIpStack(3);
  }
  ~ServiceTest() override {
    NolmConfig::Destroy();
    Setting::Reset();
  }

  void Configure() {
    Setting::Update([this](Setting& setting) {
      setting.root_path = folder.path;
      // Port 1 is where the service falls back to without an answer, so seeing this address tells
      // that nothing was found.
      setting.longlink_server = {"tls://127.0.0.1:1"};
      setting.file_server = "tls://files.test:443";
      setting.enable_moravel = true;
      setting.moravel.query_url = "https://localhost:" + std::to_string(server.port()) + "/q?env=old&a=1";
      setting.moravel.delegate = host;
      setting.moravel_service_factory = MakeMoravelService;
    });
    base::Deployment deployment;
    deployment.roots = {root.Pem()};
    base::SetDeployment(deployment);
  }
  /// The next engine in this process.
  static void StartAnew() {
    NolmConfig::Destroy();
    NolmConfig::GetInstance()->Setup();
  }

  void AnswerWith(std::string text) {
    // The server's handler reads body under the same mutex while it writes an answer.
    std::lock_guard lock(mutex);
    body = std::move(text);
  }
  void Serve(SSL* ssl) {
    std::string request(4096, '\0');
    // A client that refuses the certificate ends here and leaves no line in seen.
    if (SSL_accept(ssl) != 1) return;
    const int size = SSL_read(ssl, request.data(), static_cast<int>(request.size()));
    if (size <= 0) return;
    // Keeps the request line alone, without the headers, so tests can compare it whole.
    seen.Add(request.substr(0, request.find("\r\n")));
    if (silent) {
      // Blocks until the client sends more or hangs up, which keeps the query open without an
      // answer.
      SSL_read(ssl, request.data(), 1);
      return;
    }
    std::lock_guard lock(mutex);
    const std::string head =
        base::Concat("HTTP/1.1 ", status.load(), " OK\r\nContent-Length: ", body.size(), "\r\n\r\n");
    SSL_write(ssl, head.data(), static_cast<int>(head.size()));
    SSL_write(ssl, body.data(), static_cast<int>(body.size()));
  }

  /// How a query ends: "" or the error's code.
  static std::future<std::string> Ask(MoravelService& service) {
    // Shared by both callbacks. A second set_value would throw, so the service has to call exactly
    // one of them, once.
    const auto end = std::make_shared<std::promise<std::string>>();
    service.AsyncFetchServerLists([end] { end->set_value(""); },
                                  [end](const ErrorResult& error) { end->set_value(error.code); });
    return end->get_future();
  }

  const TempFolder folder;
  const std::shared_ptr<Host> host = std::make_shared<Host>();
  const room_service::Identity root = room_service::MakeRoot();
  Journal seen;
  std::mutex mutex;
  std::string body = Answer("tls://192.0.2.1:443?t=0");
  std::atomic<int> status = 200;
  std::atomic<bool> silent = false;
  // Declared last because its handler uses the members above: it starts after them and is
  // destroyed before them.
  TlsServer server{room_service::MakeServer(root, "DNS:localhost"), [this](SSL* ssl, int) { Serve(ssl); }};
};

TEST_F(ServiceTest, AsksAServerAndRemembersTheAnswer) {
  const auto service = GetRyxManager()->GetMoravelService();
  EXPECT_EQ(Ask(*service).get(), "-2") << "before its start";
  service->Init();
  // Nobody has asked successfully so far, so this request comes from Init itself.
  seen.With("GET", 1);
  while (Ask(*service).get() != "") {  // the first may still be under way
  }
  EXPECT_EQ(seen.Lines()[0],
            "GET /q?a=1&appkey=&env=online&os=os&sdkver=&uid=user&ver=&vhost=v%20h HTTP/1.1");
  // The main site gets the answer's ipList and the upload site its shortList.
  EXPECT_EQ(service->GetServerList(SiteType::MainSite), Servers{"tls://192.0.2.1:443?t=0"});
  EXPECT_EQ(service->GetServerList(SiteType::UploadSite), Servers{"tls://192.0.2.9:443?t=0"});

  StartAnew();  // it finds the same service, which works again
  seen.Clear();
  ASSERT_EQ(GetRyxManager()->GetMoravelService(), service);
  service->Init();
  EXPECT_EQ(service->GetServerList(SiteType::MainSite), Servers{"tls://192.0.2.1:443?t=0"});
  // The remembered answer hasn't expired, so the new engine gets its servers without a request.
  EXPECT_TRUE(seen.Lines().empty());
  Setting::Update([](Setting& setting) { setting.moravel.debug_longlink_servers = {"tls://debug.test:1"}; });
  EXPECT_EQ(service->GetServerList(SiteType::MainSite, true), Servers{"tls://debug.test:1"});
}

TEST_F(ServiceTest, WithoutAnAnswerTheSettingsServersAreUsed) {
  const auto service = GetRyxManager()->GetMoravelService();
  // Written before Init, so that the service meets a file it can't read and has nothing to start
  // with.
  base::ReplaceFile(folder.path + "/.moravel.cache", "damaged");
  status = 500;
  service->Init();
  seen.With("GET", 1);
  // Init's own query may still be under way, so this asks again until a query of its own has
  // ended.
  const auto ask = [&] {
    for (;;)
      if (const auto code = Ask(*service).get(); code != "moravel_is_querying_and_retry_later") return code;
  };
  EXPECT_EQ(ask(), "-4");
  status = 200;
  // The codes tell apart text that can't be parsed, an answer without a usable server, and a
  // failed transfer. The last body is well-formed JSON with a filler of 2 MiB, so its size alone
  // makes it fail.
  for (const auto& [text, code] : std::map<std::string, std::string>{
           {"{", "moravel_reponse_model_exception"},
           {Answer("tls://name.test:443"), "moravel_refresh_cache_exception"},
           {Answer("tls://192.0.2.1:443", ",\"x\":\"" + std::string(2 << 20, 'x') + '"'), "-4"}}) {
    AnswerWith(text);
    EXPECT_EQ(ask(), code);
  }
  const auto query = [&](const std::string& url) {
    Setting::Update([&](Setting& setting) { setting.moravel.query_url = url; });
    return ask();
  };
  const std::string port = std::to_string(server.port());
  AnswerWith(Answer("tls://192.0.2.1:443"));
  // An address without https is refused as a parameter, before a connection is tried.
  EXPECT_EQ(query("http://localhost:" + port), "moravel_query_with_invalid_param");
  EXPECT_EQ(query("https://127.0.0.1:" + port), "-4") << "its certificate is for a name";
  // After all these failures the servers are those of the settings: longlink_server for the main
  // site and file_server for huge uploads.
  EXPECT_EQ(service->GetServerList(SiteType::MainSite), Servers{"tls://127.0.0.1:1"});
  EXPECT_EQ(service->GetServerList(SiteType::HugeUploadSite), Servers{"tls://files.test:443"});
}

TEST_F(ServiceTest, OnANetworkOfAnotherKindItAsksForOtherServers) {
  const auto service = GetRyxManager()->GetMoravelService();
  service->Init();
  while (Ask(*service).get() != "") {
  }
  UseIpStack(2);
  seen.Clear();
  // Has to be in place before the next line, since asking for servers is what starts the new
  // query.
  AnswerWith(Answer("tls://[2001:db8::1]:443"));
  service->GetServerList(SiteType::MainSite);  // there is none to be had yet
  EXPECT_NE(seen.With("GET", 1).at(0).find("&requireIpv6=true&"), std::string::npos);
  while (Ask(*service).get() != "") {
  }
  EXPECT_EQ(service->GetServerList(SiteType::MainSite), Servers{"tls://[2001:db8::1]:443"});
  EXPECT_EQ(Ask(*service).get(), "") << "another query was under way";

  // A further change of the network starts another query, this time without the request for IPv6.
  UseIpStack(1);
  seen.Clear();
  service->GetServerList(SiteType::MainSite);
  EXPECT_EQ(seen.With("GET", 1).at(0).find("requireIpv6"), std::string::npos);
}

TEST_F(ServiceTest, OneQueryAtATimeAndNoneOutlivesTheEngine) {
  const auto service = GetRyxManager()->GetMoravelService();
  // Set before Init, so that its query is the one that stays unanswered.
  silent = true;
  service->Init();
  seen.With("GET", 1);
  EXPECT_EQ(Ask(*service).get(), "moravel_is_querying_and_retry_later");
  const auto begin = std::chrono::steady_clock::now();
  // The server is still silent, so the engine has to give up the open query by itself and not wait
  // for an answer.
  StartAnew();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));

  // Stands in for the https client in two awkward ways: it drops both callbacks uncalled, or it
  // calls on_success twice, the second time with broken JSON.
  struct OwnClient : service::HttpInterface {
    void Fetch(const std::string&, std::function<void(const std::string&)> on_success,
               std::function<void(const ErrorResult&)>) override {
      if (forgets) return;
      on_success(Answer("tls://192.0.2.7:443"));
      on_success("{");
    }
    std::atomic<bool> forgets = true;
  };
  const auto client = std::make_shared<OwnClient>();
  service::ServiceFactory::GetInstance()->Register(service::kCommonHttpServiceName, client);
  service->Init();
  // Dropped callbacks end a query with -4 just as a failed transfer does. Other codes may come
  // first while Init's query is under way.
  while (Ask(*service).get() != "-4") {
  }
  client->forgets = false;
  // The first call decides. If the second were passed on as well, it would set the promise again.
  EXPECT_EQ(Ask(*service).get(), "");
  EXPECT_EQ(service->GetServerList(SiteType::MainSite), Servers{"tls://192.0.2.7:443"});
  // The registration holds for the whole process and would otherwise serve the following tests
  // too.
  service::ServiceFactory::GetInstance()->Remove(service::kCommonHttpServiceName);
}

TEST_F(ServiceTest, AnAgentFindsItsServer) {
  TlsPeer peer;
  Configure();  // the long link keeps the roots that it has
  UseIpStack(3);
  // The peer's address reaches the agent through this answer alone, as the settings name port 1,
  // so the reply below proves the whole way.
  AnswerWith(Answer(base::Concat("tls://127.0.0.1:", peer.port(), "?t=0")));
  const auto agent = CreateUserAgent("");
  const auto owner = std::make_shared<Owner>();
  agent->set_delegate(owner);
  agent->Start(true);
  const auto outcomes = Send(*agent, "/r/a");
  EXPECT_TRUE(Eventually([&] { return outcomes->text() == "200 x"; }));
}

// ---- A connection that asks it ----

void ConnectThroughAService() {
  struct Known : MoravelService {  // what a connection asks and tells
    void Init() override { journal.Add("init"); }
    void Shutdown() override { journal.Add("shutdown"); }
    void AsyncFetchServerLists(std::function<void()>, std::function<void(const ErrorResult&)>) override {}
    Servers GetServerList(SiteType site, bool) override {
      journal.Add(base::Concat("servers of ", site));
      // The first question gets a server that can't be reached, so the connection has to report it
      // and ask again.
      return {attempts++ == 0 ? bad : good};
    }
    void UpdateConnectStatus(const std::vector<ConnectResultContext>& results) override {
      for (const auto& result : results)
        journal.Add(base::Concat(result.success, " ", result.server == good ? "good" : "bad"));
    }
    Journal journal;
    std::string good, bad;
    int attempts = 0;
  };
  TlsPeer peer;
  const auto known = std::make_shared<Known>();
  known->good = base::Concat("tls://127.0.0.1:", peer.port(), "?t=0");
  known->bad = base::Concat("tls://127.0.0.1:", pellum::comm::SocketAddress::Local(Listen(1)).port());
  Setting::Update([&](Setting& setting) {
    // Names under .invalid don't resolve, so a reply can't come by way of the settings.
    setting.longlink_server = {"tls://nobody.invalid:443"};
    setting.enable_moravel = true;
    setting.moravel_service_factory = [known] { return known; };
  });
  const auto owner = std::make_shared<Owner>();
  const auto agent = CreateUserAgent("");
  agent->set_delegate(owner);
  agent->Start(true);
  const auto outcomes = Send(*agent, "/r/a");
  EXPECT_TRUE(Eventually([&] { return outcomes->text() == "200 x"; }));
  // Each attempt asks for servers anew and reports its result before the next begins. Concat
  // writes a bool as 0 or 1, so "0 bad" is the failure and "1 good" the success.
  EXPECT_EQ(known->journal.Lines(),
            (std::vector<std::string>{"init", "servers of 1", "0 bad", "servers of 1", "1 good"}));
}

// A process has one such service, and the other tests have theirs.
TEST(Discovery, AConnectionTriesWhatWasFoundAndTellsHowItWent) {
  // This style starts the program afresh for the child and runs just this test there, so the child
  // has no service from earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto connect = [] {
    ConnectThroughAService();
    // Failed expectations in the child are unknown to the parent, so the exit code carries them.
    // _Exit also skips the destructors of static objects.
    std::_Exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(connect(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace nolm::ryx
