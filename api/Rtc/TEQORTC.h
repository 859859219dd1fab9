// Co-hosting: some of the people in a room see and hear each other in its conference, and its owner can relay
// that as the room's live stream and record it.
//
// The engine that comes along shows nothing, and knows no other users. A host brings its own as a class that
// it registers with `platform::RegisterClass`: TEQORTCEngineWrapper answers `createRTCEngine` with a new
// engine, which has
//   setDelegate: takes the component, to be held weakly
//   joinChannelWithConfig: takes an object that answers conferenceID, userID, userNick, appId, gslb, token,
//     nonce, timestamp, audioOnlyModeEnabled, dualStreamPublished and videoDimensions. The token is never to
//     be logged. The object's class is in libRennik.so, so that library stays.
//   leaveChannel, destroyEngine, localView, setVideoDimensions:, setAudioOnlyMode:
//   muteLocalMicphone:, muteLocalCamera:, muteRemoteAudioPlaying:remotePeer:, muteAllRemoteAudioPlaying:,
//     startScreenShare: and stopScreenShare, which answer 0 or what is wrong
//   what TEQORTCProtocol has under the same name: toggleLocalCamera, previewMirrorEnabled with its setter,
//     subscribeRemoteAudioStream:fromUser: and so on
// and tells its delegate, on any thread, of
//   reportJoinChannelSucceeded:errorCode:, reportLeaveChannelSucceeded:errorCode:
//   onRTCEngineError:message:, also when a join fails: the host hears of errors alone
//   onRTCEngineNetworkConnectionLost, onRTCEngineNetworkReconnectStart, onRTCEngineNetworkReconnectSuccess,
//     onRTCEngineNetworkConnectFailed, onRTCEngineNetworkQualityChanged:upNetworkQuality:downNetworkQuality:
//   onRTCEngineRemoteUserOnlineNotify:userInfo: with {"displayName", "hasCameraMaster", "hasAudio",
//     "hasScreenSharing"}, onRTCEngineRemoteUserOfflineNotify:reason:
//   onRTCEngineUserVideoMuted:videoMuted:, onRTCEngineUserAudioMuted:audioMuted:, onRTCEngineActiveSpeaker:,
//     onRTCEngineAudioVolumeCallback:totalVolume:
//   onRemotePeerCameraViewAvailable:view:, onRemotePeerCameraViewUnavailable:,
//     onFirstRemoteCameraVideoFrameDrawn:, the same three with ScreenShare for Camera, onLocalPreviewStarted
//   onRTCEngineLocalVideoStatistics:, onRTCEngineLocalAudioStatistics:, for telemetry
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "api/Export.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "platform/object.h"

enum TEQORTCEvent : std::int64_t {
  TEQORTCEventLocalPreviewStarted = 0,
  TEQORTCEventJoined = 1,  // "conferenceID"
  TEQORTCEventLeft = 2,
  TEQORTCEventDestroyed = 3,
  TEQORTCEventBypassLiveStarted = 4,
  TEQORTCEventBypassLiveStopped = 5,
  TEQORTCEventBypassLiveDestroyed = 6,
  TEQORTCEventNotCreated = 7,  // "type", "data"; error 1280 follows
  TEQORTCEventConnectionLost = 8,
  TEQORTCEventReconnectStarted = 9,
  TEQORTCEventReconnectSucceeded = 10,
  TEQORTCEventConnectFailed = 11,
  // "userID", "userNick", "cameraOpened", "micphoneOpened", "screenSharing"
  TEQORTCEventRemotePeerOnline = 12,
  TEQORTCEventRemotePeerOffline = 13,     // "userID", "reason": "quit", "dropped" or "other"
  TEQORTCEventRemotePeerVideoMuted = 14,  // "userID", "muted"
  TEQORTCEventRemotePeerAudioMuted = 15,  // "userID", "muted"
};

enum TEQORTCErrorCode : std::int64_t {
  TEQORTCErrorNotCreated = 1280,
  TEQORTCErrorFailedToGetToken = 1281,
  TEQORTCErrorFailedToCreate = 1282,
  TEQORTCErrorEngineFailed = 1283,
  TEQORTCErrorFailedToAddPeers = 1284,
  TEQORTCErrorFailedToRemovePeers = 1285,
  TEQORTCErrorFailedToApprove = 1286,
  TEQORTCErrorFailedToApply = 1287,
  TEQORTCErrorFailedToDestroy = 1289,
  TEQORTCErrorFailedToReportJoin = 1290,  // or the answer to an invitation
  TEQORTCErrorFailedToReportLeave = 1291,
  TEQORTCErrorFailedToCreateLive = 1292,
  TEQORTCErrorFailedToPublishLive = 1294,
  TEQORTCErrorFailedToStartBypassLive = 1295,
  TEQORTCErrorFailedToStopBypassLive = 1296,
  TEQORTCErrorFailedToGetLive = 1297,
  TEQORTCErrorFailedToDestroyLive = 1298,
  TEQORTCErrorConferenceFailed = 1299,  // the engine's codes 0x1010550 to 0x1010554, and 0x1030404
};

enum TEQORTCViewType : std::int64_t { TEQORTCViewTypeCamera = 1, TEQORTCViewTypeScreenShare = 2 };
enum TEQORTCPeerListType : std::int64_t { TEQORTCPeerListTypeJoined = 0, TEQORTCPeerListTypeApplied = 1 };

struct TEQORTCConfig {
  bool audioOnlyModeEnabled = false;
  bool videoStreamTypeLowPublished = true;  // a small stream too, for those who can't take the large one
  platform::Dict videoStreamTypeHighDimensions{{"width", 640.0}, {"height", 480.0}};
};

/// Where a co-host appears in the relayed picture.
struct TEQORTCBypassLiveLayoutPeerVideoModel {
  float x = 0, y = 0, width = 0, height = 0;
  std::int32_t zOrder = 0;
  std::string userId;
};

/// What the host hears of the conference. It is held weakly.
class HALVERN_API TEQORTCDelegate {
 public:
  using View = std::shared_ptr<platform::Object>;

  virtual ~TEQORTCDelegate() = default;
  virtual void onTEQORTCEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQORTCError(std::int64_t /*code*/, const std::string& /*message*/) {}

  /// Every view that comes is told in both forms, one that goes only in the first, without the view. The
  /// pictures begin when the stream is subscribed to.
  virtual void onTEQORTCRemotePeerViewAvailable(bool /*available*/, const std::string& /*userID*/,
                                                const View& /*view*/, std::int64_t /*type*/) {}
  virtual void onTEQORTCRemotePeerViewAvailable(const std::string& /*userID*/, const View& /*view*/,
                                                std::int64_t /*type*/) {}
  virtual void onTEQORTCRemotePeerVideoFirstFrameDrawn(const std::string& /*userID*/, std::int64_t /*type*/) {
  }
  virtual void onTEQORTCActiveSpeaker(const std::string& /*userID*/) {}
  /// Of everybody who can be heard: {"uid", "speech_state", "volume"}.
  virtual void onTEQORTCAudioVolumeCallback(const platform::List& /*volumes*/, std::int32_t /*totalVolume*/) {
  }
  virtual void onTEQORTCNetworkQualityChanged(const std::string& /*userID*/,
                                              std::int32_t /*upNetworkQuality*/,
                                              std::int32_t /*downNetworkQuality*/) {}
};

/// From the room channel, which also hears TEQORoomMessageConferenceChanged when somebody applies, is
/// invited, joins or leaves. Its data is {"confInfoModel": {"userList": [{"userId", "status", …}], …}}, with
/// status 2 for who is invited and 3 for who is in the conference.
class TEQORTCProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;
  using View = std::shared_ptr<platform::Object>;

  virtual ~TEQORTCProtocol() = default;
  virtual void setDelegate(std::weak_ptr<TEQORTCDelegate> delegate) = 0;
  virtual std::shared_ptr<TEQORTCDelegate> delegate() const = 0;
  /// The size counts at once, the rest with the next join. Audio-only mode can't be switched off again.
  virtual void setConfig(const TEQORTCConfig& config) = 0;

  /// Event 1, or an error. Without libRennik.so neither comes, only a warning in the log.
  ///
  /// The room's owner makes a conference if there is none. Who is still in an earlier one of the room leaves
  /// it first, without event 2.
  virtual void joinChannel() = 0;
  /// Event 2 for who was in the conference. The owner can end it for all: event 3. The user's own preview
  /// goes on until the camera is muted or the room left.
  virtual void leaveChannel(bool destroyRTC) = 0;

  // ---- Who is in it ----

  virtual void addPeers(const std::vector<std::string>& userIDs) = 0;  // invites them
  /// Their own sound and picture go on until their hosts end them, on TEQORoomMessageConferenceChanged.
  virtual void removePeers(const std::vector<std::string>& userIDs) = 0;
  /// Who is approved is invited, too.
  virtual void approveJoiningApplication(bool approve, const std::string& fromPeer) = 0;
  virtual void applyForJoining(bool apply) = 0;  // or withdraws the application
  /// Answers an invitation. To accept doesn't join yet.
  virtual void acceptCall(bool accept) = 0;
  /// A user's extension has "userNick", "cameraOpen" and "micOpen". Of those who joined, the total is that of
  /// the page. The service numbers the pages.
  virtual void queryCurrentPeerListWithType(
      std::int64_t type, std::int32_t pageNum, std::int32_t pageSize,
      std::function<void(const TEQORoomChannelUserListResponse& users)> onSuccess, OnFailure onFailure) = 0;

  // ---- Sound and pictures ----

  virtual void muteLocalMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void muteLocalCamera(bool mute, OnSuccess onSuccess, OnFailure onFailure) = 0;
  /// For the room's owner; nobody else hears back.
  virtual void muteRemoteMicphone(bool mute, const std::string& remotePeer, OnSuccess onSuccess,
                                  OnFailure onFailure) = 0;
  virtual void muteAllRemoteMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) = 0;

  virtual void subscribeRemoteAudioStream(bool subscribe, const std::string& fromUser) = 0;
  /// `type`: the large or the small stream, by the engine's numbers.
  virtual void subscribeRemoteVideoStream(bool subscribe, std::int64_t type, const std::string& fromUser) = 0;
  virtual void subscribeRemoteScreenShareStream(bool subscribe, const std::string& fromUser) = 0;

  virtual void setBasicFaceBeauty(bool enable, float whiteningLevel, float smoothnessLevel) = 0;
  virtual void toggleLocalCamera() = 0;
  virtual std::int32_t startScreenShare(const std::string& group) = 0;  // 0, or the engine's problem
  virtual std::int32_t stopScreenShare() = 0;

  /// The engine's preview of the user's own camera. One that the host sets is only kept.
  virtual View rtcLocalView() = 0;
  virtual void setRtcLocalView(View view) = 0;
  virtual bool previewMirrorEnabled() = 0;
  virtual void setPreviewMirrorEnabled(bool enabled) = 0;
  virtual bool videoStreamMirrorEnabled() = 0;  // what the others see
  virtual void setVideoStreamMirrorEnabled(bool enabled) = 0;
  virtual std::uint64_t previewContentMode() = 0;
  virtual void setPreviewContentMode(std::uint64_t mode) = 0;
  virtual std::uint64_t remoteVideoStreamContentMode() = 0;  // of views that come later
  virtual void setRemoteVideoStreamContentMode(std::uint64_t mode) = 0;

  // ---- For those who only watch: the conference as the room's live stream. Only its owner relays it. ----
  // The numbers of resolutions, here and for recordings, and of layouts are the service's.

  /// Event 4, or an error. Before there is a conference, and for anybody but the owner, it only warns in the
  /// log.
  virtual void startBypassLiveStreaming(std::int64_t resolutionType) = 0;
  virtual void stopBypassLiveStreaming(bool destroyLive) = 0;  // events 5 and 6, or errors
  virtual void setBypassLiveLayout(std::int64_t layout, const std::vector<std::string>& userIDs,
                                   OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void setCustomBypassLiveLayout(const std::vector<TEQORTCBypassLiveLayoutPeerVideoModel>& peers,
                                         OnSuccess onSuccess, OnFailure onFailure) = 0;

  // ---- Recording ----

  virtual void startRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void pauseRecording(OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void resumeRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void stopRecording(OnSuccess onSuccess, OnFailure onFailure) = 0;
  virtual void getRecordedVideoUrlWithConferenceID(const std::string& conferenceID,
                                                   std::function<void(const std::string& url)> onSuccess,
                                                   OnFailure onFailure) = 0;
};
