// Pushed data on its way to the modules.
#pragma once
#include <memory>
#include <vector>

#include "messaging/engine/wqx_types.h"

namespace tessmar::wqx {

/// One pushed item.
struct WQXSyncData {
  std::int32_t objectType = 0;
  std::string data, binaryData;
  std::int32_t bizType = 0;
  std::string serveId;
  bool isOffline = false;
};
struct WQXSyncDataExtend {
  std::int64_t minCreateTime = 0;
  bool isFailover = false;
};

/// The receiver of a delivery calls one of these once, on any thread.
class WQXSyncPlusAck {
 public:
  virtual ~WQXSyncPlusAck() = default;
  virtual void OnSuccess() = 0;
  virtual void OnFailed(const std::string& reason) = 0;
};

class WQXSyncPlusTopicEventListener {
 public:
  virtual ~WQXSyncPlusTopicEventListener() = default;
  virtual void OnStartSyncServer() = 0;
  virtual void OnEndSyncServer(bool is_too_long2) = 0;
};

class WQXSyncPlusBizEventListener {
 public:
  virtual ~WQXSyncPlusBizEventListener() = default;
  virtual void OnTooLong2(const WQXSyncDataExtend& extend, const std::shared_ptr<WQXSyncPlusAck>& ack) = 0;
  virtual std::string OnGetTag() = 0;
  virtual bool OnDispatchRetryFailed(const std::vector<WQXSyncData>& items) = 0;
};

class WQXSyncPlusPackageDataHandler {
 public:
  virtual ~WQXSyncPlusPackageDataHandler() = default;
  virtual std::vector<std::int32_t> OnSupportTypes() = 0;
  virtual std::string OnGetTag() = 0;
  virtual void OnReceived(const std::vector<WQXSyncData>& items, const WQXSyncDataExtend& extend,
                          const std::shared_ptr<WQXSyncPlusAck>& ack) = 0;
};

/// Additions answer true also for who is registered already, and he stays so once; false means that neither a
/// module nor the settings name this topic or type. Removals answer whether he was registered.
///
/// Register before the user signs in: data that nobody handles is dropped.
class WQXSyncService {
 public:
  virtual ~WQXSyncService() = default;
  virtual bool AddSyncTopicEventListener(const std::string& topic,
                                         const std::shared_ptr<WQXSyncPlusTopicEventListener>& listener) = 0;
  virtual bool RemoveSyncTopicEventListener(
      const std::string& topic, const std::shared_ptr<WQXSyncPlusTopicEventListener>& listener) = 0;
  virtual bool AddSyncBizEventListener(std::int32_t biz_type,
                                       const std::shared_ptr<WQXSyncPlusBizEventListener>& listener) = 0;
  virtual bool RemoveSyncBizEventListener(std::int32_t biz_type,
                                          const std::shared_ptr<WQXSyncPlusBizEventListener>& listener) = 0;
  virtual bool AddSyncDataHandler(std::int32_t biz_type,
                                  const std::shared_ptr<WQXSyncPlusPackageDataHandler>& handler) = 0;
  virtual bool RemoveSyncDataHandler(std::int32_t biz_type,
                                     const std::shared_ptr<WQXSyncPlusPackageDataHandler>& handler) = 0;
};

}  // namespace tessmar::wqx
