#include "platform/object.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>

#include "nolm/base/registry.h"
#include "platform/system.h"

namespace platform {

Object::~Object() = default;

const Operations& Object::operations() const {
  static const auto* const none = new Operations;
  return *none;
}

Value Object::Perform(std::string_view operation, const List& arguments) {
  const auto& table = operations();
  const auto at = table.find(operation);
  return at == table.end() ? Value() : at->second(*this, arguments);
}

namespace {

class FunctionObject : public Object {
 public:
  explicit FunctionObject(std::map<std::string, Function> functions) : functions_(std::move(functions)) {
    for (const auto& entry : functions_) {
      operations_[entry.first] = [&entry](Object&, const List& arguments) { return entry.second(arguments); };
    }
  }

 private:
  const Operations& operations() const override { return operations_; }

  const std::map<std::string, Function> functions_;
  Operations operations_;  // refers to the functions and their names
};

// Made with its first use, since libraries register while the process starts.
auto& Classes() {
  static auto* const classes = new nolm::base::Registry<std::string, std::shared_ptr<Object>>;
  return *classes;
}

// Taken when the library is loaded, as the path may be relative to the working folder of that moment.
[[maybe_unused]] const std::string& taken_at_load = LibraryFolder();

constexpr struct Owner {
  std::string_view type;
  const char* library;
} kOwners[] = {
    {"TEQOWhiteBoardEngineWrapper", "libBrisel.so"}, {"TEQOWhiteBoardEngineConfig", "libBrisel.so"},
    {"TEQOLivePlayerEngineWrapper", "libVantor.so"}, {"TEQOVodPlayerEngineWrapper", "libVantor.so"},
    {"TEQOPlayerControlView", "libVantor.so"},       {"TEQORTCEngineWrapper", "libRennik.so"},
    {"TEQORTCEngineConfig", "libRennik.so"},
};

thread_local bool loads_library = false;

}  // namespace

const std::string& LibraryFolder() {
  static const auto* const folder = new std::string([] {
    Dl_info self{};
    std::error_code failed;
    if (!dladdr(reinterpret_cast<const void*>(&FindClass), &self) || !self.dli_fname) return std::string();
    return std::filesystem::absolute(self.dli_fname, failed).parent_path().string();
  }());
  return *folder;
}

std::shared_ptr<Object> MakeObject(std::map<std::string, Function> operations) {
  return std::make_shared<FunctionObject>(std::move(operations));
}

void RegisterClass(const std::string& name, std::shared_ptr<Object> object) {
  if (loads_library && Classes().Find(name)) return;  // the host has its own
  Classes().Add(name, std::move(object));
}

std::shared_ptr<Object> FindClass(const std::string& name) {
  if (const auto found = Classes().Find(name)) return *found;
  const auto owner = std::ranges::find(kOwners, name, &Owner::type);
  if (owner == std::end(kOwners) || LibraryFolder().empty()) return nullptr;
  // Loading runs the library's initialisers, which register its classes; a library that is loaded already, or
  // being loaded by another thread, is waited for by the loader.
  const std::string path = LibraryFolder() + "/" + owner->library;
  loads_library = true;
  const bool loaded = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  loads_library = false;
  if (!loaded) {
    // An application need not ship every engine.
    if (std::error_code failed; std::filesystem::exists(path, failed)) SystemLog(dlerror());
    return nullptr;
  }
  return Classes().Find(name).value_or(nullptr);
}

}  // namespace platform
