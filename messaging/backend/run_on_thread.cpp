#include "messaging/backend/run_on_thread.h"

#include <utility>

#include "messaging/backend/wqx_engine_ex.h"
#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

using Task = WQXThreadService::Task;
using Type = WQXThreadService::Type;

namespace {

template <class Owner, class Call>
void WithThreads(std::string_view tag, const std::shared_ptr<Owner>& owner, Call call) {
  if (const auto threads = owner ? owner->GetThreadService() : nullptr)
    call(*threads);
  else
    zunaloop::Log(zunaloop::kInfo, tag, owner ? "thread service is null" : "manager is null");
}

}  // namespace

void WQXRunOnThread(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager, Task task,
                    Type type) {
  WithThreads(tag, manager, [&](WQXThreadService& threads) { threads.RunTask(type, std::move(task)); });
}

void WQXRunOnThread(std::string_view tag, Task task, Type type) {
  WithThreads(tag, HoldWQXEngine(),
              [&](WQXThreadService& threads) { threads.RunTask(type, std::move(task)); });
}

void WQXRunDelayOnThread(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager, Task task,
                         Type type, std::int64_t milliseconds) {
  WithThreads(tag, manager,
              [&](WQXThreadService& threads) { threads.RunDelayTask(type, std::move(task), milliseconds); });
}

void WQXRunOnThreadWithCB(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager, Task task,
                          Type type, Task callback, Type callback_type) {
  WithThreads(tag, manager, [&](WQXThreadService& threads) {
    threads.RunTaskAndCallback(type, std::move(task), callback_type, std::move(callback));
  });
}

void WQXRunDelayOnThreadWithCB(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager, Task task,
                               Type type, Task callback, Type callback_type, std::int64_t milliseconds) {
  WithThreads(tag, manager, [&](WQXThreadService& threads) {
    threads.RunDelayTaskAndCallback(type, std::move(task), callback_type, std::move(callback), milliseconds);
  });
}

}  // namespace tessmar::wqx
