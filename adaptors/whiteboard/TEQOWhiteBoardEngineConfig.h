// What a whiteboard is opened with.
#pragma once
#include <cstdint>
#include <string>

#include "nolm/base/deployment.h"
#include "platform/object.h"

class TEQOWhiteBoardEngineConfig final : public platform::Object {
 public:
  std::string pageAddress = nolm::base::Deployment().whiteboard_address;  // of who holds the page
  std::string userID, accessToken, docKey, collabHost;
  std::int8_t permission = 0;  // with 2 a live board shows the tool bar
  std::int32_t width = 0, height = 0;
  bool isReplay = false;
  std::string recordID, recordDocKey;  // of a replay

 private:
  const platform::Operations& operations() const override;
};
