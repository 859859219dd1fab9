// Whole rooms of a kind, live streams and classes, which are managed without entering them.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "platform/value.h"

struct TEQORoomSceneLiveBusinessInfo {
  std::string liveID, liveTitle, liveNotice, liveCoverURL;
  std::map<std::string, std::string> liveCustomData;
};

/// From the engine, for the signed-in user.
class TEQORoomSceneLiveProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnInfo = std::function<void(const platform::Dict& info)>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQORoomSceneLiveProtocol() = default;

  /// "room_id", "live_id", "push_url", "notice" and "extension". The user is the new room's anchor.
  virtual void createLiveWithTitle(const std::string& title, const std::string& notice,
                                   const std::string& coverUrl, const std::string& anchorNick,
                                   const std::map<std::string, std::string>& extension, OnInfo onSuccess,
                                   OnFailure onFailure) = 0;
  virtual void stopLiveWithLiveID(const std::string& liveID, OnSuccess onSuccess, OnFailure onFailure) = 0;
  /// "room_id", "anchor_id", "anchor_nick", "live_id", "push_url", "live_url", "playback_url", "status",
  /// "uv", "online_count", "title", "notice", "cover_url" and "extension".
  virtual void getLiveDetailWithLiveID(const std::string& liveID, OnInfo onSuccess, OnFailure onFailure) = 0;
  /// "total_live", "has_more", "total_page" and "live_list", whose entries have "appId", "liveId", "status",
  /// "roomId", "chatId", "title", "notice", "coverUrl", "anchorId", "uv", "extension" and "anchorNick".
  /// What a status means is up to the service, which also numbers the pages.
  virtual void getLiveListWithStatus(std::int32_t status, std::int32_t pageNum, std::int32_t pageSize,
                                     OnInfo onSuccess, OnFailure onFailure) = 0;
  /// Sets all of it: what is left empty is emptied.
  virtual void updateLiveBusinessInfo(const TEQORoomSceneLiveBusinessInfo& info, OnSuccess onSuccess,
                                      OnFailure onFailure) = 0;
};

/// From the engine, for the signed-in user.
class TEQORoomSceneClassProtocol {
 public:
  using OnSuccess = std::function<void()>;
  using OnInfo = std::function<void(const platform::Dict& info)>;
  using OnFailure = std::function<void(const std::string& message)>;

  virtual ~TEQORoomSceneClassProtocol() = default;

  /// Both answer "class_id", "title", "creator_user_id", "creator_nick_name", "status", "start_time",
  /// "end_time", "room_id", "live_id", "conference_id", "whiteboard_id" and "whiteboard_record_id".
  virtual void createClassWithTitle(const std::string& title, const std::string& nickName, OnInfo onSuccess,
                                    OnFailure onFailure) = 0;
  virtual void getClassDetailWithClassID(const std::string& classID, OnInfo onSuccess,
                                         OnFailure onFailure) = 0;
  virtual void startClassWithClassID(const std::string& classID, OnSuccess onSuccess,
                                     OnFailure onFailure) = 0;
  virtual void stopClassWithClassID(const std::string& classID, OnSuccess onSuccess, OnFailure onFailure) = 0;
};
