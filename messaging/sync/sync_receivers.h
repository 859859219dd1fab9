// What a user's modules have registered for pushes. It is the sync service that they get, on every backend.
#pragma once
#include <algorithm>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "messaging/sync/wqx_sync_service.h"

namespace tessmar::wqx {

/// From any thread. Backends ask it for every push, so a change of backend hands nothing over.
class SyncReceivers final : public WQXSyncService {
 public:
  using TopicListener = std::shared_ptr<WQXSyncPlusTopicEventListener>;
  using BizListener = std::shared_ptr<WQXSyncPlusBizEventListener>;
  using DataHandler = std::shared_ptr<WQXSyncPlusPackageDataHandler>;

  bool AddSyncTopicEventListener(const std::string& topic, const TopicListener& listener) override {
    return Add(topics_, topic, listener);
  }
  bool RemoveSyncTopicEventListener(const std::string& topic, const TopicListener& listener) override {
    return Remove(topics_, topic, listener);
  }
  bool AddSyncBizEventListener(std::int32_t type, const BizListener& listener) override {
    return Add(bizs_, type, listener);
  }
  bool RemoveSyncBizEventListener(std::int32_t type, const BizListener& listener) override {
    return Remove(bizs_, type, listener);
  }
  /// Whoever registers again gets his object types back from those who came later.
  bool AddSyncDataHandler(std::int32_t type, const DataHandler& handler) override {
    return Add(handlers_, type, handler, true);
  }
  bool RemoveSyncDataHandler(std::int32_t type, const DataHandler& handler) override {
    return Remove(handlers_, type, handler);
  }

  /// In the order of registration.
  std::vector<TopicListener> TopicListeners(const std::string& topic) const {
    return Find(topics_, [&topic](const std::string& at) { return at == topic; });
  }
  std::vector<BizListener> BizListeners(std::int32_t type) const {
    return Find(bizs_, [type](std::int32_t at) { return at == type; });
  }
  /// Who is registered for several types comes once for each.
  std::vector<DataHandler> DataHandlers(const std::set<std::int32_t>& types) const {
    return Find(handlers_, [&types](std::int32_t at) { return types.contains(at); });
  }
  std::vector<DataHandler> DataHandlers() const {
    return Find(handlers_, [](std::int32_t) { return true; });
  }

  /// Lets go of everybody.
  void Clear() {
    std::unique_lock lock(mutex_);
    const auto gone = std::tuple(std::move(topics_), std::move(bizs_), std::move(handlers_));
    topics_.clear(), bizs_.clear(), handlers_.clear();
    lock.unlock();  // they die after it
  }

 private:
  template <class Key, class Listener>
  using List = std::vector<std::pair<Key, std::shared_ptr<Listener>>>;

  template <class L, class Key, class Listener>
  bool Add(L& list, const Key& key, const Listener& listener, bool goes_last = false) {
    if (!listener) return false;
    std::lock_guard lock(mutex_);
    const std::pair entry(key, listener);
    const auto known = std::find(list.begin(), list.end(), entry);
    if (known == list.end())
      list.push_back(entry);
    else if (goes_last)
      std::rotate(known, known + 1, list.end());
    return true;
  }
  template <class L, class Key, class Listener>
  bool Remove(L& list, const Key& key, const Listener& listener) {
    std::lock_guard lock(mutex_);  // the caller holds the listener, so none dies here
    return std::erase(list, std::pair(key, listener)) > 0;
  }
  template <class Key, class Listener, class Matches>
  std::vector<std::shared_ptr<Listener>> Find(const List<Key, Listener>& list, Matches matches) const {
    std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<Listener>> found;
    for (const auto& [at, listener] : list)
      if (matches(at)) found.push_back(listener);
    return found;
  }

  mutable std::mutex mutex_;
  List<std::string, WQXSyncPlusTopicEventListener> topics_;
  List<std::int32_t, WQXSyncPlusBizEventListener> bizs_;
  List<std::int32_t, WQXSyncPlusPackageDataHandler> handlers_;
};

}  // namespace tessmar::wqx
