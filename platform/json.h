// Dynamic values as JSON texts and back.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/value.h"

#pragma GCC visibility push(default)
namespace platform {

/// Nothing when the text isn't exactly one JSON value in valid UTF-8, or is nested deeper than 100 levels.
/// Numbers without fraction or exponent become integers when they fit in 64 bits, others doubles. Of equal
/// keys the last one counts.
std::optional<Value> ParseJson(std::string_view text);

/// Compact. What JSON doesn't have (bytes, functions, objects, numbers that aren't finite), and what lies
/// deeper than 100 levels, becomes null; bytes of a text that aren't UTF-8 become U+FFFD.
std::string ToJson(const Value& value);

}  // namespace platform
#pragma GCC visibility pop
