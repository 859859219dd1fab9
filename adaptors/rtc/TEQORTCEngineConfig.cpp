// What a user joins a conference with.
#include <cstdint>
#include <string>

#include "platform/object.h"

namespace {

// A record that is filled and read by operation name. The join in TEQORTCEngineWrapper asks for
// "appId", "token" and the others as text, so a name changed in the table must be changed there
// too.
class TEQORTCEngineConfig final : public platform::Object {
  const platform::Operations& operations() const override {
    using platform::Getter;
    using platform::Setter;
    using Self = TEQORTCEngineConfig;
    // Built once, at the first call, and shared by all configs. It is never deleted, so a config
    // that dies late in the process still finds it.
    static const auto* const table = new platform::Operations{
        {"userID", Getter(&Self::userID)},
        {"setUserID:", Setter(&Self::userID)},
        {"userNick", Getter(&Self::userNick)},
        {"setUserNick:", Setter(&Self::userNick)},
        {"conferenceID", Getter(&Self::conferenceID)},
        {"setConferenceID:", Setter(&Self::conferenceID)},
        {"token", Getter(&Self::token)},
        {"setToken:", Setter(&Self::token)},
        {"gslb", Getter(&Self::gslb)},
        {"setGslb:", Setter(&Self::gslb)},
        {"appId", Getter(&Self::appId)},
        {"setAppId:", Setter(&Self::appId)},
        {"timestamp", Getter(&Self::timestamp)},
        {"setTimestamp:", Setter(&Self::timestamp)},
        {"nonce", Getter(&Self::nonce)},
        {"setNonce:", Setter(&Self::nonce)},
        {"audioOnlyModeEnabled", Getter(&Self::audioOnlyModeEnabled)},
        {"setAudioOnlyModeEnabled:", Setter(&Self::audioOnlyModeEnabled)},
        {"videoDimensions", Getter(&Self::videoDimensions)},
        {"setVideoDimensions:", Setter(&Self::videoDimensions)},
        {"dualStreamPublished", Getter(&Self::dualStreamPublished)},
        {"setDualStreamPublished:", Setter(&Self::dualStreamPublished)},
    };
    return *table;
  }

  std::string userID, userNick, conferenceID;
  std::string token, gslb, appId, nonce;  // from the room service
  std::int64_t timestamp = 0;             // the token's
  // While this is false, a join sets the dual stream and may turn on the camera; true skips both.
  bool audioOnlyModeEnabled = false;
  platform::Dict videoDimensions;    // the component's own: a join doesn't read it
  bool dualStreamPublished = false;  // a small stream of the camera too
};

// The initializer is there for its side effect: it registers the class during static
// initialization, and the value itself isn't read. Each "createConfig" answers a new config with
// the defaults above.
[[maybe_unused]] const bool registered = [] {
  const auto create = [](const platform::List&) {
    return platform::Value(std::make_shared<TEQORTCEngineConfig>());
  };
  platform::RegisterClass("TEQORTCEngineConfig", platform::MakeObject({{"createConfig", create}}));
  return true;
}();

}  // namespace
