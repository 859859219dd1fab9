/*
 * Joins an error's fields into one line of text, long or short; neither form shows `extra` or
 * `local`.
 */
#include "nolm/base/error_result.h"

#include "nolm/base/text.h"

namespace nolm::base {

std::string ErrorResult::ToString() const {
  return Concat("(status=", status, ", scope=", scope, ", code=", code, ", reason=", reason,
                ", developMessage=", developMessage, ")");
}

std::string ErrorResult::ToShortString() const {
  return Concat(status, '^', scope, '^', code, '^', reason, '^', developMessage);
}

}  // namespace nolm::base
