/*
 * Collects samples into one series per measurement and, once enough have come, turns the last
 * sample into a record whose measurements list their whole series. The status of a sample decides
 * which series it extends and, with the biz_type, which metric applies. `Add` begins the next
 * round itself through `Restart`, which leaves the metric alone. Nothing here locks, so calls must
 * not overlap.
 */
#include "roomsdk/monitorhub/heartbeat.h"

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"
#include "roomsdk/monitorhub/variable.h"

namespace tessmar::monitorhub {
namespace {

constexpr const char* kFrames = "remote_video_render_frames";

constexpr const char* kAlways[] = {"system_cpu", "app_cpu", "app_mem"};
constexpr const char* kPlaying[] = {kFrames};
constexpr const char* kStreaming[] = {"camera_sent_bitrate", "camera_sent_fps", "camera_encode_fps",
                                      "screen_sent_bitrate", "screen_sent_fps", "screen_encode_fps",
                                      "audio_volume"};

}  // namespace

void Heartbeat::Restart(std::int32_t interval) {
  interval_ = interval;
  samples_ = 0;
  for (auto& [key, entries] : series_) entries.clear();
}

std::optional<Heartbeat::Fields> Heartbeat::Add(Fields sample, const std::string& biz_type) {
  if (interval_ < 0) return std::nullopt;
  ++samples_;
  const auto gather = [&](const auto& keys) {
    for (const char* key : keys) {
      const auto found = sample.find(key);
      // A measurement that the sample lacks counts as "0". `at` throws for an unknown key, so the
      // key lists above must all stand in `series_`.
      series_.at(key).push_back(found == sample.end() ? "0" : found->second);
    }
  };
  gather(kAlways);
  const auto status = sample.find("status");
  if (status == sample.end()) {
    zunaloop::Log(zunaloop::kInfo, "OnHeartbeatProcess return because status not fond");
    return std::nullopt;
  }

  const bool sends = status->second == "rtc_host" || status->second == "live_push";
  const bool watches = status->second == "rtc_participant" || status->second == "live_play";
  if (biz_type == "basic_sdk") {
    metric_ = "basic.sdk.heart";
  } else if (sends || watches) {
    if (biz_type == "standard_class") metric_ = sends ? "class.teacher.heart" : "class.student.heart";
    if (biz_type == "standard_live") metric_ = sends ? "live.anchor.heart" : "live.audience.heart";
  }
  if (status->second == "live_play")
    gather(kPlaying);
  else if (sends || watches)
    gather(kStreaming);
  if (samples_ < interval_) return std::nullopt;

  Fields record = sample;
  for (const auto& [key, entries] : series_) {
    if (!sample.contains(key)) continue;
    record[key] = "[" + ::monitorhub::utils::Container2String(entries) + "]";
    if (key != kFrames) continue;
    std::int64_t sum = 0;
    for (const std::string& entry : entries) sum += nolm::base::ToInt(entry);
    const auto count = static_cast<std::int64_t>(entries.size());
    // Whole-number division: 24, 25 and 25 give 74 / 3 = "24". The series is empty if no sample of
    // the round was "live_play", hence the check before dividing.
    record["remote_video_render_frames_avg"] = count == 0 ? "" : std::to_string(sum / count);
  }
  // A duration in the sample itself wins. Otherwise an interval of 5 gives "5000"; the product is
  // made in 64 bits so that a large interval can't overflow.
  record.try_emplace("duration", std::to_string(std::int64_t{interval_} * 1000));
  Restart(interval_);
  return record;
}

}  // namespace tessmar::monitorhub
