// The calls of the modules, from the record to either transport and back.
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "platform/queue.h"
#include "roomsdk/network/chat.h"
#include "roomsdk/network/meta_ai.h"
#include "roomsdk/network/room.h"
#include "roomsdk/network/rtc.h"
#include "tests/roomsdk/network/world.h"
#include "tests/support/journal.h"
#include "tests/support/main_queue.h"

using namespace std::string_literals;
using tessmar::wqx::WQXError;

namespace {

/// An answer that takes more memory than there is.
struct Huge {};
// The throw stands for decoding that runs out of memory; HaveOneOutcomeWhateverTheirAnswerThrows
// expects it to reach the caller as an ordinary "Json Decode Error".
bool Read(nolm::idl::Decoder&, Huge&) { throw std::bad_alloc(); }
// The field has the name of the key in the answer {"all":1}, so decoding gets as far as the
// throwing Read.
struct HugeRsp {
  Huge all;
};

// The tests start logged in, with calls going to the room service. After SwitchToLongLink the same
// calls go over the long link, where world.sent holds the last request and world.reply sets the
// next answer.
struct Calls : testing::Test {
  Calls() { world.Login(); }

  // What the caller hears: the answer as JSON, or the error's domain, code and reason.
  template <class Req, class Rsp>
  std::string Run(const network_module_helper::Call<Req, Rsp>& call,
                  const std::type_identity_t<Req>& request) {
    // The request's type comes from the call alone, since type_identity_t isn't deduced; that lets
    // the tests write requests as braced lists.
    std::promise<std::string> outcome;  // a second outcome would throw
    call(
        request, [&](const Rsp& rsp) { outcome.set_value(Json(rsp)); },
        [&](const WQXError& error) {
          // Single spaces join the parts, so a refusal with the code 4000008 and the reason
          // "expired" reads "1 4000008 expired".
          outcome.set_value(nolm::base::Concat(error.domain, ' ', error.code, ' ', error.reason));
        });
    // Waits for the callback, whichever thread it comes on. Both lambdas refer to the local
    // promise, so Run must not return before one of them has run.
    return outcome.get_future().get();
  }
  // The body of the last request to the room service.
  std::string Sent(const std::string& url) { return world.service.WaitFor(url).back().body; }

  // Declared first, so it is built before the interfaces and destroyed after them. Login runs in
  // the constructor's body, when all of them exist.
  World world;
  const std::shared_ptr<tessmar::room::RoomRpcInterface> room =
      std::make_shared<tessmar::room::RoomRpcInterface>(kUser);
  const std::shared_ptr<tessmar::room::RoomExtInterface> plugins =
      std::make_shared<tessmar::room::RoomExtInterface>(kUser);
  const std::shared_ptr<tessmar::chat::ChatRpcInterface> chat =
      std::make_shared<tessmar::chat::ChatRpcInterface>(kUser);
  const std::shared_ptr<tessmar::rtc::RtcRpcInterface> rtc =
      std::make_shared<tessmar::rtc::RtcRpcInterface>(kUser);
};

// The same room has to read like this from either transport, with fields that the answer leaves
// out at their defaults. The first createTime is 2^53 + 1, which a double can't hold: a detour
// through one would end in 992 instead of 993.
const std::string kDetail =
    R"({"roomId":"r","title":"","notice":"","ownerId":"","uv":0,"onlineCount":0,"pluginInstanceModelList":[)"
    R"({"pluginId":"chat","instanceId":"","createTime":9007199254740993,"extension":{}},)"
    R"({"pluginId":"live","instanceId":"","createTime":0,"extension":{}}],"pv":0,"extension":{},"adminIdList":[]})";

TEST_F(Calls, TakeTheTransportOfTheMomentWithEveryField) {
  Run(chat->SendLike, {"T1", 5});
  EXPECT_EQ(Sent("/r/CommentCommon/sendLike"), R"({"topicId":"T1","count":5})");
  // Empty strings and an empty map are written out too, not left out.
  Run(room->EnterRoom, {"r1", "", "", {}});
  EXPECT_EQ(Sent("/r/RoomInteract/enterRoom"), R"({"roomId":"r1","nick":"","role":"","extension":{}})");
  // 0.25 and 0.5 are exact as floats, so the JSON can be compared as text; the whole numbers 0 and
  // 1 are written without a decimal point.
  Run(rtc->SetCustomLayout, {"c", {{0.25f, 0, 1, 0.5f, 1, "u"}}});
  EXPECT_EQ(Sent("/r/RtcRyx/setCustomLayout"),
            R"({"confId":"c","paneList":[{"x":0.25,"y":0,"width":1,"height":0.5,"zOrder":1,"userId":"u"}]})");

  // The interfaces stay the same objects across the switch, so the transport has to be looked up
  // when a call starts and not when its interface is made.
  world.SwitchToLongLink();
  Run(chat->SendLike, {"T1", 5});
  EXPECT_EQ(world.sent, "/r/Adaptor/CommentCommon/sendLike retry dt=p 82 01 a2 54 31 02 05");
  Run(room->EnterRoom, {"r1", "", "", {}});
  EXPECT_EQ(world.sent, "/r/Adaptor/RoomInteract/enterRoom retry dt=p 84 01 a2 72 31 02 a0 03 a0 04 80");
  Run(rtc->SetCustomLayout, {"c", {{0.25f, 0, 1, 0.5f, 1, "u"}}});
  EXPECT_EQ(world.sent,
            "/r/Adaptor/RtcRyx/setCustomLayout retry dt=p 82 01 a1 63 02 91 86 01 ca 3e 80 00 00 "
            "02 ca 00 00 00 00 03 ca 3f 80 00 00 04 ca 3f 00 00 00 05 01 06 a1 75");
}

TEST_F(Calls, ReadTheRoomServicesNumbersLeniently) {
  const std::string detail = "/r/RoomInteract/getRoomDetail", list = "/r/RoomOnline/getRoomUserList";
  // The second plugin has no createTime and must come out with 0, as kDetail has it.
  world.service.SetAnswer(
      detail,
      {R"({"roomId":"r","pluginInstanceModelList":[{"pluginId":"chat","createTime":9007199254740993},{"pluginId":"live"}]})"});
  EXPECT_EQ(Run(room->GetRoomDetail, {"r"}), kDetail);

  // An answer that can't be read has the domain 0, while a refusal by the room service has the
  // domain 1, as in TellAndLogAFailure.
  const std::string refused = "0 100010 Json Decode Error";
  // A number may come as text with blanks around it, " 12 " giving 12, and empty text or a missing
  // field gives 0. A fraction, null, a boolean or 2147483648, one more than an int32 holds, spoils
  // the whole answer. The 100000 open brackets must end in a refusal as well and not use up the
  // stack.
  const std::pair<std::string, std::string> answers[] = {
      {R"({"total":" 12 "})", R"({"total":12,"userList":[],"hasMore":false})"},
      {R"({"total":""})", R"({"total":0,"userList":[],"hasMore":false})"},
      {"{}", R"({"total":0,"userList":[],"hasMore":false})"},
      {R"({"hasMore":1})", R"({"total":0,"userList":[],"hasMore":true})"},
      {R"({"total":12.0})", refused},
      {R"({"total":null})", refused},
      {R"({"total":true})", refused},
      {R"({"total":2147483648})", refused},
      {"", refused},
      {"{} x", refused},
      {std::string(100000, '['), refused}};
  for (const auto& [answer, outcome] : answers) {
    world.service.SetAnswer(list, {answer});
    // The answer is cut to 40 characters in the message, since the last one is 100000 long.
    EXPECT_EQ(Run(room->GetRoomUserList, {"r", 0, 0}), outcome) << answer.substr(0, 40);
  }
}

TEST_F(Calls, ReadTheLongLinksAnswers) {
  world.SwitchToLongLink();
  world.reply =
      Bytes("82 01 a1 72 07 92 82 01 a4 63 68 61 74 03 cf 00 20 00 00 00 00 00 01 81 01 a4 6c 69 76 65");
  EXPECT_EQ(Run(room->GetRoomDetail, {"r"}), kDetail);
  // Each of these can't be read as a room, and each must end as a failure with the same domain and
  // code. The reason is left open, so just the beginning is compared.
  for (const std::string& hostile :
       {""s, Bytes("dd ff ff ff ff"), Bytes("82 01 02"), std::string(200000, '\x91')}) {
    world.reply = hostile;
    EXPECT_TRUE(Run(room->GetRoomDetail, {"r"}).starts_with("1 -11")) << hostile.size();
  }
}

TEST_F(Calls, TellAndLogAFailure) {
  world.service.SetAnswer("/r/RtcRyx/getToken", {"", 400, "4000008", "expired"});
  EXPECT_EQ(Run(rtc->GetToken, {"c"}), "1 4000008 expired");
  EXPECT_EQ(world.Log("GetToken"), "3 GetToken failed, error code: 4000008 reason:expired\n");

  const auto models = std::make_shared<tessmar::meta_ai::MetaAiRpcInterface>(kUser);  // names of its own
  world.service.SetAnswer("/r/Product3dRyx/createModel", {"", 400, "1", "a\nforged line"});
  EXPECT_EQ(Run(models->Create, {"p"}), "1 1 a\nforged line");
  // The caller gets the reason with its line break, but the log has ? in its place, so a reason
  // can't begin a log line of its own. The log names the member Create, although the URL ends in
  // createModel.
  EXPECT_EQ(world.Log("Create failed"), "3 Create failed, error code: 1 reason:a?forged line\n");

  world.SwitchToLongLink();
  world.reply = "error abc";
  // The code "abc" has no number in it, so the caller gets 100010, while the log below keeps the
  // text as it came.
  EXPECT_EQ(Run(rtc->GetToken, {"c"}), "1 100010 expired");
  EXPECT_EQ(world.Log("GetToken"), "3 GetToken failed, error code: abc reason:expired\n");
}

TEST_F(Calls, TellTheNumberThatAnErrorsCodeBeginsWith) {
  // Blanks and a plus sign before the digits are skipped and reading stops at the first other
  // character, so " +404 Not Found" gives 404. Text without a leading number gives 100010.
  const std::pair<const char*, const char*> codes[] = {
      {"-12", "-12"}, {" +404 Not Found", "404"}, {"", "100010"}, {"-", "100010"}, {"No number", "100010"}};
  for (const auto& [text, code] : codes) {
    world.service.SetAnswer("/r/RtcRyx/getToken", {"", 500, text, "no"});
    EXPECT_EQ(Run(rtc->GetToken, {"c"}), nolm::base::Concat("1 ", code, " no")) << text;
  }
}

TEST_F(Calls, FailWhenNobodyIsThereToCarryThem) {
  const std::string nobody = "0 100010 ServiceShutdown";
  const auto stranger =
      std::make_shared<tessmar::room::RoomRpcInterface>(tessmar::wqx::WQXUserId{"u2", "app"});
  // An interface can be made for a user who isn't logged in; the lack shows when it is called, as
  // a failure through the callback.
  EXPECT_EQ(Run(stranger->LeaveRoom, {"r"}), nobody);
  // Without an engine the logged-in user's calls fail in the same way.
  tessmar::kqv::KQVEngine::ReleaseKQVEngine();
  EXPECT_EQ(Run(room->LeaveRoom, {"r"}), nobody);
}

TEST_F(Calls, HaveOneOutcomeWhateverTheirAnswerThrows) {
  Journal heard;
  // Generic, because the two calls below have different response types; both take a request that
  // {"c"} can fill.
  const auto run = [&heard](const auto& call) {
    call(
        {"c"},
        [&heard](const auto&) {
          heard.Add("success");
          // The exception comes after the outcome has been told, so it must not be turned into a
          // failure as well.
          throw std::runtime_error("the caller's own");
        },
        [&heard](const WQXError& error) { heard.Add(error.reason); });
  };
  world.service.SetAnswer("/r/RtcRyx/getToken", {R"({"all":1})"});
  run(rtc->GetToken);
  // Built by hand to read the answer of the same URL into HugeRsp, whose decoding throws.
  run(network_module_helper::Call<tessmar::rtc::GetTokenReq, HugeRsp>(rtc.get(), "RtcRyx/getToken"));
  heard.With("Json Decode Error", 1);
  // The whole list is compared, so a failure after the first "success" would show.
  EXPECT_EQ(heard.Lines(), (std::vector<std::string>{"success", "Json Decode Error"}));
}

// A caller that tries again in its failure callback would never come out of it.
TEST_F(Calls, NeverEndInsideTheCall) {
  // With no engine each call fails at once, the case in which a direct callback would be tempting.
  tessmar::kqv::KQVEngine::ReleaseKQVEngine();
  std::atomic<int> tries = 0;
  std::atomic<bool> inside = false;
  std::promise<void> over;
  std::function<void()> leave = [&] {
    // True just while LeaveRoom runs. A failure told from within it would find the flag set, and
    // 1000 retries would nest 1000 deep.
    inside = true;
    room->LeaveRoom({"r"}, nullptr, [&](const WQXError&) {
      EXPECT_FALSE(inside);
      if (++tries == 1000) return over.set_value();
      leave();
    });
    inside = false;
  };
  platform::MainQueue().Post(leave);
  // The lambdas refer to the locals above, so the test waits here for the last failure.
  over.get_future().get();
}

TEST_F(Calls, FailWhenTheEngineEndsAndMayBeFollowedFromThere) {
  const std::string enter = "/r/RoomInteract/enterRoom";
  world.service.Disturb(enter, room_service::Reply::kHold);
  std::promise<std::string> left;
  room->EnterRoom({}, nullptr, [&](const WQXError&) {
    room->LeaveRoom(
        {"r"}, [&](const auto&) { left.set_value("left"); },
        [&](const WQXError& error) { left.set_value(error.reason); });
  });
  // The request must have arrived, with its reply held back, before the switch ends the engine
  // that carries it.
  world.service.WaitFor(enter);
  world.SwitchToLongLink();
  // LeaveRoom may succeed or fail, depending on how far the switch has come. What counts is that
  // it could be called from the failure callback and had an outcome.
  EXPECT_FALSE(left.get_future().get().empty());
}

TEST_F(Calls, HaveOneOutcomeEachWhileTheEngineEndsUnderThem) {
  // 4 threads with 300 calls each must give exactly 1200 outcomes; success and failure count
  // alike.
  constexpr int kThreads = 4, kCalls = 300;
  std::atomic<int> outcomes = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&] {
      for (int call = 0; call < kCalls; ++call)
        chat->SendLike(
            {"T", call}, [&](const auto&) { ++outcomes; }, [&](const auto&) { ++outcomes; });
    });
  // Waits for 50 requests, so that the switch falls among the calls and not before them.
  world.service.WaitFor("/r/CommentCommon/sendLike", 50);
  world.SwitchToLongLink();
  for (auto& thread : threads) thread.join();
  while (outcomes < kThreads * kCalls) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // The loop ends at 1200; this gives a surplus outcome the chance to arrive before the exact
  // comparison.
  WaitForMainQueue();
  EXPECT_EQ(outcomes, kThreads * kCalls);
}

// A transport that shuts down may drop its requests inside the very lock that the next request takes.
TEST_F(Calls, FailWhenTheyAreDroppedAndMayBeRepeatedFromThere) {
  world.SwitchToLongLink();
  // Requests now wait until the test answers or drops them.
  world.in_flight = true;
  std::promise<std::string> left;
  room->EnterRoom({}, nullptr, [&](const WQXError& error) {
    EXPECT_EQ(error.reason, "ServiceShutdown");
    room->LeaveRoom({"r"}, nullptr, [&](const WQXError& error) { left.set_value(error.reason); });
    // Drops the repeated request too, this time from inside a failure callback; left gets its
    // value from that.
    world.Drop();
  });
  world.Drop();
  EXPECT_EQ(left.get_future().get(), "ServiceShutdown");
}

TEST_F(Calls, KeepTheCallbackAndNotTheInterface) {
  // A success adds 1 and a failure 10, so the sum tells which of them ran and how often.
  struct Heard : tessmar::chat::MuteAllCb {
    explicit Heard(int& heard) : heard(heard) {}
    void OnSuccess(const tessmar::chat::MuteAllRsp&) override { ++heard; }
    void OnFailure(const WQXError&) override { heard += 10; }
    int& heard;
  };
  world.SwitchToLongLink();
  world.in_flight = true;
  int heard = 0;
  auto own = std::make_shared<tessmar::chat::ChatRpcInterface>(kUser);

  // A null callback object means that nothing is sent, unlike the null functions given to SendLike
  // in the next test.
  own->MuteAll({"T"}, std::shared_ptr<tessmar::chat::MuteAllCb>());
  EXPECT_EQ(world.sent, "");

  own->MuteAll({"T"}, std::make_shared<Heard>(heard));
  world.answer();
  EXPECT_EQ(heard, 1);

  own->MuteAll({"T"}, std::make_shared<Heard>(heard));
  // The call still holds the callback, whose only other owner was a temporary, but it doesn't keep
  // the interface alive. The answer then counts as a failure: 1 + 10 = 11.
  own.reset();
  world.answer();
  WaitForMainQueue();  // what was dropped fails there
  EXPECT_EQ(heard, 11) << "an answer that nobody can take any more is a failure";
  EXPECT_EQ(world.Log("self"), "1 self is destoryed\n");
}

TEST_F(Calls, KeepTheInterfaceWhileTheirCallbackRuns) {
  world.SwitchToLongLink();
  world.in_flight = true;
  // One turn ends in an answer and one in an error, as both callbacks must be able to drop the
  // interface.
  for (const char* reply : {"\x80", "error 1"}) {
    world.reply = reply;
    auto last = std::make_shared<tessmar::chat::ChatRpcInterface>(kUser);
    // self is a bare pointer, so after last.reset() nothing but the running call keeps the
    // interface alive for SendLike.
    const auto go_on = [&, self = last.get()](const auto&) {
      last.reset();
      self->SendLike({"T", 1}, nullptr, nullptr);
    };
    last->MuteAll({"T"}, go_on, go_on);
    // Taken out of world before it runs, because go_on sends another request while it is still
    // running.
    std::exchange(world.answer, nullptr)();
    EXPECT_TRUE(world.sent.starts_with("/r/Adaptor/CommentCommon/sendLike")) << world.sent;
  }
}

TEST_F(Calls, CarryTypedPluginsInTheExtension) {
  const std::string create = "/r/RoomPlugin/createInstance";
  world.service.SetAnswer(
      create,
      {R"({"instanceId":"L1","extension":{"status":"2","duration":"77ms","endDate":"9e","liveId":"x"}})"});
  // The extension's values are text, read up to the first character that isn't a digit: "77ms"
  // gives 77 and "9e" gives 9. The liveId is the instanceId L1, not the "x" in the extension. In
  // the request the numbers become text, -5 as "-5".
  EXPECT_EQ(Run(plugins->CreateLive, {"r", "a", "t", 0, -5, "", "", ""}),
            R"({"anchorId":"","liveId":"L1","title":"","playUrl":"","createDate":0,"endDate":9,)"
            R"("preStartDate":0,"preEndDate":0,"duration":77,"pushUrl":"","liveUrl":"","status":2,)"
            R"("introduction":""})");
  EXPECT_EQ(Sent(create),
            R"({"roomId":"r","pluginId":"live","extension":{"anchorId":"a","coverUrl":"","introduction":"",)"
            R"("preEndDate":"-5","preStartDate":"0","title":"t","userDefineField":""}})");

  world.service.SetAnswer(create, {R"({"instanceId":"C1","extension":{"extension":"cfg","sourceId":"s"}})"});
  // The last field, "lost", isn't part of what is sent. The answer's instanceId becomes
  // conferenceId, and the extension's own "extension" becomes mediaConfig.
  EXPECT_EQ(Run(plugins->CreateRtc, {"r", "a", "n", "t", 1, 2, "lost"}),
            R"({"conferenceId":"C1","mediaConfig":"cfg","source":"","sourceId":"s"})");
  EXPECT_EQ(Sent(create), R"({"roomId":"r","pluginId":"rtc","extension":{"anchorId":"a","anchorNick":"n",)"
                          R"("preEndTime":"2","preStartTime":"1","title":"t"}})");

  const std::string destroy = "/r/RoomPlugin/destroyInstance";
  world.service.SetAnswer(destroy, {R"({"roomId":"r"})"});
  // The roomId in the answer isn't passed on; the caller gets an empty one.
  EXPECT_EQ(Run(plugins->DestroyRtc, {"r", "C1"}), R"({"roomId":""})");
  EXPECT_EQ(Sent(destroy), R"({"roomId":"r","pluginId":"rtc","instanceId":"C1"})");

  world.SwitchToLongLink();  // an extension that isn't set doesn't travel there
  Run(plugins->CreateWhiteboard, {"r1"});
  EXPECT_EQ(world.sent, "/r/Adaptor/RoomPlugin/createInstance retry dt=p 82 01 a2 72 31 02 a2 77 62");
  Run(plugins->CreateChat, {"r1"});
  EXPECT_EQ(world.sent,
            "/r/Adaptor/RoomPlugin/createInstance retry dt=p 83 01 a2 72 31 02 a4 63 68 61 74 03 80");
}

}  // namespace
