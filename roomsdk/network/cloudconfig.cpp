// Fetches the log service's destination and credentials, again and again while the user is signed in.
#include "roomsdk/network/cloudconfig.h"

#include <algorithm>

#include "nolm/base/clock.h"
#include "platform/queue.h"
#include "roomsdk/kqv/kqv_engine.h"

namespace tessmar::cloudconfig {

using nolm::base::ElapsedClock;

class CredentialRefresh final : public wqx::WQXAuthListener,
                                public std::enable_shared_from_this<CredentialRefresh> {
 public:
  CredentialRefresh(const WQXUserId& user, CloudconfigExtInterface::Times times)
      : uid_(user.uid), times_(times), rpc_(std::make_shared<CloudconfigRpcInterface>(user)) {}

  void SetCallback(std::shared_ptr<CloudconfigNotifyCb> callback) {
    const std::lock_guard lock(mutex_);
    callback_.swap(callback);  // the one before dies after the lock is gone
    notified_ = 0;
    complete_ = false;
    if (answered_ != 0) Post(&CredentialRefresh::Deliver);
  }

  void Open() {
    {
      const std::lock_guard lock(mutex_);
      open_ = true;
    }
    if (const auto auth = FindAuthService()) auth->AddListener(shared_from_this());
  }

  void Close() {
    if (const auto auth = FindAuthService()) auth->RemoveListener(shared_from_this());
    Stop();
  }

  /// For good
  void Stop() {
    std::shared_ptr<CloudconfigNotifyCb> callback;
    const std::lock_guard lock(mutex_);
    open_ = false;
    ++requested_;  // an answer that is still to come is for nobody
    callback_.swap(callback);
  }

  void OnConnectionStatusChanged(wqx::WQXConnectionStatus status) override {
    if (status != wqx::WQXConnectionStatus::CsAuthed) return;
    const std::lock_guard lock(mutex_);
    if (open_) FetchInTime();
  }
  void OnGetAuthCodeFailed(std::int32_t, const std::string&) override {}
  void OnLocalLogin() override {}
  void OnKickout(const std::string&) override {}
  void OnDeviceStatus(std::int32_t, std::int32_t, std::int32_t, std::int64_t) override {}
  void OnMainServerCookieRefresh(const std::string&) override {}

 private:
  // On the main queue: nothing here takes long, and a thread of its own would be one for each user.
  std::uint64_t Post(void (CredentialRefresh::*task)(), std::chrono::milliseconds delay = {}) {
    const auto run = [weak = weak_from_this(), task] {
      if (const auto self = weak.lock()) (self.get()->*task)();
    };
    return platform::MainQueue().Post(run, delay);
  }

  /// Inside the lock. There is one next request, whoever was the last to set its time.
  void FetchIn(std::chrono::milliseconds delay) {
    platform::MainQueue().Cancel(next_fetch_);
    next_fetch_ = Post(&CredentialRefresh::Fetch, delay);
  }

  /// The same at the time for it, which a timer of before the device slept would miss.
  void FetchInTime() {
    const auto wait = std::chrono::duration_cast<std::chrono::milliseconds>(renew_at_ - ElapsedClock::now());
    FetchIn(std::max(wait, times_.first));
  }

  void Fetch() {
    std::int64_t id;
    {
      const std::lock_guard lock(mutex_);
      if (!open_) return;
      id = ++requested_;
      renew_at_ = ElapsedClock::now() + times_.unanswered;
      FetchIn(times_.interval);
    }
    rpc_->GetQloxConfig(
        {},
        [weak = weak_from_this(), id](const GetQloxConfigRsp& config) {
          if (const auto self = weak.lock()) self->TakeAnswer(id, config);
        },
        nullptr);
  }

  void TakeAnswer(std::int64_t id, const GetQloxConfigRsp& config) {
    const std::lock_guard lock(mutex_);
    if (id != requested_) return;  // a newer request is on its way
    answered_ = id;
    latest_ = config;
    // It is as old as the question: the device may have slept before it could read the answer.
    renew_at_ += times_.interval - times_.unanswered;
    FetchInTime();
    Post(&CredentialRefresh::Deliver);
  }

  void Deliver() {
    std::unique_lock lock(mutex_);
    if (!callback_ || answered_ != requested_ || notified_ == answered_) return;
    const auto callback = callback_;
    const GetQloxConfigRsp config = latest_;
    notified_ = answered_;
    const bool whole = !complete_;
    const QloxConfig& to = config.qloxConfig;
    complete_ |= !to.endpoint.empty() && !to.project.empty() && !to.logStore.empty();
    lock.unlock();
    if (whole) callback->OnGetQloxConfig(config);
    callback->OnUpdateQloxStsToken(config.stsToken);
  }

  std::shared_ptr<wqx::WQXAuthService> FindAuthService() const {
    const auto engine = kqv::KQVEngine::GetKQVEngine();
    const auto manager = engine ? engine->GetKQVManager(uid_) : nullptr;
    return manager ? manager->GetAuthService() : nullptr;
  }

  const std::string uid_;
  const CloudconfigExtInterface::Times times_;
  const std::shared_ptr<CloudconfigRpcInterface> rpc_;

  std::mutex mutex_;
  bool open_ = false;
  std::uint64_t next_fetch_ = 0;       // the timer's id
  ElapsedClock::time_point renew_at_;  // before that an authentication is no reason to ask
  std::shared_ptr<CloudconfigNotifyCb> callback_;
  bool complete_ = false;  // the callback knows where the log service is
  // Requests are counted from 1: the one whose answer counts, the last one answered, and the one whose answer
  // the callback has.
  std::int64_t requested_ = 0, answered_ = 0, notified_ = 0;
  GetQloxConfigRsp latest_;
};

CloudconfigExtInterface::CloudconfigExtInterface(const WQXUserId& user, Times times)
    : refresh_(std::make_shared<CredentialRefresh>(user, times)) {}
CloudconfigExtInterface::~CloudconfigExtInterface() { refresh_->Stop(); }

void CloudconfigExtInterface::SetCloudconfigNotifyCb(std::shared_ptr<CloudconfigNotifyCb> callback) {
  refresh_->SetCallback(std::move(callback));
}
void CloudconfigExtInterface::Initialize() { refresh_->Open(); }
void CloudconfigExtInterface::Uninitialize() { refresh_->Close(); }

}  // namespace tessmar::cloudconfig
