// What is pushed to a user of the messaging engine: which topics there are, and when they take something.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/facade.h"
#include "messaging/engine/wqx_types.h"
#include "messaging/sync/topic.h"
#include "messaging/sync/unreliable_topic.h"

namespace tessmar::wqx {

/// The two threads on which the sync of all users runs. Users are closed before they end.
struct SyncThreads {
  nolm::base::WorkThread sync{"xoj.sync"};                   // points, stores and timers
  nolm::base::WorkThread calls{"xoj.sync.dispatch.worker"};  // handlers and listeners
};

/// Opened, run and closed by its owner, one after the other; the rest from any thread.
class WQXSyncServiceImpl : public std::enable_shared_from_this<WQXSyncServiceImpl> {
 public:
  /// `protocols` are those of the modules.
  WQXSyncServiceImpl(std::shared_ptr<const SyncUser> user, const std::vector<WQXSyncProtocolInfo>& protocols);

  /// Opens the store and reads the points in the user's folder, and subscribes to the topics. Answers 0, or
  /// SQLite's result code and why; then nothing is open or subscribed, and it may be tried again, in another
  /// folder.
  int Open(const std::string& folder, const std::string& key, SyncPlusDatabaseImpl::ErrorListener on_db_error,
           std::string* reason = nullptr);
  /// The user is signed in: what waits in the store is delivered.
  void Run();
  /// Waits a while for handlers that still have to answer, and until all files are closed. What they have
  /// taken by then won't come again, and nobody is called any more. Not on its threads.
  void Close();

  /// How far the user has got, for the registration: as text, and of all topics that are kept.
  std::string GetSyncPoint(const std::string& topic) const;
  nolmidl::SyncContextModel GetSupportSyncContext() const;

  bool Serves(const std::string& topic) const { return topics_.contains(topic); }
  bool Serves(std::int32_t biz_type) const;

 private:
  struct Topic {
    bool reliable = false;
    BizTypes biz_types;
  };

  const std::shared_ptr<const SyncUser> user_;
  std::map<std::string, Topic> topics_;
  const std::shared_ptr<SyncPoints> points_ = std::make_shared<SyncPoints>();
  std::vector<std::shared_ptr<SyncPlusTopicChannel>> channels_;
  std::vector<std::shared_ptr<SyncPlusUnreliableTopicChannel>> unreliable_channels_;
};

/// The same as a host and its modules hold it. Who has registered is known to `receivers`, which the user's
/// side gives to every push; what nobody serves is refused.
class WQXSyncServiceEx final : public WQXSyncService, private Facade<WQXSyncServiceImpl> {
 public:
  WQXSyncServiceEx(const std::shared_ptr<WQXSyncServiceImpl>& impl, std::shared_ptr<WQXThreadService> threads,
                   std::shared_ptr<SyncReceivers> receivers)
      : Facade(impl, std::move(threads), {0, 3, "WQXSyncServiceImpl is null"}),
        receivers_(std::move(receivers)) {}

  bool AddSyncTopicEventListener(const std::string& topic,
                                 const SyncReceivers::TopicListener& listener) override {
    return Serves(topic) && receivers_->AddSyncTopicEventListener(topic, listener);
  }
  bool RemoveSyncTopicEventListener(const std::string& topic,
                                    const SyncReceivers::TopicListener& listener) override {
    return Serves(topic) && receivers_->RemoveSyncTopicEventListener(topic, listener);
  }
  bool AddSyncBizEventListener(std::int32_t biz_type, const SyncReceivers::BizListener& listener) override {
    return Serves(biz_type) && receivers_->AddSyncBizEventListener(biz_type, listener);
  }
  bool RemoveSyncBizEventListener(std::int32_t biz_type,
                                  const SyncReceivers::BizListener& listener) override {
    return Serves(biz_type) && receivers_->RemoveSyncBizEventListener(biz_type, listener);
  }
  bool AddSyncDataHandler(std::int32_t biz_type, const SyncReceivers::DataHandler& handler) override {
    return Serves(biz_type) && receivers_->AddSyncDataHandler(biz_type, handler);
  }
  bool RemoveSyncDataHandler(std::int32_t biz_type, const SyncReceivers::DataHandler& handler) override {
    return Serves(biz_type) && receivers_->RemoveSyncDataHandler(biz_type, handler);
  }

  std::string GetSyncPoint(const std::string& topic) const {
    return Ask(std::string(), &WQXSyncServiceImpl::GetSyncPoint, topic);
  }
  nolmidl::SyncContextModel GetSupportSyncContext() const {
    return Ask(nolmidl::SyncContextModel(), &WQXSyncServiceImpl::GetSupportSyncContext);
  }

 private:
  template <class Key>
  bool Serves(const Key& key) const {
    return Ask(false, [&key](WQXSyncServiceImpl& impl) { return impl.Serves(key); });
  }

  const std::shared_ptr<SyncReceivers> receivers_;
};

}  // namespace tessmar::wqx
