// The documents of a room, with a storage that does as it is told.
#include "tests/api/host.h"

namespace {

using platform::Function, platform::List, platform::Value;
using Lines = std::vector<std::string>;

constexpr auto kClass = "TEQODocumentStrovaWrapper";
constexpr auto kGet = "/r/DocRyx/getDoc", kConvert = "/r/DocRyx/createDocConversionTask";

// The tests play both the storage and the service. Callbacks may come later and on other threads,
// so they write to the answers journal, and a test waits there for the line it expects.
class DocumentTest : public RoomTest {
 protected:
  using Storage = std::function<void(const List& place, const Function& succeed, const Function& fail)>;

  /// Every transfer of either kind goes there.
  void SetStorage(Storage storage) {
    // The functions hold their own copy of storage, because the registered class outlives this
    // call. Registering again under the same name lets a test change the storage midway.
    const auto create = [this, storage](const List& credentials) {
      answers.Add("credentials " + platform::ToJson(credentials));
      const auto transfer = [storage](const List& arguments) {
        // The last two arguments are the callbacks and the rest is the place: an upload has five,
        // so three remain, and a download has four, so two remain. Fewer than two would make the
        // subtraction wrap around.
        const std::size_t place = arguments.size() - 2;
        storage({arguments.begin(), arguments.begin() + place}, *arguments[place].If<Function>(),
                *arguments[place + 1].If<Function>());
        return Value();
      };
      return Value(platform::MakeObject(
          {{"startUploadingWithFileURL:strovaBucket:strovaObject:onSuccess:onFailure:", transfer},
           {"startDownloadingWithStrovaBucket:strovaObject:onSuccess:onFailure:", transfer}}));
    };
    platform::RegisterClass(
        kClass, platform::MakeObject(
                    {{"createStrovaWrapperWithAccessKeyId:accessKeySecret:securityToken:", create}}));
  }
  // Earlier ids stay in the journal, so it waits for one more than before and takes the newest.
  // That works for one upload at a time.
  std::string Upload(const std::string& name) {
    const auto before = answers.With("doc-").size();
    document->uploadDocument(name, Note(), Note());
    return answers.With("doc-", before + 1).back();
  }
  std::function<void(const std::string&)> Note(const std::string& who = {}) {
    return [this, who](const std::string& text) { answers.Add(who + text); };
  }
  // A success is noted as caller, target and number of URLs, such as "A a 1"; a failure as caller
  // and message. The prefix tells apart conversions that run side by side.
  void Convert(const std::string& who, const std::string& id, std::int64_t type) {
    document->convertDocumentFormat(
        id, type,
        [this, who](const std::string& target, const Lines& urls) {
          answers.Add(who + target + " " + std::to_string(urls.size()));
        },
        Note(who));
  }
  // It goes to everybody in the room, as notices of other users' conversions do. A status of
  // "SUCCESS" is sent as "CONVERSION_TASK_STATUS_SUCCESS".
  void PushNotice(const std::string& status, const std::string& target) {
    service.PushToRoom("r", "doc", 2002,
                       platform::ToJson(platform::Dict{{"status", "CONVERSION_TASK_STATUS_" + status},
                                                       {"targetDocId", target}}));
  }

  const std::shared_ptr<TEQODocumentProtocol> document = channel->document();
  Journal answers;
};

TEST_F(DocumentTest, TravelsThroughTheHostsStorage) {
  Journal places;
  SetStorage([&](const List& place, const Function& succeed, const Function& fail) {
    places.Add(platform::ToJson(place));
    // It reports a success and then a failure. Only the first may reach the caller, which the
    // empty search for "too late" shows at the end of the test.
    succeed({platform::Bytes{1, 2, 3}, true});
    fail({"too late"});
  });
  const std::string id = Upload("file:///a.pdf");
  answers.With(R"(credentials ["key id","key secret","security token"])", 1);
  document->downloadDocument(
      id,
      [&](const platform::Bytes& data, bool flag) { answers.Add(flag ? std::to_string(data.size()) : ""); },
      Note());
  answers.With("3", 1);
  EXPECT_EQ(places.Lines(),
            (Lines{R"(["file:///a.pdf","documents","r/)" + id + "\"]", R"(["documents","r/)" + id + "\"]"}));
  document->getDocumentURLs(
      id, [&](const Lines& urls) { answers.Add(urls.at(0)); }, Note());
  answers.With("http://127.0.0.1/documents/" + id, 1);
  EXPECT_EQ(answers.With("too late"), Lines());
}

TEST_F(DocumentTest, EveryTransferHasAnOutcome) {
  const auto transfer = [&](const std::string& expected) {
    answers.Clear();
    document->uploadDocument("a.pdf", Note(), Note("upload: "));
    document->downloadDocument(
        "doc", [](auto&, bool) {}, Note("download: "));
    answers.With("upload: " + expected, 1);
    answers.With("download: " + expected, 1);
  };
  // No document "doc" was uploaded, so the service's answer is set, and the download gets as far
  // as the storage.
  service.SetAnswer("/r/DocRyx/downloadDoc", {});
  platform::RegisterClass(kClass, nullptr);
  transfer("Failed to load TEQODocumentStrovaWrapper class.");
  SetStorage([](auto&, auto&, const Function& fail) { fail({"disk full"}); });
  transfer("disk full");
  // This storage calls neither callback and just drops them. The caller must still hear of an end.
  SetStorage([](auto&...) {});
  transfer("The transfer ended without a result.");
  for (const auto url : {"/r/DocRyx/downloadDoc", "/r/DocRyx/createDoc"})
    service.SetAnswer(url, {"{}", 500, "7", "broken"});
  transfer("(7,broken)");
  document->uploadDocument("", Note(), Note());
  answers.With("Invalid docNamae or type", 1);
  // Four, one for each call of transfer: the empty name was refused before the service was asked.
  EXPECT_EQ(service.Received("/r/DocRyx/createDoc").size(), 4u);
}

// The service names the new document after it has told that it is there, or before: each caller gets its own.
TEST_F(DocumentTest, ConvertsOneBesideAnotherOnceACallWasRefused) {
  SetStorage([](auto&, const Function& succeed, auto&) { succeed({}); });
  const std::string a = Upload("a.pdf"), c = Upload("c.pdf");
  service.Disturb(kGet, room_service::Reply::kHold);  // else it may be through before the next line
  Convert("A ", a, TEQODocumentFormatPNG);
  Convert("B ", c, TEQODocumentFormatPNG);
  // While A's conversion is under way, the first further call, B, is refused. The next one, C, is
  // then taken on beside A.
  Convert("C ", c, TEQODocumentFormatPNG);
  answers.With("B pleas wait for current converting finished.", 1);
  service.WaitFor(kGet);
  service.ReleaseReplies();
  for (const std::string who : {"A ", "C "}) {
    const std::string result = answers.With(who + "doc-", 1).at(0);
    // It cuts the target out of the line: in "A doc-7 1" the last space is at 7, so five
    // characters from position 2 give "doc-7".
    const std::string target = result.substr(2, result.rfind(' ') - 2);
    const auto made = service.Call("alice", kGet, R"({"roomId":"r","docId":")" + target + "\"}").body;
    EXPECT_NE(made.find(who == "A " ? "a.pdf" : "c.pdf"), made.npos) << made;
  }

  service.SetAnswer(kGet, {R"({"docType":"pdf","urlList":["u"]})"});
  service.SetAnswer(kConvert, {R"({"targetDocId":"a"})"});
  answers.Clear();
  Convert("A ", a, TEQODocumentFormatJPG);
  // A and C made the first two requests, and B made none. This third one has to arrive before the
  // answer is changed for C.
  service.WaitFor(kConvert, 3);
  service.SetAnswer(kConvert, {});  // it doesn't say which document that will be
  Convert("B ", a, TEQODocumentFormatJPG);
  Convert("C ", a, TEQODocumentFormatJPG);
  answers.With("B pleas wait", 1);
  service.WaitFor(kConvert, 4);
  // The service named "a" to A, so this notice ends A's conversion and not C's, which has no name
  // yet. The notice for "c" then belongs to nobody known, and C takes it.
  PushNotice("SUCCESS", "a");
  answers.With("A a 1", 1);
  PushNotice("SUCCESS", "c");
  answers.With("C c 1", 1);

  // The room is told of everybody's.
  service.SetAnswer(kConvert, {R"({"targetDocId":"d"})"});
  Convert("D ", a, TEQODocumentFormatJPG);
  service.WaitFor(kConvert, 5);
  PushNotice("SUCCESS", "somebody else's");
  PushNotice("SUCCESS", "d");
  EXPECT_EQ(answers.With("D ", 1), Lines{"D d 1"});
}

// The whole room is told of them.
TEST_F(DocumentTest, AConversionIsOverWithNoneThatEndedBeforeTheServiceWasAskedForIt) {
  service.SetAnswer(kGet, {R"({"docType":"pdf","urlList":["u"]})"});
  service.SetAnswer(kConvert, {R"({"targetDocId":"mine"})"});
  for (const std::string status : {"SUCCESS", "FAILED"}) {
    answers.Clear();
    const auto asked = service.Received(kGet).size(), converted = service.Received(kConvert).size();
    // The held reply keeps the conversion from being requested until the notice for "theirs" has
    // gone out. The counts are taken anew in each round, because the service's record goes on
    // growing.
    service.Disturb(kGet, room_service::Reply::kHold);
    Convert("", "d", TEQODocumentFormatPNG);
    service.WaitFor(kGet, asked + 1);
    PushNotice(status, "theirs");
    service.ReleaseReplies();
    service.WaitFor(kConvert, converted + 1);
    PushNotice("SUCCESS", "mine");
    EXPECT_EQ(answers.With("", 1), Lines{"mine 1"});
  }
}

TEST_F(DocumentTest, ConversionsFailAndTheNextMayBeginAtOnce) {
  service.SetAnswer(kGet, {R"({"docType":"pdf"})"});
  service.SetAnswer(kConvert, {R"({"targetDocId":"t"})"});
  // The failure callback begins the next conversion itself. That works only if the failed one is
  // over before its callback runs; otherwise the new one would be refused.
  document->convertDocumentFormat("d", TEQODocumentFormatPDF, {}, [this](const std::string& message) {
    answers.Add(message);
    Convert("next: ", "d", TEQODocumentFormatPNG);
  });
  answers.With("source document type equal to targe type.", 1);
  service.WaitFor(kConvert);
  PushNotice("FAILED", "t");
  answers.With("next: CONVERSION_TASK_STATUS_FAILED", 1);

  service.SetAnswer(kConvert, {"{}", 500, "7", "broken"}, 1);
  Convert("", "d", TEQODocumentFormatPNG);
  answers.With("(7,broken)", 1);
  service.SetAnswer(kConvert, {R"({"targetDocId":"t"})"});
  Convert("", "d", 5);  // a format that nobody knows
  // It is the third request, after "next" and the broken one. The conversion from PDF to PDF never
  // reached the service.
  EXPECT_NE(service.WaitFor(kConvert, 3).at(2).body.find(R"("targetType":"")"), std::string::npos);
  // A notice that can't be read ends the conversion under way as failed.
  service.PushToRoom("r", "doc", 2002, "no JSON");
  EXPECT_EQ(answers.With("CONVERSION_TASK_STATUS_FAILED", 2).at(1), "CONVERSION_TASK_STATUS_FAILED");

  Convert("late: ", "d", TEQODocumentFormatPNG);
  service.WaitFor(kConvert, 4);
  Leave();
  answers.With("late: The room was left", 1);
  // The channel keeps the same object after the visit. It refuses while nobody is in the room and
  // works again after the next entry; "back" makes the fifth request, so "outside" made none.
  EXPECT_EQ(channel->document(), document);
  Convert("outside: ", "d", TEQODocumentFormatPNG);
  answers.With("outside: The room was left", 1);
  channel->enterRoomWithUserNick("Alice");
  visitor->events.With("room", 2);
  Convert("back: ", "d", TEQODocumentFormatPNG);
  service.WaitFor(kConvert, 5);
  PushNotice("SUCCESS", "t");
  answers.With("back: t 0", 1);

  Leave();
  // The document object also goes on working when it is handed to the channel of a later visit.
  Enter(std::make_shared<Visitor>())->setDocument(document);
  Convert("elsewhere: ", "d", TEQODocumentFormatPNG);
  service.WaitFor(kConvert, 6);
  PushNotice("SUCCESS", "t");
  answers.With("elsewhere: t 0", 1);
}

}  // namespace
