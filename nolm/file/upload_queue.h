// The uploads of an account that go to the same place.
#pragma once
#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "nolm/file/upload.h"

namespace nolm::ryx {

/// Three run at a time, in the order in which they came, and together have as much under way as one would
/// have alone: what leaves the device earlier only waits in front of the line. But each may have a fragment
/// there, so that one without answers holds up no other. On the file service loop.
class UploadQueue {
 public:
  void Add(std::shared_ptr<Upload> upload) { uploads_.push_back(std::move(upload)); }
  void Remove(const Upload& upload);

  bool MayRun(const Upload& upload) const;
  void SendFragments();  // as many as there is room for, from each in turn

 private:
  std::span<const std::shared_ptr<Upload>> Running() const {
    return {uploads_.data(), std::min<std::size_t>(uploads_.size(), 3)};
  }

  // First those that run, and of them whoever has waited longest.
  std::vector<std::shared_ptr<Upload>> uploads_;
};

}  // namespace nolm::ryx
