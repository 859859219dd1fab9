// Gathers the application's samples until a heartbeat record is due.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace tessmar::monitorhub {

class Heartbeat {
 public:
  using Fields = std::map<std::string, std::string>;

  /// Forgets the samples. `interval`: samples for each record; with a negative one there is none.
  void Restart(std::int32_t interval);
  /// Returns the record when it is due. It has the keys of this last sample: measurements hold the values of
  /// all samples, the rest those of the last one.
  std::optional<Fields> Add(Fields sample, const std::string& biz_type);
  /// What records are filed under. It stays as it is while samples don't say better.
  const std::string& metric() const { return metric_; }

 private:
  std::int32_t interval_ = 5;
  std::int32_t samples_ = 0;
  std::string metric_;
  std::map<std::string, std::vector<std::string>> series_{{"system_cpu", {}},
                                                          {"app_cpu", {}},
                                                          {"app_mem", {}},
                                                          {"remote_video_render_frames", {}},
                                                          {"camera_sent_bitrate", {}},
                                                          {"camera_sent_fps", {}},
                                                          {"camera_encode_fps", {}},
                                                          {"screen_sent_bitrate", {}},
                                                          {"screen_sent_fps", {}},
                                                          {"screen_encode_fps", {}},
                                                          {"audio_volume", {}}};
};

}  // namespace tessmar::monitorhub
