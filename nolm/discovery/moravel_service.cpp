/*
 * Asks a discovery server for server lists and hands each site the ones to try next. A query is
 * posted to the session loop, goes out through an HTTP client and comes back to the loop in
 * EndQuery, which fills the cache and then clears the policy. GetServerList doesn't wait for any
 * of this: it serves from the policy, refilled from the cache or the settings when its servers are
 * used up, and a query it starts helps later calls. Init has to come first and may come again
 * after Shutdown; in between, queries are refused.
 */
#include "nolm/discovery/moravel_service.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <mutex>
#include <optional>
#include <utility>

#include "nolm/base/outcome.h"
#include "nolm/base/uri.h"
#include "nolm/discovery/https_client.h"
#include "nolm/discovery/moravel_cache.h"
#include "nolm/discovery/network_policy.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/event_loop.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum ServerGroup;

// A query begun at 5000 turns others away through 64999; one at 65000 goes ahead even if the first
// was never answered.
constexpr std::int64_t kQueryLimit = 60000;  // milliseconds; then the next one doesn't wait any more
constexpr char kOnline[] = "online";

ErrorResult Problem(const char* code, std::string develop_message) {
  return ErrorResultHelper::BuildLocalError(code, "", std::move(develop_message));
}
ErrorResult BadAnswer(std::string develop_message) {
  return Problem("moravel_reponse_model_exception", std::move(develop_message));
}

// Posted work holds only a weak pointer and doesn't keep the service alive. The object has to be
// owned by a shared_ptr, or weak_from_this is empty and the tasks do nothing.
class MoravelServiceImpl final : public MoravelService,
                                 public std::enable_shared_from_this<MoravelServiceImpl> {
 public:
  void Init() override {
    std::unique_lock lock(mutex_);
    if (loop_) return logger_.Info("[moravel] service initialized");
    loop_ = DispatchManager::GetInstance()->session_dispatch_center.loop();
    https_ = std::make_shared<HttpsClient>();
    lock.unlock();
    policy_.Clear();
    // A guess until an answer comes. If it differs from what the network takes, GetServerList asks
    // anew.
    asked_for_ipv6_ = Setting::Get()->enable_ipv6;  // the file doesn't tell
    // An expired file counts as loaded. Its servers are used until GetServerList has them
    // replaced.
    if (!cache_.Load()) AsyncFetchServerLists(nullptr, nullptr);
  }

  // A fetch already posted finds loop_ empty and gives up. Without the reset of query_begin_ the
  // first query after another Init could be turned away for up to a minute.
  void Shutdown() override {
    std::unique_lock lock(mutex_);
    loop_ = nullptr;
    query_begin_.reset();
    const auto https = std::exchange(https_, nullptr);
    lock.unlock();  // the client's end waits for its thread
  }

  void AsyncFetchServerLists(std::function<void()> on_success,
                             std::function<void(const ErrorResult&)> on_failure) override {
    // The last argument is what the caller gets when the work ends without a result, as when
    // FetchServerLists finds no loop.
    const Done done(std::move(on_success), std::move(on_failure),
                    ErrorResultHelper::BuildLocalError(ErrorCode::kInvalidOperation));
    std::unique_lock lock(mutex_);
    const auto loop = loop_ ? loop_ : refusals_.loop();
    lock.unlock();
    loop->Post([weak = weak_from_this(), done] {
      if (const auto self = weak.lock()) self->FetchServerLists(done);
    });
  }

  std::vector<std::string> GetServerList(SiteType site, bool force) override {
    // The servers that it was given on its last network may be of no use on this one.
    const bool other_kind = asked_for_ipv6_ != NetworkService::GetInstance().TakesIpv6();
    if (other_kind || cache_.IsModelExpired()) AsyncFetchServerLists(nullptr, nullptr);
    if (force || policy_.NeedUpdateServerList(site)) {
      // FindServers may move on to another group, and the policy has to learn the one the servers
      // came from, since its next step depends on it. An empty result is stored too and makes the
      // next call look again.
      ServerGroup group = policy_.GetNextServerGroup(site, force);
      const auto servers = FindServers(site, &group);
      policy_.UpdatePolicyContent(site, group, servers);
    }
    auto servers = policy_.GetServerList(site);
    logger_.Info("[moravel] Service provides server list, status=", servers.empty() ? "failure" : "success",
                 ", server_list=", MoravelTools::Join(servers));
    return servers;
  }

  void UpdateConnectStatus(const std::vector<ConnectResultContext>& results) override {
    policy_.UpdateConnectStatus(results);
  }

 private:
  using Done = base::Outcome<ErrorResult>;

  // This and what follows from it runs on the loop.
  void FetchServerLists(const Done& done) {
    const std::int64_t now = DateTime::CurrentSteadyClockMillis();
    const bool ipv6 = NetworkService::GetInstance().TakesIpv6();
    std::unique_lock lock(mutex_);
    if (!loop_) return;
    if (query_begin_ && now - *query_begin_ < kQueryLimit) {
      lock.unlock();
      const auto error = Problem("moravel_is_querying_and_retry_later", "moravel request is performing");
      logger_.Warn("[moravel] query moravel servers lists failed, err.info=", error.ToString());
      done.Fail(error);
      return;
    }
    query_begin_ = now;
    std::shared_ptr<service::HttpInterface> http = https_;
    // Every way out after the mark is set goes through here, even that of an empty url, or
    // query_begin_ would block others until the limit. The loop is captured since loop_ may be
    // gone or another one by the time the client calls.
    const auto end = [weak = weak_from_this(), loop = loop_, done, now, ipv6](std::optional<std::string> body,
                                                                              const ErrorResult& error) {
      loop->Post([=, body = std::move(body)] {
        if (const auto self = weak.lock()) self->EndQuery(now, ipv6, body, error, done);
      });
    };
    // From here on code of the delegate or of a registered HTTP service runs; under the lock a
    // call back into this class could hang.
    lock.unlock();

    const std::string url = GetUrl(ipv6);
    if (url.empty())
      return end({}, Problem("moravel_query_with_invalid_param", "moravel query with empty url"));
    if (auto own = service::ServiceFactory::GetInstance()->GetService<service::HttpInterface>(
            service::kCommonHttpServiceName))
      http = std::move(own);
    logger_.Info("[moravel] start moravel query, env=", IsOnline() ? kOnline : "not_online",
                 ", url=", url.substr(0, url.find('?')));  // what follows names the user
    // A client that forgets its callbacks has failed.
    const base::Outcome<ErrorResult, std::string> answer(
        [end](const std::string& body) { end(body, {}); },
        [end](const ErrorResult& error) { end({}, error); },
        ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
    http->Fetch(
        url, [answer](const std::string& body) { answer.Succeed(body); },
        [answer](const ErrorResult& error) { answer.Fail(error); });
  }

  void EndQuery(std::int64_t begin, bool ipv6, const std::optional<std::string>& body, ErrorResult error,
                const Done& done) {
    {
      std::lock_guard lock(mutex_);
      // A query that outlived the limit may answer after a second one has begun. With begin 5000
      // against a mark of 65000 the mark stays, and the second query still keeps others out.
      if (query_begin_ == begin) query_begin_.reset();
    }
    const std::int64_t elapsed = DateTime::CurrentSteadyClockMillis() - begin;
    logger_.Info("[moravel] http fetch ", body ? "success" : "failed", ", elapsed time=", elapsed,
                 ", size=", body ? body->size() : 0);
    if (!body || !ProcessResponse(*body, &error)) {
      logger_.Warn("[moravel] query moravel servers lists failed, err.info=", error.ToString());
      done.Fail(error);
      return;
    }
    logger_.Info("[moravel] query moravel servers lists success");
    // Left alone after a failure, so a change of network keeps GetServerList asking until an
    // answer came for it.
    asked_for_ipv6_ = ipv6;
    // Has to follow the cache's refresh: before it, a call of GetServerList could fill the policy
    // from the old answer again.
    policy_.Clear();  // every site begins anew with what came
    done.Succeed();
  }

  // The length is tested here too because a registered service needn't keep HttpsClient's limit.
  // Only the first domain is used, and it goes to the file only when the environment is online.
  bool ProcessResponse(const std::string& body, ErrorResult* error) {
    std::string problem = "too long";
    const auto domains = body.size() > HttpsClient::kMaxBody
                             ? std::nullopt
                             : MoravelTools::ParseJsonMoravelResultModel(body, &problem);
    if (!domains)
      *error = BadAnswer("parse moravel result model failed, more=" + problem);
    else if (domains->empty())
      *error = BadAnswer("parse moravel result model with empty domain list");
    else
      *error = cache_.Refresh(domains->front(), IsOnline());
    return error->status == 0;
  }

  static std::shared_ptr<MoravelDelegate> Delegate() { return Setting::Get()->moravel.delegate.lock(); }

  static bool IsOnline() {
    const auto delegate = Delegate();
    return !delegate || delegate->GetEnv() == kOnline;
  }

  // Empty when nobody tells for whom to ask, or when anybody could answer.
  std::string GetUrl(bool ipv6) const {
    const auto setting = Setting::Get();
    const auto delegate = Delegate();
    if (!delegate) {
      logger_.Warn("generate moravel query url failed, invalid delegate obj");
      return "";
    }
    base::Uri url(setting->moravel.query_url);
    if (url.scheme != "https") {
      logger_.Warn("generate moravel query url failed, it has to be https");
      return "";
    }
    // Those with always set are sent even when empty. requireIpv6 is sent as true or not at all.
    const struct {
      const char* name;
      std::string value;
      bool always;
    } parameters[] = {
        {"sdkver", delegate->GetSdkVersion(), true}, {"os", delegate->GetOs(), true},
        {"uid", delegate->GetUid(), false},          {"org_id", delegate->GetOrgId(), false},
        {"appkey", delegate->GetAppKey(), true},     {"ver", delegate->GetAppVersion(), true},
        {"env", delegate->GetEnv(), true},           {"vhost", delegate->GetVhost(), true},
        {"net", delegate->GetNetType(), false},      {"requireIpv6", ipv6 ? "true" : "", false}};
    for (const auto& each : parameters)
      if (each.always || !each.value.empty()) url.SetParameter(each.name, each.value);
    return url.Dumps();
  }

  // The servers of this group, or of the next one that has any; the settings' servers are the last resort.
  std::vector<std::string> FindServers(SiteType site, ServerGroup* group) const {
    // Starting at disaster, the main servers come next, then those of the settings.
    // kServerOfDefault isn't in the order, so find gives the end, the loop is skipped and the
    // settings serve at once.
    static constexpr ServerGroup kOrder[] = {kServerOfCandidate, kServerOfDisaster, kServerOfMain};
    const auto setting = Setting::Get();
    const bool long_link = UsesLongLinkServers(site);
    if (*group == kServerOfDebug)
      return long_link ? setting->moravel.debug_longlink_servers : setting->moravel.debug_file_servers;
    std::vector<std::string> servers;
    for (auto at = std::ranges::find(kOrder, *group); at != std::end(kOrder) && servers.empty(); ++at) {
      servers = cache_.SelectServerList(site, SecurityProtocol::Tls, *at);
      if (!servers.empty()) *group = *at;
    }
    if (servers.empty()) {
      servers = long_link ? setting->longlink_server : std::vector{setting->file_server};
      if (!servers.empty()) *group = kServerOfDefault;
    }
    logger_.Info("[moravel] get moravel server, site_type=", MoravelTools::SiteTypeDescription(site),
                 ", server_group=", MoravelTools::ServerGroupDescription(*group),
                 ", server_list=", MoravelTools::Join(servers));
    return servers;
  }

  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  MoravelCache cache_;
  NetworkPolicy policy_;
  std::atomic<bool> asked_for_ipv6_ = false;  // when the last answer came

  // Guards loop_, https_ and query_begin_. The cache and the policy lock for themselves and aren't
  // called while this is held.
  std::mutex mutex_;
  std::shared_ptr<base::TaskLoop> loop_;            // of the engine that runs; none between two
  const base::WorkThread refusals_{"ryx.session"};  // for who asks between two
  std::shared_ptr<HttpsClient> https_;
  std::optional<std::int64_t> query_begin_;  // steady milliseconds; none while no query is under way
};

}  // namespace

std::shared_ptr<MoravelService> MakeMoravelService() { return std::make_shared<MoravelServiceImpl>(); }

}  // namespace nolm::ryx
