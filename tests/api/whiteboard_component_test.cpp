// The whiteboard of a room, on the adaptor that ships with the SDK and a page that tells what it is asked.
#include "platform/whiteboard_page.h"
#include "tests/api/engine.h"
#include "tests/api/host.h"

namespace {

using platform::Dict;
using room_service::Reply;
using Lines = std::vector<std::string>;

// Opening asks for the instance where there is none yet, then for the pages, then for access to
// the board. Tests fail, hold or count these requests by their address.
constexpr auto kCreate = "/r/RoomPlugin/createInstance", kPages = "/r/WhiteboardRyx/getWhiteboardPageInfo",
               kOpen = "/r/WhiteboardRyx/openWhiteboard",
               kReport = "/r/WhiteboardRyx/reportWhiteboardPageOperate",
               kStart = "/r/WhiteboardRecording/startWhiteboardRecording",
               kStop = "/r/WhiteboardRecording/stopWhiteboardRecording",
               kDetail = "/r/RoomInteract/getRoomDetail";

// Writes each call as "method(parameter)" into a journal and leaves the answer to the base class,
// save for the current scene.
struct Page : platform::WhiteboardPage {
  explicit Page(std::shared_ptr<Journal> calls) : calls(std::move(calls)) {}
  std::optional<platform::Value> Invoke(const std::string& method, const std::string& parameter) override {
    calls->Add(method + "(" + parameter + ")");
    // The current scene is always 3, so pages that are added are reported from number 4 on.
    return method == "getCurrentSceneIndex" ? 3 : WhiteboardPage::Invoke(method, parameter);
  }
  const std::shared_ptr<Journal> calls;  // a page may outlast its test
};

// Errors are written as code, space and message, so one without a message ends in a space, as in
// "1029 ".
struct Drawer : TEQOWhiteBoardDelegate {
  void onTEQOWhiteBoardEvent(std::int64_t event, const Dict& info) override {
    events.Add(std::to_string(event) + " " + platform::ToJson(info));
  }
  void onTEQOWhiteBoardError(std::int64_t code, const std::string& message) override {
    events.Add(std::to_string(code) + " " + message);
  }
  Journal events;
};

class WhiteboardComponentTest : public RoomTest {
 protected:
  WhiteboardComponentTest() {
    // The factory takes a copy of the journal's pointer and not the fixture, because a page may
    // still write after the test has gone.
    platform::SetWeb([calls = page_calls](const std::string& address) {
      EXPECT_TRUE(address.starts_with(nolm::base::Deployment().whiteboard_address)) << address;
      return std::make_shared<Page>(calls);
    });
    board->setDelegate(drawer);
  }
  ~WhiteboardComponentTest() override {
    // A test that has ended the visit itself finds no whiteboard here and must not leave a second
    // time.
    if (channel->whiteboard()) Leave();
    platform::SetWeb(nullptr);
  }
  /// Comes in again, into a room that has neither a whiteboard nor a live.
  void ReturnWhenOwnerIs(const std::string& owner) {
    // The old visit ends before its instances are destroyed, and the detail is set just before
    // entering, because that answer serves a single request, the one made on entry.
    Leave();
    for (const auto plugin : {"wb", "live"})
      for (const auto& id : Instances(plugin))
        As("alice", "/r/RoomPlugin/destroyInstance", {{"roomId", "r"}, {"instanceId", id}});
    service.SetAnswer(kDetail, {R"({"roomId":"r","ownerId":")" + owner + R"("})"}, 1);
    channel = Enter(std::make_shared<Visitor>());
    // The board belongs to the visit, so a new one has to be fetched and given the delegate again.
    board = channel->whiteboard();
    board->setDelegate(drawer);
  }
  // For callbacks that bring nothing. The text is captured by value, since the answer comes after
  // this call has returned.
  auto Note(const std::string& what) {
    return [this, what] { answers.Add(what); };
  }
  // For callbacks that bring a text, be it a recording's name or a failure. Both land in the same
  // journal, so the tests tell them apart by their wording.
  auto NoteText() {
    return [this](const std::string& text) { answers.Add(text); };
  }

  const TEQOWhiteBoardConfig config{.whiteboardContentWidth = 1280, .whiteboardContentHeight = 720};
  const std::shared_ptr<Drawer> drawer = std::make_shared<Drawer>();
  std::shared_ptr<TEQOWhiteBoardProtocol> board = channel->whiteboard();
  const std::shared_ptr<Journal> page_calls = std::make_shared<Journal>();
  Journal answers;
};

TEST_F(WhiteboardComponentTest, TheOwnerMakesOneAndDraws) {
  TEQOLoggerManager::sharedInstance().setLoggerLevel(TEQOLoggerManager::kVerbose);
  ReturnWhenOwnerIs("alice");
  // The reply is held so that the second opening surely falls into the first. Without this the
  // board might be there already, and the single creation checked below would prove little.
  service.Disturb(kCreate, Reply::kHold);
  board->openWithConfig(config);
  board->openWithConfig(config);  // a screen that is turned before the board is there
  service.WaitFor(kCreate);
  service.ReleaseReplies();
  const std::string opened = drawer->events.With("0 {\"docKey\":\"wb-", 1).at(0);
  // The line reads 0 {"docKey":"wb-..."}. 13 characters stand before the key and 2 behind it,
  // hence the 15.
  const std::string key = opened.substr(13, opened.size() - 15);
  EXPECT_EQ(service.Received(kCreate).size(), 1u);
  EXPECT_EQ(service.Received(kOpen).at(0).body, R"({"whiteboardId":")" + key + "\"}");
  EXPECT_TRUE(board->whiteboardView());
  // The page has to be given the token, while the host's log must not show it.
  const std::string access = page_calls->With("collabHost", 1).at(0);
  for (const std::string part :
       {R"("accessToken":"token-)", R"("permission":2)", R"("userId":"alice")", key.c_str()})
    EXPECT_NE(access.find(part), access.npos) << access;
  EXPECT_EQ(host->log.With("token-"), Lines());

  board->updateContentWidth(1000, 900);
  board->updateContentWidth(1600, 900);  // exactly 16:9, so the height counts
  // 1000 by 900 is narrower than 16:9, so the width counts: 1000/1280 is 0.78125, against 900/720,
  // which is 1.25. The second size gives 1.25 either way. Both scales carry the same further
  // factor, as 0.705467/0.440917 and 1.25/0.78125 are both 1.6.
  page_calls->With("setScale(0.440917)", 1);
  page_calls->With("setScale(0.705467)", 1);

  const Lines images{"http://x/1.png?key=k", "http://x/2.png?key=k"};
  board->addPagesWithDocumentID("lesson", images);
  drawer->events.With("6 {}", 1);
  EXPECT_EQ(page_calls->With("addBackgroundImage").size(), 2u);
  // Scene 3 is the current one, so the two images are reported as two pages beginning at number 4.
  EXPECT_EQ(service.WaitFor(kReport).at(0).body,
            R"({"whiteboardId":")" + key +
                R"(","operate":"add","pageGroup":"lesson","pageNumber":4,"pageSize":2,"type":"page"})");
  // The pages cannot be reported this time, and the drawer hears of it as an error with an empty
  // message.
  service.SetAnswer(kReport, {"{}", 500, "7", "broken"}, 1);
  board->addPagesWithDocumentID("lesson", images);
  EXPECT_EQ(drawer->events.With("1029", 1).at(0), "1029 ");
}

// Only the channel that came last hears of the room: to the other one it is like another device.
TEST_F(WhiteboardComponentTest, TheOwnersChannelsShareOneWhiteboardAndOneLive) {
  Engine pushers{"TEQOLivePusherEngineWrapper", "createPusherEngine", {{"setMediaURL:", {}}}};
  ReturnWhenOwnerIs("alice");
  // The same user enters the room a second time while the first channel is still in it.
  const auto last = Enter(std::make_shared<Visitor>());
  Lines boards, lives;
  for (const auto& each : {last, channel}) {
    each->whiteboard()->setDelegate(drawer);
    each->whiteboard()->openWithConfig(config);
    // The result holds the earlier lines too, so asking for one more than before leaves both
    // openings in boards after the second pass.
    boards = drawer->events.With("0 {", boards.size() + 1);
    each->livePusher()->startLiveStreaming();
    lives = pushers.calls.With("setMediaURL", lives.size() + 1);
  }
  EXPECT_EQ(boards[0], boards[1]);
  EXPECT_EQ(lives[0], lives[1]);
  last->leaveRoom();
  Leave();
}

// The refusal comes before the service is asked to create anything or to list pages.
TEST_F(WhiteboardComponentTest, AGuestOpensNoneThatIsNotThere) {
  ReturnWhenOwnerIs("somebody");
  board->openWithConfig(config);
  drawer->events.With("1026 Only room owner can create whiteboard", 1);
  EXPECT_TRUE(service.Received(kCreate).empty() && service.Received(kPages).empty());
}

TEST_F(WhiteboardComponentTest, AGuestFindsTheOneThatWasMadeMeanwhile) {
  ReturnWhenOwnerIs("somebody");
  // The new visit was entered with a visitor that nobody kept, so the fixture's own is set to hear
  // the message.
  channel->setDelegate(visitor);
  service.Call("somebody", kCreate, R"({"roomId":"r","pluginId":"wb"})");
  // The opening waits for this message, so the channel has been told of the new instance by then.
  visitor->events.With("message {\"type\":3,", 1);
  board->openWithConfig(config);
  drawer->events.With("0 {\"docKey\":\"wb-", 1);
  EXPECT_EQ(service.Received(kDetail).size(), 3u);  // one for each visit, and this one
}

TEST_F(WhiteboardComponentTest, AGuestFindsTheOneOfWhichAnotherDeviceHasHeard) {
  ReturnWhenOwnerIs("somebody");
  // Alice is signed out while the whiteboard is made, and what is sent to her goes to a function
  // that drops it. The board can then be found just by asking the service at the opening.
  engine.logout(nullptr, nullptr);
  service.Redirect("alice", [](auto&) {});
  As("somebody", kCreate, {{"roomId", "r"}, {"pluginId", "wb"}});
  Login("alice");
  board->openWithConfig(config);
  drawer->events.With("0 {\"docKey\":\"wb-", 1);
}

TEST_F(WhiteboardComponentTest, TellsWhichCallFailed) {
  ReturnWhenOwnerIs("alice");
  // Each failure is used up by one request, so each opening gets one step further: the first fails
  // at creating, the second creates and fails at the pages, the third finds the instance and fails
  // at the access.
  for (const auto url : {kCreate, kPages, kOpen}) service.SetAnswer(url, {"{}", 500, "7", "broken"}, 1);
  for (const std::string expected : {"1024 (7,broken)", "1030 (7,broken)", "1025 (7,broken)"}) {
    board->openWithConfig(config);
    drawer->events.With(expected, 1);
  }
  // The request succeeds but its answer names no host, which has to be told as an error of its
  // own.
  service.SetAnswer(kOpen, {R"({"documentAccessInfo":{"accessToken":"t"}})"}, 1);
  board->openWithConfig(config);
  drawer->events.With("1027 access token or colla host is null.", 1);
  // One creation failed and one succeeded; the later openings found the instance and asked for
  // none.
  EXPECT_EQ(service.Received(kCreate).size(), 2u);
}

TEST_F(WhiteboardComponentTest, ARecordingIsMadeAndEndsWithTheVisit) {
  const std::string refused = "Failed to start recording when whiteboard not opened.";
  // No board is open yet, so the second callback gets the refusal.
  board->startRecording(NoteText(), NoteText());
  answers.With(refused, 1);
  board->openWithConfig({});
  drawer->events.With("0 {", 1);
  board->updateContentWidth(1000, 900);  // no scale fits content without a size

  board->startRecording(NoteText(), NoteText());
  board->startRecording(NoteText(), NoteText());  // one at a time
  // The first refusal is still in the journal, so the second one must come from the start made
  // while another was under way.
  answers.With(refused, 2);
  const std::string record = answers.With("record-", 1).at(0);
  board->pauseRecording(Note("paused"), NoteText());
  board->resumeRecording(Note("resumed"), NoteText());
  answers.With("paused", 1);
  answers.With("resumed", 1);
  // A stop that failed leaves the recording in place, so the next stop is sent again under the
  // same name. The third finds none and sends no request, which makes two in all.
  service.SetAnswer(kStop, {"{}", 500, "7", "broken"}, 1);
  board->stopRecording(Note("stopped"), NoteText());
  answers.With("(7,broken)", 1);
  board->stopRecording(Note("stopped"), NoteText());
  answers.With("stopped", 1);
  board->stopRecording(Note("stopped"), NoteText());
  answers.With("No recording is running.", 1);
  EXPECT_EQ(service.Received(kStop).size(), 2u);
  EXPECT_NE(service.Received(kStop).at(1).body.find(record), std::string::npos);

  board->startRecording(NoteText(), NoteText());
  answers.With("record-", 2);
  Leave();
  const std::string leave = "/r/RoomInteract/leaveRoom";
  Lines ends;
  for (const auto& frame : service.Received())
    if (frame.url == kStop || frame.url == leave) ends.push_back(frame.url);
  // The failed stop, the one that worked, and the one that leaving sends for the recording still
  // running. That last one has to go out before the room is left.
  EXPECT_EQ(ends, (Lines{kStop, kStop, kStop, leave}));
  EXPECT_EQ(page_calls->With("setScale"), Lines());
}

TEST_F(WhiteboardComponentTest, TheLastTapOnRecordCounts) {
  board->openWithConfig(config);
  drawer->events.With("0 {", 1);
  // With the start unanswered, the stop and the second start both come before the first recording
  // has a name.
  service.Disturb(kStart, Reply::kHold);
  board->startRecording(NoteText(), NoteText());
  service.WaitFor(kStart);
  board->stopRecording(Note("stopped"), NoteText());
  board->startRecording(NoteText(), NoteText());
  service.ReleaseReplies();
  const std::string second = answers.With("record-", 2).at(1);
  // The one stop is for the first recording; the second goes on, as record was tapped last.
  EXPECT_EQ(service.Received(kStop).size(), 1u);

  // The service may have stopped it, or not.
  service.SetAnswer(kStop, {"{}", 500, "7", "broken"}, 1);
  board->stopRecording(Note("stopped"), NoteText());
  board->startRecording(NoteText(), NoteText());
  answers.With("record-", 3);
  // Stop 0 was for the first recording and stop 1 failed for the second. Starting the third must
  // stop the second again, so stop 2 carries its name.
  EXPECT_NE(service.Received(kStop).at(2).body.find(second), std::string::npos);

  // Nobody has told what this one is called.
  board->stopRecording(Note("stopped"), NoteText());
  service.SetAnswer(kStart, {"{}", 500, "7", "broken"}, 1);
  board->startRecording(NoteText(), NoteText());
  // The start before this fails and brings no name, so there is nothing to pause or resume.
  board->pauseRecording(Note("paused"), NoteText());
  board->resumeRecording(Note("resumed"), NoteText());
  answers.With("No recording is running.", 2);
  // Unlike pausing and resuming, stopping is answered with success here, and the refusals stay at
  // two.
  board->stopRecording(Note("stopped"), NoteText());
  answers.With("stopped", 3);
  EXPECT_EQ(answers.With("No recording is running.").size(), 2u);
}

TEST_F(WhiteboardComponentTest, ARecordingEndsThoughItCouldNotBeStoppedBefore) {
  // The flag counts as 0 or 1 in the numbers below. The first pass expects stops 1 and 2, the
  // second, with the journals still filled, stops 3 and 4.
  for (const bool signs_out : {false, true}) {
    board->openWithConfig(config);
    drawer->events.With("0 {", signs_out + 1);
    board->startRecording(NoteText(), NoteText());
    const std::string name = answers.With("record-", signs_out + 1).back();
    service.SetAnswer(kStop, {"{}", 503, "7", "busy"}, 1);
    board->destroy();
    service.WaitFor(kStop, 2 * signs_out + 1);
    // The failure has to arrive before the visit ends. While a stop is still unanswered, leaving
    // sends no other.
    WaitForAnswers(*channel);
    if (signs_out) {
      engine.logout(nullptr, nullptr);
    } else {
      Leave();
      channel = Enter(std::make_shared<Visitor>());
      board = channel->whiteboard();
      board->setDelegate(drawer);
    }
    // The recording that outlived its board is stopped under its own name when the visit ends or
    // the user signs out.
    EXPECT_NE(service.WaitFor(kStop, 2 * signs_out + 2).back().body.find(name), std::string::npos);
  }
  channel->leaveRoom();
}

TEST_F(WhiteboardComponentTest, ARecordingIsStoppedNoMoreOftenThanItHasToBe) {
  board->openWithConfig(config);
  drawer->events.With("0 {", 1);
  board->startRecording(NoteText(), NoteText());
  answers.With("record-", 1);
  service.SetAnswer(kStop, {"{}", 503, "7", "busy"}, 1);
  board->stopRecording(Note("stopped"), NoteText());
  answers.With("(7,busy)", 1);
  // Resuming takes back the stop that failed. The recording is wanted again, so signing out and in
  // must not send another.
  board->resumeRecording(Note("resumed"), NoteText());
  answers.With("resumed", 1);
  engine.logout(nullptr, nullptr);
  Login("alice");
  EXPECT_EQ(service.Received(kStop).size(), 1u);

  // This stop stays unanswered while the room is left, and leaving must not repeat it.
  service.Disturb(kStop, Reply::kHold);
  board->destroy();
  service.WaitFor(kStop, 2);
  Leave();
  EXPECT_EQ(service.Received(kStop).size(), 2u);
  service.ReleaseReplies();
}

// The service would record for ever.
TEST_F(WhiteboardComponentTest, ARecordingThatBeginsTooLateIsStopped) {
  board->openWithConfig(config);
  drawer->events.With("0 {", 1);
  service.Disturb(kStart, Reply::kHold);
  board->startRecording(NoteText(), NoteText());
  service.WaitFor(kStart);
  board->destroy();
  // The recording has no name yet, so destroying the board sends nothing. The stop follows once
  // the held reply has brought the name.
  EXPECT_TRUE(service.Received(kStop).empty());
  service.ReleaseReplies();
  answers.With("record-", 1);
  EXPECT_EQ(service.WaitFor(kStop).size(), 1u);
}

TEST_F(WhiteboardComponentTest, ARecordingEndsWithTheUserAlsoWhenItIsJustBeginning) {
  board->openWithConfig(config);
  drawer->events.With("0 {", 1);
  service.Disturb(kStart, Reply::kHold, 2);
  board->startRecording(NoteText(), NoteText());
  service.WaitFor(kStart);
  channel->leaveRoom();
  // Leaving does not wait for the name, as destroying the board does: one stop goes out without
  // it, and a second follows with the name once the start is answered.
  service.WaitFor(kStop);  // it has no name yet
  service.ReleaseReplies();
  const std::string name = answers.With("record-", 1).at(0);
  EXPECT_NE(service.WaitFor(kStop, 2).at(1).body.find(name), std::string::npos);

  const auto next = std::make_shared<Visitor>();
  channel = Enter(next);
  next->events.With("entered", 1);
  board = channel->whiteboard();
  board->setDelegate(drawer);
  board->openWithConfig(config);
  drawer->events.With("0 {", 2);
  // Both calls have to work without callbacks.
  board->startRecording(nullptr, nullptr);
  board->stopRecording(nullptr, nullptr);
  engine.logout(nullptr, nullptr);
  // Two stops belong to the first visit; the third is for the recording of this one.
  service.WaitFor(kStop, 3);
  channel->leaveRoom();
}

TEST_F(WhiteboardComponentTest, AReplayLeavesTheRoomsWhiteboardAlone) {
  board->openWithConfig(config);
  const std::string opened = drawer->events.With("0 {", 1).at(0);
  // Both answers serve one request each, so the replay uses them up and the opening at the end
  // gets the service's own again.
  service.SetAnswer(kPages, {}, 1);
  service.SetAnswer(kOpen, {R"({"documentAccessInfo":{"accessToken":"t","collabHost":"h"}})"}, 1);
  auto replay = config;
  replay.playMode = 1;
  replay.recordID = "record";
  replay.recordDocKey = "recorded";
  board->openWithConfig(replay);
  drawer->events.With(R"(0 {"docKey":"recorded"})", 1);
  drawer->events.With("1 {}", 1);
  board->startReplay();
  board->pauseReplay();
  page_calls->With("pause()", 1);
  board->seek(5000);
  drawer->events.With("3 {}", 1);
  page_calls->With("stepTo(5000)", 1);
  board->resumeReplay();
  drawer->events.With("4 {}", 1);
  // A replay is open, but it does not count as a whiteboard that can be recorded.
  board->startRecording(NoteText(), NoteText());
  answers.With("Failed to start", 1);

  board->openWithConfig(config);
  // The same line a second time means the same key: the replay did not take the place of the
  // room's whiteboard.
  drawer->events.With(opened, 2);
}

TEST_F(WhiteboardComponentTest, OpensNothingThatWasGivenUp) {
  // Both openings are held at their pages. The first is given up by destroying the board, the
  // second by leaving, and neither may go on when its reply comes.
  service.Disturb(kPages, Reply::kHold, 2);
  board->openWithConfig(config);
  service.WaitFor(kPages);
  board->destroy();
  board->openWithConfig(config);
  service.WaitFor(kPages, 2);
  Leave();
  service.ReleaseReplies();
  // That something did not happen can be checked only after the late replies have been dealt with.
  WaitForAnswers(*channel);
  EXPECT_TRUE(service.Received(kOpen).empty());
  EXPECT_EQ(page_calls->Lines(), Lines());
}

}  // namespace
