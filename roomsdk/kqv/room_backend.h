// The backend over the room service: each user has a link of its own.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "messaging/engine/backend.h"
#include "nolm/base/task_loop.h"
#include "roomsdk/transport/tanvel_link.h"

namespace tessmar::kqv {

/// Host and port of the room service. The port is 443 unless the text names another.
std::pair<std::string, std::uint16_t> SplitAddress(std::string_view address);

class RoomUser;

class RoomBackend final : public wqx::Backend {
 public:
  explicit RoomBackend(const tanvel_client::TanvelLinkParam& link_times = {});

  void Use(const wqx::Settings& settings) override;
  void Start(wqx::Done done) override;
  void MakeUser(const wqx::WQXUserId& id, std::shared_ptr<wqx::UserSide> side,
                nolm::base::Outcome<wqx::WQXError, std::shared_ptr<wqx::BackendUser>> made) override;
  void End(wqx::Done done) override;

  /// Deletes the tokens that a user's link has kept for the next process.
  static void ForgetTokens(const wqx::Settings& settings, const wqx::WQXUserId& user);

  /// The settings of the moment, for the links' threads too.
  class SharedSettings;

 private:
  const tanvel_client::TanvelLinkParam link_times_;
  const std::shared_ptr<SharedSettings> settings_;
  std::vector<std::weak_ptr<RoomUser>> users_;
  // The end of a link waits for the application's code on that link's thread. Here it keeps nobody up.
  const nolm::base::WorkThread ending_{"kqv.end"};
};

}  // namespace tessmar::kqv
