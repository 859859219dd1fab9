// The question to the endpoint-discovery service. A file that includes this includes Asio.
#pragma once
#include <boost/asio/awaitable.hpp>
#include <chrono>
#include <string>

#include "roomsdk/kqv/endpoint_list.h"

namespace tessmar::kqv {

/// Asks up to three times for a reply with status 200, each time within the limit. Returns the last reply
/// that came, whatever its status; none is empty.
boost::asio::awaitable<std::string> DiscoverEndpoints(EndpointKeyInfo info, std::chrono::milliseconds limit);

}  // namespace tessmar::kqv
