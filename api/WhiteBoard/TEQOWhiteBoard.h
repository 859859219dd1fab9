// The whiteboard of a room, and recordings of it.
//
// The engine that comes along shows nothing. A host brings its own as a class that it registers with
// `platform::RegisterClass`: TEQOWhiteBoardEngineWrapper answers `createWhiteBoard` with a new one, which has
//   setDelegate: takes the whiteboard, to be held weakly
//   setupWithConfig: takes an object that answers pageAddress, accessToken, collabHost, docKey, userID,
//     permission, width, height, isReplay, recordID and recordDocKey. The token is never to be logged. The
//     object's class is in libBrisel.so, so that library stays.
//   contentView, teardown, setScale:, startReplay, pauseReplay, resumeReplay, stepTo:
//   setBackgroundImageUrlMappedDictionary: takes the pictures' addresses by their part before the query
//   addSceneForSeriesBackgroundImage: takes a list of addresses
//   getCurrentPageIndex: takes a function, and calls it with the number
// and tells its delegate, on any thread, of
//   onWhiteBoardOpened, onWhiteBoardReplayerReady, onWhiteBoardDestroied
//   onWhiteBoardSeekCompletion, onWhiteBoardResumeCompletion
//   onWhiteBoardAddSceneForSeriesBackgroundBegin, onWhiteBoardAddSceneForSeriesBackgroundCompletion
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "api/Export.h"
#include "platform/object.h"

struct TEQOWhiteBoardConfig {
  double whiteboardContentWidth = 0, whiteboardContentHeight = 0;
  std::int64_t playMode = 0;    // 0: the room's whiteboard, 1: a recording
  std::int32_t permission = 2;  // 2: the user may draw
  std::string recordID{};       // of a recording, and the whiteboard that was recorded
  std::string recordDocKey{};
};

/// What gives access to a whiteboard, for hosts that pass it on.
struct TEQOWhiteBoardToken {
  std::string accessToken, collabHost;
  std::int8_t permission = 0;
};

enum TEQOWhiteBoardEvent : std::int64_t {
  TEQOWhiteBoardEventOpened = 0,  // "docKey"; the view is there
  TEQOWhiteBoardEventReplayerReady = 1,
  TEQOWhiteBoardEventDestroyed = 2,  // by its page: `destroy` brings no event
  TEQOWhiteBoardEventSeekCompleted = 3,
  TEQOWhiteBoardEventResumeCompleted = 4,
  TEQOWhiteBoardEventAddPagesBegan = 5,  // the user wants to: the host chooses a document
  TEQOWhiteBoardEventAddPagesCompleted = 6,
};

enum TEQOWhiteBoardErrorCode : std::int64_t {
  TEQOWhiteBoardErrorFailedToCreate = 1024,
  TEQOWhiteBoardErrorFailedToOpen = 1025,
  TEQOWhiteBoardErrorNotOwner = 1026,  // the room has none yet, and only its owner can change that
  TEQOWhiteBoardErrorNoAccess = 1027,
  TEQOWhiteBoardErrorFailedToReportPages = 1029,
  TEQOWhiteBoardErrorFailedToGetPages = 1030,
};

/// What the host hears of the whiteboard. It is held weakly.
class HALVERN_API TEQOWhiteBoardDelegate {
 public:
  virtual ~TEQOWhiteBoardDelegate() = default;
  virtual void onTEQOWhiteBoardEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQOWhiteBoardError(std::int64_t /*code*/, const std::string& /*message*/) {}
};

/// From the room channel.
class TEQOWhiteBoardProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQOWhiteBoardProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQOWhiteBoardDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQOWhiteBoardDelegate> delegate() const = 0;

  /// Event 0 or an error. It takes the place of whatever was open.
  virtual void openWithConfig(const TEQOWhiteBoardConfig& config) = 0;
  /// Closes it here, and ends a recording. The room keeps its whiteboard.
  virtual void destroy() = 0;
  virtual std::shared_ptr<platform::Object> whiteboardView() const = 0;  // null until it is open

  // The service records what the room's owner has open. One recording runs at a time.
  virtual void startRecording(std::function<void(const std::string& recordID)> onSuccess,
                              OnFailure onFailure) = 0;
  virtual void pauseRecording(OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void resumeRecording(OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void stopRecording(OnSuccess onSuccess, OnFailure onFailure) = 0;

  // What happens in a recording that is played
  virtual void startReplay() = 0;
  virtual void pauseReplay() = 0;
  virtual void resumeReplay() = 0;
  virtual void seek(std::int64_t position) = 0;

  /// Fits the content into the host's view of this size.
  virtual void updateContentWidth(double width, double height) = 0;

  /// A new page for each image, behind the one that is shown. The service learns from which document they
  /// are.
  virtual void addPagesWithDocumentID(const std::string& documentID,
                                      const std::vector<std::string>& backgroundImages) = 0;
  virtual void addPagesWithBackgroundImages(const std::vector<std::string>& backgroundImages) = 0;
};
