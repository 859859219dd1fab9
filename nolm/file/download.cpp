/*
 * Fetches a file in parts, into memory or into target_, and checks its size before calling it
 * done. Process sends the request and OnAnswer takes the parts: each is written, counted in
 * download_length_ and reported as progress. The part whose code is 200 or more is the last; then
 * the sizes have to agree, a file takes its place and the state moves to COMPLETE. Complete hands
 * over the result, and OnFinished drops target_.
 */
#include "nolm/file/download.h"

#include <cerrno>
#include <chrono>

#include "nolm/ryx/parser.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

// Process leaves number2, number3 and flag4 as they are here.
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
// Reads errno, so nothing that may change it should come between the failed write and this.
base::ErrorResult WriteError(std::int64_t offset) {
  return Failed(base::Concat("write download file failed, offset=", offset, ", errno=", errno));
}
base::ErrorResult SizeError(std::int64_t announced, std::int64_t length) {
  return Failed(base::Concat("download file size not match, download_length=", announced,
                             ", download_length=", length));
}

}  // namespace

/// One part of the file. What follows the length isn't used.
struct DownResponse {
  std::int64_t offset = 0;
  idl::Unused number2 = {};
  std::string partData;
  std::int64_t totalFileLength = 0;
};

// The target is opened first, so a file that can't be opened costs no request.
void Download::Process() {
  if (!in_memory_ && !target_.Open(result_.target_file_))
    return Fail(Error("-1", "open download export file failed"));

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
        Fail(error);
      });
}

void Download::OnAnswer(const DownResponse& answer, const Response& response) {
  const std::int64_t total = answer.totalFileLength;
  logger_.Info("process download response, code=", response.code, ", mid=", response.mid.Dumps(),
               ", part_data_length=", answer.partData.size(), ", expect_total_length=", total);
  // Parts are appended to a file without a look at their offset, so the bytes of the earlier
  // sending have to go first or they would stay in front.
  if (std::exchange(sending_, response.sending) != response.sending) {  // all parts come again
    result_.download_length_ = 0;
    result_.data_.clear();
    if (!in_memory_ && !target_.Empty()) return Fail(WriteError(answer.offset));
  }
  if (!Write(answer.offset, answer.partData)) return Fail(WriteError(answer.offset));
  const std::int64_t length = result_.download_length_;
  const bool last = response.code >= 200;
  // With a total of 100, a length of 120 fails at once. A total of 0 is let pass until the last
  // part, where only an empty file fits it.
  if (length > total && (last || total != 0))  // only the last part has to tell the length
    return Fail(SizeError(total, length));     // it might have no end
  callbacks_.Report({length, total, ""});
  if (!last) return;

  logger_.Info("download got final respoinse, transaction_id", trans_id, ", total_file_length=", total,
               ", target_file=", result_.target_file_);
  // The length only adds up bytes. Four at offset 0 and six at offset 6 make an announced 10, but
  // data_ is then 12 long.
  const bool gaps = in_memory_ && static_cast<std::int64_t>(result_.data_.size()) != total;
  if (length < total || gaps) return Fail(SizeError(total, length));
  if (!in_memory_ && !target_.TakePlace())
    return Fail(Failed(base::Concat("close download file failed, errno=", errno)));
  MoveTo(BaseTransactionStatus::COMPLETE);
}

bool Download::Write(std::int64_t offset, std::string_view bytes) {
  if (!in_memory_) {  // the parts come in their order
    if (!target_.Write(bytes)) return false;
  } else {
    // A part may overtake others, but not by more than a frame holds.
    constexpr std::int64_t kMaxGap = Parser::kMaxBodySize;
    // Without this limit one wrong offset could make data_ grow to almost any size.
    if (offset < 0 || offset > result_.download_length_ + kMaxGap) return false;
    const auto begin = static_cast<std::size_t>(offset);
    // A gap is filled with zero bytes until its part comes.
    if (result_.data_.size() < begin + bytes.size()) result_.data_.resize(begin + bytes.size());
    result_.data_.replace(begin, bytes.size(), bytes);
  }
  result_.download_length_ += static_cast<std::int64_t>(bytes.size());
  return true;
}

// The state is moved to END before the callback gets the result.
void Download::Complete() {
  MoveTo(BaseTransactionStatus::END);
  callbacks_.Succeed(result_);
}

void Download::OnFinished(const base::ErrorResult& error) {
  // Done without a look at the error; for a finished file TakePlace has already run in OnAnswer.
  target_.Drop();
  FileTransactionFor::OnFinished(error);
}

}  // namespace nolm::ryx
