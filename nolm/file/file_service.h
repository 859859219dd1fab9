// Files that go up and come down over the long link, beside everything else that it carries.
#pragma once
#include <memory>

#include "nolm/ryx/agent_service.h"

namespace nolm::ryx {

class UserContext;

/// The maker that the settings take:
///   setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = MakeFileService;
std::shared_ptr<FileServiceInterface> MakeFileService(const std::shared_ptr<UserContext>& context);

}  // namespace nolm::ryx
