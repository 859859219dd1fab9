// What is pushed to a user of the messaging engine: which topics there are, and when they take something.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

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
  /// SQLite's result code and why; then it may be tried again, in another folder.
  int Open(const std::string& folder, const std::string& key, SyncPlusDatabaseImpl::ErrorListener on_db_error,
           std::string* reason = nullptr);
  /// The user is signed in: what waits in the store is delivered.
  void Run();
  /// `closed` follows when all files are. What a handler has taken by then won't come again.
  void Close(const nolm::base::Outcome<WQXError>& closed);

  /// How far the user has got, for the registration: as text, and of all topics that are kept.
  std::string GetSyncPoint(const std::string& topic) const;
  nolmidl::SyncContextModel GetSupportSyncContext() const;

  bool ServesTopic(const std::string& topic) const { return topics_.contains(topic); }
  bool ServesBizType(std::int32_t biz_type) const;

 private:
  struct Topic {
    bool reliable = false;
    std::vector<std::int32_t> biz_types;
  };

  const std::shared_ptr<const SyncUser> user_;
  std::map<std::string, Topic> topics_;
  const std::shared_ptr<SyncPoints> points_ = std::make_shared<SyncPoints>();
  std::vector<std::shared_ptr<SyncPlusTopicChannel>> channels_;
  std::vector<std::shared_ptr<SyncPlusUnreliableTopicChannel>> unreliable_channels_;
};

}  // namespace tessmar::wqx
