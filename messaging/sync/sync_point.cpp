#include "messaging/sync/sync_point.h"

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {

using nolmidl::SyncInfoModel;
using nolmidl::SyncPushPackageModel;

namespace {
constexpr char kFirstTag[] = "center,1";  // until the service names another
}

Verdict Judge(const SyncInfoModel& point, const SyncPushPackageModel& package) {
  const auto seq = point.seq.value, start = package.startSeq.value, end = package.endSeq.value;
  const auto pts = package.pts.value, high_pts = package.highPts.value;
  if (start == 0 && end == 0 && pts == 0 && high_pts == 0) return Verdict::kDeliver;
  if (start == seq && end == seq && package.pts.has && pts == point.pts.value && package.highPts.has &&
      high_pts == point.highPts.value && package.timestamp.value > point.timestamp.value)
    return Verdict::kTouch;
  if (seq < end) return seq < start && seq < start - 1 ? Verdict::kGap : Verdict::kTake;
  return point.pts.value < pts || point.highPts.value < high_pts ? Verdict::kAhead : Verdict::kOld;
}

bool Continues(const SyncInfoModel& point, const SyncPushPackageModel& page) {
  const auto seq = point.seq.value, start = page.startSeq.value;
  return seq < start && seq == start - 1 && start <= page.endSeq.value;
}

SyncInfoModel After(SyncInfoModel point, const SyncPushPackageModel& package) {
  point.pts = package.pts.value;
  point.seq = package.endSeq.value;
  point.timestamp = package.timestamp.value;
  point.highPts = package.highPts.value;
  if (package.createTime.has) point.createTime = package.createTime;
  return point;
}

SyncInfoModel After(SyncInfoModel point, const SyncInfoModel& state) {
  SyncInfoModel next = state;
  next.topic = point.topic;
  next.tooLong2Tag.MergeFrom(point.tooLong2Tag);
  next.createTime.MergeFrom(point.createTime);
  return next;
}

SyncInfoModel ReadPoint(const std::string& topic, std::string_view bytes) {
  SyncInfoModel point;
  if (bytes.empty() || !nolm::idl::Unpack(bytes, &point)) {
    zunaloop::Log(bytes.empty() ? zunaloop::kInfo : zunaloop::kError,
                  "[sync]loadSyncInfo Unpack failed topic=", topic, ",value_is_empty=", bytes.empty());
    point = {0, 0, 0, 0, {}, {}, 0};
  }
  if (point.tooLong2Tag.value.empty()) point.tooLong2Tag = kFirstTag;
  if (!point.createTime.has) point.createTime = 0;
  point.topic = topic;
  return point;
}

std::string ToText(const SyncInfoModel& point) {
  return nolm::base::Concat(point.pts.value, ',', point.highPts.value, ';', point.seq.value, ';',
                            point.timestamp.value, ';', point.tooLong2Tag.value);
}

nolmidl::SyncTopicModel ToTopicModel(const SyncInfoModel& point) {
  nolmidl::SyncTopicModel topic = {point.pts, point.highPts, point.seq, point.timestamp, point.tooLong2Tag};
  if (topic.tooLong2Tag.value.empty()) topic.tooLong2Tag = kFirstTag;
  return topic;
}

}  // namespace tessmar::wqx
