// What a link knows of each request when it waits for the answers itself, and how long it waits.
#pragma once
#include <cstdint>
#include <string>

#include "nolm/pellum/profile.h"

namespace pellum::link {

/// One request. Numbers below 0 aren't set.
struct Task {
  static std::uint32_t NextId();  // from any thread; 0 is no task's

  std::uint32_t taskid = NextId();
  std::uint32_t cmdid = 0;
  std::string cmd_name{}, traceid{};
  std::int32_t channel_select = 0;
  bool send_only = false;  // there will be no answer
  std::int32_t priority = 3;
  std::int32_t retry_count = -1;
  std::int32_t server_process_cost = -1, total_timeout = -1;  // milliseconds
};

/// One name look-up.
struct DnsProfile {
  DnsProfile();
  void OnFailed();

  std::int64_t start_time, end_time = 0;
  std::string host;
  ErrCmdType error_type = kEctNone;
  std::int32_t error_code = 0;
};

/// One attempt to carry a request.
struct TransferProfile {
  ConnectProfile connect_profile;
  ErrCmdType error_type = kEctNone;
  std::int32_t error_code = 0;
};

struct TaskProfile {
  TaskProfile(Task task, std::int32_t link_type);
  void SetLastFailedStatus();  // before another try, if there is one left

  Task task;
  std::int32_t link_type;
  TransferProfile transfer_profile;
  std::uint64_t task_timeout;  // for all its tries
  std::int64_t start_time;
  std::int32_t remain_retry_count;
  std::int32_t last_failed_status = 0, current_status = 0;
};
bool CompareTask(const TaskProfile& a, const TaskProfile& b);  // the order in which they go out

/// Milliseconds until the first bytes of the answer must be there. `init` is what the server is known to
/// take, or 0. With a `dynamic_status` of 2 the network has proven to be good.
std::uint64_t FirstPkgTimeout(std::int64_t init, std::int64_t send_length, std::int64_t send_count,
                              std::int64_t dynamic_status, std::int32_t extra);
/// The same until all of it must be there.
std::uint64_t ReadWriteTimeout(std::int64_t first_pkg_timeout);

/// How a request went through the channels, as one text: "ms_a_b_c_e_d_flag_f-" for each step.
class TrackSequence {
 public:
  TrackSequence();
  std::string MergeChannel(std::int32_t a, std::int32_t b, std::int32_t c, bool flag, std::int32_t d,
                           std::int32_t e, std::int32_t f);

 private:
  const std::int64_t start_time_;
  std::string text_;
};

}  // namespace pellum::link
