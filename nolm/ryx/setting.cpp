#include "nolm/ryx/setting.h"

#include <functional>
#include <mutex>
#include <utility>

namespace nolm::ryx {
namespace {

struct Slot {
  std::mutex mutex;
  std::shared_ptr<const Setting> setting = std::make_shared<Setting>();
};
Slot& TheSlot() {
  static Slot& slot = *new Slot;
  return slot;
}

void LogChanges(const Setting& last, const Setting& next) {
  const auto log = base::LoggerFactory::GetLogger("nolm.ryx");
  const auto changed = [&](auto Setting::*field, const char* line, const auto& text) {
    if (last.*field != next.*field) log.Info(line, text(next.*field));
  };
  const auto added = [&](auto Setting::*makers, const char* line) {
    for (const auto& [plug, maker] : next.*makers)
      if (!(last.*makers).contains(plug)) log.Info(line, GetConnPlugDescript(plug));
  };
  if (last.longlink_server != next.longlink_server)
    for (const auto& server : next.longlink_server) log.Info("set longlink service=", server);
  changed(&Setting::file_server, "set file service=", std::identity());
  added(&Setting::conn_factories, "register connection factory plug=");
  added(&Setting::file_service_factories, "register file service plug-in=");
  changed(&Setting::master_connection_type, "set master connection factory plug=", GetConnPlugDescript);
  changed(&Setting::file_connection_type, "set file service factory plug=", GetConnPlugDescript);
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
  std::unique_lock lock(TheSlot().mutex);
  const auto next = std::make_shared<Setting>(*TheSlot().setting);
  change(*next);
  const auto last = std::exchange(TheSlot().setting, next);
  lock.unlock();
  LogChanges(*last, *next);
}

void Setting::Reset() {
  Update([](Setting& setting) { setting = {}; });
}

}  // namespace nolm::ryx
