/*
 * Runs a whiteboard page for a host that calls it by operation names. On the main queue a set-up
 * builds the page, its container and perhaps a tool bar, and later operations become calls of the
 * page. The page answers through handlers and reports through eventNotify, which leads to
 * callbacks on the delegate or to the next step of a series of images. Before a set-up, calls for
 * the page do nothing; a teardown or a new set-up discards the waiting series.
 */
#include "adaptors/whiteboard/TEQOWhiteBoardEngineWrapper.h"

#include <utility>

#include "adaptors/log.h"
#include "adaptors/whiteboard/tool_bar.h"
#include "platform/json.h"
#include "platform/queue.h"

using adaptors::Log;
using nolm::base::TextF;
using platform::Bind;
using platform::Dict;
using platform::List;
using platform::MainQueue;
using platform::Value;

namespace {

// The page hands these back as the session of its "API" event, which is how eventNotify tells a
// finished seek from a finished image.
constexpr const char* kStepTo = "APIAsync:stepTo";
constexpr const char* kAddImage = "APIAsync:addSeriesBackgroundImage";

/// The page fills the view.
struct ContentView : platform::View {
  ContentView(platform::Rect frame, std::shared_ptr<View> page) : View(frame), page(page) { Add(page); }
  void Layout() override {
    if (const auto board = page.lock()) board->SetFrame(Bounds());
  }

  const std::weak_ptr<View> page;  // which a teardown ends, while the host may still hold this view
};

Dict Schema() { return {{"size", Dict{{"width", 40}, {"height", 22.5}, {"dpi", 144}}}}; }

// A replay is described by recordID and recordDocKey; docKey, collabHost, userID and permission
// play no part in its texts.
std::string ReplayConfig(const TEQOWhiteBoardEngineConfig& config) {
  Dict schema = Schema();
  schema.Set("scale", 1);
  return platform::ToJson(Dict{
      {"recordId", config.recordID},
      {"accessToken", config.accessToken},
      {"replay", true},
      {"docKey", config.recordDocKey},
      {"enableGesture", false},
      {"minScale", 0.05},
      {"schema", schema},
  });
}

std::string LiveConfig(const TEQOWhiteBoardEngineConfig& config) {
  Dict schema = Schema();
  schema.Set("slides", List{Dict{{"id", "1"}, {"background", "#FFFFFF"}}});
  return platform::ToJson(Dict{
      {"defaultToolType", "pen"},
      {"module", Dict{{"document", true}}},
      {"minScale", 0.05},
      {"maxSceneCount", 1000},
      {"enableGesture", true},
      {"docKey", config.docKey},
      {"pinchable", true},
      {"schema", schema},
      {"fitMode", 1},
      {"forceSync", true},
      {"replay", false},
      {"showLoading", false},
      {"syncMode", 1},
  });
}

std::string LiveDocument(const TEQOWhiteBoardEngineConfig& config) {
  const Dict user{
      {"avatarUrl", "https://halvern.invalid/avatar.png"},  // the page wants these, and shows them to nobody
      {"nick", "Member"},
      {"nickPinyin", "Member"},
      {"userId", config.userID},
  };
  return platform::ToJson(Dict{
      {"accessToken", config.accessToken},
      {"collabHost", config.collabHost},
      {"permission", config.permission},
      {"userInfo", user},
      {"docKey", config.docKey},
  });
}

/// The operation on the main queue.
platform::Operation OnMain(platform::Operation operation) {
  // The copies of the operation, the arguments and the owning pointer last until the queue gets to
  // them, after the caller has gone on. What the operation returns is dropped, and the caller gets
  // an empty value at once.
  return [operation = std::move(operation)](platform::Object& self, const List& arguments) {
    MainQueue().Post([=, self = self.shared_from_this()] { operation(*self, arguments); });
    return Value();
  };
}

}  // namespace

const platform::Operations& TEQOWhiteBoardEngineWrapper::operations() const {
  using Self = TEQOWhiteBoardEngineWrapper;
  // Two entries stay on the calling thread: contentView has to return a value, and setupWithConfig
  // copies the config before it posts. So contentView, asked right after setupWithConfig, can
  // still give the former view or none.
  static const auto* const table = new platform::Operations{
      {"setDelegate:", OnMain(Bind(&Self::setDelegate))},
      {"setBackgroundImageUrlMappedDictionary:", OnMain(Bind(&Self::setBackgroundImageUrlMappedDictionary))},
      {"setupWithConfig:", Bind(&Self::setupWithConfig)},
      {"contentView", Bind(&Self::contentView)},
      {"startReplay", OnMain(Bind(&Self::startReplay))},
      {"pauseReplay", OnMain(Bind(&Self::pauseReplay))},
      {"resumeReplay", OnMain(Bind(&Self::resumeReplay))},
      {"stepTo:", OnMain(Bind(&Self::stepTo))},
      {"setScale:", OnMain(Bind(&Self::setScale))},
      {"getCurrentPageIndex:", OnMain(Bind(&Self::getCurrentPageIndex))},
      {"addSceneForSeriesBackgroundImage:", OnMain(Bind(&Self::addSceneForSeriesBackgroundImage))},
      {"teardown", OnMain(Bind(&Self::teardown))},
  };
  return *table;
}

// ---- Set-up ----

void TEQOWhiteBoardEngineWrapper::setupWithConfig(std::shared_ptr<platform::Object> object) {
  Log("TEQOWhiteBoardEngineWrapper::setupWithConfig");
  const auto config = std::dynamic_pointer_cast<TEQOWhiteBoardEngineConfig>(object);
  // A null or an object of another class leaves the present board as it is.
  if (!config) return;
  // The copy is taken now, so that the host can go on changing its config without touching this
  // set-up.
  MainQueue().Post([self = shared_from_this(), this, config = *config] {
    config_ = config;
    SetUp();
  });
}

void TEQOWhiteBoardEngineWrapper::SetUp() {
  DropBoard();
  const platform::Rect frame{0, 0, double(config_.width), double(config_.height)};
  WhiteboardConfig texts{.pageAddress = config_.pageAddress, .configData = {}, .docData = {}};
  if (config_.isReplay) {
    texts.configData = ReplayConfig(config_);
  } else {
    texts.configData = LiveConfig(config_);
    texts.docData = LiveDocument(config_);
  }
  // The page and the tool bar get this as a weak pointer, since this object owns both and a strong
  // one would close a cycle.
  const auto self = std::static_pointer_cast<TEQOWhiteBoardEngineWrapper>(shared_from_this());
  whiteBoard_ = QoroWhiteboard::Create(std::move(texts), self, frame);
  const auto content = std::make_shared<ContentView>(frame, whiteBoard_);
  if (config_.permission == 2 && !config_.isReplay) {
    toolBar_ = MakeToolBar(config_.width, config_.height, self);
    content->Add(toolBar_);
  }
  // Set last, so that contentView gives a view that already has its page and tool bar.
  contentView_ = content;
}

void TEQOWhiteBoardEngineWrapper::DropBoard() {
  series_.clear();
  // A tool bar is made only after a page, so without a page there is none to remove either.
  if (!whiteBoard_) return;
  whiteBoard_->delegate.reset();  // the host may still hold its parent
  whiteBoard_->RemoveFromParent();
  whiteBoard_ = nullptr;
  if (toolBar_) toolBar_->RemoveFromParent();
  toolBar_ = nullptr;
}

void TEQOWhiteBoardEngineWrapper::teardown() {
  Log("TEQOWhiteBoardEngineWrapper::teardown");
  DropBoard();
  if (const auto content = contentView_()) content->RemoveFromParent();
}

// ---- Calls of the page ----

void TEQOWhiteBoardEngineWrapper::Tell(const char* callback) const {
  if (const auto delegate = delegate_.lock()) delegate->Call(callback);
}

// A refusal arrives as an empty value, so answered runs in either case. The handler holds this
// object until then, which keeps valid the bare this and board references that callers capture, in
// the tool bar too.
QoroWhiteboard::Handler TEQOWhiteBoardEngineWrapper::Then(Answered answered) {
  return [self = shared_from_this(), answered = std::move(answered)](const std::optional<Value>& answer) {
    answered(answer.value_or(Value()));
  };
}

void TEQOWhiteBoardEngineWrapper::Ask(const std::string& method, const std::string& parameter,
                                      Answered answered) {
  if (whiteBoard_) whiteBoard_->invokeAPI(method, parameter, answered ? Then(std::move(answered)) : nullptr);
}

// Serves resuming and seeking: the callback goes out once the page has answered "start", even with
// a refusal.
void TEQOWhiteBoardEngineWrapper::StartAndTell(const char* callback) {
  if (whiteBoard_) whiteBoard_->invokeAPI("start", Then([this, callback](const Value&) { Tell(callback); }));
}

void TEQOWhiteBoardEngineWrapper::startReplay() {
  Log("TEQOWhiteBoardEngineWrapper::startReplay");
  if (whiteBoard_) whiteBoard_->invokeAPI("start");
}

void TEQOWhiteBoardEngineWrapper::pauseReplay() {
  Log("TEQOWhiteBoardEngineWrapper::pauseReplay");
  Ask("pause", "");
}

void TEQOWhiteBoardEngineWrapper::resumeReplay() {
  Log("TEQOWhiteBoardEngineWrapper::resumeReplay");
  StartAndTell("onWhiteBoardResumeCompletion");
}

void TEQOWhiteBoardEngineWrapper::stepTo(std::int64_t position) {
  Log("TEQOWhiteBoardEngineWrapper::stepTo(%lld)", position);
  // The answer to this call isn't the end of the seek. That comes as an "API" event with kStepTo,
  // upon which eventNotify starts the replay and tells onWhiteBoardSeekCompletion.
  if (whiteBoard_) whiteBoard_->invokeAPIAsync("stepTo", std::to_string(position), kStepTo);
}

void TEQOWhiteBoardEngineWrapper::setScale(double scale) {
  // The host's scale is relative to a board 2268 wide: at a width of 1134, a scale of 1 goes to
  // the page as 0.5.
  Ask("setScale", TextF("%f", scale * (config_.width / 2268.0)));
}

void TEQOWhiteBoardEngineWrapper::getCurrentPageIndex(platform::Function answered) {
  if (!answered) return;
  Ask("getCurrentSceneIndex", "", [answered](const Value& index) { answered({SceneIndex(index)}); });
}

// ---- What the page says ----

void TEQOWhiteBoardEngineWrapper::eventNotify(const std::string& event, const std::string& session,
                                              const std::string& data) {
  Log("TEQOWhiteBoardEngineWrapper::eventName: %@, eventData: %@ bytes", event, data.size());
  if (event == "E_BoardCreated") {
    const auto delegate = delegate_.lock();
    if (!delegate || !delegate->Responds("onWhiteBoardOpened")) return;
    delegate->Call("onWhiteBoardOpened");
    // The scale the page has now becomes the lower bound of the tool bar's zoom.
    Ask("getScale", "",
        [this](const Value& scale) { minScaleOfWhiteBoard_ = static_cast<float>(scale.ToDouble()); });
  } else if (event == "E_BoardDestroyed") {
    Tell("onWhiteBoardDestroied");
  } else if (event == "CORVELBOARD_REPLAYER_READY") {
    Tell("onWhiteBoardReplayerReady");
  } else if (event == "API" && session == kStepTo) {
    StartAndTell("onWhiteBoardSeekCompletion");
  } else if (event == "API" && session == kAddImage && !series_.empty()) {
    // AddNextImage takes the first series without a check, and an event can come late, when a
    // refusal has ended the last one.
    AddNextImage();
  }
}

Dict TEQOWhiteBoardEngineWrapper::onEventDataGotten(const std::string& event, const Dict& data) {
  Dict answer = data;
  const std::string& address = data["src"].ToText();
  if (event != "CORVELBOARD_GET_PREVIEW_URL" || data["type"].ToText() != "image") return answer;
  // The query is cut off for the search: "a.png?x=1" is looked up as "a.png". Without a query,
  // find gives npos and the whole address is used. One that isn't in the map stays as it came.
  if (const Value* readable = urls_.Find(address.substr(0, address.find('?')))) answer.Set("src", *readable);
  return answer;
}

// ---- Pages with images ----

void TEQOWhiteBoardEngineWrapper::addSceneForSeriesBackgroundImage(List images) {
  if (images.empty() || !whiteBoard_) return;
  const auto series = std::make_shared<Series>();
  for (const Value& image : images) series->images.push_back(image.ToText());
  series_.push_back(series);
  if (series_.size() == 1) BeginSeries();
}

void TEQOWhiteBoardEngineWrapper::BeginSeries() {
  // No check for a page is needed: a series is queued only with a page, and DropBoard empties the
  // queue before it drops the page.
  whiteBoard_->invokeAPI("getCurrentSceneIndex", "", InSeries([this](const Value& index) {
                           series_.front()->start_page = SceneIndex(index);
                           AddNextImage();
                         }));
}

// Called once at the start and then for each event, so two images take three calls. Begun on scene
// 3, the first two calls add a scene and an image each, and the third goes to scene 4 and ends the
// series.
void TEQOWhiteBoardEngineWrapper::AddNextImage() {
  Series& series = *series_.front();
  if (series.next == series.images.size()) {
    // This goes through Ask and not InSeries, because EndSeries removes the series right away and
    // InSeries would then drop the later answer.
    Ask("gotoScene", std::to_string(series.start_page + 1),
        [this](const Value&) { Tell("onWhiteBoardAddSceneForSeriesBackgroundCompletion"); });
    return EndSeries();
  }
  // The page tells with an event when it has the image, and the next one follows. It may say so too often.
  const std::string& image = series.images[series.next++];
  whiteBoard_->invokeAPI("addScene", "", InSeries([this, &image](const Value&) {
                           // The handler looks idle, yet InSeries ends the series here if the page
                           // refuses the image. Success is left to the event, as going on from
                           // both would take two steps for one image.
                           whiteBoard_->invokeAPIAsync("addBackgroundImage", image, kAddImage,
                                                       InSeries([](const Value&) {}));
                         }));
}

// After a refusal the scenes added so far aren't taken back, and no completion is told for this
// series.
void TEQOWhiteBoardEngineWrapper::EndSeries() {
  series_.pop_front();
  if (!series_.empty()) BeginSeries();
}

QoroWhiteboard::Handler TEQOWhiteBoardEngineWrapper::InSeries(Answered next) {
  return
      [this, self = shared_from_this(), series = series_.front(), next](const std::optional<Value>& answer) {
        // Compared by pointer, so a late answer for an ended series can't push on the one that
        // follows.
        if (series_.empty() || series_.front() != series) return;  // the board was taken down
        answer ? next(*answer) : EndSeries();
      };
}

// ---- The classes ----

[[maybe_unused]] static const bool registered = [] {
  // The initialiser of the static runs this without a call from elsewhere. Each name leads to an
  // object whose create function makes a fresh instance.
  platform::RegisterClass(
      "TEQOWhiteBoardEngineWrapper",
      platform::MakeObject({{"createWhiteBoard", [](const List&) {
                               const auto board = std::make_shared<TEQOWhiteBoardEngineWrapper>();
                               Log("TEQOWhiteBoardEngineWrapper::create(%p)", board.get());
                               return Value(board);
                             }}}));
  platform::RegisterClass(
      "TEQOWhiteBoardEngineConfig",
      platform::MakeObject({{"createConfig", [](const List&) {
                               return Value(std::make_shared<TEQOWhiteBoardEngineConfig>());
                             }}}));
  return true;
}();
