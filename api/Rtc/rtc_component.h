// The conference of a room that was entered.
#pragma once
#include <map>

#include "api/Rtc/TEQORTC.h"
#include "api/Utilities/component.h"
#include "roomsdk/network/live.h"
#include "roomsdk/network/rtc.h"

class TEQORTC final
    : public halvern::MediaComponent<TEQORTCProtocol, TEQORTCDelegate, &TEQORTCDelegate::onTEQORTCEvent,
                                     &TEQORTCDelegate::onTEQORTCError> {
 public:
  static constexpr auto kName = "TEQORTC";
  explicit TEQORTC(std::shared_ptr<halvern::Room> room)
      : MediaComponent(std::move(room), kName, "TEQORTCEngineWrapper", "createRTCEngine") {}
  ~TEQORTC() override;

  void setConfig(const TEQORTCConfig& config) override;
  void joinChannel() override;
  void leaveChannel(bool destroyRTC) override;

  void addPeers(const std::vector<std::string>& userIDs) override;
  void removePeers(const std::vector<std::string>& userIDs) override;
  void approveJoiningApplication(bool approve, const std::string& fromPeer) override;
  void applyForJoining(bool apply) override;
  void acceptCall(bool accept) override;
  void queryCurrentPeerListWithType(
      std::int64_t type, std::int32_t pageNum, std::int32_t pageSize,
      std::function<void(const TEQORoomChannelUserListResponse& users)> onSuccess,
      OnFailure onFailure) override;

  void muteLocalMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) override;
  void muteLocalCamera(bool mute, OnSuccess onSuccess, OnFailure onFailure) override;
  void muteRemoteMicphone(bool mute, const std::string& remotePeer, OnSuccess onSuccess,
                          OnFailure onFailure) override;
  void muteAllRemoteMicphone(bool mute, OnSuccess onSuccess, OnFailure onFailure) override;
  void subscribeRemoteAudioStream(bool subscribe, const std::string& fromUser) override {
    Command("subscribeRemoteAudioStream:fromUser:", subscribe, fromUser);
  }
  void subscribeRemoteVideoStream(bool subscribe, std::int64_t type, const std::string& fromUser) override;
  void subscribeRemoteScreenShareStream(bool subscribe, const std::string& fromUser) override {
    Command("subscribeRemoteScreenShareStream:fromUser:", subscribe, fromUser);
  }
  void setBasicFaceBeauty(bool enable, float whiteningLevel, float smoothnessLevel) override {
    Command("setBasicFaceBeauty:whiteningLevel:smoothnessLevel:", enable, whiteningLevel, smoothnessLevel);
  }
  void toggleLocalCamera() override { Command("toggleLocalCamera"); }
  std::int32_t startScreenShare(const std::string& group) override;
  std::int32_t stopScreenShare() override;

  View rtcLocalView() override { return Command("localView").ToObject(); }
  void setRtcLocalView(View view) override { rtcLocalView_ = std::move(view); }
  bool previewMirrorEnabled() override { return Command("previewMirrorEnabled").ToBool(); }
  void setPreviewMirrorEnabled(bool enabled) override { Command("setPreviewMirrorEnabled:", enabled); }
  bool videoStreamMirrorEnabled() override { return Command("videoStreamMirrorEnabled").ToBool(); }
  void setVideoStreamMirrorEnabled(bool enabled) override {
    Command("setVideoStreamMirrorEnabled:", enabled);
  }
  std::uint64_t previewContentMode() override { return Command("previewContentMode").ToInt(); }
  void setPreviewContentMode(std::uint64_t mode) override { Command("setPreviewContentMode:", mode); }
  std::uint64_t remoteVideoStreamContentMode() override {
    return Command("remoteVideoStreamContentMode").ToInt();
  }
  void setRemoteVideoStreamContentMode(std::uint64_t mode) override {
    Command("setRemoteVideoStreamContentMode:", mode);
  }

  void startBypassLiveStreaming(std::int64_t resolutionType) override;
  void stopBypassLiveStreaming(bool destroyLive) override;
  void setBypassLiveLayout(std::int64_t layout, const std::vector<std::string>& userIDs, OnSuccess onSuccess,
                           OnFailure onFailure) override;
  void setCustomBypassLiveLayout(const std::vector<TEQORTCBypassLiveLayoutPeerVideoModel>& peers,
                                 OnSuccess onSuccess, OnFailure onFailure) override;

  void startRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) override;
  void pauseRecording(OnSuccess onSuccess, OnFailure onFailure) override;
  void resumeRecording(std::int64_t resolutionType, OnSuccess onSuccess, OnFailure onFailure) override;
  void stopRecording(OnSuccess onSuccess, OnFailure onFailure) override;
  void getRecordedVideoUrlWithConferenceID(const std::string& conferenceID,
                                           std::function<void(const std::string& url)> onSuccess,
                                           OnFailure onFailure) override;

 private:
  void StopAll() override;
  /// Numbers what the host has asked for last. An answer that belongs to an older number leads no further, as
  /// the host has left or stopped the relay since.
  using Wish = std::uint64_t;
  /// The conference that the engine was last told to join, until it is told to leave, and the one that the
  /// user is in as the host knows it. They differ while the user moves on to the room's next one. He isn't
  /// `there` any more when only the report of his leaving has failed.
  struct Stay {
    std::string wanted, joined;
    bool there = false;
    bool operator==(const Stay&) const = default;
  };

  void GetToken(Wish join, const std::string& conference);
  void EnterConference(Wish join, const std::string& conference, const tessmar::rtc::GetTokenRsp& token);
  /// `for_good`: the user is out whatever the service says.
  void Leave(bool for_good = false);
  void LeaveEngine(const std::string& conference);
  void ReportLeft(const std::string& conference, bool for_good);
  void ReportLeave(const std::string& conference, const std::string& error, const char* caller,
                   OnSuccess left, OnFailure failed);
  void Discard(std::shared_ptr<platform::Object> engine) override;
  void ReportJoinStatus(const std::string& conference, bool joined, const std::string& error,
                        bool camera = false, bool micphone = false);

  std::int32_t OpenLocal(const char* mute_operation, std::atomic<bool>& opened, bool open);
  void KeepLocal(const char* mute_operation, const std::atomic<bool>& opened);
  template <class Req, class Rsp>
  void TellOfMute(const char* what, std::int32_t engine_result, bool joined,
                  network_module_helper::Call<Req, Rsp> tessmar::rtc::RtcRpcInterface::*call,
                  const std::type_identity_t<Req>& request, OnSuccess onSuccess, OnFailure onFailure);
  void ShareScreen(bool open);

  void GetLive(Wish relay, const std::string& live, std::int32_t resolution);
  void Relay(Wish relay, const std::string& live, const tessmar::live::Live& detail, std::int32_t resolution);
  void Publish(Wish relay, const std::string& live, const tessmar::live::Live& detail);
  void StopRelay(halvern::OnFailure fails);  // empty: the user goes
  void Record(std::int64_t resolution, OnSuccess recording, OnFailure onFailure);

  // What the engine calls
  const platform::Operations& operations() const override;
  void JoinEnded(bool succeeded, const std::string& error);
  void LeaveEnded(bool succeeded, const std::string& error);
  void Fail(std::int32_t code, const std::string& message);
  void PreviewStarted();
  void ConnectionLost();
  void ReconnectStarted();
  void ReconnectSucceeded();
  void ConnectFailed();
  template <TEQORTCViewType kType>
  void ViewAvailable(const std::string& user, const View& view);
  template <TEQORTCViewType kType>
  void ViewUnavailable(const std::string& user);
  template <TEQORTCViewType kType>
  void FirstFrame(const std::string& user);
  void Speaks(const std::string& user);
  void Volumes(const platform::List& volumes, std::int32_t total);
  void Quality(const std::string& user, std::int32_t up, std::int32_t down);
  void VideoStatistics(const platform::Dict& statistics);
  void AudioStatistics(const platform::Dict& statistics);
  void PeerOnline(const std::string& user, const platform::Dict& info);
  void PeerOffline(const std::string& user, const platform::Value& reason);
  void PeerVideoMuted(const std::string& user, bool muted);
  void PeerAudioMuted(const std::string& user, bool muted);
  void Note(const std::string& user, const char* key, const platform::Value& value);

  TEQOAtomic<TEQORTCConfig> config_;
  TEQOAtomic<View> rtcLocalView_;
  std::atomic<bool> localCameraOpened_ = true, localMicphoneOpened_ = true;  // as the user wants them
  std::atomic<Wish> join_ = 0, relay_ = 0;
  std::atomic<bool> joins_ = false;  // whether the last wish was to join, and not to leave
  TEQOAtomic<Stay> stay_;
  TEQOAtomic<std::string> left_;   // the conference that the engine was last told to leave
  TEQOAtomic<std::string> ended_;  // the one of whose end the host was told last
  halvern::Turns relays_, recordings_;
  TEQOAtomic<std::string> relayed_;   // the conference that is a live stream too, or may be one
  std::atomic<bool> airs_ = false;    // nobody who goes has stopped that yet; he may be seen off twice
  TEQOAtomic<std::string> recorded_;  // the one that it records, if no call about that has failed

  std::mutex peers_mutex_;
  std::map<std::string, platform::Dict> peers_;  // what was heard of each last, as event 12 tells it
};
