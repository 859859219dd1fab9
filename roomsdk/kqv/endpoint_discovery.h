// The question to the endpoint-discovery service. A file that includes this includes Asio.
#pragma once
#include <boost/asio/awaitable.hpp>
#include <chrono>
#include <string>

#include "roomsdk/kqv/endpoint_list.h"

namespace tessmar::kqv {

struct DiscoveryReply {
  std::string body;     // empty when none came
  std::string problem;  // why it is of no use, as far as that is known; for the log
};

/// Asks up to three times for a reply with status 200, each time within the limit. Returns the last reply
/// that came, whatever its status.
boost::asio::awaitable<DiscoveryReply> DiscoverEndpoints(EndpointKeyInfo info,
                                                         std::chrono::milliseconds limit);

}  // namespace tessmar::kqv
