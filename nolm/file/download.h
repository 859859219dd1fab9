// A file that comes down: one request, whose answers bring the parts.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "nolm/file/file_transaction.h"
#include "nolm/file/target_file.h"

namespace nolm::ryx {

struct DownResponse;

class Download final : public FileTransactionFor<FileDownloadTask, FileDownloadResult> {
 public:
  using FileTransactionFor::FileTransactionFor;
  static constexpr char kKind[] = "download";

  std::string GetTransTypeDescript() const override { return kKind; }
  service::TraceInterface::Dimensions StatDimensions() const override { return {{"has_md5", "0"}}; }

  void PreProcess() override { MoveTo(BaseTransactionStatus::PROCESSING); }  // there is nothing to prepare
  void Process() override;
  void Complete() override;
  void OnFinished(const base::ErrorResult& error) override;

 private:
  void OnAnswer(const DownResponse& answer, const Response& response);
  bool Write(std::int64_t offset, std::string_view bytes);

  FileDownloadResult& result_ = task_->result;
  const bool in_memory_ = result_.target_file_.empty();
  TargetFile target_;
  std::int64_t sending_ = 0;  // of the request whose parts we have
};

}  // namespace nolm::ryx
