// What becomes of single requests between their caller and the wire, and what is recorded of them.
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "nolm/ryx/message_filter.h"
#include "nolm/ryx/push_listener.h"
#include "tests/nolm/ryx/fake_server.h"
#include "tests/nolm/ryx/owner.h"

using namespace nolm::ryx;
namespace base = nolm::base;

namespace {

// Nothing runs until a test calls Start, so it can put its own handler, settings, filters or
// waiting requests in place first.
struct TransactionTest : testing::Test {
  TransactionTest() { agent->set_delegate(owner); }

  FakeServer server;  // outlives the agent
  const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
  const std::shared_ptr<UserAgent> agent = CreateUserAgent("mark");
};

TEST_F(TransactionTest, AnOutcomeMaySendItsRequestAgain) {
  // Sends the same request with the same context from within its failure, so one text collects the
  // outcomes of all attempts.
  struct Persistent : Outcomes, std::enable_shared_from_this<Persistent> {
    void OnFailure(const std::shared_ptr<Request>& request,
                   const std::shared_ptr<Response>& response) override {
      Outcomes::OnFailure(request, response);
      agent->SendRequest(request, shared_from_this());
    }
    // Raw, so that the context doesn't keep the agent alive. It has to be set before the first
    // send.
    UserAgent* agent;
  };
  std::atomic<int> frames = 0;
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    // Registrations don't count, as the uri is compared first. Frames 1 and 2 get a 500 and frame
    // 3 goes on to the 200; 4, 5 and 6 do the same for the second context.
    if (request.uri == "/r/a" && ++frames % 3 != 0) return link->Reply(request, 500);
    FakeServer::Answer(link, frame);
  };
  agent->Start(true);
  for (const bool on_session_loop : {false, true}) {
    const auto context = std::make_shared<Persistent>();
    context->agent = agent.get();
    context->inner_callback = on_session_loop;
    agent->SendRequest(std::make_shared<Request>("/r/a"), context);
    EXPECT_TRUE(Eventually([&] { return context->text() == "500 ; 500 ; 200 "; })) << context->text();
  }

  // The same with a handler that reads a model.
  std::atomic<int> answers = 0;
  std::shared_ptr<RequestContext> handler;
  const auto request = std::make_shared<Request>("/r/b");
  request->body = "\x80";
  // The lambda takes handler by reference, so it can name the very handler that is being made
  // here.
  handler = std::make_shared<RequestHandler<RpcRegModel>>(
      [&](const RpcRegModel&) {
        // The hundredth answer sends nothing more, so exactly 100 requests go out.
        if (++answers < 100) agent->SendRequest(request, handler);
      },
      nullptr);
  agent->SendRequest(request, handler);
  EXPECT_TRUE(Eventually([&] { return answers == 100; }));
}

TEST_F(TransactionTest, ATakenIdIsReplaced) {
  std::vector<std::shared_ptr<Outcomes>> outcomes;
  agent->Start(false);
  for (int i = 0; i < 3; ++i) {
    const auto request = std::make_shared<Request>("/r/a");
    // All three wait with the same id at once, since the agent doesn't run yet. Were two of them
    // to keep it, an answer could reach the wrong outcome, and some text would stay empty or get a
    // second entry.
    request->mid = {"taken", 0};
    agent->SendRequest(request, outcomes.emplace_back(std::make_shared<Outcomes>()));
  }
  agent->StartAutoRun();
  for (const auto& outcome : outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
}

TEST_F(TransactionTest, FiltersSeeEveryFrameInTheirOrder) {
  struct Filter : MessageFilter {
    using MessageFilter::MessageFilter;
    void ProcessRequest(const std::shared_ptr<Request>& request,
                        const std::shared_ptr<RequestContext>&) override {
      // Each filter appends its name to what the one before left: "0" becomes "01" and then "012",
      // so the header shows the order.
      if (request->uri == "/r/a") request->SetHeader("sign", request->GetHeaderValueByName("sign") + name());
    }
    void ProcessPush(const std::shared_ptr<Request>& request) override { seen += request->uri; }
    void ProcessResponse(const std::shared_ptr<Response>& response) override { seen += response->body; }
    std::string seen;  // on the session loop
  };
  struct Partial : Outcomes {
    // Notes a partial answer like a final one, so the text shows both in turn: "102 half; 200
    // 012".
    void OnPartialSuccess(const std::shared_ptr<Request>& request,
                          const std::shared_ptr<Response>& response) override {
      Outcomes::OnSuccess(request, response);
    }
  };
  const auto first = std::make_shared<Filter>("1"), second = std::make_shared<Filter>("2");
  EXPECT_FALSE(agent->AddRoutineFilter(nullptr));
  EXPECT_TRUE(agent->AddRoutineFilter(first));
  EXPECT_TRUE(agent->AddRoutineFilter(second));
  server.handler = [](const auto& link, const auto& frame) {
    // The agent's answer to the push comes here too, and must not be cast to a request.
    if (frame->message_type == Message::Type::kResponse) return;
    const auto& request = static_cast<const Request&>(*frame);
    if (request.uri == "/reg") return FakeServer::Answer(link, frame);
    link->SendBytes("RYX /push\nmid:m 0\n\n");
    link->Reply(request, 102, "half");
    link->Reply(request, 200, request.GetHeaderValueByName("sign"));
  };
  agent->Start(true);
  EXPECT_FALSE(agent->AddRoutineFilter(first));
  const auto outcome = std::make_shared<Partial>();
  outcome->headers["sign"] = "0";
  agent->SendRequest(std::make_shared<Request>("/r/a"), outcome);
  EXPECT_TRUE(Eventually([&] { return outcome->text() == "102 half; 200 012"; })) << outcome->text();
  // The answer to the registration, the push, the partial answer and the last one: the second
  // filter is shown partial answers too.
  EXPECT_EQ(second->seen, "\x80/pushhalf012");
}

TEST_F(TransactionTest, AnAnswerMayComeInParts) {
  struct Part {
    std::int32_t number = 0;
  };
  std::vector<std::pair<int, std::string>> parts;  // codes and bodies
  // Reads parts without a lock: they change only when the call before has ended and no request is
  // on its way.
  server.handler = [&](const auto& link, const auto& frame) {
    const auto& request = static_cast<const Request&>(*frame);
    if (request.uri == "/reg") return FakeServer::Answer(link, frame);
    for (const auto& [code, body] : parts) link->Reply(request, code, body);
  };
  agent->Start(true);
  const std::string one = "\x81\x01\x01", two = "\x81\x01\x02", bad = "\xc1";
  // A part that can't be read ends the call with -11, whatever follows: the second case sends four
  // answers, and neither the later part nor the end is heard. The fourth shows that a 500 with an
  // unreadable body ends alike.
  const std::pair<std::vector<std::pair<int, std::string>>, std::string> cases[] = {
      {{{102, one}, {102, two}, {200, one}}, "part 1; part 2; end 1; "},
      {{{102, one}, {102, bad}, {102, two}, {200, one}}, "part 1; error -11; "},
      {{{102, one}, {200, bad}}, "part 1; error -11; "},
      {{{102, one}, {500, bad}}, "part 1; error -11; "},
      {{{200, two}}, "end 2; "}};
  for (const auto& [sent, heard] : cases) {
    parts = sent;
    std::string told;  // its last word is the outcome's
    std::promise<void> ended;
    const auto note = [&](const char* what) {
      return [&told, &ended, what](const Part& part, const auto&, const auto&) {
        told += base::Concat(what, part.number, "; ");
        // The first letter tells "end " from "part ": only the end lets the test go on. A promise
        // may be set once, so a second end would throw.
        if (*what == 'e') ended.set_value();
      };
    };
    SendModel(*agent, "/r/a", Part{},
              std::make_shared<RawRequestHandler<Part>>(note("end "), note("part "),
                                                        [&](const auto& error, const auto&, const auto&) {
                                                          told += "error " + error.code + "; ";
                                                          ended.set_value();
                                                        }));
    ended.get_future().wait();
    EXPECT_EQ(told, heard);
  }
}

TEST_F(TransactionTest, ARepeatedPushBringsItsOwnFrame) {  // which slows the server down until it is taken
  struct Listener : PushListenerBase {
    void OnRecvRequest(const std::shared_ptr<Request>& request) override { frames.insert(request); }
    // Holds the frames, so the address of the first can't be used again for the second. Two
    // entries therefore mean two frames, though their bytes are alike.
    std::set<std::shared_ptr<Request>> frames;
  };
  const auto listener = std::make_shared<Listener>();
  agent->Subscribe("/push", listener);
  agent->Start(true);
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  server.link()->SendBytes("RYX /push\nmid:m 0\n\nRYX /push\nmid:m 0\n\n");
  const auto last = std::make_shared<Outcomes>();
  // Its answer comes on the connection behind both pushes, so they have been delivered by the time
  // it is heard.
  agent->SendRequest(std::make_shared<Request>("/r/a"), last);
  EXPECT_TRUE(Eventually([&] { return last->text() == "200 "; }));
  EXPECT_EQ(listener->frames.size(), 2u);
}

TEST_F(TransactionTest, WhatCameWhileTheProcessStoodStillIsInTime) {
  struct Listener : PushListenerBase {
    void OnRecvRequest(const std::shared_ptr<Request>& request) override { SendResponse(request, 200); }
  };
  Setting::Update([](Setting& setting) { setting.times.push = 1000; });
  server.handler = [](const auto& link, const auto& frame) {
    // The cast makes every return of the lambda void, whatever Post returns.
    if (frame->StartLine() == "RYX /r/late")
      return void(DispatchManager::GetInstance()->network_dispatch_center->Post(
          [=] { FakeServer::Answer(link, frame); }, std::chrono::milliseconds(5700)));
    if (frame->StartLine() != "RYX /r/a") return FakeServer::Answer(link, frame);
    link->SendBytes("RYX /push\nmid:m 0\n\n");
    StandStill(DispatchManager::GetInstance()->session_dispatch_center,
               [=] { FakeServer::Answer(link, frame); });
  };
  agent->Subscribe("/push", std::make_shared<Listener>());
  agent->Start(true);
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  const auto outcome = std::make_shared<Outcomes>(), late = std::make_shared<Outcomes>();
  outcome->timeout = 1000;
  // Its answer leaves 5700 ms after the server got the frame, 1200 more than it may take. It still
  // has to count, because the session loop stood still for part of that time.
  late->timeout = 4500;  // some of it is left when the thread goes on
  agent->SendRequest(std::make_shared<Request>("/r/late"), late);
  agent->SendRequest(std::make_shared<Request>("/r/a"), outcome);
  // The four frames are /reg, /r/late, /r/a and the 200 that answers the push.
  EXPECT_TRUE(Eventually([&] { return outcome->text() != "" && server.seen().size() == 4; }));
  EXPECT_EQ(outcome->text(), "200 ");
  EXPECT_EQ(server.seen().back(), "200") << "the answer to the push";
  EXPECT_TRUE(Eventually([&] { return late->text() != ""; }));
  EXPECT_EQ(late->text(), "200 ");
}

TEST_F(TransactionTest, OnlyWhoeverWaitsForAnEarlierDownloadIsInTime) {
  std::mutex mutex;
  std::vector<std::pair<std::shared_ptr<Link>, std::shared_ptr<Request>>> asked;
  // Each poll takes the lock anew, so the handler can add to the list in between. It returns a
  // copy, which stays good when the list grows.
  const auto ask = [&](std::size_t index) {  // waits for it
    EXPECT_TRUE(Eventually([&] {
      std::lock_guard lock(mutex);
      return asked.size() > index;
    }));
    std::lock_guard lock(mutex);
    return asked.at(index);
  };
  server.handler = [&](const auto& link, const auto& frame) {
    const auto request = std::dynamic_pointer_cast<Request>(frame);
    if (!request || request->uri != "/r/a") return FakeServer::Answer(link, frame);
    std::lock_guard lock(mutex);
    asked.emplace_back(link, request);
  };
  agent->Start(true);
  // Two downloads on a connection, and whose answer has begun to come when it is cut.
  for (const int answered : {-1, 0, 1}) {
    std::atomic<int> in_time[2] = {};
    std::shared_ptr<Outcomes> outcomes[2];
    for (std::size_t i = 0; i < 2; ++i) {
      const auto context = outcomes[i] = std::make_shared<Outcomes>();
      context->site_id = SiteType::DownloadSite;
      context->expect_connect_id = 2;  // the first behind the master
      context->enable_retry = true;
      context->keep_job_alive = [&, i] { ++in_time[i]; };
      agent->SendRequest(std::make_shared<Request>("/r/a"), context);
      // Waiting here makes the index in asked the order of sending.
      ask(i);
    }
    EXPECT_EQ(ask(0).first, ask(1).first);
    if (answered >= 0) ask(0).first->Reply(*ask(answered).second, 102);
    ask(0).first->Close();
    // Both are sent again after the cut and become entries 2 and 3, in whichever order.
    for (const std::size_t again : {2, 3}) ask(again).first->Reply(*ask(again).second, 200);
    for (const auto& outcome : outcomes) EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
    EXPECT_EQ(in_time[0], 0) << answered;
    // Only the second download may be called in time, and once: when the first one's answer had
    // begun, the second was merely waiting behind it. With -1 or 1 the count stays 0.
    EXPECT_EQ(in_time[1], answered == 0) << answered;
    std::lock_guard lock(mutex);
    // The next round counts from 0 again.
    asked.clear();
  }
}

TEST_F(TransactionTest, ATimeoutMayBeAsLongAsANumberCan) {
  agent->Start(false);
  const auto outcome = std::make_shared<Outcomes>();
  // Any present time added to this overflows an int64. A limit that wrapped round would lie in the
  // past and end the request while it still waits.
  outcome->timeout = INT64_MAX;
  agent->SendRequest(std::make_shared<Request>("/r/a"), outcome);
  agent->StartAutoRun();
  EXPECT_TRUE(Eventually([&] { return outcome->text() == "200 "; }));
}

TEST_F(TransactionTest, LeavesARecordOfEveryExchange) {
  // Turns a record into its point and the names of its fields, without the values, which differ
  // from run to run. As a set, records keeps repeated ones once. Fields that begin with nolm_ are
  // left out.
  struct Sink : nolm::service::TraceInterface {
    bool Wants(std::string_view) override { return wants; }
    void CommitStat(const std::string& module, const std::string& point, const Dimensions& dimensions,
                    const std::map<std::string, double>& measures) override {
      std::string record = point + ":";
      for (const auto& [name, value] : dimensions)
        if (!name.starts_with("nolm_")) record += " " + name;
      for (const auto& [name, value] : measures) record += " " + name;
      std::lock_guard lock(mutex);
      if (module == "dt_nolm" && !point.starts_with("ryx_c")) records.insert(record);
    }
    std::atomic<bool> wants = true;
    std::mutex mutex;
    std::set<std::string> records;
  };
  // The second answer finds the push already answered, which leaves the not_find_push_trans
  // record.
  struct Eager : PushListenerBase {
    void OnRecvRequest(const std::shared_ptr<Request>& request) override {
      SendResponse(request, 200);
      SendResponse(request, 200);
    }
  };
  const auto sink = std::make_shared<Sink>();
  agent->set_trace_service(sink);
  agent->Subscribe("/push", std::make_shared<Eager>());
  agent->Start(true);
  ASSERT_TRUE(Eventually([&] { return owner->Heard("status 5"); }));
  // The push is followed by an answer to an id that nobody sent, for the not_find_rpc_trans
  // record.
  server.link()->SendBytes("RYX /push\nmid:m 0\n\n200\nmid:unknown 0\n\n");
  const std::set<std::string> records = {
      "idl_result: biz_error code mid unpack_status uri biz_callback rsp_size unpack_cost",
      "not_find_push_trans: code error_msg is_fore mid retry_type rpc uri "
      "req_size rsq_size rt_pend rt_proc rt_total rt_try",
      "not_find_rpc_trans: error_msg is_fore mid rpc rsq_size status",
      "ryx_transaction: code error_msg is_fore retry_type rpc uri "
      "req_size rsq_size rt_pend rt_proc rt_total rt_try"};
  const auto recorded = [&] {
    std::lock_guard lock(sink->mutex);
    return sink->records;
  };
  EXPECT_TRUE(Eventually([&] { return recorded().size() == records.size(); }));
  EXPECT_EQ(recorded(), records);

  // From here on the sink declines, and not a single record may come.
  sink->wants = false;
  {
    std::lock_guard lock(sink->mutex);
    sink->records.clear();
  }
  for (int i = 0; i < 2; ++i)  // by the second answer the first has been recorded
    EXPECT_TRUE(Eventually([sent = Send(*agent, "/r/a")] { return sent->text() == "200 x"; }));
  EXPECT_TRUE(recorded().empty());
}

TEST_F(TransactionTest, WhateverHappensEveryCallEndsOnce) {
  Setting::Update([](Setting& setting) {
    setting.times.check_connection = 1;
    setting.times.registration = 30;
    setting.times.idle = 20;
    setting.times.check_idle = 3;
  });
  std::atomic<unsigned> frames = 0;
  server.handler = [&](const auto& link, const auto& frame) {
    if (frame->message_type == Message::Type::kResponse) return;
    const auto& request = static_cast<const Request&>(*frame);
    // 7 and 31 have no common divisor, so any 31 frames in a row go through each mood once: frame
    // 1 has mood 7, frame 9 has 1 and frame 31 has 0. Moods 0 to 3 replace the answer; 4 to 8 add
    // something and go on to the plain answer, which is all the others get.
    const unsigned mood = ++frames * 7 % 31;
    if (mood == 0) return link->Close();
    if (mood == 1) return;
    if (mood == 2) return link->SendBytes("garbage\n");
    if (mood == 3) return link->Reply(request, 401);
    if (mood == 4) link->Reply(request, 100);
    if (mood == 5) link->SendBytes("RYX /unknown\nmid:m 0\n\n");
    if (mood == 6) FakeServer::Answer(link, frame);                          // twice
    if (mood == 7) link->SendBytes("200\nmid:m 0\nlen:500\n\nhalf a body");  // which swallows what follows
    if (mood == 8) link->Reply(request, 102, "\xc1");
    FakeServer::Answer(link, frame);
  };
  for (unsigned round = 0; round < 50; ++round) {
    SCOPED_TRACE(round);
    auto agent = CreateUserAgent("");
    agent->set_delegate(owner);
    agent->Start(round % 4 != 0);
    // The callbacks below refer to these counters, so the round may not end before all of them
    // have come.
    std::atomic<int> calls = 0, ends = 0;
    std::vector<std::shared_ptr<Outcomes>> outcomes[3];
    std::vector<std::thread> callers;
    for (auto& own : outcomes)
      callers.emplace_back([&calls, &ends, &own, agent, random = std::minstd_rand(frames + 1)]() mutable {
        for (int i = 0; i < 20; ++i) {
          const auto action = random() % 10;
          // Only actions 0 and 1 bring a callback that is counted. 2 and 3 disturb the others
          // without a result, and 4 to 9 send a request.
          if (action < 2) ++calls;
          if (action == 0) agent->Logout([&] { ++ends; });
          if (action == 1) {
            const auto info = std::make_shared<SubscribeExternInfo>();
            if (random() % 4 != 0) info->token = [] { return "own"; };
            info->callback = [&](bool, const auto&) { ++ends; };
            random() % 2 ? agent->CheckAuth(info->callback) : agent->CheckAuthWithExternInfo(info);
          }
          if (action == 2) agent->DisconnectOnce();
          if (action == 3) agent->SetEnableAutoAuth(random() % 2);
          if (action < 4) continue;
          const auto outcome = own.emplace_back(std::make_shared<Outcomes>());
          outcome->need_auth = random() % 2;
          outcome->enable_retry = random() % 2;
          outcome->inner_callback = random() % 4 == 0;
          outcome->timeout = random() % 4 == 0 ? 1 : 40000;
          if (random() % 4 == 0) outcome->site_id = static_cast<SiteType>(random() % 6 + 1);
          if (random() % 4 == 0) outcome->expect_connect_id = random() % 9;
          agent->SendRequest(std::make_shared<Request>("/r/a"), outcome);
        }
      });
    for (auto& caller : callers) caller.join();
    callers.clear();
    agent = nullptr;  // a thread of its own may still hold it, and end it a little later
    EXPECT_TRUE(Eventually([&] { return calls == ends; }));
    for (const auto& of_caller : outcomes)
      for (const auto& outcome : of_caller) {
        EXPECT_TRUE(Eventually([&] { return outcome->text() != ""; }));
        // A second outcome would be joined to the first by a semicolon.
        EXPECT_EQ(outcome->text().find(';'), std::string::npos) << outcome->text();
      }
  }
}

}  // namespace
