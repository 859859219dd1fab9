// The messaging engine: users who sign in over the long link.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "messaging/backend/wqx_manager_impl.h"
#include "messaging/engine/backend.h"
#include "messaging/engine/user_table.h"
#include "messaging/engine/wqx_thread_service.h"

namespace tessmar::wqx {

class WQXEngineImpl;

/// The long link's settings and threads, which exist once in a process. An engine begins with them and leaves
/// them when its users are gone; the last one takes them along.
class LongLinkUse {
 public:
  /// Nothing while another engine has them.
  static std::unique_ptr<LongLinkUse> Begin(std::weak_ptr<WQXEngineImpl> owner, const Settings& settings);
  static std::shared_ptr<WQXEngineImpl> Owner();  // the engine that has them, if any
  ~LongLinkUse();

  static void Apply(const Settings& settings);  // to the connections that come next
  /// This engine is about to end: the next one may begin.
  void Leave();

 private:
  explicit LongLinkUse(std::weak_ptr<WQXEngineImpl> owner) : owner_(std::move(owner)) {}

  const std::weak_ptr<WQXEngineImpl> owner_;
};

/// From any thread. Outcomes come on the business thread. Lives in a shared pointer, and is ended before that
/// is dropped.
class WQXEngineImpl final : public Backend, public std::enable_shared_from_this<WQXEngineImpl> {
 public:
  using UserPtr = std::shared_ptr<WQXManagerImpl>;
  using Made = UserTable<WQXManagerImpl>::Made;

  /// What an engine that has modules adds to the making of a user. Any may be missing.
  struct Steps {
    std::function<void()> before;               // only when the user is new
    WQXManagerImpl::InitModules init_modules;   // between his services and their start
    std::function<void(const WQXError&)> then;  // behind the outcome, if he was new
    std::function<void()> release;              // before his services go
    bool only_need_rpc = false;                 // without usage tracking, pushed data and modules
  };

  void Use(const Settings& settings) override;
  void Start(Done done) override;
  void MakeUser(const WQXUserId& id, std::shared_ptr<UserSide> side,
                nolm::base::Outcome<WQXError, std::shared_ptr<BackendUser>> made) override;
  void SetForeground(bool foreground) override;
  std::int64_t GetServerTimeClock() override;
  void End(Done done) override;

  void MakeUser(const WQXUserId& id, std::shared_ptr<UserSide> side, Steps steps, const Made& made);
  /// Takes the user out, whom the caller then ends. `done` fails when there is none.
  UserPtr TakeUser(const WQXUserId& id, const Done& done) { return users_.Release(id, done); }
  /// The start, on the caller's thread. Code 0 also when the engine has started before.
  WQXError StartNow();
  UserPtr FindUser(const WQXUserId& id) const { return users_.Find(id); }
  std::vector<std::pair<WQXUserId, UserPtr>> GetUsers() const { return users_.Ready(); }
  bool IsStarted() const { return started_; }
  const std::shared_ptr<WQXThreadService>& threads() const { return threads_; }

 private:
  Settings settings() const;

  const std::shared_ptr<WQXThreadService> threads_ = std::make_shared<WQXThreadService>();
  const SyncThreads sync_threads_;
  UserTable<WQXManagerImpl> users_{"[wqx]"};
  std::atomic<bool> started_ = false;
  mutable std::mutex mutex_;  // guards the rest
  Settings settings_;
  std::unique_ptr<LongLinkUse> long_link_;
  bool ended_ = false;
};

}  // namespace tessmar::wqx
