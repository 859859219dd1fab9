#include "nolm/file/upload.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "nolm/base/text.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/parser.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum BaseTransactionStatus;

constexpr int kMaxResends = 2;  // of one fragment

struct PreRequest {
  std::string text1, text2;
  idl::Unused text3 = {}, number4 = {};
  idl::ModelValue<std::int32_t> number5, number6;
  std::int64_t fileSize = 0;
  idl::Unused flag8 = {};
  idl::ModelValue<std::int32_t> number9, number10, number11;
  idl::Unused flag12 = {};
  std::string bizType;
  idl::StringMap extension;
};

struct FragRequest {
  std::string uploadId, mediaId;
  std::int32_t partNo = 0;
  std::string data;
};
struct FragMetaModel {
  std::int32_t partNo = 0;
};
struct FragResponse {
  std::string uploadId;
  FragMetaModel fragMeta;
};

struct CommitRequest {
  std::string text1, uploadId, mediaId;
  idl::Unused unused4 = {}, number5 = {}, bytes6 = {};
  std::int32_t fragCount = 0;
  idl::Unused text8 = {}, text9 = {}, map10 = {};
  std::string contentMd5;
};
struct CommitResponse {
  std::string checksum, mediaId, authMediaId;
};

idl::ModelValue<std::int32_t> If(bool travels, std::int32_t value) {
  return travels ? idl::ModelValue(value) : idl::ModelValue<std::int32_t>();
}

}  // namespace

struct PreResponse {
  std::string uploadId, mediaId;
  std::int64_t fragLen = 0;
};

// ---- The announcement ----

void Upload::PreProcess() {
  const FileUploadTask& task = *task_;
  task_->start_time = DateTime::Now();
  task_->content_md5.clear();
  if (!OpenSource()) return;
  const PreRequest request{.text1 = task.pre_text1,
                           .text2 = task.pre_text2,
                           .number5 = If(task.pre_number5 > 0, task.pre_number5),
                           .number6 = If(task.pre_number6 > 0, task.pre_number6),
                           .fileSize = task.file_size,
                           .number9 = If(task.pre_number9 != -1, task.pre_number9),
                           .number10 = If(task.pre_number10 != -1, task.pre_number10),
                           .number11 = If(task.pre_number11 > 0, task.pre_number11),
                           .bizType = task.biz_type,
                           .extension = task.extension};
  Ask<PreResponse>(
      PackRequest("/r/FileUpload/pre", request),
      {.timeout = Setting::Get()->times.file_answer, .site = site()},
      [this](const PreResponse& answer, const auto&) { OnPreResponse(answer); },
      [this](const ErrorResult& error, const RequestPtr&) {
        logger_.Error("upload pre failed, trans_id=", trans_id, ", error=", error.ToString());
        Fail(error);
      });
}

/// The content when there is any, else the file. Fails the upload when neither can be had.
bool Upload::OpenSource() {
  task_->file_size = static_cast<std::int64_t>(task_->content.size());
  if (!task_->content.empty()) return true;
  const auto refuse = [this](const char* what) {
    const auto error =
        Error("-1", base::Concat(what, " failed, path=", task_->file_path, ", errno=", errno, ", msg="));
    logger_.Error("fill upload pre-request failed, error=", error.ToString());
    Fail(error);
    return false;
  };
  errno = 0;
  if (task_->file_path.empty()) return refuse("upload empty");
  const int fd = open(task_->file_path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);  // it may be a pipe
  if (fd < 0) return refuse("open upload file");
  file_.reset(fdopen(fd, "rb"));
  std::setvbuf(file_.get(), nullptr, _IONBF, 0);
  struct stat entry;
  if (fstat(fileno(file_.get()), &entry) != 0) return refuse("open upload file");
  errno = S_ISDIR(entry.st_mode) ? EISDIR : S_ISREG(entry.st_mode) ? 0 : EINVAL;
  if (errno != 0) return refuse("open upload file");
  if (entry.st_size == 0) return refuse("upload empty");
  task_->file_size = entry.st_size;
  return true;
}

void Upload::OnPreResponse(const PreResponse& answer) {
  logger_.Info("upload pre success , transactionId=", trans_id, ", mediaId=", answer.mediaId,
               ", uploadId=", answer.uploadId, ", fragLen=", answer.fragLen);
  upload_id_ = answer.uploadId;
  media_id_ = answer.mediaId;
  fragment_length_ = answer.fragLen;
  constexpr std::int64_t kMaxLength = Parser::kMaxBodySize;
  const std::int64_t count = fragment_length_ < 1 || fragment_length_ > kMaxLength
                                 ? INT64_MAX
                                 : (task_->file_size + fragment_length_ - 1) / fragment_length_;
  if (!std::in_range<std::int32_t>(count))
    return Fail(Error("-2", base::Concat("invalid fragment length=", fragment_length_)));
  fragments_ = static_cast<std::int32_t>(count);
  EVP_DigestInit_ex(md5_.get(), EVP_md5(), nullptr);
  MoveTo(PROCESSING);
}

void Upload::OnFinished(const ErrorResult& error) {
  file_ = nullptr;
  FileTransactionFor::OnFinished(error);
}

// ---- The fragments. The queue says when there is room for one. ----

void Upload::Process() {
  if (acknowledged_ == fragments_) MoveTo(COMPLETE);
}

void Upload::SendNextFragment() {
  FragRequest fragment{upload_id_, media_id_, next_, {}};
  if (!ReadFragment(&fragment.data))
    return Fail(Error("system_memory_error",
                      base::Concat("read upload data stream failed, errno=", errno, ", msg=")));
  ++next_;
  SendFragment(PackRequest("/r/FileUpload/frag", fragment), fragment.partNo, 0);
}

bool Upload::ReadFragment(std::string* bytes) {
  const auto size = static_cast<std::size_t>(SizeOf(next_));
  if (file_) {
    bytes->resize(size);
    if (std::fread(bytes->data(), 1, size, file_.get()) != size) return false;
  } else {
    *bytes = task_->content.substr(static_cast<std::size_t>(next_ * fragment_length_), size);
  }
  return EVP_DigestUpdate(md5_.get(), bytes->data(), size) == 1;
}

std::int64_t Upload::SizeOf(std::int32_t number) const {
  return std::min(fragment_length_, task_->file_size - number * fragment_length_);
}

void Upload::SendFragment(const RequestPtr& request, std::int32_t number, int resends) {
  Ask<FragResponse>(
      request,
      {.timeout = Setting::Get()->times.file_part,
       .site = site(),
       .zip_level = 0},  // media don't shrink, and packing them would hold up everybody else's requests
      [this, number](const FragResponse& answer, const auto&) {
        logger_.Info("upload frag success, trans_id=", trans_id, ", upload_id=", answer.uploadId,
                     ", partNo=", answer.fragMeta.partNo);
        ++acknowledged_;
        uploaded_size_ += SizeOf(number);
        callbacks_.Report({uploaded_size_, task_->file_size, ""});
        MoveTo(PROCESSING);
      },
      [this, number, resends](const ErrorResult& error, const RequestPtr& request) {
        OnFragmentFailure(error, request, number, resends);
      });
}

void Upload::OnFragmentFailure(const ErrorResult& error, const RequestPtr& request, std::int32_t number,
                               int resends) {
  logger_.Error("upload frag onFragFailure, trans_id=", trans_id, ", upload_id=", upload_id_,
                ", error=", error.ToString(), ", partNo=", number);
  const bool timeout = error.status == 408 || (error.local && error.code == "-3");
  if (!timeout || resends == kMaxResends) return Fail(error);
  request->mid = {};
  request->GenerateMid();
  request->connection_id = 0;
  SendFragment(request, number, resends + 1);
  logger_.Info("resend one frag, trans_id=", trans_id, ", upload_id=", upload_id_, ", partNo=", number,
               ", retryTimes=", resends + 1);
}

// ---- The commit ----

void Upload::Complete() {
  file_ = nullptr;
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_DigestFinal_ex(md5_.get(), digest, &size);
  task_->content_md5 = base::HexDump({reinterpret_cast<char*>(digest), size});
  const CommitRequest request{.text1 = task_->pre_text1,
                              .uploadId = upload_id_,
                              .mediaId = media_id_,
                              .fragCount = fragments_,
                              .contentMd5 = task_->content_md5};
  Ask<CommitResponse>(
      PackRequest("/r/FileUpload/ci", request),
      {.timeout = Setting::Get()->times.file_answer, .site = site()},
      [this](const CommitResponse& answer, const auto&) {
        logger_.Info("upload ci success, trans_id=", trans_id, ", mediaId=", answer.mediaId,
                     ", auth_media_id=", answer.authMediaId, ", checksum=", answer.checksum);
        MoveTo(END);
        callbacks_.Succeed({answer.mediaId, answer.authMediaId, false, task_->content_md5});
      },
      [this](const ErrorResult& error, const RequestPtr&) {
        logger_.Error("upload ci failed, trans_id=", trans_id, ", error=", error.ToString());
        Fail(error);
      });
}

}  // namespace nolm::ryx
