// What a host asks for when it sends files and speech, and what it is told. The long link's own parts, the
// messaging engine and the host share these records, so this header needs the standard library only.
#pragma once
#include <cstdint>
#include <map>
#include <string>

// ---- Files. The braces let callers leave fields out. ----

namespace nolm::ryx {

struct FileUploadTask {
  std::string file_path{};   // of what is uploaded, unless there is `content`
  std::string content{};     // is uploaded in place of a file
  std::string biz_type{};    // required
  std::string task_id{};     // made when it is empty
  bool huge_upload = false;  // goes to a site for large files
  std::string pre_text1{}, pre_text2{};
  std::int32_t pre_number5 = 0, pre_number6 = 0, pre_number11 = 0;  // sent when they are positive
  std::int32_t pre_number9 = -1, pre_number10 = -1;                 // not sent when they are -1
  std::map<std::string, std::string> extension{};

  // Written while the file goes up
  std::string content_md5{};  // 32 lower-case hexadecimal digits
  std::string auth_token{};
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
  std::string target_file_{};  // where the file goes
  std::string data_{};         // the content, when there is no target
};

struct FileDownloadTask {
  std::string media_id{};
  std::string download_url{};  // when there is no `media_id`
  std::string biz_type{};      // required
  std::string task_id{};       // made when it is empty
  std::map<std::string, std::string> get_map5{}, get_map7{};
  FileDownloadResult result{};  // its `target_file_` is required

  std::string auth_token{};  // written when the download begins
};

struct FileProgress {
  std::int64_t current_size = 0, total_size = 0;
  std::string extra;
};

}  // namespace nolm::ryx

// ---- Speech ----

namespace nolm::service {

struct BaseAsrTask {
  virtual ~BaseAsrTask() = default;
  std::int32_t type = 0;
  std::string id;
};

struct RealtimeTranslateTask : BaseAsrTask {
  RealtimeTranslateTask() { type = 3; }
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

}  // namespace nolm::service
