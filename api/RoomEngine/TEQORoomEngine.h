// The SDK's front door: starts the engine, signs users in and hands out room channels.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "api/Export.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "api/RoomEngine/TEQORoomBasicInfo.h"
#include "platform/value.h"

class TEQORoomSceneLiveProtocol;
class TEQORoomSceneClassProtocol;

struct TEQORoomEngineConfig {
  std::string appID, appKey, deviceID;
};

enum TEQORoomEngineEvent : std::int64_t {
  TEQORoomEngineEventStarted = 0,
  TEQORoomEngineEventLoggedIn = 1,
  TEQORoomEngineEventKickedOut = 2,
  TEQORoomEngineEventDisconnected = 3,  // also before the first connection
  TEQORoomEngineEventConnected = 4,
  TEQORoomEngineEventAuthenticated = 5,  // rooms can be entered
};

enum TEQORoomEngineErrorCode : std::int64_t {
  TEQORoomEngineErrorFailedToStart = 0,
  TEQORoomEngineErrorFailedToLogin = 1,
  TEQORoomEngineErrorFailedToGetToken = 2,
};

struct TEQORoomEngineAuthToken {
  std::string accessToken, refreshToken;
};

/// The answer to a request for tokens. Copies answer together: the first answer counts, on any thread, and
/// when the last copy goes without one that counts as a failure.
class HALVERN_API TEQORoomEngineTokenReply {
 public:
  /// Made by the engine. `answer` gets the token, or none and whether the host supports such requests at all.
  using Answer = std::function<void(const TEQORoomEngineAuthToken* token, bool supported)>;
  explicit TEQORoomEngineTokenReply(Answer answer);

  void operator()(const TEQORoomEngineAuthToken& token) const;
  void unsupported() const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

/// What the host hears from the engine. It is held weakly: keep it for as long as users shall sign in.
class HALVERN_API TEQORoomEngineDelegate {
 public:
  virtual ~TEQORoomEngineDelegate() = default;
  virtual void onTEQORoomEngineEvent(std::int64_t /*event*/, const platform::Dict& /*info*/) {}
  virtual void onTEQORoomEngineError(std::int64_t /*code*/, const std::string& /*message*/) {}
  /// The signed-in user's tokens are needed: at login, and again whenever they have expired.
  virtual void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) { reply.unsupported(); }
  /// A line of the SDK's log; goes to the system log unless the host takes it.
  virtual void onLog(const std::string& line);
};

struct TEQORoomEngineRoomListResponse {
  std::vector<TEQORoomBasicInfo> roomBasicInfoList;  // with id, title and owner
  std::int32_t total = 0;
  bool hasMore = false;
};

class HALVERN_API TEQORoomEngine {
 public:
  using OnSuccess = std::function<void()>;
  using OnFailure = std::function<void(const std::string& message)>;

  static TEQORoomEngine& sharedInstance();

  /// A plugin takes its delegate back before it is unloaded: `setDelegate({})`.
  void setDelegate(std::weak_ptr<TEQORoomEngineDelegate> delegate);
  std::shared_ptr<TEQORoomEngineDelegate> delegate() const;

  /// 0 verbose, 1 debug, 2 info, 3 warning, 4 error.
  void setLogLevel(std::int64_t level);
  std::int64_t logLevel() const;

  /// Starts the engine. The outcome is event 0 or error 0; after an error it may be called again.
  void globalInitOnceWithConfig(const TEQORoomEngineConfig& config);
  bool isInited() const;

  /// Event 5 tells that the user is in, or event 1 alone if he was in before. Behind event 3, a login brings
  /// 4, 5 and 1, a reconnection 4 and 5. Error 1 tells that it won't come to that. A service that can't be
  /// reached, or whose certificate is wrong, brings no error; the log tells of it, and the engine goes on
  /// trying.
  ///
  /// Ten users can be signed in. The host is asked for the tokens of the last one only: another, whose tokens
  /// expire, is offline until it logs in again.
  void loginWithUserID(const std::string& userID);
  bool isLogined(const std::string& userID) const;
  /// Leave the rooms first if somebody else may sign in next: who didn't leave stays in their lists, and the
  /// next user of the device can't take him out. Wait for TEQORoomChannelEventLeft: who signs out before it
  /// comes hears error 258 in its place, though the service may have let him go.
  ///
  /// What the user streams, plays and does on stage ends first, in all his rooms; so it does when he is
  /// kicked out. The visits go on: after his next sign-in the same channels hear their rooms, and the same
  /// components start again. Who was in a room from another device meanwhile enters it again, as that one has
  /// heard what happened there.
  ///
  /// Who signs out before he is in, and in again, may have to wait for three seconds.
  void logout(OnSuccess onSuccess, OnFailure onFailure);
  std::string userID() const;

  /// A new channel, or none for an empty room id. It belongs to `userID()` of this moment, so take it after
  /// `loginWithUserID`. The business texts only go to telemetry. Its heartbeats have a metric only for the
  /// types "basic_sdk", which a channel without one has, "standard_class" and "standard_live".
  std::shared_ptr<TEQORoomChannelProtocol> getRoomChannelWithRoomID(const std::string& roomID);
  std::shared_ptr<TEQORoomChannelProtocol> getRoomChannelWithRoomID(const std::string& roomID,
                                                                    const std::string& bizType,
                                                                    const std::string& bizID);

  /// Whole rooms of a kind, for the user who signed in last, also after he has signed out; none before.
  std::shared_ptr<TEQORoomSceneLiveProtocol> getRoomSceneLive();
  std::shared_ptr<TEQORoomSceneClassProtocol> getRoomSceneClass();

  /// The service numbers the pages.
  void getRoomListWithPageNum(std::int32_t pageNum, std::int32_t pageSize,
                              std::function<void(const TEQORoomEngineRoomListResponse& rooms)> onSuccess,
                              OnFailure onFailure);
  void getRoomDetailWithID(const std::string& roomID,
                           std::function<void(const TEQORoomBasicInfo& room)> onSuccess, OnFailure onFailure);

  /// Leave the rooms, then release: that ends what still goes on in them, signs everybody out, and ends the
  /// engine with its threads. When it returns, every callback has run, also events and refusals that were
  /// still to come: the host may free what they use. Only a callback that spends more than half a minute on a
  /// room message or an answer is left behind. A later `globalInitOnceWithConfig` starts afresh.
  ///
  /// Hold no lock that a callback takes; and neither a callback nor a media engine that is being destroyed
  /// may wait for the thread that releases. There is no limit to how long that takes; the answers to the last
  /// `leaveRoom` get up to a second of it, for users who are signed in. Inside a callback it doesn't wait,
  /// and what was asked before may come later; another release elsewhere waits for that, too.
  ///
  /// A channel that didn't leave, and that the host has kept, hears at the user's next sign-in what came
  /// meanwhile, before TEQORoomChannelEventEntered; if a message says that he was removed, it doesn't count.
  /// By the time a new channel enters, that is gone, or some of it: ask `queryCommentsWithSortedType` for the
  /// comments.
  void release();

  TEQORoomEngine(const TEQORoomEngine&) = delete;

 private:
  TEQORoomEngine();
  ~TEQORoomEngine() = delete;  // lives as long as the process

  class Impl;
  const std::shared_ptr<Impl> impl_;
};
