// A topic whose pushes go straight to their handlers: nothing is kept, and nothing comes again.
#pragma once
#include <memory>
#include <string>

#include "messaging/sync/delivery.h"

namespace tessmar::wqx {

/// From any thread. A push is answered as its handlers answer; while they are silent it stays open.
class SyncPlusUnreliableTopicChannel {
 public:
  SyncPlusUnreliableTopicChannel(std::string topic, BizTypes biz_types, std::shared_ptr<const SyncUser> user)
      : topic_(std::move(topic)), biz_types_(std::move(biz_types)), user_(std::move(user)) {}

  void Push(const SyncPush& push) const;

 private:
  const std::string topic_;
  const BizTypes biz_types_;
  const std::shared_ptr<const SyncUser> user_;
};

}  // namespace tessmar::wqx
