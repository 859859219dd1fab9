// The documents of a room that was entered.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>

#include "api/Document/TEQODocument.h"
#include "api/Utilities/component.h"
#include "nolm/base/outcome.h"

class TEQODocument final : public TEQODocumentProtocol, public std::enable_shared_from_this<TEQODocument> {
 public:
  static constexpr auto kName = "TEQODocument";
  explicit TEQODocument(std::shared_ptr<halvern::Room> room) : room_(std::move(room)) {}
  ~TEQODocument() override { End(); }

  /// The service tells no more of conversions: they fail, until the user returns. The rest goes on.
  void End();
  void Retire() { End(); }
  void Return() {
    const std::lock_guard lock(mutex_);
    hears_ = true;
  }
  /// `notice` is the service's JSON text.
  void notifyCompletionOfDocumentFormatConversion(const std::string& notice);

  void uploadDocument(const std::string& fileURL, std::function<void(const std::string&)> onSuccess,
                      OnFailure onFailure) override;
  void downloadDocument(const std::string& documentID,
                        std::function<void(const platform::Bytes&, bool)> onSuccess,
                        OnFailure onFailure) override;
  void convertDocumentFormat(
      const std::string& documentID, std::int64_t toType,
      std::function<void(const std::string&, const std::vector<std::string>&)> onSuccess,
      OnFailure onFailure) override;
  void getDocumentURLs(const std::string& documentID, OnURLs onSuccess, OnFailure onFailure) override;

 private:
  struct Conversion {
    nolm::base::Outcome<std::string, std::string, std::vector<std::string>> outcome;
    std::string target;                       // the new document, once the service has said which one that is
    std::uint64_t first_notice = UINT64_MAX;  // that may be about it: none until the service is asked for it
  };
  using ConversionPtr = std::shared_ptr<Conversion>;

  /// Takes one from the list: the one that makes this document, else the latest that may do so. Null when
  /// somebody else in the room has it made. `notice` is the number of the one that tells of it.
  ConversionPtr Take(const std::string& target, std::uint64_t notice);
  void Fail(const ConversionPtr& conversion, const std::string& message);

  const std::shared_ptr<halvern::Room> room_;  // the first visit's: a document outlasts it
  std::mutex mutex_;
  std::vector<ConversionPtr> conversions_;
  std::uint64_t notices_ = 0;        // so far
  bool hears_ = true;                // of conversions, as the user is in the room
  bool isConvertingFormat_ = false;  // the next conversion is refused
};
