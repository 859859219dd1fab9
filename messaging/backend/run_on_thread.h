// Tasks for an engine's threads, from code that has a user and not the threads themselves.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

#include "messaging/backend/wqx_manager_ex.h"
#include "messaging/engine/wqx_thread_service.h"

namespace tessmar::wqx {

// From any thread. Once the user is gone, a line that begins with `tag` says so, and the task dies unrun.

void WQXRunOnThread(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager,
                    WQXThreadService::Task task, WQXThreadService::Type type);
/// On a thread of the process's engine.
void WQXRunOnThread(std::string_view tag, WQXThreadService::Task task, WQXThreadService::Type type);
void WQXRunDelayOnThread(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager,
                         WQXThreadService::Task task, WQXThreadService::Type type, std::int64_t milliseconds);
/// The same two, followed by a callback on another thread.
void WQXRunOnThreadWithCB(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager,
                          WQXThreadService::Task task, WQXThreadService::Type type,
                          WQXThreadService::Task callback, WQXThreadService::Type callback_type);
void WQXRunDelayOnThreadWithCB(std::string_view tag, const std::shared_ptr<WQXManagerEx>& manager,
                               WQXThreadService::Task task, WQXThreadService::Type type,
                               WQXThreadService::Task callback, WQXThreadService::Type callback_type,
                               std::int64_t milliseconds);

}  // namespace tessmar::wqx
