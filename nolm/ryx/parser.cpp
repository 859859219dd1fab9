#include "nolm/ryx/parser.h"

#include <utility>

#include "nolm/base/text.h"
#include "nolm/base/zip.h"

namespace nolm::ryx {

void Parser::AddBuffer(std::string_view bytes) {
  Forget();
  buffer_ += bytes;
}

void Parser::Forget() {
  buffer_.erase(0, begin_);
  if (buffer_.capacity() > 65536 && buffer_.size() < buffer_.capacity() / 4)
    buffer_.shrink_to_fit();  // the room that a large frame took
  searched_ -= begin_;
  begin_ = 0;
}

std::shared_ptr<Message> Parser::Parse(bool* error) {
  *error = false;
  const std::string_view bytes = buffer_;
  while (!in_body_) {
    const auto end = bytes.find('\n', searched_);
    searched_ = end == bytes.npos ? bytes.size() : end + 1;
    if (!message_) head_ = 0;
    if (head_ + searched_ - begin_ > kMaxHeadSize) *error = !Refuse("too long a head", bytes.substr(begin_));
    if (*error || end == bytes.npos) return nullptr;
    const auto line = bytes.substr(begin_, end - begin_);
    head_ += line.size();
    begin_ = end + 1;

    if (!message_) {
      *error = !line.empty() && !ReadStartLine(line);
    } else if (!line.empty()) {
      *error = !ReadHeader(line);
    } else if (message_->length == 0) {
      return std::exchange(message_, nullptr);
    } else {
      in_body_ = true;
    }
    if (*error) return nullptr;
  }

  const auto length = static_cast<std::size_t>(message_->length);
  if (bytes.size() - begin_ < length) return nullptr;
  *error = !ReadBody(bytes.substr(begin_, length));
  if (*error) return nullptr;
  begin_ += length;
  searched_ = begin_;
  in_body_ = false;
  if (begin_ == buffer_.size()) Forget();  // the next bytes may be long in coming
  return std::exchange(message_, nullptr);
}

bool Parser::ReadStartLine(std::string_view line) {
  if (line.size() > 4 && line.starts_with("RYX ")) {
    message_ = std::make_shared<Request>(std::string(line.substr(4)));
    return true;
  }
  std::int32_t code;
  if (line.size() != 3 || !base::ParseInt(line, &code) || code < 100)
    return Refuse("unknown start line", line);
  message_ = std::make_shared<Response>(code);
  return true;
}

bool Parser::ReadHeader(std::string_view line) {
  const auto colon = line.find(':');
  const auto name = line.substr(0, colon);
  if (!Message::IsHeaderName(name)) return Refuse("invalid header name", name);
  if (colon == line.npos) return Refuse("header without value", name);
  const auto value = base::Trim(line.substr(colon + 1));

  if (name == Header::LEN) {
    const auto length = base::ToInt<std::int64_t>(value);
    if (length < 0 || length > static_cast<std::int64_t>(kMaxBodySize))
      return Refuse("invalid length", value);
    message_->length = static_cast<std::int32_t>(length);
  } else if (name == Header::MID) {
    if (!message_->mid.Loads(value)) return Refuse("invalid mid", value);
  } else if (name == Header::ZIP) {
    message_->zip = value == Header::V_TRUE;
  } else {
    message_->AddHeader(name, value);
  }
  return true;
}

bool Parser::ReadBody(std::string_view bytes) {
  if (!message_->zip) {
    message_->body = bytes;
    return true;
  }
  auto inflated = base::Decompress(bytes, kMaxBodySize);
  if (!inflated) return Refuse("invalid length or damage of a zipped body", bytes);
  message_->body = std::move(*inflated);
  message_->zip = false;
  return true;
}

bool Parser::Refuse(std::string_view what, std::string_view bytes) const {
  // Not the bytes: on a stream that is out of step they may be a piece of a body.
  logger_.Error("RYX parse failed, ", what, ", size=", bytes.size());
  return false;
}

}  // namespace nolm::ryx
