/*
 * Holds what the transports share: a logger, their two loops and an id that is drawn once, at
 * construction.
 */
#include "nolm/ryx/abstract_connection.h"

#include <utility>

#include "nolm/ryx/short_id.h"

namespace nolm::ryx {
namespace {

std::string GenerateConnId() {
  static ShortIds ids;
  return ids.Next();
}

}  // namespace

AbstractConnection::AbstractConnection(std::shared_ptr<EventLoop> session_loop,
                                       std::shared_ptr<EventLoop> network_loop)
    : logger_(base::LoggerFactory::GetLogger("nolm.ryx")),
      session_loop_(std::move(session_loop)),
      network_loop_(std::move(network_loop)),
      connection_id_(GenerateConnId()) {}

void AbstractConnection::AddTask(EventLoop::Task task) {
  // Without a session loop the task is dropped, and what it would have reported goes unheard.
  if (session_loop_) session_loop_->AddTask(std::move(task));
}

}  // namespace nolm::ryx
