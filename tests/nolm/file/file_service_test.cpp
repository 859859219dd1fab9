// Files that go up and come down, on a user agent whose server is played.
#include "nolm/file/file_service.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <set>

#include "nolm/base/crypto.h"
#include "nolm/base/file.h"
#include "nolm/idl/model.h"
#include "tests/nolm/file/file_store.h"
#include "tests/nolm/ryx/fake_server.h"
#include "tests/nolm/ryx/heard.h"
#include "tests/support/temp_folder.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

// The body of an answer to a download. Only the part, where it begins and the whole length vary in
// these tests. A total of 0 stands for a length that isn't told yet, which is why progress can
// read "5/0".
struct DownAnswer {
  std::int64_t offset = 0, number2 = 0;
  std::string part;
  std::int64_t total = 0;
};
std::string Part(std::int64_t offset, const std::string& bytes, std::int64_t total) {
  std::string body;
  idl::Pack(DownAnswer{offset, 1, bytes, total}, &body);
  return body;
}

// The body of the answer to the announcement of an upload. The length is the size of a fragment,
// not of the file: with 2, the five bytes of "hello" leave as "he", "ll" and "o".
struct PreAnswer {
  std::string upload_id = "U", media_id = "M";
  std::int64_t length = 0;
};
std::string Announced(std::int64_t fragment_length) {
  std::string body;
  idl::Pack(PreAnswer{.length = fragment_length}, &body);
  return body;
}

// Plays the server by hand. The handler answers whatever has nothing to do with files, and keeps
// each request for a file in `asked` with the link it came on. A test then picks a request by its
// index, answers it when and how it likes, and compares links to see which connection was chosen.
// What a task reports is gathered as one text, so that the order of its callbacks is checked along
// with their contents.
class FileService : public testing::Test {
 protected:
  // The agent exists by now, but it isn't started here: each test does that itself, after it has
  // changed the settings it needs.
  FileService() {
    Setting::Update([](Setting& setting) {
      setting.file_connection_type = ConnectionPlugType::fennick_file_plugin;
      setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = MakeFileService;
    });
    server.handler = [this](const auto& link, const auto& frame) {
      const auto request = std::dynamic_pointer_cast<Request>(frame);
      // Refuses the registration of a connection while `refuses` is set, but only where the header
      // "subscribe" is "false". Other registrations go on to the usual answer, so the agent itself
      // stays logged in.
      if (request && refuses && request->GetHeaderValueByName("subscribe") == "false")
        return link->Reply(*request, 401);
      if (!request || !request->uri.starts_with("/r/File")) return FakeServer::Answer(link, frame);
      // Tests read and clear the list while requests come in, so both sides take the lock.
      std::lock_guard lock(mutex);
      asked.push_back({link, request});
    };
    agent->set_delegate(owner);
    agent->set_trace_service(trace);
  }

  /// Notes the records of files that have ended.
  struct Trace : service::TraceInterface, Heard {
    void CommitStat(const std::string&, const std::string& point, const Dimensions& dimensions,
                    const std::map<std::string, double>&) override {
      // Other points are left out. An upload that has ended reads "upload 1; " and a download
      // "download 0; ", the digit being what the record says about an MD5.
      if (point == "file_trans") Add(dimensions.at("role") + " " + dimensions.at("has_md5"));
    }
  };

  // Sends a task and writes its four kinds of callback into one Heard. The lambdas hold it by
  // value, so it lives on when a test drops the returned pointer. Callers have to name both
  // template arguments, because the result type can't be deduced from a lambda that is passed for
  // the function pointer.
  template <class Task, class Result>
  HeardPtr Send(const std::shared_ptr<Task>& task, std::string (*describe)(const Result&)) {
    const auto heard = std::make_shared<Heard>();
    agent->SendRequest(
        task, [=] { heard->Add("start"); },
        [=](const FileProgress& progress) {
          heard->Add(base::Concat(progress.current_size, "/", progress.total_size));
        },
        std::function([=](const Result& result) { heard->Add(describe(result)); }),
        [=](const ErrorResult& error) { heard->Add(error.code + " " + error.developMessage); });
    return heard;
  }
  HeardPtr Upload(const std::shared_ptr<FileUploadTask>& task) {
    return Send<FileUploadTask, FileUploadResult>(task, [](const FileUploadResult& result) {
      return result.media_id + " " + result.auth_media_id + " " + result.content_md5;
    });
  }
  // Sends bytes from memory. With an id the task can be cancelled or recognised later.
  HeardPtr Upload(const std::string& content, const std::string& id = "") {
    const auto task = std::make_shared<FileUploadTask>();
    task->task_id = id;
    task->biz_type = "im";
    task->content = content;
    return Upload(task);
  }
  // Asks for the media "M" with a file as the target. The text for a success holds the number of
  // bytes that came, as in "got 5".
  HeardPtr Download(const std::string& target, const std::string& id = "") {
    const auto task = std::make_shared<FileDownloadTask>();
    task->task_id = id;
    task->biz_type = "im";
    task->media_id = "M";
    task->result.target_file_ = target;
    return Send<FileDownloadTask, FileDownloadResult>(
        task, [](const FileDownloadResult& result) { return base::Concat("got ", result.download_length_); });
  }

  /// The requests for files, in the order in which they came.
  struct Asked {
    std::shared_ptr<Link> link;
    std::shared_ptr<Request> request;
    void Reply(int code, const std::string& body = "\x80") const { link->Reply(*request, code, body); }
  };
  // Lets the indexes begin at 0 again, for tests that go through several rounds with one agent.
  void Forget() {
    std::lock_guard lock(mutex);
    asked.clear();
  }
  std::size_t count() {
    std::lock_guard lock(mutex);
    return asked.size();
  }
  // Returns a copy made under the lock, because the list may grow and move its elements at any
  // time. If nothing comes within 20 seconds the expectation fails, and at() then throws rather
  // than reading past the end.
  Asked Ask(std::size_t index) {  // waits for it
    EXPECT_TRUE(Eventually([&] { return count() > index; }, std::chrono::seconds(20)));
    std::lock_guard lock(mutex);
    return asked.at(index);
  }
  /// A download whose answer has begun to come. It is the first request.
  void BeginFilm() {
    // Half of the answer has come with 102, so the request stays open and keeps its connection
    // busy until a test sends the rest.
    const auto film = Download(Path("film"));
    Ask(0).Reply(102, Part(0, "0123", 8));
    EXPECT_TRUE(Hears(film, "start; 4/8; "));
  }
  /// The first connection that is lost goes before a fragment, each of a byte, leaves on it.
  void LoseBehindAnnouncement(const Asked& announcement) {
    std::promise<void> closed;
    // Holds up the queue on which the service works. The answer and the loss of the connection
    // both arrive meanwhile, so no fragment can leave between them. The future is shared because
    // that makes the lambda copyable.
    DispatchManager::GetInstance()->file_dispatch_center->Post(
        [closes = closed.get_future().share()] { closes.wait(); });
    announcement.Reply(200, Announced(1));
    announcement.link->Close();
    // Counts all connections that were closed so far, hence this works only for the first loss in
    // a test.
    EXPECT_TRUE(Eventually([this] { return server.closed() == 1; }));
    closed.set_value();
  }
  /// No request comes beyond these.
  void ExpectNoMore(std::size_t known) {
    // First waits until the known requests are there, then gives a surplus one 50 ms to show up.
    // The result of the wait can be ignored, because the comparison at the end fails for too few
    // as well as for too many.
    Eventually([&] { return count() >= known; }, std::chrono::seconds(20));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(count(), known);
  }

  std::string Path(const std::string& name) const { return folder / name; }
  std::string Content(const std::string& name) const {
    // A file that can't be read gives "none", which tests use to see that a file is gone. None of
    // them writes that word.
    return base::ReadFile(folder / name).value_or("none");
  }
  void Write(const std::string& name, const std::string& content) const {
    std::ofstream(folder / name) << content;
  }

  // The order of the members matters, as they are destroyed from the last to the first. The agent
  // goes first, while the server, the owner and the trace it uses still exist. The server goes
  // before the list and the mutex that its handler works with.
  const TempFolder temp;
  const std::filesystem::path folder = temp.path;
  std::mutex mutex;
  std::vector<Asked> asked;
  std::atomic<bool> refuses = false;  // to register connections for files
  FakeServer server;                  // outlives the agent
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  const std::shared_ptr<Trace> trace = std::make_shared<Trace>();
  std::shared_ptr<UserAgent> agent = CreateUserAgent("mark");
};

TEST_F(FileService, WhatCameWhileTheProcessStoodStillIsInTime) {
  Setting::Update([](Setting& setting) { setting.times.job = 1000; });
  agent->Start(true);
  const auto heard = Download(Path("file"));
  // The answer is sent while the queue of the service is held up. Afterwards both the answer and
  // the end of the time for the job are due, and the answer has to count: the text expected below
  // holds no error.
  StandStill(DispatchManager::GetInstance()->file_dispatch_center,
             [this] { Ask(0).Reply(200, Part(0, "hello", 5)); });
  EXPECT_TRUE(Hears(heard, "start; 5/5; got 5; "));
}

TEST_F(FileService, AConnectionThatIsCutBehindALongFreezeCostsNoFile) {
  Setting::Update([](Setting& setting) { setting.times.job = 1000; });
  agent->Start(true);
  const auto heard = Download(Path("file"));
  const auto link = Ask(0).link;
  // Both queues are held up, one after the other, and the connection closes during the second
  // time. The download has to ask again, as request 1, instead of taking the long pause for its
  // own delay. There is just one "start", since it is still the same task.
  StandStill(DispatchManager::GetInstance()->file_dispatch_center, [] {});
  StandStill(DispatchManager::GetInstance()->session_dispatch_center, [link] { link->Close(); });
  Ask(1).Reply(200, Part(0, "hello", 5));
  EXPECT_TRUE(Hears(heard, "start; 5/5; got 5; "));
}

// Every new token is refused again, so the agent keeps asking the owner as long as the file needs
// a connection. Once the file has ended, the questions must end too.
TEST_F(FileService, NobodyIsAskedForTokensForAFileThatHasFailed) {
  refuses = true;
  const auto questions = std::make_shared<std::atomic<int>>();
  // The counter is shared and the agent is held weakly. The owner keeps this function beyond the
  // body of the test, and it must neither use a dead local nor keep the agent alive.
  owner->act = [questions, weak = std::weak_ptr(agent)](const std::string& what) {
    if (!what.starts_with("new token")) return;
    ++*questions;
    if (const auto agent = weak.lock()) agent->TriggerAuth();  // with others, which are as bad
  };
  agent->Start(true);
  const auto heard = Download(Path("file"), "a");
  EXPECT_TRUE(Eventually([&] { return *questions > 2; }));
  agent->CancelFileTask("a");
  // A question may still be under way when the task ends. The condition is therefore tried again
  // until the count stands still for 100 ms and the download has reported more than its start.
  EXPECT_TRUE(Eventually([&] {
    const int before = *questions;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return heard->text() != "start; " && *questions == before;
  }));
}

// ---- Up ----

TEST_F(FileService, SendsAFileInFragmentsAndCommitsIt) {
  agent->Start(true);
  Write("file", "hello");
  // The second pass sends the same bytes from memory and gives a path that is a directory by then.
  // If the service touched the path, it would fail; as it is, both passes must produce the same
  // requests.
  for (const bool from_memory : {false, true}) {
    Forget();
    const auto task = std::make_shared<FileUploadTask>();
    task->file_path = Path("file");
    if (from_memory) {  // then the file plays no part
      task->content = "hello";
      std::filesystem::remove(folder / "file");
      std::filesystem::create_directory(folder / "file");
    }
    task->biz_type = "im";
    task->huge_upload = from_memory;
    task->pre_text1 = "a";
    task->pre_number9 = 0;
    task->pre_number11 = 3;
    task->extension = {{"k", "v"}};
    const auto heard = Upload(task);
    EXPECT_EQ(Ask(0).request->uri, "/r/FileUpload/pre");
    EXPECT_EQ(base::HexDump(Ask(0).request->body), "8701a16102a0070509000b030da2696d0e81a16ba176");
    EXPECT_EQ(Ask(0).request->GetHeaderValueByName("dt"), "p");
    // The announced fragment length is 2, so five bytes need three fragments. They are requests 1
    // to 3, and the commit is request 4.
    Ask(0).Reply(200, "\x83\x01\xa1U\x02\xa1M\x03\x02");
    EXPECT_EQ(Ask(1).request->uri, "/r/FileUpload/frag");
    EXPECT_EQ(base::HexDump(Ask(1).request->body), "8401a15502a14d030004a26865");
    EXPECT_EQ(base::HexDump(Ask(3).request->body), "8401a15502a14d030204a16f");
    // The last fragment is answered first. Progress counts the bytes that were acknowledged, not a
    // position in the file: 1 for "o", then 3, then 5. The commit follows only when all three are
    // answered.
    for (const int next : {3, 1, 2}) Ask(next).Reply(200);
    EXPECT_EQ(Ask(4).request->uri, "/r/FileUpload/ci");
    const std::string md5 = "5d41402abc4b2a76b9719d911017c592";
    EXPECT_EQ(base::HexDump(Ask(4).request->body), "8501a16102a15503a14d07030bda0020" + base::HexDump(md5));
    // The two ids in the result come from this answer. The MD5 isn't in it; it is the one that the
    // client has sent with the commit.
    Ask(4).Reply(200, "\x82\x02\xa1X\x03\xa1Y");
    EXPECT_TRUE(Hears(heard, "start; 1/5; 3/5; 5/5; X Y " + md5 + "; "));
    EXPECT_EQ(Ask(4).link, Ask(0).link);
  }
  EXPECT_EQ(trace->text(), "upload 1; upload 1; ");
}

// Ten fragments of 1 MiB. The announcement and five fragments make six requests, and each answered
// fragment lets one more go.
TEST_F(FileService, FiveFragmentsAreUnderWayAtATime) {
  agent->Start(true);
  constexpr std::size_t kLength = 1 << 20;
  const auto heard = Upload(std::string(10 * kLength, 'x'));
  Ask(0).Reply(200, Announced(kLength));
  Ask(5);
  ExpectNoMore(6);
  Ask(2).Reply(200);
  Ask(6);
  ExpectNoMore(7);

  // One of them takes too long, three times.
  const std::string late = Ask(3).request->body;
  // A fragment that is answered with 408 is sent again with the same body, as requests 7 and 8.
  // The third 408 ends the upload.
  Ask(3).Reply(408, "");
  EXPECT_EQ(Ask(7).request->body, late);
  Ask(7).Reply(408);
  EXPECT_EQ(Ask(8).request->body, late);
  Ask(8).Reply(408);
  const std::string failed = "start; 1048576/10485760;  ; ";  // the server gave no reason
  EXPECT_TRUE(Hears(heard, failed));
  // Answers that come after the end change nothing: no progress, no second error and no further
  // request. The nine are the announcement, the five first fragments, the one that took the free
  // place, and two repetitions.
  Ask(1).Reply(200);
  Ask(4).Reply(408);
  Ask(5).Reply(500);
  ExpectNoMore(9);
  EXPECT_EQ(heard->text(), failed);
}

TEST_F(FileService, ThreeUploadsRunAtATimeInTheirOrder) {
  agent->Start(true);
  std::vector<HeardPtr> heard;
  // Each file consists of its own letter, and fragments will be one byte long. The last byte of a
  // fragment's body thus tells whose it is.
  for (const char* id : {"e", "d", "c", "b", "a"}) heard.push_back(Upload(std::string(6, *id), id));
  Ask(2);
  ExpectNoMore(3);
  const auto huge = std::make_shared<FileUploadTask>();
  huge->biz_type = "im";
  huge->huge_upload = true;
  huge->content = "h";
  heard.push_back(Upload(huge));
  Ask(3);  // it goes elsewhere, and waits for nobody

  std::string fragments;
  // Five uploads with an announcement, six fragments and a commit each make 40 requests. The huge
  // one has a single byte and adds three, which gives 43.
  const std::size_t all = 5 * (1 + 6 + 1) + 3;
  for (std::size_t i = 0; i < all; ++i) {
    const Asked next = Ask(i);
    const std::string& uri = next.request->uri;
    if (uri.ends_with("/frag")) fragments += next.request->body.back();
    // By now all four announcements have been answered. Beyond them there are the one fragment of
    // the huge file, five fragments of the first upload and two of the next two uploads, twelve
    // requests in all.
    if (i == 4) ExpectNoMore(4 + 1 + 5 + 2);  // the first has as many under way as one would have alone
    next.Reply(200, uri.ends_with("/pre") ? Announced(1) : "\x80");
  }
  for (const auto& each : heard)
    EXPECT_TRUE(Eventually([&] { return std::ranges::count(each->text(), ' ') > 2; })) << each->text();
  EXPECT_EQ(fragments.substr(0, 5), "eeeee");
  const std::string next = fragments.substr(5, 8);  // room goes to whoever has waited longest
  // The first upload has one fragment left after its five. Of the next eight, the two uploads
  // behind it must get at least two each, so neither can starve the other.
  EXPECT_GT(std::min(std::ranges::count(next, 'd'), std::ranges::count(next, 'c')), 1) << fragments;
  EXPECT_LT(fragments.find('b'), fragments.find('a'));
}

// The upload loses its connection after it was announced and before a fragment has left. It isn't
// announced again: requests 1 to 20 are the fragments and request 21 is the commit.
TEST_F(FileService, AnUploadWhoseConnectionHasGoneMovesToAnother) {
  agent->Start(true);
  const auto task = std::make_shared<FileUploadTask>();
  task->biz_type = "im";
  task->huge_upload = true;
  task->content = std::string(20, 'x');
  const auto heard = Upload(task);
  LoseBehindAnnouncement(Ask(0));
  std::set<std::shared_ptr<Link>> links;
  for (std::size_t i = 1; i <= 21; ++i) {
    links.insert(Ask(i).link);
    Ask(i).Reply(200);
  }
  EXPECT_TRUE(Eventually([&] { return heard->text().ends_with(base::Md5Hex(task->content) + "; "); }));
  EXPECT_LE(links.size(), 5) << "those that were under way at the time";
}

// After a loss the five fragments under way may spread over several connections. Once one of them
// is answered, what follows goes to that connection alone, rather than to those that have shown
// nothing yet.
TEST_F(FileService, AnUploadStaysWhereItWasAnsweredLast) {
  agent->Start(true);
  const auto other = Upload("x");
  Upload(std::string(20, 'x'));
  const Asked announcement = Ask(1);
  Ask(0).Reply(200, Announced(1));
  // The small upload is finished first, with its fragment and its commit as requests 2 and 3. The
  // indexes from 4 on then belong to the long one.
  for (const int next : {2, 3}) Ask(next).Reply(200);
  ASSERT_TRUE(Eventually([&] { return other->text().ends_with(base::Md5Hex("x") + "; "); }));
  LoseBehindAnnouncement(announcement);
  ExpectNoMore(4 + 5);  // on several connections
  // The other four fragments stay unanswered. Each further answer frees one place, so request 9
  // follows request 4, request 10 follows 9, and so on.
  Ask(4).Reply(200);
  for (std::size_t i = 9; i < 15; ++i) {
    EXPECT_EQ(Ask(i).link, Ask(4).link) << i;
    Ask(i).Reply(200);
  }
}

TEST_F(FileService, RefusesWhatCantBeSent) {
  agent->Start(true);
  Write("empty", "");
  // Opening a pipe to read it would normally block until somebody writes. The upload must end with
  // an error instead of holding up the queue.
  mkfifo(Path("pipe").c_str(), 0600);
  const auto upload = [this](const std::string& name) {
    const auto task = std::make_shared<FileUploadTask>();
    task->biz_type = "im";
    task->file_path = Path(name);
    return Upload(task);
  };
  // A path that doesn't exist is refused before the task starts, so "start" is missing here. The
  // cases below are found out when the file is opened or its size is known.
  EXPECT_TRUE(Hears(upload("missing"), "-2 upload file can't access; "));
  EXPECT_TRUE(
      Hears(upload("empty"), "start; -1 upload empty failed, path=" + Path("empty") + ", errno=0, msg=; "));
  EXPECT_TRUE(Hears(upload("pipe"),
                    "start; -1 open upload file failed, path=" + Path("pipe") + ", errno=22, msg=; "));
  // An empty name gives the path of the folder itself, and a folder can't be read as a file: errno
  // 21 is EISDIR.
  EXPECT_TRUE(
      Hears(upload(""), "start; -1 open upload file failed, path=" + Path("") + ", errno=21, msg=; "));
  EXPECT_TRUE(Hears(Upload(std::string()), "start; -1 upload empty failed, path=, errno=0, msg=; "));
  EXPECT_EQ(count(), 0);

  // The server's fragment length is checked before it is used to cut the file. It has to be above
  // zero, and one byte more than 64 MiB is already too much.
  for (const std::int64_t length : {0l, -1l, (64l << 20) + 1, INT64_MAX}) {
    Forget();
    const auto heard = Upload("hello");
    Ask(0).Reply(200, Announced(length));
    EXPECT_TRUE(Hears(heard, base::Concat("start; -2 invalid fragment length=", length, "; ")));
  }
}

// ---- Down ----

TEST_F(FileService, WritesThePartsAsTheyCome) {
  agent->Start(true);
  Write("other", "other");
  std::filesystem::create_symlink(Path("other"), Path("file"));
  const auto heard = Download(Path("file"));
  const auto request = Ask(0).request;
  EXPECT_EQ(request->uri, "/r/FileDown/get");
  EXPECT_EQ(base::HexDump(request->body), "8601a14d020004c3058006a2696d0780");
  EXPECT_EQ(request->GetHeaderValueByName("stream"), "new");
  EXPECT_GT(base::ToInt<std::int64_t>(request->GetHeaderValueByName("stream-id")), 1'700'000'000'000'000);
  // The offset of 100 leaves no hole: with a file as the target the bytes are appended in the
  // order in which they come. The file below has just eight bytes. An answer of 199 counts as one
  // that goes on, like 102.
  Ask(0).Reply(199, Part(100, "01234", 0));  // only the last has to tell the length
  Ask(0).Reply(200, Part(5, "567", 8));
  EXPECT_TRUE(Hears(heard, "start; 5/0; 8/8; got 8; "));
  EXPECT_EQ(Content("file"), "01234567");
  EXPECT_EQ(Content("other"), "other") << "the link was replaced, not followed";
  EXPECT_EQ(trace->text(), "download 0; ");
}

// A download must leave the old file alone until the new one is complete, and must leave nothing
// else behind however it ends. Each case compares the old content and all the names in the folder,
// both while parts come and after the end.
TEST_F(FileService, WhatIsThereStaysUntilAWholeFileTakesItsPlace) {
  agent->Start(true);
  // Linux file systems commonly allow 255 bytes. A temporary name made by adding something to this
  // one would be too long to open.
  const std::string name(255, 'n');  // as long as one can be
  Write(name, "old");
  const auto names = [this] {
    std::set<std::string> all;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) all.insert(entry.path().filename());
    return all;
  };
  const std::set<std::string> before = names();
  const std::string size = "download_failed_error download file size not match, download_length=";
  // What the first part holds, how the answer goes on, and what is heard after "start". A code of
  // 0 means that no further answer comes and the task is cancelled. In the third case 4 + 6 = 10
  // bytes exceed the total of 8, which ends the download though the answer isn't over. In the last
  // case the first part can't be written, and the cancel that follows adds nothing to the text.
  const struct {
    std::string part;
    int code;
    std::string last, heard;
  } cases[] = {{"0123", 500, "\x80", "4/8;  ; "},
               {"0123", 200, Part(4, "4", 8), "4/8; 5/8; " + size + "8, download_length=5; "},
               {"0123", 102, Part(4, "456789", 8), "4/8; " + size + "8, download_length=10; "},
               {"0123", 200, Part(4, "4567", 0), "4/8; " + size + "0, download_length=8; "},
               {"0123", 0, "", "4/8; file_task_cancel_error file service cancel task success; "},
               {std::string(5000, 'x'), 0, "",
                "download_failed_error write download file failed, offset=0, errno=27; "}};
  // A write beyond the limit raises this signal, which would end the process. When it is ignored,
  // the write fails with errno 27, EFBIG, and the service can report that.
  std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered. The hard one stays unlimited, so that the soft one can be
  // raised again at the end of each round.
  const rlimit small{4096, RLIM_INFINITY}, unlimited{RLIM_INFINITY, RLIM_INFINITY};
  for (const auto& [part, code, last, heard] : cases) {
    Forget();
    const auto job = Download(Path(name), "id");
    const Asked request = Ask(0);
    setrlimit(RLIMIT_FSIZE, &small);  // like a disk that is full
    request.Reply(102, Part(0, part, 8));
    // "start; " has seven characters, so more than eight means that the first part was either
    // counted or has failed.
    EXPECT_TRUE(Eventually([&] { return job->text().size() > 8; }));
    EXPECT_EQ(Content(name), "old");
    code == 0 ? agent->CancelFileTask("id") : request.Reply(code, last);
    EXPECT_TRUE(Hears(job, "start; " + heard));
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_EQ(Content(name), "old");
    EXPECT_EQ(names(), before);
  }

  Forget();
  const auto whole = Download(Path(name));
  Ask(0).Reply(200, Part(0, "new", 3));
  EXPECT_TRUE(Hears(whole, "start; 3/3; got 3; "));
  EXPECT_EQ(Content(name), "new");
  EXPECT_EQ(names(), before);
}

// Parts of downloads lie in the target's folder under the prefix ".nolm-download-". Whether such a
// file is still in use is told by a lock on it, not by its name or age: the locked one stays, the
// other goes. Files without the prefix aren't touched.
TEST_F(FileService, OnlyWhatADeadProcessHasLeftIsRemoved) {
  agent->Start(true);
  std::filesystem::create_directory(Path("x"));  // nobody has looked there yet
  for (const char* name : {"x/.nolm-download-dead", "x/.nolm-download-live", "x/other"}) Write(name, "part");
  // A lock taken with flock belongs to this opening of the file. It therefore conflicts with one
  // that the service tries through its own descriptor, even within the same process.
  const int live = open(Path("x/.nolm-download-live").c_str(), O_RDONLY | O_CLOEXEC);
  ASSERT_EQ(flock(live, LOCK_EX), 0);
  const auto heard = Download(Path("x/file"));
  // An empty file is a valid download: zero bytes have come and the total is 0.
  Ask(0).Reply(200, Part(0, "", 0));
  EXPECT_TRUE(Hears(heard, "start; 0/0; got 0; "));
  EXPECT_EQ(Content("x/.nolm-download-dead"), "none");
  EXPECT_EQ(Content("x/.nolm-download-live"), "part");
  EXPECT_EQ(Content("x/other"), "part");
  close(live);
}

// A device can't be replaced by a finished file, so its path is opened and written directly.
// /dev/full refuses each write with errno 28, ENOSPC, which shows that the bytes went to the
// device.
TEST_F(FileService, ADeviceIsWrittenItself) {
  agent->Start(true);
  const auto full = Download("/dev/full");
  Ask(0).Reply(102, Part(0, "0123", 8));
  EXPECT_TRUE(Hears(full, "start; download_failed_error write download file failed, offset=0, errno=28; "));
  EXPECT_TRUE(std::filesystem::exists("/dev/full"));
  EXPECT_TRUE(Hears(Download(folder), "start; -1 open download export file failed; "));
  EXPECT_TRUE(std::filesystem::exists(folder));
}

TEST_F(FileService, AFileBeginsAnewWithItsRequest) {
  agent->Start(true);
  const auto heard = Download(Path("file"));
  Ask(0).Reply(102, Part(0, "0123", 8));
  ASSERT_TRUE(Eventually([&] { return heard->text() == "start; 4/8; "; }));
  // A body that can't be unpacked produces no event of its own, as the text below shows. The
  // request that follows the loss begins at byte 0, so progress goes back to 4/8, and the four
  // bytes from before must not remain in the file.
  Ask(0).Reply(102, "damaged");
  Ask(0).link->Close();
  Ask(1).Reply(102, Part(0, "0123", 8));
  Ask(1).Reply(200, Part(4, "4567", 8));
  EXPECT_TRUE(Hears(heard, "start; 4/8; 4/8; 8/8; got 8; "));
  EXPECT_EQ(Content("file"), "01234567");
}

// Counts what a cut download has achieved. The first answer brings 4 bytes and the fourth brings
// 5, which is further than before. The five after that bring 0, 1, 0, 5 and 3 bytes, none of them
// beyond 5, and the last of these ends the download. Getting just as far once more is no progress.
TEST_F(FileService, ADownloadThatIsCutEachTimeEnds) {
  Setting::Update([](Setting& setting) { setting.times.cut = 1; });
  agent->Start(true);
  const auto heard = Download(Path("file"));
  std::size_t beginnings = 0;
  for (const std::string part : {"0123", "0", "01", "01234", "", "0", "", "01234", "012"}) {
    const Asked request = Ask(beginnings++);
    EXPECT_EQ(heard->text().find("-4"), std::string::npos) << beginnings;
    agent->DidActiveWakeup();  // there is no backoff
    // An empty entry is a connection that closes before anything of the answer has come.
    if (!part.empty()) request.Reply(102, Part(0, part, 8));
    request.link->Close();
  }
  EXPECT_TRUE(Eventually([&] { return heard->text().ends_with("-4 network_broken_error; "); }));
  ExpectNoMore(beginnings);
}

// Six downloads share fewer connections, so some wait behind others. The time in which a download
// hears nothing must not run against it while the one ahead of it is being served.
TEST_F(FileService, ADownloadThatWaitsForItsTurnIsNotLate) {
  Setting::Update([](Setting& setting) {
    setting.times.job = 5000;
    setting.times.file_part = 2500;
  });
  agent->Start(true);
  constexpr std::size_t kFiles = 6, kCuts = 3;
  std::vector<HeardPtr> heard;
  for (std::size_t i = 0; i < kFiles; ++i) heard.push_back(Download(Path(std::to_string(i))));
  std::map<std::shared_ptr<Link>, Asked> first;  // whose answer comes
  for (std::size_t cuts = 0;; ++cuts) {
    first.clear();
    for (std::size_t i = 0; i < kFiles; ++i) {
      const Asked next = Ask(cuts * kFiles + i);
      // Keeps the first request on each connection, since later ones find the link already there.
      // The first is the one whose answer comes; the rest wait behind it.
      first.try_emplace(next.link, next);
    }
    if (cuts == kCuts) break;
    agent->DidActiveWakeup();  // there is no backoff
    // Each round brings one byte more than the one before. A cut then counts as progress and
    // doesn't use up the patience for downloads that are cut.
    for (const auto& [link, request] : first) request.Reply(102, Part(0, std::string(cuts + 1, 'x'), 0));
    for (const auto& [link, request] : first) link->Close();
  }
  // Serves as a clock: it is never answered, so its error tells that the limit for a job has
  // passed. Until then each front download gets a byte every 10 ms and the ones behind get
  // nothing.
  const auto silent = Upload("hello");  // ends when the time of a job is over
  std::int64_t length = 0;
  for (; silent->text().size() < 10; ++length) {
    for (const auto& [link, request] : first) request.Reply(102, Part(length, "x", 0));
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  for (const auto& [link, request] : first) request.Reply(200, Part(length, "", length));
  // The requests in front have been answered above. Only those that waited behind them are
  // answered here, and they must still be alive.
  for (std::size_t i = 0; i < kFiles; ++i)
    if (const Asked next = Ask(kCuts * kFiles + i); first.at(next.link).request != next.request)
      next.Reply(200, Part(0, "", 0));
  for (const auto& each : heard)
    EXPECT_TRUE(
        Eventually([&] { return each->text().find("got") != std::string::npos; }, std::chrono::seconds(5)))
        << each->text().substr(0, 200);
}

// Nine files are asked for again exactly once, which makes 18 requests. If each lost connection
// were handled as a separate change, some files would be asked for more often.
TEST_F(FileService, AChangeOfNetworkIsOneLoss) {
  agent->Start(true);
  constexpr std::size_t kFiles = 9;  // on three connections
  for (std::size_t i = 0; i < kFiles; ++i) Download(Path(std::to_string(i)));
  Ask(kFiles - 1);
  agent->DisconnectOnce();
  ExpectNoMore(2 * kFiles);
}

TEST_F(FileService, NobodyGoesBehindAFilm) {
  agent->Start(true);
  BeginFilm();
  server.accepts = false;
  std::vector<std::shared_ptr<Link>> links{Ask(0).link};
  while (links.size() < 3) {
    Download(Path(std::to_string(links.size())));
    // server.link() gives the newest connection. Waiting for it to change makes sure that each of
    // the two downloads has opened one of its own before the next begins.
    ASSERT_TRUE(Eventually([&] { return server.link() != links.back(); }));
    links.push_back(server.link());
  }
  for (int i = 3; i < 8; ++i) Download(Path(std::to_string(i)));
  std::promise<void> asked;  // for all of them
  // Passes through both queues, one after the other. When it arrives, the downloads sent above
  // have been dealt with and are waiting, although no connection has been accepted yet.
  DispatchManager::GetInstance()->file_dispatch_center->Post(
      [&] { DispatchManager::GetInstance()->session_dispatch_center->Post([&] { asked.set_value(); }); });
  asked.get_future().wait();
  for (const auto& link : {links[1], links[2]}) link->Accept();
  for (std::size_t i = 1; i < 8; ++i) EXPECT_NE(Ask(i).link, links[0]) << i;
}

// A network may drop all further attempts.
TEST_F(FileService, WhoeverCanHaveNoOtherConnectionGoesBehindAFilm) {
  // The attempt to connect has to fail well before the time for the job is over. Otherwise the
  // download would end before it could fall back on the busy connection.
  Setting::Update([](Setting& setting) {
    setting.times.connect = 1500;
    setting.times.job = 4000;
  });
  agent->Start(true);
  BeginFilm();
  server.accepts = false;
  const auto heard = Download(Path("file"));
  Ask(1).Reply(200, Part(0, "hello", 5));
  EXPECT_TRUE(Hears(heard, "start; 5/5; got 5; "));
}

TEST_F(FileService, NobodyGoesBehindAFilmThatBeginsAnew) {
  agent->Start(true);
  BeginFilm();
  constexpr std::size_t kFiles = 6;
  for (std::size_t i = 1; i < kFiles; ++i) Download(Path(std::to_string(i)));
  Ask(kFiles - 1);
  agent->DisconnectOnce();
  std::shared_ptr<Link> link;  // of the film
  for (std::size_t i = kFiles; i < 2 * kFiles; ++i) {
    EXPECT_NE(Ask(i).link, link) << i;
    // A request that is repeated keeps its id, and that identifies the film among the six. Until
    // it is found, link is null and the comparison holds trivially; files that were sent ahead of
    // the film are allowed on its connection.
    if (Ask(i).request->mid.id == Ask(0).request->mid.id) link = Ask(i).link;
  }
  ASSERT_TRUE(link);
  for (std::size_t i = 2 * kFiles; i < 3 * kFiles; ++i) {
    Download(Path(std::to_string(i)));
    EXPECT_NE(Ask(i).link, link) << i;
  }
}

TEST_F(FileService, NobodyGoesBehindAFilmWhileATokenExpires) {
  agent->Start(true);
  BeginFilm();
  refuses = true;
  for (int i = 1; i < 5; ++i) Download(Path(std::to_string(i)));
  ASSERT_TRUE(Eventually([&] { return owner->Heard("new token"); }));
  // Without a valid token no other connection can be registered. The four wait for one, instead of
  // lining up behind the film.
  ExpectNoMore(1);
  refuses = false;
  agent->TriggerAuth();
  for (std::size_t i = 1; i < 5; ++i) EXPECT_NE(Ask(i).link, Ask(0).link) << i;
}

// Others may not come up for long, or not be registered.
TEST_F(FileService, WhoeverWaitsTakesTheConnectionThatGetsFree) {
  Setting::Update([](Setting& setting) { setting.times.connect = 60000; });
  // The other connection is held up in two ways: in the first round it isn't accepted, in the
  // second it is accepted but its registration is refused. In both the end of the film has to
  // release the file at once.
  for (const bool refused : {false, true}) {
    agent = CreateUserAgent("");
    agent->set_delegate(owner);
    agent->Start(true);
    Forget();
    BeginFilm();
    refuses = refused;
    server.accepts = refused;
    Download(Path("file"));
    ASSERT_TRUE(Eventually([&] { return server.link() != Ask(0).link; }));
    ExpectNoMore(1);
    Ask(0).Reply(200, Part(4, "4567", 8));
    EXPECT_EQ(Ask(1).link, Ask(0).link);
    refuses = false;
    server.accepts = true;
  }
}

// A list that scrolls by cancels one thumbnail after the other.
TEST_F(FileService, AConnectionThatComesUpStaysForTheNextFile) {
  agent->Start(true);
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  // Remembers the connection that is there before any file is sent, so that the one opened for the
  // download can be told from it.
  const auto master = server.link();
  server.accepts = false;
  const auto cancelled = Download(Path("file"), "a");
  ASSERT_TRUE(Eventually([&] { return server.link() != master; }));
  const auto link = server.link();
  agent->CancelFileTask("a");
  ASSERT_TRUE(Eventually([&] { return cancelled->text().find("cancel") != std::string::npos; }));
  Download(Path("file"));
  // The connection was opened for a task that has been cancelled meanwhile. It must still serve
  // the next file instead of being thrown away and opened anew.
  link->Accept();
  EXPECT_EQ(Ask(0).link, link);
}

TEST_F(FileService, WhoeverWasBehindACancelledFilmGoesOnAtOnce) {
  // A check that comes round by itself can't help within this time, so the move must follow from
  // the cancel and the bytes that keep coming.
  Setting::Update([](Setting& setting) { setting.times.check_connection = 60000; });
  agent->Start(true);
  for (std::size_t i = 0; i < 6; ++i) {  // on three connections
    Download(Path(std::to_string(i)), std::to_string(i));
    Ask(i);
  }
  agent->CancelFileTask("0");
  const Asked film = Ask(0);
  // The cancelled film goes on sending what nobody wants. A seventh request means that the file
  // behind it has been asked for again elsewhere; the loop ends with it.
  while (count() < 7) {
    film.Reply(102, Part(0, "0123", 8));
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_NE(Ask(6).link, film.link);
}

// Three downloads write to one path, each into its own part. Neither the late answer to the
// cancelled one nor the failure of the second may touch what the third has written.
TEST_F(FileService, ANewDownloadOwnsItsPath) {
  agent->Start(true);
  const auto cancelled = Download(Path("file"), "a");
  Ask(0).Reply(102, Part(0, "0123", 8));
  const auto replaced = Download(Path("file"), "b");
  Ask(1).Reply(102, Part(0, "0123", 8));
  agent->CancelFileTask("a");
  ASSERT_TRUE(Eventually([&] { return cancelled->text().find("cancel") != std::string::npos; }));
  const auto heard = Download(Path("file"), "c");
  Ask(2).Reply(102, Part(0, "new ", 8));
  ASSERT_TRUE(Eventually([&] { return heard->text() == "start; 4/8; "; }));
  Ask(0).Reply(200, Part(4, "4567", 8));
  Ask(1).Reply(500);
  ASSERT_TRUE(Eventually([&] { return replaced->text().ends_with(" ; "); }));
  Ask(2).Reply(200, Part(4, "file", 8));
  EXPECT_TRUE(Hears(heard, "start; 4/8; 8/8; got 8; "));
  EXPECT_EQ(Content("file"), "new file");
}

TEST_F(FileService, NothingMoreComesOfACancelledDownload) {
  agent->Start(true);
  const auto alone = Download(Path("alone"), "alone");
  Ask(0).Reply(102, Part(0, "0123", 8));
  EXPECT_TRUE(Hears(alone, "start; 4/8; "));
  agent->CancelFileTask("alone");
  EXPECT_TRUE(Hears(alone, "start; 4/8; file_task_cancel_error file service cancel task success; "));
  // Nobody else used this connection, so it is closed at once and the rest of the answer isn't
  // fetched.
  EXPECT_TRUE(Eventually([this] { return server.closed() == 1; }));

  // Of four, two share a connection. It goes once as much has come for nothing as the other one loses.
  Forget();
  std::vector<HeardPtr> heard;
  for (const char* id : {"0", "1", "2", "3"}) {
    heard.push_back(Download(Path(id), id));
    Ask(heard.size() - 1);
  }
  // Finds the download on whose connection the fourth was put. If there were none, the search
  // would stop at the fourth itself.
  std::size_t shared = 0;
  while (Ask(shared).link != Ask(3).link) ++shared;
  Ask(3).Reply(102, Part(0, "0123", 8));
  Ask(shared).Reply(102, Part(0, "01", 8));
  EXPECT_TRUE(Hears(heard[3], "start; 4/8; "));
  agent->CancelFileTask(std::to_string(shared));
  EXPECT_TRUE(Eventually([&] { return heard[shared]->text().find("cancel") != std::string::npos; }));
  // Closing the connection would cost the other download its 4 bytes. The cancelled one had
  // brought 2, this byte makes 3, and the connection stays. The next byte makes 4, so it is closed
  // and the other download begins again as request 4.
  Ask(shared).Reply(102, Part(2, "2", 8));
  ExpectNoMore(4);
  Ask(shared).Reply(102, Part(3, "3", 8));
  Ask(4).Reply(200, Part(0, "01234567", 8));
  EXPECT_TRUE(Hears(heard[3], "start; 4/8; 8/8; got 8; "));
}

// Without a target file the bytes are put together in memory at the offsets the server names.
// Parts may come in any order, but an offset must not make the service reserve huge amounts of
// memory or overflow when the length is added.
TEST_F(FileService, AMemoryTargetTakesNoImpossibleOffset) {
  std::weak_ptr<FileServiceInterface> made;
  std::shared_ptr<UserContext> context;
  Setting::Update([&](Setting& setting) {
    setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = [&](const auto& its) {
      const auto service = MakeFileService(context = its);
      made = service;
      return service;
    };
  });
  agent->Start(true);
  const struct {
    std::int64_t offset;
    std::string heard;
  } cases[] = {{0, "3/8; 8/8; 01234567; "},
               {100, "3/8; 8/8; download_failed_error; "},
               {-1, "3/8; download_failed_error; "},
               {1ll << 40, "3/8; download_failed_error; "},
               {INT64_MAX, "3/8; download_failed_error; "}};
  for (const auto& [offset, expected] : cases) {
    Forget();
    const auto heard = std::make_shared<Heard>();
    const auto task = std::make_shared<FileDownloadTask>();
    const DownloadCallbacks callbacks(
        context, nullptr,
        [=](const FileProgress& progress) {
          heard->Add(base::Concat(progress.current_size, "/", progress.total_size));
        },
        [=](const FileDownloadResult& result) { heard->Add(result.data_); },
        [=](const ErrorResult& error) { heard->Add(error.code); });
    // The service is called on its own loop, as the test has no other way to hand it a task
    // without a target file.
    context->file_service_loop->QueueTask([=] { made.lock()->Download(task, callbacks); });
    Ask(0).Reply(102, Part(5, "567", 8));  // it has overtaken the other
    Ask(0).Reply(200, Part(offset, "01234", 8));
    EXPECT_TRUE(Hears(heard, expected));
  }
}

// ---- Both ----

TEST_F(FileService, ATaskThatLeavesTheQueueHasItsToken) {
  std::atomic<int> questions = 0;
  owner->act = [&](const std::string& what) {
    // The token is there when it is read first and gone at the second reading. The task must
    // notice this when it leaves the queue, and end with an error rather than go out without a
    // token.
    if (what == "token" && ++questions == 2) owner->token = "";  // it was refused elsewhere
  };
  agent->Start(false);
  EXPECT_TRUE(Hears(Upload("hello"), "start; -5 no_auth_token; ")) << "its connection had none";
  // The function above refers to a local counter, so the agent has to end before the counter does.
  agent = nullptr;
}

// Tasks without a token report no start and send nothing, yet they can be cancelled. Three tasks
// lead to one question. With a token the download goes on by itself, and a logout ends what is
// running.
TEST_F(FileService, TasksWaitForATokenThatIsAskedForOnce) {
  owner->token = "";
  agent->Start(false);
  const auto up = Upload("hello", "a");
  const auto down = Download(Path("file"), "b"), again = Download(Path("file"), "b");
  agent->CancelFileTask("a");
  EXPECT_TRUE(Hears(up, "file_task_cancel_error file service cancel task success; "));
  EXPECT_EQ(owner->heard(), "new token for -1; ");
  EXPECT_EQ(down->text(), "");
  // The owner's token is a plain string that the service reads on its queue. Once this task has
  // run, the earlier ones are done, and the string can be changed.
  std::promise<void> quiet;  // nobody reads the token any more
  DispatchManager::GetInstance()->file_dispatch_center->Post([&] { quiet.set_value(); });
  quiet.get_future().wait();
  owner->token = "token-2";
  agent->StartAutoRun();
  agent->TriggerAuth();
  Ask(0);
  const auto other = Upload("hello");
  Ask(1);
  agent->Logout(nullptr);
  const std::string logged_out = "start; user_logout_error user_agent logout and cancel the transaction .; ";
  EXPECT_TRUE(Hears(down, logged_out));
  EXPECT_TRUE(Hears(other, logged_out));
  EXPECT_EQ(again->text(), "") << "the same task once more is ignored";
}

TEST_F(FileService, ATaskThatHearsNothingEnds) {
  Setting::Update([](Setting& setting) { setting.times.file_part = 100; });
  // The server asks without a pause whether the client is there, on the connection for files.
  static const std::string ping = "RYX /!\nmid:m 0\n\n";
  // The former handler is copied into the new one before it is replaced. Each answer to a ping
  // sets off the next, so bytes keep moving on the connection while the task itself gets nothing,
  // and that must not count as a sign of life for it.
  server.handler = [&, handler = server.handler](const auto& link, const auto& frame) {
    if (frame->message_type == Message::Type::kResponse) server.link()->SendBytes(ping);
    handler(link, frame);
  };
  agent->Start(true);
  const auto late = Upload("hello");
  Ask(0).link->SendBytes(ping);
  Ask(0).Reply(200, Announced(5));
  EXPECT_TRUE(Hears(late, "start; -3 timeout; "));
  // The announcement is one request, and the fragment that isn't answered is sent three times.
  EXPECT_TRUE(Eventually([&] { return count() == 1 + 3; })) << count();

  Setting::Update([](Setting& setting) { setting.times.job = 50; });
  std::vector<HeardPtr> heard;
  for (int i = 0; i < 5; ++i) heard.push_back(Upload("hello"));  // who waits for others isn't late
  // The wording of this message is fixed. It doesn't follow the limit, which is 50 ms here.
  for (const auto& each : heard)
    EXPECT_TRUE(Hears(each, "start; -3 file task trigger local timeout(4minutes) ; "));
}

// Each fragment reaches the server and costs the connection. Without a growing pause the client
// would repeat it as fast as it can connect; fewer than ten requests in two seconds show that it
// waits longer.
TEST_F(FileService, AServerThatEndsAtEachFragmentIsAskedLessAndLess) {
  Setting::Update([](Setting& setting) { setting.times.job = 2000; });
  server.handler = [&, handler = server.handler](const auto& link, const auto& frame) {
    handler(link, frame);
    if (frame->StartLine().ends_with("/frag")) link->Close();
  };
  agent->Start(true);
  const auto heard = Upload("hello");
  Ask(0).Reply(200, Announced(5));
  EXPECT_TRUE(Eventually([&] { return heard->text().starts_with("start; -3 "); }));
  EXPECT_LT(count(), 10);
}

// Every fragment of the one file closes the connection it came on. The other uploads must still
// pass, thirty times in a row, while the bad one is neither finished nor given up.
TEST_F(FileService, AFileThatEndsItsConnectionsHoldsUpNoOther) {
  server.handler = [](const auto& link, const auto& frame) {
    const auto request = std::dynamic_pointer_cast<Request>(frame);
    if (!request || !request->uri.starts_with("/r/File")) return FakeServer::Answer(link, frame);
    if (request->body.ends_with("wrong")) return link->Close();
    link->Reply(*request, 200, request->uri.ends_with("/pre") ? Announced(5) : "\x80");
  };
  agent->Start(true);
  const auto wrong = Upload("wrongwrongwrongwrongwrong");
  for (int i = 0; i < 30; ++i)
    ASSERT_TRUE(Hears(Upload("right"), "start; 5/5;   7c4f29407893c334a6cb7a87bf045c0d; ")) << i;
  EXPECT_EQ(wrong->text(), "start; ");
}

// Bytes that leave keep a fragment from being late, and a new connection gives it another try.
// Together they must not let a fragment run forever that is never answered.
TEST_F(FileService, AFragmentThatIsCutEachTimeEnds) {
  Setting::Update([](Setting& setting) {
    setting.times.job = 1000;
    setting.times.file_part = 100;
  });
  agent->Start(true);
  const auto heard = Upload("hello");
  Ask(0).Reply(200, Announced(5));
  // Some of it leaves all the time, and now and then the connection ends.
  for (int moved = 1; heard->text() == "start; "; ++moved) {
    // Every round takes 10 ms and every twentieth closes the connection, about 200 ms apart. The
    // task has to end within a thousand rounds.
    ASSERT_LT(moved, 1000);
    const auto link = Ask(count() - 1).link;
    link->Take();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    if (moved % 20 != 0) continue;
    agent->DidActiveWakeup();  // there is no backoff
    link->Close();
  }
}

// The limits are for silence, not for the whole file. Both files take at least 25 times 100 ms,
// that is 2.5 seconds and more than the job's 2, but something moves well within each second: a
// part comes down, or bytes of the fragment are taken by the server.
TEST_F(FileService, AFileMayTakeLongerThanAnyLimit) {
  Setting::Update([](Setting& setting) {
    setting.times.job = 2000;
    setting.times.file_part = 1000;
  });
  agent->Start(true);
  const auto up = Upload("hello");
  Ask(0).Reply(200, Announced(5));
  const Asked fragment = Ask(1);
  const auto down = Download(Path("file"));
  const Asked request = Ask(2);
  constexpr int kParts = 25;
  for (int i = 0; i < kParts; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    fragment.link->Take();
    request.Reply(102, Part(i, "x", kParts));
  }
  request.Reply(200, Part(kParts, "", kParts));
  fragment.Reply(200);
  Ask(3).Reply(200);
  EXPECT_TRUE(Eventually([&] { return down->text().ends_with("got 25; "); })) << down->text();
  EXPECT_TRUE(Eventually([&] { return up->text().ends_with(base::Md5Hex("hello") + "; "); })) << up->text();
}

// ---- Over the real transport ----

struct FileLink : testing::Test {
  FileLink() {
    Setting::Update([](Setting& setting) {
      setting.file_connection_type = ConnectionPlugType::fennick_file_plugin;
      setting.file_service_factories[ConnectionPlugType::fennick_file_plugin] = MakeFileService;
    });
    for (int i = 0; i < 11; ++i) content += FileStore::Part(i);
    // Ten full parts and one byte, so that the last part is shorter than the others.
    content.resize(10 * FileStore::kPart + 1);
    Begin();
  }

  void Begin() {
    agent = CreateUserAgent("");
    agent->set_delegate(owner);
    agent->Start(true);
  }

  /// Three up and three down.
  void SendFiles() {
    for (int i = 0; i < 3; ++i) {
      const auto up = std::make_shared<FileUploadTask>();
      up->biz_type = "im";
      up->content = content;
      agent->SendRequest(
          up, nullptr, nullptr,
          [this](const FileUploadResult& result) {
            // Counted before `ended`, here as for the downloads. Whoever sees six ended files can
            // then rely on the number of whole ones.
            whole += result.content_md5 == base::Md5Hex(content);
            ++ended;
          },
          [this](const ErrorResult&) { ++ended; });
      const auto down = std::make_shared<FileDownloadTask>();
      down->biz_type = "im";
      down->media_id = std::to_string(content.size());
      down->result.target_file_ = folder / std::to_string(i);
      agent->SendRequest(
          down, nullptr, nullptr,
          [this](const FileDownloadResult& result) {
            whole += base::ReadFile(result.target_file_).value_or("") == content;
            ++ended;
          },
          [this](const ErrorResult&) { ++ended; });
    }
  }

  const TempFolder temp;
  const std::filesystem::path folder = temp.path;
  std::string content;
  std::atomic<int> answers = 0, breaks = 0, losses = 0, whole = 0, ended = 0;
  // Every thirteenth answer is a candidate for a break, as long as some are left. The count goes
  // down only for these, because the second condition isn't evaluated for the others.
  const FileStore store{[this] { return ++answers % 13 == 0 && --breaks >= 0; }};
  TlsPeer server{TlsPeer::Stream([this](SSL* ssl, const Message& frame, std::string* out) {
    // The first `losses` requests for files each strike their connection dead. Other frames don't
    // lower the count.
    if (!frame.StartLine().starts_with("RYX /r/File") || --losses < 0) return store(ssl, frame, out);
    // The connection dies without a word: this end takes nothing any more, and acknowledges nothing.
    sock_filter drop_all[] = {{BPF_RET | BPF_K, 0, 0, 0}};
    const sock_fprog program{1, drop_all};
    return setsockopt(SSL_get_fd(ssl), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0;
  })};
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  std::shared_ptr<UserAgent> agent;
};

TEST_F(FileLink, FilesArriveWholeThoughConnectionsBreak) {
  Setting::Update([](Setting& setting) { setting.times.cut = 1; });
  // The breaks are set before the files are sent. All six must still arrive complete, so a part
  // that comes twice must not show up twice in a file.
  breaks = 3;  // with one more a single download might get them all, and end
  SendFiles();
  EXPECT_TRUE(Eventually([&] { return ended == 6; }));
  EXPECT_EQ(whole, 6);
}

TEST_F(FileLink, FilesGoOnWhenConnectionsDieWithoutAWord) {
  // Data that stays unacknowledged for a second has to reveal the dead connection, as neither an
  // end nor an error ever arrives from the other side.
  Setting::Update([](Setting& setting) { setting.times.unacknowledged = setting.times.probe = 1000; });
  losses = 2;
  SendFiles();
  // After two minutes a request that was lost goes again anyway.
  EXPECT_TRUE(Eventually([&] { return ended == 6; }, std::chrono::seconds(100)));
  EXPECT_EQ(whole, 6);
}

// The queue that writes the file is blocked from the first progress on. The client must then stop
// reading, so that the server is slowed down by the full sockets instead of the whole file piling
// up in memory.
TEST_F(FileLink, TheServerWaitsForASlowDisk) {
  constexpr int kParts = 128;
  std::promise<void> disk;
  const auto task = std::make_shared<FileDownloadTask>();
  task->biz_type = "im";
  task->media_id = std::to_string(kParts * FileStore::kPart);
  task->result.target_file_ = folder / "file";
  agent->SendRequest(
      task, nullptr,
      [&, works = disk.get_future().share()](const FileProgress&) {
        if (ended.exchange(1) == 0)
          DispatchManager::GetInstance()->file_dispatch_center->Post([works] { works.wait(); });
      },
      [this](const FileDownloadResult&) { ++whole; }, [this](const ErrorResult&) { --whole; });
  EXPECT_TRUE(Eventually([&] { return ended == 1; }));
  // Waits until the server has sent nothing more for 200 ms. Beginning with -1 makes sure that
  // there is at least one round.
  for (int before = -1; before != answers;) {
    before = answers;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  EXPECT_LT(answers, kParts / 2) << "what the sockets hold, and about 1 MB";
  disk.set_value();
  EXPECT_TRUE(Eventually([&] { return whole == 1; }, std::chrono::seconds(200)));
}

// Destroys the agent at ten different moments, 0 to 36 ms after six files were sent. By the time
// it is gone each task must have reported its end exactly once; a callback that came later would
// spoil the count of the next round.
TEST_F(FileLink, AnyEndInAnyStateIsClean) {
  for (int round = 0; round < 10; ++round) {
    SendFiles();
    std::this_thread::sleep_for(std::chrono::milliseconds(4 * round));
    agent = nullptr;
    EXPECT_EQ(ended.exchange(0), 6);
    Begin();
  }
}

}  // namespace
}  // namespace nolm::ryx
