// Ids of eight hexadecimal digits, for messages and connections.
#pragma once
#include <atomic>
#include <cstdint>
#include <random>
#include <string>

namespace nolm::ryx {

/// Four digits that are drawn once and four that count, from any thread. After 65,536 ids they repeat.
class ShortIds {
 public:
  std::string Next() {
    std::string id(8, '0');
    std::uint32_t number = prefix_ << 16 | (next_++ & 0xffff);
    for (auto digit = id.rbegin(); digit != id.rend(); ++digit, number >>= 4)
      *digit = "0123456789abcdef"[number & 15];
    return id;
  }

 private:
  const std::uint32_t prefix_ = std::random_device{}() % 0xffff;
  std::atomic<std::uint32_t> next_{0};
};

}  // namespace nolm::ryx
