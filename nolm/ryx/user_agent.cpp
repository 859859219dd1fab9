// The face of a user agent: checks what it is given and hands it to the session, which does the work.
#include "nolm/ryx/user_agent.h"

#include <future>
#include <utility>
#include <vector>

#include "nolm/base/outcome.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/session.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

/// A request on its way to the session. When the session loop refuses or drops it, the caller hears of it.
class Errand {
 public:
  Errand(std::shared_ptr<Request> request, std::shared_ptr<RequestContext> context)
      : request_(std::move(request)), context_(std::move(context)) {}
  Errand(const Errand&) = delete;
  ~Errand() {
    if (context_)
      context_->OnFailure(
          request_, BuildLocalResponse(request_->mid, -1,
                                       ErrorResultHelper::BuildLocalError(ErrorCode::kInvalidOperation)));
  }

  void Deliver(Session& session) { session.SendRequest(request_, std::exchange(context_, nullptr)); }

 private:
  const std::shared_ptr<Request> request_;
  std::shared_ptr<RequestContext> context_;
};

class UserAgentImpl final : public UserAgent, public std::enable_shared_from_this<UserAgentImpl> {
 public:
  explicit UserAgentImpl(const std::string& unique_mark)
      : context_(std::make_shared<UserContext>(unique_mark)), session_(std::make_shared<Session>(context_)) {}

  // Nobody sends any more, but requests may be pending. The session ends behind all that was posted; then the
  // loops end, the callback loop behind the last outcome. A thread that isn't one of theirs waits for it.
  ~UserAgentImpl() override {
    if (!started_) return;
    NetworkService::GetInstance().RemoveListener(NetworkKey());
    auto ended = std::make_shared<std::promise<void>>();  // ready once nobody holds it any more
    const auto all_ended = ended->get_future();
    const std::vector loops = {context_->net_loop, context_->file_service_loop, context_->global_loop,
                               context_->callback_loop};
    bool on_own_thread = context_->session_loop->IsCurrentThread();
    for (const auto& loop : loops) on_own_thread |= loop->IsCurrentThread();

    auto end = [ended, loops, session = std::move(session_),
                session_loop = context_->session_loop]() mutable {
      session->Close();
      session = nullptr;
      for (const auto& loop : loops) loop->QueueTask([ended, loop] { loop->Shutdown(); });
      session_loop->Shutdown();
    };
    ended = nullptr;
    context_->session_loop->QueueTask(Surely(std::move(end)));
    if (!on_own_thread) all_ended.wait();
  }

  // ---- Frames ----

  void SendRequest(const std::shared_ptr<Request>& request,
                   const std::shared_ptr<RequestContext>& context) override {
    if (!request || !context) return logger().Error("UserAgent send request failed, invalid params");
    if (!started_) logger().Error("UserAgent is stopped, send request failed .");
    logger().Debug("send request request_line=", request->uri, ", dye_trace=", context->trace_context.dye);
    Post([errand = std::make_shared<Errand>(request, context)](Session& session) {
      errand->Deliver(session);
    });
  }

  void SendResponse(const std::shared_ptr<Request>& request,
                    const std::shared_ptr<Response>& response) override {
    if (!started_) return logger().Error("useragent is stopped, send response failed .");
    if (!request || !response) return logger().Warn("UserAgent::SendResponse, invalid param");
    Post([request, response](Session& session) { session.SendResponse(request, response); });
  }

  bool Subscribe(const std::string& uri, const std::shared_ptr<PushListenerBase>& listener) override {
    if (uri.empty() || !listener) {
      logger().Error("subscribe failed, invalid params topic=", uri);
      return false;
    }
    logger().Info("subscribe topic=", uri);
    listener->SetUserAgent(shared_from_this());
    context_->listeners.Add(uri, listener);
    return true;
  }

  // ---- Files: there is no service for them yet, so that every job is refused ----

  void SendRequest(const std::shared_ptr<FileUploadTask>&, std::function<void()>, FileProgressFunction,
                   std::function<void(const FileUploadResult&)>, ErrorFunction on_failure) override {
    RefuseFile("trigger upload failed, error=", on_failure);
  }
  void SendRequest(const std::shared_ptr<FileDownloadTask>&, std::function<void()>, FileProgressFunction,
                   std::function<void(const FileDownloadResult&)>, ErrorFunction on_failure) override {
    RefuseFile("file download failed, error=", on_failure);
  }
  void CancelFileTask(const std::string&) override {}

  // ---- Life ----

  void Start(bool auto_run) override {
    if (started_) {
      logger().Warn("userAgent is already started, auto_run=", auto_run);
      if (auto_run) StartAutoRun();
      return;
    }
    logger().Info("user agent start . auto_run=", auto_run, ", user did=", base::Digest(did()));
    if (delegate().expired()) logger().Error("delegate should be setted before invoke Start()");
    const auto setting = Setting::Get();
    if (!setting->conn_factories.contains(setting->master_connection_type))
      logger().Error("user agent start with invalid master connection factory, plug=",
                     GetConnPlugDescript(setting->master_connection_type));
    context_->agent = weak_from_this();
    for (const auto& loop : {context_->session_loop, context_->file_service_loop, context_->net_loop,
                             context_->callback_loop, context_->global_loop})
      loop->Start();
    started_ = true;
    if (auto_run) StartAutoRun();
  }

  void StartAutoRun() override {
    if (!started_) return logger().Warn("you should first Start engine ");
    NetworkService::GetInstance().RegisterListener(NetworkKey(), [weak = weak_from_this()](bool available) {
      const auto self = weak.lock();
      if (!self) return;
      if (!available) return self->DisconnectOnce();
      self->DidActiveWakeup();
      if (self->IsEnableAutoAuth()) self->TriggerAuth();
    });
    Post([](Session& session) { session.StartAutoRun(); });
  }

  void DisconnectOnce() override {
    Post([](Session& session) { session.DisconnectOnce(); });
  }
  void EnterBackground() override {
    Post([](Session& session) {
      RunTimeCenter::GetInstance().EnterBackground();
      session.EnterBackground();
    });
  }
  void EnterForeground() override {
    Post([context = context_](Session& session) {
      RunTimeCenter::GetInstance().EnterForeground();
      context->enable_auto_connect = true;
      session.EnterForeground();
    });
  }
  void DidActiveWakeup() override {
    Post([](Session& session) { session.ResetConnectInfo(); });
  }

  void SetEnableAutoAuth(bool enable) override {
    logger().Info("SetEnableAutoAuth=", enable);
    if (enable) context_->enable_auto_connect = true;
    context_->enable_auto_auth = enable;
    if (enable && started_) Post([](Session& session) { session.StartAutoRun(); });
  }
  bool IsEnableAutoAuth() override { return context_->enable_auto_auth; }
  void SetEnableAutoConnect(bool enable) override { context_->enable_auto_connect = enable; }
  bool IsEnableAutoConnect() override { return context_->enable_auto_connect; }

  void Logout(std::function<void()> callback) override {
    logger().Info("Logout");
    // Called on the session loop, or here when that isn't running.
    const auto done = Surely([callback = std::move(callback)] {
      if (callback) callback();
    });
    Post([done](Session& session) {
      session.ClearTransactionsManager();
      session.DisconnectOnce();
      done();
    });
  }

  // ---- Registration ----

  void TriggerAuth() override { CheckAuth(nullptr); }
  void CheckAuth(AuthCallback callback) override { InnerCheckAuth(std::move(callback), nullptr); }
  void CheckAuthWithExternInfo(const std::shared_ptr<SubscribeExternInfo>& info) override {
    if (info) InnerCheckAuth(info->callback, info);
  }

  // ---- Settings ----

  void set_delegate(const std::shared_ptr<UserAgentDelegate>& delegate) override {
    context_->set_delegate(delegate);
  }
  std::weak_ptr<UserAgentDelegate> delegate() override { return context_->delegate(); }
  void set_trace_service(const std::shared_ptr<service::TraceInterface>& service) override {
    context_->trace_service = service;
  }
  void set_setting_service(const std::shared_ptr<service::SettingInterface>& service) override {
    context_->setting_service = service;
  }
  void SetCommitRelatedEventHandle(
      std::function<void(const std::string&, const std::string&)> handler) override {
    context_->related_event = std::move(handler);
  }
  bool AddRoutineFilter(const std::shared_ptr<MessageFilter>& filter) override {
    if (started_) {
      logger().Error("useragent was started, please add filter before start");
      return false;
    }
    if (!filter) logger().Error("useragent add routine filter failed, invalid parameter");
    return session_->AddRoutineFilter(filter);
  }
  void SetCacheHeader(const std::string& name, const std::string& value) override {
    if (started_) return logger().Error("SetCacheHeader should only be call before start ua");
    context_->cache_headers[name] = value;
  }
  std::string GetCacheHeaderValueByName(const std::string& name) override {
    const auto header = context_->cache_headers.find(name);
    return header == context_->cache_headers.end() ? "" : header->second;
  }
  std::string unique_mark() override { return context_->unique_mark; }
  std::string did() override { return context_->DeviceId(); }
  void set_did(const std::string& did) override { context_->set_did(did); }
  bool IsRunInCallbackThread() override { return started_ && context_->callback_loop->IsCurrentThread(); }

 private:
  const base::Logger& logger() const { return context_->logger; }
  std::uint64_t NetworkKey() const { return reinterpret_cast<std::uintptr_t>(this); }

  /// Runs it on the session loop, at once when this is its thread. Before the start it dies unrun.
  template <class Work>
  void Post(Work work) {
    context_->session_loop->AddTask([session = session_, work = std::move(work)] { work(*session); });
  }

  void InnerCheckAuth(AuthCallback callback, const std::shared_ptr<SubscribeExternInfo>& info) {
    const auto report = [callback = std::move(callback)](bool success) {
      return [callback, success](const ErrorResult& error) {
        if (callback) callback(success, error);
      };
    };
    ErrorResult not_started(-1, "-2", "");
    not_started.developMessage = "user agent is not started";
    const base::Outcome<ErrorResult, ErrorResult> outcome(report(true), report(false), not_started);
    Post([context = context_, outcome, info](Session& session) {
      session.Subscribe(
          [context, outcome](bool success, const ErrorResult& error) {
            context->Callback([=] { success ? outcome.Succeed(error) : outcome.Fail(error); });
          },
          info);
    });
  }

  void RefuseFile(const char* text, const ErrorFunction& on_failure) {
    const char* plug = GetConnPlugDescript(Setting::Get()->file_connection_type);
    const auto error = ErrorResultHelper::BuildLocalError(
        "FileClient", -1, "-2", "",
        base::Concat("[ua_status=", started_ ? "has_start" : "no_start", ", fs=", plug, ", service=0x0]"));
    logger().Error(text, error.ToString());
    if (on_failure) on_failure(error);
  }

  const std::shared_ptr<UserContext> context_;
  std::shared_ptr<Session> session_;
  std::atomic<bool> started_ = false;
};

}  // namespace

std::shared_ptr<UserAgent> CreateUserAgent(const std::string& unique_mark) {
  return std::make_shared<UserAgentImpl>(unique_mark);
}

}  // namespace nolm::ryx
