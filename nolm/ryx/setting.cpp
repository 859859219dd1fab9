#include "nolm/ryx/setting.h"

#include <mutex>
#include <utility>

namespace nolm::ryx {
namespace {

struct Slot {
  std::mutex mutex;
  std::shared_ptr<const Setting> setting = std::make_shared<Setting>();
};
Slot& TheSlot() {
  static Slot& slot = *new Slot;  // loops may still read while the process ends
  return slot;
}

}  // namespace

const char* GetConnPlugDescript(ConnectionPlugType plug) {
  switch (plug) {
    case ConnectionPlugType::undefine_plugin:
      return "undefine_plugin";
    case ConnectionPlugType::obrin_plugin:
      return "obrin_plugin";
    case ConnectionPlugType::pellum_plugin:
      return "pellum_plugin";
    case ConnectionPlugType::fennick_file_plugin:
      return "fennick_file_plugin";
  }
  return "unknown_plugin";
}

std::shared_ptr<const Setting> Setting::Get() {
  std::lock_guard lock(TheSlot().mutex);
  return TheSlot().setting;
}

void Setting::Update(const std::function<void(Setting&)>& change) {
  std::lock_guard lock(TheSlot().mutex);
  auto next = std::make_shared<Setting>(*TheSlot().setting);
  change(*next);
  TheSlot().setting = std::move(next);
}

void Setting::Reset() {
  Update([](Setting& setting) { setting = {}; });
}

}  // namespace nolm::ryx
