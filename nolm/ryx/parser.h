// Cuts the byte stream of a connection into frames.
#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "nolm/base/logger.h"
#include "nolm/ryx/message.h"

namespace nolm::ryx {

/// Reads what `Message::Dumps` writes, in pieces of any size. No byte is looked at twice. One thread at a
/// time.
class Parser {
 public:
  static constexpr std::size_t kMaxBodySize = 64 << 20;  // as sent, and as inflated
  static constexpr std::size_t kMaxHeadSize = 1 << 20;   // all lines before the body

  void AddBuffer(std::string_view bytes);

  /// The next whole frame, a `Request` or a `Response`, or null while there is none. `error` tells whether
  /// the stream can't be read any further; the parser is of no use then.
  std::shared_ptr<Message> Parse(bool* error);

  const Message* unfinished() const { return message_.get(); }  // the frame that is still coming, or null

 private:
  void Forget();  // what was read
  bool ReadStartLine(std::string_view line);
  bool ReadHeader(std::string_view line);
  bool ReadBody(std::string_view bytes);
  bool Refuse(std::string_view what, std::string_view bytes) const;  // false

  const base::Logger logger_ = base::LoggerFactory::GetLogger("nolm.ryx");
  std::string buffer_;
  std::size_t begin_ = 0;             // of the line or body that comes next
  std::size_t searched_ = 0;          // up to here there is no line end
  std::size_t head_ = 0;              // length of the frame's lines before that
  std::shared_ptr<Message> message_;  // the frame that is being read
  bool in_body_ = false;
};

}  // namespace nolm::ryx
