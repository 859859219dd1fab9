// The scenes behind their protocols: calls of their modules for one user.
#pragma once
#include <string>
#include <utility>

#include "api/RoomScene/TEQORoomScene.h"

// Holds nothing but the user's id, so calls that are under way at the same time share no changing
// state in this object.
class TEQORoomSceneLive final : public TEQORoomSceneLiveProtocol {
 public:
  // Inside the parentheses userID means the parameter, which hides the member; the member before
  // them takes over its text.
  explicit TEQORoomSceneLive(std::string userID) : userID(std::move(userID)) {}

  void createLiveWithTitle(const std::string& title, const std::string& notice, const std::string& coverUrl,
                           const std::string& anchorNick, const std::map<std::string, std::string>& extension,
                           OnInfo onSuccess, OnFailure onFailure) override;
  void stopLiveWithLiveID(const std::string& liveID, OnSuccess onSuccess, OnFailure onFailure) override;
  void getLiveDetailWithLiveID(const std::string& liveID, OnInfo onSuccess, OnFailure onFailure) override;
  void getLiveListWithStatus(std::int32_t status, std::int32_t pageNum, std::int32_t pageSize,
                             OnInfo onSuccess, OnFailure onFailure) override;
  void updateLiveBusinessInfo(const TEQORoomSceneLiveBusinessInfo& info, OnSuccess onSuccess,
                              OnFailure onFailure) override;

  // Fixed at construction: when somebody else signs in, this scene goes on calling for its first
  // user, and the other needs a scene of his own.
  const std::string userID;
};

// Keeps no class id either: every method but createClassWithTitle takes it from the caller, who
// gets it as "class_id".
class TEQORoomSceneClass final : public TEQORoomSceneClassProtocol {
 public:
  explicit TEQORoomSceneClass(std::string userID) : userID(std::move(userID)) {}

  void createClassWithTitle(const std::string& title, const std::string& nickName, OnInfo onSuccess,
                            OnFailure onFailure) override;
  void getClassDetailWithClassID(const std::string& classID, OnInfo onSuccess, OnFailure onFailure) override;
  void startClassWithClassID(const std::string& classID, OnSuccess onSuccess, OnFailure onFailure) override;
  void stopClassWithClassID(const std::string& classID, OnSuccess onSuccess, OnFailure onFailure) override;

  // Being const, it also rules out assigning one scene to another.
  const std::string userID;
};
