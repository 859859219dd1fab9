#include "roomsdk/kqv/kqv_thread_service.h"

#include <utility>

#include "messaging/loop/log_message.h"

namespace tessmar::kqv {

KQVThreadService::KQVThreadService() { zunaloop::Log(zunaloop::kInfo, "[kqv]thread service impl created"); }

void KQVThreadService::RunTask(int type, std::function<void()> task) {
  if (!task) return;
  {
    std::lock_guard lock(mutex_);
    const auto found = threads_.find(type);
    if (found != threads_.end()) {
      if (!found->second)
        found->second = std::make_shared<nolm::base::TaskLoop>("kqv." + std::to_string(type));
      found->second->Post(std::move(task));
      return;
    }
  }
  zunaloop::Log(zunaloop::kError, "[kqv]runner is null");
}

void KQVThreadService::Stop() {
  for (const int type : {kIo, kBusiness, kTimer, kCallback}) {
    std::unique_lock lock(mutex_);
    const auto thread = threads_.extract(type);
    lock.unlock();  // its last tasks may post to the others
    if (thread && thread.mapped()) thread.mapped()->End();
  }
}

}  // namespace tessmar::kqv
