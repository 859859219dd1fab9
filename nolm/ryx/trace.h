// Statistics and remote settings that an owner of the long link may supply.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace nolm::service {

/// Takes statistics; does nothing unless an owner derives from it.
class TraceInterface {
 public:
  using Dimensions = std::map<std::string, std::string>;
  virtual ~TraceInterface() = default;
  /// Whether a statistic of this point would go anywhere. Whoever has one for every request asks first.
  virtual bool Wants(std::string_view /*point*/) { return true; }
  virtual void Register(const std::string& /*module*/, const std::string& /*point*/,
                        const std::vector<std::string>& /*dimensions*/,
                        const std::vector<std::string>& /*measures*/) {}
  virtual void CommitSuccess(const std::string& /*module*/, const std::string& /*point*/, const Dimensions&) {
  }
  virtual void CommitFail(const std::string& /*module*/, const std::string& /*point*/, std::int32_t /*code*/,
                          const std::string& /*message*/, const Dimensions&) {}
  virtual void CommitCount(const std::string& /*module*/, const std::string& /*point*/, double /*value*/,
                           const Dimensions&) {}
  virtual void CommitStat(const std::string& /*module*/, const std::string& /*point*/, const Dimensions&,
                          const std::map<std::string, double>& /*measures*/) {}
};

/// Remote settings; returns the defaults unless an owner derives from it.
class SettingInterface {
 public:
  virtual ~SettingInterface() = default;
  virtual std::string GetString(const std::string& /*module*/, const std::string& /*key*/,
                                const std::string& fallback) {
    return fallback;
  }
  virtual bool GetBool(const std::string& /*module*/, const std::string& /*key*/, bool fallback) {
    return fallback;
  }
};

}  // namespace nolm::service
