// What works for a user agent beside its session: file transfer and speech translation. Each is a library of
// its own, whose maker stands in the settings.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "nolm/base/error_result.h"
#include "nolm/ryx/job_callbacks.h"
#include "nolm/ryx/job_records.h"
#include "nolm/ryx/service_factory.h"

namespace nolm::ryx {

class UserAgent;

/// Made while its agent starts, and told of the agent's end before the loops stop. Called on the agent's file
/// service loop, unless it says otherwise.
class AgentService {
 public:
  virtual ~AgentService() = default;

  /// The first call, on the thread that starts the agent: the place to subscribe pushes. The agent owns the
  /// service, which holds it weakly.
  virtual void SetUserAgent(const std::shared_ptr<UserAgent>& agent) = 0;

  /// There may be a token now for the jobs that wait for one. With `ask_again` a new one may be asked for,
  /// also when that was done before.
  virtual void FlushTransaction(bool ask_again) = 0;

  /// Ends all jobs with this error: after a logout, and when the agent goes away.
  virtual void Clean(const base::ErrorResult& error) = 0;
};

// ---- Files ----

using UploadCallbacks = JobCallbacks<FileProgress, FileUploadResult>;
using DownloadCallbacks = JobCallbacks<FileProgress, FileDownloadResult>;

class FileServiceInterface : public AgentService {
 public:
  /// Whether the task can be accepted, else why not. From any thread.
  virtual bool CheckUploadTaskValid(const std::shared_ptr<FileUploadTask>& task,
                                    base::ErrorResult* error) = 0;
  virtual bool CheckDownloadTaskValid(const std::shared_ptr<FileDownloadTask>& task,
                                      base::ErrorResult* error) = 0;

  virtual void Upload(const std::shared_ptr<FileUploadTask>& task, const UploadCallbacks& callbacks) = 0;
  virtual void Download(const std::shared_ptr<FileDownloadTask>& task,
                        const DownloadCallbacks& callbacks) = 0;
  virtual void CancelTask(const std::string& task_id) = 0;
};

}  // namespace nolm::ryx

// ---- Speech ----

namespace nolm::service {

/// Speech that becomes text while it is spoken. From any thread; a task is known by its id.
class AsrInterface : public BaseInterface {
 public:
  virtual void CreateStream(const std::shared_ptr<BaseAsrTask>& task, std::function<void()> on_start,
                            std::function<void(const AsrProgress& progress)> on_progress,
                            std::function<void(const AsrResult& result)> on_success,
                            std::function<void(const base::ErrorResult& error)> on_failure) = 0;
  virtual void CancelStream(const std::string& task_id) = 0;
  /// Copies the audio. `is_end` marks the last piece, which may be empty.
  virtual void SendStreamData(const std::string& task_id, const char* data, std::int64_t size,
                              bool is_end) = 0;
};

}  // namespace nolm::service

namespace nolm::ryx {

class SpeechServiceInterface : public AgentService, public service::AsrInterface {};

}  // namespace nolm::ryx
