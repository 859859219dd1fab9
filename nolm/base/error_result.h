// The error that callbacks of the networking layers carry.
#pragma once
#include <cstdint>
#include <string>
#include <utility>

namespace nolm::base {

/// An error as a value. A fresh one has empty texts and status 0 and stands for no error.
struct ErrorResult {
  ErrorResult() = default;
  ErrorResult(std::int32_t status, std::string code, std::string reason)
      : status(status), code(std::move(code)), reason(std::move(reason)) {}

  /// "(status=…, scope=…, code=…, reason=…, developMessage=…)"
  std::string ToString() const;
  /// The same fields joined by "^".
  std::string ToShortString() const;

  std::string scope;
  std::int32_t status = 0;
  std::string code;  // a decimal number, or a name
  std::string reason;
  std::string developMessage;
  std::string extra;
  bool local = false;  // raised on this device, not by the server
};

}  // namespace nolm::base
