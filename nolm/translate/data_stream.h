// Audio that waits on disk until it can be sent.
#pragma once
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "nolm/base/free.h"

namespace nolm::ryx {

/// A file that takes bytes at its end and gives them back from its beginning. It holds recorded speech:
/// nobody but its owner may read it, and it has no name any more once it is open, so that nothing is left of
/// it after a crash either.
class DataStream {
 public:
  /// The file's name is `prefix`, the id and the time, and missing folders are made. The id may be any text:
  /// it leads into no other folder. A stream that isn't open takes and gives nothing.
  bool Open(const std::string& prefix, std::string id);
  void Close() { file_ = nullptr; }

  bool Append(std::string_view bytes);
  bool Read(std::int64_t size, std::string* bytes);  // no more than what remains

  std::int64_t size() const { return written_; }
  std::int64_t remaining() const { return written_ - read_; }

 private:
  std::unique_ptr<std::FILE, base::Free<std::fclose>> file_;
  std::int64_t written_ = 0, read_ = 0;
};

}  // namespace nolm::ryx
