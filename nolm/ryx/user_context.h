// What a user agent, its session and its connections share.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "nolm/base/registry.h"
#include "nolm/ryx/event_loop.h"
#include "nolm/ryx/push_listener.h"
#include "nolm/ryx/trace.h"
#include "nolm/ryx/user_agent.h"

namespace nolm::ryx {

class AgentService;
class Session;

class UserContext : public std::enable_shared_from_this<UserContext> {
 public:
  explicit UserContext(std::string mark);

  std::string own_did() const;   // the account's device id, if it has one
  std::string DeviceId() const;  // that, else the one of the settings
  void set_did(const std::string& did);
  std::weak_ptr<UserAgentDelegate> delegate() const;
  void set_delegate(const std::shared_ptr<UserAgentDelegate>& delegate);

  /// Tells or asks the owner, after this line in the log unless it is empty. Without an owner the answer is
  /// the default of its type.
  template <class Answer, class... Params, class... Args>
  Answer AskOwner(std::string_view line, Answer (UserAgentDelegate::*operation)(Params...),
                  const Args&... args) const {
    if (!line.empty()) logger.Info(line);
    const auto owner = delegate().lock();
    return owner ? (*owner.*operation)(args...) : Answer();
  }
  std::string Token() const;  // the access token, empty while there is none
  /// Has the owner get another one than that. True when he has one already.
  bool RequireToken(const base::ErrorResult& error, const std::string& tried = {}) const;

  /// Calls this on the callback loop, exactly once, and never before it returns itself: also when the agent
  /// has not started or its threads have ended.
  void CallBack(EventLoop::Task callback) const;

  /// What the user agent's do. The agent's services send with these, and never hold the agent itself: whoever
  /// drops its last reference waits for the end of their jobs.
  void SendRequest(const std::shared_ptr<Request>& request, const std::shared_ptr<RequestContext>& context);
  void SendResponse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response) const;
  /// Fails a request that nobody waits for any more, and stops what is still on its way unless others use the
  /// connection.
  void Withdraw(const std::shared_ptr<Request>& request) const;
  /// Ends a master connection whose server has been silent for so many milliseconds and says nothing when it
  /// is asked.
  void CheckPeer(std::int64_t silence) const;

  /// Calls each of the agent's services on their loop.
  void TellServices(std::function<void(AgentService& service)> call) const;

  /// Hands a record to whoever takes statistics.
  void CommitStat(const std::string& point, service::TraceInterface::Dimensions dimensions,
                  const std::map<std::string, double>& measures) const;

  const std::string unique_mark;
  const base::Logger logger;
  const std::shared_ptr<EventLoop> session_loop;  // everything with state: session, connections, transactions
  const std::shared_ptr<EventLoop> file_service_loop;
  const std::shared_ptr<EventLoop> net_loop;       // the transports' own work
  const std::shared_ptr<EventLoop> callback_loop;  // outcomes and pushes
  const std::shared_ptr<EventLoop> global_loop;

  std::atomic<bool> enable_auto_auth = true;     // connections register by themselves
  std::atomic<bool> enable_auto_connect = true;  // the master connection connects by itself
  base::Registry<std::string, std::shared_ptr<PushListenerBase>> listeners;  // by uri

  // Set before the agent starts, then only read.
  std::weak_ptr<UserAgent> agent;
  std::weak_ptr<Session> session;
  std::vector<std::weak_ptr<AgentService>> services;
  std::shared_ptr<service::TraceInterface> trace_service;
  std::shared_ptr<service::SettingInterface> setting_service;
  std::function<void(const std::string& trace_id, const std::string& trace_key)> related_event;
  std::map<std::string, std::string> cache_headers;  // travel with every frame until the registration

 private:
  mutable std::mutex mutex_;
  std::string did_;
  std::weak_ptr<UserAgentDelegate> delegate_;
  const base::WorkThread late_callbacks_{"ryx.user"};  // while the callback loop doesn't run
};

}  // namespace nolm::ryx
