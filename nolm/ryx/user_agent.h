// The long link of one account, as its owner and the modules see it.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "nolm/base/error_result.h"
#include "nolm/idl/model.h"
#include "nolm/ryx/message.h"
#include "nolm/ryx/request_context.h"
#include "nolm/ryx/trace.h"

namespace nolm::service {
class AsrInterface;
}

namespace nolm::ryx {

class PushListenerBase;
class MessageFilter;
class UserAgent;
struct FileUploadTask;
struct FileUploadResult;
struct FileDownloadTask;
struct FileDownloadResult;
struct FileProgress;

enum class RyxConnectionStatus : std::int32_t { Unconnected = 1, Connecting, Connected, Authing, Authed };

using AuthCallback = std::function<void(bool success, const base::ErrorResult& error)>;

/// Extras of one explicit registration.
struct SubscribeExternInfo {
  std::function<std::string()> token;                                      // in place of the delegate's
  std::function<void(const std::shared_ptr<Request>& request)> make_body;  // without it there is no body
  AuthCallback callback;
};

/// The body of a registration. Fields that aren't set don't travel.
struct RpcRegModel {
  idl::ModelValue<std::string> text1;
  idl::ModelValue<std::int32_t> number2;
  idl::ModelValue<bool> flag3;
  idl::ModelValue<std::string> sync_context;
  idl::ModelValue<std::int32_t> number5;
  idl::ModelValue<std::int32_t> number6;
  idl::ModelValue<idl::StringMap> map7;
  idl::ModelValue<std::string> uid;
  idl::ModelValue<std::string> domain;
};

/// The owner of a user agent: supplies tokens and registration data and hears of the connection. Held weakly.
/// Its operations run on the agent's loops.
class UserAgentDelegate {
 public:
  virtual ~UserAgentDelegate() = default;
  virtual std::string TokenRequiredOnUserAgent() = 0;
  /// The token `tried` was refused, or there was none. True when there is another by now, else the owner gets
  /// one.
  virtual bool AsyncTokenRequiredOnUserAgent(const std::shared_ptr<UserAgent>& agent,
                                             const base::ErrorResult& error, const std::string& tried) = 0;
  virtual std::map<std::string, std::string> GetRegHeaders() = 0;
  virtual RpcRegModel GetRpcRegModelOnSessionForAutoSubscribe() = 0;
  virtual void DidConnectionChanged(RyxConnectionStatus status) = 0;
  virtual void AuthedOnUserAgent() {}
  virtual void ConnectedOnUserAgent() {}
  virtual void ConnectFailedOnUserAgent(const base::ErrorResult&) {}
  virtual void DisconnectOnUserAgent(const base::ErrorResult&) {}
  virtual bool IsUserLogin() = 0;
  virtual bool SetMainServerCookieOnSession(const std::string& session_id) = 0;
};

/// From any thread. Every request and every file job has exactly one outcome, never inside the call that
/// asked for it, and also when the agent goes away: the last reference waits until all have been reported,
/// and whoever drops it holds no lock that they need. On one of the agent's own threads it doesn't wait.
class UserAgent {
 public:
  using FileProgressFunction = std::function<void(const FileProgress& progress)>;
  using ErrorFunction = std::function<void(const base::ErrorResult& error)>;

  virtual ~UserAgent() = default;

  virtual void SendRequest(const std::shared_ptr<Request>& request,
                           const std::shared_ptr<RequestContext>& context) = 0;
  virtual void SendResponse(const std::shared_ptr<Request>& request,
                            const std::shared_ptr<Response>& response) = 0;
  virtual void SendRequest(const std::shared_ptr<FileUploadTask>& task, std::function<void()> on_start,
                           FileProgressFunction on_progress,
                           std::function<void(const FileUploadResult& result)> on_success,
                           ErrorFunction on_failure) = 0;
  virtual void SendRequest(const std::shared_ptr<FileDownloadTask>& task, std::function<void()> on_start,
                           FileProgressFunction on_progress,
                           std::function<void(const FileDownloadResult& result)> on_success,
                           ErrorFunction on_failure) = 0;
  virtual void CancelFileTask(const std::string& task_id) = 0;
  virtual bool Subscribe(const std::string& uri, const std::shared_ptr<PushListenerBase>& listener) = 0;

  virtual void Start(bool auto_run) = 0;
  virtual void StartAutoRun() = 0;
  virtual void TriggerAuth() = 0;
  virtual void DisconnectOnce() = 0;
  virtual void SetEnableAutoAuth(bool enable) = 0;
  virtual bool IsEnableAutoAuth() = 0;
  virtual void SetEnableAutoConnect(bool enable) = 0;
  virtual bool IsEnableAutoConnect() = 0;
  virtual void Logout(std::function<void()> callback) = 0;
  virtual void CheckAuth(AuthCallback callback) = 0;
  virtual void CheckAuthWithExternInfo(const std::shared_ptr<SubscribeExternInfo>& info) = 0;
  virtual void EnterBackground() = 0;
  virtual void EnterForeground() = 0;
  virtual void DidActiveWakeup() = 0;

  // What serves the agent is set before Start.
  virtual void set_delegate(const std::shared_ptr<UserAgentDelegate>& delegate) = 0;
  virtual void set_trace_service(const std::shared_ptr<service::TraceInterface>& service) = 0;
  virtual void set_setting_service(const std::shared_ptr<service::SettingInterface>& service) = 0;
  virtual void SetCommitRelatedEventHandle(
      std::function<void(const std::string& first, const std::string& second)> handler) = 0;
  virtual bool AddRoutineFilter(const std::shared_ptr<MessageFilter>& filter) = 0;
  virtual void SetCacheHeader(const std::string& name, const std::string& value) = 0;

  virtual std::weak_ptr<UserAgentDelegate> delegate() = 0;
  virtual std::string GetCacheHeaderValueByName(const std::string& name) = 0;
  virtual std::string unique_mark() = 0;
  virtual std::string did() = 0;
  virtual void set_did(const std::string& did) = 0;
  virtual bool IsRunInCallbackThread() = 0;

  /// Speech that becomes text. Null before the start, and where there is no such service.
  virtual std::shared_ptr<service::AsrInterface> speech_service() { return nullptr; }
};

/// A user agent that isn't started yet.
std::shared_ptr<UserAgent> CreateUserAgent(const std::string& unique_mark);

/// A request with a packed model, as all services of the long link take theirs.
std::shared_ptr<Request> PackRequest(const std::string& uri, idl::WriteFunction model);
template <idl::Model M>
std::shared_ptr<Request> PackRequest(const std::string& uri, const M& model) {
  return PackRequest(uri, idl::WriteFunction([&model](idl::Encoder& out) { idl::Write(out, model); }));
}

/// Sends one. The context hears the outcome.
template <class Model>
void SendModel(UserAgent& agent, const std::string& uri, const Model& model,
               const std::shared_ptr<RequestContext>& context) {
  agent.SendRequest(PackRequest(uri, model), context);
}

}  // namespace nolm::ryx
