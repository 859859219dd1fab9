// A look at every frame on its way, such as the one that signs requests.
#pragma once
#include <memory>
#include <string>
#include <utility>

#include "nolm/ryx/message.h"
#include "nolm/ryx/request_context.h"

namespace nolm::ryx {

/// Called on the session loop, in the order in which filters were added; each sees the changes of those
/// before.
class MessageFilter {
 public:
  explicit MessageFilter(std::string name) : name_(std::move(name)) {}
  virtual ~MessageFilter() = default;
  const std::string& name() const { return name_; }

  virtual void ProcessRequest(const std::shared_ptr<Request>&, const std::shared_ptr<RequestContext>&) {}
  virtual void ProcessPush(const std::shared_ptr<Request>&) {}
  virtual void ProcessResponse(const std::shared_ptr<Response>&) {}

 private:
  const std::string name_;
};

}  // namespace nolm::ryx
