#include "api/Document/document.h"

#include "platform/json.h"
#include "roomsdk/network/doc.h"

using namespace tessmar::doc;
using halvern::CallModule;
using halvern::Later;
using nolm::base::Outcome;
using platform::Function, platform::List, platform::Value;

namespace {

constexpr const char* kNoStorage = "Failed to load TEQODocumentStrovaWrapper class.";
constexpr const char* kNoResult = "The transfer ended without a result.";
constexpr const char* kLeft = "The room was left, or has another document component by now.";

std::string FormatText(std::int64_t format) {
  constexpr const char* texts[] = {"jpg", "png", "pdf"};
  return format >= 0 && format < std::ssize(texts) ? texts[format] : "";
}

std::shared_ptr<platform::Object> MakeTransfer(const Credentials& credentials) {
  return halvern::Create("TEQODocumentStrovaWrapper",
                         "createStrovaWrapperWithAccessKeyId:accessKeySecret:securityToken:",
                         credentials.accessKeyId, credentials.accessKeySecret, credentials.securityToken);
}

/// For a transfer that fails.
auto FailsWith(const auto& outcome) {
  return Function([outcome](const List& arguments) {
    outcome.Fail(arguments.empty() ? kNoResult : arguments[0].ToText());
    return Value();
  });
}

auto FailureOf(const auto& outcome) {
  return [outcome](const std::string& message) { outcome.Fail(message); };
}

}  // namespace

// ---- Transfers ----

void TEQODocument::uploadDocument(const std::string& fileURL,
                                  std::function<void(const std::string&)> onSuccess, OnFailure onFailure) {
  if (fileURL.empty()) return Later(std::move(onFailure), std::string("Invalid docNamae or type"));
  const Outcome<std::string, std::string> outcome(std::move(onSuccess), std::move(onFailure), kNoResult);
  CallModule<DocModule>(
      room_->user, &DocRpcInterface::CreateDoc, {fileURL, "", room_->id, "private"},
      [outcome, fileURL](const CreateDocRsp& created) {
        const auto transfer = MakeTransfer(created.credentials);
        if (!transfer) return void(outcome.Fail(kNoStorage));
        const auto succeed = [outcome, id = created.docId](const List&) {
          outcome.Succeed(id);
          return Value();
        };
        transfer->Call("startUploadingWithFileURL:strovaBucket:strovaObject:onSuccess:onFailure:", fileURL,
                       created.strovaBucket, created.strovaObject, Function(succeed), FailsWith(outcome));
      },
      FailureOf(outcome));
}

void TEQODocument::downloadDocument(const std::string& documentID,
                                    std::function<void(const platform::Bytes&, bool)> onSuccess,
                                    OnFailure onFailure) {
  const Outcome<std::string, platform::Bytes, bool> outcome(std::move(onSuccess), std::move(onFailure),
                                                            kNoResult);
  CallModule<DocModule>(
      room_->user, &DocRpcInterface::DownloadDoc, {documentID, room_->id},
      [outcome](const DownloadDocRsp& document) {
        const auto transfer = MakeTransfer(document.credentials);
        if (!transfer) return void(outcome.Fail(kNoStorage));
        const auto succeed = [outcome](const List& arguments) {
          const auto argument = [&](std::size_t i) { return i < arguments.size() ? arguments[i] : Value(); };
          outcome.Succeed(argument(0).ToBytes(), argument(1).ToBool());
          return Value();
        };
        transfer->Call("startDownloadingWithStrovaBucket:strovaObject:onSuccess:onFailure:",
                       document.strovaBucket, document.strovaObject, Function(succeed), FailsWith(outcome));
      },
      FailureOf(outcome));
}

void TEQODocument::getDocumentURLs(const std::string& documentID, OnURLs onSuccess, OnFailure onFailure) {
  CallModule<DocModule>(
      room_->user, &DocRpcInterface::GetDoc, {documentID, room_->id},
      [onSuccess = std::move(onSuccess)](const GetDocRsp& document) {
        halvern::Run(onSuccess, document.urlList);
      },
      std::move(onFailure));
}

// ---- Conversions: the service takes them on, and tells the room when one has ended ----

void TEQODocument::convertDocumentFormat(
    const std::string& documentID, std::int64_t toType,
    std::function<void(const std::string&, const std::vector<std::string>&)> onSuccess, OnFailure onFailure) {
  std::unique_lock lock(mutex_);
  if (!hears_) return Later(std::move(onFailure), std::string(kLeft));
  if (std::exchange(isConvertingFormat_, false))
    return Later(std::move(onFailure), std::string("pleas wait for current converting finished."));
  isConvertingFormat_ = true;
  const auto conversion = std::make_shared<Conversion>(
      Conversion{{std::move(onSuccess), std::move(onFailure), "The conversion ended without a result."}, {}});
  conversions_.push_back(conversion);
  lock.unlock();

  const auto self = shared_from_this();
  const auto fail = [self, conversion](const std::string& message) { self->Fail(conversion, message); };
  CallModule<DocModule>(
      room_->user, &DocRpcInterface::GetDoc, {documentID, room_->id},
      [self, conversion, fail, documentID, type = FormatText(toType)](const GetDocRsp& document) {
        if (document.docType == type) return fail("source document type equal to targe type.");
        std::unique_lock lock(self->mutex_);
        conversion->first_notice = self->notices_;
        lock.unlock();
        CallModule<DocModule>(
            self->room_->user, &DocRpcInterface::CreateDocConversionTask,
            {documentID, type, document.docName, self->room_->id},
            [self, conversion](const CreateDocConversionTaskRsp& task) {
              TEQOLogDebug("TEQODocument::createDocConversionTaskWithBlock success.");
              const std::lock_guard lock(self->mutex_);
              conversion->target = task.targetDocId;
            },
            fail);
      },
      fail);
}

// The host may begin the next conversion inside a callback, so this one is forgotten before.
void TEQODocument::Fail(const ConversionPtr& conversion, const std::string& message) {
  {
    const std::lock_guard lock(mutex_);
    if (std::erase(conversions_, conversion)) isConvertingFormat_ = false;
  }
  conversion->outcome.Fail(message);
}

TEQODocument::ConversionPtr TEQODocument::Take(const std::string& target, std::uint64_t notice) {
  const std::lock_guard lock(mutex_);
  ConversionPtr conversion;
  for (const auto& each : conversions_) {
    if (notice < each->first_notice) continue;
    const bool named = !target.empty() && each->target == target;
    if (named || target.empty() || each->target.empty()) conversion = each;
    if (named) break;
  }
  if (std::erase(conversions_, conversion)) isConvertingFormat_ = false;
  return conversion;
}

void TEQODocument::notifyCompletionOfDocumentFormatConversion(const std::string& notice) {
  std::unique_lock lock(mutex_);
  const std::uint64_t number = notices_++;
  if (conversions_.empty()) return;  // somebody else's: the whole room is told
  lock.unlock();
  const Value parsed = platform::ParseJson(notice).value_or(Value());
  const std::string target = parsed.ToDict()["targetDocId"].ToText();
  if (parsed.ToDict()["status"].ToText() != "CONVERSION_TASK_STATUS_SUCCESS") {
    if (const auto conversion = Take(target, number))
      conversion->outcome.Fail("CONVERSION_TASK_STATUS_FAILED");
    return;
  }
  // The notice may overtake the answer that names the document. This answer comes after both.
  CallModule<DocModule>(
      room_->user, &DocRpcInterface::GetDoc, {target, room_->id},
      [self = shared_from_this(), target, number](const GetDocRsp& document) {
        if (const auto conversion = self->Take(target, number))
          conversion->outcome.Succeed(target, document.urlList);
      },
      [self = shared_from_this(), target, number](const std::string& message) {
        if (const auto conversion = self->Take(target, number)) conversion->outcome.Fail(message);
      });
}

void TEQODocument::End() {
  std::unique_lock lock(mutex_);
  hears_ = isConvertingFormat_ = false;
  auto ended = std::exchange(conversions_, {});
  lock.unlock();
  if (ended.empty()) return;
  platform::MainQueue().Post([ended = std::move(ended)] {
    for (const auto& conversion : ended) conversion->outcome.Fail(kLeft);
  });
}
