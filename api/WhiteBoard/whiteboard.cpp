/*
 * Opens a room's whiteboard or a recording of one, and has the service start, pause, resume and
 * stop recording. Opening is a chain: openWithConfig puts a new Board into board_, Load asks the
 * service for the pages and then for access, and SetUp configures the engine. A successful answer
 * counts only while board_ still holds the same Board, so another opening or destroy cuts the
 * older chain off. Recording requests take turns in recordings_ and share recording_, which
 * remembers the recording's name and how its last stop went.
 */
#include "api/WhiteBoard/whiteboard.h"

#include <cmath>

#include "nolm/base/deployment.h"
#include "roomsdk/network/room.h"
#include "roomsdk/network/wb.h"

using namespace tessmar::wb;
using halvern::After;
using halvern::CallModule;
using halvern::IgnoreAnswer;
using halvern::Later;

namespace {

constexpr std::int64_t kReplay = 1;
constexpr const char* kNoRecording = "No recording is running.";
constexpr const char* kNotOwner = "Only room owner can create whiteboard";

/// The addresses of the pages' pictures, by their part before the query: that holds an access key, which
/// changes.
platform::Dict Addresses(const std::vector<PageInfo>& pages) {
  // Example: "p1.png?k=5" is stored whole under "p1.png". An address without a query is its own
  // key, as find then returns npos and substr keeps everything. Pages without a picture are left
  // out.
  std::vector<platform::Dict::Entry> addresses;
  for (const PageInfo& page : pages)
    if (!page.url.empty()) addresses.emplace_back(page.url.substr(0, page.url.find('?')), page.url);
  return platform::Dict(std::move(addresses));
}

}  // namespace

TEQOWhiteBoard::~TEQOWhiteBoard() {
  TEQOLogDebug("TEQOWhiteBoard::TEQOWhiteBoard(%p) dealloc", this);
  // Uses engine_() and not Engine(), as there is nothing to tear down if no engine was made.
  if (const auto engine = engine_()) engine->Call("teardown");
}

void TEQOWhiteBoard::StopAll() {
  if (board_()) destroy();
  // Comes after destroy, so the stop that destroy asks for is already with recordings_ when Hurry
  // gets there.
  Hurry();
}

// A stop that has failed is tried once more: behind a sign-out nobody could.
void TEQOWhiteBoard::Hurry() {
  const auto recording = recording_();
  // Only a recording whose last stop failed gets another one. Nobody waits for the outcome, hence
  // the empty callbacks.
  if (recording && recording->refused) stopRecording({}, {});
  recordings_.Hurry();
}

// ---- Opening ----

// A recording has a whiteboard of its own; the room's stays what it is.
std::string TEQOWhiteBoard::DocKey() const {
  const auto board = board_();
  // Worked out at each call, so the key follows what is open at that moment. With nothing open it
  // is the room's.
  return board && board->config.playMode == kReplay ? board->config.recordDocKey : room_->whiteboardID();
}

void TEQOWhiteBoard::openWithConfig(const TEQOWhiteBoardConfig& config) {
  TEQOLogDebug("TEQOWhiteBoard::openWithConfig");
  if (IsOver("openWithConfig")) return;
  const auto board = std::make_shared<Board>(config);
  // Set before the first request, because answers are matched with it by pointer. Opening twice
  // with the same config makes two Boards, and successful answers for the first are then dropped.
  board_ = board;
  if (config.playMode == kReplay) return Load(board);
  // Playing a recording has branched off above, so it needs neither ownership nor a whiteboard in
  // the room. From here the owner may have one created. Others take the key that the room knows,
  // look for one if the room has changed, or else get error 1026.
  if (room_->IsOwner())
    return WithInstance(
        room_->whiteboardID, &tessmar::room::RoomExtInterface::CreateWhiteboard, {room_->id},
        [](const tessmar::room::CreateWhiteboardRsp& created) {
          TEQOLogDebug("TEQOWhiteBoard::createAndStartWhiteBoard");
          return created.whiteboardId;
        },
        TEQOWhiteBoardErrorFailedToCreate,
        [this, board](auto&) {
          // The creation is asked for the room and not for this Board, so the check that ThenOn
          // makes elsewhere is made by hand here.
          if (board_() == board) Load(board);
        });
  if (!room_->whiteboardID().empty()) return Load(board);
  if (room_->changed) return Find(board);
  Error(TEQOWhiteBoardErrorNotOwner, kNotOwner);
}

// The owner may have made one since this user came in. Whoever wants it asks: a whole room would ask at once
// if everybody did when the room changes.
void TEQOWhiteBoard::Find(const BoardPtr& board) {
  LookFor(room_->whiteboardID,
          ThenOn(board,
                 [this, board](const std::string& found) {
                   if (found.empty()) return Error(TEQOWhiteBoardErrorNotOwner, kNotOwner);
                   // Must be stored before Load, whose requests take their key from DocKey() and
                   // so from the room.
                   room_->whiteboardID = found;
                   Load(board);
                 }),
          Fails(TEQOWhiteBoardErrorFailedToOpen));
}

// Makes two requests in a row, the second from within the answer to the first. Each has its own
// error code: 1030 if the pages can't be had, 1025 if access can't.
void TEQOWhiteBoard::Load(const BoardPtr& board) {
  TEQOLogDebug("TEQOWhiteBoard::queryAccessTokenAndStartWhiteBoard");
  CallModule<WbModule>(room_->user, &WbRpcInterface::GetWhiteboardPageInfo, {DocKey(), true},
                       ThenOn(board,
                              [this, board](const GetWhiteboardPageInfoRsp& pages) {
                                TEQOLogDebug("TEQOWhiteBoard::getWhiteboardPageInfoWithBlock success.");
                                // Sent before SetUp can run, so the engine knows the pictures'
                                // addresses when it comes to open the pages.
                                Engine()->Call("setBackgroundImageUrlMappedDictionary:",
                                               Addresses(pages.pageList));
                                // Set as soon as the pages are known, before the engine has opened
                                // anything. startRecording asks for no more than this of the
                                // opening, so a recording may start before event 0.
                                board->created = true;
                                CallModule<WbModule>(room_->user, &WbRpcInterface::OpenWhiteboard, {DocKey()},
                                                     ThenOn(board,
                                                            [this, board](const OpenWhiteboardRsp& opened) {
                                                              SetUp(board, opened.documentAccessInfo);
                                                            }),
                                                     Fails(TEQOWhiteBoardErrorFailedToOpen));
                              }),
                       [fails = Fails(TEQOWhiteBoardErrorFailedToGetPages)](const std::string& message) {
                         TEQOLogError("TEQOWhiteBoard::getWhiteboardPageInfoWithBlock failure(%@)", message);
                         fails(message);
                       });
}

void TEQOWhiteBoard::SetUp(const BoardPtr& board, const WhiteboardAccessInfo& access) {
  // The engine needs both, so one empty string is enough to end the opening with error 1027.
  if (access.accessToken.empty() || access.collabHost.empty())
    return Error(TEQOWhiteBoardErrorNoAccess, "access token or colla host is null.");
  const auto config = halvern::Create("TEQOWhiteBoardEngineConfig", "createConfig");
  if (!config) return;
  const TEQOWhiteBoardConfig& wanted = board->config;
  // The host gives lengths as doubles, while the engine's config takes whole numbers.
  const auto whole = [](double length) { return platform::Value(length).ToInt(); };
  config->Call("setPageAddress:", nolm::base::GetDeployment().whiteboard_address);
  config->Call("setAccessToken:", access.accessToken);
  config->Call("setCollabHost:", access.collabHost);
  // Goes out in eight bits, so it must lie between -128 and 127. The value for drawing, 2, fits.
  config->Call("setPermission:", static_cast<std::int8_t>(wanted.permission));
  config->Call("setDocKey:", DocKey());
  config->Call("setUserID:", room_->user);
  config->Call("setWidth:", whole(wanted.whiteboardContentWidth));
  config->Call("setHeight:", whole(wanted.whiteboardContentHeight));
  // Play mode 1 without a recordID leaves the replay fields unset; the document key above is that
  // of the recorded whiteboard all the same.
  if (wanted.playMode == kReplay && !wanted.recordID.empty()) {
    config->Call("setIsReplay:", true);
    config->Call("setRecordID:", wanted.recordID);
    config->Call("setRecordDocKey:", wanted.recordDocKey);
  }
  const auto engine = Engine();
  engine->Call("setupWithConfig:", config);
  // Checked after the setup, because destroy clears board_ before its own teardown. If board_ is
  // still set here, that teardown is yet to come; if it is null, this call makes up for one that
  // may have come too early. A newer Board leaves the engine alone.
  if (!board_()) engine->Call("teardown");  // the host has just destroyed the whiteboard
}

void TEQOWhiteBoard::destroy() {
  TEQOLogDebug("TEQOWhiteBoard::destroy");
  // Cleared first, so answers still on their way no longer match and can't set the engine up after
  // the teardown.
  board_ = nullptr;
  // Needs no check whether a recording runs: without one, ChangeRecording reports a failure, and
  // nobody listens for it here.
  stopRecording({}, {});
  Engine()->Call("teardown");
}

std::shared_ptr<platform::Object> TEQOWhiteBoard::whiteboardView() const {
  // Looking for the view must not bring an engine into being, so a whiteboard without one answers
  // null.
  const auto engine = engine_();
  return engine ? engine->Call("contentView").ToObject() : nullptr;
}

// ---- Recording. Callers get their outcome even after the room was left. ----

void TEQOWhiteBoard::startRecording(std::function<void(const std::string&)> onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQOWhiteBoard::startRecording");
  // The captured self keeps the whiteboard alive until its turn has come and been answered. over()
  // ends the turn, so each way out of here has to call it, or the requests behind would go on
  // waiting.
  recordings_.Queue([=, this, self = shared_from_this()](const auto& over) {
    const auto board = board_();
    const auto last = recording_();
    // Checked within the turn, when earlier requests have left their mark. Only the owner can
    // record, only the room's own whiteboard, and only when the last recording has ended or was
    // meant to.
    if (!board || !board->created || board->config.playMode != 0 || !room_->IsOwner() ||
        (last && !last->ended)) {
      Later(onFailure, std::string("Failed to start recording when whiteboard not opened."));
      return over();
    }
    const auto stop = [this](const Recording& recording) {
      CallModule<WbModule>(room_->user, &WbRpcInterface::StopWhiteboardRecording,
                           {recording.board, recording.id()}, nullptr, nullptr);
    };
    // A stop that succeeds takes the recording out of recording_, so one found here with a name
    // may still run at the service. Example: the stop of "r1" fails, which leaves ended set and
    // the name in place; the next start first sends another stop for "r1".
    if (last && !last->id().empty()) stop(*last);  // that has failed, or the answer was lost
    const auto recording = std::make_shared<Recording>(room_->whiteboardID());
    recording_ = recording;  // first: the service may do it even if this fails
    CallModule<WbModule>(
        room_->user, &WbRpcInterface::StartWhiteboardRecording, {recording->board},
        [=](const StartWhiteboardRecordingRsp& started) {
          recording->id = started.recordId;
          // Example: a stop goes out while id is still empty and sets ended. The answer then
          // brings "r1", and only now can a stop name it. onSuccess gets "r1" all the same.
          if (recording->ended) stop(*recording);  // the stop couldn't wait, and had no name to give
          over();
          halvern::Run(onSuccess, started.recordId);
        },
        After(
            [=] {
              // Lets the next startRecording through. The recording stays in recording_ without a
              // name, so a stop can still be sent for it, but no pause or resume.
              recording->ended = true;
              over();
            },
            onFailure));
  });
}

// Serves pause and resume with goes_on set, and stop without. It reads recording_ when its turn
// comes and not when it is called, so it acts on what the requests before it have left.
template <class Method>
void TEQOWhiteBoard::ChangeRecording(Method method, bool goes_on, halvern::OnSuccess onSuccess,
                                     halvern::OnFailure onFailure) {
  recordings_.Queue([=, this, self = shared_from_this()](const auto& over) {
    const auto recording = recording_();
    if (!recording || (goes_on && recording->id().empty())) {  // without a name there is none to go on with
      Later(onFailure, std::string(kNoRecording));
      return over();
    }
    if (!goes_on) {
      // Set before the service answers: a start that is still waiting for its name reads it, and a
      // new recording is allowed even if this stop fails. refused is cleared below so that it
      // speaks of this attempt alone.
      recording->ended = true;
      recording->refused = false;
    }
    const auto changed = [=, this] {
      // A pause or resume that succeeds shows that the recording still exists. Example: a failed
      // stop sets ended and refused; if resume then succeeds, both are cleared, startRecording
      // turns new ones away again, and Hurry has no stop to repeat.
      if (goes_on)
        recording->ended = recording->refused = false;
      else
        recording_.Replace(recording, nullptr);
      over();
    };
    const auto failed = [=] {
      // A failed pause or resume leaves the state as it was. A failed stop leaves the mark that
      // Hurry looks for.
      if (!goes_on) recording->refused = true;
      over();
    };
    CallModule<WbModule>(room_->user, method, {recording->board, recording->id()},
                         IgnoreAnswer(After(changed, onSuccess)), After(failed, onFailure));
  });
}

void TEQOWhiteBoard::pauseRecording(OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQOWhiteBoard::pauseRecording");
  ChangeRecording(&WbRpcInterface::PauseWhiteboardRecording, true, std::move(onSuccess),
                  std::move(onFailure));
}

void TEQOWhiteBoard::resumeRecording(OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQOWhiteBoard::resumeRecording");
  ChangeRecording(&WbRpcInterface::ResumeWhiteboardRecording, true, std::move(onSuccess),
                  std::move(onFailure));
}

void TEQOWhiteBoard::stopRecording(OnSuccess onSuccess, OnFailure onFailure) {
  TEQOLogDebug("TEQOWhiteBoard::stopRecording");
  ChangeRecording(&WbRpcInterface::StopWhiteboardRecording, false, std::move(onSuccess),
                  std::move(onFailure));
}

// ---- What is on the board ----

void TEQOWhiteBoard::seek(std::int64_t position) {
  TEQOLogDebug("TEQOWhiteBoard::seek(%lld)", position);
  Engine()->Call("stepTo:", position);
}

void TEQOWhiteBoard::updateContentWidth(double width, double height) {
  TEQOLogDebug("TEQOWhiteBoard::updateContentWidth:(%f)contentHeight:(%f)", width, height);
  const auto board = board_();
  if (!board) return;
  // Takes the side that limits the size, for content of 16:9. Example with content of 1600 by 900:
  // a view of 800 by 600 has the ratio 1.33, so the width decides and 800 / 1600 gives 0.5. A view
  // of 1000 by 450 has 2.22, so the height decides and 450 / 900 gives 0.5 too.
  const double scale = width / height < 16.0 / 9 ? width / board->config.whiteboardContentWidth
                                                 : height / board->config.whiteboardContentHeight;
  if (std::isfinite(scale)) Engine()->Call("setScale:", scale);  // content without a size has none
}

void TEQOWhiteBoard::addPagesWithDocumentID(const std::string& documentID,
                                            const std::vector<std::string>& backgroundImages) {
  TEQOLogDebug("TEQOWhiteBoard::addPagesWithDocumentID(%@) backgroundImages(%d)", documentID,
               backgroundImages.size());
  // The engine answers with the page before the new ones, and may take its time.
  const auto report = [this, weak = weak_from_this(), documentID,
                       count = static_cast<int>(backgroundImages.size())](const platform::List& arguments) {
    const auto self = weak.lock();
    if (!self || *retired_ || arguments.empty()) return platform::Value();
    // Example: for three images the engine answers 2, so the service hears "add" with page 3 and
    // count 3. DocKey() is read when the answer comes, not when the pages were added.
    CallModule<WbModule>(
        room_->user, &WbRpcInterface::ReportWhiteboardPageOperate,
        {DocKey(), "add", documentID, static_cast<int>(arguments[0].ToInt() + 1), count, "page"}, {},
        [fails = Fails(TEQOWhiteBoardErrorFailedToReportPages)](const std::string&) { fails({}); });
    return platform::Value();
  };
  // Asked before the pages are added, because afterwards another page may be the current one and
  // the number would be wrong.
  Engine()->Call("getCurrentPageIndex:", platform::Function(report));
  addPagesWithBackgroundImages(backgroundImages);
}

void TEQOWhiteBoard::addPagesWithBackgroundImages(const std::vector<std::string>& backgroundImages) {
  TEQOLogDebug("TEQOWhiteBoard::addPagesWithBackgroundImage");
  Engine()->Call("addSceneForSeriesBackgroundImage:",
                 platform::List(backgroundImages.begin(), backgroundImages.end()));
}

// ---- What the engine calls ----

const platform::Operations& TEQOWhiteBoard::operations() const {
  // Lives as long as the process and is shared by all whiteboards. The names must match what
  // engines call letter by letter, "Destroied" included. Opened adds the document key to its
  // event; the other entries name their event directly.
  static const auto& table = *new platform::Operations{
      Hears("onWhiteBoardOpened", &TEQOWhiteBoard::Opened),
      Hears("onWhiteBoardReplayerReady", TEQOWhiteBoardEventReplayerReady),
      Hears("onWhiteBoardDestroied", TEQOWhiteBoardEventDestroyed),
      Hears("onWhiteBoardSeekCompletion", TEQOWhiteBoardEventSeekCompleted),
      Hears("onWhiteBoardResumeCompletion", TEQOWhiteBoardEventResumeCompleted),
      Hears("onWhiteBoardAddSceneForSeriesBackgroundBegin", TEQOWhiteBoardEventAddPagesBegan),
      Hears("onWhiteBoardAddSceneForSeriesBackgroundCompletion", TEQOWhiteBoardEventAddPagesCompleted),
  };
  return table;
}
