// What travels between the service and the topics of a user. A field's place is its number on the wire.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "messaging/engine/wqx_ut_service.h"
#include "nolm/base/error_result.h"
#include "nolm/base/outcome.h"
#include "nolm/idl/model.h"

namespace nolm::ryx {
class UserAgent;
}

namespace nolmidl {

using nolm::idl::ModelValue;

struct SyncDataModel {
  ModelValue<std::int32_t> objectType;
  ModelValue<std::string> data;
  ModelValue<std::int32_t> bizType;
  ModelValue<std::string> serveId;
};

/// A part of a topic, and how far the topic is behind it.
struct SyncPushPackageModel {
  ModelValue<std::int64_t> startSeq, endSeq, timestamp, pts;
  ModelValue<bool> hasMore;  // the service has more behind it
  ModelValue<std::vector<SyncDataModel>> data;
  ModelValue<std::int64_t> highPts, createTime;
  ModelValue<std::string> serveId;
};

struct SyncExtraTypeModel {
  enum Type : std::int32_t {
    TYPE_TOO_LONG = 1,      // the client is to ask for what it misses
    TYPE_TOO_LONG_TWO = 2,  // that is too much: it is to go on from the service's state
  };
  ModelValue<std::int32_t> type;
};

struct SyncExtensionModel {
  ModelValue<std::int32_t> offline;  // 1: from a time when the user wasn't there
  ModelValue<std::int32_t> extValue2, extValue3;
  ModelValue<bool> extFlag4;  // sent by another way than usual
};

/// The body of a push on "/s/" and the topic.
struct SyncPushModel {
  ModelValue<SyncPushPackageModel> package;
  ModelValue<SyncExtraTypeModel> extraType;
  ModelValue<SyncExtensionModel> extension;
};

/// A topic's point: how far a user has got in it.
struct SyncInfoModel {
  ModelValue<std::int64_t> pts, seq, timestamp, highPts;
  ModelValue<std::string> tooLong2Tag, topic;
  ModelValue<std::int64_t> createTime;
};

/// The same, as a registration tells it.
struct SyncTopicModel {
  ModelValue<std::int64_t> pts, highPts, seq, timestamp;
  ModelValue<std::string> tooLong2Tag;
};
struct SyncContextModel {
  ModelValue<std::map<std::string, SyncTopicModel>> topics;
};

}  // namespace nolmidl

namespace tessmar::wqx {

/// A push, and the place for its one answer, which may be given from any thread.
struct SyncPush {
  nolmidl::SyncPushModel model;
  std::function<void(int status)> answer;
  std::shared_ptr<void> credit{};  // of its frame: too many that are held make the service wait
};

/// The road between a user's topics and the service. From any thread; outcomes and pushes come on any.
class SyncPlusRpc {
 public:
  template <class M>
  using Outcome = nolm::base::Outcome<nolm::base::ErrorResult, M>;

  virtual ~SyncPlusRpc() = default;
  /// What comes behind this point, one page of it.
  virtual void GetDiff(const nolmidl::SyncInfoModel& point,
                       const Outcome<nolmidl::SyncPushPackageModel>& page) = 0;
  virtual void GetState(const nolmidl::SyncInfoModel& point,
                        const Outcome<nolmidl::SyncInfoModel>& state) = 0;
  /// The user has everything up to this point.
  virtual void AckDiff(const nolmidl::SyncInfoModel& point) = 0;
  virtual void Subscribe(const std::string& topic, std::function<void(SyncPush push)> on_push) = 0;
};

/// The one over a user's long link, which the user holds. A push that doesn't read is answered 400.
std::shared_ptr<SyncPlusRpc> MakeSyncPlusRpc(std::weak_ptr<nolm::ryx::UserAgent> agent,
                                             std::shared_ptr<WQXUtService> usage);

enum class SyncError {
  kNotStored = 4,
  kNotRemoved = 5,
  kSilentListener = 7,
  kSilentHandler = 8,
  kUnreadable = 9
};
/// Logs and counts it. The text shows nothing of what was pushed. Usage tracking may be missing.
void ReportSyncError(const std::shared_ptr<WQXUtService>& usage, SyncError error, const std::string& text);

}  // namespace tessmar::wqx
