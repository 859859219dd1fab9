// The face of a user agent: checks what it is given and hands it to the session, which does the work.
#include "nolm/ryx/user_agent.h"

#include <future>
#include <utility>
#include <vector>

#include "nolm/base/outcome.h"
#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/session.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

// Calls come in on whatever thread the caller has; the work goes to a loop. What concerns the
// session passes through Post to the session loop, file tasks through PostToFiles to the file
// service loop, and both share the context. Start makes the services, starts the loops and then
// sets started_, which most entry points check first. Queued work holds the session or the
// context, or the agent and the file service weakly, so it never keeps the agent itself alive.
class UserAgentImpl final : public UserAgent, public std::enable_shared_from_this<UserAgentImpl> {
 public:
  explicit UserAgentImpl(const std::string& unique_mark)
      : context_(std::make_shared<UserContext>(unique_mark)), session_(std::make_shared<Session>(context_)) {
    // The session is built from the context, so the context can learn of it only now.
    context_->session = session_;
  }

  // Nobody sends any more, but requests and jobs may be pending. The jobs end first, then the session, each
  // behind all that was posted; then the loops end, the callback loop behind the last outcome. A thread that
  // isn't one of theirs waits for it.
  ~UserAgentImpl() override {
    // Without a start no loop runs, so there is nothing to shut down and nothing to wait for.
    if (!started_) {
      context_->listeners.Clear();  // they may hold the context
      return;
    }
    NetworkService::GetInstance().RemoveListener(NetworkKey());
    // No value is ever set. When the last holder lets go, the promise is destroyed, which makes
    // the future ready with a broken_promise error; wait() returns on that without throwing, as
    // only get() would.
    auto ended = std::make_shared<std::promise<void>>();  // ready once nobody holds it any more
    const auto all_ended = ended->get_future();
    // The session loop isn't in this list, because it runs the task that ends the others and shuts
    // itself down last. The callback loop stands at the end, so its shutdown is queued after those
    // of the other three.
    const std::vector loops = {context_->net_loop, context_->file_service_loop, context_->global_loop,
                               context_->callback_loop};
    // True on any of the five loops, the session loop included.
    bool on_own_thread = context_->session_loop->IsCurrentThread();
    for (const auto& loop : loops) on_own_thread |= loop->IsCurrentThread();

    // Takes over the agent's own reference to the session and runs on the session loop. The
    // context is copied along, since the agent may be gone by then.
    auto end = [ended, loops, session = std::move(session_), context = context_,
                session_loop = context_->session_loop]() mutable {
      session->Close();
      session = nullptr;
      context->listeners.Clear();
      // Shutdown is queued on each loop instead of called from here, so that it comes behind what
      // that loop already holds. Each of these tasks holds the promise too, so the wait lasts
      // until the last of them has been run and released.
      for (const auto& loop : loops) loop->QueueTask([ended, loop] { loop->Shutdown(); });
      session_loop->Shutdown();
    };
    // Runs on the file service loop and takes the services out of the agent. They are cleaned and
    // released before the session's end is queued, so that what they report in Clean still finds a
    // session that is open.
    auto end_jobs = [end = std::move(end), session_loop = context_->session_loop,
                     services = std::vector<std::shared_ptr<AgentService>>{
                         std::move(file_service_), std::move(speech_service_)}]() mutable {
      for (const auto& service : services)
        if (service) service->Clean(ErrorResultHelper::BuildLocalError(ErrorCode::kCleaned));
      services.clear();
      session_loop->QueueTask(Surely(std::move(end)));
    };
    // The destructor's own hold must go before the wait; otherwise the promise would never be
    // destroyed and the wait never end.
    ended = nullptr;
    context_->file_service_loop->QueueTask(Surely(std::move(end_jobs)));
    // On one of the loops' own threads a wait would block the very loop that has to run the
    // shutdown, so there the destructor returns while the rest goes on behind it.
    if (!on_own_thread) all_ended.wait();
  }

  // ---- Frames ----

  void SendRequest(const std::shared_ptr<Request>& request,
                   const std::shared_ptr<RequestContext>& context) override {
    if (!request || !context) return logger().Error("UserAgent send request failed, invalid params");
    if (!started_) logger().Error("UserAgent is stopped, send request failed .");
    logger().Debug("send request request_line=", request->uri, ", dye_trace=", context->trace_context.dye);
    context_->SendRequest(request, context);
  }

  void SendResponse(const std::shared_ptr<Request>& request,
                    const std::shared_ptr<Response>& response) override {
    if (!started_) return logger().Error("useragent is stopped, send response failed .");
    if (!request || !response) return logger().Warn("UserAgent::SendResponse, invalid param");
    context_->SendResponse(request, response);
  }

  bool Subscribe(const std::string& uri, const std::shared_ptr<PushListenerBase>& listener) override {
    if (uri.empty() || !listener) {
      logger().Error("subscribe failed, invalid params topic=", uri);
      return false;
    }
    logger().Info("subscribe topic=", uri);
    // The listener gets its agent and context before it enters the table, so whoever finds it
    // there finds it complete. There is no check for a start: listeners may be added before it.
    listener->SetUserAgent(shared_from_this(), context_);
    context_->listeners.Add(uri, listener);
    return true;
  }

  // ---- Files and speech ----

  void SendRequest(const std::shared_ptr<FileUploadTask>& task, std::function<void()> on_start,
                   FileProgressFunction on_progress, std::function<void(const FileUploadResult&)> on_success,
                   ErrorFunction on_failure) override {
    // The callbacks are bundled before anything is checked, because SendFile reports a refusal
    // through them, even for a null task. The path is only for the log, and empty without a task.
    const UploadCallbacks callbacks(context_, std::move(on_start), std::move(on_progress),
                                    std::move(on_success), std::move(on_failure));
    SendFile("upload", task, task ? task->file_path : "", callbacks,
             &FileServiceInterface::CheckUploadTaskValid, &FileServiceInterface::Upload);
  }
  void SendRequest(const std::shared_ptr<FileDownloadTask>& task, std::function<void()> on_start,
                   FileProgressFunction on_progress,
                   std::function<void(const FileDownloadResult&)> on_success,
                   ErrorFunction on_failure) override {
    const DownloadCallbacks callbacks(context_, std::move(on_start), std::move(on_progress),
                                      std::move(on_success), std::move(on_failure));
    SendFile("download", task, task ? task->result.target_file_ : "", callbacks,
             &FileServiceInterface::CheckDownloadTaskValid, &FileServiceInterface::Download);
  }
  void CancelFileTask(const std::string& task_id) override {
    if (task_id.empty()) return;
    logger().Info("cancel file_task id=", task_id);
    // The cancel goes through the same loop as the uploads and downloads, so it comes behind a
    // task sent just before it. Before the start, or without a file service, nothing happens.
    PostToFiles([task_id](FileServiceInterface& service) { service.CancelTask(task_id); });
  }
  // Null before the start, and after it too when the setting has no speech factory.
  std::shared_ptr<service::AsrInterface> speech_service() override {
    return started_ ? speech_service_ : nullptr;
  }

  // ---- Life ----

  void Start(bool auto_run) override {
    // A second start makes no services and starts no loops; it only honours auto_run.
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
    // The order matters: the context knows its agent before the services are made, and the
    // services are in place before a loop can run work that looks for them.
    context_->agent = weak_from_this();
    MakeServices(*setting);
    for (const auto& loop : {context_->session_loop, context_->file_service_loop, context_->net_loop,
                             context_->callback_loop, context_->global_loop})
      loop->Start();
    // Set last, so that a thread which reads true finds the services made and the loops started.
    started_ = true;
    if (auto_run) StartAutoRun();
  }

  void StartAutoRun() override {
    if (!started_) return logger().Warn("you should first Start engine ");
    // The listener holds the agent weakly, so being registered doesn't keep it alive. When the
    // network returns, the connect info is reset first and the registration asked for after that;
    // both go through the session loop in this order.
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
      // Coming to the foreground overrides an earlier SetEnableAutoConnect(false), and does so
      // before the session is told, so that it sees the new value.
      context->enable_auto_connect = true;
      session.EnterForeground();
    });
  }
  void DidActiveWakeup() override {
    Post([](Session& session) { session.ResetConnectInfo(); });
  }

  void SetEnableAutoAuth(bool enable) override {
    logger().Info("SetEnableAutoAuth=", enable);
    // Registration needs a connection, so enabling the one enables the other. Disabling leaves
    // auto connect as it was.
    if (enable) context_->enable_auto_connect = true;
    context_->enable_auto_auth = enable;
    // Starts the session's auto run alone; unlike StartAutoRun() of the agent, it registers no
    // network listener.
    if (enable && started_) Post([](Session& session) { session.StartAutoRun(); });
  }
  bool IsEnableAutoAuth() override { return context_->enable_auto_auth; }
  void SetEnableAutoConnect(bool enable) override { context_->enable_auto_connect = enable; }
  bool IsEnableAutoConnect() override { return context_->enable_auto_connect; }

  void Logout(std::function<void()> callback) override {
    logger().Info("Logout");
    // Queued anew instead of called directly, so that the callback runs behind whatever the
    // clearing and the disconnect have posted to the session loop. If that loop takes no more
    // tasks, the callback goes through the context instead.
    const auto done = Surely([context = context_, callback = Surely(std::move(callback))] {
      if (!context->session_loop->QueueTask(callback)) context->CallBack(callback);
    });
    // The jobs end before their requests do, so that they report the logout.
    const auto error = ErrorResultHelper::BuildLocalError("user_logout_error", "",
                                                          "user_agent logout and cancel the transaction .");
    context_->TellServices([error](AgentService& service) { service.Clean(error); });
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
    // Null info is ignored, and then no callback is called. Otherwise the callback is taken out of
    // the info, which is still passed on whole.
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
    // The filter reaches the session on the caller's thread and not through Post, which is only
    // possible while no loop is running.
    if (started_) {
      logger().Error("useragent was started, please add filter before start");
      return false;
    }
    if (!filter) logger().Error("useragent add routine filter failed, invalid parameter");
    return session_->AddRoutineFilter(filter);
  }
  void SetCacheHeader(const std::string& name, const std::string& value) override {
    // The headers are a plain map written on the caller's thread, so they have to be complete
    // before other threads start.
    if (started_) return logger().Error("SetCacheHeader should only be call before start ua");
    context_->cache_headers[name] = value;
  }
  std::string GetCacheHeaderValueByName(const std::string& name) override {
    // Looked up with find, since operator[] would add an empty entry. A missing header and one set
    // to an empty value both give an empty string.
    const auto header = context_->cache_headers.find(name);
    return header == context_->cache_headers.end() ? "" : header->second;
  }
  std::string unique_mark() override { return context_->unique_mark; }
  std::string did() override { return context_->DeviceId(); }
  void set_did(const std::string& did) override { context_->set_did(did); }
  bool IsRunInCallbackThread() override { return started_ && context_->callback_loop->IsCurrentThread(); }

 private:
  const base::Logger& logger() const { return context_->logger; }
  // The address is unique only while the agent lives, and a later one may get the same; hence the
  // destructor removes the listener under this key first.
  std::uint64_t NetworkKey() const { return reinterpret_cast<std::uintptr_t>(this); }

  /// Runs it on the session loop, at once when this is its thread. Before the start it dies unrun.
  template <class Work>
  void Post(Work work) {
    // The task shares the session, not the agent, so it can still run when the agent is gone. The
    // lambda isn't mutable, so the work must be callable as const.
    context_->session_loop->AddTask([session = session_, work = std::move(work)] { work(*session); });
  }

  void InnerCheckAuth(AuthCallback callback, const std::shared_ptr<SubscribeExternInfo>& info) {
    // Makes the success and the failure handler from one piece of code: report(true) and
    // report(false) differ only in the flag they hand on. The callback may be null, as it is from
    // TriggerAuth.
    const auto report = [context = context_, callback = std::move(callback)](bool success) {
      return [context, callback, success](const ErrorResult& error) {
        if (callback) context->CallBack([=] { callback(success, error); });
      };
    };
    ErrorResult not_started(-1, "-2", "");
    not_started.developMessage = "user agent is not started";
    // The error for an agent that isn't started is handed over in advance, because the posted
    // work, which alone calls Succeed or Fail, dies unrun before the start.
    const base::Outcome<ErrorResult, ErrorResult> outcome(report(true), report(false), not_started);
    Post([outcome, info](Session& session) {
      session.Subscribe(
          [outcome](bool success, const ErrorResult& error) {
            success ? outcome.Succeed(error) : outcome.Fail(error);
          },
          info);
    });
    // The services are told at once, without regard to how the check turns out.
    context_->TellServices([](AgentService& service) { service.FlushTransaction(true); });
  }

  void MakeServices(const Setting& setting) {
    const auto maker = setting.file_service_factories.find(setting.file_connection_type);
    // An unknown type and an empty factory are treated alike: file_service_ stays null, the start
    // goes on, and each later file task fails in SendFile.
    if (maker != setting.file_service_factories.end() && maker->second)
      file_service_ = maker->second(context_);
    else
      logger().Error("user agent start with invalid file connection factory, plug=",
                     GetConnPlugDescript(setting.file_connection_type));
    if (setting.speech_service_factory) speech_service_ = setting.speech_service_factory(context_);
    // The two pointers have different types; the list converts both to their common base, so that
    // one loop can register them.
    for (const std::shared_ptr<AgentService>& service :
         std::initializer_list<std::shared_ptr<AgentService>>{file_service_, speech_service_}) {
      if (!service) continue;
      context_->services.push_back(service);
      service->SetUserAgent(shared_from_this());
    }
  }

  // Says whether the work was queued, not whether it ran. The task holds the service weakly: once
  // the destructor has released the service, what is left in the queue does nothing.
  template <class Work>
  bool PostToFiles(Work work) {
    return started_ && file_service_ &&
           context_->file_service_loop->QueueTask(
               [weak = std::weak_ptr(file_service_), work = std::move(work)] {
                 if (const auto service = weak.lock()) work(*service);
               });
  }

  template <class Task, class Callbacks>
  void SendFile(const char* kind, const std::shared_ptr<Task>& task, const std::string& path,
                const Callbacks& callbacks,
                bool (FileServiceInterface::*check)(const std::shared_ptr<Task>&, ErrorResult*),
                void (FileServiceInterface::*start)(const std::shared_ptr<Task>&, const Callbacks&)) {
    const std::string id = task ? base::Printable(task->task_id) : "null";
    const auto setting = Setting::Get();
    const char* plug = GetConnPlugDescript(setting->file_connection_type);
    // Made in advance for the refusals that bring no error of their own: no task, no start, no
    // service, or a loop that takes no more. A null task on a started agent, for example, gives
    // "ua_status=has_start" and "task_id=null". The check may write its own error over it.
    auto error = ErrorResultHelper::BuildLocalError(
        "FileClient", -1, "-2", "",
        base::Concat("[ua_status=", started_ ? "has_start" : "no_start", ", fs=", plug,
                     ", service=", file_service_.get(), ", task_id=", id, "]"));
    const bool possible = task && started_ && file_service_;
    // The order of the conditions is needed: the check uses the service, so it may run only when
    // `possible` holds, and nothing is queued unless it agrees. The check runs on the caller's
    // thread, the start on the file service loop with copies of the task and the callbacks.
    if (possible && (*file_service_.*check)(task, &error) &&
        PostToFiles([=](FileServiceInterface& service) { (service.*start)(task, callbacks); }))
      return logger().Info("send ", kind, "_task id=", id);
    logger().Error("trigger ", kind, " failed, error=", error.ToString(), ", plug_in=", plug,
                   ", file_service=", file_service_.get(), ", task=", id, ", path=", path);
    callbacks.Fail(error);
  }

  // Must stay declared before session_: members are initialised in this order, and the session is
  // built from the context.
  const std::shared_ptr<UserContext> context_;
  // Not const, because the destructor moves it into its last task.
  std::shared_ptr<Session> session_;
  std::shared_ptr<FileServiceInterface> file_service_;
  std::shared_ptr<SpeechServiceInterface> speech_service_;
  // Goes from false to true once and never back. Atomic, since callers on different threads read
  // it.
  std::atomic<bool> started_ = false;
};

}  // namespace

// Only builds the request; the caller still has to send it. The model is a function that writes
// its fields, and they go into the body as MessagePack.
std::shared_ptr<Request> PackRequest(const std::string& uri, idl::WriteFunction model) {
  const auto request = std::make_shared<Request>(uri);
  request->AddHeader("dt", "p");
  idl::WriteMsgpack(&request->body, model);
  return request;
}

// The agent must be owned by a shared_ptr: Start and Subscribe call shared_from_this, which throws
// without one.
std::shared_ptr<UserAgent> CreateUserAgent(const std::string& unique_mark) {
  return std::make_shared<UserAgentImpl>(unique_mark);
}

}  // namespace nolm::ryx
