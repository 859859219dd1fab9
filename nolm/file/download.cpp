#include "nolm/file/download.h"

#include <sys/stat.h>
#include <unistd.h>

#include <chrono>

#include "nolm/ryx/parser.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

struct FilePathRequest {
  std::string path;
  std::int64_t number2 = 0;
  idl::Unused number3 = {};
  bool flag4 = true;
  idl::StringMap map5;
  std::string bizType;
  idl::StringMap map7;
};

base::ErrorResult Failed(std::string develop_message) {
  return ErrorResultHelper::BuildLocalError("download_failed_error", "", std::move(develop_message));
}

}  // namespace

/// One part of the file. What follows the length isn't used.
struct DownResponse {
  std::int64_t offset = 0;
  idl::Unused number2 = {};
  std::string partData;
  std::int64_t totalFileLength = 0;
};

void Download::Process() {
  if (!OpenTarget()) return Fail(Error("-1", "open download export file failed"));

  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const FilePathRequest request{.path = task_->media_id.empty() ? task_->download_url : task_->media_id,
                                .map5 = task_->get_map5,
                                .bizType = task_->biz_type,
                                .map7 = task_->get_map7};
  Ask<DownResponse>(
      PackRequest("/r/FileDown/get", request),
      {.timeout = Setting::Get()->times.file_part,
       .site = SiteType::DownloadSite,
       .headers = {{"stream", "new"},
                   {"stream-id",
                    std::to_string(std::chrono::duration_cast<std::chrono::microseconds>(now).count())}},
       .takes_parts = true},
      [this](const DownResponse& answer, const auto& response) { OnAnswer(answer, *response); },
      [this](const base::ErrorResult& error, const auto& request) {
        logger_.Error("download task failed, mid=", request->mid.Dumps(), ", trans_id=", trans_id,
                      ", error_msg=", error.ToString());
        RemoveTarget();
        Fail(error);
      });
}

void Download::OnAnswer(const DownResponse& answer, const Response& response) {
  logger_.Info("process download response, code=", response.code, ", mid=", response.mid.Dumps(),
               ", part_data_length=", answer.partData.size(),
               ", expect_total_length=", answer.totalFileLength);
  // After a broken connection the request goes out once more, and all parts come again.
  const bool again = std::exchange(sending_, response.sending) != response.sending;
  if ((again && !EmptyTarget()) || !Write(answer.offset, answer.partData)) {
    const auto error =
        Failed(base::Concat("write download file failed, offset=", answer.offset, ", errno=", errno));
    RemoveTarget();
    return Fail(error);
  }
  callbacks_.Report({result_.download_length_, answer.totalFileLength, ""});
  if (response.code >= 200) End(answer.totalFileLength);
}

void Download::End(std::int64_t total) {
  logger_.Info("download got final respoinse, transaction_id", trans_id, ", total_file_length=", total,
               ", target_file=", result_.target_file_);
  if (!CloseTarget()) return Fail(Failed(base::Concat("close download file failed, errno=", errno)));
  const bool no_gaps =
      !result_.target_file_.empty() || static_cast<std::int64_t>(result_.data_.size()) == total;
  if (total == result_.download_length_ && no_gaps) return MoveTo(BaseTransactionStatus::COMPLETE);
  Fail(Failed(base::Concat("download file size not match, download_length=", total,
                           ", download_length=", result_.download_length_)));
}

void Download::Complete() {
  MoveTo(BaseTransactionStatus::END);
  callbacks_.Succeed(result_);
}

// ---- The target ----

bool Download::OpenTarget() {
  if (result_.target_file_.empty()) return true;
  // Whatever else has the name, such as a folder, isn't ours to remove.
  const char* const path = result_.target_file_.c_str();
  struct stat entry;
  const bool there = lstat(path, &entry) == 0;
  if (there && (S_ISREG(entry.st_mode) || S_ISLNK(entry.st_mode)) && unlink(path) != 0) return false;
  if (!Open(result_.target_file_, O_WRONLY | O_CREAT | O_APPEND)) return false;
  if (fstat(fileno(file_.get()), &entry) == 0 && S_ISREG(entry.st_mode)) {
    device_ = entry.st_dev;
    inode_ = entry.st_ino;
  }
  return true;
}

bool Download::EmptyTarget() {
  result_.download_length_ = 0;
  result_.data_.clear();
  return inode_ == 0 || ftruncate(fileno(file_.get()), 0) == 0;
}

bool Download::Write(std::int64_t offset, std::string_view bytes) {
  if (file_) {  // the parts come in their order
    if (std::fwrite(bytes.data(), 1, bytes.size(), file_.get()) != bytes.size()) return false;
  } else {
    // A part may overtake others, but not by more than a frame holds.
    constexpr std::int64_t kMaxGap = Parser::kMaxBodySize;
    if (offset < 0 || offset > result_.download_length_ + kMaxGap) return false;
    const auto begin = static_cast<std::size_t>(offset);
    if (result_.data_.size() < begin + bytes.size()) result_.data_.resize(begin + bytes.size());
    result_.data_.replace(begin, bytes.size(), bytes);
  }
  result_.download_length_ += static_cast<std::int64_t>(bytes.size());
  return true;
}

/// False when not all of it is on the disk, or somebody else's file has its name by now.
bool Download::CloseTarget() {
  if (!file_) return true;
  const bool ours = inode_ == 0 || IsTargetOurs();
  return std::fclose(file_.release()) == 0 && ours;
}

void Download::RemoveTarget() {
  if (file_ && IsTargetOurs()) unlink(result_.target_file_.c_str());
  file_ = nullptr;
}

bool Download::IsTargetOurs() const {
  struct stat entry;
  return inode_ != 0 && lstat(result_.target_file_.c_str(), &entry) == 0 && entry.st_dev == device_ &&
         entry.st_ino == inode_;
}

}  // namespace nolm::ryx
