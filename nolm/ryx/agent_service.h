// What works for a user agent beside its session: file transfer and speech translation. Each is a library of
// its own, whose maker stands in the settings.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "nolm/base/error_result.h"
#include "nolm/ryx/job_callbacks.h"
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

// ---- Files. The records are the caller's; a service writes back what it finds out. ----

struct FileUploadTask {
  std::string file_path;  // empty: `content` is uploaded
  std::string content;
  std::string biz_type;  // required
  std::string task_id;   // made when it is empty
  bool huge_upload = false;
  std::string pre_text1, pre_text2;
  std::int32_t pre_number5 = 0, pre_number6 = 0, pre_number11 = 0;  // sent when they are positive
  std::int32_t pre_number9 = -1, pre_number10 = -1;                 // not sent when they are -1
  std::map<std::string, std::string> extension;

  std::string content_md5;  // 32 lower-case hexadecimal digits
  std::string auth_token;
  std::int64_t start_time = 0;  // steady nanoseconds
  std::int64_t file_size = 0;
};

struct FileUploadResult {
  std::string media_id, auth_media_id;
  bool flag = false;
  std::string content_md5;
};

struct FileDownloadResult {
  std::int64_t download_length_ = 0;
  std::string target_file_;  // where the file goes
  std::string data_;         // the content, when there is no target
};

struct FileDownloadTask {
  std::string media_id;
  std::string download_url;  // when there is no `media_id`
  std::string biz_type;      // required
  std::string task_id;       // made when it is empty
  std::map<std::string, std::string> get_map5, get_map7;
  FileDownloadResult result;

  std::string auth_token;
};

struct FileProgress {
  std::int64_t current_size = 0, total_size = 0;
  std::string extra;
};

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

struct BaseAsrTask {
  virtual ~BaseAsrTask() = default;
  std::int32_t type = 0;
  std::string id;
};

/// Type 3.
struct RealtimeTranslateTask : BaseAsrTask {
  std::int32_t sync_type = 0;
  std::string biz_type, biz_id;
  bool option_flag = false;
  std::string biz_transaction_id;  // may be empty
  std::int32_t sample_rate = 0, input_format = 0;
  std::string option_text;
};

/// One sentence, as far as it is known.
struct AsrProgress {
  std::int32_t index = 0;
  std::string text;
  bool is_end = false;
  std::int64_t extra_1 = 0, extra_2 = 0;
};
struct AsrResult : AsrProgress {};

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
