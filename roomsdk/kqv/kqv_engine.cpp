// The one engine of the process, and the way of all log lines to the application.
#include <atomic>
#include <cstdio>
#include <mutex>

#include "messaging/engine/listener_forms.h"
#include "messaging/engine/wqx_log.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/callback_slot.h"
#include "nolm/base/task_loop.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"

namespace tessmar::kqv {

using wqx::TellFailure, wqx::TellSuccess;
using zunaloop::Log;

namespace {

struct Instance {
  std::mutex mutex;
  std::shared_ptr<KQVEngineProxy> engine;
  std::weak_ptr<KQVEngineProxy> released;  // last
};
Instance& TheInstance() {
  static Instance& instance = *new Instance;
  return instance;
}

/// Takes lines from any thread, and gives them to the application on a thread of its own: a slow handler
/// holds up nobody who logs.
class WQXLogHandlerImpl final : public wqx::WQXLogHandler {
 public:
  void OnLog(wqx::WQXLogLevel level, const std::string& text) override {
    thread_->Post([sink = sink_, level, text] {
      try {
        sink->handler(static_cast<KQVLogLevel>(level), text);
      } catch (...) {  // logging that would come back here
        if (!sink->threw.exchange(true)) std::fputs("[kqv]the log handler threw\n", stderr);
      }
    });
  }
  /// When it returns, the handler before gets no more lines.
  void SetLogHandler(const std::shared_ptr<KQVLogHandler>& handler) {
    sink_->handler.Set(
        [handler](KQVLogLevel level, const std::string& line) { handler->OnLog(level, line); });
  }
  /// Delivers what has come. Later lines are dropped.
  void End() { thread_->End(); }

 private:
  struct Sink {
    nolm::base::CallbackSlot<void(KQVLogLevel level, const std::string& line)> handler;
    std::atomic<bool> threw = false;
  };
  const std::shared_ptr<Sink> sink_ = std::make_shared<Sink>();
  nolm::base::WorkThread thread_{"kqv.log"};
};

}  // namespace

// ---- The engine ----

std::shared_ptr<KQVEngine> KQVEngine::CreateKQVEngine(KqvEngineType type) {
  return kqv::CreateKQVEngine(type, {});
}

std::shared_ptr<KQVEngine> CreateKQVEngine(KqvEngineType type, EngineOptions options) {
  Log(zunaloop::kInfo, "CreateKQVEngine Start");
  Instance& the = TheInstance();
  std::unique_lock lock(the.mutex);
  const bool exists = the.engine != nullptr, known = options.backends.contains(type);
  if (!exists && known) {
    // Only the room engine has two roads.
    if (type != KqvEngineType::kRoom)
      std::erase_if(options.backends, [type](const auto& backend) { return backend.first != type; });
    the.engine = KQVEngineProxy::Create(std::move(options));
  }
  const auto engine = the.engine;
  lock.unlock();
  if (!engine) {
    if (known)
      Log(zunaloop::kError, "[kqv] CreateKQVEngine fail, no thread or file descriptors are left");
    else
      Log(zunaloop::kWarning, "[kqv] CreateKQVEngine fail, unknown KqvEngineType:");
    return nullptr;
  }
  if (exists)
    Log(zunaloop::kWarning, "[kqv] KQVEngine already exist.");
  else
    Log(zunaloop::kInfo, "[kqv]  KQVEngine created. commit id:- build id:- build time:- engine type:",
        type == KqvEngineType::kMessaging ? "wqx" : "kqv");
  Log(zunaloop::kInfo, "CreateKQVEngine End");
  return engine;
}

std::shared_ptr<KQVEngine> KQVEngine::GetKQVEngine() {
  std::lock_guard lock(TheInstance().mutex);
  return TheInstance().engine;
}

KqvEngineType KQVEngine::GetEngineType() {
  std::lock_guard lock(TheInstance().mutex);
  return TheInstance().engine ? TheInstance().engine->GetEngineType() : KqvEngineType::kNone;
}

void KQVEngine::ReleaseKQVEngine() {
  Log(zunaloop::kInfo, "[kqv]  ReleaseKQVEngine Start");
  Instance& the = TheInstance();
  std::unique_lock lock(the.mutex);
  // The end of the last one may still be under way.
  const auto engine = the.engine ? std::exchange(the.engine, nullptr) : the.released.lock();
  the.released = engine;
  lock.unlock();  // what the end of an engine calls may ask for it
  if (engine) engine->Uninit();
  Log(zunaloop::kInfo, "[kqv]  ReleaseKQVEngine End");
}

void KQVEngine::ResetUserData(const std::string&, const std::string&, const std::string&,
                              const std::shared_ptr<KQVResetUserDataListener>&) {}
void KQVEngine::ResetUserData(const std::string&, const std::string&, const std::string&, SuccessFunction,
                              FailureFunction) {}

// The listener forms are the function forms.
void KQVEngine::Start(const std::shared_ptr<KQVEngineStartListener>& listener) {
  Start(TellSuccess(listener), TellFailure(listener));
}
void KQVEngine::CreateKQVManager(const std::string& uid,
                                 const std::shared_ptr<KQVManagerCreateListener>& listener) {
  CreateKQVManager(uid, TellSuccess(listener), TellFailure(listener));
}
void KQVEngine::ReleaseKQVManager(const std::string& uid,
                                  const std::shared_ptr<KQVReleaseManagerListener>& listener) {
  ReleaseKQVManager(uid, TellSuccess(listener), TellFailure(listener));
}

// ---- The log ----

void KQVEngine::SetLogHandler(KQVLogLevel level, const std::shared_ptr<KQVLogHandler>& handler) {
  static std::mutex& mutex = *new std::mutex;
  static auto& current = *new std::shared_ptr<WQXLogHandlerImpl>;
  std::unique_lock lock(mutex);
  if (handler && !current) current = std::make_shared<WQXLogHandlerImpl>();
  const auto bridge = handler ? current : std::exchange(current, nullptr);
  wqx::SetLogHandler(static_cast<wqx::WQXLogLevel>(level), handler ? bridge : nullptr);
  lock.unlock();  // the handler before may be running, and may be here too
  if (handler)
    bridge->SetLogHandler(handler);
  else if (bridge)
    bridge->End();
}

}  // namespace tessmar::kqv
