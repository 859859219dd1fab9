// Services that whoever builds on the long link may plug in, by name.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "nolm/base/registry.h"
#include "nolm/base/singleton.h"

namespace nolm::service {

class BaseInterface {
 public:
  virtual ~BaseInterface() = default;
};

/// One table for the process, from any thread.
class ServiceFactory : public base::Singleton<ServiceFactory> {
 public:
  /// Takes the place of what had the name. Null, and what isn't a `Service`, is as good as none.
  void Register(const std::string& name, std::shared_ptr<BaseInterface> service) {
    services_.Add(name, std::move(service));
  }
  void Remove(const std::string& name) { services_.Remove(name); }

  template <class Service = BaseInterface>
  std::shared_ptr<Service> GetService(const std::string& name) const {
    return std::dynamic_pointer_cast<Service>(services_.Find(name).value_or(nullptr));
  }

 private:
  base::Registry<std::string, std::shared_ptr<BaseInterface>> services_;
};

/// Hands on what a server pushes to the modules that subscribed it. Known as "sync_service_1_0".
class SyncInterface : public BaseInterface {
 public:
  /// Returns whether it has taken the data. May be called on any thread.
  using Handler = std::function<bool(const std::string& data, const std::string& topic, std::int32_t number,
                                     std::int32_t biz_type)>;
  virtual void Subscribe(const std::string& module_name, const std::string& topic, Handler handler) = 0;
};

}  // namespace nolm::service
