#include "messaging/engine/wqx_engine.h"

#include <mutex>

namespace tessmar::wqx {
namespace {

struct Slot {
  std::mutex mutex;
  std::shared_ptr<WQXEngineEx> engine;
};
Slot& TheSlot() {
  static Slot& slot = *new Slot;  // threads may still ask while the process ends
  return slot;
}

}  // namespace

std::shared_ptr<WQXEngineEx> GetWQXEngine() {
  std::lock_guard lock(TheSlot().mutex);
  return TheSlot().engine;
}

void SetWQXEngine(std::shared_ptr<WQXEngineEx> engine) {
  std::lock_guard lock(TheSlot().mutex);
  TheSlot().engine.swap(engine);  // the one before may die after the lock is gone
}

}  // namespace tessmar::wqx
