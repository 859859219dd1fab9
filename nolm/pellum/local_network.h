// What the long link knows of the device's network.
#pragma once
#include "nolm/ryx/network_service.h"

namespace nolm::ryx {

class LocalNetworkImplement : public NetworkInterface {
 public:
  bool IsNetworkAvailable() override;
  int net_type() override;
  int LocalIpstack() override;
};

}  // namespace nolm::ryx
