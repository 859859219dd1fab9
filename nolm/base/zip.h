// gzip in memory, for the bodies of frames.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace nolm::base {

/// The bytes as a gzip stream, or nothing when there is no memory for it: they then travel as they are.
std::optional<std::string> Compress(std::string_view bytes, int level = 6);

/// What a gzip stream holds. Nothing when it is damaged, cut off, or would grow beyond `limit`.
std::optional<std::string> Decompress(std::string_view bytes, std::size_t limit = 64 << 20);

}  // namespace nolm::base
