/*
 * Keeps one set of settings for the whole process behind a mutex. Setting replaces it whole;
 * getting hands out a copy, in which the pre-release names may stand in for the others.
 */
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
  // Not deleted, so that it outlives whatever runs at exit.
  static Slot& slot = *new Slot;
  return slot;
}

}  // namespace

void SetDeployment(Deployment deployment) {
  std::lock_guard lock(TheSlot().mutex);
  TheSlot().deployment = std::move(deployment);
}

Deployment GetDeployment(bool online) {
  std::unique_lock lock(TheSlot().mutex);
  Deployment deployment = TheSlot().deployment;
  lock.unlock();
  if (!online) {
    deployment.discovery_host = deployment.prerelease_discovery_host;
    deployment.link_host = deployment.prerelease_link_host;
    deployment.longlink_address = deployment.prerelease_longlink_address;
  }
  return deployment;
}

}  // namespace nolm::base
