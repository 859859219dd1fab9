// What a host holds of a user's files and speech.
#pragma once
#include <memory>

#include "messaging/auth/ryx_service.h"
#include "messaging/engine/wqx_file_service.h"
#include "messaging/engine/wqx_thread_service.h"

namespace tessmar::wqx {

// Neither keeps the user's link.
std::shared_ptr<WQXFileService> MakeFileService(const std::shared_ptr<XOJRYXServiceImpl>& link,
                                                std::shared_ptr<WQXThreadService> threads);
std::shared_ptr<WQXSpeechService> MakeSpeechService(const std::shared_ptr<XOJRYXServiceImpl>& link,
                                                    std::shared_ptr<WQXThreadService> threads);

}  // namespace tessmar::wqx
