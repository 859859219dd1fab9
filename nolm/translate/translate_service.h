// Speech that becomes text while it is spoken, over the long link.
#pragma once
#include <memory>

#include "nolm/ryx/agent_service.h"

namespace nolm::ryx {

class UserContext;

/// The maker that the settings take:
///   setting.speech_service_factory = MakeTranslateService;
std::shared_ptr<SpeechServiceInterface> MakeTranslateService(const std::shared_ptr<UserContext>& context);

}  // namespace nolm::ryx
