// A user's sync against a service that loses, repeats and reorders what it pushes, with handlers that fail or
// never answer, full disks, and processes that are killed.
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <future>
#include <numeric>
#include <random>

#include "messaging/sync/sync_point.h"
#include "messaging/sync/sync_service.h"
#include "nolm/base/text.h"
#include "tests/support/few_descriptors.h"
#include "tests/support/full_disk.h"
#include "tests/support/journal.h"
#include "tests/support/temp_folder.h"

namespace tessmar::wqx {
namespace {

using namespace std::chrono_literals;
using nolm::base::Concat;
using Package = nolmidl::SyncPushPackageModel;
using Point = nolmidl::SyncInfoModel;
using Extra = nolmidl::SyncExtraTypeModel;

// The objects from one number to another; "synca" counts them. A position is three times the number.
Package Make(std::int64_t first, std::int64_t last, bool more = false) {
  // Make(18, 19) starts at 18, ends at 19, has the time 19, the position 57 and the high position
  // 58, which a point's text shows as "57,58;19;19".
  Package package{first, last, last, 3 * last, more, {}, 3 * last + 1, last, std::string("trace")};
  package.data.has = true;
  // Each object has the object type 70000, its number as its data, and the business type 70. A
  // range that ends before it starts gives a package with an empty list.
  for (auto n = first; n <= last; ++n)
    package.data.value.push_back({70000, std::to_string(n), 70, std::string("own trace")});
  return package;
}

// The other end. It answers on a thread of its own.
class Service final : public SyncPlusRpc {
 public:
  // Notes the question first, so a when_asked hook can still change last_seq for the page. The
  // page is then fixed: seq 10 with a last_seq of 19 and a page_size of 3 gives 11 to 13 and says
  // that there is more. A later change of last_seq doesn't alter a page that is under way.
  void GetDiff(const Point& point, const Outcome<Package>& page) override {
    Note(Concat("getDiff ", point.seq.value));
    const auto first = point.seq.value + 1, last = std::min(last_seq.load(), point.seq.value + page_size);
    // A refusal is given inside the call, on the thread of the asker, while a page comes from the
    // net thread after the delay.
    if (refusals > 0 && refusals--) return void(page.Fail({500, "50000", "no page"}));
    net_->Post([=, more = last < last_seq] { page.Succeed(Make(first, last, more)); }, delay.load());
  }
  // A last_seq of 0 stands for a service without a state, which fails the question. The tag
  // "center,2" differs from the "center,1" of a fresh point, so a test can see that a state was
  // taken over.
  void GetState(const Point& point, const Outcome<Point>& state) override {
    Note(Concat("getState ", ToText(point)));
    net_->Post([=, last = last_seq.load()] {
      if (last > 0)
        state.Succeed({3 * last, last, last, 3 * last + 1, std::string("center,2"), {}, {}});
      else
        state.Fail({500, "50000", "no state"});
    });
  }
  void AckDiff(const Point& point) override { asked.Add(Concat("ackDiff ", ToText(point))); }
  void Subscribe(const std::string& topic, std::function<void(SyncPush)> on_push) override {
    topics_.Add(topic, std::move(on_push));
  }

  // Hands the push to the subscriber on the calling thread and throws if nobody has subscribed to
  // the topic. The future gets the status. If the answer function is destroyed unused, the promise
  // breaks and get() throws; a second answer would throw in set_value.
  std::future<int> Push(const std::string& topic, nolmidl::SyncPushModel model,
                        std::shared_ptr<void> credit = nullptr) {
    const auto answer = std::make_shared<std::promise<int>>();
    topics_.Find(topic).value()(
        {std::move(model), [answer](int status) { answer->set_value(status); }, std::move(credit)});
    return answer->get_future();
  }
  std::future<int> Push(const Package& package) { return Push("synca", {package, {}, {}}); }

  Journal asked;
  std::function<void(const std::string& line)> when_asked;  // set before the session
  std::atomic<std::int64_t> last_seq = 0, page_size = 3;
  std::atomic<std::chrono::milliseconds> delay{};  // of a page
  std::atomic<int> refusals = 0;                   // of pages

 private:
  // The line is in the journal before the hook runs, so whatever the hook sets off is noted behind
  // it.
  void Note(const std::string& line) {
    asked.Add(line);
    if (when_asked) when_asked(line);
  }

  nolm::base::Registry<std::string, std::function<void(SyncPush)>> topics_;
  nolm::base::WorkThread net_{"net"};
};

// One object can be registered as data handler, business listener and topic listener. Each call
// becomes a line that starts with the name, and the function passed in decides what happens to an
// ack.
struct Handler : WQXSyncPlusPackageDataHandler, WQXSyncPlusBizEventListener, WQXSyncPlusTopicEventListener {
  using Ack = std::shared_ptr<WQXSyncPlusAck>;
  Handler(std::string name, Journal& journal, std::vector<std::int32_t> types,
          std::function<void(Ack)> answer)
      : name(std::move(name)), journal(journal), types(std::move(types)), answer(std::move(answer)) {}

  std::vector<std::int32_t> OnSupportTypes() override { return types; }
  std::string OnGetTag() override { return name; }
  // Answers before it writes the line. A test that has seen the line may therefore rely on the ack
  // having been given, or kept in its own variable. Offline objects get a "-" behind their data.
  void OnReceived(const std::vector<WQXSyncData>& items, const WQXSyncDataExtend& extend,
                  const Ack& ack) override {
    std::string line = name;
    for (const auto& item : items) line += Concat(" ", item.data, item.isOffline ? "-" : "");
    answer(ack);
    journal.Add(line + (extend.isFailover ? " failover" : ""));
  }
  // Here the line comes before the answer, so that it stands ahead of what the answer sets off,
  // such as the end of the sync.
  void OnTooLong2(const WQXSyncDataExtend& extend, const Ack& ack) override {
    journal.Add(Concat(name, " too long since ", extend.minCreateTime));
    answer(ack);
  }
  // Agrees to giving up, after which the objects aren't tried again.
  bool OnDispatchRetryFailed(const std::vector<WQXSyncData>& items) override {
    journal.Add(Concat(name, " gives up ", items.size()));
    return true;
  }
  void OnStartSyncServer() override { journal.Add(name + " start"); }
  void OnEndSyncServer(bool is_too_long2) override { journal.Add(Concat(name, " end ", is_too_long2)); }

  const std::string name;
  Journal& journal;
  const std::vector<std::int32_t> types;
  const std::function<void(Ack)> answer;
};

const auto kTakes = [](const Handler::Ack& ack) { ack->OnSuccess(); };
const auto kFails = [](const Handler::Ack& ack) { ack->OnFailed("no"); };

struct Usage final : WQXUtService {
  bool AddListener(const std::shared_ptr<WQXUtListener>&) override { return false; }
  bool RemoveListener(const std::shared_ptr<WQXUtListener>&) override { return false; }
  void RemoveAllListeners() override {}
  void CommitCount(const std::string& module, const std::string& point, double,
                   const WQXUtDimensions& extensions) override {
    // at() throws for a missing key, so both must be spelt just as the sender spells them.
    journal.Add(Concat(module, ' ', point, ' ', extensions.at("code"), ' ', extensions.at("resaon")));
  }
  void CommitStat(const std::string& module, const std::string& point, const WQXUtDimensions&,
                  const WQXUtMeasures& measures) override {
    journal.Add(Concat(module, ' ', point, ' ', measures.at("count")));
  }
  Journal journal;
};

// A user who is signed in from its begin to its end.
class Session {
 public:
  // The receivers may be null, as for a user who is about to leave. The retry interval is an
  // argument of its own and replaces the one in the options.
  Session(const std::string& folder, std::shared_ptr<SyncPlusRpc> rpc,
          std::shared_ptr<SyncReceivers> receivers, SyncOptions options = {},
          SyncOptions::Time retry_interval = 20ms) {
    options.retry_interval = retry_interval;
    // Two business types, 70 and 71, share "synca", so tests can see whether one holds up the
    // other. "para" is the only entry with a 1 at its end; its handlers answer the push
    // themselves.
    service = std::make_shared<WQXSyncServiceImpl>(
        std::make_shared<const SyncUser>(SyncUser{threads.sync.loop(), threads.calls.loop(), std::move(rpc),
                                                  [receivers] { return receivers; }, usage, options}),
        std::vector<WQXSyncProtocolInfo>{{"synca", 70, "room", 0},
                                         {"syncb", 70, "room", 0},
                                         {"synca", 71, "other", 0},
                                         {"own", 72, "own", 0},
                                         {"para", 10001, "room", 1}});
    EXPECT_EQ(service->Open(folder, "", nullptr), 0);
    service->Run();
  }
  // Close runs while all members still exist. After it they go in reverse order: the service
  // first, then the threads whose loops it was given, then the usage journal.
  ~Session() { service->Close(); }

  const std::shared_ptr<Usage> usage = std::make_shared<Usage>();
  SyncThreads threads;
  std::shared_ptr<WQXSyncServiceImpl> service;
};

class Sync : public testing::Test {
 protected:
  // Sets how far the user has got.
  void Begin(std::int64_t seq) {
    // Has to run before a Session opens, which reads this file. Begin(10) is read back as
    // "30,31;10;10;center,1". The service gets the same number, so neither side is ahead.
    std::string bytes;
    nolm::idl::Pack(Point{3 * seq, seq, seq, 3 * seq + 1, {}, {}, seq}, &bytes);
    nolm::base::ReplaceFile(user.path + "/sync/synca", bytes);
    service->last_seq = seq;
  }
  // The business type is where the handler is registered; the types are the object types it asks
  // for within it. The handler is returned so that a test can register it as a listener too.
  std::shared_ptr<Handler> Add(const std::string& name, std::int32_t biz_type,
                               std::vector<std::int32_t> types,
                               std::function<void(Handler::Ack)> answer = kTakes) {
    const auto handler = std::make_shared<Handler>(name, heard, std::move(types), std::move(answer));
    receivers->AddSyncDataHandler(biz_type, handler);
    return handler;
  }

  // One handler has got all of them in their order, each once.
  void ExpectHeard(int first, int last) {
    heard.With(Concat(" ", last), 1);
    std::string all, expected;
    // Cuts off the name, which must be one letter, and joins the rest: "a 11" and "a 12 13" give "
    // 11 12 13". How objects were bundled doesn't matter, but a gap, a repeat, a wrong order or an
    // offline mark does.
    for (const auto& line : heard.Lines()) all += line.substr(1);
    for (int n = first; n <= last; ++n) expected += Concat(" ", n);
    EXPECT_EQ(all, expected);
  }

  const TempFolder user;
  Journal heard;
  const std::shared_ptr<SyncReceivers> receivers = std::make_shared<SyncReceivers>();
  const std::shared_ptr<Service> service = std::make_shared<Service>();
};

TEST(SyncPoint, JudgesPackages) {
  // The user has everything up to 10, at time 10 and position 30, with the high position 31.
  const Point point{30, 10, 10, 31, {}, {}, {}};
  struct Case {
    std::int64_t start, end, time, pts, high_pts;
    Verdict verdict;
  };
  // A package without a range is delivered as it is. 10..10 brings nothing new: a later time makes
  // it kTouch, the same time kOld. 11..11 comes next, and 9..12 overlaps but reaches further, so
  // both are taken. 12..15 leaves out 11, and 15..12 runs backwards, so both are gaps. 8..10 is
  // old at position 30 but ahead at 33. The widest range shows that the comparison doesn't
  // overflow.
  for (const Case& c : std::vector<Case>{{0, 0, 11, 0, 0, Verdict::kDeliver},
                                         {10, 10, 11, 30, 31, Verdict::kTouch},
                                         {10, 10, 10, 30, 31, Verdict::kOld},
                                         {11, 11, 11, 33, 34, Verdict::kTake},
                                         {9, 12, 11, 36, 37, Verdict::kTake},
                                         {12, 15, 11, 45, 46, Verdict::kGap},
                                         {15, 12, 11, 36, 37, Verdict::kGap},
                                         {8, 10, 11, 30, 31, Verdict::kOld},
                                         {8, 10, 11, 33, 31, Verdict::kAhead},
                                         {INT64_MIN, INT64_MAX, 11, 1, 1, Verdict::kTake}}) {
    const Package package{c.start, c.end, c.time, c.pts, false, {}, c.high_pts, {}, {}};
    EXPECT_EQ(Judge(point, package), c.verdict) << c.start << ".." << c.end;
  }
  // No bytes and unreadable bytes both give the point at which a new user starts.
  const Point none = ReadPoint("sync", "");
  EXPECT_EQ(ToText(none), "0,0;0;0;center,1");
  EXPECT_EQ(ToText(ReadPoint("sync", "no point")), ToText(none));
  // The text has position, high position, seq, time and tag in that order. A point that brings no
  // tag keeps the one before it.
  EXPECT_EQ(ToText(After(none, Point{5, 3, 9, 7, {}, {}, {}})), "5,7;3;9;center,1");
  EXPECT_EQ(ToTopicModel(After(none, Point{5, 3, 9, 7, std::string(), {}, {}})).tooLong2Tag.value,
            "center,1");
}

TEST_F(Sync, TakesPushesInOrderAndAsksForWhatIsMissing) {
  Begin(10);
  Add("a", 70, {70000});
  Session session(user.path, service, receivers);
  EXPECT_EQ(session.service->GetSyncPoint("synca"), "30,31;10;10;center,1");
  EXPECT_EQ(session.service->GetSyncPoint("unknown"), "0,0;0;0;");
  EXPECT_EQ(session.service->GetSupportSyncContext().topics.value.at("synca").highPts.value, 31);
  EXPECT_EQ(session.service->GetSupportSyncContext().topics.value.size(), 4u);

  EXPECT_EQ(service->Push(Make(11, 11)).get(), 200);
  service->last_seq = 19;
  // The user has 11, so 12 to 17 are missing. The push is answered with 500, and pages of three
  // are asked for behind 11, 14 and 17; the last one brings 18 and 19.
  EXPECT_EQ(service->Push(Make(18, 19)).get(), 500);
  // It is answered only once the pages are through, so the list of questions below is complete
  // when it is read.
  EXPECT_EQ(service->Push(Make(14, 15)).get(), 200) << "old by then";
  EXPECT_EQ(service->asked.Lines(), (std::vector<std::string>{"getDiff 11", "getDiff 14", "getDiff 17",
                                                              "ackDiff 57,58;19;19;center,1"}));
  std::vector<std::future<int>> answers;
  for (int n = 20; n < 70; ++n) answers.push_back(service->Push(Make(n, n)));
  for (auto& answer : answers) EXPECT_EQ(answer.get(), 200);
  // 207 is three times 69.
  EXPECT_EQ(session.service->GetSyncPoint("synca"), "207,208;69;69;center,1");

  ExpectHeard(11, 69);
  EXPECT_EQ(session.usage->journal.With("quorva_sync quorva_syncDelta 50", 1).size(), 1u);
}

TEST_F(Sync, TakesTogetherWhatComesWithinAMoment) {
  SyncOptions options;
  // Far longer than the test, so whatever is handled before the end was released by something
  // other than the clock.
  options.rest = 1h;
  Add("a", 70, {70000});
  std::vector<std::future<int>> answers;
  {
    Session session(user.path, service, receivers, options);
    EXPECT_EQ(service->Push(Make(1, 1)).get(), 200) << "behind a pause";
    // Waits for two tasks on the sync loop, one after the other, so that a push and the task it
    // posts have both run before the next push comes.
    const auto push = [&](const Package& package) {
      answers.push_back(service->Push(package));
      for (int i = 0; i < 2; ++i) {  // the push, and what it has begun
        const auto done = std::make_shared<std::promise<void>>();
        session.threads.sync->Post([done] { done->set_value(); });
        done->get_future().wait();
      }
    };
    push(Make(2, 2));
    push(Make(3, 3));
    push(Make(4, 4, true));  // who catches up waits for nothing
    heard.With(" 4", 1);
    // 5 to 104 are a hundred pushes, and with the hundredth the queue is handed on without waiting
    // for the pause to end.
    for (int n = 5; n <= 104; ++n) push(Make(n, n));  // nor does a queue that is full
    for (auto& answer : answers) EXPECT_EQ(answer.get(), 200);
    heard.With(" 104", 1);
    push(Make(105, 105));
  }
  // 105 is still resting when the session closes. Its answer function is dropped, which breaks the
  // promise; the service would push it again.
  EXPECT_THROW(answers.back().get(), std::future_error) << "without an answer it comes again";
  // The bundles are 1 alone, then 2 to 4, then 5 to 104.
  EXPECT_EQ(heard.Lines().size(), 3u);
  Session session(user.path, service, receivers, options);
  EXPECT_EQ(service->Push(Make(105, 105)).get(), 200);
  ExpectHeard(1, 105);
}

TEST_F(Sync, LooksOnceThroughWhatWaitsForOthers) {
  SyncOptions options;
  // The handler never answers, so waiting for it at the end would only cost time.
  options.rest = options.close_timeout = 0ms;
  std::vector<Handler::Ack> kept;
  Add("a", 70, {70000}, [&](const Handler::Ack& ack) { kept.push_back(ack); });
  Session session(user.path, service, receivers, options);
  Package many = Make(1, 2000);
  for (auto& item : many.data.value) item.data = std::string(2000, 'x');  // more than SQLite keeps in memory
  EXPECT_EQ(service->Push(many).get(), 200);
  // The first line of this file is rchar, the bytes that read calls have returned, whether or not
  // they came from the disk.
  const auto read = [] {
    std::ifstream io("/proc/self/io");
    std::string name;
    std::int64_t bytes = 0;
    io >> name >> bytes;
    return bytes;
  };
  const std::int64_t before = read();
  for (int n = 2001; n <= 2010; ++n) EXPECT_EQ(service->Push(Make(n, n)).get(), 200);
  // The queue holds 2000 objects of 2000 bytes, 4 MB in all. Ten pushes may read 8 MB; going
  // through the queue for each of them would take about 40 MB.
  EXPECT_LT(read() - before, 2 * 2000 * 2000);
}

TEST_F(Sync, HoldsNoFrameWhileItWaitsForAnAnswer) {
  // The page won't come during the test, so the session stays at the question that the push of 2
  // sets off.
  service->delay = 1h;
  Session session(user.path, service, receivers);
  service->Push(Make(2, 2));
  service->asked.With("getDiff", 1);
  auto credit = std::make_shared<int>();
  // Only the push owns the credit after the move below, so the weak pointer expires as soon as the
  // session lets go of it, even though the push itself is still waiting.
  const std::weak_ptr<int> frame = credit;
  service->Push("synca", {Make(3, 3), {}, {}}, std::move(credit));
  for (const auto end = std::chrono::steady_clock::now() + 20s;
       !frame.expired() && std::chrono::steady_clock::now() < end;)
    std::this_thread::sleep_for(1ms);
  EXPECT_TRUE(frame.expired()) << "what it waits for may lie behind it";
}

TEST_F(Sync, AsksForWhatFoundNoPlace) {
  Add("a", 70, {70000});
  Session session(user.path, service, receivers);
  std::vector<std::future<int>> answers;
  for (int n = 1; n <= 500; ++n) answers.push_back(service->Push(Make(n, n)));
  for (auto& answer : answers) EXPECT_EQ(answer.get(), 200);

  service->page_size = 100;
  service->delay = 100ms;
  service->last_seq = 502;
  // 501 was never pushed, so this is a gap and sets off a question whose page takes 100 ms.
  EXPECT_EQ(service->Push(Make(502, 502)).get(), 500);
  service->last_seq = 800;
  // Nearly three hundred pushes come during that time, more than may wait. Those that find no
  // place must be fetched by pages afterwards.
  for (int n = 503; n <= 800; ++n) service->Push(Make(n, n));  // while it waits for a page
  ExpectHeard(1, 800);                                         // though nothing more is pushed
}

TEST_F(Sync, LeavesNothingOutThatItCanStillHave) {
  const nolmidl::SyncPushModel too_long{{}, Extra{Extra::TYPE_TOO_LONG}, {}};
  const nolmidl::SyncPushModel too_long_two{{}, Extra{Extra::TYPE_TOO_LONG_TWO}, {}};
  // The hook runs inside the question, so its pushes reach the session while it is still waiting
  // for that very answer.
  service->when_asked = [&](const std::string& line) {
    if (line == "getDiff 7") service->Push("synca", too_long_two);
    if (line.starts_with("getState")) service->Push(Make(service->last_seq, service->last_seq));
  };
  Add("a", 70, {70000});
  Session session(user.path, service, receivers);
  service->last_seq = 4;
  // Two pages are refused, so the session has to ask again by itself until it has 4. The push was
  // answered with 200 long before that.
  service->refusals = 2;
  EXPECT_EQ(service->Push("synca", too_long).get(), 200);
  heard.With(" 4", 1);  // though nothing more is pushed

  // The service has seen somebody who was too far behind. He has caught up when he gets to hear it.
  service->last_seq = 10;
  // Behind 4 come the pages 5 to 7 and 8 to 10. The question for the second sets off the "too
  // long" push, which is handled when 10 has been reached; that is why no state is asked for.
  EXPECT_EQ(service->Push(Make(10, 10)).get(), 500);
  heard.With(" 10", 1);
  EXPECT_EQ(service->Push(Make(11, 11)).get(), 200);
  ExpectHeard(1, 11);
  EXPECT_TRUE(service->asked.With("getState").empty());

  // Now he is, and gets a push while he asks how far the service is.
  service->last_seq = 900;
  // The state already counts 900, which is also pushed during the question. Moving the point to
  // 900 must not make the session drop that push as old, or its object would never be heard.
  EXPECT_EQ(service->Push("synca", too_long_two).get(), 200);
  heard.With(" 900", 1);

  // The same behind a loss of the service's state, when it counts anew.
  heard.Clear();
  // The state is now behind the user's own point. It has to be taken over all the same, or the
  // pushes that count from the start would pass for old ones.
  service->last_seq = 5;
  EXPECT_EQ(service->Push("synca", too_long_two).get(), 200);
  heard.With(" 5", 1);
}

TEST_F(Sync, AsksAgainForAsLongAsItHasTo) {
  const nolmidl::SyncPushModel too_long_two{{}, Extra{Extra::TYPE_TOO_LONG_TWO}, {}};
  service->when_asked = [&](const std::string& line) {
    if (line.starts_with("getState")) service->Push(Make(23, 23));  // while there is no state
    // Runs before the page is made, so the answer to this question already holds 22 and 23.
    if (line == "getDiff 21") service->last_seq = 23;
  };
  Add("a", 70, {70000});
  Session session(user.path, service, receivers, {}, 200ms);
  service->last_seq = 21;
  // All pages fail until the task below lifts the refusal after 800 ms, which is several retry
  // intervals later.
  service->refusals = 1'000'000;
  for (int n = 2; n <= 21; ++n) service->Push(Make(n, n));  // each of which asks in vain
  session.threads.sync.loop()->Post([this] { service->refusals = 0; }, 800ms);
  heard.With(" 21", 1);  // though nothing more is pushed

  // He catches up before he can ask once more how far the service is, and must not be taken past anything.
  service->last_seq = 0;
  service->Push("synca", too_long_two);
  heard.With(" 23", 1);
  std::promise<void> later;
  // Longer than the retry interval of 200 ms, so a second getState would have been noted by now.
  // Its answer could move the point past objects that were never heard.
  session.threads.sync.loop()->Post([&] { later.set_value(); }, 300ms);
  later.get_future().wait();
  EXPECT_EQ(service->asked.With("getState").size(), 1u);
}

TEST_F(Sync, SparesAServiceThatHasJustFailedTheQuestionsOfABusyRoom) {
  Add("a", 70, {70000});
  Session session(user.path, service, receivers, {}, 1h);
  service->last_seq = 21;
  service->refusals = 1;
  // 1 is missing, so each push is a gap. Only the first one asks; after its refusal the other
  // nineteen are turned down without a question, as the next try is an hour away.
  for (int n = 2; n <= 21; ++n) EXPECT_EQ(service->Push(Make(n, n)).get(), 500);
  EXPECT_EQ(service->asked.With("getDiff").size(), 1u);
  service->Push("synca", {{}, Extra{Extra::TYPE_TOO_LONG}, {}});  // who says so wants to be asked
  heard.With(" 21", 1);
  service->last_seq = 23;
  // The last question succeeded, so the pause is over and the gap at 22 is asked for at once.
  service->Push(Make(23, 23));
  heard.With(" 23", 1);
}

TEST_F(Sync, AsksSoonForWhatIsPushedBehindAFailedQuestion) {
  Add("a", 70, {70000});
  Session session(user.path, service, receivers, {}, 30s);
  service->page_size = 200;
  // The pushes begin one behind the first missing object, so the refused question is followed by
  // more gaps. They must bring the next question well before the 30 seconds of the timer, but not
  // at once.
  for (const auto& [first, last] : {std::pair(2, 21), {23, 200}}) {  // also more than may wait
    service->last_seq = last;
    service->refusals = 1;
    const auto begin = std::chrono::steady_clock::now();
    for (int n = first; n <= last; ++n) service->Push(Make(n, n));
    heard.With(Concat(" ", last), 1);
    const auto passed = std::chrono::steady_clock::now() - begin;
    EXPECT_GT(passed, 2s);
    EXPECT_LT(passed, 15s) << "the timer has asked";
  }
}

TEST_F(Sync, HandsEachHandlerItsShareUntilItTakesIt) {
  // Objects 1, 2 and 4 are for one, 3 is for the other. The first try of each package fails.
  std::atomic<int> tries = 0;
  // Counts the answers of this handler over all packages: the first one fails, the later ones
  // succeed.
  const auto second_try = [&](const Handler::Ack& ack) {
    ++tries > 1 ? ack->OnSuccess() : ack->OnFailed("busy");
  };
  Add("a", 70, {1, 2, 3, 4});
  // Registered after "a", so it takes object type 3 away from it. The order of the objects is
  // kept, which splits the share of "a" into 1 and 2, then 4.
  Add("b", 70, {3}, second_try);
  Add("c", 71, {1}, kFails);
  Package package = Make(1, 6);
  for (std::int32_t i = 0; i < 6; ++i) package.data.value[i].objectType = i + 1;  // nobody takes 5 and 6
  package.data.value.push_back({1, std::string("x"), 71, {}});
  package.data.value.push_back({1, std::string("lost"), 72, {}});
  {
    Session session(user.path, service, receivers);
    EXPECT_EQ(service->Push(package).get(), 200);
    heard.With("a 4", 2);
    // "c" fails each time and is called four times, the first try and three more, before the
    // object is given up.
    heard.With("c x", 4);
    // Its object type 70000 has no handler yet. In the next session "d" takes that type, so 7
    // would be heard there if it had been left in the store.
    EXPECT_EQ(service->Push(Make(7, 7)).get(), 200);
  }
  // A failure of "b" brings back the whole package, also the parts that "a" had taken.
  EXPECT_EQ(heard.With("a "), (std::vector<std::string>{"a 1 2", "a 4", "a 1 2", "a 4"}));
  EXPECT_EQ(heard.With("b "), (std::vector<std::string>{"b 3", "b 3"}));
  heard.Clear();
  Session session(user.path, service, receivers);
  Add("d", 70, {70000});
  EXPECT_EQ(service->Push(Make(8, 8)).get(), 200);
  heard.With("d 8", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"d 8"})) << "what was taken or given up is gone";
}

TEST_F(Sync, WaitsForNobodyWhoIsSilent) {
  SyncOptions options;
  options.data_timeout = options.close_timeout = 50ms;
  std::vector<Handler::Ack> kept;
  Add("a", 70, {70000}, [&](const Handler::Ack& ack) { kept.push_back(ack); });
  Add("b", 71, {70000});
  Add("c", 10001, {70000}, [&](const Handler::Ack& ack) { kept.push_back(ack); });
  Add("d", 10001, {10001}, kFails);
  Session session(user.path, service, receivers, options);
  EXPECT_EQ(service->Push(Make(1, 1)).get(), 200);
  EXPECT_EQ(service->Push(Make(2, 2)).get(), 200);
  Package other = Make(3, 3);
  // The object for 71 lies behind two of 70 whose handler is silent, and must reach "b" all the
  // same.
  other.data.value[0].bizType = 71;
  EXPECT_EQ(service->Push(other).get(), 200);
  heard.With("b 3", 1);
  session.usage->journal.With(
      "quorva_sync quorva_error 8 handle data callback timeout:millis=50,biz_type=70,tag=a", 1);

  // Nothing is kept of "para": its handlers answer the push, or the long link does when they are silent.
  Package once = Make(1, 2);
  EXPECT_EQ(service->Push("para", {once, Extra{Extra::TYPE_TOO_LONG}, {}}).get(), 200);
  auto silence = service->Push("para", {once, {}, nolmidl::SyncExtensionModel{0, 0, 0, true}});
  heard.With("c 1 2 failover", 1);
  // Twice the data timeout goes by without an answer: for a push whose objects aren't stored, the
  // timeout doesn't speak for the handler.
  EXPECT_EQ(silence.wait_for(100ms), std::future_status::timeout);
  kept.back()->OnSuccess();
  // Only the first answer of an ack counts. If the second were passed on, it would set the same
  // promise twice.
  kept.back()->OnFailed("too late");
  EXPECT_EQ(silence.get(), 200);
  for (auto& item : once.data.value) item.objectType = 10001;
  EXPECT_EQ(service->Push("para", {once, {}, {}}).get(), 500);
  for (auto& item : once.data.value) item.objectType = 1;
  EXPECT_EQ(service->Push("para", {once, {}, {}}).get(), 200) << "nobody wants it";

  // 2 waits behind 1 for as long as the handler is silent. An answer that comes after the timeout
  // still lets it through.
  EXPECT_EQ(heard.With("a "), (std::vector<std::string>{"a 1"}));
  kept.front()->OnSuccess();
  heard.With("a 2", 1);
}

TEST_F(Sync, GivesAnObjectTypeToWhomWasRegisteredLast) {
  // A handler that throws when asked for its types gets nothing, and must not keep "b" from object
  // type 1, though it was registered later.
  struct Thrower final : Handler {
    using Handler::Handler;
    std::vector<std::int32_t> OnSupportTypes() override { throw std::runtime_error("no types"); }
  };
  // Without a name it still gets its objects.
  struct Nameless final : Handler {
    using Handler::Handler;
    std::string OnGetTag() override { throw std::runtime_error("no tag"); }
  };
  const auto first = Add("a", 10001, {1, 2});
  Add("b", 40, {1});  // "para" has both business types
  receivers->AddSyncDataHandler(40,
                                std::make_shared<Thrower>("c", heard, std::vector<std::int32_t>{1}, kTakes));
  receivers->AddSyncDataHandler(40,
                                std::make_shared<Nameless>("d", heard, std::vector<std::int32_t>{3}, kTakes));
  Session session(user.path, service, receivers);
  Package package = Make(1, 3);
  for (std::int32_t i = 0; i < 3; ++i) package.data.value[i].objectType = i + 1;
  EXPECT_EQ(service->Push("para", {package, {}, {}}).get(), 200);
  heard.With("d 3", 1);
  // Registering a handler again makes it the last one, so "a" wins object type 1 back from "b".
  receivers->AddSyncDataHandler(10001, first);
  EXPECT_EQ(service->Push("para", {package, {}, {}}).get(), 200);
  heard.With("d 3", 2);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"b 1", "a 2", "d 3", "a 1 2", "d 3"}));
}

TEST_F(Sync, CanAskBeforeItDiscardsAndAnswerForTheSilent) {
  SyncOptions options;
  // The first failure is final, so the listener is asked whether the object may be discarded right
  // after it.
  options.max_retry_count = 0;
  options.asks_before_discard = options.answers_for_silent = true;
  options.data_timeout = 20ms;
  std::vector<Handler::Ack> kept;
  receivers->AddSyncBizEventListener(70, Add("a", 70, {1}, kFails));
  Add("b", 70, {70000}, [&](const Handler::Ack& ack) { kept.push_back(ack); });
  Session session(user.path, service, receivers, options);
  Package package = Make(1, 1);
  package.data.value[0].objectType = 1;
  EXPECT_EQ(service->Push(package).get(), 200);
  EXPECT_EQ(service->Push(Make(2, 2)).get(), 200);
  heard.With("b 2", 1);
  // "b" never answered for 2. It counts as answered after 20 ms, so 3 is neither held back nor is
  // 2 heard twice.
  EXPECT_EQ(service->Push(Make(3, 3)).get(), 200);
  heard.With("b 3", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a 1", "a gives up 1", "b 2", "b 3"}));
}

TEST_F(Sync, GoesOnFromTheStateOfTheServiceWhenTooMuchIsMissing) {
  Begin(10);
  const auto handler = Add("a", 70, {70000});
  for (const std::string topic : {"sync", "synca"}) receivers->AddSyncTopicEventListener(topic, handler);
  receivers->AddSyncBizEventListener(70, handler);
  // Waits for the last line expected and then compares the whole journal, so an extra line ahead
  // of it is noticed too.
  const auto heard_of = [&](nolmidl::SyncPushModel push, std::vector<std::string> lines,
                            const std::string& topic = "synca") {
    heard.Clear();
    EXPECT_EQ(service->Push(topic, std::move(push)).get(), 200);
    heard.With(lines.back(), 1);
    EXPECT_EQ(heard.Lines(), lines);
  };
  {
    SyncOptions options;
    options.max_question_retries = 0;  // each question is put once
    Session session(user.path, service, receivers, options);
    service->last_seq = 1000;
    // 10 is the time of the point the user had before the state of the service replaced it.
    heard_of({{}, Extra{Extra::TYPE_TOO_LONG_TWO}, {}}, {"a start", "a too long since 10", "a end 1"});
    EXPECT_EQ(service->asked.With("", 2), (std::vector<std::string>{"getState 30,31;10;10;center,1",
                                                                    "ackDiff 3000,3001;1000;1000;center,2"}));
    // Without a state the question fails, and so there is a start and an end but no word of "too
    // long". The point stays at 1000, which is why 1001 follows on below.
    service->last_seq = 0;
    heard_of({{}, Extra{Extra::TYPE_TOO_LONG_TWO}, {}}, {"a start", "a end 1"});
    // The flag for more opens a sync that stays open until a package without it comes. 1003, which
    // comes alone, is no sync and has neither start nor end.
    heard_of({Make(1001, 1001, true), {}, {}}, {"a start", "a 1001"});
    heard_of({Make(1002, 1002), {}, {}}, {"a 1002", "a end 0"});
    heard_of({Make(1003, 1003), {}, {}}, {"a 1003"});
    Package nothing{1, 1, 1, 1, false, {}, 1, {}, {}};
    heard_of({nothing, {}, {}}, {"a start", "a end 0"}, "sync");
  }
  Session session(user.path, service, receivers);
  // 3009 is three times 1003. The tag still comes from the state, since the packages bring none.
  EXPECT_EQ(session.service->GetSyncPoint("synca"), "3009,3010;1003;1003;center,2");
}

TEST_F(Sync, TellsThatTooMuchWasMissedThoughAnotherSyncEndsTogetherWithThatOne) {
  std::promise<Handler::Ack> late;
  const auto handler = Add("a", 70, {70000});
  // With no object types it gets no data. Its answer to "too long" is held back until the test
  // gives it.
  const auto listener = Add("b", 70, {}, [&](const Handler::Ack& ack) { late.set_value(ack); });
  receivers->AddSyncTopicEventListener("synca", handler);
  receivers->AddSyncBizEventListener(70, listener);
  Session session(user.path, service, receivers);
  service->last_seq = 1;
  EXPECT_EQ(service->Push("synca", {{}, Extra{Extra::TYPE_TOO_LONG_TWO}, {}}).get(), 200);
  service->asked.With("ackDiff", 1);
  // Opens a second sync while the first still waits for the listener; the push of 3 would end it.
  EXPECT_EQ(service->Push(Make(2, 2, true)).get(), 200);
  EXPECT_EQ(service->Push(Make(3, 3)).get(), 200);
  late.get_future().get()->OnSuccess();
  heard.With("a end", 1);
  // There is one start and one end for both, and the end has to carry the 1 of the sync that was
  // too long.
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a start", "b too long since 0", "a 2 3", "a end 1"}));
}

TEST_F(Sync, DoesNotBeginAnewWhenFileDescriptorsAreShort) {
  Begin(10);
  { Session session(user.path, service, receivers); }
  const SyncThreads threads;
  // Only the value that lets the loop begin. Each round allows one descriptor more, until Open has
  // enough; a shortage must always be told as SQLITE_NOMEM and not as damage.
  int code = SQLITE_NOMEM;
  for (std::size_t few = 0; code == SQLITE_NOMEM; ++few) {
    SCOPED_TRACE(few);
    // New in each round, so that a subscription from an earlier round can't hide that a failed
    // Open has subscribed.
    const auto rpc = std::make_shared<Service>();
    WQXSyncServiceImpl sync(std::make_shared<const SyncUser>(SyncUser{
                                threads.sync.loop(), threads.calls.loop(), rpc, [] { return nullptr; }}),
                            {{"synca", 70, "room", 0}});
    {
      const FewDescriptors left(few);
      code = sync.Open(user.path, "", nullptr);
    }
    if (code != 0) {
      EXPECT_ANY_THROW(rpc->Push(Make(11, 11))) << "subscribed already";
      // The same object can be opened after the failure, and the point below must be the old one,
      // not that of a new user.
      EXPECT_EQ(sync.Open(user.path, "", nullptr), 0);
    }
    EXPECT_EQ(sync.GetSyncPoint("synca"), "30,31;10;10;center,1");
    sync.Close();
  }
  EXPECT_EQ(code, 0);
}

TEST_F(Sync, LivesOnWhenTheDiskFails) {
  Handler::Ack kept;
  // Empties the variable before it answers, because the answer brings the next object, whose ack
  // is stored in the same place.
  const auto take = [&] { std::exchange(kept, nullptr)->OnSuccess(); };  // and then the next one comes
  std::function<void(Handler::Ack)> answer = [&](const Handler::Ack& ack) { kept = ack; };
  Add("a", 70, {70000}, [&](const Handler::Ack& ack) { answer(ack); });
  Add("b", 71, {70000});
  Add("c", 72, {70000});
  SyncOptions options;
  options.close_timeout = 60s;  // the machine may be slow
  Package both = Make(2, 3), own = Make(1, 1);
  // 2 is for "a", which still holds the ack of 1, and 3 is for "b", which is free.
  both.data.value[1].bizType = 71;
  own.data.value[0].bizType = 72;
  std::future<int> pushed;
  {
    Session session(user.path, service, receivers, options, 1h);  // only pushes and the end try again
    EXPECT_EQ(service->Push(Make(1, 1)).get(), 200);
    heard.With("a 1", 1);
    EXPECT_EQ(service->Push("own", {own, {}, {}}).get(), 200) << "for which the store has no place";
    const auto point = nolm::base::ReadFile(user.path + "/sync/synca");
    auto full = std::make_unique<FullDisk>();
    // What can't be stored goes straight to the handlers, and the push is answered only when they
    // are through. 3 is heard at once, while 2 has to wait until 1 is answered.
    pushed = service->Push(both);
    heard.With("b 3", 1);
    EXPECT_EQ(heard.Count("a 2"), 0u) << "whose turn hasn't come";
    take();
    heard.With("a 2", 1);
    // Still the point of 1: the package is neither stored nor taken completely.
    EXPECT_EQ(session.service->GetSyncPoint("synca"), "3,4;1;1;center,1");
    // One failure fails the push, so the service keeps it and pushes it again.
    std::exchange(kept, nullptr)->OnFailed("busy");
    EXPECT_EQ(pushed.get(), 500);
    EXPECT_EQ(session.usage->journal.With("quorva_sync quorva_error 5").size(), 1u);

    pushed = service->Push(both);
    heard.With("a 2", 2);
    // 2 has been heard but not answered, so the point in the file must not move yet.
    EXPECT_EQ(nolm::base::ReadFile(user.path + "/sync/synca"), point);
    full = nullptr;
    // The session is being closed when this runs. Close has to wait for the answer, or the push
    // would be left without one.
    session.threads.sync->Post(take, 100ms);  // while he is leaving
  }
  EXPECT_EQ(pushed.get(), 200);
  heard.Clear();
  options.max_retry_count = 1000;
  options.answer_timeout = 50ms;
  Session session(user.path, service, receivers, options);
  // Nine is three times 3: the answer given during the end has still moved the point.
  EXPECT_EQ(session.service->GetSyncPoint("synca"), "9,10;3;3;center,1");
  EXPECT_EQ(service->Push(Make(4, 4)).get(), 200);
  heard.With("a 4", 1);
  {
    const FullDisk full;
    // "a" holds the ack of 4, so 5 can neither be stored nor reach its handler within the 50 ms.
    EXPECT_EQ(service->Push(Make(5, 5)).get(), 500) << "its turn doesn't come in time";
    // 4 is taken, but on a full disk its row can't be removed. It must not be heard again because
    // of that, as the two lines below show.
    take();
    session.usage->journal.With("quorva_sync quorva_error 5 biz ack failed:topic=synca,biz_type=70", 1);
  }
  EXPECT_EQ(service->Push(Make(5, 5)).get(), 200);
  heard.With("a 5", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a 4", "a 5"}));

  EXPECT_EQ(service->Push(Make(6, 6)).get(), 200);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open((user.path + "/database/sync.sqlite").c_str(), &other), SQLITE_OK);
  sqlite3_busy_timeout(other, 3000);
  // A second connection hides the table, so the statements of the session fail though the disk is
  // fine. The busy timeout is for the moments at which the session holds the lock.
  EXPECT_EQ(sqlite3_exec(other, "ALTER TABLE synca RENAME TO hidden", nullptr, nullptr, nullptr), SQLITE_OK);
  answer = kTakes;
  // Releases 5, whose row can't be found now. Once the table is back, the session must go on by
  // itself to 6, which lies in the store.
  take();
  session.usage->journal.With("quorva_sync quorva_error 5", 2);
  EXPECT_EQ(sqlite3_exec(other, "ALTER TABLE hidden RENAME TO synca", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  heard.With("a 6", 1);  // though nothing more is pushed
}

TEST_F(Sync, HearsWhatCanBeHadOfADamagedStoreAndThenEveryPush) {
  std::vector<SyncDataObject> waiting(100);
  // Even ones are for 70, odd ones for 71. All but the first two are long, so that the rows fill
  // several pages and damage to one page leaves the first two readable.
  for (std::size_t i = 0; i < waiting.size(); ++i) {
    waiting[i].biz_type = 70 + i % 2;
    waiting[i].object_type = 70000;
    waiting[i].data = Concat("old", i, std::string(i > 1 ? 200 : 0, '.'));
  }
  {
    SyncPlusDatabaseImpl store(user.path, "");
    ASSERT_EQ(store.Open(), 0);
    ASSERT_TRUE(store.Put("synca", waiting));
  }
  const std::string file = user.path + "/database/sync.sqlite";
  // The store is closed by now, so SQLite has moved the rows from the log into this file.
  std::string bytes = nolm::base::ReadFile(file).value();
  constexpr std::size_t kPage = 4096;
  // Dividing and multiplying rounds down to the start of the page that holds "old50"; that page is
  // overwritten as a whole.
  bytes.replace(bytes.find("old50") / kPage * kPage, kPage, kPage, 'x');
  ASSERT_TRUE(nolm::base::ReplaceFile(file, bytes));

  Add("a", 70, {70000});
  Add("b", 71, {70000});
  Session session(user.path, service, receivers);
  for (int n = 1; n <= 3; ++n) EXPECT_EQ(service->Push(Make(n, n)).get(), 200);
  heard.With("b old1", 1);
  heard.With("a 3", 1);
  std::string all;
  // Keeps the five characters behind the name: of the bundle of old objects only its first, "
  // old0", and of a new push its whole number. How many more were saved isn't compared.
  for (const auto& line : heard.With("a ")) all += line.substr(1, 5);
  EXPECT_EQ(all, " old0 1 2 3");
}

// The service has been told that nobody took it, but its handler is still at it.
TEST_F(Sync, EndsNoSyncBeforeAHandlerIsThroughWithWhatCouldNotBeStored) {
  std::vector<Handler::Ack> kept;
  const auto handler = Add("a", 70, {70000}, [&](const Handler::Ack& ack) { kept.push_back(ack); });
  receivers->AddSyncTopicEventListener("synca", handler);
  SyncOptions options;
  options.answer_timeout = 50ms;
  Session session(user.path, service, receivers, options);
  {
    const FullDisk full;
    // The flag for more opens a sync. The package can't be stored, so it goes to the handler
    // directly, and the push fails because the handler doesn't answer.
    do EXPECT_EQ(service->Push(Make(1, 1, true)).get(), 500);
    while (heard.Count("a 1") == 0);  // its time may be over before the handler is called
  }
  // Holds 1 again and closes the sync. The disk works now, so the package is stored and the push
  // is answered though the handler still has the first 1.
  EXPECT_EQ(service->Push(Make(1, 2)).get(), 200);
  // A second push is handled behind the first, so an end told too early would already be in the
  // journal, ahead of "a 1 2".
  EXPECT_EQ(service->Push(Make(1, 2)).get(), 200) << "behind the end, if there was one";
  kept.front()->OnSuccess();
  heard.With("a 1 2", 1);
  kept.back()->OnSuccess();
  heard.With("a end 0", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a start", "a 1", "a 1 2", "a end 0"}));
}

TEST_F(Sync, KeepsTheRestOfWhatCameWhileTheDiskWasFull) {
  Handler::Ack kept;
  std::function<void(Handler::Ack)> answer = [&](const Handler::Ack& ack) { kept = ack; };
  Add("a", 70, {70000}, [&](const Handler::Ack& ack) { answer(ack); });
  Add("b", 71, {70000});
  Package both = Make(2, 3);
  both.data.value[1].bizType = 71;
  {
    SyncOptions options;
    options.close_timeout = 60s;  // the machine may be slow
    Session session(user.path, service, receivers, options, 1h);
    EXPECT_EQ(service->Push(Make(1, 1)).get(), 200);
    heard.With("a 1", 1);
    {
      const FullDisk full;
      // 3 goes to "b" at once, and 2 has to wait for the answer to 1. The service gets no success
      // for either yet.
      service->Push(both);
      heard.With("b 3", 1);
    }
    // The answer to 1 comes while the session closes and the disk has room again, so 2 can still
    // be stored.
    session.threads.sync->Post([&] { std::exchange(kept, nullptr)->OnSuccess(); }, 100ms);  // while he leaves
  }
  answer = kTakes;
  Session session(user.path, service, receivers);
  // The service pushes both once more. 2 is in the store and 3 has been taken, so neither may be
  // heard from this push: "a 2-" comes from the store.
  EXPECT_EQ(service->Push(both).get(), 200);
  EXPECT_EQ(service->Push(Make(4, 4)).get(), 200);
  heard.With("a 4", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a 1", "b 3", "a 2-", "a 4"}));
}

TEST_F(Sync, KeepsWhatNobodyHasTakenForTheNextTime) {
  {
    // With no receivers at all the objects can only be stored, and the pushes are answered with
    // 200 all the same.
    Session session(user.path, service, nullptr);  // the user is about to leave
    EXPECT_EQ(service->Push(Make(1, 2)).get(), 200);
    EXPECT_EQ(service->Push("synca", {Make(3, 3), {}, nolmidl::SyncExtensionModel{1, {}, {}, {}}}).get(),
              200);
  }
  // Hears the objects but never answers, so they must stay in the store beyond the end of its
  // session.
  Add("a", 70, {70000}, [](const Handler::Ack&) {});
  { Session session(user.path, service, receivers, {}, 60s); }  // no second try
  // Registered later, it takes the object type from "a". It hears all three in the first of the
  // two sessions below, and the second must find nothing left.
  Add("b", 70, {70000});
  { Session session(user.path, service, receivers); }
  { Session session(user.path, service, receivers); }
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a 1- 2- 3-", "b 1- 2- 3-"}));
}

// The next session may take another road, and the service counts them as heard.
TEST_F(Sync, HandsOverWhatIsStoredBeforeItEnds) {
  SyncOptions options;
  options.close_timeout = 60s;  // the machine may be slow
  std::promise<void> blocked;
  // Holds the first object until the promise is set. std::function needs a callable that can be
  // copied, hence the shared future.
  Add("a", 70, {70000}, [go = blocked.get_future().share()](const Handler::Ack& ack) {
    go.wait();
    ack->OnSuccess();
  });
  auto session = std::make_unique<Session>(user.path, service, receivers, options);
  for (int n = 1; n <= 3; ++n) EXPECT_EQ(service->Push(Make(n, n)).get(), 200);
  // Ends the session on another thread, as the end can't finish before the handler is let go.
  const auto end = std::async(std::launch::async, [&session] { session = nullptr; });
  std::this_thread::sleep_for(100ms);  // it begins to end while the first is being heard
  blocked.set_value();
  end.wait();
  ExpectHeard(1, 3);
}

// A process may be killed between the objects, which are in the store then, and the file of their point.
TEST_F(Sync, HearsNothingTwiceWhenAKillHasKeptThePointBack) {
  const std::string file = user.path + "/sync/synca";
  Begin(10);
  const std::string before = nolm::base::ReadFile(file).value();
  // After each session the old file is put back, as if the process had been killed before it was
  // written. 12 is then pushed to a session whose file says 10. It passes for the next one only if
  // the session sees from the store that it has 11.
  for (const int next : {11, 12}) {
    {
      Session session(user.path, service, nullptr);
      EXPECT_EQ(service->Push(Make(next, next)).get(), 200);
    }
    nolm::base::ReplaceFile(file, before);
  }
  Add("a", 70, {70000});
  Session session(user.path, service, receivers);
  // Already in the store, so it is answered but not heard a second time.
  EXPECT_EQ(service->Push(Make(12, 12)).get(), 200);
  EXPECT_EQ(service->Push(Make(13, 13)).get(), 200);
  heard.With(" 13", 1);
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"a 11- 12-", "a 13"}));
}

// Pushes bursts up to an object, of which some are lost, come twice or too late, and waits for the last one.
void Live(const std::string& folder, int last, std::function<void(int)> hear) {
  std::promise<void> all;
  struct Ear final : Handler {
    using Handler::Handler;
    // Tells the number before it answers. A kill between the two can bring an object again, but
    // can't lose one.
    void OnReceived(const std::vector<WQXSyncData>& items, const WQXSyncDataExtend&,
                    const Ack& ack) override {
      for (const auto& item : items) hear(std::stoi(item.data));
      ack->OnSuccess();
    }
    std::function<void(int)> hear;
  };
  Journal journal;
  const auto ear = std::make_shared<Ear>("ear", journal, std::vector<std::int32_t>{70000}, kTakes);
  ear->hear = [&](int n) {
    hear(n);
    // The last object may be heard only once, as a second time would set the promise again and
    // throw.
    if (n == last) all.set_value();
  };
  const auto receivers = std::make_shared<SyncReceivers>();
  receivers->AddSyncDataHandler(70, ear);
  const auto service = std::make_shared<Service>();
  SyncOptions options;
  options.rest = 1ms;
  Session session(folder, service, receivers, options);
  std::mt19937 random(last);
  std::vector<Package> late;
  // Goes on behind the point that the session has read, so a process that follows a killed one
  // pushes only what is still missing by that point.
  for (int n = session.service->GetSupportSyncContext().topics.value["synca"].seq.value + 1; n <= last;) {
    const int end = std::min<int>(last, n + random() % 20);
    // Set before the push, so that a question about a gap can be answered up to this burst.
    service->last_seq = end;
    const Package burst = Make(n, end);
    // 0 holds the burst back for later, 1 loses it, 2 pushes it twice, 3 pushes it and then the
    // late ones, 4 pushes it once. The last burst always gets 3: a gap shows only when something
    // behind it arrives.
    const unsigned fate = end == last ? 3 : random() % 5;
    if (fate == 0) late.push_back(burst);
    if (fate > 1) service->Push(burst);
    if (fate == 2) service->Push(burst);
    if (fate == 3)
      for (const Package& package : late) service->Push(package);
    n = end + 1;
    std::this_thread::sleep_for(300us);
  }
  all.get_future().wait();
}

TEST_F(Sync, LosesNothingWhenPushesAreLostAndProcessesKilled) {
  std::vector<int> heard, expected(300);
  Live(user.path, 300, [&](int n) { heard.push_back(n); });
  std::iota(expected.begin(), expected.end(), 1);
  EXPECT_EQ(heard, expected);

  // What a handler had taken may come again after a kill, and nothing may be left out.
  std::mt19937 random(1);
  int next = 301, missing = 0;
  for (int round = 0; round <= 20; ++round) {
    // Twenty rounds aim a thousand objects further and are there to be killed; the last one aims
    // only a hundred further and runs to its end.
    const int last = next + (round < 20 ? 1000 : 100);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      // What is in the pipe outlives the process, so the parent still reads each number that was
      // heard before the kill.
      Live(user.path, last, [&](int n) { EXPECT_EQ(write(ends[1], &n, sizeof n), 4); });
      _exit(0);
    }
    // While the parent held this end open, read would never report the end of the pipe, and the
    // loop would not finish.
    close(ends[1]);
    int patience = 1 + random() % 30;
    // next is one behind the highest number heard so far. A repeated number leaves it alone.
    for (int n; read(ends[0], &n, sizeof n) == sizeof n; next = std::max(next, n + 1)) {
      // With a next of 305, hearing 307 means that 305 and 306 were left out, and counts once;
      // hearing 303 again is allowed.
      missing += n > next;
      if (--patience > 0 || round == 20) continue;
      // The pause varies the point at which the kill strikes. Numbers still in the pipe are read
      // afterwards and kill again, which does no harm: the child keeps its process id until
      // waitpid.
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
      kill(child, SIGKILL);
    }
    close(ends[0]);
    waitpid(child, nullptr, 0);
    if (round == 20) {
      EXPECT_GT(next, last);
    }
  }
  EXPECT_EQ(missing, 0);
}

}  // namespace
}  // namespace tessmar::wqx
