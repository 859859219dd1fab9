// Finds the servers of the long link through a discovery server.
#pragma once
#include <memory>

#include "nolm/ryx/moravel_service.h"

namespace nolm::ryx {

/// The maker for the settings.
std::shared_ptr<MoravelService> MakeMoravelService();

}  // namespace nolm::ryx
