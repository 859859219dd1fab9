// Speech that becomes text, on a user agent whose server is played.
#include "nolm/translate/translate_service.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <future>

#include "nolm/translate/data_stream.h"
#include "tests/nolm/ryx/fake_server.h"
#include "tests/nolm/ryx/heard.h"
#include "tests/support/temp_folder.h"

namespace nolm::ryx {
namespace {

using base::Concat;
using base::ErrorResult;
using namespace std::string_literals;

// Takes speech streams from a created task to their outcome, against a server played in the same
// process. Create hands over a task, which the server hears of under kPre; Say gives audio, which
// arrives as fragments and then a commit; Push or the host's sync service brings text back. The
// server's handler and the tests share what was noted under one mutex, so tests wait through
// Asked, Acks and Hears instead of looking at once. Start has to come before Create, as the speech
// service is null until then.
constexpr char kPre[] = "/r/RealTimeSpeechTranslate/pre", kFrag[] = "/r/RealTimeSpeechTranslate/frag";
const std::string kStream = "\x83\x01\xa1S\x02\xa2up\x03\x04"s;  // stream "S", sticky "up", fragments of 4

/// The body of a push for the stream "S".
std::string Result(int sentence, const std::string& text, int sequence, bool is_end = false,
                   bool is_last = false) {
  // MessagePack writes true as the byte c3 and false as c2.
  const auto flag = [](bool value) { return value ? '\xc3' : '\xc2'; };
  // A map of eight entries, written by hand. Each number takes one byte, so sentence and sequence
  // must stay below 128, and the text below 32 bytes, since its length is added to a0: "Hel"
  // begins with a3.
  return Concat("\x88\x01", char(sentence), "\x02", char(0xa0 + text.size()), text, "\x03", flag(is_end),
                "\x04\x07\x05\x08\x06\xa1S\x07", flag(is_last), "\x08", char(sequence));
}

// Members are destroyed from the last to the first, so the server goes before the mutex and the
// notes that its handler uses.
class TranslateService : public testing::Test {
 protected:
  /// A sync service of the host's, which a test speaks for.
  struct Sync final : service::SyncInterface {
    void Subscribe(const std::string& module_name, const std::string& topic, Handler handler) override {
      subscribed = module_name + " " + topic;
      push = std::move(handler);
    }
    std::string subscribed;
    Handler push;
  };

  TranslateService() {
    Setting::Update([this](Setting& setting) {
      setting.speech_service_factory = MakeTranslateService;
      setting.root_path = folder / "ryx";
    });
    // Everything outside the speech requests gets the usual answer of the played server. The lock
    // is held to the end, so a test that takes the mutex changes things between two frames and not
    // within one.
    server.handler = [this](const auto& link, const auto& frame) {
      const auto request = std::dynamic_pointer_cast<Request>(frame);
      std::lock_guard lock(mutex);
      // No answer and no note, while the link itself stays open.
      if (link == dead) return;
      if (!request || !request->uri.starts_with("/r/RealTime")) return FakeServer::Answer(link, frame);
      if (request->uri == kPre) {
        pre_body = base::HexDump(request->body);
        return link->Reply(*request, 200, pre_answer);
      }
      // Noted before it is answered, and also when no answer is given: a test with answers off can
      // still wait for the request and reply to it by hand.
      asked.push_back(request);
      if (answers) link->Reply(*request, 200);
    };
    service::ServiceFactory::GetInstance()->Register("sync_service_1_0", sync);
    agent->set_delegate(owner);
  }
  ~TranslateService() override {
    // The agent has to end while the sync service is still registered and the server still there.
    agent = nullptr;
    service::ServiceFactory::GetInstance()->Remove("sync_service_1_0");
  }

  void Start() {
    agent->Start(true);
    speech = agent->speech_service();
  }

  // The values are those that the announcement in SpeechBecomesText is compared with; only the id
  // differs between tests.
  static std::shared_ptr<service::RealtimeTranslateTask> Task(const std::string& id) {
    const auto task = std::make_shared<service::RealtimeTranslateTask>();
    task->type = 3;
    task->id = id;
    task->biz_type = "b";
    task->biz_id = "i";
    task->sample_rate = 16000;
    task->input_format = 1;
    task->sync_type = 2;
    return task;
  }
  // All four callbacks write into one Heard, so a comparison of its text checks their order and
  // number too. They hold it by shared pointer, as a callback may come after the test has let go
  // of it. A sentence is told as "1:Hel" while it may change, and as "1.Hel" once it is finished.
  HeardPtr Create(const std::shared_ptr<service::BaseAsrTask>& task) {
    const auto heard = std::make_shared<Heard>();
    speech->CreateStream(
        task, [=] { heard->Add("start"); },
        [=](const service::AsrProgress& progress) {
          heard->Add(Concat(progress.index, progress.is_end ? "." : ":", progress.text));
        },
        [=](const service::AsrResult& result) { heard->Add("success" + result.text); },
        [=](const ErrorResult& error) { heard->Add(error.code); });
    return heard;
  }
  void Say(const std::string& id, const std::string& audio, bool is_end = false) {
    speech->SendStreamData(id, audio.data(), static_cast<std::int64_t>(audio.size()), is_end);
  }
  void Push(const std::string& body) {
    Request push("/s/biz/real_time_speech_translate");
    // The client's answer to a push needs an id to refer to.
    push.GenerateMid();
    push.body = body;
    server.link()->SendBytes(push.Dumps(true));
  }

  /// The fragments and commits that have come, when there are as many.
  std::string Asked(std::size_t count) {
    // The lock is taken anew for each look, as the handler needs it to add a request. The text
    // returned holds all that has come, which may be more than the count.
    EXPECT_TRUE(Eventually(
        [&] {
          std::lock_guard lock(mutex);
          return asked.size() >= count;
        },
        std::chrono::seconds(20)));
    std::lock_guard lock(mutex);
    std::string all;
    for (const auto& request : asked)
      all += Concat(request->uri == kFrag ? "frag " : "commit ", request->GetHeaderValueByName("uip"), " ",
                    base::HexDump(request->body), "; ");
    return all;
  }

  /// How the client has answered the pushes.
  std::string Acks() {
    std::string all;
    // Requests are seen by their path, which begins with a slash; what remains are the codes of
    // the client's answers.
    for (const auto& line : server.seen())
      if (!line.starts_with('/')) all += line + " ";
    return all;
  }

  const TempFolder temp;
  const std::filesystem::path folder = temp.path;
  std::mutex mutex;
  std::vector<std::shared_ptr<Request>> asked;
  std::string pre_answer = kStream, pre_body;
  bool answers = true;         // fragments and commits
  std::shared_ptr<Link> dead;  // the server hears nothing that comes there
  const std::shared_ptr<Sync> sync = std::make_shared<Sync>();

  FakeServer server;  // outlives the agent
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  std::shared_ptr<UserAgent> agent = CreateUserAgent("mark");
  std::shared_ptr<service::AsrInterface> speech;
};

TEST_F(TranslateService, SpeechBecomesText) {
  EXPECT_EQ(agent->speech_service(), nullptr);
  Start();
  const auto heard = Create(Task("t"));
  Say("t", "abc");
  // Neither a null pointer nor a negative size adds anything: the fragments below hold only "abc",
  // "defgh" and "ij".
  speech->SendStreamData("t", nullptr, 7, false);
  speech->SendStreamData("t", "x", -1, false);
  Say("t", "defgh");
  Say("t", "ij", true);
  // Speech after the end is dropped, without an error for the listener.
  Say("t", "too late");
  // Audio is cut anew into the 4 bytes that the server asked for: "abc", "defgh" and "ij" become
  // "abcd", "efgh" and "ij", numbered 0 to 2. The commit names the last number, 2.
  EXPECT_EQ(
      Asked(4),
      "frag up 8301a15302a4616263640300; frag up 8301a15302a4656667680301; frag up 8301a15302a2696a0302; "
      "commit up 8201a1530202; ");
  // The 3e80 in the middle is the sample rate, 16000.
  EXPECT_EQ(pre_body, "8701a16202a16903c205cd3e800601080209a0");

  Push(Result(1, "Hel", 1));
  // Waiting here makes sure that "Hel" is told before a newer text of the same sentence can take
  // its place.
  EXPECT_TRUE(Hears(heard, "start; 1:Hel; "));
  Push(Result(1, "Hello", 3));
  // Sequence 2 comes after 3, so this older text is not told, yet it is answered with 200 like the
  // others.
  Push(Result(1, "Hell", 2));
  Push(Result(2, "you", 4, true));
  Push(Result(3, "!", 5, true, true));
  EXPECT_TRUE(Hears(heard, "start; 1:Hel; 1:Hello; 2.you; 3.!; success; "));
  EXPECT_TRUE(Eventually([&] { return Acks() == "200 200 200 200 200 "; })) << Acks();
  // The stream ended with the last result, so nobody is left for this one, and the client answers
  // 400, as it does for a body it can't read.
  Push(Result(3, "!!", 6));
  Push("no model");
  EXPECT_TRUE(Eventually([&] { return Acks() == "200 200 200 200 200 400 400 "; })) << Acks();
}

TEST_F(TranslateService, FiveFragmentsAreUnderWayAtMost) {
  answers = false;
  Start();
  const auto heard = Create(Task("t"));
  // 28 bytes make seven fragments of 4, two more than may be under way.
  Say("t", std::string(28, 'a'));
  Asked(5);
  const auto reply = [this](std::size_t index, int code, const std::string& body) {
    std::lock_guard lock(mutex);
    server.link()->Reply(*asked.at(index), code, body);
  };
  // The client has taken all answers before that to a further request, and done what follows from them before
  // it announces another stream.
  int streams = 1;
  // Shows that nothing more was sent, without waiting for a fixed time. The count of announcements
  // begins at 1 for the stream "t" and grows by one with each call.
  const auto expect = [&](std::size_t count) {
    const auto further = Send(*agent, "/x");
    EXPECT_TRUE(Eventually([&] { return further->text() == "200 x"; }));
    Create(Task(Concat("other", ++streams)));
    EXPECT_TRUE(Eventually([&] { return std::ranges::count(server.seen(), kPre) == streams; }));
    std::lock_guard lock(mutex);
    EXPECT_EQ(asked.size(), count);
  };
  // The a4 announces a text of four bytes, so whatever is appended must have four letters, as
  // "busy" and "late" do.
  const std::string code = "\x81\x01\xa4";
  expect(5);
  // One answer makes room for one fragment, the sixth.
  reply(0, 200, "");
  Asked(6);
  expect(6);
  reply(1, 500, code + "busy");
  EXPECT_TRUE(Hears(heard, "start; busy; "));
  // The stream has ended with "busy". Later answers, good or bad, neither send the seventh
  // fragment nor bring a second error.
  reply(2, 200, "");
  reply(3, 500, code + "late");
  expect(6);
  EXPECT_EQ(heard->text(), "start; busy; ");
}

TEST_F(TranslateService, TellsTheNewestTextInTheOrderOfSpeech) {
  answers = false;  // with each, the stream tells what it has
  Start();
  EXPECT_EQ(sync->subscribed, "nolm_ai_translate /s/para");
  const auto heard = Create(Task("t"));
  Say("t", "abcd");
  Asked(1);  // the stream is known by now

  const auto push = [this](const std::string& body) { return sync->push(body, "/s/para", 0, 50000); };
  std::promise<void> all_came;
  // Holds up the file queue until all pushes are in, so that the stream finds them together and
  // has to choose and sort.
  DispatchManager::GetInstance()->file_dispatch_center->Post([&] { all_came.get_future().wait(); });
  EXPECT_TRUE(push(Result(5, "five", 1)));
  EXPECT_TRUE(push(Result(2, "tw", 3)));
  push(Result(2, "t", 2));
  push(Result(2, "two", 4, true));
  // Sentence 2 was finished by "two", so even a higher sequence no longer changes it.
  push(Result(2, "too", 9));
  push("\x83\x01\x03\x02\xa1x\x06\xa1S");  // without a sequence
  push("");
  // The topic has to match as a whole, and the type too; otherwise the push is refused with false.
  EXPECT_FALSE(sync->push(Result(1, "one", 9), "/s/para/x", 0, 50000));
  EXPECT_FALSE(sync->push(Result(1, "one", 9), "/s/para", 0, 49999));
  all_came.set_value();
  // Sentence 2 is told before 5 although 5 came first, and each only with its newest text.
  EXPECT_TRUE(Hears(heard, "start; 2.two; 5:five; "));

  push(Result(2, "two!", 10));
  // Sentence 5 already has sequence 1, and the same number again is not newer. The next push has 2
  // and counts, although sentence 2 has reached higher numbers: each sentence has its own
  // sequence.
  push(Result(5, "fiv", 1));
  push(Result(5, "five!", 2, false, true));
  EXPECT_TRUE(Hears(heard, "start; 2.two; 5:five; 5:five!; success; "));
}

TEST_F(TranslateService, EveryStreamHasOneOutcome) {
  struct Statistics final : service::TraceInterface, Heard {
    void CommitStat(const std::string& module, const std::string& point, const Dimensions& dimensions,
                    const std::map<std::string, double>&) override {
      // Other points may be committed as well and are passed over, as at() would throw if they
      // lack these dimensions.
      if (point == "file_trans")
        Add(Concat(module, " ", dimensions.at("role"), " ", dimensions.at("error_code")));
    }
  };
  const auto statistics = std::make_shared<Statistics>();
  agent->set_trace_service(statistics);
  Start();
  const auto other_kind = Task("t");
  other_kind->type = 1;
  // Tasks that are refused never hear "start", and the statistics further down hold no entry for
  // them.
  EXPECT_TRUE(Hears(Create(other_kind), "invalid_param; "));
  EXPECT_TRUE(Hears(Create(nullptr), "invalid_param; "));
  EXPECT_TRUE(Hears(Create(Task("")), "invalid operate params; "));

  const auto cancelled = Create(Task("t")), second = Create(Task("t"));
  Say("t", "abcd");
  Asked(1);
  speech->CancelStream("t");
  // A second cancel finds nothing to end, so the error and the entry in the statistics come once.
  speech->CancelStream("t");
  EXPECT_TRUE(Hears(cancelled, "start; file_task_cancel_error; "));
  EXPECT_EQ(statistics->text(), "dt_nolm audio_transfor_task file_task_cancel_error; ");
  // Cancelling still sends a commit, with 0 as the number of the only fragment.
  EXPECT_EQ(Asked(2), "frag up 8301a15302a4616263640300; commit up 8201a1530200; ");
  EXPECT_EQ(second->text(), "") << "the same task once more is ignored";

  // The id is free again as soon as its stream has ended.
  const auto logged_out = Create(Task("t"));
  agent->Logout(nullptr);
  EXPECT_TRUE(Hears(logged_out, "start; user_logout_error; "));

  const auto pending = Create(Task("t"));
  EXPECT_TRUE(Hears(pending, "start; "));
  agent = nullptr;
  // Compared without waiting: the outcome has to be told before the agent's destruction returns.
  EXPECT_EQ(pending->text(), "start; -13; ");
  // The service, still held by the test, outlives the agent and answers a new stream with an
  // error.
  EXPECT_TRUE(Hears(Create(Task("t")), "-2; "));
}

TEST_F(TranslateService, NoStreamOutlivesTheAgent) {
  Start();
  std::vector<HeardPtr> all;
  std::promise<void> some;
  std::thread caller([&] {
    for (int i = 0; i < 200; ++i) {
      all.push_back(Create(Task(Concat(i))));
      // The agent goes while the other thread is still creating streams, so some meet a living
      // agent, some a dying one and some none.
      if (i == 50) some.set_value();
    }
  });
  some.get_future().wait();
  agent = nullptr;
  // Only after the join may the vector be read here.
  caller.join();
  for (const auto& heard : all)
    ASSERT_TRUE(Eventually([&] { return heard->text().ends_with("-13; ") || heard->text() == "-2; "; },
                           std::chrono::seconds(20)))
        << heard->text();
}

TEST_F(TranslateService, AnAnswerWithoutAFragmentLengthEndsTheStream) {
  // The map has two entries instead of three: the length under key 3 is left out.
  pre_answer = "\x82\x01\xa1S\x02\xa2up";
  Start();
  EXPECT_TRUE(Hears(Create(Task("t")), "start; invalid_param; "));
}

TEST_F(TranslateService, AStreamThatHearsNothingEnds) {
  Setting::Update([](Setting& setting) {
    setting.times.job = 50;
    setting.times.job_silence = 30;
  });
  Start();
  EXPECT_TRUE(Hears(Create(Task("t")), "start; -3; "));
}

TEST_F(TranslateService, WhoeverSpeaksKeepsHisStreamAlsoWhenNoTextComes) {
  Setting::Update([](Setting& setting) { setting.times.job = setting.times.job_silence = 3000; });
  Start();
  const auto speaker = Create(Task("speaker")), silent = Create(Task("silent"));
  // Each round waits until its fragment has come, so the speaker goes on speaking until the silent
  // stream runs out of time. No text is pushed meanwhile.
  for (std::size_t said = 0; silent->text() != "start; -3; "; Asked(++said)) Say("speaker", "abcd");
  EXPECT_EQ(speaker->text(), "start; ");
}

TEST_F(TranslateService, AudioThatIsUnderWayKeepsItsStream) {
  answers = false;
  Setting::Update([](Setting& setting) {
    setting.times.job = 3000;
    setting.times.job_silence = 30;
  });
  Start();
  const auto speaker = Create(Task("speaker")), silent = Create(Task("silent"));
  EXPECT_TRUE(Hears(silent, "start; "));
  // Changed once both streams exist and before any audio is given. The silent one still ends,
  // while the speaker's fragment, which gets no answer, keeps its stream.
  Setting::Update([](Setting& setting) { setting.times.job = 240000; });
  Say("speaker", "abcd");
  Asked(1);
  EXPECT_TRUE(Hears(silent, "start; -3; "));
  EXPECT_EQ(speaker->text(), "start; ");
}

TEST_F(TranslateService, SpeechWaitsForANetwork) {
  answers = false;
  Start();
  const auto heard = Create(Task("t"));
  Say("t", "abcd");
  Asked(1);
  Setting::Update([](Setting& setting) { setting.times.speech = 1000; });
  // Must come before the close, or the client could connect again at once.
  server.accepts = false;
  server.link()->Close();
  Say("t", "efgh", true);
  const auto late = Create(Task("late"));
  EXPECT_TRUE(Hears(late, "start; "));
  // An ordinary request serves as a clock: when it has run out of the time set for speech, the
  // streams have waited offline for as long and must still be there.
  const auto other = std::make_shared<Outcomes>();
  other->timeout = Setting::Get()->times.speech;
  agent->SendRequest(std::make_shared<Request>("/x"), other);
  EXPECT_TRUE(Eventually([&] { return other->text() == "-1 -3"; }));
  answers = server.accepts = true;
  server.link()->Accept();
  // The first fragment had no answer before the link closed, so it comes a second time with the
  // same number 0. The commit waits for the last fragment and names 1.
  EXPECT_EQ(Asked(4),
            "frag up 8301a15302a4616263640300; frag up 8301a15302a4616263640300; "
            "frag up 8301a15302a4656667680301; commit up 8201a1530201; ");
  Say("late", "abcd");
  Asked(5);
  // The server gives both streams the name "S". The first result ends the newer one, after which
  // the same push reaches the older.
  for (const auto& stream : {late, heard}) {  // results are the newest stream's
    Push(Result(1, "text", 1, true, true));
    EXPECT_TRUE(Hears(stream, "start; 1.text; success; "));
  }
}

TEST_F(TranslateService, AudioLeavesALinkThatDiedWithoutAWord) {
  Setting::Update([](Setting& setting) { setting.times.ping = 100; });
  Start();
  const auto heard = Create(Task("t"));
  Say("t", "abcd");
  Asked(1);
  // The handler reads this under the same mutex. The link is not closed, so the client has to find
  // out by itself that nothing comes back.
  std::unique_lock lock(mutex);
  dead = server.link();
  lock.unlock();
  Say("t", "efgh", true);
  // How many requests arrive is left open, so the loop waits for one more at a time until the
  // commit names fragment 1.
  for (std::size_t came = 1; !Asked(came).ends_with("commit up 8201a1530201; ");) ++came;
  EXPECT_EQ(heard->text(), "start; ");
}

TEST_F(TranslateService, AudioThatCannotBeKeptEndsTheStream) {
  Start();
  const auto heard = Create(Task("t"));
  // A write beyond the limit raises this signal, which would end the process; ignored, the write
  // fails with an error instead.
  std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered, so that it can be raised again below.
  const rlimit small{1 << 20, RLIM_INFINITY}, unlimited{RLIM_INFINITY, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &small);  // like a disk that is full
  // One byte more than the file may hold.
  Say("t", std::string((1 << 20) + 1, 'a'));
  EXPECT_TRUE(Hears(heard, "start; system_memory_error; "));
  setrlimit(RLIMIT_FSIZE, &unlimited);

  // Nothing can be created below a device, so here already the opening of the file fails.
  Setting::Update([](Setting& setting) { setting.root_path = "/dev/null/x"; });
  EXPECT_TRUE(Hears(Create(Task("t")), "start; system_memory_error; "));
}

TEST_F(TranslateService, RecordedSpeechIsNobodyElses) {
  DataStream audio;
  ASSERT_TRUE(audio.Open(folder / "ryx", "../../a b"));
  // The stream is open, yet its folder shows no file: the name is gone from the disk, and the data
  // lives only as long as the descriptor.
  EXPECT_TRUE(std::filesystem::is_empty(folder));
  std::string name;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    // The error code keeps a descriptor that is gone by now from throwing.
    const std::string target = std::filesystem::read_symlink(entry, error);
    if (!target.starts_with(folder.string())) continue;
    name = target;
    EXPECT_EQ(std::filesystem::status(entry).permissions(), std::filesystem::perms(0600));
  }
  // Slashes and blanks of the id become underscores, so the id can't lead out of the folder:
  // "../../a b" ends up as ".._.._a_b". Only the beginning is compared, because Linux adds a mark
  // to the name of a deleted file.
  EXPECT_TRUE(name.starts_with((folder / "ryx.._.._a_b").string())) << name;
}

}  // namespace
}  // namespace nolm::ryx
