// A file that goes up: it is announced, sent in fragments, and committed.
#pragma once
#include <openssl/evp.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

#include "nolm/base/free.h"
#include "nolm/file/file_transaction.h"

namespace nolm::ryx {

struct PreResponse;

class Upload final : public FileTransactionFor<FileUploadTask, FileUploadResult> {
 public:
  using FileTransactionFor::FileTransactionFor;
  static constexpr char kKind[] = "upload";

  std::string GetTransTypeDescript() const override { return kKind; }
  service::TraceInterface::Dimensions StatDimensions() const override {
    return {{"has_md5", task_->content_md5.empty() ? "0" : "1"}};
  }

  void PreProcess() override;
  void Process() override;
  void Complete() override;
  void OnFinished(const base::ErrorResult& error) override;

  SiteType site() const { return site_; }
  std::int64_t fragment_length() const { return fragment_length_; }
  std::int64_t under_way() const { return next_ - acknowledged_; }  // fragments
  bool HasFragment() const { return status() == BaseTransactionStatus::PROCESSING && next_ < fragments_; }
  void SendNextFragment();

 private:
  using RequestPtr = std::shared_ptr<Request>;

  bool OpenSource();
  void OnPreResponse(const PreResponse& answer);
  bool ReadFragment(std::string* bytes);
  void SendFragment(const RequestPtr& request, std::int32_t number, int resends);
  void OnFragmentFailure(const base::ErrorResult& error, const RequestPtr& request, std::int32_t number,
                         int resends);
  std::int64_t SizeOf(std::int32_t number) const;

  const SiteType site_ = task_->huge_upload ? SiteType::HugeUploadSite : SiteType::UploadSite;
  std::unique_ptr<std::FILE, base::Free<std::fclose>> file_;
  std::string upload_id_, media_id_;
  std::int64_t fragment_length_ = 0;
  std::int32_t fragments_ = 0, next_ = 0, acknowledged_ = 0;
  std::int64_t uploaded_size_ = 0;
  const std::unique_ptr<EVP_MD_CTX, base::Free<EVP_MD_CTX_free>> md5_{EVP_MD_CTX_new()};  // of what was read
};

}  // namespace nolm::ryx
