// The root certificate that the room service's public endpoints chain to.
#pragma once
#include <string>
#include <vector>

namespace ssl_helper {

/// PEM texts: the roots of the `Deployment`, or without any the one public root. That one ends on 2028-01-28.
std::vector<std::string> GetDefaultCAList();

}  // namespace ssl_helper
