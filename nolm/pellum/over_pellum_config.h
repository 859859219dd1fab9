// Makes the long link's own transport the one that its settings hand out.
#pragma once
#include "nolm/base/task_loop.h"
#include "nolm/pellum/long_link.h"
#include "nolm/ryx/ryx_manager.h"

namespace nolm::ryx {

/// Register it under its plug type before `NolmConfig::Setup`. Trusts the roots of the deployment, or without
/// any the system's.
class OverPellumConfig : public ConfigBase {
 public:
  OverPellumConfig() { plug_type = ConnectionPlugType::pellum_plugin; }
  void Setup() override;

  pellum::link::LinkOptions options;  // of all links; set it before the setup

 private:
  base::WorkThread closing_{"longlink_close"};  // waits at its end for the links that are still writing
};

}  // namespace nolm::ryx
