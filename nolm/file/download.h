// A file that comes down: one request, whose answers bring the parts.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "nolm/file/file_transaction.h"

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

 private:
  void OnAnswer(const DownResponse& answer, const Response& response);
  void End(std::int64_t total);

  // The target: a file, or the task's memory when no file is named.
  bool OpenTarget();
  bool EmptyTarget();
  bool Write(std::int64_t offset, std::string_view bytes);
  bool CloseTarget();
  void RemoveTarget();
  bool IsTargetOurs() const;

  FileDownloadResult& result_ = task_->result;
  std::int64_t sending_ = 0;              // when the request went out that the target's content answers
  std::uint64_t device_ = 0, inode_ = 0;  // of the target, when it is a regular file
};

}  // namespace nolm::ryx
