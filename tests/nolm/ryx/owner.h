// Who owns a user agent and who sends with it: both note what they hear.
#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "nolm/ryx/event_loop.h"
#include "nolm/ryx/user_agent.h"

namespace nolm::ryx {

class Owner : public UserAgentDelegate {
 public:
  std::string TokenRequiredOnUserAgent() override {
    act("token");
    return token;
  }
  bool AsyncTokenRequiredOnUserAgent(const std::shared_ptr<UserAgent>&, const base::ErrorResult& error,
                                     const std::string& tried) override {
    if (tried != token && !tried.empty()) return true;
    Note("new token for " + std::to_string(error.status));
    return false;
  }
  std::map<std::string, std::string> GetRegHeaders() override {
    act("headers");
    return {{"dt", "x"}, {"vhost", "h"}};
  }
  RpcRegModel GetRpcRegModelOnSessionForAutoSubscribe() override {
    RpcRegModel model;
    model.number5 = 1;
    model.uid = "u";
    model.domain = "d";
    return model;
  }
  void DidConnectionChanged(RyxConnectionStatus status) override {
    Note("status " + std::to_string(static_cast<int>(status)));
  }
  void DisconnectOnUserAgent(const base::ErrorResult&) override { Note("disconnect"); }
  void ConnectFailedOnUserAgent(const base::ErrorResult& error) override {
    Note("connect failed " + error.code);
  }
  bool IsUserLogin() override { return false; }
  bool SetMainServerCookieOnSession(const std::string& session_id) override {
    Note("session " + session_id);
    return true;
  }

  std::string heard() {
    std::lock_guard lock(mutex_);
    return heard_;
  }
  bool Heard(const std::string& what) { return heard().find(what) != std::string::npos; }

  std::string token = "token-1";
  std::function<void(const std::string& what)> act = [](const auto&) {};  // called with all that it hears

 private:
  void Note(const std::string& what) {
    {
      std::lock_guard lock(mutex_);
      heard_ += what + "; ";
    }
    act(what);
  }
  std::mutex mutex_;
  std::string heard_;
};

/// Notes its outcomes, "200 body" or "-1 code".
class Outcomes : public RequestContext {
 public:
  void OnSuccess(const std::shared_ptr<Request>&, const std::shared_ptr<Response>& response) override {
    Note(std::to_string(response->code) + " " + response->body);
  }
  void OnFailure(const std::shared_ptr<Request>&, const std::shared_ptr<Response>& response) override {
    Note(std::to_string(response->code) + " " + response->local_error.code);
  }
  std::string text() {
    std::lock_guard lock(mutex_);
    return text_;
  }

 private:
  void Note(const std::string& what) {
    std::lock_guard lock(mutex_);
    text_ += text_.empty() ? what : "; " + what;
  }
  std::mutex mutex_;
  std::string text_;
};

inline std::shared_ptr<Outcomes> Send(UserAgent& agent, const std::string& uri, const std::string& body = "x",
                                      bool need_auth = true, bool retry = false) {
  const auto request = std::make_shared<Request>(uri);
  request->body = body;
  const auto context = std::make_shared<Outcomes>();
  context->need_auth = need_auth;
  context->enable_retry = retry;
  agent.SendRequest(request, context);
  return context;
}

/// To the thread it is as if the process had stood still: timers that are due within the next second come
/// more than two seconds late, and only then does it get what the network has brought.
inline void StandStill(const DispatchCenter& thread, std::function<void()> bring) {
  thread->Post([bring = std::move(bring)] {
    std::this_thread::sleep_for(std::chrono::milliseconds(3200));
    DispatchManager::GetInstance()->network_dispatch_center->Post(bring);
  });
}

/// Waits for a condition, not for a time.
template <class Condition>
bool Eventually(Condition condition, std::chrono::milliseconds limit = std::chrono::seconds(60)) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace nolm::ryx
