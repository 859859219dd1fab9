// What the caller of a long job hears.
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "tests/nolm/ryx/owner.h"
#include "tests/support/journal.h"

namespace nolm::ryx {

struct Heard : Journal {
  std::string text() const {
    std::string all;
    for (const auto& line : Lines()) all += line + "; ";
    return all;
  }
};
using HeardPtr = std::shared_ptr<Heard>;

/// Waits until that is what has been heard.
inline testing::AssertionResult Hears(const HeardPtr& heard, const std::string& text) {
  if (Eventually([&] { return heard->text() == text; })) return testing::AssertionSuccess();
  return testing::AssertionFailure() << heard->text();
}

}  // namespace nolm::ryx
