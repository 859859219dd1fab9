// What belongs to whoever runs the service: host names, ports and trusted roots.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace nolm::base {

/// A host application sets it before the room engine starts, and before it creates a messaging engine. The
/// defaults are reserved names that reach nobody: a road to the service with no other server gets no turn.
struct Deployment {
  std::string discovery_host = "discovery.halvern.invalid";
  std::uint16_t discovery_port = 443;
  std::string link_host = "link.halvern.invalid";  // the room link, while discovery knows of no other
  std::uint16_t link_port = 443;
  std::string longlink_address = "tls://longlink.halvern.invalid:443";
  std::string prerelease_longlink_address = "tls://longlink-pre.halvern.invalid:443";
  std::string file_upload_address = "tls://upload.halvern.invalid:443";
  std::string media_address = "https://media.halvern.invalid";
  std::string whiteboard_address = "https://whiteboard.halvern.invalid";  // has the page of the whiteboard
  /// With which the long link's requests are signed in each environment: daily, pre-release, online. Without
  /// one they bear no signature.
  std::array<std::string, 3> signing_secrets = {};
  std::vector<std::string> roots;  // PEM texts; without any, each transport trusts its own default
  /// The name, or "*.domain", that long-link servers prove to be when they are listed by address. Without it
  /// their certificates must hold the address.
  std::string tls_verify_host{};
  /// The room engine takes these and `prerelease_longlink_address` for every environment but "online", in
  /// place of `discovery_host`, `link_host` and `longlink_address`. The ports are the same.
  std::string prerelease_discovery_host = "discovery-pre.halvern.invalid";
  std::string prerelease_link_host = "link-pre.halvern.invalid";
};

/// From any thread; what runs already keeps what it has taken.
[[gnu::visibility("default")]] void SetDeployment(Deployment deployment);
/// As an environment sees it: for any but "online", the pre-release servers are where the others have been.
[[gnu::visibility("default")]] Deployment GetDeployment(bool online = true);

}  // namespace nolm::base
