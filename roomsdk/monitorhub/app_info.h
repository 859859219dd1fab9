// Whom and what telemetry speaks of.
#pragma once
#include <map>
#include <mutex>
#include <string>

#include "roomsdk/monitorhub/variable.h"

namespace tessmar::monitorhub {

/// The fields that stand in every record. From any thread.
class MonitorhubAppInfo {
 public:
  // Each setter replaces one field under the lock, so two calls in a row are two separate steps: a
  // record made between `SetRoomId` and `SetBizId` carries the new room_id with the old biz_id.
  // The key has to be spelled as in the initializer of `fields_`, or the value lands in a field
  // that no getter reads.
  void SetAppName(const std::string& text) { Set("app_name", text); }
  void SetAppVersion(const std::string& text) { Set("app_ver", text); }
  void SetOsName(const std::string& text) { Set("os_name", text); }
  void SetOsVersion(const std::string& text) { Set("os_ver", text); }
  void SetDeviceName(const std::string& text) { Set("device_name", text); }
  void SetDeviceType(const std::string& text) { Set("device_type", text); }
  void SetDeviceId(const std::string& text) { Set("device_id", text); }
  void SetAppId(const std::string& text) { Set("appid", text); }
  void SetUid(const std::string& text) { Set("uid", text); }
  void SetPaasSdkVersion(const std::string& text) { Set("paassdk_ver", text); }
  void SetRoomId(const std::string& text) { Set("room_id", text); }
  void SetBizId(const std::string& text) { Set("biz_id", text); }
  void SetBizType(const std::string& text) { Set("biz_type", text); }
  void SetNetType(const std::string& text) { Set("net_type", text); }

  std::string GetAppName() const { return Get("app_name"); }
  std::string GetAppVersion() const { return Get("app_ver"); }
  std::string GetOsName() const { return Get("os_name"); }
  std::string GetOsVersion() const { return Get("os_ver"); }
  std::string GetDeviceName() const { return Get("device_name"); }
  std::string GetDeviceType() const { return Get("device_type"); }
  std::string GetDeviceId() const { return Get("device_id"); }
  std::string GetAppId() const { return Get("appid"); }
  std::string GetUid() const { return Get("uid"); }
  std::string GetPaasSdkVersion() const { return Get("paassdk_ver"); }
  std::string GetRoomId() const { return Get("room_id"); }
  std::string GetBizType() const { return Get("biz_type"); }
  std::string GetBizId() const { return Get("biz_id"); }
  std::string GetNetType() const { return Get("net_type"); }

  /// Puts all of them into a record; what was never set is empty.
  void AddTo(std::map<std::string, std::string>* record) const {
    // One lock for the whole loop, so that a record shows the fields as they stood at one moment.
    // A key that the record already has is overwritten: with "uid" in both, the value from here
    // wins, even an empty one.
    const std::lock_guard lock(mutex_);
    for (const auto& [key, value] : fields_) (*record)[key] = value.ToString();
  }

 private:
  void Set(const std::string& key, const std::string& text) {
    const std::lock_guard lock(mutex_);
    fields_[key] = text;
  }
  std::string Get(const std::string& key) const {
    const std::lock_guard lock(mutex_);
    // `at` throws std::out_of_range for a key that isn't in the map. The getters rely on the
    // initializer below for theirs.
    return fields_.at(key).ToString();
  }

  mutable std::mutex mutex_;
  // The keys stand here from the start, so that getters work before any setter has run. A new
  // field needs its entry here as well as its setter and getter.
  std::map<std::string, ::monitorhub::Variable> fields_{
      {"appid", {}},       {"app_name", {}},    {"app_ver", {}},  {"uid", {}},     {"device_id", {}},
      {"device_type", {}}, {"device_name", {}}, {"os_name", {}},  {"os_ver", {}},  {"paassdk_ver", {}},
      {"room_id", {}},     {"biz_id", {}},      {"biz_type", {}}, {"net_type", {}}};
};

/// Texts of the application's own, kept from one start or stop of telemetry to the next. They stand in no
/// record.
class MonitorhubExtInfo {
 public:
  void SetKey(const std::string& key, std::string value) {
    const std::lock_guard lock(mutex_);
    texts_[key] = std::move(value);
  }
  std::string GetKey(const std::string& key) const {
    const std::lock_guard lock(mutex_);
    const auto found = texts_.find(key);
    // The copy is made while the lock is held, so a later `SetKey` or `Clear` can't touch it. A
    // missing key and an empty text look the same to the caller.
    return found == texts_.end() ? std::string() : found->second;
  }
  void RemoveKey(const std::string& key) {
    const std::lock_guard lock(mutex_);
    texts_.erase(key);
  }
  void Clear() {
    const std::lock_guard lock(mutex_);
    texts_.clear();
  }

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::string> texts_;
};

}  // namespace tessmar::monitorhub
