// What happens on links, for whoever measures them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>

#include "nolm/pellum/profile.h"
#include "nolm/pellum/task_profile.h"

namespace pellum::link {

enum class LinkScene : std::int32_t { kSent = 1, kReceived = 2, kSlow = 3, kEnded = 4 };

/// One moment of a link. `task_id` and `length` are those of what was sent or received, else 0.
struct LinkSceneProfile {
  LinkScene scene;
  std::uint32_t task_id;
  std::size_t length;
  int unread, unsent;  // bytes that the system holds
  int error;
};

/// Any may be empty. Each is called on the worker of the link that it is about, which waits for it; no lock
/// is held.
struct LinkHooks {
  std::function<void(const ConnectProfile& profile)> ReportConnectSucceedProfile;
  /// Of every run, also a failed one.
  std::function<void(const ConnectProfile& profile)> ReportEndConnectProfile;
  std::function<void(const DnsProfile& profile)> ReportDnsProfile;
  std::function<void(const TaskProfile& profile)> ReportTaskProfile;  // it has left for the peer, or is lost
  std::function<void(const LinkSceneProfile& profile)> LinkSceneReport;
  /// So many bytes have passed through the socket, of TLS and all.
  std::function<void(std::size_t sent, std::size_t received)> OnNetworkDataChange;
};

}  // namespace pellum::link
