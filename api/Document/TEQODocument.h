// The documents of a room: uploads, downloads and conversions.
//
// The host brings the way to the object storage, as a class that it registers with `platform::RegisterClass`;
// examples/host_engines.h has a small one. TEQODocumentStrovaWrapper answers
//   createStrovaWrapperWithAccessKeyId:accessKeySecret:securityToken:
// with an object for one transfer, which has
//   startUploadingWithFileURL:strovaBucket:strovaObject:onSuccess:onFailure:
//   startDownloadingWithStrovaBucket:strovaObject:onSuccess:onFailure:
// and ends with a call of one of the two functions: the first takes nothing after an upload, and the data
// with a flag of the host's own after a download; the second takes a text. The keys are for this transfer:
// never log them.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/value.h"

enum TEQODocumentFormat : std::int64_t {
  TEQODocumentFormatJPG = 0,
  TEQODocumentFormatPNG = 1,
  TEQODocumentFormatPDF = 2,
};

/// From the room channel. Uploads and downloads go on when the room is left.
class TEQODocumentProtocol {
 public:
  using OnURLs = std::function<void(const std::vector<std::string>& urls)>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQODocumentProtocol() = default;
  virtual void uploadDocument(const std::string& fileURL,
                              std::function<void(const std::string& documentID)> onSuccess,
                              OnFailure onFailure) = 0;
  virtual void downloadDocument(const std::string& documentID,
                                std::function<void(const platform::Bytes& data, bool flag)> onSuccess,
                                OnFailure onFailure) = 0;
  /// Makes another document. While one is made, the next call is refused; the one after that is carried out
  /// all the same.
  virtual void convertDocumentFormat(
      const std::string& documentID, std::int64_t toType,
      std::function<void(const std::string& targetID, const std::vector<std::string>& urls)> onSuccess,
      OnFailure onFailure) = 0;
  virtual void getDocumentURLs(const std::string& documentID, OnURLs onSuccess, OnFailure onFailure) = 0;
};
