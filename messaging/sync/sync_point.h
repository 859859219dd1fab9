// What a package means for a topic that has come so far. Values in, values out.
#pragma once
#include <string>
#include <string_view>

#include "messaging/sync/sync_models.h"

namespace tessmar::wqx {

enum class Verdict {
  kDeliver,  // it belongs to no point
  kTouch,    // only the time is newer
  kTake,     // what comes next, perhaps with some of what is here
  kGap,      // something before it is missing
  kAhead,    // nothing new, and yet the service is further
  kOld,
};
Verdict Judge(const nolmidl::SyncInfoModel& point, const nolmidl::SyncPushPackageModel& package);

/// Whether the package is the answer to the question for what comes behind the point.
bool Continues(const nolmidl::SyncInfoModel& point, const nolmidl::SyncPushPackageModel& page);

/// The point behind a package, or behind what the service says of itself. What these don't tell stays.
nolmidl::SyncInfoModel After(nolmidl::SyncInfoModel point, const nolmidl::SyncPushPackageModel& package);
nolmidl::SyncInfoModel After(nolmidl::SyncInfoModel point, const nolmidl::SyncInfoModel& state);

/// The point that a file holds. Without one, or when it doesn't read, the topic is at its beginning.
nolmidl::SyncInfoModel ReadPoint(const std::string& topic, std::string_view bytes);

/// "pts,highPts;seq;timestamp;tag"
std::string ToText(const nolmidl::SyncInfoModel& point);
nolmidl::SyncTopicModel ToTopicModel(const nolmidl::SyncInfoModel& point);

}  // namespace tessmar::wqx
