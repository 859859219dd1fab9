#include "roomsdk/kqv/kqv_thread_service.h"

#include <exception>
#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/thread.h"

namespace tessmar::kqv {

WorkThread::WorkThread()
    : thread_([loop = loop_] {
        on_engine_thread = true;
        loop->Run();
      }) {}

void WorkThread::Post(std::function<void()> task) {
  loop_->Post([task = std::move(task)] {
    try {
      task();
    } catch (const std::exception& error) {
      zunaloop::Log(zunaloop::kError, "[kqv]a task threw: ", error.what());
    } catch (...) {
      zunaloop::Log(zunaloop::kError, "[kqv]a task threw");
    }
  });
}

void WorkThread::End() {
  loop_->Quit();
  nolm::base::JoinOrDetach(thread_);
}

KQVThreadService::KQVThreadService() { zunaloop::Log(zunaloop::kInfo, "[kqv]thread service impl created"); }

void KQVThreadService::RunTask(int type, std::function<void()> task) {
  if (!task) return;
  {
    std::lock_guard lock(mutex_);
    const auto found = threads_.find(type);
    if (found != threads_.end()) {
      if (!found->second) found->second = std::make_shared<WorkThread>();
      return found->second->Post(std::move(task));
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
