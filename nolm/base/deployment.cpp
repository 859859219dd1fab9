#include "nolm/base/deployment.h"

#include <mutex>
#include <utility>

namespace nolm::base {
namespace {

struct Slot {
  std::mutex mutex;
  Deployment deployment;
};
Slot& TheSlot() {
  static Slot& slot = *new Slot;
  return slot;
}

}  // namespace

void SetDeployment(Deployment deployment) {
  std::lock_guard lock(TheSlot().mutex);
  TheSlot().deployment = std::move(deployment);
}

Deployment GetDeployment() {
  std::lock_guard lock(TheSlot().mutex);
  return TheSlot().deployment;
}

}  // namespace nolm::base
