// The whiteboard's adaptor, as its component uses it: by name, and with a user at the view.
#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "platform/json.h"
#include "platform/object.h"
#include "platform/queue.h"
#include "platform/system.h"
#include "platform/whiteboard_page.h"
#include "tests/support/main_queue.h"

namespace {

using namespace platform;
using Texts = std::vector<std::string>;

/// What was said so far, by any thread.
class Heard {
 public:
  // Wakes all that wait in UpTo, since each of them may be waiting for a different text.
  void Add(std::string text) {
    const std::lock_guard lock(mutex_);
    texts_.push_back(std::move(text));
    changed_.notify_all();
  }
  /// Waits for the text, and gives all up to it.
  Texts UpTo(const std::string& text) {
    // The lock is held whenever the condition is checked and again after the wait, so the iterator
    // found there is still valid below. There is no time limit: a text that doesn't come hangs the
    // test. From a, b, c, a call with b takes a and b and leaves c, so a result of size 1 means
    // that nothing came before the text.
    std::unique_lock lock(mutex_);
    auto at = texts_.end();
    changed_.wait(lock, [&] { return (at = std::ranges::find(texts_, text)) != texts_.end(); });
    Texts before(texts_.begin(), at + 1);
    texts_.erase(texts_.begin(), at + 1);
    return before;
  }
  // Doesn't wait, so a test that wants what is still under way settles first. What it returns is
  // taken out, and a second call begins with an empty list.
  Texts All() {
    const std::lock_guard lock(mutex_);
    return std::exchange(texts_, {});
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  Texts texts_;
};

// Shared by the tests and not emptied between them. A test that compares whole lists has to throw
// away earlier entries first, as SetUpBoard does for the calls.
Heard page_calls, callbacks, log_lines;
std::string refused;  // a call that the page refuses

// Stands in for the web page and writes down each call before it decides on a refusal, so refused
// calls appear in the list too. No value means refused. The using lines make the two functions
// public, so that tests can speak as the page.
struct Page : WhiteboardPage {
  std::optional<Value> Invoke(const std::string& method, const std::string& parameter) override {
    page_calls.Add(method + "(" + parameter + ")");
    return method == refused ? std::nullopt : WhiteboardPage::Invoke(method, parameter);
  }
  using WhiteboardPage::Notify;
  using WhiteboardPage::SendMessage;
};

// Sets up a board whose page is made by the test. The page records what the adaptor calls, the
// delegate records what the host would hear, and both can be compared in order.
class WhiteboardTest : public testing::Test {
 protected:
  WhiteboardTest() {
    // Called when the adaptor opens a web page. It keeps the page, so that a test can send
    // messages from it, and checks the address made from the one in the config.
    SetWeb([this](const std::string& address) {
      EXPECT_EQ(address, "https://board.example/open/core/api/v1/docs/wb-sdk/0.0.17/index.html");
      return page = std::make_shared<Page>();
    });
    SetSystemLog([](std::string_view line) { log_lines.Add(std::string(line)); });
    for (const char* name : {"onWhiteBoardOpened", "onWhiteBoardDestroied", "onWhiteBoardReplayerReady",
                             "onWhiteBoardSeekCompletion", "onWhiteBoardResumeCompletion",
                             "onWhiteBoardAddSceneForSeriesBackgroundBegin",
                             "onWhiteBoardAddSceneForSeriesBackgroundCompletion"}) {
      functions[name] = [name](const List&) {
        // Cuts the 12 characters of "onWhiteBoard" off, so "onWhiteBoardOpened" is recorded as
        // "Opened".
        callbacks.Add(name + std::string("onWhiteBoard").size());
        return Value();
      };
    }
    delegate = MakeObject(functions);
    board = FindClass("TEQOWhiteBoardEngineWrapper")->Call("createWhiteBoard").ToObject();
    board->Call("setDelegate:", delegate);
  }
  ~WhiteboardTest() override {
    // What the teardown sets off still uses the delegate and the page, so it has to run out before
    // the members go.
    board->Call("teardown");
    Settle();
    SetSystemLog(nullptr);
  }

  /// Everything that is under way on the main queue has ended: nothing there waits for anybody else.
  static void Settle() { WaitForMainQueue(50); }

  // Returns when the board is open, with the calls of the opening thrown away, so that a test sees
  // its own calls alone. A replay announces itself with another callback than a live board, and
  // waiting for the wrong one would not end.
  void SetUpBoard(int width, int height, int permission, bool replay = false) {
    const auto config = FindClass("TEQOWhiteBoardEngineConfig")->Call("createConfig").ToObject();
    config->Call("setPageAddress:", "https://board.example");
    config->Call("setAccessToken:", "secret-token");
    config->Call("setCollabHost:", "collab.example");
    config->Call("setPermission:", permission);
    config->Call("setDocKey:", "document");
    config->Call("setUserID:", "alice");
    config->Call("setWidth:", width);
    config->Call("setHeight:", height);
    if (replay) {
      config->Call("setIsReplay:", true);
      config->Call("setRecordID:", "record");
      config->Call("setRecordDocKey:", "recorded");
    }
    board->Call("setupWithConfig:", config);
    callbacks.UpTo(replay ? "ReplayerReady" : "Opened");
    Settle();
    page_calls.All();
  }
  // Null as long as no board has been set up.
  std::shared_ptr<View> Content() const {
    return std::static_pointer_cast<View>(board->Call("contentView").ToObject());
  }

  std::map<std::string, Function> functions;
  std::shared_ptr<Object> delegate, board;
  std::shared_ptr<Page> page;
};

TEST_F(WhiteboardTest, AToolBarLiesOverALiveBoardThatMayBeChanged) {
  // At 1280 x 720 the bar lies centred at the bottom: (1280 - 832) / 2 = 224 and 720 - 52 - 5 =
  // 663. A board that is higher than wide has it upright at the left edge. Buttons are 47 wide and
  // 8 apart, so the second begins at 17 + 55 = 72. An empty frame stands for no bar: with
  // permission 1, or in a replay.
  struct {
    int width, height, permission;
    bool replay;
    Rect bar, first, second;
  } const cases[] = {
      {1280, 720, 2, false, {224, 663, 832, 52}, {17, 2.5, 47, 47}, {72, 2.5, 47, 47}},
      {720, 1280, 2, false, {0, 5, 52, 832}, {2.5, 17, 47, 47}, {2.5, 72, 47, 47}},
      {1280, 720, 1, false, {}, {}, {}},
      {1280, 720, 2, true, {}, {}, {}},
  };
  EXPECT_EQ(Content(), nullptr);
  SetWeb(nullptr);  // with the page that hosts get
  for (const auto& each : cases) {
    SetUpBoard(each.width, each.height, each.permission, each.replay);
    const auto parts = Content()->Children();
    EXPECT_EQ(Content()->Frame(), (Rect{0, 0, double(each.width), double(each.height)}));
    EXPECT_EQ(parts[0]->Frame(), Content()->Bounds());
    EXPECT_TRUE(static_cast<WebView&>(*parts[0]).user_agent().ends_with(" CorvelBoard/1.0.17"));
    // The web view is the first child and the bar, if there is one, the second. The check is fatal
    // because the lines below reach for the second child.
    ASSERT_EQ(parts.size(), each.bar == Rect() ? 1u : 2u);
    if (parts.size() == 1) continue;
    EXPECT_EQ(parts[1]->Frame(), each.bar);
    EXPECT_EQ(parts[1]->Children()[0]->Frame(), each.first);
    EXPECT_EQ(parts[1]->Children()[1]->Frame(), each.second);
    EXPECT_TRUE(static_cast<Button&>(*parts[1]->Children()[0]).normal().image);
  }
  EXPECT_EQ(callbacks.All(), Texts());

  Content()->SetFrame({0, 0, 640, 360});
  // Held weakly, so that the test itself doesn't keep the web view alive when it checks that the
  // teardown lets go of it.
  const std::weak_ptr<View> web_view = Content()->Children()[0];
  EXPECT_EQ(web_view.lock()->Frame(), (Rect{0, 0, 640, 360}));
  board->Call("teardown");
  Settle();
  EXPECT_TRUE(web_view.expired());  // its page holds the access token
}

TEST_F(WhiteboardTest, EachToolCallsThePage) {
  SetUpBoard(1280, 720, 2);
  const auto bar = Content()->Children()[1];
  // In the order of the buttons in the bar, which the loop relies on. The names serve the failure
  // messages alone. A tool may need to ask first: the page buttons read the current scene before
  // they go to another.
  const std::pair<const char*, Texts> cases[] = {
      {"clear", {"clearBoard()"}},
      {"eraser", {"setToolType(eraser)"}},
      {"line", {"setToolType(straight)"}},
      {"pointer", {"setToolType(pointer)"}},
      {"circle", {"setToolType(circle)"}},
      {"pen", {"setToolType(pen)"}},
      {"rect", {"setToolType(rect)"}},
      {"undo", {"undo()"}},
      {"redo", {"redo()"}},
      {"zoom_in", {"getScale()", "setScale(1.000000)"}},  // not below the scale at first
      {"zoom_out", {"getScale()", "setScale(1.100000)"}},
      {"text", {"setToolType(text)"}},
      {"addScene", {"addScene()"}},
      {"previousPage", {"getCurrentSceneIndex()", "gotoScene(0)"}},
      {"nextPage", {"getCurrentSceneIndex()", "gotoScene(1)"}},
      {"open_file", {}},
  };
  const auto buttons = bar->Children();
  // The pen is chosen from the start, before any button has been touched.
  EXPECT_EQ(buttons[5]->background(), kGray);
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    // Sixteen buttons of 55 each need 880, but the bar is 832 long. The frames are read after this
    // pan, so the touches follow the buttons to their new places.
    if (i == 8) bar->Pan(Phase::kChanged, {-500, 0});  // the last ones lie beyond the edge
    const Rect frame = buttons[i]->Frame();
    // Looks up what a finger would hit, 20 points inside the button, instead of tapping the button
    // directly. This fails if something covers the button or if it lies out of reach.
    const auto touched = Content()->At({bar->Frame().x + frame.x + 20, bar->Frame().y + 20});
    ASSERT_EQ(touched, buttons[i]) << cases[i].first;
    touched->Tap();
    Settle();
    EXPECT_EQ(page_calls.All(), cases[i].second) << cases[i].first;
    for (const auto& button : buttons) EXPECT_EQ(button->background(), button == touched ? kGray : kClear);
  }
  EXPECT_EQ(callbacks.All(), Texts{"AddSceneForSeriesBackgroundBegin"});
}

TEST_F(WhiteboardTest, OperationsCallThePage) {
  SetUpBoard(1134, 720, 1, true);
  // On this board of 1134 x 720 the page gets a scale of 0.500000 for the 1.0 that the host asks
  // for.
  board->Call("setScale:", 1.0);
  board->Call("startReplay");
  board->Call("pauseReplay");
  board->Call("resumeReplay");
  EXPECT_EQ(callbacks.UpTo("ResumeCompletion").size(), 1u);
  // More than 32 bits can hold, so the time has to get to the page uncut. The seek is followed by
  // another "start()", with which the replay goes on.
  board->Call("stepTo:", 5'000'000'000);
  EXPECT_EQ(callbacks.UpTo("SeekCompletion").size(), 1u);
  EXPECT_EQ(page_calls.All(),
            (Texts{"setScale(0.500000)", "start()", "pause()", "start()", "stepTo(5000000000)", "start()"}));

  std::vector<std::int64_t> pages;
  const Function heard = [&](const List& page) { return pages.push_back(page.at(0).ToInt()), Value(); };
  board->Call("getCurrentPageIndex:", heard);
  Settle();
  // Set after the first request has been answered, or that one could be refused too. A refused
  // request still gets an answer, the index 0, so that the host isn't left without one.
  refused = "getCurrentSceneIndex";
  board->Call("getCurrentPageIndex:", heard);
  Settle();
  refused.clear();
  EXPECT_EQ(pages, (std::vector<std::int64_t>{0, 0}));
}

TEST_F(WhiteboardTest, ImagesBecomePagesOneAfterTheOther) {
  // Maps an image's address to another one that the page shows as preview. The quotes in it have
  // to survive the way through JSON.
  board->Call("setBackgroundImageUrlMappedDictionary:",
              Dict{{"https://a/1.png", "https://a/1.png?key=\"2\""}});
  SetUpBoard(1280, 720, 1);
  // Holds characters that would end a string in a script or in JSON. The page must get the address
  // unchanged, as one parameter.
  const std::string odd = R"(https://a/it's \"2\".png'); steal(')";
  // Three requests without a pause: the second has to wait for the first, and the empty one does
  // nothing at all, which is why two completions are awaited.
  board->Call("addSceneForSeriesBackgroundImage:", List{"https://a/1.png?key=1", odd});
  board->Call("addSceneForSeriesBackgroundImage:", List{"third"});
  board->Call("addSceneForSeriesBackgroundImage:", List());
  callbacks.UpTo("AddSceneForSeriesBackgroundCompletion");
  callbacks.UpTo("AddSceneForSeriesBackgroundCompletion");
  Texts calls = page_calls.All();
  const auto preview =
      std::ranges::find_if(calls, [](auto& call) { return call.starts_with("nativeCallback"); });
  // Strips the 15 characters of "nativeCallback(" and the closing parenthesis, 16 in all.
  const std::string json = preview->substr(15, preview->size() - 16);
  EXPECT_EQ(ParseJson(json)->ToDict()["response"],
            (Value(Dict{{"type", "image"}, {"src", "https://a/1.png?key=\"2\""}})));
  // The answers for the preview are checked already, and left out here so that the list shows the
  // steps of the two series alone.
  std::erase_if(calls, [](auto& call) { return call.starts_with("nativeCallback"); });
  // A series reads the current scene, adds a scene and an image for each address, and goes to the
  // first scene it has added. The first series starts at 0 and ends at 1, the second starts there
  // and ends at 2.
  EXPECT_EQ(calls,
            (Texts{"getCurrentSceneIndex()", "addScene()", "addBackgroundImage(https://a/1.png?key=1)",
                   "addScene()", "addBackgroundImage(" + odd + ")", "gotoScene(1)",  //
                   "getCurrentSceneIndex()", "addScene()", "addBackgroundImage(third)", "gotoScene(2)"}));
}

TEST_F(WhiteboardTest, ABrokenSeriesLeavesTheNextOneWhole) {
  SetUpBoard(1280, 720, 1);
  const auto images = [](const Texts& calls) {
    return std::ranges::count_if(calls, [](auto& call) { return call.starts_with("addBackgroundImage"); });
  };
  // Breaks the series at each of its three steps in turn. No completion may be told, and the next
  // series has to bring exactly its own two images, with none left over from the broken one.
  for (const char* call : {"getCurrentSceneIndex", "addScene", "addBackgroundImage"}) {
    refused = call;
    board->Call("addSceneForSeriesBackgroundImage:", List{"a", "b"});
    Settle();
    refused.clear();
    EXPECT_EQ(callbacks.All(), Texts()) << call;
    page_calls.All();
    board->Call("addSceneForSeriesBackgroundImage:", List{"c", "d"});
    callbacks.UpTo("AddSceneForSeriesBackgroundCompletion");
    EXPECT_EQ(images(page_calls.All()), 2) << call;
  }
  // Here the teardown cuts the series off. The board set up afterwards must not go on with the old
  // images, so it gets one and not three.
  board->Call("addSceneForSeriesBackgroundImage:", List{"a", "b"});
  board->Call("teardown");
  Settle();
  callbacks.All();
  SetUpBoard(1280, 720, 1);
  board->Call("addSceneForSeriesBackgroundImage:", List{"c"});
  callbacks.UpTo("AddSceneForSeriesBackgroundCompletion");
  EXPECT_EQ(images(page_calls.All()), 1);
}

TEST_F(WhiteboardTest, APageThatAsksTooOftenGetsNoImageThatIsNotThere) {
  SetUpBoard(1280, 720, 1);
  // Posted as one task, so that the five requests of the page arrive before the series can take
  // its next step on the main queue.
  MainQueue().Post([this] {
    board->Call("addSceneForSeriesBackgroundImage:", List{"a", "b"});
    for (int i = 0; i < 5; ++i) page->Notify("API", "APIAsync:addSeriesBackgroundImage");
  });
  Settle();
  Texts calls = page_calls.All();
  std::erase_if(calls, [](auto& call) { return !call.starts_with("addBackgroundImage"); });
  // The series has two images, and five requests must not make it reach for a third.
  EXPECT_LE(calls.size(), 2u);
}

TEST_F(WhiteboardTest, OnlyThePageItselfIsAnswered) {
  SetUpBoard(1280, 720, 1);
  // Sends a message as the page would, on the main queue, and returns what the page was called
  // with in answer. The arguments are copied because the task runs later. Without a sender the
  // message counts as the page's own.
  const auto ask = [&](const char* event, const char* data, std::optional<WebView::Frame> sender = {}) {
    MainQueue().Post([=, this] {
      page->SendMessage("corvelBoardJS", Dict{{"event", event}, {"session", ""}, {"data", data}}, sender);
    });
    Settle();
    return page_calls.All();
  };
  const char* const document = "CORVELBOARD_GET_DOCUMENT_DATA";
  // The answer holds the access token, so the sender has to match in full. Another host gets
  // nothing, nor does the right address marked false, nor the same host over http.
  EXPECT_EQ(ask(document, "{}", {{"https://elsewhere.example", true}}), Texts());
  EXPECT_EQ(ask(document, "{}", {{"https://board.example", false}}), Texts());
  EXPECT_EQ(ask(document, "{}", {{"http://board.example", true}}), Texts());
  // Data that can't be parsed still gets an answer, an empty one, so the page isn't left waiting.
  EXPECT_EQ(ask(document, "no JSON"), Texts{"nativeCallback({})"});
  const Texts answer = ask(document, "{}");
  ASSERT_EQ(answer.size(), 1u);
  EXPECT_NE(answer[0].find("\"accessToken\":\"secret-token\""), std::string::npos);

  MainQueue().Post([this] {
    // Neither a body that is no dictionary nor a message under another name may have an effect.
    // The last line of this task is the one that ends in a callback.
    page->SendMessage("corvelBoardJS", "no dictionary");
    page->SendMessage("other", Dict{{"event", "E_BoardDestroyed"}});
    page->Notify("CORVELBOARD_ERROR_EVENT\n[12:00:00] a line of its own");
    page->Notify("E_BoardDestroyed");
  });
  EXPECT_EQ(callbacks.UpTo("Destroied").size(), 1u);
  // The list also holds lines that earlier tests have logged, and the rule counts for them too.
  // The line break sent above must not start a log line of its own.
  for (const std::string& line : log_lines.All()) {
    EXPECT_EQ(line.find("secret-token"), std::string::npos) << line;
    EXPECT_EQ(line.find('\n'), std::string::npos) << line;
  }
}

TEST_F(WhiteboardTest, APageThatCameWithoutTlsIsToldNothing) {
  // Takes the place of the fixture's function, which expects an https address and would fail the
  // test for the wrong reason.
  SetWeb([this](const std::string&) { return page = std::make_shared<Page>(); });
  const auto config = FindClass("TEQOWhiteBoardEngineConfig")->Call("createConfig").ToObject();
  config->Call("setPageAddress:", "http://board.example");
  config->Call("setAccessToken:", "secret-token");
  page_calls.All();
  board->Call("setupWithConfig:", config);
  // There is no callback to wait for here, as the board doesn't get as far as opening, so the
  // queue is given time instead.
  Settle();
  EXPECT_EQ(page_calls.All(), Texts());
}

}  // namespace
