// A user's files, and his speech that becomes text while he speaks. `WQXManager` hands out both services.
//
// They may be called from any thread. Each call that begins something returns its id, which is made when the
// task has none, and has exactly one outcome behind the call: `on_success` or `on_failure`. Start, progress
// and outcome are told on the engine's callback thread, in the order in which they happen; any of the
// functions may be empty. What is under way when the user is released fails before the release reports its
// success, and from then on every call fails.
//
// An id that is under way fails the second call with 100002, and the first goes on. An error whose code is a
// name has 100010 as its `code` and the name in `reason`: "file_task_cancel_error" for what was cancelled,
// "user_logout_error" after a sign-out, "system_memory_error" when what is to be sent can't be read or kept,
// "download_failed_error" when a download can't be written or isn't whole.
//
// `biz_type`, `extension` and the attributes that begin with pre_ or get_ are for the host's own service: it
// reads them, and they mean what it says. The long link only carries them.
#pragma once
#include <cstdint>
#include <functional>
#include <string>

#include "messaging/engine/wqx_types.h"
#include "nolm/ryx/job_records.h"

namespace tessmar::wqx {

/// A file starts when the user has a token, and survives broken connections. Three of a user's uploads go up
/// at a time, in the order in which they came; those with `huge_upload` are counted apart. A download takes
/// its target's place when it is whole. A file that doesn't move for four minutes fails, and so does a
/// download that begins anew three times without coming further.
class WQXFileService {
 public:
  using OnProgress = std::function<void(const nolm::ryx::FileProgress& progress)>;
  virtual ~WQXFileService() = default;
  virtual std::string Upload(nolm::ryx::FileUploadTask task, SuccessFunction on_start, OnProgress on_progress,
                             std::function<void(const nolm::ryx::FileUploadResult& result)> on_success,
                             FailureFunction on_failure) = 0;
  virtual std::string Download(nolm::ryx::FileDownloadTask task, SuccessFunction on_start,
                               OnProgress on_progress,
                               std::function<void(const nolm::ryx::FileDownloadResult& result)> on_success,
                               FailureFunction on_failure) = 0;
  virtual void CancelTask(const std::string& task_id) = 0;
};

/// Audio may come as soon as `CreateStream` has returned. It waits on disk while it can't be sent, for four
/// minutes at the most. Progress is a sentence as far as it is known, and success follows the last one.
class WQXSpeechService {
 public:
  virtual ~WQXSpeechService() = default;
  virtual std::string CreateStream(
      nolm::service::RealtimeTranslateTask task, SuccessFunction on_start,
      std::function<void(const nolm::service::AsrProgress& progress)> on_progress, SuccessFunction on_success,
      FailureFunction on_failure) = 0;
  /// Copies the audio. `is_end` marks the last piece, which may be empty.
  virtual void SendStreamData(const std::string& task_id, const char* data, std::int64_t size,
                              bool is_end) = 0;
  virtual void CancelStream(const std::string& task_id) = 0;
};

}  // namespace tessmar::wqx
